/** How wide a column becomes for a date or number in it that would show as ####, as in Excel. */
import { cellWidth } from '../../xlsx/display/fit.ts';
import { columnPx } from '../../xlsx/display/textwidth.ts';
import { areaAt } from '../../xlsx/formula/areaindex.ts';
import { widthText } from '../../xlsx/rail/looks/colfit.ts';
import { numberOf } from '../../xlsx/read/cellvalue.ts';
import { deviceDigit } from '../../xlsx/read/digits.ts';
import { colPx, defaultColPx } from '../../xlsx/read/geometry.ts';
import { columnAt } from '../../xlsx/read/ordered.ts';
import { eachCellOf } from '../../xlsx/read/plaincells.ts';
import { formatCodeOf } from '../../xlsx/read/styles.ts';
import type { Area, CellRecord, ColumnEntry } from '../../xlsx/read/types.ts';
import { cellsAt, type SheetCells } from './cells.ts';
import { standardFontOf } from './layout.ts';
import type { PreparedView } from './types.ts';

/** So many numbers are drawn for one change, to see how wide they are. */
const MOST_DRAWN = 100_000;

/**
 * Somebody gave the column a width, or hid it. One that was fitted goes on growing, and so does one that is listed with the
 * usual width for another reason, such as its look.
 */
function isSized(column: ColumnEntry | undefined): boolean {
  return column !== undefined && (column.hidden || (column.customWidth && !column.bestFit));
}

/** What an unsized column is wide, in pixels at 100%. */
function usualPx(
  prep: PreparedView,
  { format }: SheetCells['sheet'],
  column: ColumnEntry | undefined,
  dpr: number,
): number {
  const font = standardFontOf(prep);
  return colPx(column?.width ?? format.defaultColWidth, dpr, font) ?? defaultColPx(format.baseColWidth, dpr, font);
}

/** The device pixels that the column needs; null where the value has room, or where somebody gave the column a width. */
function pixelsFor(prep: PreparedView, index: number, row: number, col: number, dpr: number): number | null {
  const cells = cellsAt(prep, index);
  const cell = cells?.at(row, col);
  if (!cells || !cell) return null;
  const { sheet } = cells;
  const { reader, book, looks } = prep;
  const value = numberOf(cell, book.date1904);
  const look = looks[cell.s] ?? looks[0];
  const column = columnAt(sheet.cols, col);
  if (value === null || look === undefined || isSized(column) || look.align.rotation !== 0 || look.align.shrink)
    return null;
  if (areaAt(sheet.merges, row, col) || sheet.views.showFormulas) return null;

  const code = formatCodeOf(reader.styles, cell.s, reader.locale);
  const isGeneral = code === 'General';
  // What a formula comes to in General is written with fewer digits where there is no room.
  if (cell.f !== null && isGeneral) return null;
  const full = reader.display(sheet, cell);
  if (full === null || full.kind !== 'number' || full.hashes) return null;
  const font = standardFontOf(prep);
  const usual = usualPx(prep, sheet, column, dpr);
  const { size, name } = look.font;
  const shown = reader.display(sheet, cell, cellWidth(usual, { dpr, sizePt: size, font: name }));
  // In General a fraction gives up places where there is no room; a whole number is shown whole.
  const hasRoom = !shown?.hashes && (!isGeneral || !Number.isInteger(value) || shown?.text === full.text);
  if (hasRoom) return null;
  const text = widthText({ kind: 'n', v: value }, code, prep);
  const px = columnPx(text, look.font, { dpr, unit: deviceDigit(dpr, font) });
  return px > usual * dpr ? px : null;
}

