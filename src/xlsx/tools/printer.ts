/**
 * The printer that pages are laid out for: the one that was measured, and what it would make of fonts that were not. Sizes
 * are in its dots.
 */
import { digitWidth, halfUp, hasDigits } from '../read/digits.ts';
import type { SheetFormat, StandardFont } from '../read/types.ts';

export type Printer = {
  /** Dots to the inch. */
  readonly dpi: number;
  /** A standard row of the workbook's standard font, and the same row on the screen in points. */
  readonly row: number;
  readonly screenRow: number;
  /** The font's widest digit. */
  readonly digit: number;
  readonly defaultColumn: number;
  /** What the room for cells lacks beside the margins. */
  readonly less: number;
  /** How large row numbers and column letters come out beside those on the screen. */
  readonly headings: number;
};

export const PRINTER: Printer = {
  dpi: 300,
  row: 63,
  screenRow: 14.5,
  digit: 23,
  defaultColumn: 201,
  less: 5,
  headings: 1,
};

const MEASURED_FONTS: ReadonlyMap<string, Printer> = new Map([
  ['Aptos Narrow 11', PRINTER],
  ['Calibri 11', { ...PRINTER, row: 60 }],
  ['Arial 10', { ...PRINTER, row: 52, screenRow: 12.5 }],
]);

/** What a sheet's lines hang on beside their own sizes. */
type Wanted = {
  readonly font: StandardFont;
  /** How many digits a usual column holds; undefined where it is as many as on most sheets. */
  readonly digits?: number | undefined;
  readonly headings: boolean;
};

/**
 * The printer as it ought to be for a sheet. Where that hangs on what was not measured, two more follow it, with lines as
 * small and as large as they could come out.
 */
export function printersFor({ font, digits, headings }: Wanted): readonly [Printer, ...Printer[]] {
  const measured = MEASURED_FONTS.get(`${font.name} ${font.size}`);
  if (measured && digits === undefined && !headings) return [measured];
  const [likely, least, most] = measured ? [measured, measured, measured] : printersAround(font);
  // Excel rounds a usual column up, by less than a digit.
  const widened = (printer: Printer, more: number): Printer => ({
    ...printer,
    defaultColumn: printer.defaultColumn + (digits === undefined ? 0 : digits - USUAL_DIGITS + more) * printer.digit,
  });
  return [widened(likely, 0), { ...widened(least, -1), headings: 0.8 }, { ...widened(most, 1), headings: 1.25 }];
}

/** All fonts that were measured lie well inside. */
function printersAround(font: StandardFont): readonly [likely: Printer, least: Printer, most: Printer] {
  const digit = halfUp((digitWidth(font) / 96) * PRINTER.dpi);
  // Another font's digits are drawn in place of those that nobody knows.
  const within = hasDigits(font) ? 1 : Math.ceil(digit / 8);
  const around = (digits: number, column: number, row: number): Printer => {
    return { ...PRINTER, digit: digits, defaultColumn: Math.ceil(digits * column), row, screenRow: 72 };
  };
  return [
    around(digit, 8.75, PRINTER.dpi),
    around(Math.max(1, digit - within), 8.6, 288),
    around(digit + within, 8.9, 324),
  ];
}

/** What a usual column holds where the sheet does not say. */
const USUAL_DIGITS = 8;

/** How many digits a sheet's usual columns hold, where it is not as many as on most sheets. */
export const ownDigits = ({ defaultColWidth, baseColWidth }: SheetFormat): number | undefined =>
  defaultColWidth === null && baseColWidth !== USUAL_DIGITS ? baseColWidth : undefined;

/** Guards the floor against what a division loses. */
const ROUNDING = 0.000000001;

export const rowDots = (points: number, { row, screenRow }: Printer): number =>
  Math.max(0, Math.floor((points * row) / screenRow + 0.125 + ROUNDING));

/** `width` is as stored; null for a column of the usual width. */
export const colDots = (width: number | null, { digit, defaultColumn }: Printer): number =>
  width === null ? defaultColumn : Math.max(0, Math.trunc(((256 * width + Math.trunc(128 / digit)) / 256) * digit));

export const scaled = (dots: number, scale: number): number => halfUp((dots * scale) / 100);
