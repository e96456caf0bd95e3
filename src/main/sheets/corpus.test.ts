/**
 * Real workbooks shown: every question about every sheet is answered, and after any mix of changes what is kept up shows
 * what reading the workbook anew would show.
 */

import assert from 'node:assert/strict';
import { mixStep, randomFrom } from '../../../test/mixes.ts';
import { cellNamed } from '../../../test/places.ts';
import { readThrough } from '../../../test/reading.ts';
import { corpusTest } from '../../../test/shared.ts';
import { viewOver } from '../../../test/views.ts';
import { openRail } from '../../xlsx/rail/index.ts';
import { colName } from '../../xlsx/read/sheet.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import {
  cellDetail,
  chartAt,
  editTextOf,
  errorChecksOf,
  jumpFrom,
  lastCellOf,
  type PreparedView,
  pictureAt,
  prepare,
  regionAround,
  sheetRows,
  sheetView,
  tabColourOf,
  totalsOf,
  traceOf,
  warningsIn,
} from './index.ts';

/**
 * Only files whose place divides by this are read: 12 takes places 0, 12, 24, and 1 takes every
 * file. With 0 or a word the remainder is NaN, no file is read, and the closing asserts fail.
 */
const EVERY = Number(process.env['CALVORA_EVERY'] ?? 12);

corpusTest('every sheet of real workbooks is answered', files => {
  let sheets = 0;
  let cells = 0;
  for (const [place, file] of files.entries()) {
    if (place % EVERY !== 0) continue;
    const book = openWorkbook(file.read());
    if (!book.ok) continue;
    const shown = prepare(book);
    for (const { index, name, type } of book.sheets) {
      const view = sheetView(shown, index, 1.5);
      assert.equal(view.ok, type === 'worksheet', `${file.name} ${name}`);
      if (!view.ok) continue;
      sheets++;
      const last = lastCellOf(shown, index);
      // With a last row of 500 the windows are 1 to 128 and 400 to 527. On a sheet of 101 rows or
      // fewer both start at row 1, so its cells are counted twice.
      for (const first of [1, Math.max(1, last.row - 100)]) {
        for (const [, line] of sheetRows(shown, index, first, first + 127)) cells += line.length;
      }
      // The number handed on is the place among things of all kinds, so pictures and charts are
      // sorted out inside the loop; filtering first would shift it.
      for (const [n, { kind }] of view.things.slice(0, 20).entries()) {
        if (kind === 'picture') pictureAt(shown, index, n);
        if (kind !== 'chart') continue;
        const drawn = chartAt(shown, index, n, 360, 216);
        if (!drawn.ok) assert.match(drawn.why, /^This chart is a kind this version does not draw yet/);
      }
    }
  }
  console.log(`${sheets} sheets, ${cells} cells shown`);
  assert.ok(sheets > 0 && cells > 0);
});

/** What is shown of a sheet at a few places. */
function seen(shown: PreparedView, index: number, row: number, col: number): unknown {
  // Column 2 and row 5 give B5. Columns past 26 are held at Z, while the jump and the region below
  // still take the real column.
  const ref = String.fromCharCode(64 + Math.min(col, 26)) + row;
  const whole = { top: 1, left: 1, bottom: 1_048_576, right: col + 3 };
  return {
    layout: sheetView(shown, index, 1.5),
    rows: sheetRows(shown, index, Math.max(1, row - 40), row + 40),
    detail: cellDetail(shown, index, cellNamed(ref)),
    edit: editTextOf(shown, index, cellNamed(ref)),
    down: jumpFrom(shown, index, row, col, 'down'),
    region: regionAround(shown, index, row, col),
    last: lastCellOf(shown, index),
    totals: readThrough(totalsOf(shown, index, whole)),
    tab: tabColourOf(shown, index),
  };
}

