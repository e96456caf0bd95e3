import type { Column, Summary } from '../types.ts';

/** What makes no difference yet is left out of the total, too. */
const MORE = {
  formula: '[Actual]-N([Planned])',
  total:
    'SUM([:])+SUMPRODUCT(([:]="")*1,[Actual:])-SUMPRODUCT(([:]="")*([Actual:]<>""),[Planned:])-SUMPRODUCT(([Difference*]="")*([Actual*]<>"")*[Planned+])',
};
const LESS = {
  formula: 'N([Planned])-[Actual]',
  total:
    'SUM([:])-SUMPRODUCT(([:]="")*1,[Actual:])+SUMPRODUCT(([:]="")*([Actual:]<>""),[Planned:])+SUMPRODUCT(([Difference*]="")*([Actual*]<>"")*[Planned+])',
};

/** More money than planned is good where it comes in, less where it goes out. */
const columns = (head: string, difference: typeof MORE): readonly Column[] => [
  { head, width: 32 },
  { head: 'How many', format: 'number', width: 12 },
  { head: 'At', format: 'money', width: 12 },
  {
    head: 'Planned',
    format: 'money',
    width: 14,
    needs: ['How many', 'At'],
    formula: 'ROUND([How many]*[At],2)',
    total: 'sum',
  },
  { head: 'Actual', format: 'money', width: 14, total: 'sum' },
  {
    head: 'Difference',
    format: 'money',
    width: 14,
    needs: ['Actual'],
    marks: [{ when: 'AND(ISNUMBER([Difference]),[Difference]<0)', tone: 'bad' }],
    ...difference,
  },
];

export const kind: Summary = {
  shape: 'summary',
  what: 'What a party, fair or fundraiser costs, what it brings in and what is left',
  sheet: 'Event budget',
  how: 'Plan with numbers and prices. Fill in what really came and went as it happens.',
  top: [
    { name: 'Event', value: 'Summer fair' },
    { name: 'People expected', format: 'whole', value: 150 },
    {
      name: 'Cost a head',
      format: 'money',
      formula: 'IF(N({People expected})=0,"",ROUND({Out.Planned}/{People expected},2))',
    },
    { name: 'Plan leaves', format: 'money', formula: '{In.Planned}-{Out.Planned}' },
    { name: 'Left so far', format: 'money', formula: '{In.Actual}-{Out.Actual}', main: true },
  ],
  parts: [
    {
      name: 'In',
      columns: columns('Money in', MORE),
      example: [
        ['Tickets, adults', 90, 6, 558],
        ['Tickets, children', 60, 3, 171],
        ['Stalls let', 12, 15, 180],
        ['Raffle', 300, 1, 264],
        ['Cakes and drinks', 150, 2.5, 402.5],
        ['Sponsors', 2, 100, 200],
      ],
      room: 9,
      total: 'All money in',
    },
    {
      name: 'Out',
      columns: columns('Money out', LESS),
      example: [
        ['Field and hall', 1, 180, 180],
        ['Tables and tents', 12, 9.5, 114],
        ['Food and drink bought', 150, 1.4, 226.8],
        ['Music and sound', 1, 150, 150],
        ['Insurance and licence', 1, 86, 86],
        ['Posters and tickets', 1, 45, 38.6],
        ['Raffle prizes', 10, 8, 62],
        ['First aid', 1, 60, 60],
        ['Thank-yous', 6, 5, null],
      ],
      room: 14,
      total: 'All money out',
    },
  ],
  notes: [
    'The differences count the lines whose “Actual” is filled in. What has not come in or gone out yet is left out.',
  ],
  // In: 540 + 180 + 180 + 300 + 375 + 200 planned, 1775.50 came. Out: 180 + 114 + 210 + 150 + 86 + 45 + 80 + 60 + 30 planned,
  // 917.40 went; what is not paid yet makes no difference: − 16.80 + 6.40 + 18.
  results: {
    'In.Planned': 1775,
    'In.Actual': 1775.5,
    'Out.Planned': 955,
    'Out.Actual': 917.4,
    'Cost a head': 6.37,
    'Plan leaves': 820,
    'Left so far': 858.1,
    'In.Difference': 0.5,
    'Out.Difference': 7.6,
  },
};
