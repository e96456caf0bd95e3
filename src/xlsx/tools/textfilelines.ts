/**
 * A text file's lines and fields, by where they lie, split as Excel splits them. Opening reads the fields through these
 * places, and saving keeps what lies there.
 */

import { counted } from '../numbers/drawnumber.ts';
import type { Refusal } from '../numbers/refusal.ts';
import { MAX_TEXT } from '../numbers/typing.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';
import type { TextMarks } from './textfile.ts';

/** A line as it lies in the text. */
export type TextLine = {
  start: number;
  /** Where its last field ends. */
  end: number;
  /** Where the next line begins. */
  next: number;
  /** Where each field ends. The one after it begins a separator further. */
  readonly ends: number[];
  /** Nothing closes the quote that its last field begins with. */
  open: boolean;
};

const CR = 13;
const LF = 10;
const QUOTE = 34;

export const newLine = (): TextLine => ({ start: 0, end: 0, next: 0, ends: [], open: false });

/** Where the first row begins: behind a line that names the separator. */
export const firstRowIn = (text: string, { named }: TextMarks): number =>
  named ? (/^[^\r\n]*(?:\r\n|\r|\n|$)/.exec(text)?.[0].length ?? 0) : 0;

/** Reads the line that begins at a place into `line`, as far as a sheet is wide and one field more. */
export function readLine(text: string, sep: string, start: number, line: TextLine): void {
  const mark = sep.charCodeAt(0);
  const { length } = text;
  line.start = start;
  line.ends.length = 0;
  line.open = false;
  for (let at = start; ; at++) {
    if (text.charCodeAt(at) === QUOTE) {
      const close = quoteEnd(text, at + 1);
      line.open = close >= length;
      at = Math.min(close + 1, length);
    }
    let code = text.charCodeAt(at);
    while (at < length && code !== mark && code !== CR && code !== LF) code = text.charCodeAt(++at);
    line.ends.push(at);
    if (at < length && code === mark && line.ends.length <= MAX_COL) continue;
    line.end = at;
    line.next = at + (at >= length ? 0 : code === CR && text.charCodeAt(at + 1) === LF ? 2 : 1);
    return;
  }
}

/** A field as it is written, its quotes included. */
export const writtenField = (text: string, { start, ends }: TextLine, place: number): string =>
  text.slice(place === 0 ? start : (ends[place - 1] as number) + 1, ends[place]);

/** What a field says. */
export function fieldOf(text: string, line: TextLine, place: number): string {
  const written = writtenField(text, line, place);
  if (written.charCodeAt(0) !== QUOTE) return written;
  const close = quoteEnd(written, 1);
  return written.slice(1, close).replaceAll('""', '"') + written.slice(close + 1);
}

/** A field less what stands in its quotes. */
export function besideQuotes(text: string, line: TextLine, place: number): string {
  const written = writtenField(text, line, place);
  return written.charCodeAt(0) === QUOTE ? written.slice(quoteEnd(written, 1) + 1) : written;
}

/** A quoted stretch of so many letters says more than a cell can hold, however many of them are quotes. */
const LONGEST = 2 * MAX_TEXT + 2;

/**
 * The place of the quote that closes a field, two standing for one; the text's end for one never closed. In one that is too
 * long for any cell it is looked for no further.
 */
function quoteEnd(text: string, from: number): number {
  for (let at = text.indexOf('"', from); at >= 0; at = text.indexOf('"', at + 2)) {
    if (text.charCodeAt(at + 1) !== QUOTE || at - from > LONGEST) return at;
  }
  return text.length;
}

/** The largest text file that is read, in megabytes. Markup takes several letters for some, and a text has an end. */
export const MOST_MEGABYTES = 200;

/** A sheet of so many values takes gigabytes. */
const MOST_FIELDS = 10_000_000;

/** Visits a text's lines, handing out the same record each time; ends with what no sheet could hold, or null. */
export function eachLine(
  text: string,
  marks: TextMarks,
  visit: (line: TextLine, row: number) => Refusal | null | undefined,
): Refusal | null {
  const line = newLine();
  let row = 0;
  let fields = 0;
  let at = firstRowIn(text, marks);
  do {
    row++;
    if (row > MAX_ROW) {
      return { ok: false, why: 'This file has more than 1,048,576 lines — more rows than a sheet holds.' };
    }
    readLine(text, marks.sep, at, line);
    if (line.ends.length > MAX_COL) {
      return {
        ok: false,
        why: `Line ${counted(row)} has more than 16,384 fields — more columns than a sheet holds.`,
      };
    }
    fields += line.ends.length;
    if (fields > MOST_FIELDS) {
      return {
        ok: false,
        why: `This file holds more than ${counted(MOST_FIELDS)} values, which is more than this app opens.`,
      };
    }
    const refused = visit(line, row);
    if (refused) return refused;
    at = line.next;
  } while (at < text.length);
  return null;
}

/** The fields of a file's first lines, each with its place. */
export function* fieldsIn(
  text: string,
  marks: TextMarks,
  most: number,
): Generator<{ readonly row: number; readonly col: number; readonly field: string }, void, void> {
  const line = newLine();
  for (let [at, row] = [firstRowIn(text, marks), 1]; at < text.length && row <= most; at = line.next, row++) {
    readLine(text, marks.sep, at, line);
    for (let col = 1; col <= line.ends.length; col++) yield { row, col, field: fieldOf(text, line, col - 1) };
  }
}
