/*
 * Describes a list of repeated payments and brings them all to a cost a year, whatever their
 * rhythm. The price times the payments in a year gives the yearly cost of a line; the sum of
 * these, divided by 12, gives the month. What is marked to cancel stays in the totals and is also
 * added up on its own.
 */
import type { Tracker } from '../types.ts';

/** How often in a year. */
const TIMES = { Week: 52, Month: 12, '3 months': 4, Year: 1 };

/**
 * The payments in a year stand in two places: the formula of a line has them written in, while the
 * choices and the formula over many lines are built from TIMES. A new rhythm has to go into both,
 * as the first treats one it does not know as yearly and the second gives it 0. For the first
 * example both give 10.99 × 12 = 131.88. The warning covers today and the fourteenth day from now;
 * an empty date lies before today and gets none.
 */
export const kind: Tracker = {
  shape: 'tracker',
  what: 'Everything that is paid again and again, memberships too: what it costs a month, and when it renews',
  sheet: 'Subscriptions',
  how: 'One subscription a line. Mark what can go, and see what that saves.',
  top: [
    { name: 'All of them, a month', format: 'money', formula: 'ROUND({All of them, a year}/12,2)' },
    {
      name: 'All of them, a year',
      format: 'money',
      formula: 'SUM([Lines.A year:])+SUMPRODUCT([Lines.A year+])',
      main: true,
    },
    {
      name: 'Saved a year by cancelling',
      format: 'money',
      formula:
        'SUMIF([Lines.Keep it:],"Cancel",[Lines.A year:])+SUMPRODUCT(([Lines.Keep it*]="Cancel")*[Lines.A year+])',
    },
  ],
  list: {
    columns: [
      { head: 'Subscription', width: 28 },
      { head: 'Price', format: 'money', width: 13 },
      { head: 'Every', choose: Object.keys(TIMES), width: 14 },
      {
        head: 'A year',
        format: 'money',
        width: 13,
        needs: ['Price', 'Every'],
        formula: '[Price]*IF([Every]="Week",52,IF([Every]="Month",12,IF([Every]="3 months",4,1)))',
        lines: `[Price*]*(${Object.entries(TIMES)
          .map(([every, times]) => `([Every*]="${every}")*${times}`)
          .join('+')})`,
      },
      {
        head: 'Renews',
        format: 'date',
        width: 13,
        marks: [{ when: 'AND([Renews]>=TODAY(),[Renews]<=TODAY()+14)', tone: 'warn' }],
      },
      { head: 'Keep it', states: { Keep: 'good', Unsure: 'warn', Cancel: 'bad' }, width: 13 },
      { head: 'Notes', width: 28 },
    ],
    example: [
      ['Films and series', 10.99, 'Month', '2026-03-18', 'Keep', null],
      ['Music for the family', 16.99, 'Month', '2026-03-05', 'Keep', null],
      ['Gym', 32, 'Month', '2026-04-01', 'Cancel', 'One month’s notice'],
      ['Cloud storage', 24, 'Year', '2026-11-12', 'Unsure', null],
    ],
    room: 35,
  },
  notes: ['“Renews” turns amber two weeks before the day, while there is still time to cancel.'],
  // A month: 10.99 + 16.99 + 32 + 24 ÷ 12.
  results: {
    'All of them, a month': 61.98,
    'All of them, a year': 743.76,
    'Saved a year by cancelling': 384,
    'Lines.A year@1': 131.88,
  },
};
