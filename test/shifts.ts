/** Workbooks in the middle of a row of changes to their rows and columns. */
import assert from 'node:assert/strict';
import { partText, textPart } from '../src/xlsx/read/parts.ts';
import { scanSheet } from '../src/xlsx/read/sheet.ts';
import type { OpenedBook } from '../src/xlsx/read/types.ts';
import type { LineStep } from '../src/xlsx/save/shiftmoves.ts';
import { BookMoves } from '../src/xlsx/write/linemoves.ts';
import { type MovedSheet, movedSheet, openedSheet } from '../src/xlsx/write/movedsheet.ts';
import { movedWorkbook, shiftWorkbook } from '../src/xlsx/write/shiftbook.ts';
import type { LineChange } from '../src/xlsx/write/types.ts';

/** Parts to their texts now; null for one that went. */
export type Texts = ReadonlyMap<string, string | null>;

/** The workbook with other texts in some of its parts. */
export function over(book: OpenedBook, texts: Texts): OpenedBook {
  const { pkg } = book;
  return {
    ...book,
    pkg: {
      has: name => (texts.has(name) ? texts.get(name) !== null : pkg.has(name)),
      read: name => pkg.read(name),
      names: () => pkg.names().filter(name => texts.get(name) !== null),
      changed: name => textPart(texts.get(name) ?? partText(pkg, name)),
    },
  };
}

/** The texts after one more change. */
export const after = (book: OpenedBook, texts: Texts, { c, target }: LineStep): Texts =>
  new Map([...texts, ...shiftWorkbook({ book: over(book, texts), sheet: target }, c)]);

/** What some changes in turn write. */
export function writtenBy(book: OpenedBook, steps: readonly LineStep[]): Texts {
  let texts: Texts = new Map();
  for (const step of steps) texts = after(book, texts, step);
  return texts;
}

/** The texts after many changes, written from what was opened as the rail does. */
export function afterAll(book: OpenedBook, steps: readonly LineStep[]): Texts {
  const moves = new BookMoves(steps);
  const sheet = (part: string): MovedSheet | null => {
    const now = movedSheet(openedSheet(part, partText(book.pkg, part)), moves);
    if (now) assert.deepEqual(now.scan, scanSheet(now.text), `the rows of ${part} are known without reading it again`);
    return now;
  };
  return movedWorkbook({ book, moves, sheet }).texts;
}

/** One sheet's text after changes to the lines of the sheet "Data": itself, or another that it reads. */
export function sheetAfter(text: string, changes: readonly LineChange[], on: 'itself' | 'another' = 'itself'): string {
  const target = { orig: 0, part: on, name: 'Data', shown: 'Data', sheetId: 1 };
  const moves = new BookMoves(changes.map(c => ({ c, target })));
  return movedSheet(openedSheet('itself', text), moves)?.text ?? text;
}
