/** What a business has, less what it owes, is its owners' money: both are worked out from their own lines and compared. */
import { CHANGE } from '../columns.ts';
import type { Column, Outcome, Summary } from '../types.ts';

/**
 * Heads of the two money columns in every part. `CHANGE` and the formulas below refer to them by
 * these words, so they must be renamed together.
 */
const YEARS = ['This year', 'Last year'];

/**
 * The same columns for every part, with just the first head differing, so that each outcome finds
 * the same three money columns in all parts.
 */
const columns = (head: string): readonly Column[] => [
  { head, width: 42, given: true },
  ...YEARS.map((year): Column => ({ head: year, format: 'money', width: 14, total: 'sum' })),
  CHANGE,
];

/**
 * Writes one formula for each year and for “Change”. The same formula serves all three because it
 * only adds and subtracts: net assets change by −5,400 + 9,100 + 500 + 3,000 = 7,200, which is
 * also 30,000 − 22,800. A formula that multiplied or divided would not hold for “Change”.
 */
const outcome = (name: string, of: (head: string) => string, more: Partial<Outcome> = {}): Outcome => ({
  outcome: name,
  under: Object.fromEntries([...YEARS, 'Change'].map(head => [head, of(head)])),
  ...more,
});

/**
 * Formulas refer to a part by its `name`, such as “Fixed”, while `total` is another text, so
 * renaming a part means changing the outcomes too. “Both sides” looks at this year alone, and
 * shows a dash while net assets and capital are both zero, as an empty sheet would otherwise claim
 * to agree. The difference is rounded to cents because it is compared with exactly 0, and sums of
 * fractions can leave a tiny remainder. Money taken out is typed with a minus, since the owners'
 * part is simply added up.
 */
export const kind: Summary = {
  shape: 'summary',
  what: 'What a business has and owes on one day, and whether both sides agree',
  sheet: 'Balance sheet',
  how: 'Take every balance from the books on the last day of the year.',
  top: [
    { name: 'Business', value: 'Bicycle shop' },
    { name: 'On the day', format: 'date', value: '2026-03-31' },
    {
      name: 'Both sides',
      formula:
        'IF(AND({Net assets.This year}=0,{Owners.This year}=0),"–",IF({Difference.This year}=0,"Agree","Do not agree"))',
      states: { Agree: 'good', 'Do not agree': 'bad' },
      main: true,
    },
  ],
  parts: [
    {
      name: 'Fixed',
      columns: columns('Kept for years'),
      example: [
        ['Tools and equipment, less depreciation', 12400, 14900],
        ['Vehicles, less depreciation', 8600, 11500],
        ['Buildings and land', null, null],
      ],
      room: 4,
      total: 'Fixed assets',
    },
    {
      name: 'Current',
      columns: columns('Money, and what soon becomes money'),
      example: [
        ['Stock', 15800, 14200],
        ['Customers owe us', 6300, 5100],
        ['Paid in advance', 800, 700],
        ['In the bank', 9450, 3200],
        ['Cash', 150, 200],
      ],
      room: 6,
      total: 'Current assets',
    },
    {
      name: 'Soon',
      columns: columns('To be paid within a year'),
      example: [
        ['We owe suppliers', 7900, 8300],
        ['VAT and taxes', 4100, 3600],
        ['Overdraft and credit cards', 500, 1100],
        ['Loans, the part paid back within a year', 3000, 3000],
      ],
      room: 5,
      total: 'Current liabilities',
    },
    outcome('Current assets less current liabilities', year => `{Current.${year}}-{Soon.${year}}`),
    {
      name: 'Later',
      columns: columns('To be paid later'),
      example: [['Loans, the rest', 8000, 11000]],
      room: 2,
      total: 'Long-term liabilities',
    },
    outcome('Net assets', year => `{Fixed.${year}}+{Current.${year}}-{Soon.${year}}-{Later.${year}}`, { main: true }),
    {
      name: 'Owners',
      columns: columns('The owners’ money'),
      example: [
        ['Put in by the owners', 10000, 10000],
        ['Profit kept from earlier years', 12800, 11300],
        ['Profit of the year', 19200, 13500],
        ['Taken out in the year, with a minus', -12000, -12000],
      ],
      room: 5,
      total: 'Capital',
    },
    outcome('Difference', year => `ROUND({Net assets.${year}}-{Owners.${year}},2)`, {
      marks: [{ when: '[.]<>0', tone: 'bad' }],
    }),
  ],
  notes: ['Net assets and capital must be the same. If not, a balance is missing or on the wrong side.'],
  // 21,000 + 32,500 − 15,500 − 8,000, and 10,000 + 12,800 + 19,200 − 12,000. Last year ended with 22,800 = 10,000 + 12,800.
  results: {
    'Current assets less current liabilities.This year': 17000,
    'Net assets.This year': 30000,
    'Owners.This year': 30000,
    'Net assets.Last year': 22800,
    'Difference.Last year': 0,
    'Both sides': 'Agree',
  },
};
