/*
 * Checks the counting and criteria functions against small sheets given as cell maps. The tables
 * pair a formula with the answer it must show, be it a number, an error code or a "refused:" text.
 * Two longer tests build their own models instead: one counts how often a column is read, the
 * other changes a column under a live model. Both depend on the order of the formulas asked, since
 * an earlier answer may be kept for a later one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { modelOf } from '../../../../test/cells.ts';
import { answerOf, formulas, type Shown } from '../../../../test/formulas.ts';
import type { CalcModel } from '../types.ts';

// A2 holds empty text, so COUNTA takes it as filled and COUNTBLANK as empty: over nine cells both
// give 5. COUNT finds one number in A1:A5, and the argument left out after the comma adds one
// more.
formulas('counts', { A1: 1, A2: '', A3: '#N/A', A4: 'x', A5: true }, [
  ['COUNT(A1:A5,)', 2],
  ['COUNT("3","x",TRUE,#N/A)', 2],
  ['COUNTA(A1:A9)', 5],
  ['COUNTA(,B1)', 1],
  ['COUNTBLANK(A1:A9)', 5],
  ['COUNTBLANK(1)', '#VALUE!'],
]);

/**
 * A10 is left out on purpose of the counts below: it is truly empty while A9 holds empty text, so
 * "" finds 2, "=" finds 1 and "<>" finds 11.
 */
const listed = {
  A1: 5,
  A2: '5',
  A3: 0.7999999999999999,
  A4: 'œ',
  A5: 'a*',
  A6: 'ab',
  A7: true,
  A8: '#N/A',
  A9: '',
  A11: 0,
  A12: 'b',
};

// 0.8 finds A3 because both have the same fifteen digits. The ranges of 200,000 and 200,001 rows
// lie on either side of MOST_EMPTY; both are counted by subtracting the ten filled cells that
// fail.
formulas('criteria', listed, [
  ['COUNTIF(A1:A12,5)', 2],
  ['COUNTIF(A1:A12,"5")', 2],
  ['COUNTIF(A1:A12,">4")', 1],
  ['COUNTIF(A1:A12,"<=5")', 3],
  ['COUNTIF(A1:A12,0.8)', 1],
  ['COUNTIF(A1:A12,"")', 2],
  ['COUNTIF(A1:A12,"=")', 1],
  ['COUNTIF(A1:A12,"<>")', 11],
  ['COUNTIF(A1:A12,">")', 0],
  ['COUNTIF(A1:A12,B1)', 1],
  ['COUNTIF(A1:A12,"oe")', 1],
  ['COUNTIF(A1:A12,"o*")', 0],
  ['COUNTIF(A1:A12,"a~*")', 1],
  ['COUNTIF(A1:A12,"A*")', 2],
  ['COUNTIF(A1:A12,"true")', 1],
  ['COUNTIF(A1:A12,"#n/a")', 1],
  ['COUNTIF(A1:A12,#N/A)', 1],
  ['COUNTIF(A1:A12,"<>b")', 11],
  ['COUNTIF(A1:A12,">a")', 4],
  ['COUNTIF(A:A,"<>5")', 1_048_574],
  ['COUNTIFS(A:A,"<>5",B:B,"",A:A,"<>b")', 1_048_573],
  ['COUNTIF(A1:A200000,"")', 199990],
  ['COUNTIF(A1:A200001,"")', 199991],
  ['COUNTIF(A:A,"b")', 1],
  ['COUNTIF({1,2},1)', '#VALUE!'],
  ['COUNTIF((A1,A2),1)', '#VALUE!'],
]);

// The tiny sums are exact: 0.7 + 0.1 - 0.8 leaves a binary remainder, so another order of adding
// would break them. C5 alone stands for C5:C7, of which the first two are added: 1 + 2 = 3.
formulas(
  'cells added where criteria hold',
  { A1: 0.7, A2: 0.1, A3: -0.8, B1: 'x', B2: 'y', B3: 'x', B5: 'x', C5: 1, C6: 2, C7: 4, D1: 1, D2: '#N/A', D3: 'z' },
  [
    ['AVERAGEIF(A1:A3,">-1")', -3.700743415417188e-17],
    ['SUMIF(A1:A3,"<>")', -1.1102230246251565e-16],
    ['SUMIF(A1:A3,">0",C5)', 3],
    ['SUMIF(B1:B3,"x",D1:D3)', 1],
    ['SUMIF(B1:B3,"y",D1)', '#N/A'],
    ['SUMIF(A1:A3,">0",(C5,C6))', '#VALUE!'],
    ['SUMIF(A:A,">0",C2)', "refused: a range to add up that runs past the sheet's last row or column"],
    ['AVERAGEIF(B1:B3,"q",A1:A3)', '#DIV/0!'],
    ['COUNTIFS(A4:A6,"",B4:B6,"x")', 1],
    ['COUNTIFS(A1:A3,">0",B1:B3)', '#VALUE!'],
    ['COUNTIFS(A1:A3,">0",B1:B2,"x")', '#VALUE!'],
    ['SUMIFS(A1:A3,B1:B3,"x",A1:A3,">0")', 0.7],
    ['SUMIFS(A1:A2,B1:B3,"x")', '#VALUE!'],
    ['AVERAGEIFS(A1:A3,B1:B3,"y")', 0.1],
    ['MAXIFS(A1:A3,B1:B3,"x")', 0.7],
    ['MINIFS(A1:A3,B1:B3,"x")', -0.8],
    ['MAXIFS(D1:D3,B1:B3,"q")', 0],
  ],
);

