/** What whole rows and columns take along when they are cut and pasted, besides their cells: their looks and their sizes. */
import type { Area } from '../../read/types.ts';
import { colName } from '../../read/view.ts';
import { areaRef, MAX_COL, MAX_ROW } from '../areas.ts';
import { scanOf } from '../frame.ts';
import { partOfSheet } from '../identity.ts';
import { defaultWidthOf } from '../looks/formatchecks.ts';
import { keyOfNeed, PLAIN } from '../looks/looks.ts';
import { lineNow, linesProblem } from '../looks/sizes.ts';
import { colNeed, rowNeed } from '../looks/styled.ts';
import { copiesLeft } from '../looks/widths.ts';
import { fileCol } from '../rowsnow.ts';
import { nextId, put } from '../state.ts';
import type { RailState, SheetKey, StyleNeed } from '../types.ts';

export type WholeLines = 'rows' | 'cols';

/** The lines that a block of their cells, as far as a sheet is used, stands for. */
export const linesOver = (area: Area, lines: WholeLines): Area =>
  lines === 'rows' ? { ...area, left: 1, right: MAX_COL } : { ...area, top: 1, bottom: MAX_ROW };

type Line = { readonly sheet: SheetKey; readonly at: number };

const lineArea = (axis: 'row' | 'col', at: number): Area =>
  axis === 'row' ? { top: at, bottom: at, left: 1, right: MAX_COL } : { top: 1, bottom: MAX_ROW, left: at, right: at };

type LinesMoved = {
  readonly ok: true;
  /** Some line's look changes, and every cell in it needs its own. */
  readonly looks: boolean;
  readonly put: (group: number) => void;
};

/** Each line with the one it goes over. All are read before any is changed: they may be the same. */
export function linesMoved(
  rail: RailState,
  lines: WholeLines,
  pairs: readonly { readonly from: Line; readonly to: Line }[],
): LinesMoved | { readonly ok: false; readonly why: string } {
  const axis = lines === 'rows' ? 'row' : 'col';
  const state = rail.ask.styled(rail);
  const lookOf = ({ sheet, at }: Line): StyleNeed | null => {
    const part = partOfSheet(rail, sheet) as string;
    return axis === 'row' ? rowNeed(rail, state, part, at) : colNeed(rail, state, part, at);
  };
  const steps: ((group: number) => void)[] = [];
  const looked = new Map<string, { readonly line: Line; readonly look: StyleNeed }>();
  const isTaken = ({ sheet, at }: Line): boolean => pairs.some(({ to }) => to.sheet === sheet && to.at === at);
  const wear = (line: Line, look: StyleNeed): void => {
    const now = lookOf(line) ?? PLAIN;
    if (keyOfNeed(now) !== keyOfNeed(look)) looked.set(`${line.sheet} ${line.at}`, { line, look });
  };
  for (const { from, to } of pairs) {
    wear(to, lookOf(from) ?? PLAIN);
    if (!isTaken(from)) wear(from, PLAIN);
    const [like, there] = [lineNow(rail, from.sheet, axis, from.at), lineNow(rail, to.sheet, axis, to.at)];
    if (like.size === there.size) continue;
    const problem = linesProblem(rail, to.sheet, to.at, to.at, axis);
    if (problem) return { ok: false, why: problem };
    steps.push(group => putSize(rail, axis, to, like.size, group));
  }
  return {
    ok: true,
    looks: looked.size > 0,
    put: group => {
      for (const { line, look } of looked.values()) {
        const part = partOfSheet(rail, line.sheet) as string;
        const area = lineArea(axis, line.at);
        const common = { sheet: line.sheet, part, area: { ...area, kind: lines }, ref: areaRef(area), group } as const;
        put(rail, { ...common, id: nextId(rail), kind: 'format', attr: 'look', to: look });
      }
      for (const step of steps) step(group);
    },
  };
}

/** A line that had no size of its own goes on without: a row is fitted, a column gets the usual width. */
function putSize(rail: RailState, axis: 'row' | 'col', { sheet, at }: Line, size: number | null, group: number): void {
  const part = partOfSheet(rail, sheet) as string;
  const common = { id: nextId(rail), sheet, part, group } as const;
  if (axis === 'row') {
    const says = size === null ? ({ fit: true } as const) : { height: size };
    put(rail, { ...common, kind: 'rows', top: at, bottom: at, ref: `${at}:${at}`, ...says });
    return;
  }
  const was = fileCol(scanOf(rail, part), at).width;
  const width = size ?? defaultWidthOf(rail, part);
  const left = copiesLeft(rail, sheet, at);
  put(rail, { ...common, ...left, kind: 'width', col: at, ref: colName(at), chars: null, width, was });
}
