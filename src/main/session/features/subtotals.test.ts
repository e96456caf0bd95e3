/** A list's totals as a person has them: put in, folded, typed under, replaced, taken away, and back through Undo and Redo. */

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { blockNamed, cellNamed } from '../../../../test/places.ts';
import { why } from '../../../../test/refusals.ts';
import { folderFor, madeSession, sessionOver, shown } from '../../../../test/session.ts';
import type { SubtotalOptions } from '../../../bridge/types.ts';
import type { Session } from '../index.ts';

const LIST = {
  ...{ A1: 'Who', A2: 'East', A3: 'east', A4: 'West', A5: 'West' },
  ...{ B1: 'Sum', B2: 1, B3: 2, B4: 4, B5: 8 },
};

const TOTALS: SubtotalOptions = { by: 1, cols: [2], fn: 'sum', replace: true, below: true, pageBreaks: false };
const folded = { axis: 'row', how: 'levels', level: 2 } as const;

const changes = (session: Session): readonly string[] => session.changes().map(({ what, kind }) => what ?? kind);
/** The sheet as it would be written; null for the opened one. */
const written = (session: Session): string | null =>
  session.rail?.parts().get('xl/worksheets/sheet1.xml')?.text() ?? null;

test('totals taken away leave nothing on the list of changes, and Redo brings them back as they were', t => {
  const session = madeSession(t, { List: LIST });
  assert.partialDeepStrictEqual(session.listInfo(0, blockNamed('A3')), {
    block: 'A1:B5',
    totals: false,
    below: true,
    why: null,
  });
  assert.partialDeepStrictEqual(session.subtotals(0, blockNamed('A1:B5'), TOTALS), {
    ok: true,
    totalled: 'A1:B8',
    groups: 2,
  });
  assert.equal(why(session.outline(0, null, folded)), null);
  assert.partialDeepStrictEqual(session.listInfo(0, blockNamed('A4')), { block: 'A1:B8', totals: true });
  const before = [changes(session), written(session)];
  assert.deepEqual(before[0], ['Level 2 of the bundles shown', 'Totals for each group in column A']);
  assert.partialDeepStrictEqual(session.removeSubtotals(0, blockNamed('A1:B8')), {
    noted: 'The totals are gone. Redo brings them back.',
  });
  assert.deepEqual([changes(session), written(session)], [[], null]);
  assert.equal(why(session.redo()), null);
  assert.deepEqual([changes(session), written(session)], before);
  for (const { id } of session.changes()) assert.equal(why(session.undo(id)), null);
  assert.equal(written(session), null);
});

test('a long list that was sorted here gets the totals of one that was opened so, and goes back step by step', t => {
  const rows = 600;
  const cells: Record<string, number | string> = { A1: 'Group', B1: 'Sum' };
  for (let row = 2; row <= rows; row++) {
    cells[`A${row}`] = (row * 7919) % 40;
    cells[`B${row}`] = row;
  }
  const session = madeSession(t, { List: cells });
  const list = blockNamed(`A1:B${rows}`);
  const sorted = { keys: [{ at: 1, descending: false }], headings: true, matchCase: false, across: false };
  const totals = (one: Session) => one.subtotals(0, list, TOTALS);
  const steps = [
    () => session.sort(0, list, sorted),
    () => totals(session),
    () => session.type(0, cellNamed('B3'), '20'),
    () => session.shiftLines(0, 'row', 5, 2, true),
  ];
  const seen = [written(session)];
  for (const step of steps) {
    assert.equal(why(step()), null);
    seen.push(written(session));
  }
  const other = madeSession(t, { List: cells });
  assert.equal(why(other.sort(0, list, sorted)), null);
  assert.ok(other.save().saved);
  const again = sessionOver(join(folderFor(t), 'Sorted.xlsx'), readFileSync(other.path));
  assert.equal(why(totals(again)), null);
  assert.equal(written(again), seen[2]);
  for (const text of seen.slice(0, -1).reverse()) {
    assert.equal(why(session.undo(session.changes()[0]!.id)), null);
    assert.equal(written(session), text);
  }
});

