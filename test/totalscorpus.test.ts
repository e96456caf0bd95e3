/**
 * Lists that Excel totalled, planned again and taken apart; and totals, folds and levels over every real workbook that takes
 * them, each time back to the opened file.
 */

import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import type { Session } from '../src/main/session/index.ts';
import { agreed } from '../src/xlsx/formula/textorder.ts';
import { cellRef } from '../src/xlsx/read/view.ts';
import { type GroupKey, isTotal, type ListRow, plan } from '../src/xlsx/tools/subtotals.ts';
import { savedBook } from './changedbook.ts';
import { blockNamed } from './places.ts';
import { why } from './refusals.ts';
import { sessionOver } from './session.ts';
import { type CorpusFile, corpusTest, spreadTest } from './shared.ts';

const folder = mkdtempSync(join(tmpdir(), 'calvora-'));
after(() => rmSync(folder, { recursive: true, force: true }));

const opened = ({ name, read }: CorpusFile): Session => sessionOver(join(folder, name), read());
/**
 * Takes for granted that the session has a rail; without one the callers fail at their first use
 * of it.
 */
const railOf = (session: Session) => session.rail!;

function undone(session: Session, what: string): void {
  // The list is read again after each undo, newest change first. A refused undo fails the
  // assertion, which also keeps the loop from going round for ever.
  for (let [change] = session.changes(); change; [change] = session.changes()) {
    assert.equal(why(session.undo(change.id)), null, what);
  }
  assert.equal(railOf(session).parts().size, 0, `${what}: the opened bytes`);
}

/** What a cell holds: its formula as the file has it, else its value. */
function heldAt(
  session: Session,
  sheet: number,
  row: number,
  col: number,
): { readonly f: string | null; readonly v: string } {
  // Content that comes with a `why` counts as an empty cell without a formula.
  const held = railOf(session).contentAt(sheet, row, col);
  if (held.why !== undefined) return { f: null, v: '' };
  return { f: held.value.kind === 'f' ? held.value.text : null, v: String(held.shown.v ?? '') };
}

corpusTest('a list without its totals is planned as Excel left it', files => {
  const file = files.find(({ name }) => name === '290.xlsx');
  if (!file) return;
  const session = opened(file);
  // Row 4 holds the headings, so the list itself runs from row 5 to 57, grouped by column 7 and
  // totalled in column 6.
  const [sheet, top, bottom, by, total] = [3, 4, 57, 7, 6];
  session.listInfo(sheet, blockNamed('A4:I57'));
  const totals = new Map<number, string>();
  const rows: ListRow[] = [];
  // Splits the sheet into the totals, kept under their real row numbers, and the plain rows,
  // numbered as if the totals had never been put in. With a total in row 8, the row 9 becomes row
  // 8.
  for (let row = top + 1; row <= bottom; row++) {
    const { f } = heldAt(session, sheet, row, total);
    const { v } = heldAt(session, sheet, row, by);
    const key: GroupKey = v === '' ? { kind: 'blank' } : { kind: 'text', shown: v };
    // A formula that is no total leaves its row among the plain ones.
    if (f !== null && isTotal(f)) totals.set(row, `${v} ${f}`);
    else rows.push({ row: top + 1 + rows.length, total: false, key });
  }
  // Makes sure that the split found the totals, or an empty plan could match an empty map.
  assert.equal(totals.size, 8);
  const wanted = { rows, cols: [total], fn: 'sum', below: true, nested: false, level: 0, same: agreed };
  // Of the 53 rows under the headings 8 are totals, so the list given to the plan ends in row 4 +
  // 45 = 49.
  const made = plan({ ...wanted, bottom: top + rows.length });
  assert.ok(!('why' in made));
  // The plan answers with the rows as they are after the totals went in, so they can be set
  // straight against the rows of the file.
  assert.deepEqual(
    new Map(made.totals.map(({ row, label, formulas }) => [row, `${label} ${formulas[0]!.text}`])),
    totals,
  );
  const levels = session.prep.reader.sheet(sheet)!.rows.filter(({ r }) => r > top && r <= bottom);
  // The file lists its rows from the top down, so the planned levels are put in the same order
  // before the two are compared.
  assert.deepEqual(
    levels.map(({ r, outlineLevel }) => [r, outlineLevel]),
    [...made.levels].sort(([a], [b]) => a - b),
  );
});

corpusTest(
  "Excel's own totals are taken away with their groups, and every other formula comes to what it came to",
  files => {
    const file = files.find(({ name }) => name === '265.xlsx');
    if (!file) return;
    const session = opened(file);
    const lists = [
      [0, 'B4:J36'],
      [1, 'B2:J34'],
    ] as const;
    for (const [sheet, list] of lists) {
      const taken = session.removeSubtotals(sheet, blockNamed(list));
      assert.ok(taken.ok && taken.removed === 12, why(taken) ?? '');
      // The list's description is set against a copy of itself with `totals` false. What this
      // checks is that flag, along with a row outline that has no depth left.
      assert.deepEqual(
        [session.outlineOf(sheet).rows.depth, session.listInfo(sheet, blockNamed(list))],
        [0, { ...session.listInfo(sheet, blockNamed(list)), totals: false }],
      );
    }
    savedBook(railOf(session), file.read(), file.name);
    // Asked while the totals are still away, since undoing would leave nothing to ask about. An
    // empty answer means that no remaining formula changed its result.
    assert.deepEqual([...railOf(session).recalculated()], [], 'no other answer changed');
    undone(session, file.name);
  },
);

/**
 * Read off the method's third parameter, so the choices tried here follow its signature.
 */
type Choices = Parameters<Session['subtotals']>[2];

