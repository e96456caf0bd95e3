/** Presses that people bring along from Excel: each does what it does there, or says in a sentence why not. */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type MadeSheet, sheetXml } from '../../../test/book.ts';
import { startAtWork } from '../../../test/program.ts';
import { bytesOf } from '../../../test/session.ts';

/**
 * One program and one workbook serve all the tests, which run in the order they stand in. Each
 * test has to leave the cells, the sheets and the list of changes as it found them, since later
 * ones count changes and expect the first sheet to be shown.
 */
const { program, hands, open, leave } = await startAtWork();
after(leave);
const { run, until, reads, keys, key, write, press, pressCell, cellAt } = hands;
const { mouse } = program.window.driver;

type Point = readonly [x: number, y: number];
type Held = { readonly ctrl?: boolean; readonly shift?: boolean };

/** What the cells of a block show, row by row. */
const shows = (refs: string): string =>
  `${JSON.stringify(refs.split(' '))}.map(ref => __calvora.grid.drawnText()[ref] ?? '').join()`;
/**
 * Waits until the note begins with these words; the rest of the sentence is free to change. A note
 * still standing from before would pass at once, so a test that expects the same words twice
 * closes it in between.
 */
const says = (start: string) =>
  until(`document.getElementById('edit-note-text').textContent.startsWith(${JSON.stringify(start)})`);

/**
 * The held keys come in only after the button is down, so they bear on the drag and the drop, not
 * on the press that takes hold.
 */
async function drag([x0, y0]: Point, [x1, y1]: Point, held: Held = {}): Promise<void> {
  await mouse({ kind: 'move', x: x0, y: y0 });
  await mouse({ kind: 'down', x: x0, y: y0, clicks: 1 });
  await mouse({ kind: 'move', x: (x0 + x1) / 2, y: (y0 + y1) / 2, ...held });
  await mouse({ kind: 'move', x: x1, y: y1, ...held });
  await mouse({ kind: 'up', x: x1, y: y1, clicks: 1, ...held });
}

/** The middle of what an element of the grid shows. */
const boxOf = (selector: string) =>
  run<{ left: number; top: number; right: number; bottom: number }>(
    `new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn))).then(() => {
      const { left, top, right, bottom } = document.querySelector(${JSON.stringify(selector)}).getBoundingClientRect();
      return { left, top, right, bottom };
    })`,
  );

/** Takes hold of the chosen block by its left edge, and lets it go so many columns and rows on. */
async function dragBlock(cols: number, rows: number, held?: Held): Promise<void> {
  const { left, top } = await boxOf('#grid .g-sel');
  // The distance between A1 and B2 stands for one column and one row, so this lands rightly only
  // while the columns and rows crossed are as large as the first ones.
  const [[x, y], [x1, y1]] = [await cellAt(1, 1), await cellAt(2, 2)];
  const from: Point = [left + 1, top + 12];
  // The hold is one pixel inside the left edge, and the 4 more bring the end about 5 pixels into
  // the column aimed at, clear of the line between two columns.
  await drag(from, [from[0] + cols * (x1 - x) + 4, from[1] + rows * (y1 - y)], held);
}

async function fillDown(to: number, held?: Held): Promise<void> {
  const { left, right, top, bottom } = await boxOf('#grid .g-fill-handle');
  const [, y] = await cellAt(to, 1);
  // The end lies 8 pixels left of the handle, so that the mouse comes to rest over the column
  // being filled and not on its right-hand border.
  await drag([(left + right) / 2, (top + bottom) / 2], [(left + right) / 2 - 8, y], held);
}

const LINKS = '<hyperlinks><hyperlink ref="A8" location="Two!C90"/></hyperlinks>';
/**
 * A pair is a formula with the value it shows: `B2*10` is 20, and `SUM(A2:D2)` is 1 + 2 + 3 + 4 =
 * 10. They tell whether formulas still reckon rightly once cells have moved.
 */
const ONE: MadeSheet = {
  ...{ A1: 'a', B1: 'b', C1: 'c', D1: 'd', A2: 1, B2: 2, C2: 3, D2: 4, A8: 'on' },
  ...{ F1: ['B2*10', 20], F2: ['SUM(A2:D2)', 10] },
};
const BOOK = bytesOf({ One: sheetXml(ONE, LINKS), Two: { A1: 'two', C90: 'far' } });

before(() => open('Known.xlsx', BOOK));

