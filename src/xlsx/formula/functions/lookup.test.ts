/*
 * Lookup formulas are worked out over small sets of cells and held against the answer expected: a
 * value, an error code, rows of a list or the wording of a refusal. Most tables bring cells made
 * for one question, such as gaps, long texts or equal values, and the rest share one set. The last
 * test works on a model whose values change between calls, to see that a column kept from earlier
 * searches is not answered from once it is out of date.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { modelOf } from '../../../../test/cells.ts';
import { answerOf, formulas } from '../../../../test/formulas.ts';
import type { CalcModel } from '../types.ts';

/**
 * Column A is in order with 5 twice, which tells a first match from a last one. D2 is left empty
 * on purpose. E1 comes to 0.7999999999999999, so an exact search for 0.8 misses it.
 */
const cells = {
  ...{ A1: 1, A2: 3, A3: 5, A4: 5, A5: 7 },
  ...{ B1: 'one', B2: 'three', B3: 'five', B4: 'again', B5: 'seven' },
  ...{ C1: 10, C2: 20, C3: 30 },
  ...{ D1: 1, D3: 5 },
  E1: 0.7 + 0.1,
};
const order = (direction: string) => `refused: an approximate lookup over a list that is not in ${direction} order`;

// MATCH(5,A:A) takes the last of the equal values, at 4, while the bare comma in MATCH(5,A1:A9,)
// asks for an exact match and gets the first, at 3. A key that is not found counts before a column
// that is too far: 6 gives #N/A where 5 gives #REF!.
formulas('a place or a value is found in a list', cells, [
  ['MATCH(5,{1,3,5,5,7})', 4],
  ['MATCH(6,{1,3,5,5,7})', 4],
  ['MATCH(0,{1,3,5})', '#N/A'],
  ['MATCH(5,{9,7,5,5,3},-1)', 3],
  ['MATCH(6,{9,7,5,5,3},-1)', 2],
  ['MATCH(5,A:A)', 4],
  ['MATCH(5,A1:A9,)', 3],
  ['MATCH(2,{1,3,2},1)', order('ascending')],
  ['MATCH(4,D1:D3)', 1],
  ['MATCH(0.8,E1,0)', '#N/A'],
  ['MATCH("*b*",{"abc"},0)', 1],
  ['MATCH("a~*",{"a*"},0)', 1],
  ['MATCH("oe",{"œ"},0)', '#N/A'],
  ['MATCH(5,{"5"},0)', '#N/A'],
  ['MATCH(TRUE,{1,TRUE},0)', 2],
  ['MATCH(1,A1:B5,0)', '#N/A'],
  ['VLOOKUP(9,{1,"a";5,"b"},2)', 'b'],
  ['VLOOKUP(0,{1,"a";5,"b"},2)', '#N/A'],
  ['VLOOKUP(5,{1,"a";5,"b"},3,FALSE)', '#REF!'],
  ['VLOOKUP(6,{1,"a";5,"b"},3,FALSE)', '#N/A'],
  ['VLOOKUP(5,{1,"a"},0)', '#VALUE!'],
  ['VLOOKUP(5,7,1)', '#N/A'],
  ['VLOOKUP(4,A1:B5,2)', 'three'],
  ['VLOOKUP(4,A1:B5,2,)', '#N/A'],
  ['VLOOKUP(5,A:B,2,0)', 'five'],
  ['HLOOKUP(2,{1,2;"a","b"},2,FALSE)', 'b'],
  ['LOOKUP(3,{1,2,3;10,20,30})', 30],
  ['LOOKUP(4,A1:A5,B1:B5)', 'three'],
]);

