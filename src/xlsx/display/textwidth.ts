/**
 * How wide a column fitted to a text is, how many lines a wrapped text takes and how tall turned text stands, as Excel
 * lays them out on the one screen and in the one font that were measured. Everything else answers null, and the caller
 * refuses its change rather than guess.
 */
import { GLYPHS } from './fit.ts';
import type { GlyphWidths, TextFont, Wrapped } from './types.ts';

export type Screen = { readonly dpr?: number };

const MEASURED_DPR = 1.5;

/** How close a finished line may come to its room before the break counts as unsettled, in pixels. */
export const EDGE = 0;

/** What Excel leaves free beside a text in its column. */
const PADDING = 9;

/** The widths of the font's characters; null for a font that was not measured. */
export function tableFor(font: TextFont): { readonly glyphs: GlyphWidths; readonly padding: number } | null {
  if (font.name !== GLYPHS.font || Number(font.size) !== GLYPHS.size || font.vertAlign) return null;
  if (!font.bold && !font.italic) return { glyphs: GLYPHS.glyphs, padding: GLYPHS.padding };
  const look = font.bold && font.italic ? 'bolditalic' : font.bold ? 'bold' : 'italic';
  return { glyphs: GLYPHS[look], padding: GLYPHS.paddings[look] };
}

export const atScale = (dpr: number | null | undefined): boolean => Math.round((dpr || 1) * 96) === GLYPHS.dpi;

/** Whether a text in this font has a width on some screen, only not on this one. */
export const onlyScaleUnmeasured = (font: TextFont, dpr: number): boolean => !atScale(dpr) && tableFor(font) !== null;

/** The clause that a refusal for the screen's scale alone begins with. */
export const scaleWords = (dpr: number): string =>
  `How wide Excel lays text out depends on the screen's scaling, and at ${Math.round(dpr * 100)}% that has not been measured yet`;

/** Adds up the characters of a text, or null where one of them, the font or the scale was not measured. */
function sum(text: string, font: TextFont, dpr: number, each: (width: number) => number): number | null {
  const glyphs = atScale(dpr) ? tableFor(font)?.glyphs : undefined;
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

/** The device pixels of a column fitted to the text: a long text gains one more pixel in every 44. */
export function fittedPx(text: string, font: TextFont, screen?: Screen): number | null {
  const whole = wholeWidth(text, font, screen);
  if (whole === null) return null;
  const slant = font.italic ? 4 : 0;
  const width = whole + slant;
  return width + PADDING + Math.max(0, Math.floor((width - 88) / 44)) + slant;
}

/** The device pixels a row needs for the text turned 45 degrees; `line` is the height of the font's own row. */
export function slantPx(text: string, font: TextFont, line: number, screen?: Screen): number | null {
  const whole = font.italic ? null : wholeWidth(text, font, screen);
  return whole === null ? null : Math.ceil(Math.SQRT1_2 * (whole + line) + 4.5);
}

/** The lines a text wraps onto in a column of `px` device pixels. */
export function wrapLines(text: string, px: number, font: TextFont, screen?: Screen): Wrapped | null {
  return font.italic ? null : linesWithin(text, px - PADDING, part => wholeWidth(part, font, screen));
}

/** The lines a text takes in so much room; null where a part of it has no width. */
export function linesWithin(text: string, room: number, widthOf: (part: string) => number | null): Wrapped | null {
  const space = widthOf(' ');
  if (space === null) return null;
  let lines = 0;
  let edge = false;
  const finish = (width: number): void => {
    lines++;
    if (Math.abs(width - room) <= EDGE) edge = true;
  };

  for (const paragraph of text.split(/\r?\n/)) {
    // The line being filled; an empty one takes its next word without a space before it.
    let width = 0;
    let empty = true;
    for (const word of paragraph.split(' ')) {
      const whole = widthOf(word);
      if (whole === null) return null;
      const joined = empty ? whole : width + space + whole;
      if (joined <= room) {
        width = joined;
        empty &&= word === '';
        continue;
      }
      if (!empty) finish(width);
      width = whole;
      empty = word === '';
      if (whole <= room) continue;
      // Too long for any line: broken between characters, never leaving a line without one.
      width = 0;
      empty = true;
      for (const char of word) {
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
  }
  return { lines, edge };
}
