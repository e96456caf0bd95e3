/*
 * Sets what is owned against what is owed, at two moments. Both lists get their columns from one
 * function, so their totals carry the same names and can be subtracted column by column. The
 * closing outcome does that for both moments and for the change between them, while the top
 * repeats the present figures.
 */
import type { Column, Summary } from '../types.ts';

/**
 * One filled amount is enough for a Change, so a thing that is new or gone still shows its full
 * difference; the empty side counts as zero.
 */
const columns = (head: string): readonly Column[] => [
  { head, width: 34, given: true },
  { head: 'Last time', format: 'money', width: 15, total: 'sum' },
  { head: 'Now', format: 'money', width: 15, total: 'sum' },
  {
    head: 'Change',
    format: 'money',
    width: 15,
    needsOne: ['Last time', 'Now'],
    formula: '[Now]-[Last time]',
    total: 'sum',
  },
];

/**
 * Debts are typed as plain positive amounts, because the formulas take Owe away from Own. A
 * falling debt therefore raises the result: Own changed by 9,140 and Owe by -6,120, which makes
 * 15,260, the same as 171,370 - 156,110. The part names Own and Owe are used inside the formulas
 * and must change together with them.
 */
export const kind: Summary = {
  shape: 'summary',
  what: 'Savings, pension, investments and all else you own, less what you owe, and how it has changed',
  sheet: 'Net worth',
  how: 'Fill in what each thing would fetch today. Next time, copy “Now” to “Last time” first.',
  top: [
    { name: 'As of', format: 'date', value: '2026-03-31' },
    { name: 'Owned', format: 'money', formula: '{Own.Now}' },
    { name: 'Owed', format: 'money', formula: '{Owe.Now}' },
    { name: 'Net worth', format: 'money', formula: '{Own.Now}-{Owe.Now}', main: true },
  ],
  parts: [
    {
      name: 'Own',
      columns: columns('What you own'),
      example: [
        ['Home', 245000, 250000],
        ['Current account', 1850, 2140],
        ['Savings', 8200, 9400],
        ['Pension', 61500, 64800],
        ['Shares and funds', 3900, 4150],
        ['Car', 7500, 6600],
        ['Money others owe you', null, null],
      ],
      room: 10,
      total: 'All you own',
    },
    {
      name: 'Owe',
      columns: columns('What you owe'),
      example: [
        ['Mortgage', 168000, 163500],
        ['Car loan', 3200, 1900],
        ['Credit cards', 640, 320],
        ['Student loan', null, null],
        ['Other loans', null, null],
      ],
      room: 8,
      total: 'All you owe',
    },
    {
      outcome: 'Net worth',
      under: {
        'Last time': '{Own.Last time}-{Owe.Last time}',
        Now: '{Own.Now}-{Owe.Now}',
        Change: '{Own.Change}-{Owe.Change}',
      },
      main: true,
    },
  ],
  // Now: 337,090 owned and 165,720 owed. Last time: 327,950 and 171,840.
  results: {
    Owned: 337090,
    Owed: 165720,
    'Net worth': 171370,
    'Net worth.Last time': 156110,
    'Net worth.Change': 15260,
  },
};