// The empty D2 is sought as 0, but an empty cell in the list is not a 0 to be found, hence the
// #N/A over D1:D3.
formulas('an empty cell is looked for as 0', { ...cells, F1: 0, F2: 60, G1: 'low', G2: 'high' }, [
  ['MATCH(D2,D1:D3,0)', '#N/A'],
  ['MATCH(,D1:D3,0)', '#N/A'],
  ['MATCH(D2,{1,0},0)', 2],
  ['VLOOKUP(D2,D1:E3,2,FALSE)', '#N/A'],
  ['VLOOKUP(D2,F1:G2,2,FALSE)', 'low'],
  ['VLOOKUP(D2,F1:G2,2)', 'low'],
  ['HLOOKUP(D2,D2:E3,2,FALSE)', '#N/A'],
  ['LOOKUP(D2,F1:F2,G1:G2)', 'low'],
  ['MATCH(D2,A1:A9,1)', '#N/A'],
  // These two look for an empty one.
  ['XMATCH(D2,D1:D3)', 2],
  ['XLOOKUP(D2,D1:D1048576,A1:A1048576)', 3],
]);

const gaps = 'refused: an approximate lookup over a list with gaps or errors in it';
/**
 * A4, A8 and A9 are empty, and A60 and A61 lie beyond the shorter ranges.
 */
const mixed = { A1: 'Sum', A2: 7, A3: 4, A5: 'paid', A6: 5, A7: true, A60: 6, A61: 'end' };

// In 1/(A1:A9<>"") filled cells give 1 and empty ones an error, so 2 is above whatever is left and
// the last filled cell, A7, answers. The sum of 72 is 6+60+6: the last number stands at 6 in
// A1:A59 and at 60 in A1:A99.
formulas('where nothing is greater than what is sought, the last that is left is found', mixed, [
  ['LOOKUP(2,1/(A1:A9<>""),A1:A9)', true],
  ['LOOKUP(2,1/(A1:A6>4),A1:A6)', 5],
  ['LOOKUP(2,1/(A1:A9="owed"),A1:A9)', '#N/A'],
  ['LOOKUP(1,0/(A1:A9=4),A1:A9)', 4],
  ['LOOKUP(9.99E+307,A1:A9)', 5],
  ['LOOKUP(9.99E+307,A:A)', 6],
  ['LOOKUP("zzz",A:A)', 'end'],
  ['MATCH(9.99E+307,A1:A59)+MATCH(9.99E+307,A1:A99)+MATCH(9.99E+307,A1:A59)', 72],
  ['VLOOKUP(9.99E+307,A1:A9,1)', 5],
  ['MATCH(7,A1:A9)', order('ascending')],
  ['MATCH(6,A2:A9)', order('ascending')],
  ['MATCH(5,{4,#N/A,5,#N/A})', 3],
  ['MATCH(5,{5,#N/A,4,5,#N/A})', order('ascending')],
  ['MATCH(5,{5,#N/A,5,6})', gaps],
  ['LOOKUP(1,1/(A1:A9<>""),A1:A9)', gaps],
  ['MATCH(5,{4,#N/A,6,#N/A})', 1],
  ['MATCH(1,{9,#N/A,5},-1)', gaps],
]);

/** Steps of a tax under their headings, one of them left empty; codes and names in order. */
const steps = {
  ...{ A1: 'From', A2: 0, A3: 10_000, A5: 25_000, A6: 60_000, B1: 'Rate', B2: 0, B3: 0.08, B5: 0.12, B6: 0.3 },
  ...{ D1: 'AB-001', D2: 'AB-002', D3: 'AB-010', E1: "O'Brien", E2: 'Smith, A', E3: 'Smith, J' },
  ...{ F1: 'co-op', F2: 'coat', F3: 'cop' },
};
const hangs =
  'refused: a near match among texts with hyphens or apostrophes (VLOOKUP and MATCH that end in FALSE look for the very text)';

