/*
 * Runs formulas about references over one small grid and compares each with the answer beside it,
 * where a text starting with "refused:" expects a refusal. The first group has no drawing context
 * and the later two do, which is what lets OFFSET and INDIRECT be worked out.
 */
import { formulas } from '../../../../test/formulas.ts';

const cells = {
  ...{ A1: 1, A2: 3, A3: 5, A4: 5, A5: 7 },
  ...{ B1: 'one', B2: 'three', B3: 'five', B4: 'again', B5: 'seven' },
  ...{ C1: 10, C2: 20, C3: 30 },
  ...{ D1: 1, D3: 5 },
  E1: 0.7 + 0.1,
};

formulas('references are made and measured', cells, [
  ['ROW(C5:C9)', 5],
  ['COLUMN()', 1],
  ['ROW(#REF!)', '#REF!'],
  ['COLUMN(INDEX(A1:A3,9))', '#REF!'],
  ['ROW(7)', '#VALUE!'],
  ['ROWS((A1:A3,B1:B3))', '#REF!'],
  ['AREAS((A1:A3,B1:B3))', 2],
  ['AREAS(7)', '#VALUE!'],
  ['TRANSPOSE(A1:B1)', '#VALUE!'],
  ['TRANSPOSE(A1)', 'refused: TRANSPOSE outside an array formula'],
  ['ADDRESS(2,3)', '$C$2'],
  ['ADDRESS(2,3,2)', 'C$2'],
  ['ADDRESS(2,3,3)', '$C2'],
  ['ADDRESS(2,3,4,FALSE)', 'R[2]C[3]'],
  ['ADDRESS(2,3,1,TRUE,"Sheet 1")', "'Sheet 1'!$C$2"],
  ['ADDRESS(2,3,,,"Data_1.x")', 'Data_1.x!$C$2'],
  ['ADDRESS(0,3)', '#VALUE!'],
  ['ADDRESS(2,3,5)', '#VALUE!'],
  ['OFFSET(A1,1,1)', 'refused: OFFSET, which picks the cells it reads while it calculates'],
]);

// A negative height reaches upwards: -2 from B2 covers B1 and B2, hence two rows.
formulas(
  'while drawing, references may be worked out',
  cells,
  [
    ['OFFSET(B2,1,1)', 30],
    ['ROWS(OFFSET(B2,0,0,-2,1))', 2],
    ['OFFSET(B2,0,0,0,1)', '#REF!'],
    ['OFFSET(A1,-1,0)', '#REF!'],
    ['INDIRECT(" B2 ")', 'three'],
    ['INDIRECT("nothing here")', '#REF!'],
    ['INDIRECT("B2",FALSE)', 'refused: INDIRECT with an R1C1 reference, not built yet'],
  ],
  { context: { drawing: true } },
);
// Moved by one row and column, B2 would be C3 and give 30; a reference held in text must stay at
// B2.
formulas('and a text names the same cell wherever a rule is drawn', cells, [['INDIRECT("B2")', 'three']], {
  context: { drawing: true, dr: 1, dc: 1 },
});
