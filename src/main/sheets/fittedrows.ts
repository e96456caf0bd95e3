/**
 * How high rows are drawn whose wrapped text was never fitted. Excel writes a height for each row that is not of the usual
 * one, and fits rows without a height when it opens a file. Text files have none, nor have workbooks that other programs
 * write: at the usual height such a row would show the last line of its text alone.
 *
 * This is for the screen only, so widths that nobody measured are taken as near as they come. None of it is ever written.
 */
import { digitWidth } from '../../xlsx/display/digits.ts';
import { cellWidth } from '../../xlsx/display/fit.ts';
import { riseFall } from '../../xlsx/display/heights.ts';
import { linesWithin } from '../../xlsx/display/textwidth.ts';
import { holds } from '../../xlsx/read/areas.ts';
import { findTag, flagAttr } from '../../xlsx/read/tags.ts';
import type { Look, ReaderSheet, RowEntry } from '../../xlsx/read/types.ts';
import { cellsAt, type SheetCells } from './cells.ts';
import type { PreparedView, SheetGeometry } from './types.ts';
import { heldValue } from './values.ts';

/** The highest a row can be: 409.5 points. */
const HIGHEST = 546;

/** The heights in CSS pixels by row, of those alone that are higher than usual. */
export function fittedRows(
  prep: PreparedView,
  cells: SheetCells,
  usual: number,
  geometry: Pick<SheetGeometry, 'dpr' | 'colPx'>,
): ReadonlyMap<number, number> {
  const heights = new Map<number, number>();
  const { sheet } = cells;
  const wrapping = prep.looks.flatMap(({ align }, s) => (align.wrap && align.rotation === 0 ? [s] : []));
  if (wrapping.length === 0 || sheet.format.zeroHeight) return heights;
  const wraps = new RegExp(`\\ss\\s*=\\s*["'](?:${wrapping.join('|')})["']`);
  for (const row of neverFitted(sheet)) {
    if (!wraps.test((row.own ?? sheet.text).slice(row.start, row.end))) continue;
    let px = usual;
    for (const cell of cells.cellsIn(row)) {
      const look = prep.looks[cell.s];
      if (!look?.align.wrap || look.align.rotation !== 0) continue;
      // Excel fits no row to joined cells.
      if (sheet.merges.some(area => holds(area, row.r, cell.col))) continue;
      const value = heldValue(prep, cells, cell);
      if (value.kind === 's') px = Math.max(px, heightOf(value.v, look.font, geometry.colPx(cell.col), geometry.dpr));
    }
    if (px > usual) heights.set(row.r, Math.min(px, HIGHEST));
  }
  return heights;
}

/** Whether another text in the cell can make its row another height on the screen. */
export function fitsRow(prep: PreparedView, index: number, row: number, col: number): boolean {
  const cells = cellsAt(prep, index);
  const entry = cells?.sheet.rows[cells.sheet.rowIndex.get(row) ?? -1];
  if (!cells || entry === undefined || entry.height !== null || isMarked(cells.sheet, entry)) return false;
  return prep.looks[cells.at(row, col)?.s ?? 0]?.align.wrap === true;
}

/** Excel marks each row it writes with its text's descent; such a row is as high as it says. */
const MARK = 'dyDescent';

const isMarked = ({ text }: ReaderSheet, row: RowEntry): boolean =>
  (row.own ?? text).slice(row.tag, row.start).includes(MARK);

/** Rows that neither Excel nor this app gave a height: also those written here into a workbook of Excel's, once saved. */
function neverFitted(sheet: ReaderSheet): readonly RowEntry[] {
  const { rows, text, format, data } = sheet;
  // The next mark of the text is looked for once, not for each of a hundred thousand rows.
  let mark = -1;
  const markedInText = ({ tag, start }: RowEntry): boolean => {
    if (mark < tag) mark = text.indexOf(MARK, tag);
    if (mark < 0) mark = text.length;
    return mark < start;
  };
  const found = rows.filter(
    row =>
      row.height === null &&
      !row.hidden &&
      !row.empty &&
      !(row.own === null ? markedInText(row) : isMarked(sheet, row)),
  );
  // A usual height that was set by hand holds for every row without another.
  const fixed =
    found.length > 0 && format.present && flagAttr(findTag(text, 'sheetFormatPr', 0, data.start), 'customHeight');
  return fixed ? [] : found;
}

function heightOf(text: string, font: Look['font'], colPx: number, dpr: number): number {
  if (colPx === 0) return 0;
  const { avail, measure } = cellWidth(colPx, { dpr, sizePt: font.size });
  // The widths are those of one font; another is as much wider as its digits are.
  const share = digitWidth(font) / digitWidth({ name: 'Aptos Narrow', size: font.size });
  const { lines } = linesWithin(text, avail, part => measure(part) * share) ?? { lines: 1 };
  if (lines === 1) return 0;
  const em = ((font.size * 96) / 72) * dpr;
  const [rise, fall] = riseFall(font, { dpr }) ?? [Math.round(em), Math.round(em / 4) + 1];
  return (lines * (rise + fall)) / dpr;
}
