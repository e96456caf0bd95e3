/**
 * A loan paid back in equal monthly payments: interest is charged every month on what is left, at a twelfth of the yearly
 * rate, rounded to pennies; the last payment is what remains. What is paid on top shortens the loan.
 */
import type { Summary } from '../types.ts';

/**
 * Thirty years of twelve months, the same limit that the rule on Years sets, so the two have to
 * change together. With fewer lines than months, a long loan would run out of lines before its
 * balance comes to 0.
 */
const ROOM = 360;

/**
 * Each line starts from the balance on the line above. The first knows itself by finding the
 * heading “Left to pay” there, so renaming that column without the Number formula would leave the
 * whole plan blank. Numbers stop once the balance above is 0. Month 1: 12,000 × 0.06 / 12 = 60
 * interest, 531.85 − 60 = 471.85 paid off, 11,528.15 left. From the last planned month on, the
 * payment is balance plus interest, which clears the pennies left by rounding; before that, `MIN`
 * stops a shortened loan from being overpaid. A rate of 0 is divided evenly, since the usual
 * formula would divide by 0.
 */
export const kind: Summary = {
  shape: 'summary',
  what: 'The repayment plan of a loan or mortgage: every monthly payment with its interest until it is paid off',
  sheet: 'Loan',
  how: 'What you pay on top, written beside its month, shortens the loan. Your lender may round otherwise.',
  pages: 'many',
  prints: 'Payments',
  top: [
    { name: 'Amount borrowed', format: 'money', value: 12000 },
    { name: 'Rate a year', format: 'rate', value: 0.06 },
    {
      name: 'Years',
      format: 'number',
      value: 2,
      rule: { holds: 'AND(ISNUMBER({Years}),{Years}>0,{Years}<=30)', says: 'Type the number of years, up to 30.' },
    },
    { name: 'First payment on', format: 'date', value: '2026-04-01' },
    {
      name: 'Payment a month',
      format: 'money',
      formula:
        'IF(OR(N({Amount borrowed})=0,N({Years})=0),0,IF(N({Rate a year})=0,ROUND({Amount borrowed}/{Years}/12,2),ROUND({Amount borrowed}*{Rate a year}/12/(1-(1+{Rate a year}/12)^(-{Years}*12)),2)))',
      main: true,
    },
    { name: 'Interest in all', format: 'money', formula: 'SUM([Lines.Interest:])' },
    { name: 'Paid back in all', format: 'money', formula: 'SUM([Lines.Payment:])+SUM([Lines.On top:])' },
    { name: 'Payments', format: 'whole', formula: 'MAX([Lines.Number:])' },
  ],
  parts: [
    {
      columns: [
        {
          head: 'Number',
          format: 'whole',
          align: 'center',
          width: 10,
          formula:
            'IF([Left to pay-]="Left to pay",IF({Payment a month}>0,1,""),IF(N([Left to pay-])>0,[Number-]+1,""))',
        },
        {
          head: 'Date',
          format: 'date',
          width: 13,
          formula: 'IF(OR([Number]="",{First payment on}=""),"",EDATE({First payment on},[Number]-1))',
        },
        {
          head: 'Payment',
          format: 'money',
          width: 14,
          formula:
            'IF([Number]="","",IF([Number]>={Years}*12,IF([Number]=1,{Amount borrowed},[Left to pay-])+[Interest],MIN({Payment a month},IF([Number]=1,{Amount borrowed},[Left to pay-])+[Interest])))',
        },
        {
          head: 'Interest',
          format: 'money',
          width: 14,
          formula: 'IF([Number]="","",ROUND(IF([Number]=1,{Amount borrowed},[Left to pay-])*{Rate a year}/12,2))',
        },
        { head: 'Paid off', format: 'money', width: 14, formula: 'IF([Number]="","",[Payment]-[Interest]+[On top])' },
        { head: 'On top', format: 'money', width: 14 },
        {
          head: 'Left to pay',
          format: 'money',
          width: 15,
          formula: 'IF([Number]="","",ROUND(IF([Number]=1,{Amount borrowed},[Left to pay-])-[Paid off],2))',
        },
      ],
      example: [],
      room: ROOM,
    },
  ],
  // 12,000 × 0.005 ÷ (1 − 1.005^−24) = 531.847, and the first month's interest is 60.
  results: {
    'Payment a month': 531.85,
    Payments: 24,
    'Lines.Interest@1': 60,
    'Lines.Left to pay@1': 11528.15,
    'Lines.Left to pay@24': 0,
  },
};
