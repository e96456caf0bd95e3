/**
 * Every test counts the same, whatever it was out of. One that a pupil missed stays empty and does not count. A grade begins
 * at the whole per cent that is shown, so that nobody sees 70% and the grade below.
 */
import type { Column, Ledger, Named } from '../types.ts';

/**
 * Drives the “out of” figures, the test columns and the sum inside Average. The range `[Test
 * 1>Test 6]` is written out by hand twice in Average, so a seventh test needs both changed, and
 * one more cell in each example row before the note.
 */
const TESTS = [1, 2, 3, 4, 5, 6];
/**
 * Best first, since the position gives the starting threshold: A at 0, (80 − 0) / 100 = 0.8, down
 * to E at 4, 0.4. Grade tries them in this order and takes the first one reached, so thresholds
 * typed on the sheet must fall from A to E as well.
 */
const GRADES = ['A', 'B', 'C', 'D', 'E'];
/**
 * The name of the figure that holds a test's maximum, such as “3 out of”. The rule for the marks
 * and the Average formula find the figure by this exact text.
 */
const outOf = (test: number): string => `${test} out of`;

/**
 * Average adds each mark as a share of its maximum and divides by the number of marks typed, so a
 * missed test adds 0 and is not counted: 0.55 + 0.61 = 1.16, over 2 is 0.58, a D. `MAX(1,…)`
 * prevents a division by 0 where a maximum is empty. Grade rounds to two places before comparing,
 * so 0.696 reaches 0.7; below the last threshold it falls through to U. One bracket more than
 * there are grades closes the outer IF. Class average is the mean of the pupils' averages, not of
 * all marks.
 */
export const kind: Ledger = {
  shape: 'ledger',
  what: 'The marks of a class: tests out of any number, averages and grades',
  sheet: 'Marks',
  how: 'Say what each test is out of, above its column. Leave a test that was missed empty. Sorted by “Place” from A to Z, the best come first.',
  top: [
    { name: 'Class and subject', value: '8B Science' },
    ...TESTS.map((test): Named => ({ name: outOf(test), shown: 'Out of', format: 'whole', value: 100, given: true })),
    {
      name: 'Class average',
      format: 'percent',
      formula: 'IF([Lines.Average?],"incomplete",IF(COUNT([Lines.Average:])=0,"–",AVERAGE([Lines.Average:])))',
      main: true,
    },
    { name: 'Term', value: 'Spring' },
    ...GRADES.map(
      (grade, at): Named => ({ name: `${grade} from`, format: 'percent', value: (80 - 10 * at) / 100, given: true }),
    ),
  ],
  list: {
    columns: [
      { head: 'Pupil', width: 26 },
      ...TESTS.map(
        (test): Column => ({
          head: `Test ${test}`,
          format: 'number',
          width: 10,
          rule: {
            holds: `AND(ISNUMBER([Test ${test}]),[Test ${test}]>=0,[Test ${test}]<={${outOf(test)}})`,
            says: 'Type the marks as a number, no more than the test is out of.',
          },
          total: 'IF(COUNT([:])=0,"",ROUND(AVERAGE([:]),1))',
        }),
      ),
      {
        head: 'Average',
        format: 'percent',
        width: 10,
        needs: ['Pupil'],
        formula: `IF(COUNT([Test 1>Test 6])=0,"",(${TESTS.map(test => `[Test ${test}]/MAX(1,{${outOf(test)}})`).join('+')})/COUNT([Test 1>Test 6]))`,
      },
      {
        head: 'Grade',
        width: 9,
        align: 'center',
        needs: ['Pupil'],
        formula: `IF([Average]="","",${GRADES.map(grade => `IF(ROUND([Average],2)>={${grade} from},"${grade}",`).join('')}"U"${')'.repeat(GRADES.length + 1)}`,
        marks: [{ when: '[Grade]="U"', tone: 'bad' }],
      },
      // From 1 on, so that lines not filled in stay at the end of a sorted list.
      {
        head: 'Place',
        format: 'whole',
        align: 'center',
        needs: ['Pupil'],
        formula: 'IF([Average]="","",RANK([Average],[Average:]))',
      },
      { head: 'Notes', width: 28 },
    ],
    example: [
      ['Amara Bell', 84, 91, 78, null, null, null, null],
      ['Callum Frost', 55, null, 61, null, null, null, 'Away for test 2'],
      ['Daisy Lim', 38, 42, 30, null, null, null, null],
    ],
    room: 35,
    total: 'Average marks',
  },
  pages: 'one',
  // Amara 253 ÷ 3, Callum 116 ÷ 2 = 58, Daisy 110 ÷ 3.
  results: {
    'Lines.Average@1': 253 / 300,
    'Lines.Grade@1': 'A',
    'Lines.Average@2': 0.58,
    'Lines.Grade@2': 'D',
    'Lines.Grade@3': 'U',
    'Lines.Place@2': 2,
    'Lines.Test 1': 59,
    'Lines.Test 2': 66.5,
    'Class average': (253 / 300 + 0.58 + 110 / 300) / 3,
  },
};
