/** The Saved cases window in the whole program, with real keys: a case kept by its name and Enter, shown, and taken back. */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { sheetXml } from '../../../test/book.ts';
import { bookBytes } from '../../../test/package.ts';
import { startAtWork } from '../../../test/program.ts';

const { hands, open, leave } = await startAtWork();
const { run, until, key, keys, write, pressCell, dragCells, press } = hands;
after(leave);

const value = (id: string) => run<string>(`document.getElementById('${id}').value`);
const openCases = async (): Promise<void> => {
  await press('#tab-money');
  await press('#rb-cases-saved');
  await until(`!document.getElementById('cases').hidden`);
};

test('the chosen figures are kept under a name, and come back when the case is shown', async () => {
  await open('Plan.xlsx', bookBytes({ sheets: { Plan: sheetXml({ B1: 7, B2: 1100 }) } }));
  await dragCells([1, 2], [2, 2]);
  await openCases();
  assert.deepEqual([await value('cases-cells'), await value('cases-figures')], ['B1:B2', '7; 1100']);
  await keys('Enter');
  await until(`document.getElementById('cases-said').textContent === 'Give the case a name.'`);
  await hands.readRefusal();
  await write('Low');
  await keys('Enter');
  await until(`document.getElementById('cases-said').textContent === 'Low kept.'`);

  // In the note Enter makes a line; Ctrl+Enter keeps the case.
  await run(`document.getElementById('cases-note').focus()`);
  await write('first');
  await keys('Enter');
  await write('second');
  assert.match(await value('cases-note'), /first\nsecond/);
  await key('Enter', { ctrl: true });
  await until('__calvora.changes.length === 1 && __calvora.changes[0].what === "Case Low changed"');
  await keys('Escape');
  await pressCell(1, 2);
  await write('9');
  await keys('Enter');
  await openCases();
  await press('#cases-list button');
  await press('#cases-show');
  await until(`document.querySelector('#cases-list button').textContent === 'LowB1, B2Shown'`);
  assert.equal(await run(`qor.cell(__calvora.book.bookId, 0, 'B1').then(({ shown }) => shown)`), '7');
  await keys('Escape');
  await key('z', { ctrl: true });
  await until(`__calvora.changes[0].what !== 'Case Low shown'`);
  assert.equal(await run(`qor.cell(__calvora.book.bookId, 0, 'B1').then(({ shown }) => shown)`), '9');
});
