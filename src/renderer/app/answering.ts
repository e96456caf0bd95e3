/**
 * The answers of a workbook that leaves them to whoever opens it, where that takes a while: it is shown meanwhile as its file
 * has it. A line says how far they are, and Escape puts the rest off until F9.
 */
import { applyChange } from './apply.ts';
import { aside } from './bridge.ts';
import { showCalc } from './changes.ts';
import { noteFurther, noteGoingOn } from './note.ts';
import { state } from './state.ts';
import type { Feature, ShownBook } from './types.ts';

/** What is being worked out; null for nothing, and once somebody ended it. */
let going: { readonly book: ShownBook } | null = null;

const words = (done: number): string => `${Math.floor(done * 100)}% of the formulas are worked out. Escape stops.`;

function stop(): void {
  if (going !== null) noteGoingOn(null);
  going = null;
}

/** Each question has a moment's work done, so that whoever scrolls meanwhile waits no longer than that. */
export async function workOutAnswers(book: ShownBook): Promise<void> {
  if (going?.book === book) return;
  const own = { book };
  going = own;
  if (book === state.book && state.calc) showCalc(state.calc);
  noteGoingOn(words(0));
  while (going === own) {
    const now = await aside.workOn(book.bookId).catch(() => null);
    if (going !== own) return;
    if (now !== null && now.made === null) {
      noteFurther(words(now.done));
      continue;
    }
    stop();
    if (state.book === book) applyChange(now?.made);
  }
}

export const answeringFeature: Feature = {
  follows: {
    bookShown: book => {
      if (book.calc?.working) void workOutAnswers(book);
    },
    bookLeft: stop,
  },
  keys: {
    looking: ({ key }) => {
      if (key !== 'Escape' || going === null) return;
      stop();
      if (state.calc) showCalc(state.calc, true);
    },
  },
};
