/** The workbooks in which formulas of many cells are typed. What a check relies on stands beside each. */
import type { Cell, Value, Workbook } from './workbook.ts';

const of = (cells: { readonly [ref: string]: Cell | Value }): Workbook => ({ sheets: [{ name: 'Sheet1', cells }] });

/** Three figures, and nothing to the right of them. */
const FIGURES = { A1: 3, A2: 1, A3: 2 } as const;

/**
 * M1 keeps what is above 1, so 3 and 2; with 5 in A2 it keeps all three. Worked out by Excel's published rules, not saved
 * by Excel.
 */
const filter = of({
  ...FIGURES,
  E1: { formula: 'A1:A3', value: 3, spills: 'E1:E3' },
  E2: 1,
  E3: 2,
  M1: { formula: '_xlfn._xlws.FILTER(A1:A3,A1:A3>1)', value: 3, spills: 'M1:M2' },
  M2: 2,
});

/** The lines of "Data" come to 262.5, which "Totals", the sheet in front, says in B1. */
const SALES = [
  ['Paper', 3, 2.5],
  ['Pens', 6, 3.75],
  ['Folders', 9, 5],
  ['Rolls', 12, 6.25],
  ['Clips', 15, 7.5],
] as const;

const added: Workbook = {
  front: 1,
  sheets: [
    {
      name: 'Data',
      cells: {
        ...{ A1: 'Item', B1: 'Sold', C1: 'Price', D1: 'Together' },
        ...Object.fromEntries(
          SALES.flatMap(([item, sold, price], at) => {
            const row = at + 2;
            const together: Cell = { formula: `B${row}*C${row}`, value: sold * price };
            return [
              [`A${row}`, item],
              [`B${row}`, sold],
              [`C${row}`, price],
              [`D${row}`, together],
            ];
          }),
        ),
      },
    },
    { name: 'Totals', cells: { A1: 'All sales', B1: { formula: 'SUM(Data!D2:D6)', value: 262.5 } } },
  ],
};

export const FORMULA_BOOKS: { readonly [file: string]: Workbook } = {
  'spills/known-before.xlsx': of(FIGURES),
  'spills/filter.xlsx': filter,
  'arrays/before.xlsx': of({ A1: 5 }),
  'let/before.xlsx': of(FIGURES),
  'cse/before.xlsx': of(FIGURES),
  // The second sheet is empty.
  'shapefns/before.xlsx': {
    sheets: [
      { name: 'Figures', cells: FIGURES },
      { name: 'Functions', cells: {} },
    ],
  },
  'addedsheet/base.xlsx': added,
};
