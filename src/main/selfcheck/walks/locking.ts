/**
 * A sheet locked with a password from its window, and the tabs without one: what is refused and what still goes through,
 * where the password is not found, each lock as it stands in the saved file, and both taken off again.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { done } from '../../../xlsx/files/rounds.ts';
import { cellsOf, scanSheet } from '../../../xlsx/read/sheet.ts';
import { openWorkbook, textOf } from '../../../xlsx/read/workbook.ts';
import { opens, readSheetLock } from '../../../xlsx/tools/locks.ts';
import { FOLDER } from '../../journal.ts';
import { corpusJson, corpusPath, openCopy } from '../corpus.ts';
import { handsOn, until } from '../hands.ts';
import { type LockingReading, READ_LOCKING } from '../probes/controls.ts';
import type { FamilyKit } from '../types.ts';

/**
 * How many allowances the lock window lists. Step 3 compares the list's length with this, so it
 * has to change together with the list.
 */
const ALLOWANCES = 13;

/**
 * Raw markup of the file on disk, kept as text so that step 12 can look for exact elements and
 * attributes in it.
 */
type Saved = {
  readonly sheet: string;
  readonly book: string;
  /** The markup of a cell's format. */
  readonly format: (ref: string) => string;
};

/**
 * Reads the workbook back from disk and not from the app. A file that does not open as a workbook
 * gives null, which step 12's wait takes as not saved yet.
 */
function savedFile(path: string): Saved | null {
  const book = openWorkbook(readFileSync(path));
  if (!book.ok) return null;
  // The names stand in the order of the variables they fill. Only the first sheet's part is read.
  const [sheet, styles, workbook] = ['worksheets/sheet1', 'styles', 'workbook'].map(name =>
    textOf(book.pkg.read(`xl/${name}.xml`)),
  ) as [string, string, string];
  // The search is narrowed to cellXfs first, because styles.xml can hold xf elements in other
  // lists too. The self-closing form is tried before the paired one, and a format with a child
  // such as protection is taken up to its closing tag. Order matters: a format's place in this
  // list is the number a cell refers to it by.
  const formats = /<cellXfs.*<\/cellXfs>/s.exec(styles)?.[0].match(/<xf\b[^>]*\/>|<xf\b[^>]*>.*?<\/xf>/gs) ?? [];
  const cells = scanSheet(sheet).rows.flatMap(row => cellsOf(sheet, row));
  // A cell whose s is 2 gets the third format. A cell that is missing or has no s falls back to
  // format 0, and a number past the end of the list gives an empty string.
  return { sheet, book: workbook, format: ref => formats[cells.find(cell => cell.ref === ref)?.s ?? 0] ?? '' };
}

/** All that the journals hold. */
function journals(folder: string): readonly string[] {
  const within = join(folder, FOLDER);
  return existsSync(within) ? readdirSync(within).map(name => readFileSync(join(within, name), 'utf8')) : [];
}

/**
 * The steps work on one open copy and build on each other: the marks of step 2, the lock of step 5
 * and the bold of step 8 are all still there when step 12 reads the saved file. They cannot be
 * reordered or run alone.
 */
