/** The sift buttons on a list's headings, in the whole program. */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { sheetXml } from '../../../../test/book.ts';
import { bookBytes } from '../../../../test/package.ts';
import { startAtWork } from '../../../../test/program.ts';

const { program, hands, open, leave } = await startAtWork();
after(leave);

test('a heading has its sift button at every zoom', async () => {
  const { key, pressCell, until } = hands;
  const list = sheetXml({ A1: 'Town', B1: 'Sold', A2: 'Ayr', B2: 3, A3: 'Ely', B3: 5 });
  await open('List.xlsx', bookBytes({ sheets: { List: list } }));
  await pressCell(2, 1);
  await key('l', { ctrl: true, shift: true });
  const haveButtons = () => until(`document.querySelectorAll('#sift-arrows button').length === 2`);
  await haveButtons();
  for (const [way, steps, height] of [
    ['zoom-out', 5, 10],
    ['zoom-in', 15, 40],
  ] as const) {
    for (let step = 0; step < steps; step++) program.window.send('qor:menu-action', { action: way });
    await until(`document.querySelector('.g-cell[data-ref="A2"]')?.offsetHeight === ${height}`);
    await haveButtons();
  }
});

test('a condition that cannot be is said, and the menu keeps what was typed', async () => {
  const { keys, press, run, until, write } = hands;
  await open('Figures.xlsx', bookBytes({ sheets: { List: sheetXml({ A1: 'Sold', A2: 3, A3: 5.5, A4: 7 }) } }));
  await hands.pressCell(1, 1);
  await hands.key('l', { ctrl: true, shift: true });
  for (const [condition, typed, says] of [
    ['equal', '5,5', 'Decimals take a point here: 5.5.'],
    ['top', '0.5', 'Keep between 1 and 500 of them.'],
  ] as const) {
    await until(`document.querySelector('#sift-arrows button')`);
    await press('#sift-arrows button');
    await until(`document.getElementById('sift-op')`);
    await run(`document.getElementById('sift-op').value = '${condition}'`);
    await press('#sift-val');
    await write(typed);
    await keys('Enter');
    await until(`document.getElementById('edit-note-text').textContent === '${says}'`);
    assert.equal(await run(`document.getElementById('sift-val').value`), typed);
    await keys('Escape');
  }
});
