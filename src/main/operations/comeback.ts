/**
 * The page's process can die. The one loaded in its place goes on where a person was, with what was being typed as far as it
 * was told here, and says what was lost.
 */

import type { BookId, BookView } from '../../bridge/types.ts';
import { halfTypedWhere } from '../session/typing.ts';
import { viewOf } from './replies.ts';
import type { Shell } from './types.ts';

/** The workbook for a page that was loaded anew. */
export function viewAgain(shell: Pick<Shell, 'books' | 'locale' | 'codeFor'>, id: BookId): BookView {
  const view = viewOf(shell, id);
  const session = shell.books.get(id)!;
  const { typingIn, chosen, prep } = session;
  const typed = typingIn?.text ?? '';
  if (typed === '') session.typingIn = null;
  const place = typingIn ?? chosen;
  const activeTab = prep.book.sheets.findIndex(({ key }) => key === place?.sheet);
  // What was pressed and had to wait went with the page, and nobody knows of it here.
  const says = 'The window had to be built anew. Look whether all is there that you typed last.';
  if (place === null || activeTab < 0) return { ...view, says };
  const { row, col } = place;
  const again = { ...view, activeTab, back: { row, col }, says };
  if (typingIn === null) return again;
  const where = halfTypedWhere(typingIn);
  if (typed === '') {
    return { ...again, says: `The window had to be built anew, and what was being typed in ${where} was lost.` };
  }
  const looks = `The window had to be built anew. Look whether all is there that you typed in ${where}.`;
  return { ...again, says: looks, typed, ...(typingIn.into && { typedIn: typingIn.into }) };
}
