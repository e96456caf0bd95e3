/*
 * Holds the two converters against tables of formulas. The first test checks each row in both
 * directions from the same cell, and the second lists texts that must give null, seen from row 2
 * and column 2.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cellOf } from '../read/view.ts';
import { a1ToR1C1, r1c1ToA1 } from './r1c1.ts';

test('a formula goes from one way of naming cells to the other and back', () => {
  // From D3, row 3 and column 4, `R[-1]C` is row 2 of the same column, D2.
  const cases: readonly [cell: string, r1c1: string, a1: string][] = [
    ['D3', '=R[-1]C', '=D2'],
    ['D4', '=SUM(R1C1:R5C1)', '=SUM($A$1:$A$5)'],
    ['D4', '=SUM(R[-3]C[-3]:R[1]C[-3])', '=SUM(A1:A5)'],
    ['D4', '=R1C[-3]+R[-3]C1', '=A$1+$A1'],
    ['B2', '=RC', '=B2'],
    ['A1', '="R1C1"&RC[1]', '="R1C1"&B1'],
    ['A1', '="say ""A1"""&RC[1]', '="say ""A1"""&B1'],
    ['C1', '=ROUND(RC[-1],2)+LOG10(Rate)+ROW()+1E5', '=ROUND(B1,2)+LOG10(Rate)+ROW()+1E5'],
    ['A1', '=Sheet2!R1C1', '=Sheet2!$A$1'],
    ['A1', '=R[2022]C[13569]', '=TAX2023'],
    ['A1', '=ABCD1+Rate.R1', '=ABCD1+Rate.R1'],
  ];
  for (const [cell, r1c1, a1] of cases) {
    const { row, col } = cellOf(cell)!;
    assert.equal(r1c1ToA1(r1c1, row, col), a1, r1c1);
    assert.equal(a1ToR1C1(a1, row, col), r1c1, a1);
  }
  // Kept out of the table because lower case does not come back: it is read, but answered in
  // capitals.
  assert.equal(r1c1ToA1('=r1c1', 5, 5), '=$A$1');
  assert.equal(a1ToR1C1('=a1', 1, 1), '=RC');
});

test('a reference that is not certain is not turned', () => {
  const r1c1 = ['=R0C1', '=R[-3]C', '=RC[16384]', '=SUM(R1)', '=SUM(C[2])', '=R', "='Sheet 2'!R1C1", '="open', '=A1'];
  // From row 2, `R[-3]C` would be row -1.
  for (const text of [...r1c1, '=$A$1', '=SUM(A:A)', '=SUM(Sales[Q1])', '=[1]Sheet1!R1C1', '=RC!R1C1']) {
    assert.equal(r1c1ToA1(text, 2, 2), null, text);
  }
  for (const text of ['=A0', '=XFE1', '=SUM(A:A)', '=SUM($1:$3)', "='Sheet 2'!A1", '="open', '=SUM(Sales[Q1])']) {
    assert.equal(a1ToR1C1(text, 2, 2), null, text);
  }
});
