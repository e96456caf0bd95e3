/** Sheets, rows, columns, Find, the view and Save in the whole program, with real keys and a real mouse. */
import assert from 'node:assert/strict';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { handsOn } from '../../../test/hands.ts';
import { openPage, pageBook } from '../../../test/pagewindow.ts';
import { startAtWork } from '../../../test/program.ts';
import { newWorkbook } from '../../xlsx/files/blank.ts';

/**
 * One program is started for the whole file, and top-level tests run one after another in it. What
 * one test leaves behind is where the next begins, so those that count from nothing rely on the
 * earlier ones having undone their changes. Two tests further down open a page of their own
 * instead.
 */
const { program, hands, documents, open, leave } = await startAtWork();
before(() => open('Book.xlsx', newWorkbook()));
after(leave);

/**
 * Waits for a note that begins with these words, so callers may give just the start of a long one.
 * A note still showing from before would satisfy it at once, so two steps that expect the same
 * words need another note in between.
 */
const says = (words: string) =>
  hands.until(`document.getElementById('edit-note-text').textContent.startsWith(${JSON.stringify(words)})`);
/**
 * The length of the list must be exactly this. Undo makes the list shorter, so the same wait
 * serves for a change made and for one taken back.
 */
const changes = (count: number) => hands.until(`__calvora.changes.length === ${count}`);
/**
 * Reads the names as they are now, without waiting. Where the tabs are still about to change,
 * tabsAre is the one to use.
 */
const tabs = () =>
  hands.run<string[]>(`[...document.querySelectorAll('#sheet-line .cv-tab')].map(tab => tab.textContent)`);
/**
 * The names are put into JSON twice: once to get the text that the page's own list is compared
 * with, and once more to make that text a string literal inside the expression run in the page.
 */
const tabsAre = (...names: readonly string[]) =>
  hands.until(
    `JSON.stringify([...document.querySelectorAll('#sheet-line .cv-tab')].map(tab => tab.textContent)) === ${JSON.stringify(JSON.stringify(names))}`,
  );
/** An item of the menu that is open. */
const pick = (menu: string, words: string) =>
  hands.run(
    `[...document.querySelectorAll('#${menu} button')].find(item => item.textContent === ${JSON.stringify(words)}).click()`,
  );

test('sheets are added, named, moved, painted and deleted, each with its Undo', async () => {
  const { press, write, keys, key, run } = hands;
  // The first sheet's name is read rather than assumed, and all later checks of the order of the
  // tabs are made against it.
  const [first] = await tabs();
  await press('#sheet-add');
  await hands.until(`__calvora.sheets.length === 2 && __calvora.sheet === 1 && __calvora.sheetView`);

  // A double click on the shown tab opens the box for its name. The focus is waited for because
  // the typing that follows goes wherever the keyboard is.
  await press('.cv-tab-on', { clicks: 2 });
  await hands.until(`document.activeElement.id === 'tab-rename'`);
  await write('a/b');
  await keys('Enter');
  await says("A sheet's name cannot have any of these in it");
  // What is typed on at once was meant for the cells.
  await write('5');
  await keys('Enter');
  // The two presses are the "5" and the Enter sent straight after the refusal. They must reach
  // neither the name nor the cells.
  await hands.until(
    `document.getElementById('edit-note-text').textContent.endsWith('2 presses after it were left out.')`,
  );
  // Still "a/b" and not "a/b5": the refused name stays to be corrected, untouched by the presses
  // that were left out.
  assert.equal(await hands.run(`document.getElementById('tab-rename').value`), 'a/b');
  // From here typing counts again. "Costs" then takes the place of the whole refused name, as the
  // tabs show: nothing of "a/b" is left in it.
  await hands.readRefusal();
  await write('Costs');
  await keys('Enter');
  await tabsAre(first!, 'Costs');

  // The new sheet is the last of two, so it cannot go right, and no sheet is hidden yet, so there
  // is none to bring back.
  await press('.cv-tab-on', { button: 'right' });
  assert.equal(
    await hands.run(`[...document.querySelectorAll('#tab-menu button:disabled')].map(item => item.textContent).join()`),
    'Move right,Bring back a sheet…',
  );
  await pick('tab-menu', 'Move left');
  await tabsAre('Costs', first!);
  // The shown sheet keeps being shown when its place changes from 1 to 0. The next command depends
  // on that, as it is about the shown sheet.
  await hands.until('__calvora.sheet === 0 && __calvora.sheetView');
  program.window.send('qor:menu-action', { action: 'sheet-left' });
  await says('This sheet is the first already.');

  await press('.cv-tab-on', { button: 'right' });
  await pick('tab-menu', 'Paint the tab…');
  // The palette is waited for until all 60 theme colours are there, so that the fifth button
  // exists when it is pressed.
  await hands.until(`document.querySelectorAll('.cv-palette-theme button').length === 60`);
  await press('.cv-palette-theme button:nth-child(5)');
  await hands.until(`document.querySelector('.cv-tab-on').matches('.cv-tab-painted')`);

  await press('.cv-tab-on', { button: 'right' });
  await pick('tab-menu', 'Hide');
  await tabsAre(first!);
  await press('.cv-tab-on', { button: 'right' });
  // The hidden sheets are listed in a menu with the same id, so the next pick looks in tab-menu
  // again. That list has to open in the lower half of the window, where the tabs are, and not
  // somewhere the pointer must travel to.
  await pick('tab-menu', 'Bring back a sheet…');
  assert.ok(await run(`document.getElementById('tab-menu').getBoundingClientRect().top > innerHeight / 2`), 'at hand');
  await pick('tab-menu', 'Costs');
  await tabsAre('Costs', first!);

  // With the order now Costs and then the first sheet, index 1 is the sheet the program began
  // with. That is why the note below has its name.
  await press('.cv-tab[data-index="1"]', { button: 'right' });
  await pick('tab-menu', 'Delete');
  await says(`Deleted "${first}". Undo brings it back, with everything on it.`);
  await tabsAre('Costs');
  await key('z', { ctrl: true });
  await hands.until('__calvora.sheets.length === 2');

  // So does a sheet added here, with what was typed on it.
  await press('#sheet-add');
  await hands.until(`__calvora.sheets.length === 3 && __calvora.sheetView`);
  await hands.pressCell(2, 2);
  await write('kept');
  await keys('Enter');
  // The text must be drawn before the sheet is deleted. Otherwise the check after Undo could not
  // tell text that was lost from text that never arrived.
  await hands.until(`__calvora.grid.drawnText().B2 === 'kept'`);
  program.window.send('qor:menu-action', { action: 'sheet-delete' });
  // Just the start of the name is given, because the number that the program puts after "Sheet"
  // does not matter here.
  await says('Deleted "Sheet');
  await hands.until('__calvora.sheets.length === 2 && __calvora.sheetView');
  await key('z', { ctrl: true });
  await hands.until(`__calvora.sheets.length === 3 && __calvora.grid.drawnText().B2 === 'kept'`);
  // Leaves one sheet under its first name. The next test counts its sheets from there.
  program.window.send('qor:menu-action', { action: 'undo-all' });
  await tabsAre(first!);
});