// Each list item is answered by itself and SUM joins the results: COUNTIF gives 1, 2, 2, 1, whose
// reciprocals add up to 3, and SUMIFS gives 3 and 10.
formulas(
  'a list where one value is taken is answered value by value in an array formula',
  { A1: 3, A2: 5, A3: 5, A4: 9 },
  [
    ['SUM(LARGE(A1:A4,{1,2}))', 14],
    ['SUM(1/COUNTIF(A1:A4,A1:A4))', 3],
    ['SUM(SUMIFS(A1:A4,A1:A4,{3,5}))', 13],
    ['RANK(A1:A2,A1:A4)', [[4], [2]]],
    ['QUARTILE(A1:A4,{0,9})', [[3, '#NUM!']]],
  ],
  { array: true },
);

test('a long column is read once, and a kept one answers as a fresh one', () => {
  const cells: Record<string, number | string | boolean> = {};
  const words = ['x', 'X', 'é', 'e', 'œ', 'oe', '7', '7.0', 'co-op', 'coop', '#N/A', 'zz', 'x y'];
  for (let row = 1; row <= 300; row++) {
    const kind = row % 5;
    if (kind === 0) continue;
    cells[`A${row}`] = kind < 3 ? words[(row * 7) % words.length]! : (row * 3) % 11;
    cells[`B${row}`] = row;
  }
  // Without a stamp answerAt keeps nothing, so these answers are the measure for the kept ones.
  const fresh: CalcModel = { ...modelOf(cells), stamp: undefined } as unknown as CalcModel;
  let reads = 0;
  const plain = modelOf(cells);
  const kept: CalcModel = {
    ...plain,
    // Counts walks over an area; single cells read through `cell` are not counted.
    each: (sheet, area, visit) => {
      reads++;
      return plain.each(sheet, area, visit);
    },
  };
  const asked: string[] = [];
  // The ends go 100, 300, 200, so a list kept for one length is met by both a longer and a shorter
  // range and must not be reused as it is.
  for (const criterion of [
    '"x"',
    '"É"',
    '"oe"',
    '7',
    '"7"',
    '"coop"',
    '"co-op"',
    '">3"',
    '"<>x"',
    '"#n/a"',
    '"z*"',
    '""',
  ])
    for (const end of [100, 300, 200])
      asked.push(`COUNTIF(A1:A${end},${criterion})`, `SUMIF(A1:A${end},${criterion},B1)`);
  asked.push('RANK(7,A1:A200)', 'LARGE(B1:B300,3)', 'LARGE(B1:B100,3)', 'SUM(B1:B250)', 'SUM(A1:A300)');
  // Running totals go on from one another, and start again for a shorter one.
  for (const end of [60, 61, 250, 90, 250])
    asked.push(`SUM(B$1:B${end})`, `MAX(B1:B${end})`, `SUM(B1:B${end},1,B1:B${end})`);
  const answers = (model: CalcModel): Shown[] => asked.map(text => answerOf(text, model));
  assert.deepEqual(answers(kept), answers(fresh));
  const once = reads;
  answers(kept);
  // The second round may not walk the sheet at all: whatever it needs must have been kept by the
  // first.
  assert.equal(reads, once);
});

test('a column is read again when its stamp changes, and a refusing text refuses from the index too', () => {
  const cells: Record<string, number | string | boolean> = { A1: 'x' };
  for (let row = 2; row < 80; row++) cells[`A${row}`] = 'y';
  let stamp = 0;
  let model = modelOf(cells);
  const live: CalcModel = {
    ...model,
    // Both readers look up `model` at each call, so assigning a new one below changes the sheet
    // under the same live object. The spread alone would go on reading the first.
    cell: (...at) => model.cell(...at),
    each: (sheet, area, visit) => model.each(sheet, area, visit),
    stamp: () => stamp,
  };
  const count = (criterion: string) => answerOf(`COUNTIF(A1:A90,${criterion})`, live);
  assert.deepEqual([count('"x"'), count('"x"'), count('"y"')], [1, 1, 78]);
  model = modelOf({ ...cells, A1: 'm2', A2: 'm2', A3: 'm²' });
  // Kept columns are told of the new cells by this alone; without it the old counts would stand.
  stamp++;
  const refused = 'refused: comparing text that differs only by "²", which Excel may see as no difference';
  // Asked twice, so that a refusal comes again instead of turning into a kept count.
  assert.deepEqual([count('"m2"'), count('"m2"'), count('"M2"'), count('"m²"')], [refused, refused, refused, refused]);
});

// "A" equals "a", so rows 1 and 4 drop out and B3 is text: 2 - 8 = -6. The empty rows meet "<>a"
// as well, over more cells than are followed one by one, so the filled cells of the column to add
// lead the search.
formulas(
  'a whole column is added up but for some rows',
  { A1: 'a', A3: 'b', A4: 'A', B1: 1, B2: 2, B3: 'x', B4: 4, B9: -8 },
  [
    ['SUMIF(A:A,"<>a",B:B)', -6],
    ['SUMIF(A:A,"<>a",B1)', -6],
    ['SUMIFS(B:B,A:A,"<>a",C:C,"")', -6],
    ['AVERAGEIFS(B:B,A:A,"<>a")', -3],
    ['MAXIFS(B:B,A:A,"")', 2],
    ['SUMIFS(B:B,A:A,"<>a",B:B,">0")', 2],
    ['SUMIFS(A:B,B:C,"<>4")', -1],
  ],
);
