import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answeredRow } from './answeredrows.ts';
import type { RecalculatedCell } from './types.ts';

const answer = (v: number, more = {}): RecalculatedCell => ({ row: 5, value: { kind: 'n', v, ...more }, table: false });
const row = (...cells: readonly string[]): string => `<row r="5" spans="1:3">${cells.join('')}`;
const A5 = '<c r="A5"><v>1</v></c>';
const formula = (v: string, f = 'A5+1', more = ''): string => `<c r="B5" s="3"${more}><f>${f}</f><v>${v}</v></c>`;

test('a row is right as it stands only where new numbers of its formulas are all that is new', () => {
  const before = row(A5, formula('2'));
  const cases: readonly (readonly [string, string, RecalculatedCell | null, boolean])[] = [
    ['the new answer', row(A5, formula('8')), answer(8), true],
    ['the same answer', before, answer(2), true],
    ['another number', row(A5, formula('9')), answer(8), false],
    ['no new answer', before, answer(8), false],
    ['an answer that nobody asked for', row(A5, formula('8')), null, false],
    ['another formula', row(A5, formula('8', 'A5+2')), answer(8), false],
    ['another kind', row(A5, formula('8', 'A5+1', ' t="str"')), answer(8), false],
    ['a value changed beside it', row(A5.replace('1<', '3<'), formula('8')), answer(8), false],
    ['a cell gone', row(formula('8')), answer(8), false],
    ['a cell twice', row(A5, formula('8'), formula('8')), answer(8), false],
    ['a cell more', row(A5, formula('8'), '<c r="C5"/>'), answer(8), false],
    ['something after the number', row(A5, formula('8</v><v>8')), answer(8), false],
    ['another row tag', row(A5, formula('8')).replace('1:3', '1:2'), answer(8), false],
    ['a mark of its own', row(A5, formula('8')), answer(8, { ca: true }), false],
  ];
  for (const [what, after, wanted, right] of cases) {
    assert.equal(answeredRow(before, after, new Map(wanted === null ? [] : [['B5', wanted]])), right, what);
  }
  const text = row(A5, '<c r="B5" t="str"><f>A5+1</f><v>a</v></c>');
  assert.equal(answeredRow(text, row(A5, formula('8')), new Map([['B5', answer(8)]])), false, 'a text before');
});
