/** The sheets themselves: renamed, added, moved, deleted and refused from their tabs, then saved and taken back. */
import { readFileSync } from 'node:fs';
import { openWorkbook } from '../../../xlsx/read/workbook.ts';
import { corpusPath, openCopy } from '../corpus.ts';
import { handsOn } from '../hands.ts';
import type { Spot } from '../probes/index.ts';
import { READ_TABS, type TabsReading, tabAt } from '../probes/tabs.ts';
import type { FamilyKit } from '../types.ts';

/**
 * One story told in steps that cannot be reordered: a rename, a new sheet, a move and a delete
 * make the four changes that step 14 lists, step 16 saves, and the last two steps take back. Tab
 * positions and change counts in a step depend on those before it.
 */
export async function sheetsLive(kit: FamilyKit): Promise<void> {
  const { js, say, shot, step } = kit;
  const { seen, key, insert, menu, press, pressAt, mouse, choose, showChanges, undoOne } = handsOn(kit);
  const reads = seen<TabsReading>(READ_TABS);
  const line = (tabs: readonly string[]): string => tabs.join(', ');
  // Goes by position, counted from 0, so the number is good just for the order of the moment: 5 is
  // Empty in step 13 because a sheet was added earlier.
  const tab = (at: number): Promise<void> => press(`#sheet-tabs [data-index="${at}"]`);
  // Goes by name instead, and so still finds a tab after it has moved. It gives null when there is
  // no such tab.
  const place = (name: string): Promise<(Spot & { top: number }) | null> => js(tabAt(name));

  // The first click is an ordinary press; the second is sent as a down and an up that carry a
  // click count of 2, which is what makes the pair a double-click. The place is measured once, so
  // both clicks land on the same spot.
  async function doubleClick(name: string): Promise<void> {
    const spot = await place(name);
    await pressAt(spot);
    if (spot === null) return;
    await mouse('down', spot, { clicks: 2 });
    await mouse('up', spot, { clicks: 2 });
  }
  // Hands back the tab's top edge as it was when pressed, so the menu's place can be measured
  // against it. A missing tab gives 0.
  async function rightClick(name: string): Promise<number> {
    const spot = await place(name);
    await pressAt(spot, { button: 'right' });
    return spot?.top ?? 0;
  }

  const original = corpusPath('editing.xlsx');
  // The edits and saves go to this copy. The original is left alone, because the last step
  // compares the two files.
  const copy = await openCopy(kit, original, 'Sheets test.xlsx');
  let now = await js<TabsReading>(READ_TABS);

  await step(1, async () => {
    say(
      line(now.tabs) === 'Inputs, Calc, Sales data, Locked, Empty' && now.addShown,
      'the tabs, and a + after them to add a sheet (measured)',
      now.tabs,
    );
  });
  await step(2, async () => {
    await doubleClick('Inputs');
    // Focus is waited for as well as the box, since the next step types into whatever has the
    // focus.
    now = await reads(({ renameShown, renameFocused }) => renameShown && renameFocused);
    say(
      now.renameShown && now.renameFocused && now.renameText === 'Inputs',
      '⭐ a double-click on a tab puts its name in a box, ready to type over — as Excel does',
      now.renameText,
    );
  });
  // The tab must read exactly Entries, so the typing has to replace the old name and not add to
  // it. The newest change stands first in the list, hence changes[0].
  await step(3, async () => {
    await shot('sheets-rename-box');
    await insert('Entries');
    await key('Enter');
    now = await reads(({ renameShown, tabs }) => !renameShown && tabs[0] === 'Entries');
    say(
      now.tabs[0] === 'Entries' && now.changes[0] === 'Entries: Renamed — it was "Inputs"' && now.dirty === true,
      '⭐ Enter renames it — the tab says Entries, and the change list says what it was',
      `${now.tabs[0]}; ${now.changes[0]}`,
    );
  });
  await step(4, async () => {
    await tab(1);
    // Waits until Calc is in front with its texts drawn, so that B1 is chosen on this sheet and
    // not on the one shown before.
    await reads(({ on, texts }) => on === 'Calc' && texts > 0);
    await choose('B1');
    const { cellbar } = await reads(reading => reading.cellbar.startsWith('=SUM('));
    say(
      cellbar === '=SUM(Entries!B2:B6)',
      '⭐⭐ and every formula that read it reads Entries now — Calc!B1 is =SUM(Entries!B2:B6)',
      cellbar,
    );
  });
  // Tries "entries" against the existing "Entries". The box is still open afterwards with the
  // refused name in it, and the next step starts from there.
  await step(5, async () => {
    await doubleClick('Calc');
    await reads(({ renameShown, renameFocused }) => renameShown && renameFocused);
    await insert('entries');
    await key('Enter');
    const { renameShown, renameText, note } = await reads(reading => reading.note !== '');
    say(
      renameShown && renameText === 'entries' && note === 'There is already a sheet called "Entries".',
      '⛔ a name another sheet has (whatever its case) is refused in a sentence — and the box keeps what was typed',
      note,
    );
  });
  await step(6, async () => {
    await shot('sheets-rename-refused');
    await key('Escape');
    // The one change left is the rename of step 3: neither the refused name nor the Escape may add
    // another.
    now = await reads(({ renameShown }) => !renameShown);
    say(
      !now.renameShown && now.tabs[1] === 'Calc' && now.changes.length === 1,
      'Escape leaves the name as it was',
      `${now.tabs[1]}; ${now.changes.length}`,
    );
  });
  await step(7, async () => {
    await press('#sheet-add');
    // No texts would also be true of a grid not drawn yet, so cell boxes are asked for too. Calc
    // was the sheet shown, which puts Sheet1 third.
    now = await reads(({ tabs, on, texts, cells }) => tabs.length === 6 && on === 'Sheet1' && texts === 0 && cells > 0);
    say(
      line(now.tabs) === 'Entries, Calc, Sheet1, Sales data, Locked, Empty' &&
        now.on === 'Sheet1' &&
        now.gridShown &&
        now.cells > 0 &&
        now.texts === 0,
      '⭐ + adds Sheet1 after the sheet shown, and shows it — an empty grid',
      `${line(now.tabs)}; ${now.cells} cells, ${now.texts} texts`,
    );
  });
  // Set by the right-click in step 8 and used in step 9, which measures the menu that click
  // opened.
  let top = 0;
  await step(8, async () => {
    await shot('sheets-added');
    top = await rightClick('Empty');
    now = await reads(({ menuShown }) => menuShown);
    // A leading "-" stands for an item that is off. The whole list is compared as one line, so the
    // order, the words and what is off must all agree.
    const items = [
      'Rename',
      'Insert a sheet after this one',
      'Make a copy',
      'Move left',
      '-Move right',
      'Paint the tab…',
      'Hide',
      '-Bring back a sheet…',
      'Delete',
    ];
    say(
      now.menuItems.join('|') === items.join('|'),
      '⭐ a right-click on a tab opens its own menu — Move right is off on the last sheet',
      now.menuItems,
    );
  });
  await step(9, async () => {
    // The menu's foot may reach one pixel past the tab's top: with a top of 700, 701 still passes.
    say(
      now.menuBottom <= top + 1 && now.menuRight > 0,
      'the menu opens above the tab, in the window (the tabs are at its foot) — measured',
      `${now.menuBottom} over ${top}`,
    );
  });
  await step(10, async () => {
    await shot('sheets-tab-menu');
    await key('Escape');
    const { menuShown } = await reads(reading => !reading.menuShown);
    say(!menuShown, 'Escape closes it');
  });
  await step(11, async () => {
    await rightClick('Locked');
    await reads(({ menuShown }) => menuShown);
    await press('#tab-menu [data-action="sheet-left"]');
    // Locked goes from position 4 to 3 and Sales data takes its old place. The menu must have shut
    // as well before the step goes on.
    now = await reads(({ tabs, menuShown }) => tabs[3] === 'Locked' && !menuShown);
    say(
      line(now.tabs) === 'Entries, Calc, Sheet1, Locked, Sales data, Empty' && !now.menuShown,
      '⭐ Move left moves it one tab left',
      now.tabs,
    );
  });
  // Calc!B1 has read Entries since the rename, as step 4 showed, so there is a formula that stands
  // in the way of this delete.
  await step(12, async () => {
    await rightClick('Entries');
    await reads(({ menuShown }) => menuShown);
    await press('#tab-menu [data-action="sheet-delete"]');
    now = await reads(({ note }) => note.includes('refers to'));
    say(
      now.tabs[0] === 'Entries' && now.note.includes('refers to "Entries", so the sheet is left as it is.'),
      '⛔ deleting a sheet a formula reads is refused — in a sentence naming the formula',
      now.note,
    );
  });
  // The menu command names no sheet, so Empty has to be in front before it is given; otherwise the
  // sheet shown before could be the one deleted. Empty was last, so the sheet to its left is shown
  // afterwards.
  await step(13, async () => {
    await tab(5);
    await reads(({ on }) => on === 'Empty');
    await menu('sheet-delete');
    now = await reads(({ tabs, on, note }) => tabs.length === 5 && on === 'Sales data' && note.startsWith('Deleted'));
    say(
      line(now.tabs) === 'Entries, Calc, Sheet1, Locked, Sales data' &&
        now.on === 'Sales data' &&
        now.note.startsWith('Deleted "Empty". Undo brings it back'),
      '⭐ Sheet → Delete this sheet deletes it, says Undo brings it back, and shows the sheet that took its place',
      `${line(now.tabs)}; ${now.on}; ${now.note}`,
    );
  });
  await step(14, async () => {
    await showChanges();
    now = await reads(({ panelItems }) => panelItems.length === 4);
    // Entry 1, counted from 0, is the new order, as the newest change comes first and the delete
    // was made after it. A missing entry or title gives an empty string, which fails the check.
    const title = await js<string>(`(() => {
      const place = document.querySelectorAll('#changes-list .cv-change')[1]?.querySelector('.cv-change-where');
      return place?.closest('[title]')?.title ?? '';
    })()`);
    const wanted = [
      'Empty: Deleted',
      'The sheets: Put in a new order',
      'Sheet1: New, empty sheet',
      'Entries: Renamed — it was "Inputs"',
    ];
    say(
      now.changes.join(' | ') === wanted.join(' | ') &&
        title === 'Now: Entries, Calc, Sheet1, Locked, Sales data' &&
        now.state === '4 changes not saved',
      '⭐ the change list says each in words, newest first — each with its own Undo (the new order in full on hover)',
      `${now.changes.join(' | ')}; ${title}; ${now.state}`,
    );
  });
  await step(15, async () => {
    const height = await js<number>('document.getElementById("changes").getBoundingClientRect().height');
    say(height > 0, 'and the panel is on screen for the picture (measured)', height);
  });
  await step(16, async () => {
    await shot('sheets-changes');
    await menu('save');
    const { note } = await reads(reading => reading.note.startsWith('Saved') && reading.dirty === false);
    // Reads the saved file back from disk with the workbook reader, so the names do not come from
    // the page. If it cannot be opened, the reason takes the place of the names and shows up in
    // the report.
    const book = openWorkbook(readFileSync(copy));
    const names = book.ok ? line(book.sheets.map(({ name }) => name)) : book.why;
    say(
      note.startsWith('Saved Sheets test.xlsx in ') && names === 'Entries, Calc, Sheet1, Locked, Sales data',
      '⭐ Save writes them — the file on disk opens with the sheets as they stand',
      `${note}; ${names}`,
    );
  });
  // Takes back one change out of the four, found by its kind, while the rename, the new sheet and
  // the new order stay. As the file was saved without Empty, the workbook now counts as changed
  // again.
  await step(17, async () => {
    await undoOne(await js(`__calvora.changes.find(({ kind }) => kind === 'sheet-delete')?.id`));
    now = await reads(({ tabs }) => tabs.length === 6);
    say(
      line(now.tabs) === 'Entries, Calc, Sheet1, Locked, Sales data, Empty' && now.dirty === true,
      '⭐ Undo on the delete brings Empty back, where it stood',
      now.tabs,
    );
  });
  await step(18, async () => {
    await press('#undo-all');
    // The save waits for all three signs that everything is undone, so that no half-restored state
    // is written. The workbook must still count as changed here, because the file on disk holds
    // the sheets saved in step 16.
    await reads(({ changes, tabs, dirty }) => changes.length === 0 && tabs[0] === 'Inputs' && dirty === true);
    await menu('save');
    now = await reads(({ note, dirty }) => note.startsWith('Saved') && dirty === false);
    // The two files are compared as bytes, not as workbooks: one that opened with the same sheets
    // but was written differently would fail.
    say(
      line(now.tabs) === 'Inputs, Calc, Sales data, Locked, Empty' && readFileSync(copy).equals(readFileSync(original)),
      '⭐⭐ undo everything and save: the tabs as they were, and the file BYTE FOR BYTE the one opened',
      `${line(now.tabs)}; ${now.note}`,
    );
  });
}