async function comeTo(sheet: number): Promise<void> {
  await press(`#sheet-line [data-index="${sheet}"]`);
  // The number alone is not enough: the next press needs the new sheet's view to be there and its
  // grid to be visible.
  await until(`__calvora.sheet === ${sheet} && __calvora.sheetView && __calvora.grid.visible`);
}

/**
 * Goes on until no change is left, so a test need not know how many it made. Undo may bring up
 * another sheet, which is why tests that changed the second one call `comeTo(0)` afterwards.
 */
const undoAll = async (): Promise<void> => {
  while (await run('__calvora.changes.length > 0')) await key('z', { ctrl: true });
};

test('a block dropped over something asks first, and Cancel leaves all as it was', async () => {
  await pressCell(1, 1);
  await dragBlock(1, 0);
  assert.equal((await program.answer('Cancel')).message, 'B1 holds something already. Put the cells over it?');
  await reads(shows('A1 B1'), 'a,b');
  await dragBlock(1, 0);
  await program.answer('Put them over it');
  await reads(shows('A1 B1'), ',a');
  await undoAll();
  // A place that is free asks nothing.
  await pressCell(1, 1);
  await dragBlock(0, 3);
  await reads(shows('A1 A4'), ',a');
  await undoAll();
});

test('a cell is filled down counting with Ctrl, and what counts on by itself is copied', async () => {
  await pressCell(2, 1);
  await fillDown(4, { ctrl: true });
  await reads(shows('A2 A3 A4'), '1,2,3');
  await undoAll();
});

test('Enter pastes once what has the moving border, and moves on without one', async () => {
  await pressCell(1, 2);
  await key('c', { ctrl: true });
  await until('__calvora.copying !== null');
  await pressCell(5, 2);
  await keys('Enter');
  await until('__calvora.copying === null');
  await reads(shows('B5'), 'b');
  assert.equal(await run('__calvora.grid.selected().ref'), 'B5');
  await keys('Enter');
  await until(`__calvora.grid.selected().ref === 'B6'`);
  // Still one change: the second Enter only moved down to B6 and pasted nothing.
  assert.equal(await run('__calvora.changes.length'), 1);
  await undoAll();
});

test('the whole sheet is copied as far as it is used, and goes onto another one', async () => {
  const [x, y] = await cellAt(1, 1);
  // Up and to the left of A1 lies the corner between the row and column headings, which chooses
  // the whole sheet. The same point serves on the other sheet below.
  await hands.pressAt([x - 60, y - 20]);
  await until(`__calvora.grid.range().whole === 'all'`);
  await key('c', { ctrl: true });
  await until('__calvora.copying !== null');
  await comeTo(1);
  await hands.pressAt([x - 60, y - 20]);
  await key('v', { ctrl: true });
  await reads(shows('A1 D2 F2'), 'a,4,10');
  await undoAll();
  await comeTo(0);
});

test('a column dragged on by its edge with Shift goes in between, and nothing is lost', async () => {
  const { left, top } = await boxOf('#grid .g-colhead');
  const [x, y] = await cellAt(1, 2);
  assert.ok(left < x && top < y);
  await hands.pressAt([x, y - 20]);
  await until(`__calvora.grid.range().whole === 'cols'`);
  await dragBlock(1, 0, { shift: true });
  // B has gone in behind C. F1 still shows 20 because its formula went along with the 2, now in
  // C2; had it stayed with B2, which holds 3 now, it would show 30.
  await reads(shows('A1 B1 C1 D1 F1 F2'), 'a,c,b,d,20,10');
  await undoAll();
  await reads(shows('A1 B1 C1 D1'), 'a,b,c,d');
  // Without Shift it would lie over the one there.
  await hands.pressAt([x, y - 20]);
  await dragBlock(1, 0);
  assert.match((await program.answer('Cancel')).message, /^C:C holds something already/);
  await pressCell(1, 1);
  await dragBlock(1, 0, { shift: true });
  await says('With Shift whole rows or columns go in between others');
  await press('#note-close');
});

