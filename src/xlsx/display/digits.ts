/** How wide the digits of a workbook's standard font are: the unit that its column widths count in. */
import type { StandardFont } from '../read/types.ts';
import table from './digits.json' with { type: 'json' };

const DIGITS: ReadonlyMap<string, number> = new Map(
  Object.entries(table.fonts).map(([name, { digit }]) => [name.toLowerCase(), digit]),
);

/** Windows draws a font it does not have in one with Arial's digits. */
const FALLBACK = 'arial';

/** What Excel takes when the stylesheet names no font. */
const USUAL: StandardFont = { name: 'Calibri', size: 11 };

/** Whether the widths are the font's own, and not those of another in its place. */
export const hasDigits = ({ name }: StandardFont): boolean => name !== null && DIGITS.has(name.toLowerCase());

/** The widest digit in CSS pixels, not rounded: on screen it takes whole device pixels. */
export function digitWidth(font: StandardFont | null | undefined): number {
  const { name, size } = font ?? USUAL;
  const share = DIGITS.get((name ?? USUAL.name!).toLowerCase()) ?? DIGITS.get(FALLBACK)!;
  return (size || USUAL.size!) * (96 / 72) * share;
}
