/** The locks on a sheet and on the workbook's tabs, read back as they were set here. */
import { inOrder, standing } from '../../rail/state.ts';
import { readBookLock, readSheetLock } from '../../tools/locks.ts';
import type { BookLock, SheetLock } from '../../tools/types.ts';
import { withElement } from '../../write/sheetxml.ts';
import { sansBookLock } from '../text.ts';
import type { ReadBack, SheetClaims } from '../types.ts';

/** A lock that is off has no password, whatever it says. */
const hashText = ({ on, hash }: Pick<SheetLock, 'on' | 'hash'>): string => JSON.stringify(on ? hash : null);

/**
 * A wanted lock that is off asks for a saved hash of null, so a password left behind on an open
 * sheet is found. What is allowed is compared as a set, on sorted copies that leave the rail's own
 * lists as they are. The choice of selectable cells counts only while the lock is on.
 */
const sameLock = (got: SheetLock, wanted: SheetLock): boolean =>
  got.on === wanted.on &&
  JSON.stringify(got.hash) === hashText(wanted) &&
  [...got.allow].sort().join() === [...wanted.allow].sort().join() &&
  (!wanted.on || got.select === wanted.select) &&
  got.legacy === wanted.legacy &&
  !got.other;

export const sheetLockReadBack: ReadBack = {
  kinds: ['lock'],
  sheet: ({ rail }, { name }, part): SheetClaims | null => {
    // No entry for this part means that its lock was not changed, and nothing is claimed for the
    // sheet.
    const wanted = inOrder(rail, 'lock').find(entry => entry.part === part)?.now;
    if (wanted === undefined) return null;
    return {
      strip: text => withElement(text, 'sheetProtection', null),
      problems: (_was, now) =>
        sameLock(readSheetLock(now), wanted) ? [] : [`${name}: its lock is not the one set here`],
    };
  },
};

/**
 * The message tells whether there is a password, but does not print its hash.
 */
const stateOf = ({ on, hash }: BookLock): string =>
  on ? (hash === null ? 'locked' : 'locked with a password') : 'not locked';

export const bookLockReadBack: ReadBack = {
  kinds: ['book-lock'],
  // The workbook part is compared without its lock only while a change to it stands; otherwise the
  // lock is compared with everything else there.
  claims: ({ rail, opened }) =>
    standing(rail, 'book-lock').length === 0
      ? null
      : { words: 'its lock', strips: new Map([[opened.book.workbookPart, sansBookLock]]) },
  book: ({ rail, before, after }) => {
    const part = before.book.workbookPart;
    // The last standing change decides. Without one, the lock must be as it was before, so this
    // check also holds for a book whose lock nobody touched.
    const wanted = standing(rail, 'book-lock').at(-1)?.now ?? readBookLock(before.text(part));
    const got = readBookLock(after.text(part));
    if (got.on === wanted.on && JSON.stringify(got.hash) === hashText(wanted)) return [];
    return [`the workbook's sheets are ${stateOf(got)}, and should be ${stateOf(wanted)}`];
  },
};
