/**
 * A shift that ends after midnight counts to the day on which it began. A day with two shifts has two lines, and a week may
 * start on any day: dates go by the names of the days.
 */
import type { Form } from '../types.ts';

/**
 * Monday has to come first: the place of a day in this list is compared with WEEKDAY of type 2,
 * which counts Monday as 1. The same names are the choices for a line and the days of the example.
 */
const DAYS = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'];

/**
 * MOD by 7 puts each date within the seven days from the start: in a week that begins on Thursday,
 * Monday gives 1 - 4 = -3, so 4 days later. Times are parts of a day, so MOD by 1 makes 22:00 to
 * 06:00 eight hours, and 1440 turns minutes into days. In the formula over many lines, the tests
 * for start and finish matter because a start at 09:00 with no finish would count as 15 hours.
 * Overtime is first taken out of the hours, then put back times its rate, so it is not paid twice.
 */
export const kind: Form = {
  shape: 'form',
  what: 'Hours worked, day by day, with breaks, overtime and wages, to sign and hand in',
  sheet: 'Timesheet',
  parties: [{ title: 'Timesheet of', lines: ['Your name', 'Team or employer'] }],
  details: [{ name: 'Week starting', format: 'date', value: '2026-03-02' }],
  parts: [
    {
      columns: [
        { head: 'Day', width: 15, given: true, choose: DAYS },
        {
          head: 'Date',
          format: 'date',
          width: 13,
          formula: `IF(OR({Week starting}="",[Day]=""),"",{Week starting}+MOD(MATCH([Day],{${DAYS.map(day => `"${day}"`)}},0)-WEEKDAY({Week starting},2),7))`,
        },
        { head: 'Start', format: 'time', width: 10 },
        { head: 'Finish', format: 'time', width: 10 },
        { head: 'Break, minutes', format: 'whole', align: 'center', width: 17 },
        { head: 'Job or notes', format: 'words', width: 26 },
        {
          head: 'Hours',
          format: 'hours',
          width: 14,
          needs: ['Start', 'Finish'],
          formula: 'MOD([Finish]-[Start],1)-[Break, minutes]/1440',
          lines: '([Start*]<>"")*([Finish*]<>"")*(MOD([Finish*]-[Start*],1)-[Break, minutes*]/1440)',
          total: 'sum',
        },
      ],
      example: DAYS.map((day, at) =>
        at === 2
          ? [day, '09:00', '18:30', 45, 'Stocktaking']
          : at < 5
            ? [day, '09:00', '17:30', 30, null]
            : [day, null, null, null, null],
      ),
      room: 7,
      total: 'The week',
    },
  ],
  sums: [
    {
      name: 'Hours as a number',
      format: 'decimal',
      formula: 'ROUND({Lines.Hours}*24,2)',
    },
    { name: 'Agreed hours a week', format: 'decimal', value: 37.5, given: true },
    {
      name: 'Overtime, hours',
      format: 'decimal',
      formula: 'MAX(0,{Hours as a number}-{Agreed hours a week})',
    },
    { name: 'Pay an hour', format: 'money', value: 14.2 },
    { name: 'Overtime is paid', format: 'number', value: 1.5, given: true },
    {
      name: 'Pay before tax',
      format: 'money',
      formula: 'ROUND({Pay an hour}*({Hours as a number}-{Overtime, hours}+{Overtime, hours}*{Overtime is paid}),2)',
      main: true,
    },
  ],
  signed: ['Signed, date', 'Approved, date'],
  // Four days of 8 hours and one of 8:45 are 40:45. 14.20 × (37.5 + 3.25 × 1.5).
  results: {
    'Lines.Hours@3': '08:45',
    'Lines.Hours': '40:45',
    'Hours as a number': 40.75,
    'Overtime, hours': 3.25,
    'Pay before tax': 601.73,
  },
};
