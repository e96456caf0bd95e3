/**
 * How wide a column fitted to a text is, how many lines a wrapped text takes and how tall turned text stands, as Excel
 * lays them out. It counts in whole device pixels. How it rounds is known for two fonts; for any other text these answer
 * null, and the caller does without or takes the likely width, which is rather wider than Excel's.
 */
import { deviceDigit, emOf, halfUp } from '../read/digits.ts';
import { paddingFor } from '../read/geometry.ts';
import { advancesIn, FACES } from './advances.ts';
import type { TextFont, Wrapped } from './types.ts';

export type Screen = {
  readonly dpr?: number;
  /** The digit of the workbook's standard font in device pixels; without it the text's own font counts as standard. */
  readonly unit?: number;
};

const MEASURED_DPR = 1.5;

/** Plain text of one font and size is known within so many pixels only: a line that near its room may break otherwise. */
const NEARLY = { name: 'aptos narrow', em: 15, px: 3 } as const;

/** What a slanted text takes more, twice over, as it was measured in one font at one size in pixels; others take none. */
const SLANTED = { name: 'aptos narrow', em: 22, px: 4 } as const;

const nameOf = ({ name }: TextFont): string => (name ?? 'Calibri').toLowerCase();

const slantOf = (font: TextFont, em: number): number =>
  font.italic && nameOf(font) === SLANTED.name ? Math.ceil((SLANTED.px * em) / SLANTED.em) : 0;

/** A font's characters in whole device pixels on a screen; null where nobody knows how Excel rounds them. */
export function pixelsIn(font: TextFont, dpr: number): ((char: string) => number | null) | null {
  const name = nameOf(font);
  const face = FACES.get(name);
  if (!face?.rounded || font.size === null || font.vertAlign) return null;
  const em = emOf(Number(font.size), dpr);
  if (font.italic && !(name === SLANTED.name && em === SLANTED.em)) return null;
  const look = font.bold ? 'bold' : 'plain';
  const fitted = font.bold ? undefined : face.fitted.get(em);
  if (em < face.rounded[look] && !fitted) return null;
  const widths = face[look];
  return char => {
    const share = widths.get(char);
    // Rounded to a 64th of a pixel first, which turns some of them upwards.
    return share === undefined ? null : (fitted?.get(char) ?? halfUp(halfUp(share * em * 64) / 64));
  };
}

/** The text's width with every character in whole pixels; null where one of them is not known. */
export function wholeWidth(text: string, font: TextFont, { dpr = MEASURED_DPR }: Screen = {}): number | null {
  const pixels = pixelsIn(font, dpr);
  if (pixels === null) return null;
  let width = 0;
  for (const char of text) {
    const one = pixels(char);
    if (one === null) return null;
    width += one;
  }
  return width;
}

/** The device pixels of a column that Excel fits to the text; null where nobody knows them. */
export function fittedPx(text: string, font: TextFont, screen?: Screen): number | null {
  const whole = wholeWidth(text, font, screen);
  return whole === null ? null : columnFor(whole, font, screen, slantOf(font, SLANTED.em));
}

/** A stretch of a text in one font. */
export type Stretch = { readonly text: string; readonly font: TextFont };

/** How far a step of indent moves a text, in CSS pixels. */
const INDENT = 9;

/**
 * The device pixels of a column that has room for the text whatever its fonts; the first one's digits stand beside it. On
 * 348 columns that Excel fitted none came out narrower than Excel's, and most a few pixels wider.
 */
export function likelyPx(stretches: readonly Stretch[], screen: Screen = {}, indent = 0): number {
  const { dpr = MEASURED_DPR } = screen;
  let width = 0;
  let slant = 0;
  for (const { text, font } of stretches) {
    const em = emOf(Number(font.size) || 11, dpr);
    const advance = advancesIn(font);
    for (const char of text) width += advance(char) * em;
    slant = Math.max(slant, slantOf(font, em));
  }
  const { font } = stretches[0]!;
  return columnFor(Math.ceil(width * 1.04) + 2, font, screen, slant) + Math.ceil(indent * INDENT * dpr);
}

