/**
 * Says in the foot that another program has written the open file since, as soon as the person comes back to the window:
 * a save would be refused, after an hour's work perhaps. With nothing unsaved the file can be opened anew.
 */
import { aside } from '../bridge.ts';
import { $ } from '../elements.ts';
import { state } from '../state.ts';
import type { Feature } from '../types.ts';

async function look(): Promise<void> {
  const { book } = state;
  const found = book && (await aside.fileNow(book.bookId).catch(() => null));
  if (state.book === book) $('outdated').hidden = found?.changed !== true;
}

export const outdatedFeature: Feature = {
  starts: () => window.addEventListener('focus', () => void look()),
  follows: {
    // One that was left open may have been gone back to.
    bookShown: () => {
      $('outdated').hidden = true;
      void look();
    },
    bookRelabelled: look,
  },
};
