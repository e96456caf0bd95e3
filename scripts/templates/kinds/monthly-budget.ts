import type { Column, Summary } from '../types.ts';

const columns = (head: string, more: string): readonly Column[] => [
  { head, width: 30, given: true },
  { head: 'Planned', format: 'money', width: 14, total: 'sum' },
  { head: 'Actual', format: 'money', width: 14, total: 'sum' },
  {
    head: 'Difference',
    format: 'money',
    width: 14,
    formula: more,
    total: more === IN ? '[Actual]-[Planned]' : '[Planned]-[Actual]',
  },
];
/** More money than planned is good where it comes in, less where it goes out. */
const IN = 'IF(AND([Planned]="",[Actual]=""),"",[Actual]-[Planned])';
const OUT = 'IF(AND([Planned]="",[Actual]=""),"",[Planned]-[Actual])';

export const kind: Summary = {
  shape: 'summary',
  what: 'What comes in, what goes out and what is left at the end of the month',
  sheet: 'Budget',
  how: 'Plan the month first, then fill in what really came and went.',
  top: [
    { name: 'Money in', format: 'money', formula: '{In.Actual}' },
    { name: 'Money out', format: 'money', formula: '{Out.Actual}' },
    { name: 'Left over', format: 'money', formula: '{In.Actual}-{Out.Actual}', main: true },
  ],
  parts: [
    {
      name: 'In',
      columns: columns('Money in', IN),
      example: [
        ['Wages after tax', 2450, 2450],
        ['Second wage', 1180, 1215],
        ['Child benefit', 102, 102],
        ['Anything else', null, 40],
      ],
      room: 5,
      total: 'All money in',
    },
    {
      name: 'Out',
      columns: columns('Money out', OUT),
      example: [
        ['Rent or mortgage', 1150, 1150],
        ['Council tax', 148, 148],
        ['Gas, electricity and water', 195, 212.4],
        ['Food and household', 620, 655.3],
        ['Phone and internet', 58, 58],
        ['Insurance', 86, 86],
        ['Car, fuel and fares', 240, 219.5],
        ['Children and school', 130, 148],
        ['Clothes', 80, 45],
        ['Going out and hobbies', 180, 206.8],
        ['Presents', 40, 25],
        ['Savings', 350, 350],
        ['Anything else', 100, 62],
      ],
      room: 15,
      total: 'All money out',
    },
  ],
  // In: 2450 + 1215 + 102 + 40. Out: 1150 + 148 + 212.40 + 655.30 + 58 + 86 + 219.50 + 148 + 45 + 206.80 + 25 + 350 + 62.
  results: {
    'Money in': 3807,
    'Money out': 3366,
    'Left over': 441,
    'In.Planned': 3732,
    'Out.Planned': 3377,
    'Out.Difference': 11,
  },
};
