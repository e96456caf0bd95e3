/** Tick boxes in the whole program: put on by the button, pressed with the mouse and with Space, wherever they are drawn. */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { startAtWork } from '../../../../test/program.ts';
import { newWorkbook } from '../../../xlsx/files/blank.ts';

const { program, hands, open, leave } = await startAtWork();
const { run, until, press, pressCell, key, keys } = hands;
before(() => open('Jobs.xlsx', newWorkbook()));
after(leave);

const choose = (action: string) => program.window.send('qor:menu-action', { action });
const box = (ref: string) => `.g-cell[data-ref="${ref}"] .g-tickbox`;
const isTicked = (ref: string, ticked: boolean) =>
  until(`document.querySelector(${JSON.stringify(box(ref))})?.matches('.g-ticked') === ${ticked}`);

test('a box answers the mouse and Space, and a formula follows', async () => {
  await run('__calvora.grid.chooseBlock({ top: 1, left: 1, bottom: 3, right: 1 }, { row: 1, col: 1 })');
  choose('ticks-on');
  await isTicked('A3', false);
  await pressCell(1, 2);
  await hands.write('=COUNTIF(A1:A3,TRUE)');
  await keys('Enter');
  await press(box('A2'));
  await isTicked('A2', true);
  await until(`__calvora.grid.drawnText().B1 === '1'`);
  await key(' ');
  await isTicked('A2', false);
  assert.equal(await run('__calvora.editing'), null);
  // Quicker than the first press is answered.
  await press(box('A2'), { clicks: 2 });
  await press(box('A3'));
  await isTicked('A3', true);
  await isTicked('A2', false);

  // A text being typed goes in, and the press counts.
  await pressCell(5, 2);
  await hands.write('7');
  await press(box('A1'));
  await isTicked('A1', true);
  await until(`__calvora.grid.drawnText().B5 === '7'`);

  await pressCell(4, 1);
  await hands.write('=A3');
  await keys('Enter');
  await until(`__calvora.grid.selected().ref === 'A5'`);
  await run('__calvora.grid.chooseBlock({ top: 4, left: 1, bottom: 4, right: 1 }, { row: 4, col: 1 })');
  choose('ticks-on');
  await isTicked('A4', true);
  await press(box('A4'));
  await until(
    `document.getElementById('edit-note-text').textContent.startsWith('A4 works its tick out with a formula')`,
  );
});

test('a box is hit where it is drawn: pinned, small, large and split', async () => {
  const turns = async () => {
    await press(box('A2'));
    await isTicked('A2', true);
    await press(box('A2'));
    await isTicked('A2', false);
  };
  await pressCell(3, 2);
  choose('pin-here');
  await until('__calvora.grid.partsDrawn().pinned.rows > 0');
  await turns();
  choose('unpin');
  await until('__calvora.grid.partsDrawn().pinned.rows === 0');
  for (const [way, steps, height] of [
    ['zoom-out', 5, 10],
    ['zoom-in', 15, 38],
  ] as const) {
    for (let step = 0; step < steps; step++) choose(way);
    await until(`document.querySelector('.g-cell[data-ref="A2"]')?.offsetHeight === ${height}`);
    await turns();
  }
  await pressCell(4, 3);
  choose('split-here');
  await until('__calvora.grid.partsDrawn().split !== null');
  await turns();
});
