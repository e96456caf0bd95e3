/**
 * Real workbooks under the tools that write beside a person's figures, what-if tables and saved cases: each tool runs on ten
 * lists that suit it, tables follow their input cells beside new ones, and cases nobody touched keep every byte.
 */

import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import type { ToolFigures } from '../src/bridge/types.ts';
import type { Session } from '../src/main/session/index.ts';
import { blockCells, regionAround } from '../src/main/sheets/index.ts';
import { formulasIn } from '../src/xlsx/formula/reads.ts';
import { partText } from '../src/xlsx/read/parts.ts';
import type { Area } from '../src/xlsx/read/types.ts';
import { cellRef, colName, colNumber } from '../src/xlsx/read/view.ts';
import { savedBook, takenBack } from './changedbook.ts';
import { blockNamed, cellNamed } from './places.ts';
import { why } from './refusals.ts';
import { sessionOver } from './session.ts';
import { corpusTest } from './shared.ts';

/**
 * Gives the sessions paths to work under. The workbooks themselves come as bytes from `read()`,
 * and the folder goes when the tests are over.
 */
const folder = mkdtempSync(join(tmpdir(), 'calvora-'));
after(() => rmSync(folder, { recursive: true, force: true }));

/** The filled blocks of a workbook with a few rows to them. */
function* listsIn(session: Session): Generator<{ readonly index: number; readonly area: Area }> {
  // The search is lazy: the next block is looked for only when the caller asks for it. The test
  // below has undone its tools by then, so a block is always measured on the sheet as it was
  // opened.
  for (const { index, type } of session.prep.book.sheets) {
    const sheet = type === 'worksheet' ? session.prep.reader.sheet(index) : null;
    const seen: Area[] = [];
    // The limit is 200 rows that the sheet holds, not row number 200; rows left out of the file do
    // not count.
    for (const { r: row } of sheet?.rows.slice(0, 200) ?? []) {
      for (let col = 1; col <= 12; col++) {
        // Without this, every cell of a block would find the same block again. Small blocks are
        // remembered too, so they are measured just once.
        if (seen.some(area => row >= area.top && row <= area.bottom && col >= area.left && col <= area.right)) continue;
        const area = regionAround(session.prep, index, row, col);
        seen.push(area);
        // A difference of 3 means at least four rows, for instance rows 1 to 4.
        if (area.bottom - area.top >= 3) yield { index, area };
      }
    }
  }
}

/** What each tool is given, and how many columns it takes; the last of a list, which have room beside them. */
const TOOLS: readonly (readonly [tool: string, columns: number, given: ToolFigures])[] = [
  ['vat', 1, { rate: 20, way: 'add' }],
  ['balance', 3, {}],
  ['cross', 99, {}],
  ['match', 1, { against: 'A1:A30' }],
  ['aged', 99, { asAt: '11/30/2026' }],
  ['budget', 3, {}],
  ['dcf', 2, { rate: 8 }],
  ['cases', 2, { worst: -10, best: 10 }],
  ['groups', 99, {}],
  ['text', 1, { how: 'title' }],
  ['lookup', 1, { from: 'A1:B30', col: 2 }],
  ['figures', 99, {}],
  ['rank', 1, {}],
  ['repeats', 1, {}],
];

/**
 * Runs that each tool needs. Once a tool has them it is skipped, which leaves the remaining files
 * to the tools that suit fewer lists.
 */
const ENOUGH = 10;

corpusTest('each tool runs on ten real lists, and goes back to the byte', files => {
  const ran = new Map(TOOLS.map(([tool]) => [tool, 0]));
  for (const { name, read } of files) {
    // Stops opening workbooks as soon as the last tool has its ten runs.
    if ([...ran.values()].every(count => count >= ENOUGH)) break;
    const session = sessionOver(join(folder, name), read());
    if (session.readOnly) continue;
    let lists = 0;
    for (const { index, area } of listsIn(session)) {
      // A workbook gives four lists at most, and a list gives a tool one run, so the ten runs of a
      // tool come from three workbooks or more.
      if (++lists > 4) break;
      for (const [tool, columns, given] of TOOLS) {
        if (ran.get(tool)! >= ENOUGH) continue;
        // Takes the last columns of the block. In B to F a tool of 3 columns gets D to F, since 6
        // - 3 + 1 = 4; one of 99 would start far left of the sheet and is held at B, the whole
        // block.
        const left = Math.max(area.left, area.right - columns + 1);
        const range = `${colName(left)}${area.top}:${cellRef(area.bottom, area.right)}`;
        const answer = session.books(index, blockNamed(range), tool, given);
        // A refusal is no failure, as not every list suits every tool. A tool that refuses too
        // often is caught by the count at the end.
        if (!answer.ok) continue;
        ran.set(tool, ran.get(tool)! + 1);
        if (tool === 'cross') {
          // Takes the last cell of the range that was written and splits it: `A1:F12` gives `F12`,
          // then `F` and `12`. The check of a cross-total stands in that bottom right corner.
          const [, last = ''] = /:(\w+)$/.exec(answer.written) ?? [];
          const [, col = '', row = ''] = /^([A-Z]+)(\d+)$/.exec(last) ?? [];
          assert.equal(valueAt(session, index, Number(row), colNumber(col)), 'Agrees', `${name} ${range}`);
        }
        // Each run is undone at once, so that the next tool meets the opened workbook and not the
        // columns this one wrote.
        assert.equal(why(session.undo(session.changes()[0]!.id)), null, `${name} ${range} ${tool}`);
        // No part may be left over as changed: the undo has to give up the rewritten parts, not
        // write the old values into them again.
        assert.equal(session.rail?.parts().size, 0, `${name} ${range} ${tool}`);
      }
    }
  }
  assert.ok(
    [...ran.values()].every(count => count >= ENOUGH),
    [...ran].join(' '),
  );
});

