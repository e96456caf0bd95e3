/**
 * A scanned sheet's widths and heights in the pixels the grid draws, and back to what Excel stores.
 *
 * Excel works in the screen's real pixels, so a column depends on the screen's scale: a stored width counts digits of the
 * workbook's standard font, which are whole device pixels wide. Rows are in points and do not.
 */

import { deviceDigit, halfUp } from './digits.ts';
import { parseRange } from './sheet.ts';
import type { LayoutFacts, RowEntry, ScannedSheet, SheetFormat, StandardFont } from './types.ts';
import { cellOf, headings, MAX_COL } from './view.ts';

const cut = Math.trunc;

/** What a column has beside its digits, in device pixels: a quarter of a digit on either side, and the gridline. */
export const paddingFor = (digit: number): number => 2 * Math.ceil(digit / 4) + 1;

const devicePx = (width: number, digit: number): number =>
  Math.max(0, cut(((256 * width + cut(128 / digit)) / 256) * digit));

/** The most characters that a column holds. */
const WIDEST = 255;

/** So many device pixels as a file has them. */
export const storedOf = (px: number, digit: number): number =>
  cut((Math.min(px, WIDEST * digit + paddingFor(digit)) / digit) * 256) / 256;

/** A stored width in CSS pixels. */
export function colPx(width: number, scale?: number, font?: StandardFont | null): number;
export function colPx(width: number | null, scale?: number, font?: StandardFont | null): number | null;
export function colPx(width: number | null, scale = 1, font: StandardFont | null = null): number | null {
  return width === null ? null : devicePx(width, deviceDigit(scale, font)) / scale;
}

/** A default column in device pixels: whole digits and padding, rounded up to a multiple of 8. */
const defaultDevicePx = (base: number | null, digit: number): number =>
  Math.ceil(((base || 8) * digit + paddingFor(digit)) / 8) * 8;

export const defaultColPx = (baseColWidth: number | null, scale = 1, font: StandardFont | null = null): number =>
  defaultDevicePx(baseColWidth, deviceDigit(scale, font)) / scale;

/** Points in CSS pixels. */
export function rowPx(points: number): number;
export function rowPx(points: number | null): number | null;
export function rowPx(points: number | null): number | null {
  return points === null ? null : Math.max(0, (points * 4) / 3);
}

/** What Excel stores for a column of so many characters, to the nearest dot; null for a number of them that no column has. */
export function storedWidth(chars: number, font: StandardFont | null, scale = 1): number | null {
  if (!(chars >= 1 && chars <= WIDEST)) return null;
  const digit = deviceDigit(scale, font);
  return storedOf(halfUp(chars * digit) + paddingFor(digit), digit);
}

/** What Excel stores for a column of the default width that needs an element for its format alone. */
export function defaultStoredWidth(baseColWidth: number | null, font: StandardFont | null, scale = 1): number {
  const digit = deviceDigit(scale, font);
  return storedOf(defaultDevicePx(baseColWidth, digit), digit);
}

/** A stored width as Excel's Column Width box shows it, to two places. */
export function columnChars(width: number | null, scale = 1, font: StandardFont | null = null): number | null {
  if (width === null) return null;
  const digit = deviceDigit(scale, font);
  return charsOf(devicePx(width, digit), digit);
}

/** The width of a sheet's usual columns as the same box shows it. */
export function defaultChars(
  { defaultColWidth, baseColWidth }: Pick<SheetFormat, 'defaultColWidth' | 'baseColWidth'>,
  scale = 1,
  font: StandardFont | null = null,
): number {
  const digit = deviceDigit(scale, font);
  return charsOf(
    defaultColWidth === null ? defaultDevicePx(baseColWidth, digit) : devicePx(defaultColWidth, digit),
    digit,
  );
}

function charsOf(device: number, digit: number): number {
  const padding = paddingFor(digit);
  const chars = device < digit + padding ? device / (digit + padding) : (device - padding) / digit;
  return halfUp(chars * 100) / 100;
}

