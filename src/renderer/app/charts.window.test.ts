/** A chart on a sheet, in the whole program: it follows what is typed, and its picture stays until the new one comes. */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { sheetXml } from '../../../test/book.ts';
import { AXIS_IDS, CHART_HERE, chartParts, chartXml, controlParts, seriesXml } from '../../../test/charts.ts';
import { bookBytes } from '../../../test/package.ts';
import { startAtWork } from '../../../test/program.ts';

const series = seriesXml(0, { cells: 'Costs!$A$1:$A$3', name: 'Costs!$A$4' });
const BOOK = bookBytes({
  sheets: { Costs: sheetXml({ A1: 4, A2: 8, A3: 2, A4: 'Sales' }, CHART_HERE) },
  parts: chartParts(chartXml(`<c:barChart>${series}${AXIS_IDS}</c:barChart>`, { last: '<c:spPr/>' })),
});

const { hands, open, leave } = await startAtWork();
after(leave);

test('a typed number, a hidden row and the undo of each redraw the chart, which is never empty meanwhile', async () => {
  const { run, until, pressCell, write, keys, key } = hands;
  await open('Charts.xlsx', BOOK);
  const bars = `Array.from(document.querySelectorAll('.g-chart rect')).slice(1).map(bar => Number(bar.getAttribute('height')))`;
  const shares = `${bars}.map((height, at, all) => Math.round(100 * height / all[0])).join()`;
  await until(`${shares} === '100,200,50'`);

  await run(`void (() => {
    globalThis.emptied = 0;
    new MutationObserver(() => {
      if (document.querySelector('.g-chart:empty') || !document.querySelector('.g-chart')) globalThis.emptied++;
    }).observe(document.getElementById('grid'), { childList: true, subtree: true });
  })()`);
  await pressCell(2, 1);
  await write('4');
  await keys('Enter');
  await until(`${shares} === '100,100,50'`);
  await key('z', { ctrl: true });
  await until(`${shares} === '100,200,50'`);
  await pressCell(2, 1);
  await run(`document.querySelector('[data-action="rows-hide"]').click()`);
  await until(`${shares} === '100,50'`);
  assert.equal(await run('globalThis.emptied'), 0);

  // The bar speaks of what is chosen.
  const held = `document.getElementById('cellbar-text').textContent`;
  await pressCell(1, 1);
  await until(`${held} === '4'`);
  await hands.press('.g-chart');
  await until(`${held} === ''`);
  await pressCell(1, 1);
  await until(`${held} === '4'`);
});

test('a drop-down of a form is pressed and chosen from, and its cell has the number', async () => {
  const list = '<x:FmlaLink>$A$5</x:FmlaLink><x:FmlaRange>$A$1:$A$3</x:FmlaRange><x:Sel>1</x:Sel>';
  const sheets = { Costs: sheetXml({ A1: 4, A2: 8, A3: 2 }, CHART_HERE) };
  await open('Form.xlsx', bookBytes({ sheets, parts: controlParts('Drop', list) }));
  await hands.press('[data-control]');
  await hands.until(`document.activeElement.closest('#pick-menu') && document.activeElement.textContent === '4'`);
  await hands.keys('ArrowDown', 'Enter');
  await hands.until(`__calvora.grid.drawnText().A5 === '2'`);
  await hands.until(`document.querySelector('[data-control]').textContent === '8'`);
  // Two quick presses are two, and none of them opens the cell below.
  await hands.press('[data-control]', { clicks: 2 });
  assert.equal(await hands.run('__calvora.editing'), null);
});

test('a control that sets no cell here says so as it is pressed', async () => {
  for (const [type, says] of [
    ['Checkbox', 'Nothing is linked to this control'],
    ['Radio', 'Option buttons are only shown here.'],
  ]) {
    const sheets = { Costs: sheetXml({ A1: 4 }, CHART_HERE) };
    await open(`${type}.xlsx`, bookBytes({ sheets, parts: controlParts(type!, '') }));
    await hands.press('[data-control]');
    await hands.until(`document.getElementById('edit-note').textContent.includes(${JSON.stringify(says)})`);
  }
});