test('Undo and Redo go all the way through totals put in, typed under, replaced and taken away', t => {
  const session = madeSession(t, { List: LIST });
  const steps = [
    () => session.subtotals(0, blockNamed('A1:B5'), TOTALS),
    () => session.outline(0, null, folded),
    () => session.type(0, cellNamed('B3'), '20'),
    () => session.subtotals(0, blockNamed('A1:B8'), { ...TOTALS, fn: 'max', below: false }),
    () => session.removeSubtotals(0, blockNamed('A1:B8')),
  ];
  const seen = [written(session)];
  for (const step of steps) {
    assert.equal(why(step()), null);
    seen.push(written(session));
  }
  assert.deepEqual(changes(session), ['Totals taken away', 'value']);
  assert.equal(session.save().saved, true);
  const wayBack = () => {
    for (const text of seen.slice(0, -1).reverse()) {
      assert.equal(why(session.undo(session.changes()[0]!.id)), null);
      assert.equal(written(session), text);
    }
  };
  wayBack();
  for (const text of seen.slice(1)) {
    assert.equal(why(session.redo()), null);
    assert.equal(written(session), text);
  }
  wayBack();
});

test('a record is no headings, whichever rows are chosen and however it looks', t => {
  const session = madeSession(t, { List: LIST });
  const info = session.listInfo(0, blockNamed('A2:B5'));
  assert.partialDeepStrictEqual(info, { ok: true, block: 'A1:B5', top: 1, why: null });
  const bare = madeSession(t, { List: { A1: 'East', A2: 'West', B1: 1, B2: 4 } });
  const says = 'Row 1 has an amount, so it is a record, and no headings stand over it. Put a row in above it first.';
  assert.partialDeepStrictEqual(bare.listInfo(0, blockNamed('A1')), { why: says });
  assert.equal(why(bare.subtotals(0, blockNamed('A1:B2'), TOTALS)), says);
  assert.equal(why(bare.shiftLines(0, 'row', 1, 1, true)), null);
  assert.partialDeepStrictEqual(bare.listInfo(0, blockNamed('A2')), { block: 'A1:B3', why: null });
  assert.partialDeepStrictEqual(bare.subtotals(0, blockNamed('A1:B3'), TOTALS), { groups: 2 });
  assert.equal(shown(bare, 'B6'), '5');
});

test('what cannot be grouped is told by its row, before anything changes', t => {
  const session = madeSession(t, { List: { ...LIST, A3: true, A4: ['""', ''] } });
  const asked = (list: string) => why(session.subtotals(0, blockNamed(list), TOTALS));
  const row = 'This list cannot be totalled here: row';
  assert.deepEqual(
    [asked('A1:B5'), asked('A3:B5')],
    [
      `${row} 3 holds TRUE or FALSE in the column grouped by, and how Excel groups that was not measured.`,
      `${row} 4 shows nothing in the column grouped by but is not empty (a formula giving ""), and how Excel groups that was not measured.`,
    ],
  );
  assert.equal(why(session.outline(0, null, { axis: 'row', how: 'group' })), 'That is not a block of cells.');
  assert.equal(written(session), null);
});

test('a group whose name ends in a blank is totalled under that name', t => {
  const session = madeSession(t, { List: { ...LIST, A2: 'East ', B2: 3, A3: 'east', B3: 5 } });
  assert.equal(why(session.subtotals(0, blockNamed('A1:B5'), TOTALS)), null);
  assert.deepEqual([shown(session, 'A4'), shown(session, 'B4')], ['East  Total', String(3 + 5)]);
  assert.equal(session.save().saved, true);
  assert.equal(shown(sessionOver(session.path, readFileSync(session.path)), 'A4'), 'East  Total');
});

test('a list whose totals were taken away is saved also when all its records are deleted', t => {
  const made = madeSession(t, { List: LIST });
  assert.ok(made.subtotals(0, blockNamed('A1:B5'), TOTALS).ok && made.save().saved);
  const again = sessionOver(join(folderFor(t), 'again.xlsx'), readFileSync(made.path));
  assert.equal(why(again.removeSubtotals(0, blockNamed('A1:B8'))), null);
  assert.equal(why(again.shiftLines(0, 'row', 2, 4, false)), null);
  assert.match(again.save().says ?? '', /^Saved /);
});
