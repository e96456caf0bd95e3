/*
 * Describes a savings plan for one year, month by month. What is put aside each month is added to
 * what was there before, and from that sum follow the amount still missing, the share reached and
 * the months left. The pace comes from the months filled in so far, not from the plan.
 */
import type { Summary } from '../types.ts';

/**
 * Only the names from the fourth on are used: the example writes out January to March with their
 * savings, and slice(3) goes on from April.
 */
const MONTHS = ['January', 'February', 'March', 'April', 'May', 'June', 'July', 'August', 'September'];

/**
 * AVERAGE passes over empty cells, so months still to come do not slow the pace, while a typed 0
 * does. ROUNDUP makes a begun month a whole one, 10.3 becoming 11, and with nothing saved the cell
 * stays empty, as there is no pace to divide by. What is missing stops at 0, but the share reached
 * can pass 100 percent.
 */
export const kind: Summary = {
  shape: 'summary',
  what: 'How much is saved for something, what is still missing and how long it will take',
  sheet: 'Savings',
  how: 'Say what you save for and what it costs. Then write down each month what you put aside.',
  top: [
    { name: 'Saving for', value: 'New boiler' },
    { name: 'It costs', format: 'money', value: 2400 },
    { name: 'Saved before', format: 'money', value: 300 },
    { name: 'Saved so far', format: 'money', formula: '{Saved before}+SUM([Lines.Saved:])' },
    { name: 'Still missing', format: 'money', formula: 'MAX(0,{It costs}-{Saved so far})', main: true },
    { name: 'Reached', format: 'percent', formula: 'IF(N({It costs})=0,0,{Saved so far}/{It costs})' },
    {
      name: 'Months to go at this pace',
      format: 'whole',
      formula: 'IF(SUM([Lines.Saved:])<=0,"",ROUNDUP({Still missing}/AVERAGE([Lines.Saved:]),0))',
    },
  ],
  parts: [
    {
      columns: [
        { head: 'Month', width: 18, given: true },
        { head: 'Planned', format: 'money', width: 15, total: 'sum' },
        { head: 'Saved', format: 'money', width: 15, total: 'sum' },
        { head: 'Together', format: 'money', width: 15, needs: ['Saved'], formula: '{Saved before}+SUM([Saved..])' },
        { head: 'Notes', width: 30 },
      ],
      example: [
        ['January', 150, 150, null],
        ['February', 150, 150, null],
        ['March', 150, 175, 'Sold the old bike'],
        ...[...MONTHS.slice(3), 'October', 'November', 'December'].map(month => [month, 150, null, null]),
      ],
      room: 12,
      total: 'This year',
    },
  ],
  // 300 + 150 + 150 + 175; 1625 ÷ (475 ÷ 3) = 10.3 months.
  results: {
    'Saved so far': 775,
    'Still missing': 1625,
    'Months to go at this pace': 11,
    'Lines.Planned': 1800,
    'Lines.Together@2': 600,
  },
};
