/** Notes and comments on cells. */
import type { Handlers, OPERATIONS } from '../../bridge/operations.ts';
import type { Session } from '../session/index.ts';
import { asksOf, refusal, type Sent } from './checks.ts';
import { afterChange, type Result } from './replies.ts';
import type { Shell } from './types.ts';

/** A note and a comment hold fewer; the session says so. */
const MOST_SENT = 40_000;

/** Words as they were typed, never cut; null for too many of them. */
const wordsIn = (value: unknown): string | null => {
  const words = typeof value === 'string' ? value : '';
  return words.length > MOST_SENT ? null : words;
};

const NOT_A_COMMENT = refusal("That is not one of this cell's comments.");

const commentIn = (value: unknown): string | null =>
  typeof value === 'string' && /^\{[\da-f-]{36}\}$/i.test(value) ? value : null;

export function noteHandlers(shell: Shell) {
  const { onCell } = asksOf(shell);
  const change = (
    id: unknown,
    index: unknown,
    ref: unknown,
    make: (book: Session, i: number, cell: string) => Result,
  ) => onCell(id, index, ref, (book, i, cell) => afterChange(book, make(book, i, cell)));

  return {
    noteAt: (id, index, ref) => onCell(id, index, ref, (book, i, cell) => book.noteAt(i, cell)),
    note: (id, index, ref, wanted) =>
      change(id, index, ref, (book, i, cell) => {
        const sent = typeof wanted === 'object' && wanted !== null ? (wanted as Sent) : {};
        const { words: given, shown } = sent;
        const words = wordsIn(given);
        if (words === null) return refusal('That is too long for a note.');
        return book.note(i, cell, { words, shown: shown === true });
      }),
    threadAt: (id, index, ref) => onCell(id, index, ref, (book, i, cell) => book.threadAt(i, cell)),
    comment: (id, index, ref, given) =>
      change(id, index, ref, (book, i, cell) => {
        const words = wordsIn(given);
        return words === null ? refusal('That is too long for a comment.') : book.comment(i, cell, words);
      }),
    commentEdit: (id, index, ref, comment, given) =>
      change(id, index, ref, (book, i, cell) => {
        const [words, own] = [wordsIn(given), commentIn(comment)];
        return words === null || own === null ? NOT_A_COMMENT : book.commentEdit(i, cell, own, words);
      }),
    commentDelete: (id, index, ref, comment) =>
      change(id, index, ref, (book, i, cell) => {
        const own = commentIn(comment);
        return own === null ? NOT_A_COMMENT : book.commentDelete(i, cell, own);
      }),
    commentResolve: (id, index, ref, resolved) =>
      change(id, index, ref, (book, i, cell) => book.commentResolve(i, cell, resolved === true)),
    unnote: (id, index, ref) => change(id, index, ref, (book, i, cell) => book.unnote(i, cell)),
  } satisfies Partial<Handlers<typeof OPERATIONS>>;
}
