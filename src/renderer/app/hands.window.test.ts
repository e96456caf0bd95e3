/** What people need whose window is small, or who work with a touchpad, with the keyboard alone or with their ears. */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { sheetXml } from '../../../test/book.ts';
import { bookBytes } from '../../../test/package.ts';
import { startAtWork } from '../../../test/program.ts';

const { program, hands, open, leave } = await startAtWork();
after(leave);
const { run, until, pressCell, dragCells, key } = hands;

await program.window.setSize(900, 600);
const line = (row: number, name: string, owed: string): string =>
  `<row r="${row}"><c r="A${row}" t="str"><v>${name}</v></c><c r="B${row}" ${owed}</v></c></row>`;
const RELATED = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const ROWS = [line(1, 'Name', 't="str"><v>Owed'), line(2, 'Ann', '><v>5'), line(3, 'Bob', '><v>7')].join('');
const LONG = 'W'.repeat(31);
const RULE =
  '<dataValidations count="1"><dataValidation type="whole" operator="greaterThan" showInputMessage="1" promptTitle="Owed" prompt="In pounds" sqref="B3"><formula1>0</formula1></dataValidation></dataValidations>';
const SHEET = `<worksheet xmlns:r="${RELATED}"><sheetFormatPr defaultRowHeight="15"/><sheetData>${ROWS}</sheetData>${RULE}</worksheet>`;
await open(
  'List.xlsx',
  bookBytes({ sheets: { One: SHEET, Two: sheetXml({ A1: 5 }), [LONG]: sheetXml({ A1: 'W'.repeat(900) }) } }),
);

test('in a small window the sheet ends where a panel begins', async () => {
  program.window.send('qor:menu-action', { action: 'changes' });
  await until(`!document.getElementById('changes').hidden`);
  const meets = `document.getElementById('grid').getBoundingClientRect().right <=
    document.getElementById('changes').getBoundingClientRect().left`;
  assert.equal(await run(meets), true);
  program.window.send('qor:menu-action', { action: 'changes' });
  await until(`document.getElementById('changes').hidden`);
});

test('the panels name each cell in full, and a long text leaves room for others', async () => {
  for (const _ of [1, 2]) await key('PageDown', { ctrl: true });
  await until('__calvora.sheet === 2');
  await hands.keys('ArrowDown', '7', 'Enter', 'ArrowUp', 'ArrowUp');
  const action = (name: string) => program.window.send('qor:menu-action', { action: name });
  const fits = `[...document.querySelectorAll('.cv-change-where')]
    .filter(one => one.getClientRects().length).map(one => one.scrollWidth <= one.clientWidth).join()`;
  action('changes');
  await until(`${fits} === 'true'`);
  action('changes');
  action('watch-toggle');
  action('watch-add');
  await until(`${fits} === 'true'`);
  await until(`document.querySelector('.cv-watch-shown').offsetHeight < 120`);
  action('watch-toggle');
  action('undo-all');
  await until('__calvora.changes.length === 0');
  for (const _ of [1, 2]) await key('PageUp', { ctrl: true });
  await until('__calvora.sheet === 0');
});

test('a menu that a key opened shows what Enter presses', async () => {
  await pressCell(2, 1);
  await key('-', { ctrl: true });
  await until(`__calvora.linesMenu === 'cell'`);
  const look = (item: string) => `getComputedStyle(${item}).backgroundColor`;
  const others = `document.querySelector('#lines-menu button:not(:focus)')`;
  assert.equal(await run(`${look('document.activeElement')} !== ${look(others)}`), true);
  await key('Escape');
});

test('two fingers zoom by steps, as a wheel does', async () => {
  const wheel = (deltaY: number, times: number) =>
    run(`for (let at = 0; at < ${times}; at++) document.getElementById('grid').dispatchEvent(
      new WheelEvent('wheel', { deltaY: ${deltaY}, ctrlKey: true, bubbles: true, cancelable: true }))`);
  const zoom = () => run(`document.getElementById('zoom-value').textContent`);
  await wheel(-12, 8);
  assert.equal(await zoom(), '100%');
  await wheel(-12, 1);
  await until(`document.getElementById('zoom-value').textContent === '110%'`);
  await wheel(120, 1);
  await until(`document.getElementById('zoom-value').textContent === '100%'`);
});