// Headings are passed over when a number is sought, but they and the empty row still count as
// places, so 25000 is at 5.
formulas('a number is looked up among numbers, and a text among texts whose order is certain', steps, [
  ['VLOOKUP(30000,A:B,2)', 0.12],
  ['VLOOKUP(30000,A1:B6,2)', 0.12],
  ['LOOKUP(9999,A:A,B:B)', 0],
  ['MATCH(25000,A:A)', 5],
  ['MATCH(-1,A:A)', '#N/A'],
  ['MATCH("To",A:A)', 1],
  ['MATCH("AB-002",D1:D3)', 2],
  ['MATCH("AB-005",D:D)', 2],
  ['MATCH("Smith, B",E1:E3)', 2],
  ['MATCH("P",E1:E3)', 1],
  ['MATCH("coat",F1:F3)', hangs],
]);

/**
 * One letter over the limit; the text in A2, cut by one, is exactly at it.
 */
const long = 'x'.repeat(256);
formulas('no text of more than 255 letters is looked for', { A1: long, A2: long.slice(1), B1: 7, B2: 8 }, [
  ['MATCH(A1,A1:A2,0)', '#VALUE!'],
  ['MATCH(A2,A1:A2,0)', 2],
  ['VLOOKUP(A1,A1:B2,2,FALSE)', '#VALUE!'],
  ['COUNTIF(A1:A2,A1)', '#VALUE!'],
  ['COUNTIF(A1:A2,A2)', 1],
  ['SUMIF(A1:A2,A1,B1:B2)', '#VALUE!'],
  ['XLOOKUP(A1,A1:A2,B1:B2)', 7],
]);

// Among equal values a binary search for 5 lands on the first in ascending order, at 2, and 6 with
// the next smaller lands on the last, at 3. XLOOKUP takes a number as next below a text where
// XMATCH does not. Answers of the wrong size matter only once something is found, so 9 still gives
// "none".
formulas('XMATCH and XLOOKUP search the way they are told', cells, [
  ['XMATCH("oe",{"œ"})', 1],
  ['XLOOKUP("oe",{"œ"},{1})', 'refused: matching text that Excel matches two ways, which disagree here'],
  ['XMATCH(5,{1,5,5,9},0,2)', 2],
  ['XMATCH(6,{1,5,5,9},-1,2)', 3],
  ['XMATCH(5,{9,5,5,1},0,-2)', 3],
  ['XMATCH(4,{1,5,5,9},1,2)', 'refused: a binary search that lands among equal values'],
  ['XMATCH(5,{1,5,9},0,-2)', order('descending')],
  ['XMATCH(5,{1,5,5,9},0,-1)', 3],
  ['XMATCH(5,{1,5},3)', '#VALUE!'],
  ['XMATCH("x",A1:A3,-1)', '#N/A'],
  ['XLOOKUP("x",A1:A3,B1:B3,,-1)', 'five'],
  ['XLOOKUP(9,A1:A3,B1:B3,"none")', 'none'],
  ['XLOOKUP(9,A1:A3,B1:B2,"none")', 'none'],
  ['XLOOKUP(3,A1:A3,B1:B2)', '#VALUE!'],
  ['SUM(XLOOKUP(3,A1:A3,A1:C3))', 23],
  ['ROWS(XLOOKUP(2,{1,2,3},A2:C4))', 3],
  ['SUM(XLOOKUP(4,A1:A5,C1:C5,,1):C3)', 30],
]);

// The same search is repeated within a formula, so that later rounds must agree with the first.
// Backwards, 5 is at 63 twice and at 4 in the shorter range, which makes 130.
formulas('a long column answers as its cells do one by one', { ...cells, A60: 'Ä', A61: 'ae', A62: 'AE', A63: 5 }, [
  ['SUM(MATCH(5,A1:A99,0),MATCH(5,A1:A99,0),MATCH(5,A1:A99,0))', 9],
  ['SUM(XMATCH(5,A1:A99,0,-1),XMATCH(5,A1:A99,0,-1),XMATCH(5,A1:A60,0,-1))', 130],
  ['SUM(XMATCH("ae",A1:A99),XMATCH("ae",A1:A99),XMATCH("ae",A1:A99,,-1))', 184],
  ['MATCH("nowhere",A1:A99,0)', '#N/A'],
]);

