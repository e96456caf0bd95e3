/** Rows that repeat an earlier one. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PlainCellValue } from '../numbers/types.ts';
import { type ComparedCell, rowsStaying } from './repeats.ts';

/**
 * `shown` follows the value unless given, so numbers differ in display only where a case says so.
 */
const cell = (kind: PlainCellValue['kind'], v: unknown, shown = String(v)): ComparedCell => ({
  value: { kind, v } as PlainCellValue,
  shown,
});

test('two cells are the same as Excel has it', () => {
  const cases: readonly (readonly [ComparedCell | undefined, ComparedCell | undefined, boolean])[] = [
    [cell('s', 'a'), cell('s', 'A'), true],
    [cell('s', 'ß'), cell('s', 'ss'), true],
    [cell('s', 'é'), cell('s', 'e'), false],
    [cell('s', 'x '), cell('s', 'x'), false],
    [cell('s', 'true'), cell('b', true), true],
    [cell('n', 1), cell('b', true), false],
    [cell('n', 5), cell('n', 5, '5.00'), false],
    [cell('n', 1.5, '2'), cell('n', 2), false],
    [cell('n', 1), cell('s', '1'), false],
    [cell('e', '#N/A'), cell('s', '#N/A'), false],
    [undefined, cell('s', ''), true],
  ];
  // Two rows of one cell each: one row staying means the cells share a key. The word 'true' and
  // the boolean both get the text key of TRUE, whereas 5 gives `n:5:5` and, shown with decimals,
  // `n:5:5.00`.
  for (const [a, b, same] of cases) assert.equal(rowsStaying([[a], [b]]).length, same ? 1 : 2, JSON.stringify([a, b]));
  const rows = [['A', 1] as const, ['a', 1] as const, ['A', 2] as const];
  assert.deepEqual(rowsStaying(rows.map(([word, n]) => [cell('s', word), cell('n', n)])), [0, 2]);
});

test('only texts that may be the same, for all that is known, are refused', () => {
  const kept = (...rows: (readonly (string | number)[])[]) =>
    rowsStaying(rows.map(row => row.map(v => cell(typeof v === 'number' ? 'n' : 's', v))));
  const [house, yard] = ['6 High St\nBack house', '6 High St\nYard'];
  // Only the row at place 2 goes, as it repeats place 0 in both columns. Place 1 has the same text
  // but another number.
  assert.deepEqual(
    kept([1, house], [2, house], [1, house], [1, yard], [1, '5 m²'], [2, yard], [1, 5], [1, 'か 😀'], [1, 'か 😁']),
    [0, 1, 3, 4, 5, 6, 7, 8],
  );
  // "m2" may be the same as "m²", and nobody knows.
  assert.deepEqual(kept([1, '5 m²'], [2, '5 m2']), [0, 1]);
  // With 1 in both rows the whole keys agree, so the texts themselves are compared and that
  // throws. Above, the differing numbers kept the keys apart and the question never came up.
  assert.throws(() => kept([1, '5 m²'], [1, '5 m2']), /differs only by "²"/);
  assert.deepEqual(kept([1, '5 m²'], [1, '5 m²'], [1, '5 kg']), [0, 2]);
});
