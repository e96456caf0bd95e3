/** A sheet laid out on paper as it now shows: rows kept out of sight take no room, and rows are as high as on the screen. */
import { severalCells } from '../../xlsx/read/areas.ts';
import { extent, rowPx } from '../../xlsx/read/geometry.ts';
import { lastWhere } from '../../xlsx/read/ordered.ts';
import { parseRange } from '../../xlsx/read/sheet.ts';
import { lineStarts, type Starts } from '../../xlsx/read/starts.ts';
import type { Area, LayoutFacts, ReaderSheet, SheetThing, StandardFont } from '../../xlsx/read/types.ts';
import { MAX_COL, MAX_ROW } from '../../xlsx/read/view.ts';
import { lastCell } from '../../xlsx/tools/moves.ts';
import {
  heightsOf,
  layOut,
  type PagePlan,
  type PrintSheet,
  type Refused,
  type ShapePaper,
  shapeOf,
} from '../../xlsx/tools/pages.ts';
import { cellsAt } from './cells.ts';
import { fittedRows } from './fittedrows.ts';
import { geometryOf, heldOn, linesOn, scaleOf } from './layout.ts';
import type { PreparedView } from './types.ts';

export type LaidPages = { readonly ok: true; readonly sheet: PrintSheet; readonly plan: PagePlan };

export function pagesOn(prep: PreparedView, index: number, paper: ShapePaper): LaidPages | Refused {
  const sheet = prep.reader.sheet(index);
  if (sheet === null) return { ok: false, why: 'This sheet could not be read.' };
  const things = heldOn(prep, sheet).things.filter(({ hidden }) => !hidden);
  const fitted = fittedOn(prep, index, sheet);
  const used = withThings(usedOn(sheet), things, () => linesOn(prep, index, scaleOf(prep, sheet)));
  const areas = paper.areas?.map(area => usedOf(area, used)) ?? null;
  const heights = heightsOn(prep, index, sheet, fitted);
  const facts = { extent: used, font: standardFont(prep), heights, things: things.length > 0 };
  const shape = shapeOf(sheet, { ...paper, areas }, facts);
  if (!shape.ok) return shape;
  const plan = layOut(shape.sheet);
  return plan.ok ? { ok: true, sheet: shape.sheet, plan } : plan;
}

/**
 * How far the sheet goes: to its last cell with anything in it or a format on it. Excel's files say so, and are believed
 * while a last row with cells bears them out: rows emptied since leave the saying behind, and other programs' files may say
 * nothing, or A1 whatever there is.
 */
function usedOn(sheet: ReaderSheet): Extent {
  const said = parseRange(sheet.dimension);
  const last = sheet.rows.at(-1);
  if (severalCells(said) && last?.empty === false && last.r >= said.bottom) return extent(sheet, parseRange);
  const { row, col } = lastCell(sheet.text, sheet);
  const joined = extent({ dimension: null, rows: [], merges: sheet.merges }, parseRange);
  return { maxRow: Math.max(joined.maxRow, row), maxCol: Math.max(joined.maxCol, col) };
}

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
    had.rows.length === rows.length &&
    had.rows.every((row, at) => {
      const now = rows[at]!;
      return row === now || (row.r === now.r && row.hidden === now.hidden && row.height === now.height);
    });
  const made = stands ? had.made : heightsOf(sheet);
  lastHeights.set(cells, { rows, format, made });
  return made;
}

type Extent = PrintSheet['extent'];

/** Excel prints what is drawn on a sheet also where it stands past the last cell. `lines` is asked only where it has to be. */
function withThings(used: Extent, things: readonly SheetThing[], lines: () => LayoutFacts | null): Extent {
  let starts: Starts | null = null;
  let { maxRow, maxCol } = used;
  for (const { from, to, at, size } of things) {
    if (to) {
      // What ends at the very start of a line stands before it.
      maxRow = Math.max(maxRow, to.row + (to.rowOff > 0 ? 1 : 0));
      maxCol = Math.max(maxCol, to.col + (to.colOff > 0 ? 1 : 0));
    } else if (size) {
      const layout: LayoutFacts | null = starts ? null : lines();
      starts ??= layout && lineStarts(layout);
      if (starts === null) continue;
      const { row, col } = starts;
      const x = (at?.x ?? col((from?.col ?? 0) + 1) + (from?.colOff ?? 0)) + size.w;
      const y = (at?.y ?? row((from?.row ?? 0) + 1) + (from?.rowOff ?? 0)) + size.h;
      maxRow = Math.max(
        maxRow,
        lastWhere(1, MAX_ROW, line => row(line) < y),
      );
      maxCol = Math.max(
        maxCol,
        lastWhere(1, MAX_COL, line => col(line) < x),
      );
    }
  }
  return { maxRow: Math.min(maxRow, MAX_ROW), maxCol: Math.min(maxCol, MAX_COL) };
}

/** Of whole columns and whole rows only what is used prints; of any other block all of it. */
const usedOf = (area: Area, { maxRow, maxCol }: Extent): Area => ({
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
