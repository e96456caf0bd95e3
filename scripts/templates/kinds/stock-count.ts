/*
 * Describes a stocktaking sheet that sets what was counted against what should be there. Each line
 * works out its difference and its worth, and its state follows from the count and that
 * difference. The figures at the top show how much is left to count and what the result is worth
 * in money. An empty count means not yet counted, which is kept apart from a count of 0.
 */
import type { Tracker } from '../types.ts';

/**
 * The first factor of “Over or short” leaves out what is not counted yet; without it the 26 rolls
 * of twine would appear as a loss of 46.80. What remains is -1 × 4.20 + 1 × 9.75 = 5.55. State
 * asks for the empty count before it looks at Difference, which itself needs a count. The four
 * state names appear both in the list of states and in the formula and must match.
 */
export const kind: Tracker = {
  shape: 'tracker',
  what: 'Stocktaking: what should be on the shelves, what is, and what the difference is worth',
  sheet: 'Stock count',
  how: 'Fill in the items first, then walk along the shelves and type what you count. A 0 counts too.',
  top: [
    { name: 'Counted on', format: 'date', value: '2026-03-31' },
    { name: 'Counted by', value: 'Priya and Tom' },
    {
      name: 'Still to count',
      format: 'whole',
      formula: 'SUMPRODUCT(([Lines.Item*]<>"")*([Lines.Counted*]=""))',
    },
    {
      name: 'Over or short',
      format: 'money',
      formula: 'SUMPRODUCT(([Lines.Counted*]<>"")*([Lines.Counted*]-[Lines.Should be*])*[Lines.Cost each*])',
    },
    {
      name: 'Stock counted',
      format: 'money',
      formula: 'SUM([Lines.Worth:])+SUMPRODUCT([Lines.Worth+])',
      main: true,
    },
  ],
  list: {
    columns: [
      { head: 'Where', width: 14 },
      { head: 'Code', format: 'digits', width: 15 },
      { head: 'Item', width: 34 },
      { head: 'Should be', format: 'number', width: 12 },
      { head: 'Counted', format: 'number', width: 12 },
      { head: 'Cost each', format: 'money' },
      {
        head: 'Difference',
        format: 'number',
        width: 12,
        needs: ['Item', 'Counted'],
        formula: '[Counted]-[Should be]',
      },
      {
        head: 'Worth',
        format: 'money',
        needs: ['Counted', 'Cost each'],
        formula: 'ROUND([Counted]*[Cost each],2)',
      },
      {
        head: 'State',
        align: 'center',
        states: { 'To count': 'plain', Right: 'good', 'Too few': 'bad', 'Too many': 'warn' },
        needs: ['Item'],
        formula: 'IF([Counted]="","To count",IF([Difference]=0,"Right",IF([Difference]<0,"Too few","Too many")))',
      },
    ],
    example: [
      ['Yard', 'P-10', 'Potting compost, 40 litres', 35, 34, 4.2],
      ['Shelf 1', 'T-04', 'Watering can, 9 litres', 0, 1, 9.75],
      ['Shelf 1', 'T-09', 'Garden twine, 50 m', 26, null, 1.8],
      ['Shelf 3', 'P-21', 'Clay pots, 20 cm', 12, 12, 2.5],
    ],
    room: 100,
  },
  notes: [
    'The worth of the stock is what it cost you, not what you sell it for; what can no longer be sold for that counts for less.',
  ],
  // 34 × 4.20 + 9.75 + 12 × 2.50; one bag too few and one can too many.
  results: {
    'Still to count': 1,
    'Over or short': 5.55,
    'Stock counted': 182.55,
    'Lines.Difference@1': -1,
    'Lines.State@1': 'Too few',
    'Lines.State@3': 'To count',
  },
};
