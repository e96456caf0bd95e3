/**
 * A scanned sheet's widths and heights in the pixels the grid draws, and back to what Excel stores.
 *
 * Excel works in the screen's real pixels, so a column depends on the screen's scale: a stored width counts digits, which
 * are whole device pixels wide. How wide depends on the workbook's standard font, so callers hand in its widest digit in
 * CSS pixels. Rows are in points and do not. Widths are drawn for every font but written only for the fonts and scales
 * at which Excel's own were measured; everything else is refused in a sentence.
 */

import type { parseRange as ParseRange } from './sheet.ts';
import type { LayoutFacts, RowEntry, ScannedSheet, SheetFormat, StandardFont } from './types.ts';
import { cellOf, headings, MAX_COL } from './view.ts';

/** The widest digit of the 11-point fonts Excel defaults to, at 96 dots an inch: on screen it takes whole pixels. */
const MDW_96 = 7.45;

/** The screen's scales at which Excel's widths are known: all of them count whole digits and their padding. */
const WIDTH_SCALES: ReadonlySet<number> = new Set([1, 1.25, 1.5, 2]);

const WIDTH_FONTS: ReadonlySet<string> = new Set(['Aptos Narrow 11', 'Calibri 11']);

const cut = Math.trunc;
const halfUp = (value: number): number => Math.floor(value + 0.5);

/** A font's widest digit in whole device pixels. */
export const deviceDigit = (scale: number, digit = MDW_96): number => Math.max(1, halfUp(digit * scale));

/** What a column has beside its digits, in device pixels: a quarter of a digit on either side, and the gridline. */
export const paddingFor = (deviceDigit: number): number => 2 * Math.ceil(deviceDigit / 4) + 1;

const devicePx = (width: number, digit: number): number =>
  Math.max(0, cut(((256 * width + cut(128 / digit)) / 256) * digit));

/** A stored width in CSS pixels. */
export function colPx(width: number, scale?: number, digit?: number): number;
export function colPx(width: number | null, scale?: number, digit?: number): number | null;
export function colPx(width: number | null, scale = 1, digit = MDW_96): number | null {
  return width === null ? null : devicePx(width, deviceDigit(scale, digit)) / scale;
}

/** A default column in device pixels: whole digits and padding, rounded up to a multiple of 8. */
const defaultDevicePx = (base: number, digit: number): number => Math.ceil((base * digit + paddingFor(digit)) / 8) * 8;

export const defaultColPx = (baseColWidth: number | null, scale = 1, digit = MDW_96): number =>
  defaultDevicePx(baseColWidth || 8, deviceDigit(scale, digit)) / scale;

/** Points in CSS pixels. */
export function rowPx(points: number): number;
export function rowPx(points: number | null): number | null;
export function rowPx(points: number | null): number | null {
  return points === null ? null : Math.max(0, (points * 4) / 3);
}

const isMeasured = (font: StandardFont | null): boolean =>
  font !== null && WIDTH_FONTS.has(`${font.name} ${font.size}`);

/** What Excel stores for a column of so many whole characters; null where that was not measured. */
export function storedWidth(chars: number, font: StandardFont | null, scale = 1): number | null {
  if (widthProblem(font, scale) !== null || !Number.isInteger(chars) || chars < 1 || chars > 255) return null;
  const digit = deviceDigit(scale);
  return cut(((chars * digit + paddingFor(digit)) / digit) * 256) / 256;
}

/** What Excel stores for a column of the default width that needs an element for its format alone. */
export function defaultStoredWidth(baseColWidth: number | null, font: StandardFont | null, scale = 1): number | null {
  if (widthProblem(font, scale) !== null || (baseColWidth ?? 8) !== 8) return null;
  const digit = deviceDigit(scale);
  return cut((defaultDevicePx(8, digit) / digit) * 256) / 256;
}

/** A stored width as Excel's Column Width box shows it, to two places. */
export function columnChars(width: number | null, scale = 1, standardDigit = MDW_96): number | null {
  if (width === null || !WIDTH_SCALES.has(scale)) return null;
  const digit = deviceDigit(scale, standardDigit);
  return charsOf(devicePx(width, digit), digit);
}

/** The width of a sheet's usual columns as the same box shows it. */
export function defaultChars(
  { defaultColWidth, baseColWidth }: Pick<SheetFormat, 'defaultColWidth' | 'baseColWidth'>,
  scale = 1,
  standardDigit = MDW_96,
): number | null {
  if (defaultColWidth !== null || !WIDTH_SCALES.has(scale)) return columnChars(defaultColWidth, scale, standardDigit);
  const digit = deviceDigit(scale, standardDigit);
  return charsOf(defaultDevicePx(baseColWidth || 8, digit), digit);
}

function charsOf(device: number, digit: number): number {
  const padding = paddingFor(digit);
  const chars = device < digit + padding ? device / (digit + padding) : (device - padding) / digit;
  return halfUp(chars * 100) / 100;
}

/** Why column widths cannot be written for this standard font at this scale, or null. */
export function widthProblem(font: StandardFont | null, scale = 1): string | null {
  if (!isMeasured(font)) {
    const named = `${font?.name ?? 'not named'}${font?.size ? ` ${font.size}` : ''}`;
    return `This workbook's standard font is ${named}, and the widths Excel gives columns in that font have not been measured yet, so column widths here are left as they are.`;
  }
  if (!WIDTH_SCALES.has(scale)) {
    return `Excel stores a column's width in a way that depends on the screen's scaling, and at ${halfUp(scale * 100)}% that has not been measured yet, so column widths are left as they are.`;
  }
  return null;
}

/** The furthest row and column a sheet uses. */
export function extent(
  sheet: Pick<ScannedSheet, 'dimension' | 'rows' | 'merges'>,
  parseRange: typeof ParseRange,
): { readonly maxRow: number; readonly maxCol: number } {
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
  readonly parseRange: typeof ParseRange;
  readonly dpr?: number | undefined;
  /** The standard font's widest digit in CSS pixels. */
  readonly digit?: number | undefined;
};

/** What the grid lays a sheet out with. */
export function sheetLayout(sheet: ScannedSheet, { parseRange, dpr = 1, digit = MDW_96 }: LayoutOptions): LayoutFacts {
  const scale = Number.isFinite(dpr) && dpr > 0 && dpr <= 8 ? dpr : 1;
  const { format, views } = sheet;
  // Formulas are drawn in columns twice as wide; what the file keeps does not change.
  const factor = views.showFormulas ? 2 : 1;
  const defaultRow = rowPx(format.defaultRowHeight) || 20;
  const defaultCol =
    factor * (colPx(format.defaultColWidth, scale, digit) ?? defaultColPx(format.baseColWidth, scale, digit));

  const cols: LayoutFacts['cols'][number][] = [];
  const colStyles: LayoutFacts['colStyles'][number][] = [];
  for (const { min, max, width, hidden, style } of sheet.cols) {
    const last = Math.min(max, MAX_COL);
    if (style !== 0) colStyles.push([min, last, style]);
    if (!hidden && width === null) continue;
    const px = hidden ? 0 : factor * (colPx(width, scale, digit) ?? 0);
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

  const unit = deviceDigit(scale, digit);
  return {
    defaultRowPx: defaultRow,
    defaultColPx: defaultCol,
    zeroHeight: format.zeroHeight,
    widthUnit: factor === 1 && WIDTH_SCALES.has(scale) ? { digit: unit, padding: paddingFor(unit), dpr: scale } : null,
    cols,
    rows,
    ...extent(sheet, parseRange),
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