// ---- What-if tables and saved cases ---------------------------------------------------------------------------------------

const WITH_TABLES = ['003.xlsx', '074.xlsx', '198.xlsx', '260.xlsx', '280.xlsx'];

/**
 * Reads an area of one cell, which is keyed by `row:col`. A cell that is not there gives null.
 */
const valueAt = (session: Session, index: number, row: number, col: number) =>
  blockCells(session.prep, index, { top: row, left: col, bottom: row, right: col }).get(`${row}:${col}`)?.value.v ??
  null;

/** The what-if tables of a sheet's part. */
const tablesIn = (session: Session, part: string) =>
  formulasIn(partText(session.book.pkg, part)).formulas.flatMap(({ area, dt, ref }) =>
    area && dt ? { area, dt, ref } : [],
  );

type Table = ReturnType<typeof tablesIn>[number];

/**
 * Types the figures that a table tries in its last cell into its input cells: the formula at the edge then comes to what the
 * table says there.
 */
function typedAsTried(session: Session, index: number, { area, dt }: Table) {
  // The figures tried in the last cell stand above its column and to the left of its row. For a
  // table body B2:D5 these are D1 and A5.
  const [above, beside] = [
    { row: area.top - 1, col: area.right },
    { row: area.bottom, col: area.left - 1 },
  ];
  // The formula stands where the table's kind puts it. For the body B2:D5 that is A1 when there
  // are two inputs, A5 when the figures run along the row above, and D1 when they run down the
  // column beside.
  const edge = dt.twoWay ? { row: above.row, col: beside.col } : dt.row ? beside : above;
  const one = [dt.r1, dt.row ? above : beside] as const;
  for (const [input, figure] of dt.twoWay ? [one, [dt.r2, beside] as const] : [one]) {
    const tried = valueAt(session, index, figure.row, figure.col);
    // Null means that this table cannot be followed. One of two inputs may have been typed by
    // then; the test takes that back with the rest at the end.
    if (input === null || typeof tried !== 'number') return null;
    if (!session.type(index, cellNamed(cellRef(input.row, input.col)), String(tried)).ok) return null;
  }
  // Read after the typing, so the formula has been worked out from the new inputs. The figure in
  // the table body should have stayed equal to it.
  const comesTo = valueAt(session, index, edge.row, edge.col);
  const body = valueAt(session, index, area.bottom, area.right);
  return { formula: cellRef(edge.row, edge.col), comesTo, body };
}

