/** What answers each operation of the bridge. */
import { answersOf, type Finder } from '../../bridge/handlers.ts';
import { foundAt } from '../session/addresses.ts';
import type { Session } from '../session/index.ts';
import { cellHandlers } from './cells.ts';
import { NOT_OPEN, numberIn } from './checks.ts';
import { clipboardHandlers } from './clipboard.ts';
import { fileHandlers } from './files.ts';
import { LINKS } from './links.ts';
import { listHandlers } from './lists.ts';
import { lockHandlers } from './locks.ts';
import { macroHandlers } from './macros.ts';
import { BY_MEMBER, type Handled } from './members.ts';
import { NAMES } from './names.ts';
import { NOTES } from './notes.ts';
import { paperHandlers } from './paper.ts';
import { printingHandlers } from './printing.ts';
import { sheetHandlers } from './sheets.ts';
import { SUMMARIES } from './summaries.ts';
import { thingHandlers } from './things.ts';
import { toolHandlers } from './tools.ts';
import type { Found, Shell } from './types.ts';
import { updateHandlers } from './updates.ts';

export { viewAgain } from './comeback.ts';
export { viewOf } from './replies.ts';
export type { Shell } from './types.ts';

/** Finds what the page's handles name. */
const finderOf =
  ({ books }: Shell): Finder =>
  (names, handle, book) => {
    // Handles other than a book's count only within one workbook, so they are looked up in the
    // session passed as `book`. The cast relies on the caller having found that session first: the
    // book's own handle has to be resolved ahead of any sheet or cell handle that goes with it.
    if (names !== 'book') return foundAt(book as Session, names, handle);
    // The page sends a plain value, which `numberIn` turns into the key of the shell's map of open
    // books. A number with no entry, such as one the page kept from a workbook closed since, is
    // answered with the `NOT_OPEN` refusal instead of an exception, and no operation runs on it.
    const found = books.get(numberIn(handle));
    return found === undefined ? NOT_OPEN : { ok: true, found };
  };

/** The handlers, each under its operation's name. */
export const handlersIn = (shell: Shell): Handled => ({
  ...fileHandlers(shell),
  ...sheetHandlers(shell),
  ...cellHandlers(shell),
  ...clipboardHandlers(shell),
  ...lockHandlers(shell),
  ...listHandlers(shell),
  ...macroHandlers(shell),
  ...NAMES,
  ...LINKS,
  ...NOTES,
  ...thingHandlers(shell),
  ...SUMMARIES,
  ...paperHandlers(shell),
  ...printingHandlers(shell),
  ...toolHandlers(shell),
  ...updateHandlers(shell),
});

/** Answers whatever the page asks. */
export const operationsOf = (shell: Shell) => answersOf<Found>({ ...BY_MEMBER, ...handlersIn(shell) }, finderOf(shell));