test('a bundle is folded, and a block is read out, without a mouse', async () => {
  await dragCells([2, 1], [3, 1]);
  await until(`document.getElementById('cell-spoken').textContent === 'A2:A3 chosen. A2: Ann'`);
  await key('ArrowRight', { alt: true, shift: true });
  await until('__calvora.changes.length === 1');
  await pressCell(3, 2);
  const fold = () => program.window.send('qor:menu-action', { action: 'bundle-fold' });
  fold();
  await until(`!__calvora.grid.drawnText().A2 && __calvora.grid.drawnText().A1`);
  fold();
  await until(`__calvora.grid.drawnText().A2 === 'Ann'`);
  await pressCell(9, 2);
  fold();
  await until(`document.getElementById('edit-note-text').textContent === 'The chosen cell is in no bundle.'`);
});

test('whoever listens hears the sheet that is gone to, what a cell carries and which thing is chosen', async () => {
  const spoken = (says: string) =>
    until(`document.getElementById('cell-spoken').textContent === ${JSON.stringify(says)}`);
  await pressCell(3, 1);
  await key('F2', { shift: true });
  await until(`document.activeElement.id === 'noter-words'`);
  await hands.write('Ask');
  await key('Enter', { ctrl: true });
  await spoken('A3: Bob, with a note');
  await key('ArrowRight');
  await spoken('B3: 7. Owed: In pounds');
  await key('ArrowLeft');
  await key('PageDown', { ctrl: true });
  await spoken('Two. A1: 5');
  await key('ArrowDown');
  await spoken('A2: empty');
  await key('PageUp', { ctrl: true });
  await spoken('One. A3: Bob, with a note');
  await dragCells([1, 1], [3, 2]);
  await key('F1', { alt: true });
  await spoken('Chart 1 chosen');
  await key('Escape');
  await spoken('A1:B3 chosen. A1: Name');
  await key('z', { ctrl: true });
  await key('z', { ctrl: true });
  await until('__calvora.changes.every(change => !/Chart|note/i.test(change.what))');
});

test('a chart over a heading hides its sift button', async () => {
  const buttons = `document.querySelectorAll('.cv-sift-arrow').length`;
  await pressCell(2, 2);
  await key('l', { ctrl: true, shift: true });
  await until(`${buttons} === 2`);
  await dragCells([1, 1], [3, 2]);
  program.window.send('qor:menu-action', { action: 'chart-column' });
  await until(`__calvora.grid.chosenThing()?.kind === 'chart' && document.querySelector('.g-thing')`);
  const { left, top } = await run<{ left: number; top: number }>(`(() => {
    const { left, top } = document.querySelector('.g-thing').getBoundingClientRect();
    return { left, top };
  })()`);
  const [x, y] = await hands.cellAt(1, 2);
  const { mouse } = program.window.driver;
  await mouse({ kind: 'move', x: left + 20, y: top + 20 });
  await mouse({ kind: 'down', x: left + 20, y: top + 20, clicks: 1 });
  await mouse({ kind: 'move', x: x + 30, y: y + 30 });
  await mouse({ kind: 'move', x, y });
  await mouse({ kind: 'up', x, y, clicks: 1 });
  await until(`${buttons} < 2`);
});

test('drawings stand for words that do not fit, also after a workbook that is open to read only', async () => {
  const sheets = { One: sheetXml({ A1: 5 }) };
  await open('First.xlsx', bookBytes({ sheets }));
  await key('w', { ctrl: true });
  await until(`!document.getElementById('start').hidden`);
  const template = 'application/vnd.openxmlformats-officedocument.spreadsheetml.template.main+xml';
  await open('Form.xltx', bookBytes({ sheets, type: template }));
  assert.equal(await hands.shown('tab-cells'), null);
  await open('Plain.xlsx', bookBytes({ sheets }));
  await until(`document.querySelector('#format-bar.is-brief')?.getClientRects().length`);
});
