/**
 * How much room a cell has for its value, and how wide a text is there. A number drawn in General gives up digits, and
 * a value turns into "####", by these widths.
 *
 * They were measured at one size on one screen and are scaled from there; characters nobody measured count as digits.
 */
import type { CellWidth } from '../numbers/types.ts';
import table from './glyphs.json' with { type: 'json' };
import type { GlyphWidths } from './types.ts';

const widthsOf = (record: Readonly<Record<string, number>>): GlyphWidths => new Map(Object.entries(record));

/** The measured widths in the four looks, in device pixels at `dpi`. */
export const GLYPHS = {
  ...table,
  glyphs: widthsOf(table.glyphs),
  bold: widthsOf(table.bold),
  italic: widthsOf(table.italic),
  bolditalic: widthsOf(table.bolditalic),
};

export type WidthModel = Pick<CellWidth, 'measure' | 'digit'>;

/** Width models by scale. They depend on nothing else, so they are kept for the run; a file may name any size, hence the bound. */
const models = new Map<number, WidthModel>();
const MOST_MODELS = 200;

export function widthModel({ dpr = 1, sizePt = GLYPHS.size }: Scale = {}): WidthModel {
  const scale = ((dpr * 96) / GLYPHS.dpi) * ((sizePt || GLYPHS.size) / GLYPHS.size);
  let model = models.get(scale);
  if (model === undefined) {
    if (models.size >= MOST_MODELS) models.clear();
    models.set(scale, (model = modelAt(scale)));
  }
  return model;
}

export type Scale = { readonly dpr?: number | undefined; readonly sizePt?: number | undefined };

/**
 * Scaled widths are a little off, and so is a column that was fitted on a screen of another scale. A date that fits there
 * is not to show as #### here for two pixels.
 */
const LENIENCE = 0.96;

function modelAt(scale: number): WidthModel {
  const widths = new Map(Array.from(GLYPHS.glyphs, ([char, width]) => [char, Math.round(width * scale)]));
  const digit = widths.get('0')!;
  const exactDigit = GLYPHS.glyphs.get('0')!;
  return {
    digit,
    measure: text => {
      let width = 0;
      let exact = 0;
      for (const char of text) {
        width += widths.get(char) ?? digit;
        exact += GLYPHS.glyphs.get(char) ?? exactDigit;
      }
      return scale === 1 ? width : Math.min(width, Math.floor(exact * scale * LENIENCE));
    },
  };
}

/** The device pixels that a text may take in a cell of so many CSS pixels. */
export const roomFor = (widthCss: number, dpr = 1): number => Math.round(widthCss * dpr) - (7 / 1.5) * dpr;

export const cellWidth = (widthCss: number, { dpr = 1, sizePt }: Scale = {}): CellWidth => ({
  avail: roomFor(widthCss, dpr),
  ...widthModel({ dpr, sizePt }),
});
