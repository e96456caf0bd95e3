/*
 * Sets formulas that reshape lists against the answers they must give. Both tables read the same
 * few cells, and an expected list is written as rows of values. `unasked` and the text "refused:"
 * mark formulas that must be turned down instead of answered, which is a different outcome from an
 * error value such as #VALUE!. The first table stacks, lays out and wraps; the second picks, cuts
 * and grows.
 */
import { formulas, unasked } from '../../../../test/formulas.ts';

/**
 * A2 is left empty between two numbers and B1 holds an error, so one small block has what TOCOL
 * can leave out. Column C stays wholly empty.
 */
const cells = { A1: 1, A3: 3, B1: '#DIV/0!' };

// VSTACK(B1) keeps the cell's error as a value in the list, while 1/0 by itself becomes the whole
// answer.
formulas('lists are stacked, laid out and wrapped', cells, [
  [
    'VSTACK({1,2},3)',
    [
      [1, 2],
      [3, '#N/A'],
    ],
  ],
  [
    'HSTACK({1;2},3)',
    [
      [1, 3],
      [2, '#N/A'],
    ],
  ],
  ['VSTACK(B1)', [['#DIV/0!']]],
  ['VSTACK(1,1/0,#N/A)', '#DIV/0!'],
  ['VSTACK(A1:B1,)', unasked('an argument left out of a stack')],
  ['TOCOL({1,2;3,4},0,TRUE)', [[1], [3], [2], [4]]],
  ['TOROW({1,2;3,4})', [[1, 2, 3, 4]]],
  ['TOCOL(A1:A3,1.9)', [[1], [3]]],
  ['TOCOL(A:B,3)', [[1], [3]]],
  ['TOCOL(A1:A3,4)', '#VALUE!'],
  ['TOCOL(C1:C9,1)', unasked('every value left out')],
  [
    'WRAPROWS({1,2,3,4,5},2,0)',
    [
      [1, 2],
      [3, 4],
      [5, 0],
    ],
  ],
  [
    'WRAPCOLS({1,2,3,4,5},2)',
    [
      [1, 3, 5],
      [2, 4, '#N/A'],
    ],
  ],
  ['WRAPROWS({1,2,3},5)', [[1, 2, 3]]],
  ['WRAPROWS({1,2;3,4},2)', '#VALUE!'],
  ['WRAPROWS({1,2,3},0.9)', '#NUM!'],
  ['WRAPROWS({1,2,3},{1,2})', unasked('a list where a count goes')],
]);

// The sum with ROWS is 1 from A1 and the empty A2, plus the 2 rows left after one is dropped. The
// last case asks for 1048576 * 2 = 2097152 values.
formulas('lines are chosen, cut and grown', cells, [
  ['CHOOSEROWS({1;2;3},-1,1,1)', [[3], [1], [1]]],
  ['CHOOSEROWS({1;2;3},{2,3})', [[2], [3]]],
  ['CHOOSEROWS({1;2;3},0)', '#VALUE!'],
  ['CHOOSEROWS({1;2;3},4)', '#VALUE!'],
  ['CHOOSECOLS({1,2,3},1.9)', [[1]]],
  ['CHOOSECOLS({1,2,3},1/0)', unasked('an error as a position')],
  ['TAKE({1;2;3},-2)', [[2], [3]]],
  ['TAKE({1;2;3},5)', [[1], [2], [3]]],
  ['TAKE({1;2;3},0)', '#CALC!'],
  ['TAKE({1,2;3,4},,-1)', [[2], [4]]],
  // Whether Excel goes on with the cells themselves is not known.
  ['SUM(TAKE(A1:A3,2))+ROWS(DROP(A1:A3,1))', 3],
  ['COUNTIF(TAKE(A1:A3,2),1)', unasked('the answer of TAKE or DROP as cells')],
  ['ROW(DROP(TAKE(A1:A3,2),1))', unasked('the answer of TAKE or DROP as cells')],
  ['SUM(A1:TAKE(A3,1))', unasked('the answer of TAKE or DROP as cells')],
  ['ROW(TAKE({1;2},1))', '#VALUE!'],
  ['DROP({1;2;3},-1)', [[1], [2]]],
  ['DROP({1;2;3},0)', [[1], [2], [3]]],
  ['DROP({1,2;3,4},,2)', '#CALC!'],
  [
    'EXPAND({1,2},2,3,0)',
    [
      [1, 2, 0],
      [0, 0, 0],
    ],
  ],
  ['EXPAND({1,2},,3)', [[1, 2, '#N/A']]],
  ['EXPAND({1,2},1,1)', '#VALUE!'],
  ['EXPAND({1,2},2,2,)', unasked('an empty pad')],
  ['EXPAND(1,1048576,2)', 'refused: a list of more than a million values'],
]);
