/**
 * What was worked out for the page, kept for as long as all that it was made from is the very same. A question says what
 * that is where it is written, and nobody drops an answer by hand.
 */
import type { PreparedView } from './types.ts';

type Answer<T> = { readonly from: readonly unknown[]; readonly value: T };

/**
 * A question about one sheet, by its tab position. `from` names what the answer was made from beside the view itself, and
 * is asked before every use: it costs next to nothing. It may go by the answer: one that looked at less holds for longer.
 */
export function keptFor<T>(
  from: (prep: PreparedView, index: number, value: T) => readonly unknown[],
  make: (prep: PreparedView, index: number) => T,
): (prep: PreparedView, index: number) => T {
  const views = new WeakMap<PreparedView, Map<number, Answer<T>>>();
  return (prep, index) => {
    const answers = views.get(prep) ?? new Map<number, Answer<T>>();
    views.set(prep, answers);
    const known = answers.get(index);
    if (known !== undefined && isSame(known.from, from(prep, index, known.value))) return known.value;
    const value = make(prep, index);
    answers.set(index, { from: from(prep, index, value), value });
    return value;
  };
}

/** As `keptFor`, for a question about the whole workbook. */
export function kept<T>(
  from: (prep: PreparedView) => readonly unknown[],
  make: (prep: PreparedView) => T,
): (prep: PreparedView) => T {
  const answer = keptFor<T>(from, make);
  return prep => answer(prep, 0);
}

const isSame = (before: readonly unknown[], now: readonly unknown[]): boolean =>
  before.length === now.length && before.every((one, at) => one === now[at]);

/** What an answer is made from that may look at any cell: everything the workbook holds. */
export const anything = ({ book }: PreparedView): readonly unknown[] => [book.pkg.changes?.()];
