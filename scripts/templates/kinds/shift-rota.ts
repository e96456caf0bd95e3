import type { Planner } from '../types.ts';

export const kind: Planner = {
  shape: 'planner',
  what: 'Who works which shift this week, the hours each has and whether every shift is covered',
  sheet: 'Rota',
  how: 'Choose a shift for each day. The hours of a shift are set in the second line.',
  top: [
    {
      name: 'Week starting',
      format: 'date',
      value: '2026-03-02',
      rule: { holds: 'WEEKDAY({Week starting},2)=1', says: 'The week starts on a Monday: type the date of one.' },
    },
    { name: 'Hours of an early', format: 'decimal', value: 8, given: true },
    { name: 'Hours of a late', format: 'decimal', value: 8, given: true },
    { name: 'Hours of a night', format: 'decimal', value: 10, given: true },
    { name: 'Hours this week', format: 'decimal', formula: '{Lines.Hours}', main: true },
  ],
  list: {
    before: [{ head: 'Name', width: 20 }],
    day: {
      width: 13,
      format: 'text',
      states: { Early: 'good', Late: 'warn', Night: 'other', Off: 'quiet', Holiday: 'quiet' },
    },
    after: [
      {
        head: 'Hours',
        format: 'decimal',
        needs: ['Name'],
        formula:
          'COUNTIF([Monday>Sunday],"Early")*{Hours of an early}+COUNTIF([Monday>Sunday],"Late")*{Hours of a late}+COUNTIF([Monday>Sunday],"Night")*{Hours of a night}',
        total:
          'COUNTIF([Monday:Sunday],"Early")*{Hours of an early}+COUNTIF([Monday:Sunday],"Late")*{Hours of a late}+COUNTIF([Monday:Sunday],"Night")*{Hours of a night}',
      },
    ],
    example: [
      ['Amira', 'Early', 'Early', 'Late', 'Late', 'Off', 'Off', 'Early'],
      ['Ben', 'Late', 'Late', 'Early', 'Off', 'Night', 'Night', 'Off'],
      ['Chloe', 'Night', 'Off', 'Off', 'Early', 'Early', 'Late', 'Late'],
    ],
    room: 15,
    tall: 21,
    total: 'Hours together',
  },
  after: ['Early', 'Late', 'Night'].map(shift => ({
    outcome: `On ${shift.toLowerCase()}`,
    under: Object.fromEntries(
      ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'].map(day => [
        day,
        `COUNTIF([:],"${shift}")`,
      ]),
    ),
  })),
  // Amira 5 × 8; Ben 3 × 8 + 2 × 10; Chloe 4 × 8 + 10.
  results: {
    'Lines.Hours@1': 40,
    'Lines.Hours@2': 44,
    'Lines.Hours@3': 42,
    'Hours this week': 126,
    'On early.Monday': 1,
    'On night.Sunday': 0,
  },
};
