/** Rows that repeat an earlier one. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PlainCellValue } from '../numbers/types.ts';
import { type ComparedCell, keptRows } from './repeats.ts';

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
  for (const [a, b, same] of cases) assert.equal(keptRows([[a], [b]]).length, same ? 1 : 2, JSON.stringify([a, b]));
  const rows = [['A', 1] as const, ['a', 1] as const, ['A', 2] as const];
  assert.deepEqual(keptRows(rows.map(([word, n]) => [cell('s', word), cell('n', n)])), [0, 2]);
});
