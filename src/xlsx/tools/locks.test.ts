/** Passwords of locks, held to hashes worked out on another way, and the elements as Excel writes them. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LOCKED } from '../../../test/corpus-maker/books.ts';
import { sheetProtection, workbookProtection } from '../../../test/corpus-maker/protection.ts';
import { done } from '../files/rounds.ts';
import {
  ALLOWED,
  bookLockXml,
  hashOf,
  NO_LOCK,
  newHash,
  opens,
  readBookLock,
  readSheetLock,
  sheetLockXml,
  withBookLock,
} from './locks.ts';
import type { SheetLock } from './types.ts';

/**
 * readSheetLock looks for the lock after the end of the cell table, so the empty sheetData must
 * stand before it; without a table NO_LOCK would come back.
 */
const sheet = (protection: string): string => `<worksheet><sheetData/>${protection}</worksheet>`;
/**
 * opens is a generator that hashes in slices; done hands over what it returns at the end, so the
 * tests compare plain answers.
 */
const opensTo = (password: string, lock: Parameters<typeof opens>[1]): boolean | null => done(opens(password, lock));

test('a password opens the lock made with it, whatever its letters and rounds', () => {
  for (const password of ['', ...Object.values(LOCKED.sheets)]) {
    // One password goes through the full 100,000 rounds, which is slow; the others take small
    // counts, 0 being the lowest that canBeOpened accepts.
    for (const rounds of password === LOCKED.sheets.Letters ? [100_000] : [0, 1, 777]) {
      const lock = readSheetLock(sheet(sheetProtection({ password, rounds })));
      // The salt is taken from the markup just read, because the same password hashes otherwise
      // under another salt.
      assert.equal(done(hashOf(password, lock.hash!.salt, rounds)), lock.hash!.hash, `${password} ${rounds}`);
      assert.equal(opensTo(password, lock), true);
      assert.equal(opensTo(`${password}.`, lock), false);
    }
  }
  // The workbook's lock has attribute names of its own, so it needs its own reader; the hash is
  // over the password's UTF-16 bytes, so a capital X is another password.
  const tabs = readBookLock(`<workbook>${workbookProtection({ password: 'x', rounds: 3 })}</workbook>`);
  assert.deepEqual([opensTo('x', tabs), opensTo('X', tabs)], [true, false]);
  // newHash draws a fresh salt on each call, so one password gives two different hashes, and both
  // must open to it.
  const [one, other] = [done(newHash('twice')), done(newHash('twice'))];
  assert.notEqual(one.salt, other.salt);
  for (const hash of [one, other]) assert.equal(opensTo('twice', { hash, legacy: false }), true);
  // The salt is 16 random bytes, which base64 spells in 24 characters: 20 for the first 15 bytes
  // and 4, padding included, for the last.
  assert.deepEqual([one.algorithm, one.spin, one.salt.length], ['SHA-512', 100_000, 24]);
});

test('a lock without a password opens to any text, and one that cannot be checked to none', () => {
  assert.deepEqual([opensTo('', NO_LOCK), opensTo('x', NO_LOCK)], [true, true]);
  const known = 'algorithmName="SHA-512" hashValue="aGFzaA==" saltValue="c2FsdA==" spinCount="5"';
  // This hash has four bytes where SHA-512 gives 64. opens compares the lengths first, since
  // timingSafeEqual throws on unequal ones, and so answers false.
  assert.equal(opensTo('x', readSheetLock(sheet(`<sheetProtection ${known} sheet="1"/>`))), false, 'a short hash');
  // Each pair spoils one thing that canBeOpened asks for: the algorithm, no older password beside
  // the hash, a whole count from 0 to MOST_SPIN, and well-formed base64. The answer is then null,
  // which says "cannot tell", and not false.
  for (const [said, other] of [
    ['algorithmName="SHA-512"', 'algorithmName="SHA-1"'],
    ['algorithmName="SHA-512"', 'algorithmName="SHA-512" password="CC1A"'],
    ['"5"', '"10000001"'],
    ['"5"', '"1.5"'],
    ['"5"', '"-1"'],
    ['"5"', '"many"'],
    ['c2FsdA==', 'c2Fsd_=='],
    ['aGFzaA==', 'aGFza'],
  ] as const) {
    const lock = readSheetLock(sheet(`<sheetProtection ${known.replace(said, other)} sheet="1"/>`));
    assert.equal(opensTo('x', lock), null, other);
  }
});

