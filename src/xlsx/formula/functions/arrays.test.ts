/*
 * Works formulas out over small sets of cells and compares each answer with a plain value, a grid
 * of rows, an error code or, after "refused:", the reason no answer is given. The tables share one
 * set of cells, whose gaps at A6, B6 and B7 bring empty cells into the ranges. The spill test
 * makes a model of its own, because ANCHORARRAY asks the model which block a cell spills over.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { modelOf } from '../../../../test/cells.ts';
import { answerOf, formulas } from '../../../../test/formulas.ts';

/**
 * C1 comes to 0.30000000000000004, a little above C2, so a sort that took the two for equal would
 * leave C1 first.
 */
const cells = {
  ...{ A1: 3, A2: 'b', A3: true, A4: '#N/A', A5: 'A', A7: 1 },
  ...{ B1: 'a', B2: 'A', B3: 1, B4: '1', B5: true },
  ...{ C1: 0.1 + 0.2, C2: 0.3 },
};

// Counts are cut toward zero before their sign is looked at: -0.5 becomes 0 and gives #CALC!,
// while -1 gives #VALUE!.
formulas('lists are made', cells, [
  [
    'SEQUENCE(2,3)',
    [
      [1, 2, 3],
      [4, 5, 6],
    ],
  ],
  ['SEQUENCE(2.9)', [[1], [2]]],
  ['INDEX(SEQUENCE(20,1,1,0.01),14,1)', 1.1300000000000001],
  ['SEQUENCE(3,0)', '#CALC!'],
  ['SEQUENCE(-1,0)', '#VALUE!'],
  ['SEQUENCE(-0.5)', '#CALC!'],
  ['ROWS(SEQUENCE(1048576))', 1048576],
  ['SEQUENCE(1048576,2)', 'refused: a list of more than a million values'],
]);

formulas('lists are sorted', cells, [
  ['SORT(A1:A7)', [[1], [3], ['A'], ['b'], [true], ['#N/A'], [null]]],
  ['SORT(A1:A7,,-1)', [['#N/A'], [true], ['b'], ['A'], [3], [1], [null]]],
  ['INDEX(SORT(A:A),3,1)', 'A'],
  [
    'SORT({"a",1;"A",2;"a",3},1,-1)',
    [
      ['a', 1],
      ['A', 2],
      ['a', 3],
    ],
  ],
  [
    'SORT({2,1;1,2;2,0},{1,2})',
    [
      [1, 2],
      [2, 0],
      [2, 1],
    ],
  ],
  [
    'SORT({2,1;1,2;2,0},{1,2},{-1,1})',
    [
      [2, 0],
      [2, 1],
      [1, 2],
    ],
  ],
  ['SORT({3,1,2},,,TRUE)', [[1, 2, 3]]],
  ['INDEX(SORT(C1:C2),1,1)', 0.3],
  ['SORT({1,2},1,0)', '#VALUE!'],
  ['SORT({1;2},1,1.5)', [[1], [2]]],
  ['SORT({1,2,3},4)', '#VALUE!'],
  ['SORTBY({"x";"y";"z"},{2;1;2},-1,{1;1;0})', [['z'], ['x'], ['y']]],
  ['SORTBY({"x","y"},{2,1})', [['y', 'x']]],
  ['SORTBY({"x";"y"},{2,1})', '#VALUE!'],
]);

// The first mark that cannot be used decides, so "x" before #N/A gives #VALUE! and the other way
// round #N/A.
formulas('lists are sifted', cells, [
  ['FILTER({1;2;3},{1;"x";#N/A})', '#VALUE!'],
  ['FILTER({1;2;3},{1;#N/A;"x"})', '#N/A'],
  ['FILTER({1;2;3},{0;FALSE;0})', '#CALC!'],
  ['FILTER({1;2;3},{0;FALSE;0},"none")', 'none'],
  [
    'FILTER({1,2,3;4,5,6},{1,0,1})',
    [
      [1, 3],
      [4, 6],
    ],
  ],
  ['FILTER({1;2;3},{1;0})', '#VALUE!'],
  ['FILTER({1;2},TRUE)', [[1], [2]]],
  ['FILTER(A:B,B:B=1)', [[true, 1]]],
  ['ROWS(FILTER(C:C,C:C=""))', 1048574],
  ['UNIQUE(B1:B7)', [['a'], [1], ['1'], [true], [null]]],
  ['UNIQUE(B1:B7,,TRUE)', [[1], ['1'], [true]]],
  ['UNIQUE({1,2,1},TRUE)', [[1, 2]]],
  ['UNIQUE({1;1},,TRUE)', '#CALC!'],
  ['ROWS(UNIQUE(B:B))', 5],
  ['UNIQUE({"ω",1;"ω",1})', [['ω', 1]]],
  ['UNIQUE({"m²";"m2"})', 'refused: comparing text that differs only by "²", which Excel may see as no difference'],
]);

test('a spill is named by its first cell', () => {
  const model = {
    ...modelOf({ C1: 4, C2: 5 }),
    // Answers for row 1 alone, so C1 has a block, C1:C2 with 4 + 5 = 9, and C2 has none.
    spillAt: (_sheet: number | string, row: number) => (row === 1 ? { top: 1, left: 3, bottom: 2, right: 3 } : null),
  };
  assert.equal(answerOf('SUM(ANCHORARRAY(C1))', model), 9);
  assert.equal(answerOf('ANCHORARRAY(C2)', model), '#REF!');
  assert.equal(answerOf('ANCHORARRAY(C1:C2)', model), '#REF!');
});
