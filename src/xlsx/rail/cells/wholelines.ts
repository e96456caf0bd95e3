/** What whole rows and columns bring along when they are copied or cut, besides their cells: their looks and their sizes. */
import type { Area } from '../../read/types.ts';
import { colName } from '../../read/view.ts';
import { keyOfNeed } from '../../write/styles.ts';
import { areaRef, MAX_COL, MAX_ROW } from '../areas.ts';
import { partOfSheet } from '../identity.ts';
import { defaultWidthOf } from '../looks/formatchecks.ts';
import { PLAIN } from '../looks/looks.ts';
import { type LineAxis, type LineSize, lineNow, linesProblem } from '../looks/sizes.ts';
import { copiesLeft } from '../looks/widths.ts';
import { nextId, put } from '../state.ts';
import type { Refusal, SheetKey, StyleNeed } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';

export type WholeLines = 'rows' | 'cols';

/** The lines that a block of their cells, as far as a sheet is used, stands for. */
export const linesOver = (area: Area, lines: WholeLines): Area =>
  lines === 'rows' ? { ...area, left: 1, right: MAX_COL } : { ...area, top: 1, bottom: MAX_ROW };

/** A line, and what it is to be like. */
type LineWanted = { readonly sheet: SheetKey; readonly axis: LineAxis; readonly at: number; readonly like: LineSize };

type LinesTaken = {
  readonly ok: true;
  /** Some line's look changes, and every cell in it needs its own. */
  readonly looks: boolean;
  /** Puts in the members of the change that an id leads. */
  readonly put: (group: number) => void;
};

/** Lines that are to be like others. Nothing is changed before `put`: a line may be copied from one that is gone over. */
export function linesTaken(rail: RailState, lines: readonly LineWanted[]): LinesTaken | Refusal {
  const needs = new Runs<StyleNeed>();
  const sized = new Runs<number | null>();
  for (const { sheet, axis, at, like } of lines) {
    const now = lineNow(rail, sheet, axis, at);
    const [was, need] = [keyOfNeed(now.need ?? PLAIN), like.need ?? PLAIN];
    if (was !== keyOfNeed(need)) {
      const locked = rail.ask.lockStops(rail, sheet, 'looks', null);
      if (locked) return { ok: false, why: locked };
      needs.add({ sheet, axis, at }, need, keyOfNeed(need));
    }
    if (like.size === now.size) continue;
    const why = linesProblem(rail, sheet, at, at, axis);
    if (why) return { ok: false, why };
    sized.add({ sheet, axis, at }, like.size, `${like.size}`);
  }
  return {
    ok: true,
    looks: needs.all.length > 0,
    put: group => {
      for (const run of needs.all) putLook(rail, run, group);
      for (const run of sized.all) putSize(rail, run, group);
    },
  };
}

/** Neighbouring lines that are to have the same. */
type Run<T> = {
  readonly sheet: SheetKey;
  readonly axis: LineAxis;
  readonly first: number;
  last: number;
  readonly value: T;
};

/** Ten thousand rows mostly come to a few. */
class Runs<T> {
  readonly all: Run<T>[] = [];
  /** The last of each value on each sheet. */
  readonly #open = new Map<string, Run<T>>();

  add({ sheet, axis, at }: Pick<LineWanted, 'sheet' | 'axis' | 'at'>, value: T, key: string): void {
    const open = this.#open.get(`${sheet} ${key}`);
    if (open?.last === at - 1) {
      open.last = at;
      return;
    }
    const run = { sheet, axis, first: at, last: at, value };
    this.#open.set(`${sheet} ${key}`, run);
    this.all.push(run);
  }
}

function putLook(rail: RailState, { sheet, axis, first, last, value: to }: Run<StyleNeed>, group: number): void {
  const part = partOfSheet(rail, sheet) as string;
  const kind = axis === 'row' ? 'rows' : 'cols';
  const area = linesOver({ top: first, bottom: last, left: first, right: last }, kind);
  const common = { sheet, part, area: { ...area, kind }, ref: areaRef(area), group } as const;
  put(rail, { ...common, id: nextId(rail), kind: 'format', attr: 'look', to });
}

/** Lines that are to have no size of their own: rows are fitted, columns get the usual width. */
function putSize(rail: RailState, { sheet, axis, first, last, value: size }: Run<number | null>, group: number): void {
  const part = partOfSheet(rail, sheet) as string;
  const common = { sheet, part, group } as const;
  if (axis === 'row') {
    const says = size === null ? ({ fit: true } as const) : { height: size };
    const ref = `${first}:${last}`;
    put(rail, { ...common, id: nextId(rail), kind: 'rows', top: first, bottom: last, ref, ...says });
    return;
  }
  const width = size ?? defaultWidthOf(rail, part);
  for (let col = first; col <= last; col++) {
    const entry = { ...common, kind: 'width', col, ref: colName(col), chars: null, width } as const;
    put(rail, { ...entry, ...copiesLeft(rail, sheet, col), id: nextId(rail) });
  }
}
