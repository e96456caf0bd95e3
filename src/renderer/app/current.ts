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
 * How much must still be there: the workbook (for the answer to a change, which speaks of all its sheets), the sheet too, the
 * chosen cell too (for what a person asked of it), all the chosen cells, or the very announcement of what is chosen: each
 * change announces the same cells anew.
 */
type Shown = 'book' | 'sheet' | 'cell' | 'cells' | 'selection';

export function shownNow(what: Shown): () => boolean {
  // Compared as objects: a workbook closed and opened again is another one.
  const { book, sheet, selection } = state;
  return () =>
    state.book === book &&
    (what === 'book' || state.sheet === sheet) &&
    ((what !== 'cell' && what !== 'cells') || state.selection?.ref === selection?.ref) &&
    (what !== 'cells' || state.selection?.blockRef === selection?.blockRef) &&
    (what !== 'selection' || state.selection === selection);
}

/** The sheet on its way to the screen: what is pressed meanwhile is meant for it. */
let coming: Promise<void> | null = null;

export const sheetComing = (): Promise<void> | null => coming;

/** A sheet was asked for. Whoever brings it up says with the answer that it stands, or that it never will. */
export function expectSheet(): () => void {
  const { promise, resolve } = Promise.withResolvers<void>();
  coming = promise;
  return () => {
    if (coming === promise) coming = null;
    resolve();
  };
}
