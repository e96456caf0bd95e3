/**
 * Locks on sheets and on the tabs. A password ends here: it becomes a new lock's hash, or is held to the hash of the one
 * that stands, and nothing that is called with it keeps it. That takes as long as the file's own count of rounds says, so
 * it goes in slices; sheet and lock are looked at again afterwards.
 */
import type { Refusal } from '../../bridge/types.ts';
import { canBeOpened, newHash, opens } from '../../xlsx/tools/locks.ts';
import type { BookLock, LockHash, SheetLock } from '../../xlsx/tools/types.ts';
import type { Session } from '../session/index.ts';
import { idOf, NOT_OPEN, recordIn, refused, textIn } from './checks.ts';
import { afterChange, type Result } from './replies.ts';
import type { Answers, Shell } from './types.ts';

/** Letters, as Excel counts them. */
const LONGEST = 255;
const TOO_LONG = refused("A password here is 255 characters at most, as Excel's is.");
const ANOTHER = refused('Another password is being worked on. Nothing has been changed: try again.');

type LockWords = { readonly off: string; readonly older: string; readonly wrong: string };

const OF_SHEET: LockWords = {
  off: 'This sheet is not locked.',
  older: "This sheet's lock is of an older kind. Unlocking it is not built yet.",
  wrong: 'That is not the password this sheet was locked with.',
};
const OF_TABS: LockWords = {
  off: "This workbook's tabs are not locked.",
  older: "The tabs' lock is of an older kind. Unlocking it is not built yet.",
  wrong: 'That is not the password the tabs were locked with.',
};

const passwordIn = (value: unknown): string => (typeof value === 'string' ? value : '');

export function lockHandlers(shell: Shell) {
  /** A password takes its time, and another workbook may have been opened meanwhile. */
  const changed = (book: Session, make: () => Result) =>
    idOf(shell, book) === null ? NOT_OPEN : afterChange(book, make());

  /** The hash of a new lock; none for an empty password. */
  async function hashFor(password: string): Promise<{ readonly hash: LockHash | null } | Refusal> {
    if (password.length > LONGEST) return TOO_LONG;
    if (password === '') return { hash: null };
    const hash = await shell.inSlices(
      'lock',
      () => null,
      () => newHash(password),
    );
    return hash === null ? ANOTHER : { hash };
  }

  /** Why a password does not open a lock, or null. */
  async function closedTo(
    password: string,
    lock: () => SheetLock | BookLock,
    { off, older, wrong }: LockWords,
  ): Promise<Refusal | null> {
    if (!lock().on) return refused(off);
    if (!canBeOpened(lock())) return refused(older);
    if (password.length > LONGEST) return TOO_LONG;
    const right = await shell.inSlices('lock', lock, () => opens(password, lock()));
    return right === null ? ANOTHER : right ? null : refused(wrong);
  }

  return {
    lockSheet: async (book, sheet, options) => {
      const { password, allow, select } = recordIn(options);
      const made = await hashFor(passwordIn(password));
      if ('ok' in made) return made;
      const allowed = Array.isArray(allow) ? allow.slice(0, 20).map(textIn) : [];
      return changed(book, () => book.lockSheet(sheet, { ...made, allow: allowed, select: textIn(select) || 'all' }));
    },
    unlockSheet: async (book, sheet, password) => {
      const lock = (): SheetLock => book.lockHashes(sheet).sheet;
      return (await closedTo(passwordIn(password), lock, OF_SHEET)) ?? changed(book, () => book.unlockSheet(sheet));
    },
    lockBook: async (book, _sheet, options) => {
      const made = await hashFor(passwordIn(recordIn(options)['password']));
      return 'ok' in made ? made : changed(book, () => book.lockBook(made));
    },
    unlockBook: async (book, sheet, password) => {
      const lock = (): BookLock => book.lockHashes(sheet).book;
      return (await closedTo(passwordIn(password), lock, OF_TABS)) ?? changed(book, () => book.unlockBook());
    },
  } satisfies Partial<Answers>;
}
