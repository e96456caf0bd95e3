/**
 * A debt that is paid off at the same amount every month: interest is charged monthly at a twelfth of the yearly rate, and
 * the last payment is only what is left. What costs the most interest is cleared first, which costs least in all.
 */
import type { Ledger } from '../types.ts';

const RATE = '[Rate a year]/12';
const GROWN = `(1+${RATE})^([Months left]-1)`;
const MONTHS = `IF([Rate a year]=0,[Owed]/[Paid a month],-LN(1-[Owed]*${RATE}/[Paid a month])/LN(1+${RATE}))`;
/** What is left for the last month. */
const LAST = `([Owed]*${GROWN}-[Paid a month]*(${GROWN}-1)/(${RATE}))`;

export const kind: Ledger = {
  shape: 'ledger',
  comes: 'filled',
  what: 'Every debt with its interest: which to clear first, and when each is gone',
  sheet: 'Debts',
  how: 'One debt a line. Put whatever you can spare on the debt marked 1.',
  top: [
    { name: 'Owed in all', format: 'money', formula: 'SUM([Lines.Owed:])', main: true },
    { name: 'Paid each month', format: 'money', formula: 'SUM([Lines.Paid a month:])' },
    {
      name: 'Months until all is paid',
      format: 'whole',
      formula: `IF([Lines.Months left?],"incomplete",IF(COUNTIF([Lines.Months left:],"never")>0,"never",MAX([Lines.Months left:])))`,
    },
  ],
  list: {
    columns: [
      { head: 'Debt', width: 26 },
      { head: 'Owed', format: 'money', total: 'sum', width: 13 },
      { head: 'Rate a year', format: 'rate', width: 13 },
      { head: 'Paid a month', format: 'money', total: 'sum', width: 15 },
      {
        head: 'Clear first',
        format: 'whole',
        align: 'center',
        needs: ['Owed', 'Rate a year'],
        formula: 'RANK([Rate a year],[Rate a year:])',
        marks: [{ when: '[Clear first]=1', tone: 'good' }],
      },
      {
        head: 'Months left',
        format: 'whole',
        width: 14,
        needs: ['Owed', 'Rate a year', 'Paid a month'],
        formula: `IF([Paid a month]<=[Owed]*[Rate a year]/12,"never",ROUNDUP(ROUND(${MONTHS},6),0))`,
        marks: [{ when: '[Months left]="never"', tone: 'bad' }],
      },
      {
        head: 'Interest to come',
        format: 'money',
        width: 18,
        needs: ['Owed', 'Rate a year', 'Paid a month'],
        formula: `IF([Months left]="never","",IF([Rate a year]=0,0,ROUND(([Months left]-1)*[Paid a month]+${LAST}*(1+${RATE})-[Owed],2)))`,
        total: 'sum',
      },
    ],
    example: [
      ['Credit card', 1200, 0.24, 120],
      ['Car loan', 4800, 0.06, 200],
      ['Loan from Ada, no interest', 600, 0, 50],
    ],
    room: 15,
  },
  notes: [
    '“never” means that the payment does not even cover the interest: the debt grows.',
    'Worked out with interest every month at a twelfth of the yearly rate. Your lender may charge it by the day.',
  ],
  // 600 ÷ 50 = 12 months. The others month by month: 1200 at 2% less 120 is gone in the 12th, 4800 at 0.5% less 200 in the 26th.
  results: {
    'Owed in all': 6600,
    'Paid each month': 370,
    'Months until all is paid': 26,
    'Lines.Clear first@1': 1,
    'Lines.Months left@1': 12,
    'Lines.Months left@3': 12,
    'Lines.Interest to come@3': 0,
  },
};