test('what is typed right after the keys for a new sheet is typed there', async () => {
  const { write, keys } = hands;
  // Picks the changes on the sheet now shown that wrote "first". Text that went to the sheet shown
  // before would leave this list empty, and text entered twice would give two entries.
  const added = `__calvora.changes.filter(({ sheet, now }) => sheet === __calvora.sheet && now === 'first')`;
  // With one sheet at the start, the three rounds end with 2, 3 and 4 sheets.
  for (const count of [2, 3, 4]) {
    // Nothing is waited for between this key and the typing. A wait here would take away the very
    // case that is tested.
    await hands.key('F11', { shift: true });
    await write('first');
    await keys('Enter');
    await hands.until(`__calvora.sheets.length === ${count} && __calvora.sheetView && !__calvora.editing`);
    // The newest change is first in the list, so index 0 is the text just entered and not that of
    // an earlier round.
    await hands.until(`__calvora.changes[0]?.now === 'first'`);
    assert.deepEqual(await hands.run(`${added}.map(({ ref }) => ref)`), ['A1']);
  }
  program.window.send('qor:menu-action', { action: 'undo-all' });
  await says('Every change has been taken back.');
});

test('a command pressed while another sheet is on its way is about that one', async () => {
  const { press, run, until } = hands;
  await press('#sheet-add');
  await until('__calvora.sheets.length === 2 && __calvora.sheet === 1 && __calvora.sheetView');
  // Both clicks are made inside the page with a single timer turn between them, so Bold is pressed
  // right after the tab, without the delay of a round trip for each press.
  await run(`(async () => {
    document.querySelector('.cv-tab[data-index="0"]').click();
    await new Promise(resolve => setTimeout(resolve));
    document.getElementById('fmt-bold').click();
  })()`);
  await until(`__calvora.changes.some(({ what }) => what === 'Bold')`);
  // Sheet 1 was on show when the first tab was clicked. The Bold must belong to sheet 0, which the
  // person had already asked for.
  assert.equal(await run(`__calvora.changes.find(({ what }) => what === 'Bold').sheet`), 0);
  program.window.send('qor:menu-action', { action: 'undo-all' });
  await says('Every change has been taken back.');
});

test('rows and columns go in and out by keys and by the menu', async () => {
  const { pressCell, write, keys, key, run } = hands;
  await pressCell(2, 2);
  await write('here');
  await keys('Enter');
  await changes(1);
  // Choosing two whole rows tells the keys what is meant, so no menu opens. Two rows go in above,
  // and the text moves from B2 to B4.
  await run(`__calvora.grid.chooseWhole('rows', 1, 2)`);
  await key('+', { ctrl: true, shift: true });
  await hands.until(`__calvora.grid.drawnText().B4 === 'here'`);
  // The same two rows are still chosen, now the empty ones, so deleting them brings the text back
  // from B4 to B2.
  await key('-', { ctrl: true });
  await says('Deleted rows 1 to 2. Undo brings them back.');
  await hands.until(`__calvora.grid.drawnText().B2 === 'here'`);
  await key('b', { ctrl: true });
  await hands.until(`__calvora.changes[0].what === 'Bold'`);
  // The note offered Undo for the deleted rows. After Bold, Undo would take back the Bold instead,
  // so the offer must be gone.
  assert.equal(await hands.shown('edit-note-text'), null, 'Undo brings the looks back now');
  await key('z', { ctrl: true });
  // With cells chosen the person picks rows or columns.
  await pressCell(2, 2);
  await key('-', { ctrl: true });
  // A single cell does not say whether its row or its column is meant, so the key opens the menu
  // instead of deleting.
  assert.equal(await run('__calvora.linesMenu'), 'cell');
  assert.equal(await run('document.activeElement.textContent'), 'Delete row 2', 'what was asked for is at hand');
  // Home goes to one end of the menu, and Shift+Tab from there must come out at the other end
  // instead of leaving the menu.
  await keys('Home');
  await key('Tab', { shift: true });
  assert.equal(await run('document.activeElement.textContent'), 'Column width…', 'the keyboard goes round in the menu');
  // A column put in to the left of column B moves the text from B2 to C2, which is why C2 is
  // looked at from here on.
  await pick('lines-menu', 'Insert a column to the left');
  await hands.until(`__calvora.grid.drawnText().C2 === 'here'`);
  assert.equal(await run('__calvora.linesMenu'), null);
  await pressCell(2, 3);
  await keys('Delete');
  await hands.until(`__calvora.grid.drawnText().C2 === undefined`);
  // Undo and Redo here are about the emptied cell alone. The column put in before stays, so the
  // text comes and goes in C2 and not in B2.
  await key('z', { ctrl: true });
  await hands.until(`__calvora.grid.drawnText().C2 === 'here'`);
  await key('y', { ctrl: true });
  await hands.until(`__calvora.grid.drawnText().C2 === undefined`);
  program.window.send('qor:menu-action', { action: 'undo-all' });
  await says('Every change has been taken back.');
});

