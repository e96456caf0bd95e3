/** Locks put on and taken off with real keys in the whole program, and what is said while a password is worked on. */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { sheetXml } from '../../../test/book.ts';
import { bookBytes } from '../../../test/package.ts';
import { startAtWork } from '../../../test/program.ts';

/**
 * The spin count is the number of hashing rounds. Three million make the check last long enough
 * for the last test to see its message and leave the window meanwhile.
 */
const SLOW = 'algorithmName="SHA-512" hashValue="aGFzaA==" saltValue="c2FsdA==" spinCount="3000000"';
/**
 * The order counts: the last test presses the tabs by index, 0 for Prices and 1 for Slow.
 */
const BOOK = bookBytes({
  sheets: {
    Prices: sheetXml({ A1: 'Paper', B1: 3 }),
    Slow: sheetXml({ A1: 1 }, `<sheetProtection ${SLOW} sheet="1"/>`),
  },
});

const { hands, open, leave } = await startAtWork();
before(() => open('Prices.xlsx', BOOK));
after(leave);

const { run, until, press, keys, key, write, shown } = hands;
const isOpen = (is: boolean) => until(`document.getElementById('locker').hidden === ${!is}`);
/**
 * The words are quoted as JSON because they are put into a script, where a quote mark of their own
 * would end the string.
 */
const says = (id: string, words: string) =>
  until(`document.getElementById('${id}').textContent === ${JSON.stringify(words)}`);
const tip = (id: string) => run<string>(`document.getElementById('${id}').title`);
const focused = () => run<string>('document.activeElement.id');

test('a sheet is locked and unlocked by the keyboard alone, and its button follows, after Undo too', async () => {
  await press('#tab-save');
  await says('rb-lock-sheet', 'Lock sheet…');
  assert.match(await tip('rb-lock-sheet'), /\nIn Excel: Protect sheet$/);
  assert.match(await tip('rb-lock-book'), /\nIn Excel: Protect workbook$/);
  await press('#rb-lock-sheet');
  await isOpen(true);
  assert.equal(await focused(), 'locker-password');
  // Both boxes are empty and so the same, which locks the sheet without a password.
  await keys('Enter');
  await isOpen(false);
  await says('rb-lock-sheet', 'Unlock sheet…');
  assert.match(await tip('rb-lock-sheet'), /\nIn Excel: Unprotect sheet$/);
  await press('#rb-lock-sheet');
  await isOpen(true);
  // This lock has no password, so its box is not shown and the focus starts on the button: Enter
  // alone unlocks.
  assert.deepEqual([await shown('locker-password'), await focused()], [null, 'locker-keep']);
  await keys('Enter');
  await isOpen(false);
  await says('rb-lock-sheet', 'Lock sheet…');
  // Locking and unlocking are two steps to undo. The first Undo brings the lock back, the second
  // takes it off again.
  await key('z', { ctrl: true });
  await says('rb-lock-sheet', 'Unlock sheet…');
  await key('z', { ctrl: true });
  await says('rb-lock-sheet', 'Lock sheet…');
});

test('a wrong password empties its box and leaves the caret there', async () => {
  await press('#rb-lock-book');
  await isOpen(true);
  await write('one');
  await keys('Tab');
  await write('two');
  await keys('Enter');
  await says('locker-said', 'The two passwords are not the same.');
  await hands.readRefusal();
  // The first box still holds "one", so mending the second is enough for the two to match.
  await write('one');
  await keys('Enter');
  await isOpen(false);
  await says('rb-lock-book', 'Unlock the tabs…');
  await press('#rb-lock-book');
  await isOpen(true);
  await write('two');
  await keys('Enter');
  await says('locker-said', 'That is not the password the tabs were locked with.');
  // The box was emptied as the password was sent, and the caret returns once the answer is no. The
  // right password can then be typed at once, with nothing of the wrong one before it.
  assert.deepEqual(
    [await focused(), await run(`document.getElementById('locker-password').value`)],
    ['locker-password', ''],
  );
  await hands.readRefusal();
  await write('one');
  await keys('Enter');
  await isOpen(false);
  await says('rb-lock-book', 'Lock the tabs…');
});

test('while a password of very many rounds is checked the window says so, and the cells can be typed into', async () => {
  await press('.cv-tab[data-index="1"]');
  await says('rb-lock-sheet', 'Unlock sheet…');
  await press('#rb-lock-sheet');
  await isOpen(true);
  await write('x');
  // The second Enter follows at once, while the first may still be at work, and must not disturb
  // it.
  await keys('Enter', 'Enter');
  await says('locker-said', 'Checking the password…');
  // The window is left without waiting for the answer, and the typing on the other sheet must
  // reach the workbook all the same: row 3, column 1 is A3.
  await keys('Escape');
  await press('.cv-tab[data-index="0"]');
  await until('__calvora.sheet === 0 && __calvora.sheetView');
  await hands.pressCell(3, 1);
  await write('5');
  await keys('Enter');
  await until(`__calvora.changes.some(({ ref }) => ref === 'A3')`);
  // Its answer comes after the window has gone, to whoever still wants to know.
  assert.equal(await shown('edit-note-text'), null);
});