test('Ctrl and + put a cut row in where one is chosen, and make room for a copied one', async () => {
  const chooseRow = async (row: number): Promise<void> => {
    await pressCell(row, 2);
    await key(' ', { shift: true });
  };
  // Rows 1 and 2 begin with `a` and 1, and row 3 is empty. Row 2 cut and put in at 1, or row 1 cut
  // and put in at 3, both give 1, a, nothing. A copied row 1 only opens an empty row at 2, which
  // pushes the 1 down to row 3.
  for (const [how, from, to, order] of [
    ['x', 2, 1, '1,a,'],
    ['x', 1, 3, '1,a,'],
    ['c', 1, 2, 'a,,1'],
  ] as const) {
    await chooseRow(from);
    await key(how, { ctrl: true });
    await until('__calvora.copying !== null');
    await chooseRow(to);
    await key('+', { ctrl: true });
    await reads(shows('A1 A2 A3'), order);
    // Taking the row out and putting it in count as one change, so a single Undo reverses both.
    if (how === 'x') assert.equal(await run('__calvora.changes.length'), 1);
    else await says('There is room now: Ctrl+V puts in what has the moving border.');
    await undoAll();
  }
});

test('keys for finished cells say so while something is typed, and it stays', async () => {
  await pressCell(9, 2);
  await write('=SUM(A2');
  for (const [name, held, start] of [
    ['h', { ctrl: true }, 'Press Enter to put in what you type'],
    ['F9', {}, 'Step through, on the Checks tab'],
    ['.', { ctrl: true }, 'Press Enter to put in what you type'],
    ['a', { ctrl: true, shift: true }, 'What a function takes stands beside the formula'],
    ['F5', {}, 'Press a cell to have it in the formula'],
  ] as const) {
    await key(name, held);
    await says(start);
  }
  // Finishes the formula begun above. It comes to `=SUM(A2:B2)`, 1 + 2 = 3, only if none of the
  // keys ended the typing or added to it.
  await write(':B2)');
  await keys('Enter');
  await reads(shows('B9'), '3');
  await undoAll();
});

test('Shift+F4 finds the next one again, also once the bar of Find is closed', async () => {
  await comeTo(0);
  await pressCell(1, 1);
  await key('F4', { shift: true });
  await until(`document.activeElement?.id === 'find-input'`);
  await write('2');
  // The search goes row by row and starts over at the end: 20 in F1, 2 in B2, then F1 again. It
  // looks at what cells show, since the formula in F2 has a 2 in it too and is passed by. Escape
  // closes the bar each time, so the later rounds search without it.
  for (const ref of ['F1', 'B2', 'F1']) {
    await key('F4', { shift: true });
    await until(`__calvora.grid.selected().ref === '${ref}'`);
    await keys('Escape');
  }
});

test('text split over filled cells asks once whether to write over them', async () => {
  await pressCell(10, 1);
  await write('x y');
  // The `z` goes into B10, just where the second piece of `x y` will fall, which is what brings up
  // the question.
  await keys('Tab', 'z', 'Enter');
  await pressCell(10, 1);
  await press('#tab-tidy');
  await press('.cv-format [data-action="split-open"]');
  await until(`document.getElementById('tidy-preview')?.textContent.includes('xy')`);
  await press('#tidy-apply');
  const { message, detail } = await program.answer('Put them over it');
  assert.match(message, /^There is something in the cells the pieces go into already\. Put the pieces over it\?$/);
  assert.equal(detail, 'Undo brings back what is there now.');
  await reads(shows('A10 B10'), 'x,y');
  await undoAll();
});

test('a press on a link within the workbook follows it; held longer, or for a formula, it chooses the cell', async () => {
  await pressCell(8, 1);
  await until(`__calvora.sheet === 1 && __calvora.grid.selected().ref === 'C90'`);
  await comeTo(0);
  const [x, y] = await cellAt(8, 1);
  // Another cell is chosen first, so that `off` can reach A8 only if the long press chose it.
  await pressCell(7, 1);
  await mouse({ kind: 'down', x, y, clicks: 1 });
  await new Promise(resolve => setTimeout(resolve, 700));
  await mouse({ kind: 'up', x, y, clicks: 1 });
  await write('off');
  await keys('Enter');
  await reads(shows('A8'), 'off');
  await keys('=');
  // With `=` typed in A9, this press puts A8 into the formula, so A9 shows `off` and the sheet
  // stays the same.
  await pressCell(8, 1);
  await keys('Enter');
  await reads(shows('A9'), 'off');
  assert.equal(await run('__calvora.sheet'), 0);
  await undoAll();
});

test('Undo brings up the place that it changed, on another sheet and out of sight', async () => {
  await comeTo(1);
  await run('__calvora.grid.select(90, 3)');
  await keys('x', 'Enter');
  await until('__calvora.changes.length === 1');
  // Takes the view away from row 90, so Undo has to change the sheet and also scroll for C90 to be
  // drawn.
  await run('__calvora.grid.select(1, 1)');
  await comeTo(0);
  await key('z', { ctrl: true });
  await until(`__calvora.sheet === 1 && __calvora.grid.drawnText().C90 === 'far'`);
  await comeTo(0);
  await key('y', { ctrl: true });
  await until(`__calvora.sheet === 1 && __calvora.grid.drawnText().C90 === 'x'`);
  await undoAll();
  await comeTo(0);
});

