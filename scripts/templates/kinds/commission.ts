/** One rate up to the target and another above it, on what was sold less what came back. */
import type { Ledger } from '../types.ts';

export const kind: Ledger = {
  shape: 'ledger',
  what: 'What each seller earns on the month’s sales, with a better rate above the target',
  sheet: 'Commission',
  how: 'One line for each seller. Rates count for what was sold less what came back.',
  top: [
    { name: 'Month', value: 'March' },
    { name: 'Rate to the target', format: 'rate', value: 0.05, given: true },
    { name: 'Rate above it', format: 'rate', value: 0.08, given: true },
    { name: 'Left to pay', format: 'money', formula: '{Lines.Left to pay}', main: true },
  ],
  list: {
    columns: [
      { head: 'Seller', width: 24 },
      { head: 'Target', format: 'money', width: 14, total: 'sum' },
      { head: 'Sold', format: 'money', width: 14, total: 'sum' },
      { head: 'Sent back', format: 'money', width: 13, total: 'sum' },
      {
        head: 'Of the target',
        format: 'percent',
        width: 14,
        needs: ['Sold', 'Target'],
        formula: 'IF([Target]=0,"",([Sold]-[Sent back])/[Target])',
        // Of those who have one.
        total:
          'IF([Target]=0,"",(SUMIF([Lines.Target:],">0",[Lines.Sold:])-SUMIF([Lines.Target:],">0",[Lines.Sent back:]))/[Target])',
        marks: [{ when: 'AND(ISNUMBER([Of the target]),[Of the target]>=1)', tone: 'good' }],
      },
      {
        head: 'Commission',
        format: 'money',
        width: 14,
        needs: ['Sold'],
        formula:
          'ROUND(([Sold]-[Sent back])*{Rate to the target}+IF([Target]="",0,MAX(0,[Sold]-[Sent back]-[Target]))*({Rate above it}-{Rate to the target}),2)',
        lines:
          '([Sold*]<>"")*ROUND(([Sold*]-[Sent back*])*{Rate to the target}+([Target*]<>"")*([Sold*]-[Sent back*]>[Target*])*([Sold*]-[Sent back*]-[Target*])*({Rate above it}-{Rate to the target}),2)',
        total: 'sum',
      },
      { head: 'Already paid', format: 'money', width: 14, total: 'sum' },
      {
        head: 'Left to pay',
        format: 'money',
        width: 14,
        needsOne: ['Commission', 'Already paid'],
        formula: 'N([Commission])-[Already paid]',
        lines: '[Commission+]-[Already paid*]',
        total: 'sum',
      },
    ],
    example: [
      ['Mina Holt', 8000, 9400, 200, 150],
      ['Jo Reid', 8000, 6150, null, null],
      ['Sam Okoro', 5000, 5000, null, 100],
    ],
    room: 25,
    total: 'All sellers',
  },
  pages: 'one',
  // Mina sold 9200: 8000 × 5% + 1200 × 8% = 496. Jo 307.50, Sam 250. Together 1053.50, of which 250 are paid.
  results: {
    'Lines.Commission@1': 496,
    'Lines.Commission@2': 307.5,
    'Lines.Commission@3': 250,
    'Lines.Commission': 1053.5,
    'Left to pay': 803.5,
  },
};
