/*
 * Keeps a list of extra hours and reckons the pay of each line from hours, hourly pay and a
 * factor. A second table beside it gathers the same lines by person. Both the top figures and that
 * table read the list directly, so neither depends on the other.
 */
import type { Ledger } from '../types.ts';

export const kind: Ledger = {
  shape: 'ledger',
  what: 'Extra hours for the payroll, with what they are paid at, added up for everybody on payday',
  sheet: 'Overtime',
  how: 'One line for each time somebody works longer. “Paid at” is 1.5 for time and a half.',
  top: [
    { name: 'Hours', format: 'decimal', formula: 'SUM([Lines.Hours:])' },
    {
      name: 'Overtime pay',
      format: 'money',
      formula: 'SUM([Lines.Amount:])+SUMPRODUCT([Lines.Amount+])',
      main: true,
    },
  ],
  list: {
    columns: [
      { head: 'Date', format: 'date' },
      { head: 'Name', width: 18 },
      { head: 'Why', width: 26 },
      { head: 'Hours', format: 'decimal', width: 10 },
      { head: 'Pay an hour', format: 'money', width: 14 },
      { head: 'Paid at', format: 'decimal', width: 11 },
      {
        head: 'Amount',
        format: 'money',
        width: 13,
        needs: ['Hours', 'Pay an hour', 'Paid at'],
        formula: 'ROUND([Hours]*[Pay an hour]*[Paid at],2)',
      },
      { head: 'Agreed by', width: 16 },
    ],
    example: [
      ['2026-03-03', 'Ben', 'Late delivery', 2, 14, 1.5, 'Chloe'],
      ['2026-03-07', 'Amira', 'Saturday opening', 4, 15, 1.5, 'Chloe'],
      ['2026-03-08', 'Ben', 'Burst pipe', 3, 14, 2, 'Chloe'],
    ],
    room: 60,
  },
  beside: {
    name: 'People',
    columns: [
      { head: 'Who', width: 18 },
      {
        head: 'Hours',
        format: 'decimal',
        needs: ['Who'],
        formula: 'SUMIF([Lines.Name:],[Who],[Lines.Hours:])',
        width: 10,
      },
      {
        head: 'To be paid',
        format: 'money',
        width: 14,
        needs: ['Who'],
        formula: 'SUMIF([Lines.Name:],[Who],[Lines.Amount:])+SUMPRODUCT(([Lines.Name*]=[Who])*[Lines.Amount+])',
      },
    ],
    example: [['Amira'], ['Ben']],
    room: 20,
  },
  // 2 × 14 × 1.5 = 42, 4 × 15 × 1.5 = 90, 3 × 14 × 2 = 84.
  results: { Hours: 9, 'Overtime pay': 216, 'People.To be paid@1': 90, 'People.To be paid@2': 126 },
};
