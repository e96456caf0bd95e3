/*
 * Describes a year's sheet with one row a month, as data whose formulas are strings. Square
 * brackets name columns and curly ones name single figures or totals. What is typed under Sold
 * drives the rest: it decides which months count towards the differences and feeds the figures at
 * the top.
 */
import type { Summary } from '../types.ts';

/** Of the months that are filled in. */
const soFar = (head: string): string => `SUMPRODUCT(([Lines.Sold:]<>"")*1,[Lines.${head}:])`;

/**
 * The cells stand in the order of the columns Month, Last year, Target and Sold; the columns after
 * those are reckoned. A month not yet over has null, not 0, since a zero passes the test for a
 * filled month: with 0 for July, Target so far would be 68,100 instead of 57,800.
 */
const YEAR = [
  ['January', 8200, 8500, 8640],
  ['February', 7900, 8200, 7985],
  ['March', 9100, 9500, 9870],
  ['April', 9400, 9800, 10120],
  ['May', 10250, 10600, 10415],
  ['June', 10800, 11200, 11690],
  ['July', 9950, 10300, null],
  ['August', 8700, 9000, null],
  ['September', 9800, 10200, null],
  ['October', 10400, 10800, null],
  ['November', 11900, 12400, null],
  ['December', 13600, 14000, null],
] as const;

/**
 * Against target puts its row formula a second time in “lines”, over whole columns, where a month
 * without sales is multiplied by zero. Against last year has a total of its own because
 * percentages of months can't be added: 58,720 / 55,650 - 1 is about 5.5%. The Last year total
 * still covers twelve months, 120,000, so soFar has to cut it down for that. If two months tie for
 * best, MATCH with 0 finds the earlier one.
 */
export const kind: Summary = {
  shape: 'summary',
  what: 'The year’s sales month by month, against the target and the year before',
  sheet: 'Sales by month',
  how: 'Set the targets once, then fill in each month as it ends. Your year can begin in any month.',
  top: [
    { name: 'Sold so far', format: 'money', formula: 'SUM([Lines.Sold:])' },
    { name: 'Target so far', format: 'money', formula: soFar('Target') },
    { name: 'Ahead of the target', format: 'money', formula: '{Lines.Against target}', main: true },
    {
      name: 'Best month',
      formula: 'IF(COUNT([Lines.Sold:])=0,"",INDEX([Lines.Month:],MATCH(MAX([Lines.Sold:]),[Lines.Sold:],0)))',
    },
  ],
  parts: [
    {
      columns: [
        { head: 'Month', width: 18, given: true },
        { head: 'Last year', format: 'money', width: 15, total: 'sum' },
        { head: 'Target', format: 'money', width: 15, total: 'sum' },
        { head: 'Sold', format: 'money', width: 15, total: 'sum' },
        {
          head: 'Against target',
          format: 'money',
          width: 15,
          needs: ['Sold'],
          formula: '[Sold]-[Target]',
          marks: [{ when: 'AND(ISNUMBER([Against target]),[Against target]<0)', tone: 'bad' }],
          lines: '([Sold*]<>"")*([Sold*]-[Target*])',
          total: 'sum',
        },
        {
          head: 'Against last year',
          format: 'percent',
          width: 18,
          needs: ['Sold', 'Last year'],
          formula: 'IF([Last year]=0,"",[Sold]/[Last year]-1)',
          total: `IF(${soFar('Last year')}=0,"",[Sold]/${soFar('Last year')}-1)`,
        },
        { head: 'Year so far', format: 'money', width: 15, needs: ['Sold'], formula: 'SUM([Sold..])' },
      ],
      example: YEAR,
      room: 12,
      total: 'The year',
    },
  ],
  notes: ['The year’s differences count the months filled in so far, so that half a year is held against half a year.'],
  // Six months: 58,720 sold of 57,800 planned; 55,650 the year before.
  results: {
    'Sold so far': 58720,
    'Target so far': 57800,
    'Ahead of the target': 920,
    'Best month': 'June',
    'Lines.Against target@2': -215,
    'Lines.Year so far@3': 26495,
    'Lines.Last year': 120000,
  },
};
