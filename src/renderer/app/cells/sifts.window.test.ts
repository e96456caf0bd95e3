/** The sift buttons on a list's headings, in the whole program. */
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
