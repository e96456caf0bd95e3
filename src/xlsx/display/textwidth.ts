/**
 * How wide a column fitted to a text is, how many lines a wrapped text takes and how tall turned text stands, as Excel
 * lays them out. Excel counts in whole device pixels, so what holds at one size on one screen holds at no other: there are
 * widths for a few fonts at a few sizes in pixels. Everything else answers null, and the caller does without.
 */
import { emOf } from '../read/digits.ts';
import { paddingFor } from '../read/geometry.ts';
import { GLYPHS, WHOLE_GLYPHS } from './fit.ts';
import type { GlyphWidths, TextFont, Wrapped } from './types.ts';

export type Screen = {
  readonly dpr?: number;
  /** The digit of the workbook's standard font in device pixels; without it the text's own font counts as standard. */
  readonly unit?: number;
};

const MEASURED_DPR = 1.5;

/** How close a finished line may come to its room before the break counts as unsettled, in pixels. */
const EDGE = 0;

type FontTable = {
  readonly glyphs: GlyphWidths;
  /** The font's upright digit in whole device pixels. */
  readonly digit: number;
};

const MEASURED_EM = (GLYPHS.size * GLYPHS.dpi) / 72;

/** The widths of the font's characters on this screen; null where nobody knows them. */
export function tableFor(font: TextFont, dpr: number = MEASURED_DPR): FontTable | null {
  const { name, size, bold, italic, vertAlign } = font;
  if (name === null || size === null || vertAlign) return null;
  const em = emOf(Number(size), dpr);
  if (name === GLYPHS.font && em === MEASURED_EM) {
    const glyphs = bold && italic ? GLYPHS.bolditalic : bold ? GLYPHS.bold : italic ? GLYPHS.italic : GLYPHS.glyphs;
    return { glyphs, digit: wholePixels(GLYPHS.glyphs.get('0')!) };
  }
  const looks = italic ? undefined : WHOLE_GLYPHS.get(name)?.get(em);
  const glyphs = looks?.[bold ? 'bold' : 'plain'];
  return looks && glyphs ? { glyphs, digit: (looks.plain ?? looks.bold).get('0')! } : null;
}

/** The scales that screens commonly have. */
const SCALES = [1, 1.25, 1.5, 1.75, 2];

/** Whether a text in this font has a width on some screen, only not on this one. */
export const onlyScaleUnmeasured = (font: TextFont, dpr: number): boolean =>
  tableFor(font, dpr) === null && SCALES.some(scale => tableFor(font, scale) !== null);

/** Adds up the characters of a text, or null where one of them, the font or the scale was not measured. */
function sum(text: string, font: TextFont, dpr: number, each: (width: number) => number): number | null {
  const glyphs = tableFor(font, dpr)?.glyphs;
  if (glyphs === undefined) return null;
  let width = 0;
  for (const char of text) {
    const one = glyphs.get(char);
    if (one === undefined) return null;
    width += each(one);
  }
  return width;
}

const wholePixels = (width: number): number => Math.floor(width + 1e-9);

export const extent = (text: string, font: TextFont, { dpr = MEASURED_DPR }: Screen = {}): number | null =>
  sum(text, font, dpr, width => width);

/** The text's width with every character cut down to whole pixels. */
export const wholeWidth = (text: string, font: TextFont, { dpr = MEASURED_DPR }: Screen = {}): number | null =>
  sum(text, font, dpr, wholePixels);

/** The device pixels of a column fitted to the text. */
export function fittedPx(text: string, font: TextFont, screen?: Screen): number | null {
  const whole = wholeWidth(text, font, screen);
  return whole === null ? null : fittedTo(whole, font, screen);
}

/**
 * The device pixels of a column fitted to a text so many pixels wide: what every column has beside its digits, and two
 * pixels more, or one for every four digits of the standard font that a long text takes.
 */
export function fittedTo(whole: number, font: TextFont, { dpr = MEASURED_DPR, unit }: Screen = {}): number | null {
  const table = tableFor(font, dpr);
  if (table === null) return null;
  const slant = font.italic ? 4 : 0;
  const width = whole + slant;
  return width + paddingFor(table.digit) + Math.max(2, Math.floor(width / (4 * (unit ?? table.digit)))) + slant;
}

/** The device pixels a row needs for the text turned 45 degrees; `line` is the height of the font's own row. */
export function slantPx(text: string, font: TextFont, line: number, screen?: Screen): number | null {
  const whole = font.italic ? null : wholeWidth(text, font, screen);
  return whole === null ? null : Math.ceil(Math.SQRT1_2 * (whole + line) + 4.5);
}

/** The lines a text wraps onto in a column of `px` device pixels. */
export function wrapLines(text: string, px: number, font: TextFont, screen?: Screen): Wrapped | null {
  const table = font.italic ? null : tableFor(font, screen?.dpr);
  if (table === null) return null;
  return linesWithin(text, px - paddingFor(table.digit) - 2, part => wholeWidth(part, font, screen));
}

/**
 * The lines a text takes in so much room; null where a part of it has no width. Past `most` lines it is not gone through any
 * further.
 */
export function linesWithin(
  text: string,
  room: number,
  widthOf: (part: string) => number | null,
  most = Number.POSITIVE_INFINITY,
): Wrapped | null {
  const space = widthOf(' ');
  if (space === null) return null;
  let lines = 0;
  let edge = false;
  const finish = (width: number): void => {
    lines++;
    if (Math.abs(width - room) <= EDGE) edge = true;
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
      if (joined <= room) {
        width = joined;
        empty = false;
        continue;
      }
      if (!empty) finish(width);
      width = whole;
      empty = false;
      if (whole <= room) continue;
      // Too long for any line: broken between characters, never leaving a line without one.
      width = 0;
      empty = true;
      for (const char of word) {
        if (lines >= most) break;
        const one = widthOf(char)!;
        if (!empty && width + one > room) {
          finish(width);
          width = 0;
        }
        width += one;
        empty = false;
      }
    }
    finish(width);
    start = stop + 1;
  }
  return { lines, edge };
}