/** The furthest row and column a sheet uses. */
export function extent(sheet: Pick<ScannedSheet, 'dimension' | 'rows' | 'merges'>): {
  readonly maxRow: number;
  readonly maxCol: number;
} {
  const used = parseRange(sheet.dimension);
  let maxRow = Math.max(1, used?.bottom ?? 0, sheet.rows.at(-1)?.r ?? 0);
  let maxCol = Math.max(1, used?.right ?? 0);
  for (const { bottom, right } of sheet.merges) {
    maxRow = Math.max(maxRow, bottom);
    maxCol = Math.max(maxCol, right);
  }
  return { maxRow, maxCol };
}

type LayoutOptions = {
  readonly dpr?: number | undefined;
  /** The workbook's standard font. */
  readonly font?: StandardFont | null | undefined;
};

/** What the grid lays a sheet out with. */
export function sheetLayout(sheet: ScannedSheet, { dpr = 1, font = null }: LayoutOptions = {}): LayoutFacts {
  const scale = Number.isFinite(dpr) && dpr > 0 && dpr <= 8 ? dpr : 1;
  const { format, views } = sheet;
  // Formulas are drawn in columns twice as wide; what the file keeps does not change.
  const factor = views.showFormulas ? 2 : 1;
  const defaultRow = rowPx(format.defaultRowHeight) || 20;
  const defaultCol =
    factor * (colPx(format.defaultColWidth, scale, font) ?? defaultColPx(format.baseColWidth, scale, font));

  const cols: LayoutFacts['cols'][number][] = [];
  const colStyles: LayoutFacts['colStyles'][number][] = [];
  for (const { min, max, width, hidden, style } of sheet.cols) {
    const last = Math.min(max, MAX_COL);
    if (style !== 0) colStyles.push([min, last, style]);
    if (!hidden && width === null) continue;
    const px = hidden ? 0 : factor * (colPx(width, scale, font) ?? 0);
    if (hidden || px !== defaultCol) cols.push([min, last, px, hidden]);
  }

  // With `zeroHeight` only the rows the file names are shown.
  const usual = format.zeroHeight ? 0 : defaultRow;
  const rows: LayoutFacts['rows'][number][] = [];
  const rowStyles: LayoutFacts['rowStyles'][number][] = [];
  for (const row of sheet.rows) {
    if (row.style !== null) rowStyles.push([row.r, row.style]);
    const px = heightOf(row, defaultRow);
    if (row.hidden || px !== usual) rows.push([row.r, px, row.hidden]);
  }

  const digit = deviceDigit(scale, font);
  return {
    defaultRowPx: defaultRow,
    defaultColPx: defaultCol,
    zeroHeight: format.zeroHeight,
    widthUnit: factor === 1 ? { digit, padding: paddingFor(digit), dpr: scale } : null,
    cols,
    rows,
    ...extent(sheet),
    merges: sheet.merges.map(({ top, left, bottom, right }) => [top, left, bottom, right]),
    colStyles,
    rowStyles,
    frozen:
      views.frozen === null ? null : { rows: views.frozen.rows, cols: views.frozen.cols, first: views.frozen.first },
    split: splitOf(sheet, scale),
    scrolled: { first: cellOf(views.topLeft), main: cellOf(views.pane?.topLeftCell ?? null) },
    gridlines: views.showGridLines,
    headers: views.showHeaders,
    formulas: views.showFormulas,
    zoom: views.zoom || 100,
    rightToLeft: views.rightToLeft,
    mode: views.mode === 'pageBreakPreview' ? 'pageBreakPreview' : 'normal',
  };
}

const heightOf = (row: RowEntry, usual: number): number => (row.hidden ? 0 : (rowPx(row.height) ?? usual));

/**
 * A saved split's first parts in CSS pixels at the sheet's zoom. The file counts from the window's edge, headings and
 * all, but says neither the screen nor how long its row numbers were: this screen's and those near the split are taken.
 */
function splitOf({ views }: ScannedSheet, scale: number): LayoutFacts['split'] {
  const { split } = views;
  if (split === null) return null;
  const digits = Math.max(3, String(split.first.row + 40).length);
  const size = headings(views.zoom || 100, digits, 96 * scale);
  const part = (twips: number, heading: number): number =>
    twips === 0 ? 0 : Math.max(0, twips / 15 - heading / scale);
  return { x: part(split.x, size.w), y: part(split.y, size.h), first: split.first, main: split.main };
}
