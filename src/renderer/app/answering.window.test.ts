/** A workbook whose answers take long: a line says how far they are, Escape puts the rest off, and F9 goes on. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bookBytes } from '../../../test/package.ts';
import { CALC, openPage } from '../../../test/pagewindow.ts';
import type { ChangeAnswer } from '../../bridge/types.ts';

const WORKING = { ...CALC, working: true };

test('answers on their way are told of, ended by Escape and gone on with by F9', async t => {
  let [done, asked] = [0, 0];
  const page = await openPage({
    bytes: bookBytes({ sheets: { One: '<worksheet><sheetData/></worksheet>' } }),
    book: { calc: WORKING },
    answers: own => ({
      workOn: async () => {
        asked++;
        await new Promise(resolve => setTimeout(resolve, 20));
        if (done < 1) return { done, made: null };
        const made = (await own.undoAll!(1)) as ChangeAnswer;
        return { done, made: { ...made, calc: { ...CALC, left: 'One is left.' } } };
      },
    }),
  });
  t.after(page.close);
  await page.press('#open-workbook');
  await page.until('__calvora.sheetView && __calvora.grid.visible');
  const says = `document.getElementById('edit-note-text').textContent`;
  done = 0.4;
  await page.until(`${says} === '40% of the formulas are worked out. Escape stops.'`);
  await page.keys('Escape');
  await page.until(`document.getElementById('edit-note').hidden`);
  assert.equal(await page.shown('calc-state'), 'Answers wait — F9');
  const before = asked;
  await page.run('new Promise(resolve => setTimeout(resolve, 100))');
  assert.ok(asked <= before + 1);
  page.window.send('qor:menu-action', { action: 'work-out-now' });
  await page.until(`${says}.startsWith('40%')`);
  assert.equal(await page.shown('calc-state'), null);
  done = 1;
  await page.until(`document.getElementById('edit-note').hidden`);
  assert.equal(await page.run(`document.getElementById('book-left').textContent`), 'One is left.');
});
