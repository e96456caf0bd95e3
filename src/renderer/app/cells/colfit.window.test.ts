/** Columns fitted in a new workbook by a double click on their edge, and beside a summary table, on screens of every scale. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startAtWork } from '../../../../test/program.ts';
import { newWorkbook } from '../../../xlsx/files/blank.ts';

const LIKELY = 'Excel may fit this column a little differently.';

/** By the screen's scale, device pixels: of the column fitted to "North West", and of the summary table's columns. */
const WIDTHS = [
  [1, 75, [95, 104]],
  [1.25, 90, [113, 122]],
  [1.5, 109, [138, 150]],
  [2, 143, [180, 192]],
] as const;

for (const [scale, fitted, summary] of WIDTHS) {
  test(`columns fit their words on a screen at ${scale * 100}%`, async t => {
    const { program, hands, open, leave } = await startAtWork({ scale });
    t.after(leave);
    const { run, until, keys, pressAt, pressCell, write, shown } = hands;
    await program.window.setSize(1100, 700);
    await open('Book.xlsx', newWorkbook());
    const rows = [
      ['Region', 'Amount', 'Ωmega', 'Ψ and more'],
      ['North West', '12345678901'],
      ['South', '99'],
    ];
    for (const [at, row] of rows.entries()) {
      await pressCell(at + 1, 1);
      for (const typed of row) {
        await write(typed);
        await keys('Tab');
      }
    }
    // A column widens by itself for what is typed, once that is in.
    await until(`!__calvora.editing && __calvora.grid.drawnText().B3 === '99'`);
    const widths = () =>
      run<number[]>(
        `__calvora.sheetView.layout.cols.filter(([first]) => first < 3).map(([, , px]) => Math.round(px * ${scale}))`,
      );
    const fit = async (col: number) => {
      const before = await run<string>('JSON.stringify(__calvora.sheetView.layout.cols)');
      const [x] = await hands.cellAt(1, col);
      const { width } = await run<{ width: number }>(`__calvora.grid.cellBox(1, ${col})`);
      const head = await run<number>(`document.getElementById('grid').getBoundingClientRect().top + 10`);
      await pressAt([x + width / 2, head], { clicks: 2 });
      await until(`JSON.stringify(__calvora.sheetView.layout.cols) !== ${JSON.stringify(before)}`);
    };
    await fit(1);
    assert.equal((await widths())[0], fitted);
    assert.equal(await shown('edit-note-text'), null);

    // Greek was not measured. It is said once.
    await fit(3);
    await until(`document.getElementById('edit-note-text').textContent === ${JSON.stringify(LIKELY)}`);
    await fit(4);
    await until(`document.getElementById('edit-note').hidden`);

    await run('__calvora.grid.chooseBlock({ top: 1, left: 1, bottom: 3, right: 2 }, { row: 1, col: 1 })');
    program.window.send('qor:menu-action', { action: 'summary-open' });
    await until(`!document.getElementById('summarer').hidden`);
    await keys('Enter');
    await until(`__calvora.sheets.length === 2 && __calvora.grid.drawnText().B6 === '12345679000'`);
    assert.deepEqual(await widths(), summary);
  });
}