test("a sheet's lock is written as Excel writes it, and reads back as it was", () => {
  const lock: SheetLock = { ...NO_LOCK, on: true };
  const hash = { algorithm: 'SHA-512', hash: 'aA==', salt: 'cw==', spin: 9 };
  // Most allowances are written as "0" when granted. Objects and scenarios go the other way: "1"
  // when locked, left out when granted, so the third case has no scenarios attribute.
  const cases: readonly (readonly [SheetLock, string | null])[] = [
    [NO_LOCK, null],
    [lock, 'sheet="1" objects="1" scenarios="1"'],
    [
      { ...lock, hash, allow: new Set(['formatCells', 'sort', 'scenarios']), select: 'unlocked' },
      'algorithmName="SHA-512" hashValue="aA==" saltValue="cw==" spinCount="9" sheet="1" objects="1" formatCells="0" selectLockedCells="1" sort="0"',
    ],
    [
      { ...lock, allow: ALLOWED, select: 'none' },
      'sheet="1" formatCells="0" formatColumns="0" formatRows="0" insertColumns="0" insertRows="0" insertHyperlinks="0" deleteColumns="0" deleteRows="0" selectLockedCells="1" sort="0" autoFilter="0" pivotTables="0" selectUnlockedCells="1"',
    ],
    [{ ...NO_LOCK, allow: new Set(['formatRows', 'objects']) }, 'formatRows="0"'],
  ];
  for (const [made, attributes] of cases) {
    const markup = attributes && `<sheetProtection ${attributes}/>`;
    assert.equal(sheetLockXml(made), markup);
    // A lock that is off does not come back whole: the last case grants objects, but nothing in
    // its markup says so. Reading sets present, as a tag was found.
    if (made.on) assert.deepEqual(readSheetLock(sheet(markup!)), { ...made, present: true });
  }
  assert.equal(sheetLockXml(lock, 'x'), '<x:sheetProtection sheet="1" objects="1" scenarios="1"/>');
});

test('a lock may say outright what Excel says nothing of', () => {
  // These keys get "true", which means locked, so none of them may turn up in allow although the
  // attribute is there.
  const every = [...ALLOWED].filter(key => key !== 'objects' && key !== 'scenarios');
  const said = every.map(key => `${key}="true"`).join(' ');
  // Objects and scenarios count as granted only while the sheet is locked, so their "false" adds
  // nothing here; in the next lock objects="0" does.
  const off = readSheetLock(sheet(`<sheetProtection sheet="false" objects="false" scenarios="false" ${said}/>`));
  assert.deepEqual(off, { ...NO_LOCK, present: true });
  const on = readSheetLock(sheet(`<sheetProtection sheet="1" objects="0" scenarios="1" ${said}/>`));
  assert.deepEqual(on, { ...NO_LOCK, on: true, allow: new Set(['objects']), present: true });
});

test('the lock on the tabs stands before the views, under the prefix of its part', () => {
  const open = { on: false, hash: null, legacy: false, windows: false, other: false };
  const lock = { ...open, on: true };
  const made = '<workbookProtection lockStructure="1"/>';
  assert.deepEqual([bookLockXml(open), bookLockXml(lock)], [null, made]);
  // The lock goes before bookViews, or before sheets where there are no views, and takes its
  // prefix from the tag it is put before.
  const cases = [
    [
      '<workbook><workbookPr/><bookViews/><sheets/></workbook>',
      `<workbook><workbookPr/>${made}<bookViews/><sheets/></workbook>`,
    ],
    ['<workbook><sheets/></workbook>', `<workbook>${made}<sheets/></workbook>`],
    [
      '<x:workbook><x:bookViews/><x:sheets/></x:workbook>',
      `<x:workbook>${made.replace('<', '<x:')}<x:bookViews/><x:sheets/></x:workbook>`,
    ],
  ] as const;
  for (const [text, locked] of cases) {
    assert.equal(withBookLock(text, lock), locked);
    // Writing a lock that is off takes the element out and must give back the very text there was
    // before.
    assert.equal(withBookLock(locked, open), text);
    assert.equal(withBookLock(text, open), text);
  }
  // With a closing tag of its own, the old element must be replaced up to the end of that tag, or
  // the closing tag would be left behind.
  const whole =
    '<workbook><workbookProtection lockStructure="1" lockWindows="0"></workbookProtection><sheets/></workbook>';
  assert.equal(withBookLock(whole, lock), `<workbook>${made}<sheets/></workbook>`);
  assert.throws(() => withBookLock('<workbook/>', lock), /^Error: locks: a workbook part without a list of sheets/);
});