test('the keys known from Excel type today and the time, and bring the chosen cell back into sight', async () => {
  const { keys, key, write, pressCell, until } = hands;
  await pressCell(2, 5);
  await write('Paid ');
  // The key is pressed in the middle of typing. The date must be added after "Paid " and not
  // replace it, which the pattern checks from start to end.
  await key(';', { ctrl: true });
  await until(`/^Paid \\d{4}-\\d\\d-\\d\\d$/.test(document.activeElement.value)`);
  await keys('Escape');
  // Nothing is being typed now, so the key has to open the cell by itself. The pattern allows
  // nothing before or after the time.
  await key(':', { ctrl: true, shift: true });
  await until(`/^\\d{1,2}:\\d\\d$/.test(document.activeElement.value)`);
  await keys('Escape');
  await hands.run(`__calvora.grid.scrollTo({ row: 65, col: 1 })`);
  // The chosen cell is E2. The view must first be well past it, or the check after Ctrl+Backspace
  // would hold without anything having happened.
  await until('__calvora.grid.visible?.r0 > 20');
  await key('Backspace', { ctrl: true });
  await until('__calvora.grid.visible.r0 <= 2');
  // Backspace with Ctrl must move the view and no more. It may not begin to type in the cell or
  // empty it.
  assert.equal(await hands.run('__calvora.editing'), null);
});

test('a form hides none of the cells it is about, and F5 goes to a cell from there and from Find', async () => {
  const { keys, key, write, dragCells, run, until } = hands;
  // An earlier test may have left the view elsewhere. The blocks below have to be in sight, as
  // their places on the screen are compared with the form's.
  await run(`__calvora.grid.scrollTo({ row: 1, col: 1 })`);
  await until('__calvora.grid.visible.r0 === 1');
  // Three shapes that leave room in different places: a small block in the corner, a tall one
  // further right, and a wide, low one.
  for (const [from, to] of [
    [
      [1, 1],
      [6, 3],
    ],
    [
      [1, 3],
      [9, 8],
    ],
    [
      [2, 1],
      [4, 10],
    ],
  ] as const) {
    await dragCells(from, to);
    program.window.send('qor:menu-action', { action: 'money-whatif' });
    await until(`document.activeElement.id === 'money-whatif-top'`);
    // Two rectangles overlap when each begins before the other ends, both across and down. cellBox
    // counts from the grid's corner, so the grid's own place is added. An array put into the text
    // becomes "1,1", which serves as the two arguments of cellBox.
    const covered = await run(`(() => {
      const host = document.getElementById('grid').getBoundingClientRect();
      const form = document.getElementById('fmt-menu').getBoundingClientRect();
      const [first, last] = [__calvora.grid.cellBox(${from}), __calvora.grid.cellBox(${to})];
      return form.left < host.left + last.left + last.width && form.right > host.left + first.left
        && form.top < host.top + last.top + last.height && form.bottom > host.top + first.top;
    })()`);
    assert.equal(covered, false, `${from} to ${to}`);
    await keys('F5');
    await until(`document.activeElement.id === 'cellbar-ref'`);
    await keys('Escape', 'Escape');
  }
  await key('f', { ctrl: true });
  await until(`document.activeElement.id === 'find-input'`);
  await keys('F5');
  await write('C3');
  await keys('Enter');
  // F5 was pressed in the Find box, yet Enter must leave the keyboard in the grid, ready to type
  // in C3, and not back in Find.
  await until(`__calvora.range.name === 'C3' && document.activeElement.id === 'grid'`);
  await run(`document.getElementById('find-close').click()`);
});

