/** What is typed on after a refusal, before anybody can have seen it: wherever the text stands that was refused. */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type DrivenPage, openPage, pageBook } from '../../../../test/pagewindow.ts';

const NO = { ok: false, why: 'Not here.' } as const;

let page: DrivenPage;

before(async () => {
  page = await openPage({
    bytes: pageBook({ Budget: { A1: 1, B1: 2 }, Notes: { A1: 'Words' } }),
    menu: true,
    answers: own => ({
      ...own,
      noteAt: () => ({ ok: true, note: null, author: '', why: null }) as never,
      note: () => NO as never,
      width: () => NO as never,
      books: () => NO as never,
      placeNamed: () => ({ ...NO, known: true }) as never,
      renameSheet: () => NO as never,
      paste: () => NO as never,
      type: (...sent) => (sent[3] === '99' ? (NO as never) : own.type!(...sent)),
    }),
  });
  await page.press('#open-workbook');
  await page.until('__calvora.sheetView && __calvora.grid.visible');
});
after(() => page.close());

const said = (words: string) =>
  page.until(`[...document.querySelectorAll('#edit-note-text, #noter-said')]
    .some(one => one.getClientRects().length > 0 && one.textContent === ${JSON.stringify(words)})`);

test('what is typed on after a refusal changes no form, and is counted', async () => {
  const action = (name: string) => () => page.window.send('qor:menu-action', { action: name });
  for (const [box, open, ctrl] of [
    ['noter-words', action('note-open'), true],
    ['fmt-width-input', action('fmt-width'), false],
    ['money-seek-goal', action('money-seek'), false],
    ['cellbar-ref', () => page.press('#cellbar-ref'), false],
    ['tab-rename', () => page.press('#sheet-tabs [data-index="0"]', { clicks: 2 }), false],
    ['cell-editor', () => page.write('9'), false],
  ] as const) {
    await page.pressCell(2, 2);
    await open();
    await page.until(`document.activeElement.id === '${box}'`);
    await page.run(`document.activeElement.value = ''`);
    await page.write('99');
    const held = `document.activeElement.id + ' ' + document.activeElement.value`;
    const typed = await page.run(held);
    await page.key('Enter', { ctrl });
    await page.until(`document.activeElement.id === '${box}' && document.documentElement.dataset.busy === undefined`);
    await page.write('5');
    await page.keys('Backspace', 'Enter', '6', 'ArrowDown');
    await page.key('v', { ctrl: true });
    assert.equal(await page.run(held), typed, box);
    await said('Not here. 6 presses after it were left out.');
    assert.equal(await page.run('__calvora.changes.length'), 0, box);
    // Who has read it mends what stands there.
    if (box === 'noter-words') {
      await page.readRefusal();
      await page.write('9');
      assert.equal(await page.run(held), `${typed}9`);
    }
    await page.keys('Escape', 'Escape');
  }
});
