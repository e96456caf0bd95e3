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

const keyOf = ({ sheet, at }: Line): string => `${sheet} ${at}`;

const linesArea = (axis: 'row' | 'col', first: number, last: number): Area =>
  axis === 'row'
    ? { top: first, bottom: last, left: 1, right: MAX_COL }
    : { top: 1, bottom: MAX_ROW, left: first, right: last };

/** Neighbouring lines that are given the same, in one change: of rows there may be very many. */
type Given<T> = { readonly sheet: SheetKey; readonly first: number; last: number; readonly to: T };

function give<T>(runs: Given<T>[], { sheet, at }: Line, to: T, isSame: (one: T, other: T) => boolean): void {
  const before = runs.at(-1);
  if (before?.sheet === sheet && before.last === at - 1 && isSame(before.to, to)) before.last = at;
  else runs.push({ sheet, first: at, last: at, to });
}

const looksSame = (one: StyleNeed, other: StyleNeed): boolean => one === other || keyOfNeed(one) === keyOfNeed(other);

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
  const taken = new Set(pairs.map(({ to }) => keyOf(to)));
  const worn: Given<StyleNeed>[] = [];
  const left: Given<StyleNeed>[] = [];
  const sized: Given<number | null>[] = [];
  const wear = (runs: Given<StyleNeed>[], line: Line, look: StyleNeed): void => {
    if (!looksSame(lookOf(line) ?? PLAIN, look)) give(runs, line, look, looksSame);
  };
  for (const { from, to } of pairs) {
    wear(worn, to, lookOf(from) ?? PLAIN);
    if (!taken.has(keyOf(from))) wear(left, from, PLAIN);
    const [like, there] = [lineNow(rail, from.sheet, axis, from.at), lineNow(rail, to.sheet, axis, to.at)];
    if (like.size === there.size) continue;
    const problem = linesProblem(rail, to.sheet, to.at, to.at, axis);
    if (problem) return { ok: false, why: problem };
    give(sized, to, like.size, Object.is);
  }
  return {
    ok: true,
    looks: worn.length + left.length > 0,
    put: group => {
      for (const { sheet, first, last, to } of [...worn, ...left]) {
        const part = partOfSheet(rail, sheet) as string;
        const area = linesArea(axis, first, last);
        const common = { sheet, part, area: { ...area, kind: lines }, ref: areaRef(area), group } as const;
        put(rail, { ...common, id: nextId(rail), kind: 'format', attr: 'look', to });
      }
      for (const size of sized) putSize(rail, axis, size, group);
    },
  };
}

/** Lines that had no size of their own go on without: rows are fitted, columns get the usual width. */
function putSize(
  rail: RailState,
  axis: 'row' | 'col',
  { sheet, first, last, to }: Given<number | null>,
  group: number,
) {
  const part = partOfSheet(rail, sheet) as string;
  if (axis === 'row') {
    const says = to === null ? ({ fit: true } as const) : { height: to };
    const ref = areaRef(linesArea(axis, first, last));
    put(rail, { id: nextId(rail), kind: 'rows', sheet, part, group, top: first, bottom: last, ref, ...says });
    return;
  }
  const width = to ?? defaultWidthOf(rail, part);
  for (let col = first; col <= last; col++) {
    const was = fileCol(scanOf(rail, part), col).width;
    const common = { id: nextId(rail), sheet, part, group, ...copiesLeft(rail, sheet, col) } as const;
    put(rail, { ...common, kind: 'width', col, ref: colName(col), chars: null, width, was });
  }
}