/** The device pixels of a column for the text, whether or not it is known how Excel lays that out. */
export const columnPx = (text: string, font: TextFont, screen?: Screen): number =>
  fittedPx(text, font, screen) ?? likelyPx([{ text, font }], screen);

/**
 * The text, what every column has beside its digits, and two pixels more, or one for every four digits of the standard
 * font that a long text takes.
 */
function columnFor(text: number, font: TextFont, { dpr = MEASURED_DPR, unit }: Screen = {}, slant: number): number {
  const digit = deviceDigit(dpr, font);
  const width = text + slant;
  return width + paddingFor(digit) + Math.max(2, Math.floor(width / (4 * (unit ?? digit)))) + slant;
}

/** The device pixels a row needs for the text turned 45 degrees; `line` is the height of the font's own row. */
export function slantPx(text: string, font: TextFont, line: number, screen?: Screen): number | null {
  const whole = font.italic ? null : wholeWidth(text, font, screen);
  return whole === null ? null : Math.ceil(Math.SQRT1_2 * (whole + line) + 4.5);
}

/** The lines a text wraps onto in a column of `px` device pixels. */
export function wrapLines(text: string, px: number, font: TextFont, screen?: Screen): Wrapped | null {
  if (font.italic) return null;
  const dpr = screen?.dpr ?? MEASURED_DPR;
  const room = px - paddingFor(deviceDigit(dpr, font)) - 2;
  const isNear = !font.bold && nameOf(font) === NEARLY.name && emOf(Number(font.size), dpr) === NEARLY.em;
  return linesWithin(text, room, part => wholeWidth(part, font, screen), { edge: isNear ? NEARLY.px : 0 });
}

type Breaking = {
  /** Past so many lines the text is not gone through any further. */
  readonly most?: number;
  /** How close a line may come to its room before its break counts as unsettled, in pixels. */
  readonly edge?: number;
};

/** The lines a text takes in so much room; null where a part of it has no width. */
export function linesWithin(
  text: string,
  room: number,
  widthOf: (part: string) => number | null,
  { most = Number.POSITIVE_INFINITY, edge: near = 0 }: Breaking = {},
): Wrapped | null {
  const space = widthOf(' ');
  if (space === null) return null;
  let lines = 0;
  let edge = false;
  const fits = (width: number): boolean => {
    if (Math.abs(width - room) <= near) edge = true;
    return width <= room;
  };

  for (let start = 0; start <= text.length && lines < most; ) {
    const next = text.indexOf('\n', start);
    const stop = next < 0 ? text.length : next;
    const end = next > start && text[next - 1] === '\r' ? next - 1 : stop;
    // The line being filled; an empty one takes its next word without a space before it.
    let width = 0;
    let empty = true;
    // Spaces that no word has followed yet. They hang over the edge, and never make a line of their own.
    let hanging = 0;
    for (let at = start; at < end && lines < most; at++) {
      if (text[at] === ' ') {
        hanging += space;
        continue;
      }
      const from = at;
      while (at < end && text[at] !== ' ') at++;
      const word = text.slice(from, at);
      const whole = widthOf(word);
      if (whole === null) return null;
      const joined = empty ? whole : width + hanging + space + whole;
      hanging = 0;
      if (fits(joined)) {
        width = joined;
        empty = false;
        continue;
      }
      if (!empty) lines++;
      width = whole;
      empty = false;
      if (fits(whole)) continue;
      // Too long for any line: broken between characters, never leaving a line without one.
      width = 0;
      empty = true;
      for (const char of word) {
        if (lines >= most) break;
        const one = widthOf(char)!;
        if (!fits(width + one) && !empty) {
          lines++;
          width = 0;
        }
        width += one;
        empty = false;
      }
    }
    lines++;
    start = stop + 1;
  }
  return { lines, edge };
}
