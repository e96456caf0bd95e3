/** The order of Excel's Sort. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PlainCellValue, TypedValue } from '../numbers/types.ts';
import { asNumber, sortOrder } from './sortorder.ts';

type Held = string | number | boolean | null;

const valueFor = (v: Held): PlainCellValue => {
  // A text that starts with # stands for an error, so the cases can be written as plain values.
  if (typeof v === 'string') return { kind: v.startsWith('#') ? 'e' : 's', v };
  return (v === null ? { kind: 'blank', v } : { kind: typeof v === 'number' ? 'n' : 'b', v }) as PlainCellValue;
};

/**
 * Each letter of ways is one key: 'AZ' sorts the first column upwards and the second downwards.
 * The result holds line numbers, not values.
 */
const sorted = (lines: readonly (readonly Held[])[], ways: string, matchCase = false): readonly number[] =>
  sortOrder(
    lines.map(line => line.map(valueFor)),
    [...ways].map(way => ({ descending: way === 'Z' })),
    { matchCase },
  );

test('kinds, ties and empty cells come in their order both ways', () => {
  const mixed: readonly Held[] = [3, 'b', true, '#N/A', null, 'a', false, 1, '#DIV/0!', ''];
  // The two errors tie, so they keep their order in both directions, as do 'APPLE' and 'Apple'
  // when case is ignored. An empty text sorts as text, ahead of 'a', whereas null comes last both
  // ways.
  const cases: readonly (readonly [readonly Held[], string, boolean, readonly Held[]])[] = [
    [mixed, 'A', false, [1, 3, '', 'a', 'b', false, true, '#N/A', '#DIV/0!', null]],
    [mixed, 'Z', false, ['#N/A', '#DIV/0!', true, false, 'b', 'a', '', 3, 1, null]],
    [['APPLE', 'Apple'], 'Z', false, ['APPLE', 'Apple']],
    [['Apple', 'apple', 'aa', 'A'], 'A', true, ['A', 'aa', 'apple', 'Apple']],
    [['apple', 'Apple'], 'Z', true, ['Apple', 'apple']],
    [['co-op', 'coop', 'co op'], 'A', false, ['co op', 'coop', 'co-op']],
    [['Coop', 'co-op', 'coop'], 'A', true, ['coop', 'co-op', 'Coop']],
  ];
  for (const [cells, way, matchCase, wanted] of cases) {
    const order = sorted(
      cells.map(one => [one]),
      way,
      matchCase,
    );
    assert.deepEqual(
      order.map(at => cells[at]),
      wanted,
    );
  }
});

test('a later key orders what the first leaves tied', () => {
  const lines = [
    ['b', 1],
    [null, 9],
    ['a', 1],
    ['b', 2],
  ];
  assert.deepEqual(sorted(lines, 'AZ'), [2, 3, 0, 1]);
});

test('a number kept as text counts as one where it is asked to', () => {
  // Stands in for typing: one text becomes a number, and any other fails with a reason, which must
  // leave the value as it was.
  const read = (text: string): TypedValue =>
    text === '10' ? { kind: 'n', v: 10, numFmtId: null, quotePrefix: null } : { why: 'no' };
  assert.deepEqual(
    ['10', 'x', 3].map(v => asNumber(valueFor(v), read).v),
    [10, 'x', 3],
  );
});
