/** Putting a password on the workbook. It is asked for above the page, which never has it. */
import { qor } from '../bridge.ts';
import { showState } from '../changes.ts';
import { changeable } from '../command.ts';
import { shownNow } from '../current.ts';
import { note, refuse } from '../note.ts';
import { state } from '../state.ts';
import type { Feature } from '../types.ts';

async function setLock(): Promise<void> {
  const { book } = state;
  if (book === null || !changeable()) return;
  const still = shownNow('book');
  const answer = await qor.setLock(book.bookId);
  if (!still()) return;
  if (!answer.ok) return refuse(answer.why);
  book.locked = answer.locked;
  state.dirty = answer.dirty;
  showState();
  if (answer.says !== null) note(answer.says);
}

export const passwordsFeature: Feature = { actions: { 'lock-open': setLock } };
