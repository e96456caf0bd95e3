/**
 * How wide the digits of a workbook's standard font are: the unit that its column widths count in, where they are drawn as
 * where they are written.
 */
import table from './digits.json' with { type: 'json' };
import type { StandardFont } from './types.ts';

const DIGITS: ReadonlyMap<string, number> = new Map(
  Object.entries(table.fonts).map(([name, { digit }]) => [name.toLowerCase(), digit]),
);

/** Windows draws a font it does not have in one with Arial's digits. */
const FALLBACK = 'arial';

/** What Excel takes when the stylesheet names no font. */
const USUAL = { name: 'Calibri', size: 11 } as const;

/** Fitted to 15 pixels, the digits of these are narrower than they are drawn: those of 11 points on the usual screen. */
const NARROWED: ReadonlySet<string> = new Set(['calibri', 'calibri light', 'aptos narrow']);

/** Whether the widths are the font's own, and not those of another in its place. */
export const hasDigits = ({ name }: StandardFont): boolean => name !== null && DIGITS.has(name.toLowerCase());

/** The widest digit as a share of the em. */
const digitOf = (name: string): number => DIGITS.get(name) ?? DIGITS.get(FALLBACK)!;

const nameOf = (font: StandardFont | null | undefined): string => (font?.name ?? USUAL.name).toLowerCase();

/** The widest digit in CSS pixels, as it is drawn. */
export const digitWidth = (font: StandardFont): number => (font.size || USUAL.size) * (96 / 72) * digitOf(nameOf(font));

/** A length in whole pixels, or in what else is kept whole, as Excel rounds it. */
export const halfUp = (value: number): number => Math.floor(value + 0.5);

export const dpiOf = (dpr: number | null | undefined): number => Math.round((dpr || 1) * 96);

/** The pixels of a font's em on a screen: Excel lays text out in whole ones. */
export const emOf = (size: number, dpr: number | null | undefined): number => Math.round((size * dpiOf(dpr)) / 72);

/** The widest digit in whole device pixels: what a stored width counts in. */
export function deviceDigit(scale = 1, font: StandardFont | null = null): number {
  const name = nameOf(font);
  const em = emOf(font?.size || USUAL.size, scale);
  if (em === 15 && NARROWED.has(name)) return 7;
  return Math.max(1, halfUp(digitOf(name) * em));
}
