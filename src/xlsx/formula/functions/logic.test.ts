/*
 * Tables of formulas are worked out over a few cells, with the answer expected beside each
 * formula: a value, an error code, rows of a list, or a text starting with "refused:". They run
 * from single choices, through ranges and the place a formula stands in, to lists in array
 * formulas.
 */
import { formulas } from '../../../../test/formulas.ts';

const cells = { A1: true, A2: 'x', A3: 5, B1: 1, B2: 2, B3: 3, C1: 10, C2: 20, C3: 30, D1: '#N/A', E1: 'TRUE' };

formulas('choosing works out only what decides', cells, [
  ['IF(FALSE,1)', false],
  ['IF(TRUE,,1)', 0],
  ['IF(TRUE,1,1/0)', 1],
  ['IF(TRUE,1,GEOMEAN(1))', 1],
  ['IF("x",1,2)', '#VALUE!'],
  ['IF(,1,2)', 2],
  ['SUM(IF(A1,B1:B3,C1:C3))', 6],
  ['IFS(FALSE,1)', '#N/A'],
  ['IFS(TRUE,1,TRUE)', '#N/A'],
  ['IFS(FALSE,1,TRUE,2,1/0,3)', 2],
  ['IFS(1/0,1,TRUE,2)', '#DIV/0!'],
  ['IFERROR(1/0,"x")', 'x'],
  ['IFERROR(,1)', 0],
  ['IFERROR(1/0,)', 0],
  ['IFNA(#VALUE!,0)', '#VALUE!'],
  ['IFNA(D1,7)', 7],
  ['SWITCH(2,1,"a",2,"b")', 'b'],
  ['SWITCH(3,1,"a",2,"b","z")', 'z'],
  ['SWITCH(3,1,"a")', '#N/A'],
  ['SWITCH("A","a",1)', 1],
  ['SWITCH(0.1+0.2,0.3,"y")', 'y'],
  ['SWITCH(1,D1,2,1,3)', '#N/A'],
  ['SWITCH("ae","æ",1)', 'refused: matching text that Excel matches two ways, which disagree here'],
]);

// From F2 the cell beside is B2, which holds 2 and no error, so the range comes back whole and SUM
// gives 1+2+3.
formulas(
  'IFERROR hands a range back whole, and looks at the cell beside the formula',
  cells,
  [
    ['SUM(IFERROR(B1:B3,0))', 6],
    ['ISREF(IFERROR(B1:B3,0))', true],
  ],
  { at: 'F2' },
);
formulas('beside no cell of the range the error counts', cells, [['IFERROR(B1:B3,0)', 0]], { at: 'F9' });

// AND(A1:A2) counts the TRUE and passes over the text, while AND(E1) is left with no input. Text
// written in the formula itself is read as a truth value.
formulas('AND, OR and XOR: text in cells is no input', cells, [
  ['AND(A1:A2)', true],
  ['AND(E1)', '#VALUE!'],
  ['AND(F1:F9)', '#VALUE!'],
  ['AND("TRUE",1)', true],
  ['AND("yes")', '#VALUE!'],
  ['AND(A3,,0)', false],
  ['OR(0,#N/A)', '#N/A'],
  ['OR(FALSE,A3)', true],
  ['XOR(TRUE,TRUE,TRUE)', true],
  ['XOR({1,0,1})', false],
  ['NOT(0)', true],
  ['NOT()', '#VALUE!'],
  ['TRUE()', true],
]);

// In the IFERROR row, 10/1, 20/2 and 30/3 make 30, and the empty C4 over 0 adds 100.
formulas(
  'over lists every place chooses for itself',
  { ...cells, B4: 0 },
  [
    ['IF({TRUE,FALSE},{1,2},3)', [[1, 3]]],
    ['IF({TRUE;FALSE;TRUE},{1;2})', [[1], [false], ['#N/A']]],
    [
      'IF({1,0},B1:B2,C1:C2)',
      [
        [1, 10],
        [2, 20],
      ],
    ],
    ['SUM(IFERROR(C1:C4/B1:B4,100))', 130],
    [
      'IFNA({1,#N/A},{5;6})',
      [
        [1, 5],
        [1, 6],
      ],
    ],
    ['IFS(B1:B3>2,"big",B1:B3>1,"mid",TRUE,"small")', [['small'], ['mid'], ['big']]],
    ['SWITCH(B1:B3,1,"one",2,"two","more")', [['one'], ['two'], ['more']]],
    ['SUM(--NOT(B1:B4))', 1],
  ],
  { array: true },
);
