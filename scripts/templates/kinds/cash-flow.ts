/** A forecast counts money in the month in which it reaches the bank or leaves it, VAT included. */
import type { Column, Summary, Value } from '../types.ts';

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** Shown whole, but pennies and what is paid back go in as well. */
const ANY = { holds: 'ISNUMBER([.])', says: 'Type a number here, without words. Decimals take a point: 12.5.' };

const columns = (head: string): readonly Column[] => [
  { head, width: 29, given: true },
  ...MONTHS.map((month): Column => ({ head: month, format: 'whole', rule: ANY, total: 'sum' })),
  {
    head: 'Year',
    format: 'whole',
    width: 11,
    formula: 'IF(COUNT([Jan>Dec])=0,"",SUM([Jan>Dec]))',
    lines: '[Jan*Dec]',
    total: 'sum',
  },
];

const each = (of: (month: string, at: number) => string): { [head: string]: string } =>
  Object.fromEntries(MONTHS.map((month, at) => [month, of(month, at)]));

/** The same every month. */
const monthly = (amount: number): number[] => MONTHS.map(() => amount);
/** In some months only. */
const inMonths = (amounts: { readonly [month: string]: number }): (Value | null)[] =>
  MONTHS.map(month => amounts[month] ?? null);

export const kind: Summary = {
  shape: 'summary',
  what: 'A forecast for twelve months: what reaches the bank, what leaves it, and whether it lasts',
  sheet: 'Cash flow',
  how: 'Put every amount into the month in which the bank will see it. Type over the months if your year starts in another one.',
  top: [
    { name: 'Business', value: 'Garden and landscape work' },
    { name: 'In the bank now', format: 'money', value: 5500 },
    { name: 'At the end of the year', format: 'money', formula: '{In the bank at the end.Year}' },
    {
      name: 'Lowest balance',
      format: 'money',
      formula: 'MIN({In the bank at the end.Jan}:{In the bank at the end.Dec})',
      main: true,
      marks: [{ when: '[.]<0', tone: 'bad' }],
    },
  ],
  parts: [
    {
      name: 'In',
      columns: columns('Money in'),
      example: [
        ['Customers pay', 1800, 2100, 5200, 8400, 9600, 9200, 7800, 6900, 7400, 6100, 3600, 1900],
        ['Loans and grants', ...inMonths({ Mar: 5000 })],
        ['Own money put in', ...inMonths({})],
        ['Anything else', ...inMonths({})],
      ],
      room: 5,
      total: 'All money in',
    },
    {
      name: 'Out',
      columns: columns('Money out'),
      example: [
        ['Goods and materials', 300, 400, 1500, 2100, 2300, 2200, 1900, 1600, 1700, 1400, 700, 300],
        ['Wages', ...monthly(1500)],
        ['Tax and pensions on wages', ...monthly(350)],
        ['Rent and rates', ...monthly(400)],
        ['Van, fuel and travel', ...monthly(260)],
        ['Insurance', ...inMonths({ Jan: 720 })],
        ['Phone, energy and water', ...monthly(110)],
        ['VAT and taxes', ...inMonths({ Jan: 1100, Apr: 600, Jul: 2400, Oct: 2100 })],
        ['Tools and machines', ...inMonths({ Mar: 5400 })],
        ['Loans paid back', ...inMonths({}).map((_, at) => (at < 3 ? null : 450))],
        ['Taken out for yourself', ...monthly(900)],
        ['Anything else', ...inMonths({})],
      ],
      room: 14,
      total: 'All money out',
    },
    {
      outcome: 'More in than out',
      under: { ...each(month => `{In.${month}}-{Out.${month}}`), Year: '{In.Year}-{Out.Year}' },
    },
    {
      outcome: 'In the bank at the start',
      under: {
        ...each((_, at) => (at === 0 ? '{In the bank now}' : `{In the bank at the end.${MONTHS[at - 1]}}`)),
        Year: '{In the bank now}',
      },
    },
    {
      outcome: 'In the bank at the end',
      under: {
        ...each(month => `{In the bank at the start.${month}}+{More in than out.${month}}`),
        Year: '{In the bank at the start.Year}+{More in than out.Year}',
      },
      main: true,
      marks: [{ when: '[.]<0', tone: 'bad' }],
    },
  ],
  notes: ['A month in red ends below zero: talk to the bank before, or move what can wait.'],
  turned: true,
  // January: 5,500 + 1,800 − (300 + 3,520 every month + 720 + 1,100); February − 1,820; March 10,200 − 10,420.
  results: {
    'In the bank at the end.Jan': 1660,
    'In the bank at the end.Feb': -160,
    'Lowest balance': -380,
    'In.Year': 75000,
    'Out.Year': 75010,
    'At the end of the year': 5490,
  },
};