export async function lockingLive(kit: FamilyKit): Promise<void> {
  const { ctx, js, say, shot, step } = kit;
  const { seen, key, menu, press, choose } = handsOn(kit);
  const reads = seen<LockingReading>(READ_LOCKING);
  // The second password, near, is the one that must not work: it is the mismatch in step 4, must
  // not open the saved lock in step 12 and is refused in step 13.
  const { password, near } = corpusJson<{ readonly password: string; readonly near: string }>('locking/passwords.json');
  // Sets both boxes directly, which fires no input event, so the window has to read them when its
  // button is pressed. With one argument both boxes get the same text, and fill('') empties them.
  // JSON.stringify keeps quotes and backslashes in a password from breaking the script.
  const fill = (first: string, second = first): Promise<unknown> =>
    js(`(() => {
      document.getElementById('locker-password').value = ${JSON.stringify(first)};
      document.getElementById('locker-again').value = ${JSON.stringify(second)};
    })()`);
  // The list of changes has its newest first. Called with the words alone this gives a test that
  // can be handed to reads or applied to a reading already taken.
  const newest = (words: string) => (now: LockingReading) => now.changes[0] === words;
  // The reading returned is from the moment the window is open, before anything is filled in, so
  // callers can check its first state after they have gone on.
  const opened = async (button: string): Promise<LockingReading> => {
    await press(button);
    return reads(({ shown }) => shown);
  };

  const copy = await openCopy(kit, corpusPath('before.xlsx', 'locking'), 'Locking test.xlsx');
  // Holds the latest reading from step to step. Step 7, for one, takes A2's text before the key
  // press from the reading that step 5 left here.
  let now: LockingReading;

  await step(2, async () => {
    await press('#tab-save');
    // The marks are set while the sheet is still open. B2 has to be not locked for step 9 to type
    // in it, and C3's formula has to be hidden for step 10.
    await choose('B2', 'B3');
    await press('#rb-cell-locks');
    const { marks } = await reads(reading => reading.marks.includes('Not locked'));
    await press('#fmt-menu [data-action="cells-unlocked"]');
    await reads(newest('Sheet1: Marked not locked'));
    await choose('C3');
    await press('#rb-cell-locks');
    await reads(reading => reading.marks.includes('Formula hidden'));
    await press('#fmt-menu [data-action="cells-hidden"]');
    // C3 is marked hidden here, yet its formula must still be in the bar, since the mark takes
    // effect only with the lock. Step 10 looks at the same cell once the sheet is locked.
    now = await reads(reading => newest('Sheet1: Formula marked hidden')(reading) && reading.bar.includes('SUM'));
    say(
      marks.join() === 'Locked,Not locked,Formula hidden,Formula shown' &&
        now.changes.slice(0, 2).join() === 'Sheet1: Formula marked hidden,Sheet1: Marked not locked' &&
        now.bar.includes('SUM(B2:B3)'),
      'cells are marked not locked and a formula hidden; while the sheet is open the bar still shows it',
      { marks, changes: now.changes, bar: now.bar },
    );
  });
  await step(3, async () => {
    now = await opened('#rb-lock-sheet');
    const { head, what, boxes, ofSheet, allowances, ticked, keep, wide, beside } = now;
    // Two true boxes mean that both password boxes are offered; unlocking gives true,false in step
    // 13 and false,false in step 15. No allowance is ticked yet, in contrast to step 14.
    say(
      head === 'Lock sheet' &&
        what.startsWith('Lock "Sheet1"') &&
        boxes.join() === 'true,true' &&
        ofSheet &&
        allowances.length === ALLOWANCES &&
        allowances[0] === "Change cells' looks" &&
        allowances.at(-1) === 'Change saved cases' &&
        ticked.length === 0 &&
        keep === 'Lock it' &&
        wide &&
        beside,
      'the window asks for a password twice, what may be chosen, and what is still let through',
      { head, what, boxes, ofSheet, allowances, ticked, keep, wide, beside },
    );
    await shot('locking-window');
  });
  await step(4, async () => {
    await fill(password, near);
    await press('#locker-keep');
    now = await reads(({ said }) => said !== '');
    // The window must stay open and the newest change must still be the one from step 2, which
    // shows that nothing was locked.
    say(
      now.said === 'The two passwords are not the same.' && now.shown && newest('Sheet1: Formula marked hidden')(now),
      '⛔ two passwords that differ lock nothing',
      { said: now.said, changes: now.changes },
    );
  });
  await step(5, async () => {
    await fill(password);
    // This one allowance is what lets step 8 make a locked cell bold. It also comes back as
    // formatCells="0" in step 12 and as the ticked box in step 14.
    await press('#locker-allow [value="formatCells"]');
    await js(`document.getElementById('locker-select').value = 'unlocked'`);
    await press('#locker-keep');
    now = await reads(
      reading => newest('Sheet1: Sheet locked with a password')(reading) && reading.sheetButton === 'Unlock sheet…',
    );
    const { shown, left, changes, sheetButton, lockSaid } = now;
    // Only the length of what is left in the boxes is reported, so a password that stayed there
    // would not end up in the report.
    say(
      !shown &&
        left === '' &&
        newest('Sheet1: Sheet locked with a password')(now) &&
        sheetButton === 'Unlock sheet…' &&
        lockSaid.startsWith("This sheet's lock lets only its cells not locked be chosen. Excel keeps to that"),
      '⭐ the sheet is locked, its button says that it unlocks, and the boxes are empty',
      { shown, left: left.length, changes, sheetButton, lockSaid },
    );
  });
  await step(6, async () => {
    const written = journals(ctx.journalsIn);
    const calls = written.some(text => text.includes('lockSheet'));
    // The lock itself must be found in a journal. Without that condition an empty or absent folder
    // would pass, as no text in it could hold the password.
    say(
      calls && !written.some(text => text.includes(password)),
      '⛔ the password is in no journal, though the lock is',
      { files: written.length, calls },
    );
  });
  await step(7, async () => {
    const before = now.texts['A2'];
    // The lock lets only cells not locked be chosen, but this app still chooses A2; the refusal
    // comes with the key press. The text must stay what it was and no editor may be open.
    await choose('A2');
    await key('M');
    now = await reads(({ note }) => note.includes('This sheet is locked'));
    say(
      now.note.startsWith('This sheet is locked, and so is this cell.') && now.texts['A2'] === before && !now.editor,
      'a key pressed on a locked cell opens no editor and says why',
      { note: now.note, text: now.texts['A2'], editor: now.editor },
    );
  });
  await step(8, async () => {
    await press('#tab-cells');
    // A2 is still chosen from step 7, so the cell made bold here is a locked one.
    await press('#fmt-bold');
    now = await reads(reading => newest('Sheet1: Bold')(reading) && reading.bold === 'true');
    say(
      newest('Sheet1: Bold')(now) && now.bold === 'true',
      '⭐ what the lock lets through goes through: a locked cell is made bold',
      { changes: now.changes, bold: now.bold },
    );
  });
  await step(9, async () => {
    await press('#tab-save');
    await choose('B2');
    await key('9');
    await key('Enter');
    // C3's formula holds SUM(B2:B3). With 9 typed into B2 it shows 13, the other 4 coming from B3,
    // so a locked cell is still calculated anew.
    now = await reads(({ texts }) => texts['B2'] === '9' && texts['C3'] === '13');
    say(
      now.texts['B2'] === '9' && now.texts['C3'] === '13',
      'a cell not locked takes a value, and the locked formula follows',
      `${now.texts['B2']}, ${now.texts['C3']}`,
    );
  });
  await step(10, async () => {
    await choose('C3');
    now = await reads(({ bar }) => bar === '');
    say(now.bar === '' && now.texts['C3'] === '13', '⛔ the hidden formula is out of the bar', now.bar);
    await shot('locking-locked');
  });
  await step(11, async () => {
    const { head, ofSheet, boxes, what } = await opened('#rb-lock-book');
    // Both boxes are left empty, which makes a lock without a password. Step 15 relies on that
    // when it unlocks the tabs with nothing filled in.
    await fill('');
    await press('#locker-keep');
    await reads(reading => newest('The workbook: Tabs locked')(reading) && reading.tabsButton === 'Unlock the tabs…');
    // A disabled button ignores click(), so the note that follows also shows that the button still
    // answers and gives its reason. The count of tabs must stay at one.
    await js(`document.querySelector('#ribbon-sheet [data-action="sheet-add"]').click()`);
    now = await reads(({ note }) => note.includes("This workbook's tabs are locked"));
    say(
      head === 'Lock the tabs' &&
        !ofSheet &&
        boxes.join() === 'true,true' &&
        what.startsWith("Lock the workbook's tabs: no sheet can be added") &&
        now.note.startsWith("This workbook's tabs are locked.") &&
        now.tabs === 1 &&
        newest('The workbook: Tabs locked')(now) &&
        now.tabsButton === 'Unlock the tabs…',
      'the tabs are locked without a password, and no sheet is added',
      { head, ofSheet, boxes, what, note: now.note, tabs: now.tabs, changes: now.changes },
    );
  });
  await step(12, async () => {
    await menu('save');
    // The file on disk can still be the earlier one just after the menu is pressed, so it is read
    // again until the sheet's lock is in it.
    const saved = await until(
      async () => savedFile(copy),
      file => file?.sheet.includes('<sheetProtection') === true,
    );
    // If nothing was saved, the empty defaults fail the first test below, and the tests after it
    // are not reached.
    const { sheet = '', book = '', format = () => '' } = saved ?? {};
    // Hash and salt may be any text that is not empty; all else, the order of the attributes
    // included, must match exactly. A 0 lets an action through and a 1 refuses it: formatCells="0"
    // is the box ticked in step 5, and selectLockedCells="1" the choice of unlocked cells only.
    const wanted =
      /<sheetProtection algorithmName="SHA-512" hashValue="[^"]+" saltValue="[^"]+" spinCount="100000" sheet="1" objects="1" scenarios="1" formatCells="0" selectLockedCells="1"\/>/;
    const lock = readSheetLock(sheet);
    // The lock is tried with both passwords: the right one shows that the saved hash fits it, the
    // other that the check does not accept just anything. The report blanks out hash and salt.
    say(
      wanted.test(sheet) &&
        done(opens(password, lock)) === true &&
        done(opens(near, lock)) === false &&
        book.includes('<workbookProtection lockStructure="1"/>') &&
        format('B2').includes('<protection locked="0"/>') &&
        format('C3').includes('<protection hidden="1"/>'),
      '⭐ the saved file has both locks and the marks of its cells as Excel writes them',
      /<sheetProtection[^>]*>/.exec(sheet)?.[0].replace(/(hashValue|saltValue)="[^"]*"/g, '$1="…"'),
    );
  });
  await step(13, async () => {
    const first = await opened('#rb-lock-sheet');
    await fill(near);
    await press('#locker-keep');
    // A refusal empties the box and leaves the window open, so the right password can be filled in
    // without pressing the ribbon's button again.
    const refused = await reads(({ said }) => said.startsWith('That is not'));
    await fill(password);
    await press('#locker-keep');
    now = await reads(
      reading => newest('Sheet1: Sheet unlocked')(reading) && reading.sheetButton === 'Lock sheet…' && !reading.shown,
    );
    const { head, what, boxes, ofSheet, keep } = first;
    say(
      head === 'Unlock sheet' &&
        what.includes('is locked with a password') &&
        boxes.join() === 'true,false' &&
        !ofSheet &&
        keep === 'Unlock it' &&
        refused.said === 'That is not the password this sheet was locked with.' &&
        refused.shown &&
        refused.left === '' &&
        newest('Sheet1: Sheet unlocked')(now) &&
        now.sheetButton === 'Lock sheet…',
      '⭐ a wrong password is refused with the window open, and the right one unlocks the sheet',
      { head, what, boxes, ofSheet, keep, said: refused.said, changes: now.changes, button: now.sheetButton },
    );
  });
  await step(14, async () => {
    // The window is only opened and closed, so the sheet stays unlocked. Its ticks come from the
    // lock of step 5, which was taken off in step 13.
    const { head, ticked } = await opened('#rb-lock-sheet');
    await press('#locker-close');
    await reads(({ shown }) => !shown);
    say(head === 'Lock sheet' && ticked.join() === 'formatCells', 'what the last lock let through is ticked again', {
      head,
      ticked,
    });
  });
  await step(15, async () => {
    const { head, boxes, keep } = await opened('#rb-lock-book');
    // Pressed with nothing filled in, as neither password box is offered for a lock that has none.
    await press('#locker-keep');
    now = await reads(
      reading => newest('The workbook: Tabs unlocked')(reading) && reading.tabsButton === 'Lock the tabs…',
    );
    say(
      head === 'Unlock the tabs' &&
        boxes.join() === 'false,false' &&
        keep === 'Unlock it' &&
        newest('The workbook: Tabs unlocked')(now) &&
        now.tabsButton === 'Lock the tabs…',
      'tabs locked without a password are unlocked without one',
      { head, boxes, keep, changes: now.changes, button: now.tabsButton },
    );
    await press('#tab-cells');
  });
}
