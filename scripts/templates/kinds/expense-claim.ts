import type { Form } from '../types.ts';

export const kind: Form = {
  shape: 'form',
  what: 'Work expenses that somebody paid and gets back: receipts, and journeys in their own car',
  sheet: 'Claim',
  parties: [
    { title: 'Claimed by', lines: ['Your name', 'Department', 'Account to pay into'] },
    { title: 'To', lines: ['Who agrees to it'] },
  ],
  details: [
    { name: 'Claim number', value: 7 },
    { name: 'From', format: 'date', value: '2026-03-01' },
    { name: 'To', format: 'date', value: '2026-03-31' },
  ],
  parts: [
    {
      name: 'Receipts',
      columns: [
        { head: 'Date', format: 'date', width: 13 },
        { head: 'Receipt', format: 'whole', width: 10, align: 'center' },
        { head: 'What it was for', width: 36 },
        { head: 'Kind', choose: ['Travel', 'Hotel', 'Food', 'Parking', 'Materials', 'Other'] },
        { head: 'VAT in it', format: 'money', total: 'sum' },
        { head: 'Amount', format: 'money', width: 13, total: 'sum' },
      ],
      example: [
        ['2026-03-04', 1, 'Train to the trade fair', 'Travel', null, 48.6],
        ['2026-03-04', 2, 'One night, with breakfast', 'Hotel', 15.67, 94],
        ['2026-03-05', 3, 'Lunch with two customers', 'Food', 4.6, 27.6],
        ['2026-03-18', 4, 'Parking at the hospital site', 'Parking', 1, 6],
      ],
      room: 12,
      total: 'Receipts together',
    },
    {
      name: 'Journeys',
      columns: [
        { head: 'Date', format: 'date', width: 13 },
        { head: 'Distance', format: 'number', width: 10, align: 'center' },
        { head: 'From, to and why', width: 36 },
        { head: 'Vehicle', choose: ['Car', 'Motorcycle', 'Bicycle'] },
        { head: 'Rate', format: 'money' },
        {
          head: 'Amount',
          format: 'money',
          width: 13,
          needs: ['Distance', 'Rate'],
          formula: 'ROUND([Distance]*[Rate],2)',
          total: 'sum',
        },
      ],
      example: [
        ['2026-03-11', 42, 'Office to the hospital site and back', 'Car', 0.45],
        ['2026-03-18', 18, 'Office to the printer’s and back', 'Car', 0.45],
      ],
      room: 8,
      total: 'Journeys together',
    },
  ],
  sums: [
    { name: 'Claimed', format: 'money', formula: '{Receipts.Amount}+{Journeys.Amount}' },
    { name: 'Paid in advance', format: 'money', value: 50 },
    { name: 'To be paid', format: 'money', formula: '{Claimed}-{Paid in advance}', main: true },
  ],
  notes: [
    'Amounts are as they stand on the receipt, VAT included. The rate is what your employer pays for a mile or kilometre.',
  ],
  signed: ['Claimed by, date', 'Agreed by, date'],
  // 48.60 + 94 + 27.60 + 6, and 60 miles at 0.45; 50 of it was paid before.
  results: {
    'Receipts.VAT in it': 21.27,
    'Receipts.Amount': 176.2,
    'Journeys.Amount': 27,
    Claimed: 203.2,
    'To be paid': 153.2,
  },
};
