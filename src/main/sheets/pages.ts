/** A sheet laid out on paper as it now shows: rows kept out of sight take no room, and rows are as high as on the screen. */
import { severalCells } from '../../xlsx/read/areas.ts';
import { extent, rowPx } from '../../xlsx/read/geometry.ts';
import { parseRange } from '../../xlsx/read/sheet.ts';
import type { Area, ReaderSheet, StandardFont } from '../../xlsx/read/types.ts';
import { MAX_COL, MAX_ROW } from '../../xlsx/read/view.ts';
import { lastCell } from '../../xlsx/tools/moves.ts';
import {
  layOut,
  type PagePlan,
  type PrintSheet,
  type Refused,
  type ShapePaper,
  shapeOf,
} from '../../xlsx/tools/pages.ts';
import { cellsAt } from './cells.ts';
import { fittedRows } from './fittedrows.ts';
import { geometryOf } from './layout.ts';
import type { PreparedView } from './types.ts';

export type LaidPages = { readonly ok: true; readonly sheet: PrintSheet; readonly plan: PagePlan };

export function pagesOn(prep: PreparedView, index: number, paper: ShapePaper): LaidPages | Refused {
  const sheet = prep.reader.sheet(index);
  if (sheet === null) return { ok: false, why: 'This sheet could not be read.' };
  const used = usedOn(sheet);
  const areas = paper.areas?.map(area => usedOf(area, used)) ?? null;
  const shape = shapeOf(sheet, { ...paper, areas }, standardFont(prep), used, fittedOn(prep, index, sheet));
  if (!shape.ok) return shape;
  const plan = layOut(shape.sheet);
  return plan.ok ? { ok: true, sheet: shape.sheet, plan } : plan;
}

/**
 * How far the sheet goes: to its last cell with anything in it or a format on it. Excel's files say so; those of other
 * programs may not, or name A1 whatever there is.
 */
function usedOn(sheet: ReaderSheet): PrintSheet['extent'] {
  const said = extent(sheet, parseRange);
  if (severalCells(parseRange(sheet.dimension))) return said;
  const { row, col } = lastCell(sheet.text, sheet);
  return { maxRow: Math.max(said.maxRow, row), maxCol: Math.max(said.maxCol, col) };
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
  const heights = fittedRows(prep, cells, usual, geometryOf(prep, sheet));
  return new Map(Array.from(heights, ([row, px]) => [row, (px * 3) / 4]));
}