test('the keys known from Excel go to a cell, put lines round the chosen ones and make a chart', async () => {
  const { keys, key, write, pressCell, run } = hands;
  await pressCell(1, 1);
  for (const wanted of ['C3', 'B2']) {
    // F5 and Ctrl+G are two ways to the same box, so each is tried once. The second leaves B2
    // chosen, which is where the 5 is typed.
    await (wanted === 'C3' ? keys('F5') : key('g', { ctrl: true }));
    await write(wanted);
    await keys('Enter');
    await hands.until(`__calvora.range.name === '${wanted}' && document.activeElement.id === 'grid'`);
  }
  await write('5');
  await keys('Enter');
  await hands.dragCells([2, 2], [3, 2]);
  await key('&', { ctrl: true, shift: true });
  // The 5 is the first change and the lines are the second.
  await changes(2);
  assert.match(await run('__calvora.changes[0].what'), /round the outside/);
  for (const [pressed, shift, what] of [
    ['2', false, 'Bold'],
    ['6', true, 'Shown as scientific'],
    ['~', true, 'Shown as general'],
    ['0', false, 'Hidden'],
    ['0', true, 'Shown again'],
  ] as const) {
    await key(pressed, { ctrl: true, shift });
    // Looks through the whole list, as each round adds a change. The order of the rows matters at
    // the end: something must be hidden before it can be shown again.
    await hands.until(`__calvora.changes.some(change => change.what === '${what}')`);
  }
  // As a French keyboard has them: Ctrl+3, and Ctrl+1, which draws no lines.
  const french = (sign: string, place: string): string =>
    `void document.getElementById('grid').dispatchEvent(new KeyboardEvent('keydown', {
      key: '${sign}', code: '${place}', ctrlKey: true, bubbles: true, cancelable: true }))`;
  const before = await run('__calvora.changes.length');
  // The sign alone would not say Ctrl+3 on this keyboard. The key's place, Digit3, has to decide,
  // and gives Italic.
  await run(french('"', 'Digit3'));
  await hands.until(`__calvora.changes.some(change => change.what === 'Italic')`);
  // The same sign drew lines further up, with Shift held. Here it comes without Shift from the
  // place of the 1, so it must open the looks instead.
  await run(french('&', 'Digit1'));
  await hands.until(`document.querySelector('#looks')?.contains(document.activeElement)`);
  // The one change added is Italic. If the sign "&" had drawn lines, there would be two.
  assert.equal(await run('__calvora.changes.length'), Number(before) + 1);
  await keys('Escape');
  await hands.until(`document.activeElement.id === 'grid'`);
  await key('F1', { alt: true });
  await hands.until(`__calvora.grid.chosenThing()?.kind === 'chart'`);
  program.window.send('qor:menu-action', { action: 'undo-all' });
  await says('Every change has been taken back.');

  await pressCell(1, 1);
  await key('v', { ctrl: true, alt: true });
  // The menu has to have the keyboard already, on its "Values only" item, so that it can be used
  // without the mouse.
  await hands.until(`document.activeElement.textContent === 'Values only'`);
  await keys('Escape');
  // What is not there says what comes nearest.
  for (const [pressed, held, words] of [
    ['t', { ctrl: true }, 'Tables cannot be made here: sift buttons'],
    ["'", { ctrl: true }, 'Ctrl+D copies the cell above'],
    ['F8', {}, 'Hold Shift with the arrow keys'],
    ['"', { ctrl: true, shift: true }, 'Ctrl+D copies the cell above'],
    ['e', { ctrl: true }, 'There is no Flash Fill here: Split text'],
    ['h', { ctrl: true }, 'Nothing is replaced at once here: Find (Ctrl+F)'],
    ['F4', {}, 'F4 repeats nothing here: Copy look'],
    ['F7', {}, 'Spelling is not checked here'],
    ['F3', { shift: true }, 'Functions are found as you type'],
  ] as const) {
    // The two quote keys expect the same words. With F8 between them, the second cannot pass on
    // the note that the first one left.
    await key(pressed, held);
    await says(words);
  }
});

test('a command that finds everything as it wants it says so', async () => {
  // I9 is an empty cell with no look of its own, so each command in the list finds nothing to do.
  await hands.pressCell(9, 9);
  for (const [action, words] of [
    ['fmt-separate', 'No cells are joined here.'],
    ['rows-show', 'No rows are hidden here.'],
    ['cols-show', 'No columns are hidden here.'],
    ['rows-fit', 'The text fits here already.'],
    ['fmt-places-more', 'There are no decimal places to change here.'],
    ['fmt-indent-less', 'There is no indent to make less.'],
    ['fmt-turn-none', 'The text is not turned.'],
    ['fmt-bottom', 'The chosen cells are so already.'],
  ]) {
    program.window.send('qor:menu-action', { action });
    await says(words!);
  }
  // Nor is it said of a change.
  program.window.send('qor:menu-action', { action: 'fmt-top' });
  // Exactly one change, the one to the top, also shows that the eight commands before it added
  // none to the list.
  await changes(1);
  assert.equal(await hands.shown('edit-note-text'), null);
  program.window.send('qor:menu-action', { action: 'undo-all' });
  await says('Every change has been taken back.');
});

test("a column's edge sizes that column alone while rows are chosen", async () => {
  const { run } = hands;
  await run(`__calvora.grid.chooseWhole('rows', 2, 2)`);
  // Row 2 is chosen as a whole. Half a width to the right of the middle of C1 is the edge of
  // column C, and ten pixels below the grid's top is within the column heads.
  const [x] = await hands.cellAt(1, 3);
  const { width } = await run<{ width: number }>('__calvora.grid.cellBox(1, 3)');
  const head = await run<number>(`document.getElementById('grid').getBoundingClientRect().top + 10`);
  await hands.pressAt([x + width / 2, head], { clicks: 2 });
  // The note names column C alone. The chosen row reaches across all columns, and a double click
  // on one edge must not fit every one of them.
  await says('There is no text in column C to fit it to.');
});

test('a box that takes cells is filled by pressing them, and its menu stays', async () => {
  const { press, pressCell, dragCells, run, keys, write } = hands;
  await pressCell(12, 7);
  program.window.send('qor:menu-action', { action: 'money-seek' });
  await hands.until(`document.activeElement.id === 'money-seek-goal'`);
  await write('7');
  await keys('Tab');
  await pressCell(13, 8);
  const held = () => run(`[...document.querySelectorAll('#fmt-menu input')].map(box => box.value).join(' ')`);
  // The goal keeps its 7, and the pressed cell goes into the second box, where Tab had put the
  // keyboard.
  assert.equal(await held(), '7 H13');
  await dragCells([13, 7], [14, 8]);
  // A new choice takes the place of the last one: G13:H14 stands where H13 was, and is not added
  // to it.
  assert.equal(await held(), '7 G13:H14');
  // Cells pressed for a box do not become the chosen ones. The grid still has G12, from before the
  // form was opened.
  assert.equal(await run('__calvora.range.ref'), 'G12');
  await press('#money-seek-goal');
  await pressCell(13, 8);
  // The goal is a plain number and takes no cells. With the keyboard there, the same press chooses
  // H13 in the grid and closes the form.
  assert.deepEqual(await run(`[__calvora.range.ref, document.getElementById('fmt-menu').hidden]`), ['H13', true]);
});

