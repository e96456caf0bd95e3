/** Goods count as a cost when they are sold: what lay there at the start, and what was bought, less what is left. */
import { CHANGE } from '../columns.ts';
import type { Column, Outcome, Summary } from '../types.ts';

/**
 * The same columns serve all four lists, so that the outcomes can subtract their totals under
 * equal names. Of sales uses the share formula for its total as well as for its lines, since [This
 * year] means the amount in whichever row the formula stands. Bicycles and parts come to 87,000 /
 * 120,000 = 0.725, and the total of Sales to 1.
 */
const columns = (head: string): readonly Column[] => [
  { head, width: 34, given: true },
  { head: 'This year', format: 'money', width: 14, total: 'sum' },
  { head: 'Last year', format: 'money', width: 14, total: 'sum' },
  CHANGE,
  {
    head: 'Of sales',
    format: 'rate',
    width: 11,
    needs: ['This year'],
    formula: share('[This year]'),
    total: share('[This year]'),
  },
];

/**
 * Gives the formula text for an amount as a part of all sales; nothing is reckoned here. It is
 * used for lines, totals and outcomes alike, so one divisor holds for the whole sheet.
 */
function share(amount: string): string {
  // Without sales the cell stays empty instead of showing a division by zero. The part must keep
  // the name Sales for this to find its total.
  return `IF({Sales.This year}=0,"",${amount}/{Sales.This year})`;
}

/** What is left of one line after a list is taken from it. */
const left = (outcome: string, from: string, taken: string, main?: true): Outcome => ({
  outcome,
  ...(main && { main }),
  under: {
    'This year': `{${from}.This year}-{${taken}.This year}`,
    'Last year': `{${from}.Last year}-{${taken}.Last year}`,
    Change: `{${from}.Change}-{${taken}.Change}`,
    'Of sales': share('[This year]'),
  },
});

/**
 * The outcomes form a chain: Gross profit is the start of Operating profit, and that of Profit
 * after tax, so a renamed one must also be renamed in the next call of left. Costs are typed as
 * positive amounts because left subtracts them. The stock at the end is the exception: its minus
 * takes it out of its own list. Of sales is worked out anew for each outcome from its own amount,
 * 69,000 / 120,000 = 0.575. Change is subtracted like the years: 11,500 - 3,200 - 2,450 - 1,030.50
 * = 4,819.50.
 */
export const kind: Summary = {
  shape: 'summary',
  what: 'What a business sold, what that cost, and the profit of the year beside the year before',
  sheet: 'Profit and loss',
  how: 'Sales and costs belong to the year they were made in, whenever they were paid.',
  top: [
    { name: 'Business', value: 'Bicycle shop' },
    { name: 'Year ending', format: 'date', value: '2026-03-31' },
    { name: 'Profit for the year', format: 'money', formula: '{Profit after tax.This year}', main: true },
  ],
  parts: [
    {
      name: 'Sales',
      columns: columns('Sales'),
      example: [
        ['Bicycles and parts', 87000, 79200],
        ['Repairs', 31500, 28400],
        ['Other sales', 1500, 900],
      ],
      room: 5,
      total: 'All sales',
    },
    {
      name: 'Cost of sales',
      columns: columns('Cost of sales'),
      example: [
        ['Stock at the start of the year', 14200, 12900],
        ['Goods bought', 52600, 49100],
        ['Stock at the end, with a minus', -15800, -14200],
      ],
      room: 4,
      total: 'Cost of what was sold',
    },
    left('Gross profit', 'Sales', 'Cost of sales'),
    {
      name: 'Running costs',
      columns: columns('Running costs'),
      example: [
        ['Wages and pensions', 24600, 22900],
        ['Rent and rates', 9600, 9600],
        ['Gas, electricity and water', 2340, 2110],
        ['Insurance', 860, 820],
        ['Phone and internet', 540, 540],
        ['Van and travel', 1900, 1760],
        ['Advertising', 1150, 900],
        ['Accountant', 780, 750],
        ['Bank charges', 310, 290],
        ['Repairs and cleaning', 420, 380],
        ['Depreciation', 1500, 1500],
        ['Anything else', null, null],
      ],
      room: 14,
      total: 'All running costs',
    },
    left('Operating profit', 'Gross profit', 'Running costs'),
    {
      name: 'Interest and tax',
      columns: columns('Interest and tax'),
      example: [
        ['Interest paid', 600, 700],
        ['Tax on the profit', 4636, 3505.5],
      ],
      room: 3,
      total: 'Interest and tax together',
    },
    left('Profit after tax', 'Operating profit', 'Interest and tax', true),
  ],
  notes: [
    'All amounts are without VAT, if you charge it. Who pays tax on the profit in person leaves that line empty.',
  ],
  // Sales 87,000 + 31,500 + 1,500; what was sold cost 14,200 + 52,600 − 15,800 = 51,000. Of 69,000 go 44,000 and 5,236.
  results: {
    'Sales.This year': 120000,
    'Gross profit.This year': 69000,
    'Gross profit.Of sales': 0.575,
    'Running costs.This year': 44000,
    'Operating profit.This year': 25000,
    'Profit for the year': 19764,
    'Profit after tax.Last year': 14944.5,
    'Profit after tax.Change': 4819.5,
  },
};