corpusTest('what is kept up with changes is what reading the workbook anew shows', files => {
  const seed = Number(process.env['CALVORA_SEED'] ?? 3);
  let compared = 0;
  for (const [place, file] of files.entries()) {
    // Seed 3 with the usual 12 takes places 3, 39, 75.
    if (place % (EVERY * 3) !== seed % (EVERY * 3)) continue;
    // Each file has its own run of chances, so a failure comes back with the same seed whatever
    // the other files did.
    const random = randomFrom(seed + place);
    const book = openWorkbook(file.read());
    if (!book.ok || book.readOnly) continue;
    const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 } });
    const view = viewOver(rail, book);
    for (let step = 0; step < 12; step++) {
      const made = mixStep(random).make(rail, random);
      const standing = rail.list();
      if (random.below(4) === 0 && standing.length > 0) {
        const { id } = standing[0]!;
        if (rail.undoProblem(id) === null) rail.undo(id);
      }
      // Comes after both the change and the undo, so that one comparison covers the two together.
      view.refresh();
      const sheets = view.book().sheets.filter(({ type }) => type === 'worksheet');
      // Any worksheet may be picked, not just the changed one, so effects that reach across sheets
      // are compared too.
      const { index } = random.pick(sheets);
      const entry = made?.ok === true && made.entry && 'row' in made.entry ? made.entry : null;
      // A missing, zero or non-numeric row falls back to 5.
      const [row, col] = [Number(entry?.row ?? 5) || 5, random.below(8) + 1];
      const anew = seen(prepare(view.book()), index, row, col);
      assert.deepEqual(seen(view.shown(), index, row, col), anew, `${file.name}, sheet ${index}, step ${step}`);
      compared++;
    }
    if (random.below(2) === 0) readThrough(errorChecksOf(view.shown(), 0));
  }
  console.log(`${compared} states compared`);
  assert.ok(compared > 0);
});

/** Rows whose green triangles the grid asks for at a time. */
const BLOCK = 2000;
/** So many formulas of a sheet are traced, of sheets that are gone through quickly. */
const TRACED = 3;
const MOST_ROWS = 5000;

corpusTest('every green triangle is listed, and arrows from and to the same formulas agree', files => {
  let warned = 0;
  let traced = 0;
  for (const [place, file] of files.entries()) {
    if (place % EVERY !== 0) continue;
    const book = openWorkbook(file.read());
    if (!book.ok) continue;
    const shown = prepare(book);
    for (const { index, name, type } of book.sheets) {
      if (type !== 'worksheet') continue;
      const { row: rows } = lastCellOf(shown, index);
      const triangles = [];
      // The step must not exceed the rows warningsIn looks at in one call, also 2000, or the rows
      // past that would be missing from the list.
      for (let top = 1; top <= rows; top += BLOCK) {
        triangles.push(...warningsIn(shown, index, { top, left: 1, bottom: top + BLOCK - 1, right: 16_384 }));
      }
      // The blocks have to be asked for first: errorChecksOf keeps its whole list, and warningsIn
      // would then filter that list instead of working out each row by itself.
      assert.deepEqual(readThrough(errorChecksOf(shown, index)), triangles, `${file.name} ${name}`);
      warned += triangles.length;

      if (rows > MOST_ROWS) continue;
      const formulas = sheetRows(shown, index, 1, rows)
        .flatMap(([row, cells]) => cells.map(cell => `${colName(cell[0])}${row}`))
        .filter(ref => cellDetail(shown, index, cellNamed(ref))?.formula);
      // Ten formulas give a step of 4 and places 0, 4 and 8, never more than three. Without
      // formulas the step is 0, but the filter then has nothing to test.
      const every = Math.ceil(formulas.length / TRACED);
      for (const ref of formulas.filter((_, at) => at % every === 0)) {
        const reads = readThrough(traceOf(shown, index, cellNamed(ref), 'reads'));
        // A cell that another's formula spills into shows a formula but has none of its own, so
        // its trace is empty and it is passed over, like formulas that read nothing on this sheet.
        if (!reads.ok || reads.cells[0] === undefined) continue;
        // The far corner of the first area is traced back, so an area cut short on the way back
        // would be noticed.
        const { bottom, right } = reads.cells[0];
        const readers = readThrough(traceOf(shown, index, cellNamed(`${colName(right)}${bottom}`), 'readBy'));
        assert.ok(readers.ok);
        const back = readers.cells.some(({ top, left }) => `${colName(left)}${top}` === ref);
        assert.ok(back, `${file.name} ${name}: ${ref} reads ${colName(right)}${bottom}`);
        traced++;
      }
    }
  }
  console.log(`${warned} warnings, ${traced} formulas traced`);
  assert.ok(warned > 0 && traced > 0);
});
