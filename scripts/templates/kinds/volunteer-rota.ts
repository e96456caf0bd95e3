/*
 * Describes a weekly rota in which the cell where a job meets a day is one place to fill. The two
 * counts at the top and the times of each person are all read from that one block of days, so a
 * name written there changes them together. A dash counts as settled but not as filled, while an
 * empty cell is still free.
 */
import type { Planner } from '../types.ts';

/**
 * The ranges take in the row of heads, hence the 7 and the 1 taken off. Here 19 cells hold
 * something: 19 − 7 − 4 dashes = 8 filled, and 7 × 2 jobs − 12 = 2 free.
 */
export const kind: Planner = {
  shape: 'planner',
  what: 'Which volunteers help where and when, which places are still free, and how to reach everybody',
  sheet: 'Rota',
  how: 'Write a name into each place to be filled. A place that needs nobody gets a dash.',
  top: [
    { name: 'For', value: 'Community café' },
    {
      name: 'Places filled',
      format: 'whole',
      formula: 'COUNTA([Lines.Monday:Sunday])-7-COUNTIF([Lines.Monday:Sunday],"-")',
    },
    {
      name: 'Places still free',
      format: 'whole',
      formula: '7*(COUNTA([Lines.Job:])-1)-(COUNTA([Lines.Monday:Sunday])-7)',
      main: true,
    },
  ],
  list: {
    before: [
      { head: 'Job', width: 22 },
      { head: 'Time', width: 14 },
    ],
    day: { width: 14, format: 'text', marks: [{ when: 'AND([Job]<>"",ISBLANK([.]))', tone: 'warn' }] },
    example: [
      ['Open up', '9:00 – 9:30', 'Joan', 'Joan', 'Ravi', 'Joan', 'Ravi', '-', '-'],
      ['Kitchen', '9:30 – 13:00', 'Ravi', 'Sam', null, 'Sam', null, '-', '-'],
    ],
    room: 10,
    tall: 24,
  },
  after: [
    {
      name: 'People',
      columns: [
        { head: 'Volunteer', width: 22 },
        { head: 'Phone', width: 14 },
        {
          head: 'Times',
          format: 'whole',
          align: 'center',
          width: 14,
          needs: ['Volunteer'],
          formula: 'COUNTIF([Lines.Monday:Sunday],[Volunteer])',
        },
        { head: 'Can do', width: 14 },
      ],
      example: [
        ['Joan', null, 'Keys'],
        ['Ravi', null, null],
        ['Sam', null, 'Hygiene course'],
      ],
      room: 12,
    },
  ],
  // 14 places: 8 names, 4 dashes, 2 empty.
  results: { 'Places filled': 8, 'Places still free': 2, 'People.Times@1': 3, 'People.Times@2': 3 },
};
