/** Where a figure comes from, in the whole program: arrows, steps, error checks and the watch list. */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { pageBook } from '../../../../test/pagewindow.ts';
import { startAtWork } from '../../../../test/program.ts';
import { newWorkbook } from '../../../xlsx/files/blank.ts';

const { hands, open, leave } = await startAtWork();
const { run, until, reads, press, pressCell, write, key, keys, shown } = hands;
after(leave);

const BOOK = pageBook({
  Sheet1: {
    A1: 'Rate',
    B1: 0.2,
    A2: 'Net',
    B2: 150,
    B3: ['=B2*B1', 30],
    B4: ['=B2+B3', 180],
    D1: ['=_xlfn.LET(_xlpm.x,B2,_xlpm.x*2)', 300],
    E1: ['=SUM(Two!A1,B1:B2)', 157.2],
  },
  Two: { A1: 7, B1: ['=Sheet1!B4', 180] },
});

before(async () => {
  await open('Checks.xlsx', BOOK);
  await press('#tab-checks');
});

const watches = (...rows: string[]) =>
  reads(`[...document.querySelectorAll('#watch-list .cv-change-go')].map(row => row.textContent)`, rows);
const menu = (action: string) => run(`void document.querySelector('[data-action="${action}"]')?.click()`);

test('arrows gather step by step, and only from cells that have any', async () => {
  const arrows = `[...document.querySelectorAll('.g-main .g-trace-line')].map(l => l.dataset.from + '>' + l.dataset.to).sort()`;
  await pressCell(4, 2);
  await press('#rb-trace-reads');
  await reads(arrows, ['B2>B4', 'B3>B4']);
  await pressCell(2, 2);
  await press('#rb-trace-readby');
  await reads(arrows, ['B2>B3', 'B2>B4', 'B2>D1', 'B2>E1', 'B3>B4']);
  await pressCell(5, 1);
  await press('#rb-trace-reads');
  await until(`document.getElementById('edit-note-text').textContent.includes('A5 holds no formula')`);
  await pressCell(1, 5);
  await press('#rb-trace-reads');
  await until(`document.querySelector('.g-trace-other')`);
  await press('#rb-trace-clear');
  await until(`!document.querySelector('.g-traces')`);
  // Two's B1 reads it.
  await pressCell(4, 2);
  await press('#rb-trace-readby');
  await until(`document.querySelector('.g-trace-other')`);
  assert.equal(await run('__calvora.changes.length'), 0);
  // Its sheet named otherwise, they stay; shown again after another, it has none.
  await press('#sheet-tabs [data-index="0"]', { clicks: 2 });
  await until(`document.getElementById('tab-rename')`);
  await write('First');
  await keys('Enter');
  await until(`__calvora.sheets[0].name === 'First' && document.querySelector('.g-trace-other')`);
  await key('z', { ctrl: true });
  await until(`__calvora.sheets[0].name === 'Sheet1' && document.querySelector('.g-trace-other')`);
  await press('#sheet-tabs [data-index="1"]');
  await until('__calvora.sheet === 1 && __calvora.sheetView');
  await press('#sheet-tabs [data-index="0"]');
  await until('__calvora.sheet === 0 && __calvora.sheetView');
  assert.equal(await run('__calvora.grid.traces().length'), 0);
});

test('a formula is worked out piece by piece, in the words of the formula bar', async () => {
  const now = () =>
    run<unknown[]>(
      `[document.getElementById('stepper-formula').textContent, document.querySelector('.cv-step-now')?.textContent ?? null, !document.getElementById('stepper-next').disabled]`,
    );
  await pressCell(4, 2);
  await press('#rb-stepper');
  await until(`!document.getElementById('stepper').hidden`);
  const steps = [await now()];
  for (let at = 0; at < 3; at++) {
    await keys('Enter');
    steps.push(await now());
  }
  assert.deepEqual(steps, [
    ['=B2+B3', 'B2', true],
    ['=150+B3', 'B3', true],
    ['=150+30', '150+30', true],
    ['180', null, false],
  ]);
  assert.equal(await shown('stepper-said'), 'B4 comes to this.');
  await keys('Enter');
  assert.equal((await now())[1], 'B2');
  await keys('Escape');
  await pressCell(1, 4);
  await press('#rb-stepper');
  await until(`!document.getElementById('stepper').hidden`);
  assert.deepEqual((await now()).slice(0, 2), ['=LET(x,B2,x*2)', 'LET(x,B2,x*2)']);
  await keys('Escape');
});

