/**
 * The main process answers later, and by then the person may be somewhere else. Whoever waits for an answer remembers
 * first what was shown, and drops the answer when that has gone:
 *
 *     const still = shownNow('sheet');
 *     const answer = await qor.cell(book.bookId, sheet, ref);
 *     if (!still()) return;
 */
import { state } from './state.ts';

/**
 * How much must still be there: the workbook (for the answer to a change, which speaks of all its sheets), the sheet too,
 * or the very announcement of what is chosen too.
 */
export type Shown = 'book' | 'sheet' | 'selection';

export function shownNow(what: Shown): () => boolean {
  // Compared as objects: a workbook closed and opened again is another one.
  const { book, sheet, selection } = state;
  return () =>
    state.book === book &&
    (what === 'book' || state.sheet === sheet) &&
    (what !== 'selection' || state.selection === selection);
}
