/**
 * A rate for the first miles of a tax year and a lower one after them, as in the United Kingdom: 0.45 up to 10,000 miles in a
 * car, then 0.25. The step counts what was driven before this sheet began.
 */
import type { Ledger } from '../types.ts';

/** What the journeys down to a line are worth together; without a limit the first rate holds for all of them. */
const claimed = (distance: string): string =>
  `ROUND(${distance}*{Rate after that}+({Rate}-{Rate after that})*IF({For the first}="",${distance},MAX(MIN(${distance},{For the first}-{Driven earlier this year}),0)),2)`;

export const kind: Ledger = {
  shape: 'ledger',
  what: 'Journeys for work in your own car, and what you can claim for them',
  sheet: 'Journeys',
  how: 'The rates are the United Kingdom’s for a car, in miles and for one tax year. Type in your own country’s, or your employer’s.',
  top: [
    { name: 'Car', value: 'Blue estate car' },
    { name: 'Rate', format: 'money', value: 0.45, given: true },
    { name: 'For the first', format: 'whole', value: 10000, given: true },
    { name: 'Rate after that', format: 'money', value: 0.25, given: true },
    { name: 'Driven earlier this year', format: 'number', value: 9950 },
    { name: 'Distance here', format: 'number', formula: 'SUM([Lines.Distance:])' },
    {
      name: 'To claim',
      format: 'money',
      // A line put in has no amount yet, and may lie before others.
      formula: `IF([Lines.Amount?],${claimed('{Distance here}')}+SUMPRODUCT(([Lines.Distance:]="")*1,[Lines.Amount:]),SUM([Lines.Amount:]))`,
      main: true,
    },
  ],
  list: {
    columns: [
      { head: 'Date', format: 'date' },
      { head: 'From', width: 22 },
      { head: 'To', width: 22 },
      { head: 'Why', width: 32 },
      { head: 'Distance', format: 'number', width: 11 },
      {
        head: 'Amount',
        format: 'money',
        needs: ['Distance'],
        // What a journey adds to the claim, so that the lines add up to it.
        formula: `${claimed('SUM([Distance..])')}-${claimed('(SUM([Distance..])-[Distance])')}`,
      },
    ],
    example: [
      ['2026-03-02', 'Office', 'Elm Lane school', 'Measured the hall', 38],
      ['2026-03-05', 'Office', 'Timber yard', 'Fetched the boards', 12],
      ['2026-03-09', 'Home', 'Trade fair', 'Looked at new tools', 64],
    ],
    room: 100,
  },
  notes: [
    'The way between home and your usual place of work does not count.',
    'Is every mile paid the same? Then leave “For the first” empty.',
  ],
  // 50 miles are left at 0.45: 38 and 12. The other 64 are paid at 0.25.
  results: {
    'Distance here': 114,
    'Lines.Amount@1': 17.1,
    'Lines.Amount@2': 5.4,
    'Lines.Amount@3': 16,
    'To claim': 38.5,
  },
};