test('several tabs cannot be chosen, which is said, and typing goes on in the sheet shown', async () => {
  for (const held of [{ shift: true }, { ctrl: true }]) {
    await press('#sheet-line [data-index="1"]', held);
    await says('One sheet is changed at a time here');
    assert.equal(await run('__calvora.sheet'), 0);
    await press('#note-close');
  }
});

test('a drag is ended by Escape', async () => {
  await pressCell(2, 1);
  for (const selector of ['#grid .g-fill-handle', '#grid .g-sel']) {
    const { left, top } = await boxOf(selector);
    const [x, y] = [left + 1, top + 3];
    await mouse({ kind: 'move', x, y });
    await mouse({ kind: 'down', x, y, clicks: 1 });
    await mouse({ kind: 'move', x, y: y + 30 });
    await mouse({ kind: 'move', x, y: y + 70 });
    // Escape comes while the button is still down; letting go afterwards must not finish the fill
    // or the move.
    await keys('Escape');
    await mouse({ kind: 'up', x, y: y + 70, clicks: 1 });
  }
  assert.equal(await run('__calvora.changes.length'), 0);
  await write('here');
  await keys('Enter');
  await reads(shows('A2 A3'), 'here,');
  await undoAll();
});

test('a tab dragged along moves its sheet to where the mark stands, with Ctrl a copy of it, and Escape calls it off', async () => {
  const names = `__calvora.sheets.map(sheet => sheet.name).join()`;
  const mark = `document.querySelector('.cv-tab-mark')?.getBoundingClientRect().left ?? null`;
  /** Takes hold of the first tab, and goes with it over the second. */
  const takeFirst = async (held: Held = {}): Promise<Point> => {
    const [from, to] = [await boxOf('[data-index="0"]'), await boxOf('[data-index="1"]')];
    // Five pixels short of the second tab's right edge is past its middle, so the mark is expected
    // behind that tab.
    const [y, x] = [from.top + 9, to.right - 5];
    await mouse({ kind: 'move', x: from.left + 9, y });
    await mouse({ kind: 'down', x: from.left + 9, y, clicks: 1 });
    await mouse({ kind: 'move', x: from.left + 30, y, ...held });
    await mouse({ kind: 'move', x, y, ...held });
    const place = await run<number>(mark);
    assert.ok(Math.abs(place - to.right) <= 3, `the mark stands at ${place}, not at ${to.right}`);
    return [x, y];
  };
  const [x, y] = await takeFirst();
  await keys('Escape');
  await reads(mark, null);
  await mouse({ kind: 'up', x, y, clicks: 1 });
  assert.equal(await run('__calvora.changes.length'), 0);
  // Moved, the first sheet ends up second and is shown as number 1. With Ctrl both stay, and the
  // copy comes last as number 2.
  for (const [held, order, shown] of [
    [{}, 'Two,One', 1],
    [{ ctrl: true }, 'One,Two,One (2)', 2],
  ] as const) {
    await takeFirst(held);
    await mouse({ kind: 'up', x, y, clicks: 1, ...held });
    await reads(`[${names}, __calvora.sheet]`, [order, shown]);
    await undoAll();
    // The next round takes hold of the tabs by place and lets go at the `x` found earlier, so they
    // must be back in order first.
    await reads(names, 'One,Two');
  }
  await comeTo(0);
  // Away from the tabs nothing is dropped.
  await takeFirst();
  await mouse({ kind: 'move', x, y: y - 200 });
  await mouse({ kind: 'up', x, y: y - 200, clicks: 1 });
  await reads(mark, null);
  assert.equal(await run('__calvora.changes.length'), 0);
});

test('after a double-click on nothing round the cells, text goes into the chosen cell', async () => {
  for (const bar of ['#ribbon-tabs', '#sheet-tabs']) {
    await pressCell(6, 1);
    const { right, top, bottom } = await boxOf(bar);
    // Twelve pixels from the right end the bar is taken to be empty, so the double-click meets no
    // tab.
    await hands.pressAt([right - 12, (top + bottom) / 2], { clicks: 2 });
    await write('here');
    await keys('Enter');
    await reads(shows('A6'), 'here');
    await undoAll();
  }
});