test('a watched cell stays that cell through rows, sheets and undoing', async () => {
  await press('#rb-watch');
  await pressCell(4, 2);
  await press('#watch-add');
  await watches('Sheet1!B4180=B2+B3');
  await pressCell(2, 2);
  await write('200');
  await keys('Enter');
  await watches('Sheet1!B4240=B2+B3');

  // Rows put in above it, and those taken back before the value.
  await pressCell(1, 1);
  await menu('lines-rows-insert');
  await until('__calvora.changes.length === 2');
  await watches('Sheet1!B5240=B3+B4');
  await run(`document.querySelectorAll('[data-action="undo-one"]')[1].click()`);
  await watches('Sheet1!B5180=B3+B4');

  // Its sheet moved and renamed while another is shown.
  await press('#sheet-tabs [data-index="1"]');
  await until('__calvora.sheet === 1 && __calvora.sheetView');
  await menu('sheet-left');
  await until(`__calvora.book.sheets[0].name === 'Two'`);
  await watches('Sheet1!B5180=B3+B4');
  await press('#watch-list .cv-change-go');
  await until(`__calvora.sheet === 1 && __calvora.range.name === 'B5'`);
  await key('z', { ctrl: true });
  await until(`__calvora.book.sheets[0].name === 'Sheet1'`);
  await key('z', { ctrl: true });
  await until('__calvora.changes.length === 0');
  await watches('Sheet1!B4180=B2+B3');

  // Its own row taken out, and back.
  await pressCell(4, 2);
  await menu('lines-rows-delete');
  await until('__calvora.changes.length === 1');
  await watches();
  await key('z', { ctrl: true });
  await watches('Sheet1!B4180=B2+B3');

  // Watched on a row that was put in, it goes with that row, and its sheet deleted comes back with it.
  await pressCell(1, 1);
  await menu('lines-rows-insert');
  await until('__calvora.changes.length === 1');
  await press('#watch-add');
  await watches('Sheet1!B5180=B3+B4', 'Sheet1!A1empty');
  await key('z', { ctrl: true });
  await watches('Sheet1!B4180=B2+B3');

  await open('Other.xlsx', BOOK);
  await watches();
  assert.equal(await run('document.getElementById("watch-empty").hidden'), false);
});

test('a sheet deleted takes its watched cells along, and brings them back', async () => {
  await open('New.xlsx', newWorkbook());
  await press('#sheet-add');
  await until('__calvora.book.sheets.length === 2 && __calvora.sheetView');
  await write('5');
  await keys('Enter');
  await until('__calvora.changes.length === 2');
  await pressCell(1, 1);
  await press('#watch-add');
  await press('#sheet-tabs .cv-tab-on', { clicks: 2 });
  await until(`document.getElementById('tab-rename')`);
  const name = 'Plans';
  await write(name);
  await keys('Enter');
  await watches(`${name}!A15`);
  await menu('sheet-delete');
  await until('__calvora.book.sheets.length === 1');
  await watches();
  await key('z', { ctrl: true });
  await until('__calvora.book.sheets.length === 2');
  await watches(`${name}!A15`);
});

test('the list holds two hundred cells', async () => {
  await open('Last.xlsx', BOOK);
  await run(`__calvora.grid.chooseBlock({ top: 1, left: 1, bottom: 100, right: 3 }, { row: 1, col: 1 })`);
  await press('#watch-add');
  await until(`document.querySelectorAll('#watch-list li').length === 200`);
  assert.equal(await shown('edit-note-text'), 'The watch list holds 200 cells at most.');
  await press('[aria-label="Stop watching Sheet1!A1"]');
  await until(`document.querySelectorAll('#watch-list li').length === 199`);
  await press('#watch-close');
  assert.equal(await run(`document.getElementById('watch').hidden`), true);
});
