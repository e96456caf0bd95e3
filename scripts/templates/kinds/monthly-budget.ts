/*
 * Describes a month's budget in two parts of the same build, money in and money out, whose planned
 * and actual totals meet at the top as two balances. The parts differ only in their last column:
 * income above the plan is not set against other lines, while overspending is.
 */
import type { Column, Summary } from '../types.ts';

/**
 * The given column is spread last, so a format or width of its own would replace the ones set
 * here.
 */
const columns = (head: string, open: Column): readonly Column[] => [
  { head, width: 30, given: true },
  { head: 'Planned', format: 'money', width: 14, total: 'sum' },
  { head: 'Actual', format: 'money', width: 14, total: 'sum' },
  { format: 'money', width: 15, ...open },
];

/** More than was planned makes up for nothing that is still to come. */
const STILL_TO_COME: Column = {
  head: 'Still to come',
  needs: ['Planned'],
  formula: 'MAX(0,[Planned]-[Actual])',
  lines: '([Planned*]>[Actual*])*([Planned*]-[Actual*])',
  total: 'sum',
};
/**
 * Minus amounts stay in the total, so overspending on one line uses up what another has left: 3377
 * − 3366 = 11. Either figure is enough, so that an expense nobody planned still shows up as a
 * minus.
 */
const LEFT_TO_SPEND: Column = {
  head: 'Left to spend',
  needsOne: ['Planned', 'Actual'],
  formula: '[Planned]-[Actual]',
  total: 'sum',
  marks: [{ when: 'N([Left to spend])<0', tone: 'bad' }],
};

/**
 * The part names In and Out are what the top formulas and the results refer to: 3732 − 3377 = 355
 * planned, 3807 − 3366 = 441 so far. Still to come is 0 although the second wage brought 35 more
 * than planned, since each line stops at 0. Food is the fourth line out: 620 − 655.30 = −35.30,
 * marked red.
 */
export const kind: Summary = {
  shape: 'summary',
  what: 'What a household or family takes in and spends in a month, planned and real, and what is left',
  sheet: 'Budget',
  how: 'Plan the month first, then fill in what really came and went.',
  top: [
    { name: 'Month', value: 'March' },
    { name: 'Plan leaves', format: 'money', formula: '{In.Planned}-{Out.Planned}' },
    { name: 'Left so far', format: 'money', formula: '{In.Actual}-{Out.Actual}', main: true },
  ],
  parts: [
    {
      name: 'In',
      columns: columns('Money in', STILL_TO_COME),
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
      columns: columns('Money out', LEFT_TO_SPEND),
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
  // In: 2450 + 1215 + 102 + 40 = 3807, planned 3732. Out: 1150 + 148 + 212.40 + 655.30 + 58 + 86 + 219.50 + 148 + 45
  // + 206.80 + 25 + 350 + 62 = 3366, planned 3377.
  results: {
    'Plan leaves': 355,
    'Left so far': 441,
    'In.Still to come': 0,
    'Out.Left to spend': 11,
    'Out.Left to spend@4': -35.3,
  },
};