test('Find goes round its places, and Escape gives the keyboard back', async () => {
  const { pressCell, write, keys, key, shown, run } = hands;
  for (const [row, word] of [
    [2, 'Total'],
    [30, 'subtotal'],
  ] as const) {
    await run(`__calvora.grid.select(${row}, 2)`);
    await write(word);
    await keys('Enter');
    await hands.until('!__calvora.editing');
  }
  // The search is begun from A30 on purpose. Its first find is still B2, so a new search starts at
  // the top of the sheet and not at the chosen cell.
  await pressCell(30, 1);
  await key('f', { ctrl: true });
  await write('TOTAL');
  await keys('Enter');
  const count = (words: string) => hands.until(`document.getElementById('find-count').textContent === '${words}'`);
  // Two places for "TOTAL": capitals make no difference, and "subtotal" counts because the word is
  // a part of it.
  await count('1 of 2');
  assert.equal(await run('__calvora.range.name'), 'B2');
  await keys('Enter');
  await count('2 of 2');
  assert.equal(await run('__calvora.range.name'), 'B30');
  await keys('Enter');
  await count('1 of 2');
  // Rows that were put in and cells that were filled since are gone through where they are now.
  program.window.send('qor:menu-action', { action: 'lines-rows-insert' });
  // B2 was the chosen cell, so the new row goes in above it: the first place is now B3 and the
  // second B31.
  await hands.until(`__calvora.grid.drawnText().B3 === 'Total'`);
  await pressCell(2, 2);
  await write('Total');
  await keys('Enter');
  await hands.press('#find-bar [data-action="find-next"]');
  // B2 was filled too, so the places are B2, B3 and B31. Enter in B2 left B3 chosen, and the next
  // one after that is B31, the third.
  await count('3 of 3');
  assert.equal(await run('__calvora.range.name'), 'B31');
  await hands.press('#find-bar [data-action="find-next"]');
  await count('1 of 3');
  assert.equal(await run('__calvora.range.name'), 'B2');
  await key('f', { ctrl: true });
  // Chooses what the Find box holds, so that the new word replaces "TOTAL" instead of being added
  // to it.
  await key('a', { ctrl: true });
  await write('nowhere');
  await keys('Enter');
  await count('Not found');
  await keys('Escape');
  assert.equal(await shown('find-bar'), null);
  assert.equal(await run(`document.getElementById('grid').contains(document.activeElement)`), true);
});

test('Undo and Redo scroll to the cell they change, and leave what is chosen', async () => {
  const { run, pressCell, write, key, keys, until } = hands;
  // The test before this one leaves its changes in the list, so the count is compared with what it
  // was and not with zero.
  const before = await run<number>('__calvora.changes.length');
  await pressCell(3, 2);
  await write('5');
  await keys('Enter');
  await until('!__calvora.editing');
  await run('__calvora.grid.select(900, 2)');
  const top = () => run<number>('__calvora.grid.cellBox(3, 2).top');
  // A top below zero means that B3 has scrolled out above. Without this the wait after Undo would
  // prove nothing.
  assert.ok((await top()) < 0);
  await key('z', { ctrl: true });
  await until('__calvora.grid.cellBox(3, 2).top >= 0');
  assert.equal(await run('__calvora.range.name'), 'B900');
  // Moves the view away again without choosing anything, so that Redo has to scroll back by itself
  // as well.
  await run('__calvora.grid.reveal(900, 2)');
  await key('y', { ctrl: true });
  await until('__calvora.grid.cellBox(3, 2).top >= 0');
  await key('z', { ctrl: true });
  await changes(before);
  await run('__calvora.grid.select(1, 1)');
});

test('the rows to repeat on every page can be typed at once', async () => {
  const { run, press, write, keys, until } = hands;
  const count = await run<number>('__calvora.changes.length');
  await press('#tab-paper');
  await press('[data-action="paper-repeat"]');
  // Pressing the button must put the keyboard in the box for the rows, so that "1:1", the first
  // row alone, can be typed without another click.
  await until(`document.activeElement.id === 'paper-rows'`);
  await write('1:1');
  await keys('Enter');
  await changes(count + 1);
});

test("a window's keys do not reach the workbook under it", async () => {
  const { run, key, keys, until } = hands;
  await run(`document.querySelector('[data-action="about"]').click()`);
  await until(`!document.getElementById('about').hidden`);
  const count = await run<number>('__calvora.changes.length');
  await key('b', { ctrl: true });
  await key('=', { ctrl: true, shift: true });
  await keys('Escape');
  await until(`document.getElementById('about').hidden`);
  // Whatever was asked for before this is answered before it.
  await key('b', { ctrl: true });
  // One change more, and it is this last Bold. Had either key reached the workbook while the
  // window was open, there would be more than one.
  await changes(count + 1);
  await run(`document.getElementById('rb-clear-looks').click()`);
  await changes(count + 2);
  assert.equal(await run('__calvora.changes[0].what'), 'Looks cleared');
  // Two changes were made, the Bold and the clearing of looks, so Undo is pressed twice to get
  // back to the count at the start.
  await key('z', { ctrl: true });
  await key('z', { ctrl: true });
  await changes(count);
});

test('a run of zoom steps is one change, pins hold, and Save keeps it all', async () => {
  const { press, pressCell, run } = hands;
  const before = await run<number>('__calvora.changes.length');
  for (let step = 0; step < 5; step++) await press('#zoom-box [data-action="zoom-in"]');
  await hands.until(`document.getElementById('zoom-value').textContent === '150%'`);
  // Five steps of ten take the view from 100% to 150%, and the list gets one entry for the whole
  // run.
  await changes(before + 1);
  await press('#zoom-value');
  // Back at 100% there is nothing left to undo, so the entry for the zoom goes from the list
  // altogether.
  await changes(before);
  await hands.until('__calvora.grid.zoom() === 100');
  await pressCell(3, 2);
  program.window.send('qor:menu-action', { action: 'pin-here' });
  await hands.until('__calvora.grid.partsDrawn().pinned.rows > 0');
  program.window.send('qor:menu-action', { action: 'split-here' });
  // Pinned rows and a split cannot both be had. The command is refused with a reason, and the pins
  // stay.
  await says('These rows and columns are pinned.');
  // What is being typed is part of what is saved.
  await hands.write('last');
  // No Enter was pressed after "last", so Save itself has to take in what is being typed before it
  // writes.
  await press('#save');
  await says('Saved ');
  assert.equal(await hands.shown('book-state'), 'All changes saved');
  // The cell is asked for through qor.cell and not read from the grid, so the text is shown to be
  // in the workbook and not merely drawn.
  assert.equal(await run('qor.cell(__calvora.book.bookId, 0, "B3").then(cell => cell.shown)'), 'last');
});

