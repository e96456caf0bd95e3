/** A sheet laid out on paper as it now shows: rows kept out of sight take no room, and rows are as high as on the screen. */
import type { Refusal } from '../../xlsx/numbers/refusal.ts';
import { rowPx } from '../../xlsx/read/geometry.ts';
import { lastWhere } from '../../xlsx/read/ordered.ts';
import { lineStarts, type Starts } from '../../xlsx/read/starts.ts';
import type { Area, LayoutFacts, ReaderSheet, RowEntry, SheetThing, StandardFont } from '../../xlsx/read/types.ts';
import { MAX_COL, MAX_ROW } from '../../xlsx/read/view.ts';
import { heightsOf, layOut, type PagePlan, type PrintSheet, type ShapePaper, shapeOf } from '../../xlsx/tools/pages.ts';
import { printedStarts } from '../../xlsx/tools/printedlines.ts';
import { cellsAt } from './cells.ts';
import { fittedRows } from './fittedrows.ts';
import { geometryOf, linesOn, scaleOf, thingsOn } from './layout.ts';
import { reachOn } from './reach.ts';
import type { PreparedView } from './types.ts';

export type PagesOn = { readonly ok: true; readonly sheet: PrintSheet; readonly plan: PagePlan };

/** Documents set into a sheet, and its buttons and boxes. */
const UNDRAWN = /<(?:\w+:)?(?:oleObjects|controls)\b/;
const NOT_DRAWN = 'What stands on this sheet is not drawn here yet, so there is nothing of it to print.';

export function pagesOn(prep: PreparedView, index: number, paper: ShapePaper): PagesOn | Refusal {
  const sheet = prep.reader.sheet(index);
  if (sheet === null) return { ok: false, why: 'This sheet could not be read.' };
  const things = thingsOn(prep, sheet).things.filter(isPrinted);
  const under = cellsUnder(things, () => linesOn(prep, index, scaleOf(prep, sheet)));
  const font = standardFont(prep);
  const { extent, reach } = reachOn(prep, index, under, printedStarts(sheet, font));
  const areas = paper.areas?.map(area => usedOf(area, extent ?? { maxRow: 1, maxCol: 1 })) ?? null;
  const heights = heightsOn(prep, index, sheet, fittedOn(prep, index, sheet));
  const shape = shapeOf(sheet, { ...paper, areas }, { extent, reach, font, heights });
  if (!shape.ok) return UNDRAWN.test(sheet.around) ? { ok: false, why: NOT_DRAWN } : shape;
  const plan = layOut(shape.sheet);
  return plan.ok ? { ok: true, sheet: shape.sheet, plan } : plan;
}

/** The shape of a form's control is hidden, and the control shows all the same. */
const isPrinted = ({ hidden, shape }: SheetThing): boolean =>
  !hidden || (shape?.control !== undefined && !shape.control.unprinted);

type Heights = Pick<ReaderSheet, 'rows' | 'format'> & { readonly made: PrintSheet['rows'] };
/** By a sheet's cells, which stay the same record while it is open. */
const lastHeights = new WeakMap<object, Heights>();

/** Typing changes the rows' list and hardly ever a height: the rows that are the very same need no second look. */
function heightsOn(
  prep: PreparedView,
  index: number,
  sheet: ReaderSheet,
  fitted: ReadonlyMap<number, number>,
): PrintSheet['rows'] {
  const cells = cellsAt(prep, index);
  if (cells === null || fitted.size > 0) return heightsOf(sheet, fitted);
  const { rows, format } = sheet;
  const had = lastHeights.get(cells);
  const stands =
    had?.format.defaultRowHeight === format.defaultRowHeight &&
    had.format.zeroHeight === format.zeroHeight &&
    sameHeights(had.rows, rows);
  const made = stands ? had.made : heightsOf(sheet);
  lastHeights.set(cells, { rows, format, made });
  return made;
}

function sameHeights(before: readonly RowEntry[], now: readonly RowEntry[]): boolean {
  if (before.length !== now.length) return false;
  // A hundred thousand rows at each key press: a call for each would take longer than the rest.
  for (let at = 0; at < now.length; at++) {
    const [was, row] = [before[at]!, now[at]!];
    if (was !== row && (was.r !== row.r || was.hidden !== row.hidden || was.height !== row.height)) return false;
  }
  return true;
}

/** The cells that lie under things. `lines` is asked only where it has to be. */
export function cellsUnder(things: readonly SheetThing[], lines: () => LayoutFacts | null): readonly Area[] {
  let starts: Starts | null = null;
  const found: Area[] = [];
  for (const { from, to, at, size } of things) {
    if (to) {
      // What ends at the very start of a line stands before it.
      const [bottom, right] = [to.row + (to.rowOff > 0 ? 1 : 0), to.col + (to.colOff > 0 ? 1 : 0)];
      found.push({ top: (from?.row ?? 0) + 1, left: (from?.col ?? 0) + 1, bottom, right });
    } else if (size) {
      const layout: LayoutFacts | null = starts ? null : lines();
      starts ??= layout && lineStarts(layout);
      if (starts === null) continue;
      const { row, col } = starts;
      const x = at?.x ?? col((from?.col ?? 0) + 1) + (from?.colOff ?? 0);
      const y = at?.y ?? row((from?.row ?? 0) + 1) + (from?.rowOff ?? 0);
      found.push({
        top: lastWhere(1, MAX_ROW, line => row(line) <= y),
        left: lastWhere(1, MAX_COL, line => col(line) <= x),
        bottom: lastWhere(1, MAX_ROW, line => row(line) < y + size.h),
        right: lastWhere(1, MAX_COL, line => col(line) < x + size.w),
      });
    }
  }
  return found.map(area => ({
    ...area,
    bottom: Math.min(Math.max(area.bottom, area.top), MAX_ROW),
    right: Math.min(Math.max(area.right, area.left), MAX_COL),
  }));
}

/** Of whole columns and whole rows only what is used prints; of any other block all of it. */
const usedOf = (area: Area, { maxRow, maxCol }: PrintSheet['extent']): Area => ({
  ...area,
  bottom: area.top === 1 && area.bottom === MAX_ROW ? maxRow : area.bottom,
  right: area.left === 1 && area.right === MAX_COL ? maxCol : area.right,
});

/** The font that cells have which nobody formatted. */
export const standardFont = ({ looks }: PreparedView): StandardFont => looks[0]?.font ?? { name: null, size: null };

/** The rows that no program gave a height, in points. */
function fittedOn(prep: PreparedView, index: number, sheet: ReaderSheet): ReadonlyMap<number, number> {
  const cells = cellsAt(prep, index);
  if (cells === null) return new Map();
  const usual = rowPx(sheet.format.defaultRowHeight) || 20;
  // Most sheets have no such row, and need no widths.
  const heights = fittedRows(prep, cells, usual, {
    dpr: scaleOf(prep, sheet),
    colPx: col => geometryOf(prep, sheet).colPx(col),
  });
  return new Map(Array.from(heights, ([row, px]) => [row, (px * 3) / 4]));
}