// Of the single row A1:C1, one number counts columns, so 2 gives "one"; with a comma after it the
// number is a row, and the sum is 1+10.
formulas('a part of a table is taken, or one of several values', cells, [
  ['SUM(INDEX(A1:C3,2))', 23],
  ['INDEX(A1:C1,2)', 'one'],
  ['SUM(INDEX(A1:C1,1,))', 11],
  ['SUM(INDEX(A1:C3,0,3))', 60],
  ['COLUMNS(INDEX(A1:C3,0,0))', 3],
  ['INDEX(A1:C3,4,1)', '#REF!'],
  ['INDEX(A1:C3,-1,1)', '#REF!'],
  ['INDEX((A1:B2,C1:D2),1,1,2)', 10],
  ['INDEX((A1:B2,C1:D2),1,1,3)', '#REF!'],
  // A list worked out is one in any formula, whose cell holds its first value.
  ['SUM(INDEX(A1:A3*C1:C3,0))', 220],
  ['INDEX((C1:C3>10)*C1:C3,0)+1', 1],
  ['INDEX((C1:C3>10)*C1:C3,2)', [[20]]],
  ['INDEX({1,2,3},2)', 2],
  ['INDEX({1;2;3},2)', [[2]]],
  ['CHOOSE(2,"a","b")', 'b'],
  ['CHOOSE(1,,"b")', 0],
  ['CHOOSE(3,"a","b")', '#VALUE!'],
  ['SUM(CHOOSE(2,A1:A3,C1:C3))', 60],
]);

// CHOOSE({1,2},B1:B5,A1:A5) sets the texts before the numbers, which lets VLOOKUP answer from a
// column to the left.
formulas(
  'an array formula looks many values up',
  cells,
  [
    ['MATCH({1;7},A1:A5,0)', [[1], [5]]],
    [
      'VLOOKUP({1;2},A1:B5,{1,2},0)',
      [
        [1, 'one'],
        ['#N/A', '#N/A'],
      ],
    ],
    ['VLOOKUP("three",CHOOSE({1,2},B1:B5,A1:A5),2,0)', 3],
    ['XLOOKUP({7;9},A1:A5,B1:B5,"-")', [['seven'], ['-']]],
    [
      'INDEX(A1:C3,{3;1},{1,3})',
      [
        [5, 30],
        [1, 10],
      ],
    ],
    ['ROW(C5:C7)', [[5], [6], [7]]],
    ['TRANSPOSE({1,2})', [[1], [2]]],
  ],
  { array: true },
);

test('a kept column is read again when a value in it changes', () => {
  const values: Record<string, number> = {};
  for (let row = 1; row <= 100; row++) values[`A${row}`] = row;
  let model: CalcModel = modelOf(values);
  let stamp = 1;
  // Cells are read through the variable `model` at the time of the call, so replacing it changes
  // the values while this object stays the same one.
  const changing: CalcModel = {
    ...model,
    cell: (...at) => model.cell(...at),
    each: (...walk) => model.each(...walk),
    stamp: () => stamp,
  };
  const found = () => [answerOf('MATCH(50,A1:A100,0)', changing), answerOf('MATCH(50,A1:A100)', changing)];
  // Three rounds, so that the later ones can be answered from what was kept.
  for (let i = 0; i < 3; i++) assert.deepEqual(found(), [50, 50]);
  // Row 49 now holds 50 and row 50 holds 51. The column is still in ascending order, so the near
  // match stays valid and both searches must move to 49.
  model = modelOf({ ...values, A50: 51, A49: 50 });
  // The stamp has to rise along with the values, as it is the sign that they have changed.
  stamp++;
  for (let i = 0; i < 3; i++) assert.deepEqual(found(), [49, 49]);
});