test('a workbook left for the start screen with changes unsaved can be gone back to, its file gone or not', async () => {
  const { press, pressCell, run } = hands;
  const [path, other] = ['Left.xlsx', 'Other.xlsx'].map(name => join(documents, name)) as [string, string];
  for (const file of [path, other]) writeFileSync(file, newWorkbook());
  const opens = async (file: string) => {
    await hands.key('o', { ctrl: true });
    await program.pick(file);
  };
  // Both the workbook's name and the text typed in it must be there: the name alone would also fit
  // a copy read anew from the file, without the work.
  const isBack = () =>
    hands.until(`__calvora.book?.label === 'Left.xlsx' && __calvora.grid.drawnText().B2 === 'an hour of work'`);
  await opens(path);
  await hands.until(`__calvora.book?.label === 'Left.xlsx' && __calvora.sheetView && __calvora.grid.visible`);
  await pressCell(2, 2);
  await hands.write('an hour of work');
  await hands.keys('Enter');
  await isBack();
  // The file is removed while the workbook is open with changes. Going back to it must not need
  // the file, and a later Save cannot find it.
  rmSync(path);

  await press('#go-home');
  await hands.until(`document.querySelector('#recent .cv-row-where')?.textContent.includes('open now')`);
  await press('#recent .cv-row-open');
  await isBack();
  // A number added to a text gives one text: 1 change and the chosen cell B3 make "1B3". Enter had
  // moved the choice from B2 to B3, and coming back has kept it.
  assert.equal(await run('__calvora.changes.length + __calvora.grid.selected().ref'), '1B3');

  // Save pressed on the way to another workbook fails: the person sees why, over the work itself.
  await press('#go-home');
  await hands.until(`!document.getElementById('start').hidden`);
  await opens(other);
  await program.answer('Save');
  await says('This workbook is not where it was opened from any more');
  // A Save that failed must stop the other workbook from opening, or the work would be lost after
  // the person had asked to keep it.
  await isBack();
  await opens(other);
  await program.answer("Don't save");
  await hands.until(`__calvora.book?.label === 'Other.xlsx' && __calvora.sheetView`);
});

test('a look is copied from its own cells wherever their tab goes, and from no others once rows have moved', async () => {
  const { press, pressCell, until } = hands;
  await open('Looks.xlsx', newWorkbook());
  await press('#sheet-add');
  await until('__calvora.sheets.length === 2 && __calvora.sheet === 1 && __calvora.sheetView');
  await pressCell(2, 2);
  await hands.key('b', { ctrl: true });
  // The added sheet is the first change and the Bold is the second.
  await changes(2);
  await press('#tab-cells');
  await press('#copy-look');
  // The sheet that the look comes from moves from index 1 to 0 while the look is held. A source
  // remembered by its index alone would now point to the other sheet.
  program.window.send('qor:menu-action', { action: 'sheet-left' });
  await until('__calvora.sheet === 0 && __calvora.sheetView');
  await pressCell(5, 1);
  // The one press on A5 both chooses the cell and puts the look on it, so its own format has to be
  // bold now.
  await until(`__calvora.detail?.ref === 'A5' && __calvora.detail.format.bold`);
  await pressCell(2, 2);
  await press('#copy-look');
  program.window.send('qor:menu-action', { action: 'lines-rows-insert' });
  // The press that follows must come after the rows have moved, so the test waits until a change
  // in the list is marked as moved.
  await until(`__calvora.changes.some(({ moved }) => moved)`);
  await pressCell(7, 1);
  // With a row put in at B2, the source is no longer where it was copied from. The press on A7
  // gets a refusal instead of the look of whatever is there now.
  await says('The cells that the look comes from have moved');
});

test('before the sheets go that a text file has no room for, a person is asked', async () => {
  await open('May.csv', new TextEncoder().encode('Tea,2\r\n'));
  await hands.press('#sheet-add');
  await hands.until('__calvora.sheets.length === 2 && __calvora.sheetView');
  await hands.key('s', { ctrl: true });
  await program.answer('Save only Sheet1');
  await says('Saved May.csv');
  // The file was saved, but the added sheet had no room in it, so that one change still counts as
  // unsaved.
  assert.equal(await hands.shown('book-state'), '1 change not saved');
  await hands.key('w', { ctrl: true });
  // Cancel has to leave the workbook open with its question unsettled, so the second Ctrl+W asks
  // once more.
  await program.answer('Cancel');
  await hands.key('w', { ctrl: true });
  // The file holds all that it can.
  assert.equal((await program.answer("Don't save")).message, 'Save your work on May.csv as a workbook?');
  await hands.until(`!document.getElementById('start').hidden`);
});

test('a text file that got a second sheet is offered as a workbook, for as long as a person asks for one', async () => {
  const [text, book] = ['Orders.csv', 'Orders.xlsx'].map(name => join(documents, name)) as [string, string];
  await open('Orders.csv', new TextEncoder().encode('Tea,2\r\n'));
  await hands.press('#sheet-add');
  await hands.until('__calvora.sheets.length === 2 && __calvora.sheetView');
  await hands.key('s', { ctrl: true });
  await program.answer('Save as a workbook…');
  const offered = await program.pick(text);
  assert.ok(offered.kind === 'save');
  // What is offered is the same folder and name with the ending of a workbook, although the file
  // that is open is a text file.
  assert.deepEqual([offered.picker.defaultPath, offered.picker.filters[0]?.extensions], [book, ['xlsx']]);
  // The path picked above was the text file's own, which cannot hold two sheets. So the question
  // comes again, and this time the person picks the workbook.
  await program.answer('Save as a workbook…');
  await program.pick(book);
  await hands.until(`__calvora.book?.label === 'Orders.xlsx'`);
  // The text file keeps what it held at first: neither the first pick nor the save as a workbook
  // has written to it.
  assert.equal(readFileSync(text, 'utf8'), 'Tea,2\r\n');
});

