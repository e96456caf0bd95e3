/** How wide a column becomes for a date or number typed into it that would show as ####, as in Excel. */
import { cellWidth } from '../../xlsx/display/fit.ts';
import { holds } from '../../xlsx/read/areas.ts';
import { numberOf } from '../../xlsx/read/cellvalue.ts';
import { colPx, defaultColPx, storedWidth } from '../../xlsx/read/geometry.ts';
import { formatCodeOf } from '../../xlsx/read/styles.ts';
import { cellsAt } from './cells.ts';
import { geometryOf } from './layout.ts';
import type { PreparedView } from './types.ts';

/** The widest that a number in any format gets. */
const MOST = 60;

/**
 * The whole characters that the column needs; null where the value has room, where somebody gave the column a width, or
 * where nobody knows the widths of the workbook's font on this screen.
 */
export function charsFor(prep: PreparedView, index: number, row: number, col: number, dpr: number): number | null {
  const cells = cellsAt(prep, index);
  const cell = cells?.at(row, col);
  if (!cells || !cell || cell.f !== null) return null;
  const { sheet } = cells;
  const { reader, book, looks } = prep;
  const value = numberOf(cell, book.date1904);
  const look = looks[cell.s] ?? looks[0];
  const isSized = sheet.cols.some(
    ({ min, max, width, hidden }) => min <= col && col <= max && (width !== null || hidden),
  );
  if (value === null || look === undefined || isSized || look.align.rotation !== 0 || look.align.shrink) return null;
  if (sheet.merges.some(area => holds(area, row, col)) || sheet.views.showFormulas) return null;

  const full = reader.display(sheet, cell);
  if (full === null || full.kind !== 'number' || full.hashes) return null;
  const { digit } = geometryOf(prep, sheet);
  const fits = (px: number): boolean => {
    const { size, name } = look.font;
    const shown = reader.display(sheet, cell, cellWidth(px, { dpr, sizePt: size, font: name }));
    if (shown?.hashes) return false;
    // In General a fraction gives up places where there is no room; a whole number is shown whole.
    const isGeneral = formatCodeOf(reader.styles, cell.s, reader.locale) === 'General';
    return !isGeneral || !Number.isInteger(value) || shown?.text === full.text;
  };
  const { defaultColWidth, baseColWidth } = sheet.format;
  const usual = colPx(defaultColWidth, dpr, digit) ?? defaultColPx(baseColWidth, dpr, digit);
  if (fits(usual)) return null;
  for (let chars = 1; chars <= MOST; chars++) {
    const stored = storedWidth(chars, reader.styles.fonts[0] ?? null, dpr);
    if (stored === null) return null;
    const px = colPx(stored, dpr, digit);
    if (px > usual && fits(px)) return chars;
  }
  return null;
}
