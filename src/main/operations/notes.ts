/** Notes and comments on cells. */
import { refused, type Sent } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Answers } from './types.ts';

/** A note and a comment hold fewer; the session says so. */
const MOST_SENT = 40_000;

/** Words as they were typed, never cut; null for too many of them. */
const wordsIn = (value: unknown): string | null => {
  const words = typeof value === 'string' ? value : '';
  return words.length > MOST_SENT ? null : words;
};

const NOT_A_COMMENT = refused("That is not one of this cell's comments.");

const commentIn = (value: unknown): string | null =>
  typeof value === 'string' && /^\{[\da-f-]{36}\}$/i.test(value) ? value : null;

export const NOTES = {
  note: (book, sheet, cell, wanted) => {
    const { words: given, shown } = typeof wanted === 'object' && wanted !== null ? (wanted as Sent) : {};
    const words = wordsIn(given);
    if (words === null) return refused('That is too long for a note.');
    return afterChange(book, book.note(sheet, cell, { words, shown: shown === true }));
  },
  comment: (book, sheet, cell, given) => {
    const words = wordsIn(given);
    return words === null
      ? refused('That is too long for a comment.')
      : afterChange(book, book.comment(sheet, cell, words));
  },
  commentEdit: (book, sheet, cell, comment, given) => {
    const [words, own] = [wordsIn(given), commentIn(comment)];
    return words === null || own === null
      ? NOT_A_COMMENT
      : afterChange(book, book.commentEdit(sheet, cell, own, words));
  },
  commentDelete: (book, sheet, cell, comment) => {
    const own = commentIn(comment);
    return own === null ? NOT_A_COMMENT : afterChange(book, book.commentDelete(sheet, cell, own));
  },
} satisfies Partial<Answers>;
