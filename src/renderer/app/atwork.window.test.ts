/** What a person sees while an answer takes long. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openPage, pageBook } from '../../../test/pagewindow.ts';

/** The main process hears nothing meanwhile. */
const work = (milliseconds: number): void => {
  for (const until = performance.now() + milliseconds; performance.now() < until; );
};

test('what is worked on for longer than a second is said in the foot, and no question to the person is', async () => {
  const page = await openPage({
    bytes: pageBook({ One: { A1: 1 } }),
    answers: own => ({
      ...own,
      type: (...given) => {
        work(2000);
        return own.type!(...given);
      },
      save: async () => {
        await new Promise(resolve => setTimeout(resolve, 2000));
        return { saved: true, says: 'Saved.', dirty: false };
      },
    }),
  });
  const { run, until, press, pressCell, write, keys } = page;
  try {
    await press('#open-workbook');
    await until('__calvora.sheetView');
    await run(`(() => {
      const foot = document.getElementById('at-work');
      window.said = [];
      new MutationObserver(() => said.push(foot.hidden ? null : foot.textContent)).observe(foot, { attributes: true });
    })()`);
    await pressCell(2, 1);
    await write('5');
    await keys('Enter');
    await until(`__calvora.grid.drawnText().A2 === '5'`);
    assert.deepEqual(await run('said'), ['Working…', null]);
    await press('#save');
    await until(`document.getElementById('edit-note-text').textContent === 'Saved.'`);
    assert.deepEqual(await run('said'), ['Working…', null]);
  } finally {
    await page.close();
  }
});

test('whether a cell can be typed into is asked once the cells are there', async () => {
  const page = await openPage({ bytes: pageBook({ One: { A1: 1 } }) });
  try {
    await page.press('#open-workbook');
    await page.until('__calvora.check');
    const asked = page.asked.map(([name]) => name).filter(name => name === 'rows' || name === 'checkCell');
    assert.equal(asked[0], 'rows');
  } finally {
    await page.close();
  }
});
