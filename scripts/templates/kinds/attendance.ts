/** Who comes late is there. A day off that was agreed counts neither for nor against. */
import type { Column, Tracker } from '../types.ts';

/**
 * Text, not numbers, as these serve both as column heads and as keys of the daily outcome. The
 * formulas name the days by the first and last of them, “1” and “31”, so the columns must stay
 * together and in order.
 */
const DAYS = Array.from({ length: 31 }, (_, day) => `${day + 1}`);
/**
 * Counts within one pupil's line. Being late is still being there: P, L, A, A, P gives 2 + 1 = 3.
 */
const THERE = 'COUNTIF([1>31],"P")+COUNTIF([1>31],"L")';
/**
 * Counts a mark over all pupils and all days, for the attendance of the whole group.
 */
const all = (mark: string): string => `COUNTIF([Lines.1:31],"${mark}")`;

/**
 * Excused days are in neither half of a share: four P and one E give 4 / 4, not 4 / 5. Over the
 * group that is 11 P, 1 L and 2 A, so 12 / 14. Both shares test for a sum of zero first, as an
 * empty register would divide by it. Example lines are filled up to 32 cells, the name and 31
 * days. The daily count stays blank while its column has a single filled cell, so a day without a
 * meeting does not show 0.
 */
export const kind: Tracker = {
  shape: 'tracker',
  what: 'Which pupils, students or members were present, late or absent on each day of a month',
  sheet: 'Register',
  how: 'P present, L late, A absent, E excused. Leave the days without a meeting empty.',
  top: [
    { name: 'Class or group', value: 'Year 4, Miss Bell' },
    { name: 'Month', value: 'March' },
    {
      name: 'Attendance',
      format: 'percent',
      formula: `IF(${all('P')}+${all('L')}+${all('A')}=0,0,(${all('P')}+${all('L')})/(${all('P')}+${all('L')}+${all('A')}))`,
      main: true,
    },
  ],
  list: {
    columns: [
      { head: 'Name', width: 21 },
      ...DAYS.map(
        (head): Column => ({
          head,
          width: 3.3,
          align: 'center',
          states: { P: 'plain', L: 'warn', A: 'bad', E: 'quiet' },
          // A list to choose from would refuse a small p.
          rule: {
            holds: `OR(${['P', 'L', 'A', 'E'].map(mark => `[${head}]="${mark}"`).join(',')})`,
            says: 'Type P, L, A or E.',
          },
        }),
      ),
      { head: 'There', format: 'whole', width: 7, needs: ['Name'], formula: THERE },
      { head: 'Late', format: 'whole', width: 6, needs: ['Name'], formula: 'COUNTIF([1>31],"L")' },
      { head: 'Absent', format: 'whole', width: 8, needs: ['Name'], formula: 'COUNTIF([1>31],"A")' },
      {
        head: 'Share',
        format: 'percent',
        width: 8,
        needs: ['Name'],
        formula: 'IF([There]+[Absent]=0,"",[There]/([There]+[Absent]))',
        marks: [{ when: 'AND(ISNUMBER([Share]),[Share]<0.9)', tone: 'bad' }],
      },
    ],
    example: [
      ['Amara Bell', 'P', 'P', 'P', 'P', 'P'],
      ['Callum Frost', 'P', 'L', 'A', 'A', 'P'],
      ['Daisy Lim', 'P', 'P', 'E', 'P', 'P'],
    ].map(line => [...line, ...Array<null>(32 - line.length).fill(null)]),
    room: 35,
  },
  after: [
    {
      outcome: 'There on the day',
      under: Object.fromEntries(DAYS.map(day => [day, 'IF(COUNTA([:])=1,"",COUNTIF([:],"P")+COUNTIF([:],"L"))'])),
    },
  ],
  turned: true,
  pages: 'one',
  // 5 of 5, 3 of 5 and 4 of 4.
  results: {
    Attendance: 12 / 14,
    'Lines.There@2': 3,
    'Lines.Late@2': 1,
    'Lines.Share@2': 0.6,
    'Lines.Share@3': 1,
    'There on the day.3': 1,
  },
};
