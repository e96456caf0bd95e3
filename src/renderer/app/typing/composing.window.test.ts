/** Words composed by an input method over the cells. */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { openPage, pageBook } from '../../../../test/pagewindow.ts';

const page = await openPage({ bytes: pageBook({ One: { A1: 1 } }), book: { composes: true } });
after(page.close);
await page.press('#open-workbook');
await page.until('__calvora.sheetView && __calvora.grid.visible');

test('a word is composed over the chosen cell and typed into it once it stands', async () => {
  const { driver } = page.window;
  const composed = `document.querySelector('.cell-composed:not([hidden])')?.textContent`;
  await page.pressCell(2, 2);
  await driver.compose('か');
  await driver.compose('かな');
  await page.until(`${composed} === 'かな'`);
  assert.equal(await page.run('__calvora.editing'), null);
  await driver.type('仮名');
  await page.until(`document.activeElement.id === 'cell-editor' && document.activeElement.value === '仮名'`);
  assert.equal(await page.run(`${composed} ?? null`), null);
  // The next word is composed in the cell's own box.
  await driver.compose('も');
  await driver.type('も');
  await page.keys('Enter');
  await page.until(`__calvora.grid.drawnText().B2 === '仮名も'`);
  // Text that comes without keys, and keys themselves.
  await driver.type('👍🏽');
  await page.until(`document.activeElement.value === '👍🏽'`);
  await page.keys('Enter', 'a', 'b', 'Enter');
  await page.until(`__calvora.grid.drawnText().B4 === 'ab'`);
});
