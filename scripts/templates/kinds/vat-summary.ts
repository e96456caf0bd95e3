/**
 * The usual way: VAT charged on sales, less VAT paid on what was bought for the business. Flat-rate schemes and businesses that
 * can claim only a part follow other rules.
 */
import type { Column, Summary, Value } from '../types.ts';

/**
 * Both lists take their columns from here. VAT is rounded before the adjustment is added, so
 * 42,000 at 20% with −0.35 gives 8,400 − 0.35 = 8,399.65. `needsOne` keeps VAT empty only while
 * both the amount and the adjustment are empty, and “With VAT” follows it. That second formula
 * holds an `IF` with quotes, which `inAllLines` cannot turn into a sum over all lines, so `lines`
 * spells it out.
 */
const columns = (head: string): readonly Column[] => [
  { head, width: 30, given: true },
  { head: 'Without VAT', format: 'money', width: 14, total: 'sum' },
  { head: 'Rate', format: 'rate', width: 9, given: true },
  { head: 'Adjustment', format: 'money', width: 13, total: 'sum' },
  {
    head: 'VAT',
    format: 'money',
    width: 14,
    needsOne: ['Without VAT', 'Adjustment'],
    formula: 'ROUND([Without VAT]*[Rate],2)+[Adjustment]',
    total: 'sum',
  },
  {
    head: 'With VAT',
    format: 'money',
    width: 14,
    formula: 'IF([VAT]="","",[Without VAT]+[VAT])',
    lines: '[Without VAT*]+[VAT+]',
    total: 'sum',
  },
];

/**
 * Each row holds four values, one for each column without a formula; `Plan.list` throws on another
 * number. Four rows fit a `room` of 6 and leave two lines free.
 */
const rates = (standard: readonly [Value, Value | null], reduced: Value, zero: Value): (Value | null)[][] => [
  ['Standard rate', standard[0], 0.2, standard[1]],
  ['Reduced rate', reduced, 0.05, null],
  ['Zero rate', zero, 0, null],
  ['Exempt from VAT', null, 0, null],
];

/**
 * The cells at the top name totals that stand further down, which works because formulas wait
 * until all cells have their places. The outcome takes its columns from the list laid out last, so
 * it has to follow one. With the example it gives 8,459.65 − 3,732 = 4,727.65.
 */
export const kind: Summary = {
  shape: 'summary',
  what: 'VAT on sales and on what was bought, and what has to be paid for the quarter',
  sheet: 'VAT',
  how: 'Add up the period’s sales and purchases by rate, and type the sums in here.',
  top: [
    { name: 'From', format: 'date', value: '2026-01-01' },
    { name: 'To', format: 'date', value: '2026-03-31' },
    { name: 'VAT on sales', format: 'money', formula: '{Sales.VAT}' },
    { name: 'On purchases', format: 'money', formula: '{Purchases.VAT}' },
    { name: 'To pay', format: 'money', formula: '{VAT to pay.VAT}', main: true },
  ],
  parts: [
    {
      name: 'Sales',
      columns: columns('Sales'),
      example: rates([42000, -0.35], 1200, 3000),
      room: 6,
      total: 'All sales',
    },
    {
      name: 'Purchases',
      columns: columns('Bought for the business'),
      example: rates([18500, null], 640, 2100),
      room: 6,
      total: 'All purchases',
    },
    { outcome: 'VAT to pay', under: { VAT: '{Sales.VAT}-{Purchases.VAT}' }, main: true },
  ],
  notes: [
    'With a minus, VAT comes back to you.',
    '“Adjustment” is for the pennies by which your invoices differ from this, and for VAT that was wrong in an earlier period.',
    'In the United Kingdom’s return, box 1 is the VAT on sales, box 4 the VAT on purchases and box 5 what is to pay; boxes 6 and 7 are sales and purchases without VAT. For the flat-rate scheme this sheet is not right.',
  ],
  // 42,000 × 20% − 0.35 + 1,200 × 5% = 8,459.65; 18,500 × 20% + 640 × 5% = 3,732.
  results: {
    'Sales.Without VAT': 46200,
    'VAT on sales': 8459.65,
    'On purchases': 3732,
    'Sales.With VAT': 54659.65,
    'To pay': 4727.65,
  },
};