test('many tabs scroll one by one, and the one shown stays in sight', async t => {
  const names = Array.from({ length: 40 }, (_, at) => `Sheet number ${at + 1}`);
  // This page has a made-up workbook of forty sheets and is apart from the shared program, so the
  // tests after it find that program as it was.
  const page = await openPage({ bytes: pageBook(Object.fromEntries(names.map(name => [name, { A1: 1 }]))) });
  t.after(page.close);
  const { press, until, run, keys, key, pressCell } = handsOn(page.window.driver);
  await press('#open-workbook');
  await until('__calvora.sheetView && __calvora.grid.visible');
  await until(`!document.getElementById('tab-steps').hidden`);
  const ends = `[...document.querySelectorAll('#tab-steps button')].map(step => step.disabled)`;
  // The two buttons step back and on. At the left end there is nothing to go back to, so the first
  // is disabled.
  assert.deepEqual(await run(ends), [true, false]);
  await press('#tab-steps [data-action="tabs-on"]');
  const second = `document.querySelectorAll('.cv-tab')[1].offsetLeft`;
  // The line stops three pixels before the second tab: a tab that begins at 100 gives a scroll of
  // 97.
  assert.equal(await run(`document.getElementById('sheet-line').scrollLeft - ${second} + 3`), 0);
  await until(`${ends}[0] === false`);
  await pressCell(1, 1);
  // There is no sheet before the first, so PageUp must stay there. If it went round to the last
  // one, PageDown would end on sheet 0 and not on 1.
  await key('PageUp', { ctrl: true });
  await key('PageDown', { ctrl: true });
  await until('__calvora.sheet === 1 && __calvora.sheetView');
  for (let step = 0; step < 12; step++) {
    await key('PageDown', { ctrl: true });
    // Step 0 waits for sheet 2 and step 11 for sheet 13. Waiting each time shows that every press
    // moves by one sheet.
    await until(`__calvora.sheet === ${step + 2} && __calvora.sheetView`);
  }
  // The shown tab must lie wholly within the line, with both its edges, and not just partly.
  assert.ok(
    await run(`(() => {
      const [tab, line] = ['.cv-tab-on', '#sheet-line'].map(one => document.querySelector(one).getBoundingClientRect());
      return tab.left >= line.left && tab.right <= line.right;
    })()`),
  );
  await keys('Escape');
});

test('cut, copy and paste are the cells’ over the cells, and the box’s in a box', async t => {
  const why = 'Nothing to paste here.';
  const page = await openPage({
    bytes: pageBook({ One: { A1: 1, B2: 2 }, Two: { A1: 3 } }),
    answers: {
      // The answers are refusals with a known reason. The note with that reason shows that the
      // page asked and passed on what it was told.
      paste: () => ({ ok: false, why }),
      copyLook: () => ({ ok: false, why }),
      find: () => ({ hits: [], more: false }),
    },
  });
  t.after(page.close);
  const { press, until, key, write, dragCells, pressCell } = handsOn(page.window.driver);
  // Gives the calls of one name without that name and the argument after it, so that a check lists
  // the sheet, the cells and what else was asked.
  const asked = (name: string) => page.asked.filter(([one]) => one === name).map(args => args.slice(2));
  await press('#open-workbook');
  await until('__calvora.sheetView && __calvora.grid.visible');
  await dragCells([1, 1], [2, 2]);
  await key('c', { ctrl: true });
  const border = `document.querySelectorAll('.g-copied').length > 0`;
  await until(border);
  assert.deepEqual(asked('copy'), [[0, 'A1:B2', false]]);
  await key('v', { ctrl: true });
  await until(`document.getElementById('edit-note-text').textContent === '${why}'`);
  assert.deepEqual(asked('paste'), [[0, 'A1:B2', 'all']]);
  await key('Escape');
  await until(`!(${border})`);
  // Escape over the cells takes the border away and also says, once, that the copy is over.
  assert.equal(asked('endCopy').length, 1);

  page.window.send('qor:menu-action', { action: 'find' });
  await until(`document.activeElement.id === 'find-input'`);
  await write('word');
  await key('a', { ctrl: true });
  await key('c', { ctrl: true });
  await key('Escape');
  // Still the one copy from the cells. Ctrl+C in the Find box was left to the box and did not ask
  // for cells.
  assert.equal(asked('copy').length, 1);

  // A look copied on one sheet goes on the cells chosen with the mouse on another.
  await pressCell(2, 2);
  await press('#copy-look');
  await press('.cv-tab[data-index="1"]');
  await until('__calvora.sheet === 1 && __calvora.sheetView');
  await dragCells([3, 1], [4, 2]);
  // A look is put on once and then let go, even when the answer was a refusal, so the next cells
  // pressed do not get it.
  await until(`document.getElementById('copy-look').ariaPressed === 'false'`);
  await until(`document.getElementById('edit-note-text').textContent === '${why}'`);
  // The source keeps its own sheet: B2 on sheet 0 goes to A3:B4 on sheet 1, the block dragged with
  // the mouse.
  assert.deepEqual(asked('copyLook'), [[0, 'B2', 1, 'A3:B4']]);
});

