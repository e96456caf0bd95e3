import type { Tracker } from '../types.ts';

export const kind: Tracker = {
  shape: 'tracker',
  what: 'Rent, power, insurance: when each bill is due, what is paid and what they cost a month',
  sheet: 'Bills',
  how: 'One bill a line. When one is paid, choose “Paid”, or type its next date and choose “To pay”.',
  top: [
    { name: 'Still to pay', format: 'money', formula: 'SUMIF([Lines.State:],"To pay",[Lines.Amount:])', main: true },
    { name: 'Bills to pay', format: 'whole', formula: 'COUNTIF([Lines.State:],"To pay")' },
    {
      name: 'All bills, a month',
      format: 'money',
      formula:
        'ROUND(SUMIF([Lines.Every:],"Week",[Lines.Amount:])*52/12+SUMIF([Lines.Every:],"Month",[Lines.Amount:])+SUMIF([Lines.Every:],"3 months",[Lines.Amount:])/3+SUMIF([Lines.Every:],"Year",[Lines.Amount:])/12,2)',
    },
  ],
  list: {
    columns: [
      { head: 'Bill', width: 26 },
      { head: 'Amount', format: 'money', width: 14 },
      { head: 'Every', choose: ['Week', 'Month', '3 months', 'Year', 'Once'], width: 14 },
      {
        head: 'Due',
        format: 'date',
        marks: [
          { when: 'AND([Due]<>"",[Due]<TODAY(),[State]<>"Paid")', tone: 'bad' },
          { when: 'AND([Due]<>"",[Due]<=TODAY()+7,[State]<>"Paid")', tone: 'warn' },
        ],
      },
      { head: 'How it is paid', choose: ['Direct debit', 'Transfer', 'Card', 'Cash'], width: 17 },
      { head: 'State', states: { 'To pay': 'plain', Paid: 'good' }, width: 12 },
      { head: 'Notes', width: 28 },
    ],
    example: [
      ['Rent', 850, 'Month', '2026-03-01', 'Transfer', 'Paid', null],
      ['Electricity', 96.5, 'Month', '2026-03-14', 'Direct debit', 'To pay', null],
      ['Water', 117, '3 months', '2026-04-01', 'Direct debit', 'To pay', null],
      ['Home insurance', 186, 'Year', '2026-09-20', 'Card', 'To pay', 'Compare prices in August'],
    ],
    room: 40,
  },
  notes: ['A date turns amber a week before a bill is due, and red when it has passed.'],
  // To pay: 96.50 + 117 + 186. A month: 850 + 96.50 + 117 ÷ 3 + 186 ÷ 12.
  results: { 'Still to pay': 399.5, 'Bills to pay': 3, 'All bills, a month': 1001 },
};
