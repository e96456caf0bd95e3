/**
 * How much room a cell has for its value, and how wide a text is there. A number drawn in General gives up digits, and
 * a value turns into "####", by these widths.
 *
 * They were measured in one font, at one size on one screen, and are scaled from there; characters nobody measured count as
 * digits. Digits are about as wide in every font, the per cent sign is not: it is as wide as the cell's own font says.
 */
import type { CellWidth } from '../numbers/types.ts';
import digits from '../read/digits.json' with { type: 'json' };
import table from './glyphs.json' with { type: 'json' };
import type { GlyphWidths } from './types.ts';

const widthsOf = (record: Readonly<Record<string, number>>): GlyphWidths => new Map(Object.entries(record));

/** From the table's shorter form, which lists the characters of each width in whole pixels. */
const wholeWidths = (record: Readonly<Record<string, string>>): GlyphWidths =>
  new Map(
    Object.entries(record).flatMap(([width, chars]) => Array.from(chars, char => [char, Number(width)] as const)),
  );

/** The measured widths in the four looks, in device pixels at `dpi`. */
export const GLYPHS = {
  ...table,
  glyphs: widthsOf(table.glyphs),
  bold: widthsOf(table.bold),
  italic: widthsOf(table.italic),
  bolditalic: widthsOf(table.bolditalic),
};

/** At some sizes only bold text is known. */
type Upright = { readonly plain: GlyphWidths | null; readonly bold: GlyphWidths };

/** Fonts whose characters are known in whole device pixels: by name, then by the pixels of the em. */
export const WHOLE_GLYPHS: ReadonlyMap<string, ReadonlyMap<number, Upright>> = new Map(
  Object.entries(table.whole).map(([name, ems]) => [
    name,
    new Map(
      Object.entries(ems).map(([em, looks]) => [
        Number(em),
        { plain: 'plain' in looks ? wholeWidths(looks.plain) : null, bold: wholeWidths(looks.bold) },
      ]),
    ),
  ]),
);

type WidthModel = Pick<CellWidth, 'measure' | 'digit'>;

/** The per cent sign's width by font, in device pixels as the table counts them. */
const PERCENT: ReadonlyMap<string, number> = new Map(
  Object.entries(digits.fonts).flatMap(([name, font]) =>
    'percent' in font ? [[name.toLowerCase(), (font.percent * GLYPHS.size * GLYPHS.dpi) / 72] as const] : [],
  ),
);

/**
 * Width models by scale and per cent sign. They depend on nothing else, so they are kept for the run; a file may name any
 * size, hence the bound.
 */
const models = new Map<string, WidthModel>();
const MOST_MODELS = 500;

export function widthModel({ dpr = 1, sizePt = GLYPHS.size, font }: Scale = {}): WidthModel {
  const scale = ((dpr * 96) / GLYPHS.dpi) * ((sizePt || GLYPHS.size) / GLYPHS.size);
  const percent = PERCENT.get(font?.toLowerCase() ?? '') ?? GLYPHS.glyphs.get('%')!;
  const isMeasured = scale === 1 && (font ?? GLYPHS.font) === GLYPHS.font;
  const key = `${scale} ${percent} ${isMeasured}`;
  let model = models.get(key);
  if (model === undefined) {
    if (models.size >= MOST_MODELS) models.clear();
    models.set(key, (model = modelAt(scale, new Map(GLYPHS.glyphs).set('%', percent), isMeasured)));
  }
  return model;
}

type Scale = {
  readonly dpr?: number | undefined;
  readonly sizePt?: number | undefined;
  readonly font?: string | null | undefined;
};

/**
 * Scaled widths are a little off, so are those of another font, and so is a column that was fitted on a screen of another
 * scale. A date that fits there is not to show as #### here for two pixels.
 */
const LENIENCE = 0.96;

function modelAt(scale: number, glyphs: GlyphWidths, isMeasured: boolean): WidthModel {
  const widths = new Map(Array.from(glyphs, ([char, width]) => [char, Math.round(width * scale)]));
  const digit = widths.get('0')!;
  const exactDigit = glyphs.get('0')!;
  return {
    digit,
    measure: text => {
      let width = 0;
      let exact = 0;
      for (const char of text) {
        width += widths.get(char) ?? digit;
        exact += glyphs.get(char) ?? exactDigit;
      }
      return isMeasured ? width : Math.min(width, Math.floor(exact * scale * LENIENCE));
    },
  };
}

/** The device pixels that a text may take in a cell of so many CSS pixels. */
export const roomFor = (widthCss: number, dpr = 1): number => Math.round(widthCss * dpr) - (7 / 1.5) * dpr;

export const cellWidth = (widthCss: number, { dpr = 1, sizePt, font }: Scale = {}): CellWidth => ({
  avail: roomFor(widthCss, dpr),
  ...widthModel({ dpr, sizePt, font }),
});
