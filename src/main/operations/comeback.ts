/** The page's process can die. The one loaded in its place goes on where a person was, and says what was lost. */
import type { BookId, BookView } from '../../bridge/types.ts';
import { parseRef } from '../../xlsx/read/sheet.ts';
import type { Session } from '../session/index.ts';
import type { ShownCell } from '../session/types.ts';
import { viewOf } from './replies.ts';
import type { Shell } from './types.ts';

export function cellOn({ prep }: Session, index: number, ref: string): ShownCell | null {
  const sheet = prep.book.sheets[index]?.key;
  return sheet === undefined ? null : { sheet, ref };
}

/** The workbook for a page that was loaded anew. */
export function viewAgain(shell: Pick<Shell, 'books' | 'locale' | 'codeFor'>, id: BookId): BookView {
  const view = viewOf(shell, id);
  const session = shell.books.get(id)!;
  const { typingIn, chosen, prep } = session;
  session.typingIn = null;
  const place = typingIn ?? chosen;
  const activeTab = prep.book.sheets.findIndex(({ key }) => key === place?.sheet);
  const cell = place && parseRef(place.ref);
  if (activeTab < 0 || !cell) return view;
  const says = typingIn && `The window had to be built anew, and what was being typed in ${typingIn.ref} was lost.`;
  return { ...view, activeTab, back: cell, ...(says ? { says } : {}) };
}
