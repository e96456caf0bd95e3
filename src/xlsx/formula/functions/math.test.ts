/*
 * Checks a family of number functions by formula text: each pair holds a formula and the value it
 * must give, an error such as #NUM!, or, after "refused: ", the message it is turned down with.
 * The cases run first on constants, then over arrays, then from one cell beside a column.
 */
import { formulas } from '../../../../test/formulas.ts';

// Several pairs sit on both sides of a limit: 2147483646 things are still counted and 2147483647
// are not.
formulas('whole numbers and counting', {}, [
  ['ABS("-3")', 3],
  ['SIGN(-0.1)', -1],
  ['MOD(2^40,1)', 0],
  ['MOD(2^41,1)', '#NUM!'],
  ['MOD(2^41+1,2)', 1],
  ['MOD(2^40+1,1)', 'refused: MOD of a number this many times its divisor, where Excel may give up'],
  ['MOD(-1,3)', 2],
  ['MOD(5,-3)', -1],
  ['MOD(1,0)', '#DIV/0!'],
  ['MOD(-1E-15,1)', 'refused: MOD of a number a hair from a multiple of its divisor'],
  ['QUOTIENT(-10,3)', -3],
  ['QUOTIENT(1,0)', '#DIV/0!'],
  ['GCD(24,36.9,0)', 12],
  ['GCD(-1)', '#NUM!'],
  ['LCM(4,6)', 12],
  ['LCM(0,-1)', 0],
  ['LCM(-1,0)', '#NUM!'],
  ['LCM(1E+300,1E+299+1E+284,7)', '#NUM!'],
  ['FACT(3.9)', 6],
  ['FACT(0)', 1],
  ['FACT(100)', 9.332621544394418e157],
  ['FACT(171)', '#NUM!'],
  ['FACT(-1)', '#NUM!'],
  ['FACTDOUBLE(7)', 105],
  ['FACTDOUBLE(-1)', 1],
  ['FACTDOUBLE(-2)', '#NUM!'],
  ['COMBIN(2147483646,1)', 2147483646],
  ['COMBIN(2147483647,2)', '#NUM!'],
  ['COMBIN(10,2)', 45],
  ['COMBIN(10,9)', 10],
  ['COMBIN(10,4)', "refused: COMBIN choosing more than two, whose last digits this app has not yet matched to Excel's"],
  ['COMBIN(5,6)', '#NUM!'],
  ['PERMUT(5,2)', 20],
  ['PERMUT(1E+17,1)', 1e17],
  ['PERMUT(5,6)', '#NUM!'],
  ['PERMUTATIONA(3,2)', 9],
  ['PERMUTATIONA(0,0)', 'refused: PERMUTATIONA(0,0), which Excel was not asked about'],
  ['RAND()', 'refused: RAND, whose answer changes every time Excel calculates'],
  ['RANDBETWEEN(1)', 'refused: RANDBETWEEN, whose answer changes every time Excel calculates'],
  ['ABS(1,2)', '#VALUE!'],
]);

// Lists of unequal size spread to the larger height and width, with #N/A where either has no item.
// The empty cells A2:A4 count as 0, so the sum is 1 + 5.
formulas(
  'a function of plain values over lists',
  { A1: 1, A5: -5 },
  [
    [
      'POWER({1,2,3},{1;2})',
      [
        [1, 2, 3],
        [1, 4, 9],
      ],
    ],
    [
      'MOD({5,6;7,8},{2,3,4;2,3,4;2,3,4})',
      [
        [1, 0, '#N/A'],
        [1, 2, '#N/A'],
        ['#N/A', '#N/A', '#N/A'],
      ],
    ],
    ['SUM(ABS(A1:A5))', 6],
  ],
  { array: true },
);
// From B5 the range A1:A10 gives its cell in row 5, which is -5; A1:A3 has none in that row.
formulas(
  'an ordinary formula takes the cell beside it',
  { A1: 1, A5: -5 },
  [
    ['ABS(A1:A10)', 5],
    ['ABS(A1:A3)', '#VALUE!'],
  ],
  { at: 'B5' },
);
