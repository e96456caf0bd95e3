/**
 * How high Excel makes a row for what it holds: the highest rise of its texts above their line and the deepest fall
 * below it, and a pixel for each heavy line along the row. The rises and falls come from a table, which also says which
 * fonts and sizes the program offers at all.
 */
import { dpiOf, emOf } from '../read/digits.ts';
import table from './heights.json' with { type: 'json' };
import { type FaceFacts, type Pair, pairAt } from './risefall.ts';
import type { RowFit, RowMetrics, TextFont } from './types.ts';

/** A font as other screens need it; from some size on, rows on some of them are higher than anybody can say. */
type Face = FaceFacts & { readonly higherFrom?: { readonly [dpi: string]: number } };

type HeightTable = {
  /** The dots per inch its pixels count in. */
  readonly dpi: number;
  /** The looks, in the order of every size's pairs. */
  readonly variants: readonly string[];
  /** A fall in pixels to the descent Excel writes for it. */
  readonly descents: ReadonlyMap<string, string>;
  /** Font name to point size, as its shortest text, to the pairs. */
  readonly fonts: ReadonlyMap<string, ReadonlyMap<string, readonly Pair[]>>;
  readonly faces: ReadonlyMap<string, Face>;
};

const TABLE: HeightTable = {
  dpi: table.dpi,
  variants: table.variants,
  descents: new Map(Object.entries(table.descents)),
  fonts: new Map(
    Object.entries(table.fonts).map(([name, { sizes }]) => [
      name,
      new Map(Object.entries(sizes) as unknown as [string, readonly Pair[]][]),
    ]),
  ),
  faces: new Map(Object.entries(table.fonts).map(([name, { face }]) => [name, face])),
};

/** Lines that add a pixel below a row when they run along its bottom. */
export const HEAVY: ReadonlySet<string> = new Set([
  'medium',
  'thick',
  'double',
  'mediumDashed',
  'mediumDashDot',
  'mediumDashDotDot',
  'slantDashDot',
]);

/** Lines that add a pixel above a row when they run along its top. */
export const THICK: ReadonlySet<string> = new Set(['thick', 'double']);

export function variantOf({ bold, italic, vertAlign }: Pick<TextFont, 'bold' | 'italic' | 'vertAlign'>): string {
  const look = bold && italic ? 'bolditalic' : bold ? 'bold' : italic ? 'italic' : 'plain';
  const script = vertAlign === 'superscript' ? 'super' : vertAlign === 'subscript' ? 'sub' : null;
  if (script === null) return look;
  return look === 'plain' ? script : `${look}-${script}`;
}

/** How far a font's text rises above its line and falls below it, in device pixels; null when nobody measured it. */
export function riseFall(font: TextFont, { dpr = 1.5 }: { readonly dpr?: number } = {}): Pair | null {
  if (!font.name || font.size === null) return null;
  const size = Number(font.size);
  const variant = variantOf(font);
  const pair = TABLE.fonts.get(font.name)?.get(String(size))?.[TABLE.variants.indexOf(variant)];
  const dpi = dpiOf(dpr);
  if (pair === undefined || dpi === TABLE.dpi) return pair ?? null;
  const face = TABLE.faces.get(font.name)!;
  const higherFrom = face.higherFrom?.[dpi] ?? Number.POSITIVE_INFINITY;
  return size >= higherFrom ? null : pairAt(face, variant, emOf(size, dpr));
}

/** The fonts and sizes there are answers for. */
export function measured(): { readonly fonts: readonly string[]; readonly sizes: readonly number[] } {
  const fonts = Array.from(TABLE.fonts.keys());
  const sizes = Array.from(TABLE.fonts.get(fonts[0] ?? '')?.keys() ?? [], Number);
  return { fonts, sizes: sizes.sort((a, b) => a - b) };
}

/** No row is higher, in points; what needs more is cut off. */
const HIGHEST = 409.5;

const largest = (pixels: readonly number[]): number => pixels.reduce((most, one) => Math.max(most, one), 0);

export function rowHeight(
  { rises, falls, top, bottom, tall }: RowMetrics,
  { dpi = TABLE.dpi }: { readonly dpi?: number } = {},
): RowFit {
  const rise = largest(rises) + (top ? 1 : 0);
  const fall = largest(falls) + (bottom ? 1 : 0);
  const lines = (top ? 1 : 0) + (bottom ? 1 : 0);
  const needed = tall.reduce((most, one) => Math.max(most, one + lines), rise + fall);
  const pixels = Math.min(needed, Math.floor((HIGHEST * dpi) / 72));
  // A twentieth of the fall's pixels, whatever the screen.
  const dy = (fall * 5) / 100;
  const written = TABLE.descents.get(String(fall));
  return { ht: (pixels * 72) / dpi, dyText: written ?? String(dy) };
}

/**
 * The height in points of a sheet's rows where the sheet says none: that of a line in the workbook's standard font, as
 * Excel writes it on the usual screen. Null for a font that nobody measured.
 */
export function standardHeight(font: TextFont): number | null {
  const pair = riseFall(font, { dpr: 1 });
  if (pair === null) return null;
  const [rise, fall] = pair;
  return rowHeight({ rises: [rise], falls: [fall], top: false, bottom: false, tall: [] }, { dpi: dpiOf(1) }).ht;
}
