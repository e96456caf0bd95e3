/** What is being typed and not in yet, in a cell or in a window about it: told to the main process, so that a crash leaves it. */
import type { BookId, WrittenIn } from '../../../bridge/types.ts';
import { aside } from '../bridge.ts';

export type HalfTyped = {
  readonly book: BookId;
  readonly sheet: number;
  readonly cell: string;
  readonly text: string;
  readonly into?: WrittenIn;
};

/** Milliseconds: of what takes longer to type, a crash takes no more than was typed in this time. */
const TOLD_EVERY = 1000;

const isSame = (a: HalfTyped, b: HalfTyped): boolean =>
  a.text === b.text && JSON.stringify(a.into) === JSON.stringify(b.into);

export const tellTyped = ({ book, sheet, cell, text, into }: HalfTyped): void =>
  void aside.typingIn(book, sheet, cell, true, text, into);

/** Tells it now and then, after what was `told` already. `now` is null once nothing is typed there any more. */
export function keepTelling(told: HalfTyped, now: (told: HalfTyped) => HalfTyped | null): void {
  setTimeout(() => {
    const typed = now(told);
    if (typed === null) return;
    if (!isSame(typed, told)) tellTyped(typed);
    keepTelling(typed, now);
  }, TOLD_EVERY);
}
