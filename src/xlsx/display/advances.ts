/**
 * How wide the characters of a font are, as shares of its em. What nobody measured is taken as near as it comes: another
 * font's letters in the proportion of the digits, another font's character where one is missing.
 */
import { digitWidth } from '../read/digits.ts';
import table from './glyphs.json' with { type: 'json' };
import type { GlyphWidths } from './types.ts';

/** From the table's shorter form, which lists the characters of each width. */
const widthsOf = (record: Readonly<Record<string, string>>, units: number): GlyphWidths =>
  new Map(
    Object.entries(record).flatMap(([width, chars]) =>
      Array.from(chars, char => [char, Number(width) / units] as const),
    ),
  );

type Face = {
  readonly plain: GlyphWidths;
  readonly bold: GlyphWidths;
  /** From so many pixels of the em on, Excel rounds each width; null where nobody knows what it does. */
  readonly rounded: { readonly plain: number; readonly bold: number } | null;
  /** By the pixels of the em, plain characters that Excel lays out in other whole pixels. */
  readonly fitted: ReadonlyMap<number, GlyphWidths>;
};

export const FACES: ReadonlyMap<string, Face> = new Map(
  Object.entries(table.fonts).map(([name, face]) => [
    name.toLowerCase(),
    {
      plain: widthsOf(face.plain, face.em),
      bold: widthsOf(face.bold, face.em),
      rounded: 'rounded' in face ? face.rounded : null,
      fitted: new Map(
        Object.entries('fitted' in face ? face.fitted : {}).map(([em, widths]) => [Number(em), widthsOf(widths, 1)]),
      ),
    },
  ]),
);

/** Fonts whose letters are another's, as much wider or narrower as the digits are. */
const LIKE = new Map([
  ['calibri light', 'calibri'],
  ['courier', 'courier new'],
  ['consolas', 'courier new'],
]);
const LIKELIEST = 'arial';

/** Signs of Chinese, Japanese and Korean, and emoji, take a whole em. */
const FULL =
  /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\uffe0-\uffe6]|[^\0-\uffff]/u;
const UNKNOWN = 0.65;

type LookedFor = { readonly name: string | null; readonly bold: boolean };

/** The likely width of each character in a font, as a share of the em. */
export function advancesIn({ name, bold }: LookedFor): (char: string) => number {
  const own = name?.toLowerCase() ?? 'calibri';
  const model = FACES.has(own) ? own : (LIKE.get(own) ?? LIKELIEST);
  const scale = model === own ? 1 : digitWidth({ name, size: 1 }) / digitWidth({ name: model, size: 1 });
  const look = bold ? 'bold' : 'plain';
  const widths = FACES.get(model)![look];
  const lent = FACES.get(LIKELIEST)![look];
  return char => {
    const width = widths.get(char);
    if (width !== undefined) return width * scale;
    return lent.get(char) ?? (FULL.test(char) ? 1 : UNKNOWN);
  };
}
