/**
 * Colours worked out and cell formats resolved into what the page draws.
 *
 * A stylesheet names colours by theme slot, palette index or ARGB, each with a tint. The page knows none of that. A tint
 * is applied to the luminance in whole-number HLS, the way of the Windows colour dialog, not by mixing with white.
 */
import { INDEXED } from '../numbers/palette.ts';
import { attr, elements, findTag, numberAttr, region } from './tags.ts';
import type {
  BorderFacts,
  BorderSide,
  CellFormat,
  FileColour,
  FillFacts,
  FontFacts,
  Look,
  LookLine,
  StyleFacts,
  ThemeFacts,
} from './types.ts';
import { storedTint } from './view.ts';

/** The slot a cell's `theme` number names. The theme itself lists dark before light; for cells it is the other way. */
export const THEME_ORDER: readonly string[] = [
  'lt1',
  'dk1',
  'lt2',
  'dk2',
  'accent1',
  'accent2',
  'accent3',
  'accent4',
  'accent5',
  'accent6',
  'hlink',
  'folHlink',
];

type Line = Pick<LookLine, 'width' | 'line'>;

/** Excel's border styles as a width in CSS pixels and a CSS line. */
export const BORDER: ReadonlyMap<string, Line> = new Map<string, Line>([
  ['thin', { width: 1, line: 'solid' }],
  ['hair', { width: 1, line: 'dotted' }],
  ['dotted', { width: 1, line: 'dotted' }],
  ['dashed', { width: 1, line: 'dashed' }],
  ['dashDot', { width: 1, line: 'dashed' }],
  ['dashDotDot', { width: 1, line: 'dotted' }],
  ['medium', { width: 2, line: 'solid' }],
  ['mediumDashed', { width: 2, line: 'dashed' }],
  ['mediumDashDot', { width: 2, line: 'dashed' }],
  ['mediumDashDotDot', { width: 2, line: 'dashed' }],
  ['slantDashDot', { width: 2, line: 'dashed' }],
  ['thick', { width: 3, line: 'solid' }],
  ['double', { width: 3, line: 'double' }],
]);

/** The share of the foreground a pattern shows when drawn as one flat colour; half for every other pattern. */
const PATTERN_DENSITY: ReadonlyMap<string, number> = new Map([
  ['gray0625', 0.0625],
  ['gray125', 0.125],
  ['lightGray', 0.25],
  ['mediumGray', 0.5],
  ['darkGray', 0.75],
]);

/** A line style without a width. */
const HAIR_EMU = 9525;

// ---- The theme ------------------------------------------------------------------------------------------------------

/** The colours of Excel's usual theme, in which it shows a workbook that was saved without one. */
export const USUAL_COLOURS: readonly string[] = [
  ...['FFFFFF', '000000', 'E8E8E8', '0E2841'],
  ...['156082', 'E97132', '196B24', '0F9ED5', 'A02B93', '4EA72E'],
  ...['467886', '96607D'],
];

export function readTheme(text: string): ThemeFacts {
  const scheme = findTag(text, 'clrScheme');
  const from = scheme?.end ?? 0;
  const close = scheme === null ? -1 : text.indexOf('clrScheme>', from);
  const to = close < 0 ? text.length : close;
  const styles = region(text, 'lnStyleLst');
  const closed = styles !== null && !styles.tag.empty && styles.end < text.length;
  return {
    colors: THEME_ORDER.map(slot => {
      const found = region(text, slot, from, to);
      if (found === null) return null;
      const { start, end } = found;
      return attr(findTag(text, 'srgbClr', start, end), 'val') ?? attr(findTag(text, 'sysClr', start, end), 'lastClr');
    }),
    majorFont: latinFont(text, 'majorFont'),
    minorFont: latinFont(text, 'minorFont'),
    lineWidths: closed
      ? elements(text, 'ln', styles.start, styles.end).map(({ tag }) => numberAttr(tag, 'w') || HAIR_EMU)
      : [],
  };
}

