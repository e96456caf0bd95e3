import { formulas } from '../../../../test/formulas.ts';

const cells = { A1: '', A2: 1, B1: '#SPILL!', B2: '#CALC!', C1: 'x' };

formulas('questions about a value', cells, [
  ['ISBLANK(A1)', false],
  ['ISBLANK(A3)', true],
  ['ISBLANK("")', false],
  ['ISNONTEXT(#N/A)', true],
  ['ISNONTEXT(A3)', true],
  ['ISTEXT(A1)', true],
  ['ISNUMBER(A2)', true],
  ['ISLOGICAL(TRUE)', true],
  ['ISERR(#N/A)', false],
  ['ISERR(1/0)', true],
  ['ISERROR(#N/A)', true],
  ['ISNA(#N/A)', true],
  ['ISEVEN(TRUE)', '#VALUE!'],
  ['ISEVEN("4")', true],
  ['ISEVEN(-2.5)', true],
  ['ISODD(-3.7)', true],
  ['ISODD(A3)', false],
  ['ISODD("x")', '#VALUE!'],
  ['ISREF(A1:B2)', true],
  ['ISREF(1)', false],
  ['NA()', '#N/A'],
  ['ERROR.TYPE(B1)', 9],
  ['ERROR.TYPE(B2)', 14],
  ['ERROR.TYPE(1)', '#N/A'],
  ['ERROR.TYPE(#BUSY!)', '#N/A'],
  ['TYPE(A1:A2)', 64],
  ['TYPE({1})', 64],
  ['TYPE(A3)', 1],
  ['TYPE(C1)', 2],
  ['TYPE(TRUE)', 4],
  ['TYPE(#N/A)', 16],
  ['N("5")', 0],
  ['N(TRUE)', 1],
  ['N(#REF!)', '#REF!'],
  ['CELL("row",A1)', 'refused: CELL, which reads the layout and the computer, not just values'],
  ['INFO("osversion")', 'refused: INFO, which reads the computer it runs on'],
  ['ISFORMULA(A1)', 'refused: ISFORMULA, not built yet'],
]);

formulas('a range beside no cell is an error to ISBLANK', cells, [['ISBLANK(A1:A3)', false]], { at: 'D5' });
formulas('element by element in an array formula', cells, [['ISNUMBER(A1:A3)', [[false], [true], [false]]]], {
  array: true,
});