/** The columns of a block that what stands in it now needs wider, each with its device pixels. */
export function widerFor(prep: PreparedView, index: number, area: Area, dpr: number): ReadonlyMap<number, number> {
  const cells = cellsAt(prep, index);
  if (cells === null) return new Map();
  const { reader, book } = prep;
  const { top, left, bottom, right } = area;
  const columns = Array.from({ length: right - left + 1 }, () => ({ seen: new Set<string | number>(), px: 0 }));
  const see = (row: number, col: number, shape: string | number): void => {
    const column = columns[col - left]!;
    if (column.seen.has(shape)) return;
    column.seen.add(shape);
    column.px = Math.max(column.px, pixelsFor(prep, index, row, col, dpr) ?? 0);
  };
  let drawn = 0;
  /** By format, asked once each: a typed value meets one, and a workbook may have thousands. */
  const codes: string[] = [];
  const codeOf = (s: number): string => (codes[s] ??= formatCodeOf(reader.styles, s, reader.locale));
  const isGeneral = (s: number): boolean => codeOf(s) === 'General';
  const draw = (cell: CellRecord | null): void => {
    if (cell === null || drawn > MOST_DRAWN || numberOf(cell, book.date1904) === null) return;
    if (cell.f !== null && isGeneral(cell.s)) return;
    drawn++;
    // Every digit is as wide as every other.
    see(cell.row, cell.col, `${cell.s} ${reader.display(cells.sheet, cell)?.text.replace(/\d/g, '0')}`);
  };
  const within = (col: number): boolean => col >= left && col <= right;
  for (const entry of cells.entries(top, bottom)) {
    eachCellOf(
      cells.sheet.text,
      entry,
      ({ col, s, type, formula, from, to }, source) => {
        if (!within(col) || type !== 'n' || from < 0 || (formula && isGeneral(s))) return;
        const shape = shapeOf(source.slice(from, to), codeOf(s));
        if (shape !== null) see(entry.r, col, s * SHAPES + shape);
        // Once enough were drawn, no further row is read for it.
        else if (drawn <= MOST_DRAWN) draw(cells.at(entry.r, col));
      },
      cell => within(cell.col) && draw(cell),
    );
  }
  return new Map(columns.flatMap(({ px }, at) => (px > 0 ? [[left + at, px] as const] : [])));
}

/** The columns of a block in which a text is cut off by what stands beside it, each with the device pixels it needs. */
export function cutTexts(prep: PreparedView, index: number, area: Area, dpr: number): ReadonlyMap<number, number> {
  const needed = new Map<number, number>();
  const cells = cellsAt(prep, index);
  if (cells === null) return needed;
  const { sheet } = cells;
  const unit = deviceDigit(dpr, standardFontOf(prep));
  for (const cell of cells.block(area)) {
    const { row, col } = cell;
    const column = columnAt(sheet.cols, col);
    const shown = prep.reader.display(sheet, cell);
    const beside = cells.at(row, col + 1);
    const isCut = beside !== null && prep.reader.display(sheet, beside)?.text;
    if (shown?.kind !== 'text' || !isCut || isSized(column)) continue;
    const { font } = (prep.looks[cell.s] ?? prep.looks[0])!;
    const px = columnPx(shown.text, font, { dpr, unit });
    if (px > Math.max(needed.get(col) ?? 0, usualPx(prep, sheet, column, dpr) * dpr)) needed.set(col, px);
  }
  return needed;
}

/** A number that General shows just as it is written, if it is not long. */
const SHOWN = /^(?:0|-?(?:[1-9]\d*(?:\.\d*[1-9])?|0\.[1-9](?:\d*[1-9])?))$/;

const SHAPES = 512;

/** Formats that show each number with the same places, and those whose digits before the point tell how many they show. */
const PLACES = /^(?:#,##)?0(?:\.0+)?$/;
const WHOLE_PART = /^-?(?!9+(?:\.|$))[1-9]\d*(?=\.\d+$|$)/;

/** One figure for all numbers that are as wide as each other in a format; null for one that has to be drawn to know. */
function shapeOf(written: string, code: string): number | null {
  if (code !== 'General') {
    // Rounded, nines may become one digit more.
    const whole = PLACES.test(code) && written.length < 16 ? WHOLE_PART.exec(written)?.[0] : undefined;
    return whole === undefined ? null : whole.length * 2 + (written.startsWith('-') ? 1 : 0);
  }
  if (written.length > 10 || !SHOWN.test(written)) return null;
  return (written.length * 16 + written.indexOf('.') + 1) * 2 + (written.startsWith('-') ? 1 : 0);
}