/** What a person may try: the blocks on each sheet, less the titles over them, grouped by one of their first columns. */
function* tries(session: Session): Generator<readonly [sheet: number, list: string, choices: Choices]> {
  for (const { index, type, part } of session.prep.book.sheets) {
    const rows = (type === 'worksheet' && part !== null && session.prep.reader.sheet(index)?.rows) || [];
    const seen = new Set<string>();
    // Looks only at column 2 of the first twelve rows that hold something. A block is tried once,
    // and needs at least five rows and two columns.
    for (const { r } of rows.filter(row => !row.empty).slice(0, 12)) {
      const info = session.listInfo(index, blockNamed(cellRef(r, 2)));
      if (!info.ok || seen.has(info.block) || info.bottom - info.top < 4 || info.right === info.left) continue;
      seen.add(info.block);
      // Leaves off no row, one row or three, in case titles stand over the headings. A block from
      // B2 is tried from B2, B3 and B5.
      for (const down of [0, 1, 3]) {
        const list = `${cellRef(info.top + down, info.left)}:${cellRef(info.bottom, info.right)}`;
        for (const by of [info.left, info.left + 1]) {
          // Totals the last column unless that is the one grouped by. In a block of B and C,
          // grouping by B totals C and grouping by C totals B.
          const total = by === info.right ? info.left : info.right;
          yield [index, list, { by, cols: [total], fn: 'count', replace: true, below: true, pageBreaks: false }];
        }
      }
    }
  }
}

spreadTest('totals are put in, put inside, replaced and taken away over real lists, and leave no trace', files => {
  const counts = new Map<string, number>();
  // Quoted names, cell references and numbers become an ellipsis, so that refusals differing only
  // in these are counted as one: `row 12` and `row 40` both read `row …`.
  const count = (what: string): void => {
    const plain = what.replace(/"[^"]*"|\b\w+![A-Z]+\d+\b|\b[A-Z]{1,3}\d+(:[A-Z]{1,3}\d+)?\b|\d+/g, '…');
    counts.set(plain, (counts.get(plain) ?? 0) + 1);
  };
  let totalled = 0;
  for (const file of files) {
    const session = opened(file);
    // Holds the first refusal of a workbook and is cleared once a try succeeds, so a workbook
    // counts here only if none of its lists could be totalled.
    let refused: string | null = null;
    for (const [sheet, list, choices] of tries(session)) {
      const first = session.subtotals(sheet, blockNamed(list), choices);
      if (!first.ok) {
        refused ??= why(first);
        continue;
      }
      refused = null;
      totalled++;
      // Kept as functions because each step has to run on what the one before it left.
      const steps = [
        () => session.subtotals(sheet, blockNamed(first.totalled), { ...choices, fn: 'max', replace: false }),
        () => session.outline(sheet, null, { axis: 'row', how: 'levels', level: 2 }),
        () => session.subtotals(sheet, blockNamed(first.totalled), { ...choices, fn: 'sum', below: false }),
        () => session.removeSubtotals(sheet, blockNamed(first.totalled)),
        () => session.redo(),
      ];
      for (const [at, step] of steps.entries()) {
        const answer = step();
        // A refused step is counted and not failed. Whatever the steps did, `undone` must then
        // find its way back to the opened bytes.
        if (!answer.ok) count(`then: ${why(answer)}`);
        // Saves only the 1st, 9th, 17th and so on of the totalled workbooks, and these after the
        // first, third and fifth step.
        if (totalled % 8 === 1 && at % 2 === 0) savedBook(railOf(session), file.read(), file.name);
      }
      undone(session, file.name);
      // One totalled list is enough for a workbook; the other tries are never made.
      break;
    }
    if (refused !== null) count(refused);
  }
  const said = [...counts].sort(([, a], [, b]) => b - a).map(([what, n]) => `${n} × ${what}`);
  console.log([`${totalled} workbooks totalled`, ...said].join('\n'));
  // Keeps the test from passing on refusals alone: of 80 workbooks at least 11 must have been
  // totalled.
  assert.ok(totalled > files.length / 8);
});

corpusTest('every group of real sheets is folded and opened, every level shown, and all goes back', files => {
  let sheets = 0;
  for (const file of files) {
    const session = opened(file);
    for (const { index, type, part } of session.prep.book.sheets) {
      if (type !== 'worksheet' || part === null) continue;
      const { rows, cols } = session.outlineOf(index);
      if (rows.groups.length + cols.groups.length === 0) continue;
      sheets++;
      for (const [axis, side] of [
        ['row', rows],
        ['col', cols],
      ] as const) {
        for (const { summary, closed } of side.groups) {
          // Without a summary line there is nothing to name the group by in `at`.
          if (summary === null) continue;
          // Begins with the state the group is not in, so both steps change something and the
          // group ends as it began.
          for (const how of closed ? (['open', 'close'] as const) : (['close', 'open'] as const)) {
            const answer = session.outline(index, null, { axis, how, at: summary });
            if (!answer.ok) continue;
            // The outline is read again after each step, because `side` still shows the groups as
            // they were at the start.
            const now = session.outlineOf(index)[axis === 'row' ? 'rows' : 'cols'].groups;
            const group: (typeof now)[number] | undefined = now.find(one => one.summary === summary);
            assert.equal(group?.closed, how === 'close', `${file.name} ${index} ${axis} ${summary} ${how}`);
          }
        }
        // Goes one past the depth: an outline two deep is shown at levels 1, 2 and 3. An axis
        // without groups is left out.
        for (let level = 1; level <= side.depth + 1 && side.depth > 0; level++) {
          session.outline(index, null, { axis, how: 'levels', level });
        }
      }
    }
    // Folds and levels of all the sheets are undone together, so the way back also crosses from
    // one sheet to another.
    if (session.changes().length > 0) undone(session, file.name);
  }
  console.log(`${sheets} sheets with groups`);
});