function latinFont(text: string, local: string): string | null {
  const font = region(text, local);
  if (font === null || font.end === text.length) return null;
  return attr(findTag(text, 'latin', font.start, font.end), 'typeface') || null;
}

// ---- Colours --------------------------------------------------------------------------------------------------------

export type Triple = readonly [number, number, number];

/** The last six hexadecimal digits as red, green and blue. */
export function hexToRgb(hex: string): Triple {
  const value = Number.parseInt(hex.replace(/^#/, '').slice(-6), 16);
  return [(value >> 16) & 255, (value >> 8) & 255, value & 255];
}

export const rgbToHex = (rgb: Triple): string =>
  `#${rgb
    .map(channel => Math.round(channel).toString(16).padStart(2, '0'))
    .join('')
    .toUpperCase()}`;

const cut = Math.trunc;

/** Hue, luminance and saturation in whole numbers from 0 to 240, every division cut on its own. */
export function rgbToHls([r, g, b]: Triple): Triple {
  const max = Math.max(r, g, b);
  const min = Math.min(r, g, b);
  const l = cut(((max + min) * 240 + 255) / 510);
  if (max === min) return [160, l, 0];
  const d = max - min;
  const room = l <= 120 ? max + min : 510 - max - min;
  const s = cut((cut(room / 2) + d * 240) / room);
  const part = (c: number): number => cut((cut(d / 2) + (max - c) * 40) / d);
  const h = r === max ? part(b) - part(g) : g === max ? 80 + part(r) - part(b) : 160 + part(g) - part(r);
  return [h < 0 ? h + 240 : h > 240 ? h - 240 : h, l, s];
}

export function hlsToRgb([h, l, s]: Triple): Triple {
  const byte = (value: number): number => cut((value * 255 + 120) / 240);
  if (s === 0) return [byte(l), byte(l), byte(l)];
  const hi = l > 120 ? s + l - cut((s * l + 120) / 240) : cut(((s + 240) * l + 120) / 240);
  const lo = 2 * l - hi;
  const channel = (hue: number): number => {
    const x = hue > 240 ? hue - 240 : hue < 0 ? hue + 240 : hue;
    if (x > 160) return lo;
    if (x <= 120 && x > 40) return hi;
    return cut(((x > 120 ? 160 - x : x) * (hi - lo) + 20) / 40) + lo;
  };
  return [byte(channel(h + 80)), byte(channel(h)), byte(channel(h - 80))];
}

/** Six hexadecimal digits with a tint, as "#RRGGBB". */
export function applyTint(hex: string, tint: number | null | undefined): string {
  const kept = storedTint(tint ?? 0);
  if (kept === 0) return `#${hex.replace(/^#/, '').slice(-6).toUpperCase()}`;
  const [h, l, s] = rgbToHls(hexToRgb(hex));
  const changed = kept < 0 ? cut(l * (1 + kept)) : cut(l * (1 - kept)) + (240 - cut(240 * (1 - kept)));
  return rgbToHex(hlsToRgb([h, Math.min(240, Math.max(0, changed)), s]));
}

export const blend = (foreground: string, background: string, amount: number): string => {
  const [r, g, b] = hexToRgb(foreground);
  const [backR, backG, backB] = hexToRgb(background);
  const mixed = (front: number, back: number): number => front * amount + back * (1 - amount);
  return rgbToHex([mixed(r, backR), mixed(g, backG), mixed(b, backB)]);
};

type ColourContext<F extends string | null = string | null> = {
  readonly theme?: ThemeFacts | null | undefined;
  /** The file's own palette. */
  readonly indexed?: readonly string[] | null | undefined;
  readonly fallback?: F;
};

/** A file's colour as "#RRGGBB", or the fallback for automatic and for what cannot be resolved. */
export function resolveColor<F extends string | null = null>(
  colour: FileColour | null | undefined,
  { theme, indexed, fallback }: ColourContext<F> = {},
): string | F {
  const otherwise = (fallback ?? null) as F;
  if (!colour || colour.auto) return otherwise;
  let hex: string | null | undefined;
  if (colour.rgb !== undefined) hex = colour.rgb.slice(-6);
  else if (colour.theme !== undefined && theme) hex = theme.colors[colour.theme];
  else if (colour.indexed !== undefined) {
    // 64 and 65 are the system's own foreground and background.
    if (colour.indexed === 64 || colour.indexed === 65) return otherwise;
    hex = indexed?.length ? indexed[colour.indexed]?.slice(-6) : INDEXED[colour.indexed];
  }
  return hex && /^[\da-fA-F]{6}$/.test(hex) ? applyTint(hex, colour.tint) : otherwise;
}

// ---- Looks ----------------------------------------------------------------------------------------------------------

const NO_FILL: FillFacts = { type: 'none', fg: null, bg: null };
const NO_BORDER: BorderFacts = { left: null, right: null, top: null, bottom: null };
const NO_TICKS: ReadonlySet<number> = new Set();

/** One look per cell format, in order. `ticks` holds the complements that are tick boxes. */
export function looks(styles: StyleFacts, theme: ThemeFacts | null, ticks: ReadonlySet<number> = NO_TICKS): Look[] {
  const colours = { theme, indexed: styles.indexed };
  // Formats share their parts, and a stylesheet of a grown workbook has tens of thousands of formats.
  const fills = styles.fills.map(fill => fillColour(fill, colours));
  const borders = styles.borders.map(border => borderLook(border, colours));
  const diagonals = styles.borders.map(({ diagonal }) => {
    return diagonal && { diagonal: { ...lineLook(diagonal, colours), up: diagonal.up, down: diagonal.down } };
  });
  const fonts = styles.fonts.map(font => fontLook(font, colours));
  const noBorder = borderLook(NO_BORDER, colours);
  return styles.xfs.map(xf => ({
    font: fonts[xf.fontId] ?? fonts[0]!,
    fill: fills[xf.fillId] ?? fillColour(NO_FILL, colours),
    border: borders[xf.borderId] ?? noBorder,
    align: alignLook(xf),
    tick: xf.complement !== null && ticks.has(xf.complement),
    ...diagonals[xf.borderId],
  }));
}

type Colours = Pick<ColourContext, 'theme' | 'indexed'>;

/** A font may say outright that nothing is underlined. */
export const underlineOf = (said: string | null): string | null => (said === 'none' ? null : said);

const fontLook = (font: FontFacts, colours: Colours): Look['font'] => ({
  name: font.name,
  size: font.size ?? 11,
  bold: font.bold,
  italic: font.italic,
  underline: underlineOf(font.underline),
  strike: font.strike,
  color: resolveColor(font.color, { ...colours, fallback: '#000000' }),
  vertAlign: font.vertAlign,
});

function fillColour({ type, fg, bg }: FillFacts, colours: Colours): string | null {
  if (type === 'none' || type === 'gradient') return null;
  if (type === 'solid')
    return resolveColor(fg, { ...colours, fallback: null }) ?? resolveColor(bg, { ...colours, fallback: null });
  return blend(
    resolveColor(fg, { ...colours, fallback: '#000000' }),
    resolveColor(bg, { ...colours, fallback: '#FFFFFF' }),
    PATTERN_DENSITY.get(type) ?? 0.5,
  );
}

const lineLook = ({ style, color }: BorderSide, colours: Colours): LookLine => ({
  ...(BORDER.get(style) ?? { width: 1, line: 'solid' }),
  color: resolveColor(color, { ...colours, fallback: '#000000' }),
});

function borderLook(border: BorderFacts, colours: Colours): Look['border'] {
  const side = (line: BorderSide | null): LookLine | null => (line === null ? null : lineLook(line, colours));
  return { left: side(border.left), right: side(border.right), top: side(border.top), bottom: side(border.bottom) };
}

const alignLook = ({ alignment }: CellFormat): Look['align'] => ({
  horizontal: alignment?.horizontal ?? 'general',
  vertical: alignment?.vertical ?? 'bottom',
  wrap: alignment?.wrap ?? false,
  indent: alignment?.indent ?? 0,
  rotation: alignment?.rotation ?? 0,
  shrink: alignment?.shrink ?? false,
});
