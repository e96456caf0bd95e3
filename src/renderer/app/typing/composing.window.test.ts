/** Words composed by an input method over the cells. */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { openPage, pageBook } from '../../../../test/pagewindow.ts';

/** The answers to what is typed and to names that are held back; null while all are given at once. */
let held: (() => void)[] | null = null;
const late = async (answer: unknown): Promise<never> => {
  if (held !== null) await new Promise<void>(resolve => held!.push(resolve));
  return answer as never;
};
const answered = (): void => {
  const waiting = held!;
  held = null;
  for (const answer of waiting) answer();
};

const page = await openPage({
  bytes: pageBook({ One: { A1: 1 }, Two: {} }),
  book: { composes: true },
  answers: own => ({
    ...own,
    type: (...sent) => late(own.type!(...sent)),
    placeNamed: (...sent) => late(own.placeNamed!(...sent)),
  }),
});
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

const typed = '__calvora.changes.map(({ sheet, ref, now }) => [sheet, ref, now].join(" ")).sort()';

test('words composed while a value is on its way come whole, in their order, into the cells they are for', async () => {
  const { driver } = page.window;
  const before = await page.run<string[]>(typed);
  await page.pressCell(2, 3);
  held = [];
  await page.keys('1', 'Enter');
  await page.until(`document.documentElement.matches('[data-busy]')`);
  await driver.compose('か');
  await driver.compose('かな');
  await driver.type('仮名');
  await page.keys('2', 'Enter');
  // The answer comes in the middle of this word.
  await driver.compose('も');
  answered();
  await new Promise(resolve => setTimeout(resolve, 200));
  await driver.compose('もじ');
  await driver.type('文字');
  await page.keys('Enter');
  await page.until(`__calvora.changes.length === ${before.length + 3} && !__calvora.editing`);
  const now = await page.run<string[]>(typed);
  assert.deepEqual(
    now.filter(one => !before.includes(one)),
    ['0 C2 1', '0 C3 仮名2', '0 C4 文字'],
  );
});

test('a word composed in a box that the answer leaves is for the cell that comes', async () => {
  const { driver } = page.window;
  await page.press('#cellbar-ref');
  await page.write('Two!B7');
  held = [];
  await page.key('Enter');
  await page.until(`document.documentElement.matches('[data-busy]')`);
  await driver.compose('か');
  answered();
  await new Promise(resolve => setTimeout(resolve, 200));
  await driver.compose('かな');
  await driver.type('仮名');
  await page.keys('Enter');
  await page.until(`${typed}.includes('1 B7 仮名')`);
});

test('whoever gives up waiting for a value types on', async () => {
  await page.pressCell(3, 4);
  held = [];
  await page.keys('5', 'Enter', 'Escape', 'Escape', '6', 'Enter');
  answered();
  await page.until(`${typed}.includes('1 D3 6') && !__calvora.editing`);
});
