/*
 * Checks the two questions answered from a formula's characters alone: whether one formula is
 * another filled to a different cell, and whether a text is plain at all. Each test runs through a
 * table of texts and names the failing one in its message. Both questions go through the same
 * reader, so a text that is not plain is never the same as another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isPlain, saysTheSame } from './plain.ts';

/**
 * E9 lies four rows down and two columns right of C5, so a relative A1 in C5 has to read C5 in E9,
 * while $A1 becomes $A5.
 */
const C5 = { row: 5, col: 3 };
const E9 = { row: 9, col: 5 };

test('a formula is known for the one it would be filled down or across', () => {
  const cases: readonly (readonly [inC5: string, inE9: string, same: boolean])[] = [
    ['SUM(A1:B5)*2', 'SUM(C5:D9)*2', true],
    ['SUM(A1:B5)*2', 'SUM(C5:D9)*3', false],
    ['SUM($A1:B$5)', 'SUM($A5:D$5)', true],
    ['SUM($A1:B$5)', 'SUM($A5:D$9)', false],
    ['A1', '$C$5', false],
    ['LOG10(A1)+1E5&"A1"', 'LOG10(C5)+1E5&"A1"', true],
    ['"A1"&A1', '"C5"&C5', false],
    ['A1:B2', 'C5', false],
    ['A1+', 'C5+A1', false],
    ['1+1', '1+1', true],
    ["VLOOKUP(A1,'It''s me'!$A$2:$D$9,2,FALSE)", "VLOOKUP(C5,'It''s me'!$A$2:$D$9,2,FALSE)", true],
    ['_xlfn.XLOOKUP(A1,Data!A1,Data!B:$C)', '_xlfn.XLOOKUP(C5,Data!C5,Data!D:$C)', false],
    ['_xlfn.XLOOKUP(A1,Data!A1,Data!$B:C)', '_xlfn.XLOOKUP(C5,Data!C5,Data!$B:E)', true],
    ['Data!A1', 'Date!C5', false],
    ['VLOOKUP(A1,Articles,2)', 'VLOOKUP(C5,Articles,2)', true],
    ['Articles*2', 'Article*2', false],
    ['Data!A1', 'Data!A1', false],
    ['SUM(A1:A1048576)', 'SUM(C:C)', false],
  ];
  for (const [first, second, same] of cases) {
    // Asked both ways round, as the answer must not depend on which cell comes first.
    assert.equal(saysTheSame(second, E9, first, C5), same, `${first} in C5, ${second} in E9`);
    assert.equal(saysTheSame(first, C5, second, E9), same, `${second} in E9, ${first} in C5`);
  }
});

test('whatever is more than cells, names and calls is not plain', () => {
  for (const text of [
    ...[
      'Data!A1',
      "'My data'!A:$C+Jan_24.2!$B2",
      'TRUE=A1+Rates',
      'TAX2024_A-R1C1',
      'A1.B2*A1_x',
      '_xlfn.XLOOKUP(A1,B1,C1)',
      'A:C',
    ],
    ...['A1', 'IF(A1>=1.5E-3,"it""s A1",T.TEST(A1:B2,C3,1,2))', 'A1:B2 B2:C3', '-A1%'],
  ]) {
    assert.ok(isPlain(text), text);
  }
  // Many of these are good formulas; they are only more than the quick reader takes on.
  for (const text of [
    ...['3:5', 'Table1[Sum]', 'A1#', '@A1', '#REF!', '{1,2}', 'a1', 'Ümsatz', '1A', 'TRUE""', 'Data!Rates'],
    ...['[1]Data!A1', "'[1]Data'!A1", "'Jan:Mar'!A1", 'Jan:Mar!A1', 'JAN:MAR!A1', "'Data'(A1)"],
    ...['B2:A1', 'B:A', 'XFE1', 'A0', 'A1048577', 'A1:Rates', 'SUM(A1', '"A1'],
  ]) {
    assert.ok(!isPlain(text), text);
  }
});
