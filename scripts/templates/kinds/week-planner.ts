/*
 * Describes a week's timetable with given hours down the side and seven days across, whose only
 * formula counts what was written into it.
 */
import type { Planner } from '../types.ts';

/**
 * The 7 taken off are the heads of the days, which the range includes. The eight example lines
 * fill `room` exactly, so another hour needs a larger `room` as well.
 */
export const kind: Planner = {
  shape: 'planner',
  what: 'The calendar of a week on one page, a timetable from early morning to evening, to fill in and print',
  sheet: 'Week',
  how: 'Type the Monday the week starts on, then write into the hours.',
  top: [
    { name: 'What matters most this week', value: 'Finish the grant application' },
    { name: 'Entries', format: 'whole', formula: 'COUNTA([Lines.Monday:Sunday])-7' },
  ],
  list: {
    before: [{ head: 'Time', width: 12, given: true }],
    day: { width: 18, align: 'left' },
    example: [
      ['Before 8', 'Run', null, 'Run', null, null, null, null],
      ['8 to 10', 'Team meeting', null, null, null, 'Dentist, 9:15', null, null],
      ...['10 to 12', '12 to 2', '2 to 4', '4 to 6'].map(time => [time, ...Array<null>(7).fill(null)]),
      ['Evening', null, 'Choir', null, null, null, 'Dinner at Priya’s', null],
      ['To remember', null, null, null, null, null, null, null],
    ],
    room: 8,
    tall: 45,
  },
  results: { Entries: 6 },
};
