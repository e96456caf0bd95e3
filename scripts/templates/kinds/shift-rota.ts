/** Shifts stand in cells, so that a team names its own: the rota chooses from them, and each day's are counted beside them. */
import { DAYS } from '../plan.ts';
import type { Column, Mark, Planner, Tone } from '../types.ts';

/** The hours of some days; each shift counts with its own. */
const hoursOf = (days: string): string => `SUMPRODUCT(COUNTIF(${days},[Shifts.Shift=]),[Shifts.Hours=])`;

/** By the place of a shift in its list, whatever it is called. */
const TONES: readonly Tone[] = ['good', 'warn', 'other', 'quiet', 'quiet'];

export const kind: Planner = {
  shape: 'planner',
  what: 'Who works which shift this week, the hours each has and whether every shift is covered',
  sheet: 'Rota',
  how: 'Choose a shift for everybody and every day. The shifts and their hours stand below, and are yours to change.',
  top: [
    { name: 'Team', value: 'Café and kitchen' },
    { name: 'Hours this week', format: 'decimal', formula: '{Lines.Hours}', main: true },
  ],
  list: {
    before: [{ head: 'Name', width: 20 }],
    day: {
      width: 13,
      format: 'text',
      choose: 'Shifts.Shift',
      marks: TONES.map((tone, at): Mark => ({ when: `AND([.]<>"",[.]={Shifts.Shift@${at + 1}})`, tone })),
    },
    after: [
      {
        head: 'Hours',
        format: 'decimal',
        // A shift that is nobody's yet counts, too.
        formula: `IF(COUNTA([Name],[Monday>Sunday])=0,"",${hoursOf('[Monday>Sunday]')})`,
        lines: 'SUMIF([Shifts.Shift=],[Monday*Sunday],[Shifts.Hours=])',
        total: 'sum',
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
  after: [
    {
      name: 'Shifts',
      columns: [
        { head: 'Shift', width: 20, given: true },
        ...DAYS.map(
          (day): Column => ({
            head: day,
            format: 'whole',
            align: 'center',
            width: 13,
            needs: ['Shift'],
            formula: `COUNTIF([Lines.${day}:],[Shift])`,
            // One that is worked on other days, on a day when somebody works.
            marks: [
              {
                when: `AND(ISNUMBER([.]),[.]=0,[Hours]>0,SUM([Monday>Sunday])>0,SUMPRODUCT([${day}:],[Hours:])>0)`,
                tone: 'bad',
              },
            ],
          }),
        ),
        { head: 'Hours', format: 'decimal', given: true },
      ],
      example: [
        ['Early', 8],
        ['Late', 8],
        ['Night', 10],
        ['Off', null],
        ['Holiday', null],
      ],
      room: 7,
    },
  ],
  // Amira 5 × 8; Ben 3 × 8 + 2 × 10; Chloe 4 × 8 + 10.
  results: {
    'Lines.Hours@1': 40,
    'Lines.Hours@2': 44,
    'Lines.Hours@3': 42,
    'Hours this week': 126,
    'Shifts.Monday@1': 1,
    'Shifts.Sunday@3': 0,
  },
};
