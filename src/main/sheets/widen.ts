/** How wide a column becomes for a date or number in it that would show as ####, as in Excel. */
import { cellWidth } from '../../xlsx/display/fit.ts';
import { holds } from '../../xlsx/read/areas.ts';
import { numberOf } from '../../xlsx/read/cellvalue.ts';
import { colPx, defaultColPx, storedWidth } from '../../xlsx/read/geometry.ts';
import { formatCodeOf } from '../../xlsx/read/styles.ts';
import type { Area } from '../../xlsx/read/types.ts';
import { cellsAt } from './cells.ts';
import { geometryOf } from './layout.ts';
import type { PreparedView } from './types.ts';

/** The widest that a number in any format gets. */
const MOST = 60;

/** So many numbers are looked at for one change. */
const MOST_NUMBERS = 10_000;

/**
 * The whole characters that the column needs; null where the value has room, where somebody gave the column a width, or
 * where nobody knows the widths of the workbook's font on this screen.
 */
function charsFor(prep: PreparedView, index: number, row: number, col: number, dpr: number): number | null {
  const cells = cellsAt(prep, index);
  const cell = cells?.at(row, col);
  if (!cells || !cell) return null;
  const { sheet } = cells;
  const { reader, book, looks } = prep;
  const value = numberOf(cell, book.date1904);
  const look = looks[cell.s] ?? looks[0];
  const column = sheet.cols.find(({ min, max }) => min <= col && col <= max);
  // A column with a look of its own is written with a width, too, and one that was fitted goes on growing.
  const isSized = column !== undefined && (column.hidden || (column.customWidth && !column.bestFit));
  if (value === null || look === undefined || isSized || look.align.rotation !== 0 || look.align.shrink) return null;
  if (sheet.merges.some(area => holds(area, row, col)) || sheet.views.showFormulas) return null;

  const isGeneral = formatCodeOf(reader.styles, cell.s, reader.locale) === 'General';
  // What a formula comes to in General is written with fewer digits where there is no room.
  if (cell.f !== null && isGeneral) return null;
  const full = reader.display(sheet, cell);
  if (full === null || full.kind !== 'number' || full.hashes) return null;
  const { digit } = geometryOf(prep, sheet);
  const fits = (px: number): boolean => {
    const { size, name } = look.font;
    const shown = reader.display(sheet, cell, cellWidth(px, { dpr, sizePt: size, font: name }));
    if (shown?.hashes) return false;
    // In General a fraction gives up places where there is no room; a whole number is shown whole.
    return !isGeneral || !Number.isInteger(value) || shown?.text === full.text;
  };
  const { defaultColWidth, baseColWidth } = sheet.format;
  const usual = colPx(column?.width ?? defaultColWidth, dpr, digit) ?? defaultColPx(baseColWidth, dpr, digit);
  if (fits(usual)) return null;
  for (let chars = 1; chars <= MOST; chars++) {
    const stored = storedWidth(chars, reader.styles.fonts[0] ?? null, dpr);
    if (stored === null) return null;
    const px = colPx(stored, dpr, digit);
    if (px > usual && fits(px)) return chars;
  }
  return null;
}

/** The columns of a block that what stands in it now needs wider, each with its whole characters. */
export function widerFor(prep: PreparedView, index: number, area: Area, dpr: number): ReadonlyMap<number, number> {
  const cells = cellsAt(prep, index);
  const wider = new Map<number, number>();
  const seen = new Set<string>();
  let numbers = 0;
  for (const cell of cells?.block(area) ?? []) {
    if (numberOf(cell, prep.book.date1904) === null) continue;
    if (++numbers > MOST_NUMBERS) break;
    const { row, col } = cell;
    // Every digit is as wide as every other.
    const shown = `${col} ${cell.s} ${prep.reader.display(cells!.sheet, cell)?.text.replace(/\d/g, '0')}`;
    if (seen.has(shown)) continue;
    seen.add(shown);
    const chars = charsFor(prep, index, row, col, dpr);
    if (chars !== null) wider.set(col, Math.max(chars, wider.get(col) ?? 0));
  }
  return wider;
}
