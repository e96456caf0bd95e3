/** Bundles and the totals of a list in the whole program, with real keys and presses. */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { startAtWork } from '../../../test/program.ts';
import { bytesOf } from '../../../test/session.ts';

/**
 * Rows 3 to 122 in four groups of thirty, Group 0 to Group 3, with 1 beside each. `flat` takes off
 * one level, which leaves the pairs of address and value that `fromEntries` wants.
 */
const LONG = Object.fromEntries(
  Array.from({ length: 120 }, (_, at) => [
    [`A${at + 3}`, `Group ${Math.floor(at / 30)}`],
    [`B${at + 3}`, 1],
  ]).flat(),
);
const BOOK = bytesOf({
  List: { A1: 'A title', A2: 'Who', B2: 'Sum', ...LONG },
  Rows: Object.fromEntries(Array.from({ length: 200 }, (_, at) => [`A${at + 1}`, at + 1])),
});

/**
 * One program and one book serve the whole file, so each test starts from what the one before
 * left: the last works on the sheet the second went to.
 */
const { hands, open, leave } = await startAtWork();
const { run, until, key, keys, pressCell, dragCells, press, pressAt } = hands;
before(() => open('Book.xlsx', BOOK));
after(leave);

/**
 * Undo brings the count down again, so `changes(0)` waits until it is done.
 */
const changes = (count: number) => until(`__calvora.changes.length === ${count}`);
/**
 * Waits for what is drawn and not just for the change: `how` is what a press on the button would
 * do next.
 */
const settled = (how: string) => until(`__calvora.grid.outlineDrawn().buttons.some(one => one.how === '${how}')`);
const said = () => run<string>(`document.getElementById('tidy-said').textContent`);

test('the list found is chosen on the sheet, and what it was totalled by is told by one line', async () => {
  await pressCell(5, 1);
  await run(`void document.querySelector('[data-action="totals-open"]')?.click()`);
  await until(`!document.getElementById('tidy').hidden`);
  // Its title stands right above the headings, and is none of them.
  assert.equal(await run('__calvora.range.name'), 'A2:B122');
  await press('#tidy-pages');
  await keys('Enter');
  // With page breaks ticked, Enter is answered in words and the window stays open, so the words
  // are what to wait for.
  await until(`document.getElementById('tidy-said').textContent !== ''`);
  assert.match(await said(), /^Page breaks between groups are not put in with the totals/);
  assert.equal(await run(`document.getElementById('tidy-pages').checked`), true, 'the form stays as it was');
  await keys('Escape');

  // The drag covers the first rows, and the selection is then stretched to row 122, so the list is
  // chosen by hand from its headings to its end.
  await dragCells([2, 1], [12, 2]);
  await run(`__calvora.grid.select(122, 2, { extend: true })`);
  await run(`void document.querySelector('[data-action="totals-open"]')?.click()`);
  await until(`!document.getElementById('tidy').hidden`);
  await keys('Enter');
  await changes(1);
  // Four groups bring four totals and one for them all: 122 + 5 = 127.
  assert.equal(await run('__calvora.range.name'), 'A2:B127');
  await key('z', { ctrl: true });
  await changes(0);
  await key('y', { ctrl: true });
  await changes(1);
  await key('z', { ctrl: true });
  await changes(0);
});

test('a bundle made by keys folds under the pointer, and the chosen cell stays', async () => {
  await run(`void document.querySelector('#sheet-tabs [data-index="1"]').click()`);
  await until(`__calvora.sheet === 1 && __calvora.sheetView && __calvora.grid.visible`);
  // Twenty rows, 60 to 79. The button of their bundle is the one marked 80, for the row below
  // them.
  await run(
    `__calvora.grid.select(60, 1), __calvora.grid.select(79, 1, { extend: true }), document.getElementById('grid').focus()`,
  );
  await key('ArrowRight', { alt: true, shift: true });
  await changes(1);
  await settled('close');
  assert.equal(await run('__calvora.range.name'), 'A60:A79');
  await run(`__calvora.grid.scrollTo({ row: 65, col: 1 })`);
  const where = () =>
    run<readonly [number, number]>(`(() => {
      const { left, top, width, height } = document.querySelector('.g-out-btn[data-at="80"]').getBoundingClientRect();
      return [Math.round(left + width / 2), Math.round(top + height / 2)];
    })()`);
  await until(`document.querySelector('.g-out-btn[data-at="80"]')?.getBoundingClientRect().top > 0`);
  let button = await where();
  // Reads the button's place two frames apart until two readings agree, so that a scroll still
  // under way does not spoil the press. The arrays are compared as text, since two arrays are
  // never equal by `!==`, and the zeros make sure of a first round.
  for (let before = [0, 0]; String(before) !== String(button); ) {
    before = [...button];
    await run('new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve)))');
    button = await where();
  }
  // The first press folds the rows, after which the button offers to open them; the second undoes
  // that. Both go to the same point, so the second would miss if folding had moved the button.
  for (const how of ['open', 'close']) {
    await pressAt(button);
    await settled(how);
    await run('new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve)))');
    assert.deepEqual(await where(), button, `the button stays where it was pressed: ${how}`);
  }
  assert.equal(await run('__calvora.range.name'), 'A60:A79');
  await key('ArrowLeft', { alt: true, shift: true });
  // With the bundle gone, the outline takes no width and has no buttons left.
  await until('__calvora.grid.outlineDrawn().outW === 0 && __calvora.grid.outlineDrawn().buttons.length === 0');
});

test('a list of a form takes the letters of its words one after another, though the form is drawn anew', async () => {
  await pressCell(3, 2);
  await run(`void document.querySelector('[data-action="rules-open"]')?.click()`);
  await until(`document.activeElement.id === 'rule-type'`);
  await hands.write('It');
  assert.equal(await run(`document.getElementById('rule-type').value`), 'list');
  await keys('Tab');
  await hands.write('Yes,No');
  await keys('Enter');
  // Looks at the newest change, at the head, and not at a count, as the test before left changes
  // of its own.
  await until(`__calvora.changes[0].what === 'Entry rule made'`);
});
