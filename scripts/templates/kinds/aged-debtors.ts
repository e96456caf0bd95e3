/*
 * Describes a ledger of invoices and sorts what is unpaid by how late it is on a day that the user
 * types in. `owed` writes the sum for one span of days, `late` makes a named figure of it, and
 * `kind` lists those figures above the invoices. The spans must follow on without gap or overlap,
 * because “Not late” is the whole debt less everything at least one day late.
 */
import type { Ledger, Named } from '../types.ts';

/** What is still owed of all that was to be paid so many days before the day that counts. */
const owed = (from: number, to: number): string =>
  ['Amount', 'Paid']
    .map(head => {
      // The older end of the span, left out when there is none. Both ends count: with 31 March
      // 2026, the span 31 to 60 takes pay-by dates from 30 January to 28 February, so the invoice
      // due on 27 February falls in it.
      const since = to === Number.POSITIVE_INFINITY ? '' : `,[Lines.Pay by:],">="&{As of}-${to}`;
      return `SUMIFS([Lines.${head}:],[Lines.Pay by:],"<="&{As of}-${from}${since})`;
    })
    .join('-');

/**
 * Stays blank until there is a day to count from.
 */
const late = (name: string, from: number, to: number): Named => ({
  name,
  format: 'money',
  formula: `IF({As of}="","",${owed(from, to)})`,
});

/**
 * `ISNUMBER` is needed in the marks because a settled invoice has an empty text in “Days late”,
 * and a spreadsheet ranks text above any number. In the example 400 is 89 days late and 1,180 is
 * 32 days late, which leaves 1,905.50 − 1,580 = 325.50 not late. An invoice without a pay-by date
 * matches no span and so counts as not late.
 */
export const kind: Ledger = {
  shape: 'ledger',
  what: 'Your debtors: every invoice that customers have not paid, and how late each one is',
  sheet: 'Who owes us',
  how: 'One invoice a line. Type in the day as of which you look, and chase the oldest first.',
  top: [
    { name: 'As of', format: 'date', value: '2026-03-31' },
    {
      name: 'Owed to us',
      format: 'money',
      formula: 'SUM([Lines.Still owed:])+SUMPRODUCT([Lines.Still owed+])',
      main: true,
    },
    {
      name: 'Not late',
      format: 'money',
      formula: `IF({As of}="","",{Owed to us}-(${owed(1, Number.POSITIVE_INFINITY)}))`,
    },
    late('1 to 30 days late', 1, 30),
    late('31 to 60 days', 31, 60),
    late('61 to 90 days', 61, 90),
    late('Over 90 days', 91, Number.POSITIVE_INFINITY),
  ],
  list: {
    columns: [
      { head: 'Customer', width: 26 },
      { head: 'Invoice', width: 14 },
      { head: 'Sent on', format: 'date', width: 14 },
      { head: 'Pay by', format: 'date', width: 13 },
      { head: 'Amount', format: 'money', width: 14 },
      { head: 'Paid', format: 'money', width: 14 },
      { head: 'Still owed', format: 'money', width: 14, needs: ['Amount'], formula: 'ROUND([Amount]-[Paid],2)' },
      {
        head: 'Days late',
        format: 'whole',
        width: 11,
        align: 'center',
        needs: ['Amount', 'Pay by'],
        formula: 'IF(OR({As of}="",[Still owed]<=0),"",MAX({As of}-[Pay by],0))',
        marks: [
          { when: 'AND(ISNUMBER([Days late]),[Days late]>60)', tone: 'bad' },
          { when: 'AND(ISNUMBER([Days late]),[Days late]>0)', tone: 'warn' },
        ],
      },
      { head: 'What they said', width: 34 },
    ],
    example: [
      ['Oakfield Nursery', 1031, '2025-12-02', '2026-01-01', 640, 240, 'Pays 100 a month'],
      ['Marsh and Daughter', 1036, '2026-01-28', '2026-02-27', 1180, null, 'Rang, promised for Friday'],
      ['Hill Street Dentists', 1040, '2026-03-03', '2026-04-02', 325.5, null, null],
      ['R. Fenwick', 1038, '2026-02-10', '2026-03-12', 90, 90, null],
    ],
    room: 60,
  },
  // 1 January to 31 March are 89 days, 27 February to 31 March 32.
  results: {
    'Lines.Days late@1': 89,
    'Lines.Days late@2': 32,
    'Owed to us': 1905.5,
    'Not late': 325.5,
    '1 to 30 days late': 0,
    '31 to 60 days': 1180,
    '61 to 90 days': 400,
    'Over 90 days': 0,
  },
};
