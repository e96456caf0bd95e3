/** Statement and books are each put right by what only the other knows; then they have to be the same. */
import type { Column, Form } from '../types.ts';

const columns = (head: string): readonly Column[] => [
  { head: 'Date', format: 'date', width: 13 },
  { head, width: 42 },
  { head: 'Number', width: 14 },
  { head: 'Money in', format: 'money', width: 14, total: 'sum' },
  { head: 'Money out', format: 'money', width: 14, total: 'sum' },
];

export const kind: Form = {
  shape: 'form',
  what: 'Compares the bank statement with your books and says whether they agree',
  sheet: 'Bank check',
  parties: [{ title: 'Account', lines: ['Name of the account', 'Account number', 'Whose books'] }],
  details: [
    { name: 'Statement of', format: 'date', value: '2026-03-31' },
    { name: 'Balance on the statement', format: 'money', value: 4812.36 },
    { name: 'Balance in your books on that day', format: 'money', value: 4164.4 },
  ],
  parts: [
    {
      name: 'Books',
      columns: columns('In your books, not on the statement yet'),
      example: [
        ['2026-03-31', 'Card payments of the last day', null, 318.4, null],
        ['2026-03-28', 'Cheque to the timber yard', 214, null, 245],
        ['2026-03-31', 'Rent for April', null, null, 650],
      ],
      room: 10,
    },
    {
      name: 'Bank',
      columns: columns('On the statement, not in your books yet'),
      example: [
        ['2026-03-16', 'A customer paid', 1042, 120, null],
        ['2026-03-20', 'Phone, taken by direct debit', null, null, 38],
        ['2026-03-31', 'Interest', null, 1.86, null],
        ['2026-03-31', 'Bank charges', null, null, 12.5],
      ],
      room: 10,
    },
  ],
  sums: [
    {
      name: 'Statement balance, adjusted',
      format: 'money',
      formula: 'ROUND({Balance on the statement}+{Books.Money in}-{Books.Money out},2)',
    },
    {
      name: 'Book balance, adjusted',
      format: 'money',
      formula: 'ROUND({Balance in your books on that day}+{Bank.Money in}-{Bank.Money out},2)',
    },
    {
      name: 'Difference',
      format: 'money',
      formula: 'ROUND({Statement balance, adjusted}-{Book balance, adjusted},2)',
    },
    {
      name: 'Bank and books',
      formula:
        'IF(COUNT({Balance on the statement},{Balance in your books on that day})<2,"–",IF({Difference}=0,"Agree","Differ"))',
      states: { Agree: 'good', Differ: 'bad' },
      main: true,
    },
  ],
  notes: [
    'Write what stands in the second list into your books now. If the two still differ, look for an amount of the difference, for half of it (entered on the wrong side), and for two digits changed round (the difference can be divided by 9).',
  ],
  signed: ['Checked by, date'],
  // 4,812.36 + 318.40 − 895 and 4,164.40 + 121.86 − 50.50 are both 4,235.76.
  results: {
    'Statement balance, adjusted': 4235.76,
    'Book balance, adjusted': 4235.76,
    Difference: 0,
    'Bank and books': 'Agree',
  },
};