test('a form stays while its cells are looked up on another sheet, and works on the one it was opened on', async () => {
  const { press, pressCell, dragCells, run, until, write, keys } = hands;
  await open(
    'Lists.xlsx',
    pageBook({ Orders: { B2: 'Nut', B3: 'Bolt' }, Prices: { A1: 'Nut', B1: 0.5, A2: 'Bolt', B2: 2 } }),
  );
  const tab = (name: string) => press(`#sheet-line [data-index="${name === 'Orders' ? 0 : 1}"]`);
  const boxHas = (text: string) => until(`document.activeElement.value === ${JSON.stringify(text)}`);
  await dragCells([2, 2], [3, 2]);
  await until(`__calvora.range.ref === 'B2:B3'`);
  program.window.send('qor:menu-action', { action: 'numbers-lookup' });
  await until(`document.activeElement.id === 'numbers-look-from'`);
  await tab('Prices');
  // Showing another sheet must not close the form or take the keyboard from its box, or the next
  // drag would choose cells instead of filling it.
  await until(`__calvora.sheet === 1 && document.activeElement.id === 'numbers-look-from'`);
  await dragCells([1, 1], [2, 2]);
  // The name of the sheet is put before the cells, as the form belongs to Orders and A1:B2 alone
  // would mean cells there.
  await boxHas('Prices!A1:B2');
  await keys('Enter');
  await changes(1);
  await until(`__calvora.sheet === 0 && document.getElementById('fmt-menu').hidden`);
  // B3 holds "Bolt", which is in the second row of Prices with 2 beside it. The answer goes next
  // to it, in C3 of Orders, although Prices was on show when Enter was pressed.
  assert.equal(await run(`qor.cell(__calvora.book.bookId, 0, 'C3').then(cell => cell.shown)`), '2');

  // A refusal leaves the form as it was.
  program.window.send('qor:menu-action', { action: 'books-match' });
  await until(`document.activeElement.id === 'books-match-in'`);
  await tab('Prices');
  await until(`__calvora.sheet === 1 && document.activeElement.id === 'books-match-in'`);
  await pressCell(1, 1);
  await boxHas('Prices!A1');
  await keys('Enter');
  // The lookup above has filled column C of Orders, and that is what this form now runs into.
  await says('There is something in column C');
  // A refusal goes back to the sheet the form was opened on, and the box keeps its cells so that
  // they need not be chosen again.
  await until(`__calvora.sheet === 0 && document.activeElement.id === 'books-match-in'`);
  await boxHas('Prices!A1');
  await keys('Escape');

  // What is typed takes the place of what a box held, also in the one that a refusal is about.
  program.window.send('qor:menu-action', { action: 'money-loan' });
  await until(`document.activeElement.id === 'money-loan-borrowed'`);
  await write('500');
  await keys('Tab');
  await write('200');
  await keys('Enter');
  await says('A yearly rate');
  // The keyboard goes to the box that the refusal is about. What is typed next replaces the 200
  // there, which gives "5" and not "2005".
  await until(`document.activeElement.id === 'money-loan-rate'`);
  await hands.readRefusal();
  await write('5');
  await boxHas('5');
  await tab('Prices');
  await until(`__calvora.sheet === 1 && document.activeElement.id === 'money-loan-rate'`);
  await pressCell(2, 2);
  // The box for the rate takes no cells, so the press chooses B2 on Prices. The form still stays
  // open, as another sheet than its own is on show.
  await until(`__calvora.range.ref === 'B2' && !document.getElementById('fmt-menu').hidden`);
  await press('#money-loan-rate');
  await boxHas('5');
  await keys('Escape');
});

test('a button pressed while something is typed is pressed, wherever that moves it', async () => {
  await open('Named.xlsx', newWorkbook());
  // Of a press that was interrupted the browser makes no click.
  await hands.run(`for (const name of ['mousedown', 'mouseup']) {
    document.getElementById('fmt-bold').dispatchEvent(new MouseEvent(name, { bubbles: true, cancelable: true }));
  }`);
  // Events sent by hand bring no click with them, so this one Bold must come from the mouse going
  // down and up on the button.
  await changes(1);
  await hands.key('z', { ctrl: true });
  await changes(0);
  const { press, write, keys, key } = hands;
  await press('#sheet-add');
  await hands.until('__calvora.sheets.length === 2 && __calvora.sheet === 1 && __calvora.sheetView');
  // The first round names sheet 1 and goes to sheet 0; the second empties the name of sheet 0 and
  // goes to sheet 1. An empty name must not keep the person from the tab pressed.
  for (const [name, other] of [
    ['Costs', 0],
    ['', 1],
  ] as const) {
    await press('.cv-tab-on', { clicks: 2 });
    await hands.until(`document.activeElement.id === 'tab-rename'`);
    await write(name);
    await press(`#sheet-line [data-index="${other}"]`);
    await hands.until(`__calvora.sheet === ${other} && document.getElementById('tab-rename') === null`);
  }
  assert.equal((await tabs())[1], 'Costs');
  await press('.cv-tab-on', { clicks: 2 });
  await hands.until(`document.activeElement.id === 'tab-rename'`);
  await write('Rent');
  await key('s', { ctrl: true });
  // Save takes in the name still being typed, so nothing is left unsaved afterwards.
  await hands.until('__calvora.sheets[1].name === "Rent" && !__calvora.dirty');

  // The list of changes gets a row above the one whose Undo is pressed.
  await press('#show-changes');
  await hands.pressCell(2, 2);
  await write('first');
  await keys('Enter');
  await hands.until(`__calvora.changes[0].now === 'first'`);
  await write('second');
  // "second" is still being typed at this press. Taking it in puts a row above "first", and the
  // press must still undo "first", not the row that has moved under the pointer.
  await press('#changes [data-action="undo-one"]');
  await hands.until(`__calvora.changes[0].now === 'second' && __calvora.changes[1].now !== 'first'`);
  // Typing again right after the press shows that the keyboard is back with the cells. Escape then
  // drops the text, so it leaves no change.
  await write('third');
  await hands.until(`__calvora.typing?.text === 'third'`);
  await keys('Escape');
  await press('#show-changes');
});
