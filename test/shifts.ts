/** Workbooks in the middle of a row of changes to their rows and columns. */
import { partText, textPart } from '../src/xlsx/read/parts.ts';
import type { OpenedBook } from '../src/xlsx/read/types.ts';
import type { LineStep } from '../src/xlsx/save/shiftmoves.ts';
import { shiftWorkbook } from '../src/xlsx/write/shiftbook.ts';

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
