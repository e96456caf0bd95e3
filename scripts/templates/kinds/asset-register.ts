/*
 * Describes a register of belongings, one thing a line, with the number of things, their cost and
 * the sum to insure above it. Each of the three figures takes its whole column and then subtracts
 * the lines whose state is “Gone”, so a thing can leave the totals without leaving the list. That
 * word therefore has to be the same in the states, the formulas and the marks.
 */
import type { Ledger } from '../types.ts';

/**
 * “Things” goes by the column “What”: 5 filled cells, less 1 that is not a thing, less 1 that is
 * gone, makes 3. A line marked “Gone” must keep its “What”, or it is subtracted without having
 * been counted. The marks test for an empty date first, since an empty cell compares as 0 and
 * would pass for long overdue. A missed check meets both conditions of its column, and the
 * stricter one stands first.
 */
export const kind: Ledger = {
  shape: 'ledger',
  what: 'Machines, tools and other equipment: where each is, who has it, when it is checked, what replacing it would cost',
  sheet: 'Things we own',
  how: 'One thing a line, with a number stuck on it. The insurance wants to know what it would all cost to replace.',
  top: [
    {
      name: 'Things',
      format: 'whole',
      formula: 'COUNTA([Lines.What:])-1-COUNTIF([Lines.State:],"Gone")',
    },
    {
      name: 'Cost',
      format: 'money',
      formula: 'SUM([Lines.Cost:])-SUMIF([Lines.State:],"Gone",[Lines.Cost:])',
    },
    {
      name: 'To insure',
      format: 'money',
      formula: 'SUM([Lines.Price today:])-SUMIF([Lines.State:],"Gone",[Lines.Price today:])',
      main: true,
    },
  ],
  list: {
    columns: [
      { head: 'Number', width: 10 },
      { head: 'What', width: 28 },
      { head: 'Serial number', format: 'digits', width: 17 },
      { head: 'Where', width: 16 },
      { head: 'Who has it', width: 16 },
      { head: 'Bought on', format: 'date' },
      { head: 'Cost', format: 'money' },
      { head: 'Price today', format: 'money' },
      {
        head: 'Guarantee until',
        format: 'date',
        width: 17,
        marks: [{ when: 'AND([Guarantee until]<>"",[Guarantee until]<TODAY())', tone: 'quiet' }],
      },
      {
        head: 'Next check',
        format: 'date',
        marks: [
          { when: 'AND([Next check]<>"",[Next check]<TODAY(),[State]<>"Gone")', tone: 'bad' },
          { when: 'AND([Next check]<>"",[Next check]<TODAY()+30,[State]<>"Gone")', tone: 'warn' },
        ],
      },
      {
        head: 'State',
        states: { 'In use': 'plain', Spare: 'plain', 'Lent out': 'warn', Broken: 'bad', Gone: 'quiet' },
      },
    ],
    example: [
      [1, 'Table saw', 'TS4-00812', 'Workshop', null, '2025-12-01', 2400, 2600, '2027-12-01', '2026-12-01', 'In use'],
      [2, 'Office computer', '0077 4193', 'Office', 'Priya', '2022-01-10', 1200, 1100, '2024-01-10', null, 'In use'],
      [3, 'Projector', 'PJ 5521', 'Hall', 'Youth club', '2021-05-04', 640, 700, null, null, 'Lent out'],
      [4, 'Old printer', null, null, null, '2017-09-12', 310, 280, null, null, 'Gone'],
    ],
    room: 100,
  },
  notes: ['What was sold, given away or scrapped stays in the list as “Gone”, and no longer counts.'],
  // 2,400 + 1,200 + 640, and 2,600 + 1,100 + 700 to buy them again.
  results: { Things: 3, Cost: 4240, 'To insure': 4400 },
};
