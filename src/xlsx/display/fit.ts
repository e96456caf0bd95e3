/**
 * How much room a cell has for its value, and how wide a text is there. A number drawn in General gives up digits, and
 * a value turns into "####", by these widths.
 */
import type { CellWidth } from '../numbers/types.ts';
import { deviceDigit } from '../read/digits.ts';
import { advancesIn } from './advances.ts';
import { pixelsIn } from './textwidth.ts';

type Scale = {
  readonly dpr?: number | undefined;
  readonly sizePt?: number | undefined;
  readonly font?: string | null | undefined;
};

type WidthModel = Omit<CellWidth, 'avail'>;

/**
 * A column that was fitted on a screen of another scale may be a few pixels too narrow on this one, where letters are
 * rounded otherwise. A date that fitted there is not to show as #### here, as long as the cell can hold it as it is drawn.
 */
const LENIENCE = 0.94;

export function widthModel({ dpr = 1, sizePt, font = null }: Scale = {}): WidthModel {
  const size = sizePt || 11;
  const em = (size * dpr * 96) / 72;
  const advance = advancesIn({ name: font, bold: false });
  const pixels = pixelsIn({ name: font, size, bold: false, italic: false, vertAlign: null }, dpr);
  const pixelsOf = (char: string): number => pixels?.(char) ?? Math.round(advance(char) * em);
  const sum = (text: string, widthOf: (char: string) => number): number => {
    let width = 0;
    for (const char of text) width += widthOf(char);
    return width;
  };
  const measure = (text: string): number => sum(text, pixelsOf);
  return {
    digit: deviceDigit(dpr, { name: font, size }),
    measure,
    least: text => Math.min(measure(text), Math.floor(sum(text, advance) * em * LENIENCE)),
  };
}

/** The device pixels that a text may take in a cell of so many CSS pixels. */
export const roomFor = (widthCss: number, dpr = 1): number => Math.round(widthCss * dpr) - (7 / 1.5) * dpr;

export const cellWidth = (widthCss: number, { dpr = 1, sizePt, font }: Scale = {}): CellWidth => ({
  avail: roomFor(widthCss, dpr),
  ...widthModel({ dpr, sizePt, font }),
});
