/**
 * Sheets and tabs locked and unlocked, and what else a lock asks of a session. No password comes here: whoever calls made
 * its hash, or has checked it. So the journal holds hashes, and a lock made again is the same to the letter.
 */
import type { LocksView } from '../../../bridge/types.ts';
import type { SheetLockChange } from '../../../xlsx/rail/features/locks.ts';
import type { Rail } from '../../../xlsx/rail/index.ts';
import type { BookLock, LockHash, SheetLock } from '../../../xlsx/tools/types.ts';
import { ended, railOf, readOnlyNo } from '../steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';

const hasPassword = ({ hash, legacy }: Pick<SheetLock, 'hash' | 'legacy'>): boolean => hash !== null || legacy;

/** The marks that decide what a locked sheet keeps: Excel offers them only while it is not locked. */
const MARKS: ReadonlySet<string> = new Set(['locked', 'hidden']);

/** Why the marks of a sheet's cells cannot be changed, whatever its lock lets through; null for other attributes. */
export const marksProblem = (rail: Rail, sheet: SheetKey, attributes: readonly string[]): string | null =>
  attributes.some(name => MARKS.has(name)) && rail.lockNow(sheet).on
    ? 'This sheet is locked. Unlock it first (Save tab) to mark its cells.'
    : null;

function locksOf(session: SessionState, key: SheetKey): LocksView | Refusal {
  const rail = railOf(session);
  const [sheet, book] = [rail.lockNow(key), rail.bookLockNow()];
  const readOnly = session.readOnly ? readOnlyNo(session).why : null;
  return {
    ok: true,
    sheet: {
      on: sheet.on,
      password: hasPassword(sheet),
      allow: [...sheet.allow],
      select: sheet.select,
      why: readOnly ?? rail.lockProblem(key),
    },
    book: { on: book.on, password: hasPassword(book), why: readOnly ?? rail.bookLockProblem() },
  };
}

export function lockMembers(session: SessionState) {
  const changed = (change: (rail: Rail) => { readonly ok: true } | Refusal): SessionAnswer =>
    ended(session, change(railOf(session)), { relayout: true });

  return {
    locksOf: (key: SheetKey) => locksOf(session, key),
    /** The locks with their hashes, for whoever checks a password. They never reach the page. */
    lockHashes(key: SheetKey): { readonly sheet: SheetLock; readonly book: BookLock } {
      const rail = railOf(session);
      return { sheet: rail.lockNow(key), book: rail.bookLockNow() };
    },
    lockSheet: (key: SheetKey, change: SheetLockChange) => changed(rail => rail.lockSheet(key, change)),
    unlockSheet: (key: SheetKey) => changed(rail => rail.unlockSheet(key)),
    lockBook: (change: { readonly hash?: LockHash | null }) => changed(rail => rail.lockBook(change)),
    unlockBook: () => changed(rail => rail.unlockBook()),
  };
}
