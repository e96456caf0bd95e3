/** Which rows are a group, where their totals go, and how deep every row ends. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { agreed } from '../formula/textorder.ts';
import { type GroupKey, groupsOf, isTotal, type ListRow, plan, type SubtotalsWanted } from './subtotals.ts';

const keyOf = (shown: string | number): GroupKey =>
  shown === '' ? { kind: 'blank' } : { kind: typeof shown === 'number' ? 'number' : 'text', shown: String(shown) };

/** Rows from 2 on; "=" holds a total. */
const rowsOf = (...shown: readonly (string | number | GroupKey)[]): readonly ListRow[] =>
  shown.map((one, at) => ({
    row: at + 2,
    total: one === '=',
    key: typeof one === 'object' ? one : keyOf(one),
  }));

test('a group is a run of rows that show the same', () => {
  const cases: readonly (readonly [readonly ListRow[], string])[] = [
    [rowsOf('East', 'east', 'EAST ', 'West'), '2-4 East, 5-5 West'],
    [rowsOf(1, '1', 2), '2-3 1, 4-4 2'],
    [rowsOf('a', '', 'a', '=', 'a'), '2-2 a, 4-4 a, 6-6 a'],
    [rowsOf('', ''), ''],
    [
      rowsOf('a', ' a'),
      'row 3 begins with a space in the column grouped by, and how Excel groups that was not measured',
    ],
    [rowsOf('a', 'b ', 'B', 'c'), '2-2 a, 3-4 b , 5-5 c'],
    [rowsOf({ kind: 'other', why: 'holds an error' }), 'row 2 holds an error'],
    [
      rowsOf('ae', 'æ'),
      'rows 2 and 3 hold matching text that Excel matches two ways, which disagree here in the column grouped by',
    ],
  ];
  for (const [rows, wanted] of cases) {
    const groups = groupsOf(rows, agreed);
    const said =
      'why' in groups ? groups.why : groups.map(({ first, last, text }) => `${first}-${last} ${text}`).join();
    assert.equal(said.replaceAll(',', ', ').replaceAll(',  ', ', '), wanted);
  }
});

test('a plan says where rows go in, what they hold and how deep each row ends', () => {
  const wanted = { bottom: 5, rows: rowsOf('East', 'East', '', 'West'), cols: [3, 28], fn: 'sum', same: agreed };
  const under = { ...wanted, below: true, nested: false, level: 0 };
  const cases: readonly (readonly [SubtotalsWanted, string, string, string])[] = [
    [
      under,
      '6+2 4+1',
      '4 East Total SUBTOTAL(9,C2:C3) SUBTOTAL(9,AB2:AB3) | 7 West Total SUBTOTAL(9,C6:C6) SUBTOTAL(9,AB6:AB6) | 8 Grand Total SUBTOTAL(9,C2:C6) SUBTOTAL(9,AB2:AB6)',
      '2:2 3:2 4:1 5:1 6:2 7:1 8:0',
    ],
    [
      { ...under, cols: [3], fn: 'max', below: false },
      '5+1 2+2',
      '2 Grand Max SUBTOTAL(4,C4:C8) | 3 East Max. SUBTOTAL(4,C4:C5) | 7 West Max. SUBTOTAL(4,C8:C8)',
      '2:0 3:1 4:2 5:2 6:1 7:1 8:2',
    ],
    [
      { ...under, rows: rowsOf('x', 'y', '=', '='), cols: [3], fn: 'count', nested: true, level: 2 },
      '4+1 3+1',
      '3 x Count SUBTOTAL(3,C2:C2) | 5 y Count SUBTOTAL(3,C4:C4)',
      '2:3 3:2 4:3 5:2',
    ],
  ];
  for (const [asked, inserts, totals, levels] of cases) {
    const made = plan(asked);
    assert.ok(!('why' in made));
    assert.equal(made.inserts.map(({ at, count }) => `${at}+${count}`).join(' '), inserts);
    const said = made.totals.map(({ row, label, formulas }) =>
      [row, label, ...formulas.map(({ text }) => text)].join(' '),
    );
    assert.equal(said.join(' | '), totals);
    assert.equal(
      [...made.levels]
        .sort(([a], [b]) => a - b)
        .map(each => each.join(':'))
        .join(' '),
      levels,
    );
  }
  assert.deepEqual(plan({ ...under, rows: rowsOf('', '=') }), {
    why: 'there is nothing in the column grouped by to make groups of',
  });
});

test('a total is known by its SUBTOTAL', () => {
  const texts = ['SUBTOTAL(9,A1:A2)', ' subtotal (3,A1)', 'SUM(SUBTOTAL(9,A1))', 'SUBTOTALS(1)', null];
  assert.deepEqual(texts.map(isTotal), [true, true, false, false, false]);
});