corpusTest('tables of real workbooks follow their input cells, beside new ones of each kind', files => {
  const followed = new Set<string>();
  for (const { name, read } of files) {
    if (!WITH_TABLES.includes(name)) continue;
    const bytes = read();
    const session = sessionOver(join(folder, name), bytes);
    for (const { index, part, type } of session.prep.book.sheets) {
      // Only the first table of each sheet is tried.
      const [table] = type === 'worksheet' && part !== null ? tablesIn(session, part) : [];
      const found = table && typedAsTried(session, index, table);
      if (!found || typeof found.comesTo !== 'number') continue;
      // The allowed difference grows with the result: 1000 may be off by a billionth, while a
      // result of 0 has to match exactly.
      const { formula, comesTo, body } = found;
      // A figure that was worked out has more digits than one that is typed.
      assert.ok(Math.abs(Number(body) - comesTo) <= Math.abs(comesTo) * 1e-12, `${name} ${table.ref}`);
      followed.add(name);

      // `r1` is there for certain, since `typedAsTried` gives null for a table without it.
      const input = cellRef(table.dt.r1!.row, table.dt.r1!.col);
      // The new tables try the figure that the input already holds, so each of them has to come to
      // `comesTo` again.
      const now = session.editText(index, cellNamed(input));
      // The three layouts stand side by side from row 5000 on: figures down a column, figures
      // along a row, and both with the formula in the corner.
      const cells = {
        B5000: `=${formula}`,
        A5001: now,
        D5001: `=${formula}`,
        E5000: now,
        G5000: `=${formula}`,
        H5000: now,
      };
      // `G5001` is the figure tried in K5000, the second input of the last table. The expected
      // result stays the same, so this input must have no bearing on the formula.
      for (const [ref, text] of Object.entries({ ...cells, G5001: '1' })) {
        assert.equal(why(session.type(index, cellNamed(ref), text)), null, `${name} ${ref}`);
      }
      // An empty text leaves an input out: the first table has only a column input, the second
      // only a row input, and the third has both.
      const made = [
        ['A5000:B5001', '', input],
        ['D5000:E5001', input, ''],
        ['G5000:H5001', input, 'K5000'],
      ] as const;
      for (const [range, rowInput, colInput] of made) {
        assert.equal(
          why(session.whatIfTable(index, blockNamed(range), { rowInput, colInput })),
          null,
          `${name} ${range}`,
        );
      }
      // B, E and H in row 5001 are the single body cells of the three tables. They are compared
      // exactly, as each works out the same formula from the same typed figure.
      for (const col of [2, 5, 8]) assert.equal(valueAt(session, index, 5001, col), comesTo, `${name} ${col}`);
      savedBook(session.rail!, bytes, name);
    }
    // Taken back from the newest change to the oldest, so the tables go before the cells they were
    // built on.
    if (session.rail) takenBack(session.rail, ([newest]) => newest!);
  }
  // The table of the first reads IRR, which is not worked out.
  assert.deepEqual([...followed], WITH_TABLES.slice(1));
});

corpusTest(
  'saved cases of real workbooks are shown, changed, added and taken away, and come back in any order',
  files => {
    let seen = 0;
    for (const { name, read } of files) {
      if (name !== '056.xlsx' && name !== '335.xlsx') continue;
      const bytes = read();
      const session = sessionOver(join(folder, name), bytes, { userName: 'Ada' });
      for (const { index, part } of session.prep.book.sheets) {
        const view = session.cases(index, '');
        // Two cases are needed: the first is shown, changed and removed, and the second is left
        // alone to be compared afterwards.
        const [first, second] = view.ok ? view.cases : [];
        if (!first || !second || part === null) continue;
        seen++;
        // Reads the sheet's part as the rail has changed it, or from the package while it has not.
        // The `s` flag lets the match run over line ends, and the lazy `.*?` stops at the end of
        // this one case.
        const textOf = (one: string): string =>
          new RegExp(`<scenario name="${one}".*?</scenario>`, 's').exec(
            session.rail?.parts().get(part)?.text() ?? partText(session.book.pkg, part),
          )?.[0] ?? '';
        // Taken before the first change to the sheet, to be compared with the text after the last.
        const untouched = textOf(second.name);
        const cells = first.cells.map(({ ref }) => ref).join();
        // Gives the changing cells 1, 2, 3 and so on, one figure for each cell, in the order of
        // `cells`.
        const figures = first.cells.map((_, at) => String(at + 1));
        const kept = { cells, figures, comment: 'new' };
        session.unlockSheet(index);
        assert.equal(why(session.showCase(index, first.name)), null);
        // Showing a case has to put its figures into the cells. The case keeps them as text, hence
        // the `Number`.
        for (const { ref, val } of first.cells) {
          const { row, col } = cellNamed(ref)!;
          assert.equal(valueAt(session, index, row, col), Number(val), `${name} ${ref}`);
        }
        // `was` names the case to be replaced; null in the next call adds one instead.
        assert.equal(why(session.keepCase(index, { ...kept, was: first.name, name: first.name })), null);
        assert.equal(why(session.keepCase(index, { ...kept, was: null, name: 'Another' })), null);
        assert.equal(why(session.showCase(index, 'Another')), null);
        assert.equal(why(session.removeCase(index, first.name)), null);
        // Its neighbours were changed, added and removed in the same part, and still its text must
        // be the same to the letter.
        assert.equal(textOf(second.name), untouched, name);
        savedBook(session.rail!, bytes, name);
      }
      // Picks the middle change each time, the third of five for example, so changes are undone
      // while later ones still stand.
      takenBack(session.rail!, changes => changes[Math.floor(changes.length / 2)]!);
    }
    // Guards against a loop that skips everything and passes: exactly two sheets must have had two
    // cases to work with.
    assert.equal(seen, 2);
  },
);
