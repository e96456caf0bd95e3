/*
 * Describes a training log with a second list that sums it up by exercise. Each line of “Best”
 * looks up its exercise in the log, so the name has to be the same in both. The figures at the top
 * are read from the whole log and do not depend on that second list.
 */
import type { Ledger } from '../types.ts';

/** The most of this exercise; nothing where it has no such figure. */
const most = (head: string): string =>
  `IF(SUMIF([Lines.Exercise:],[Exercise],[Lines.${head}:])=0,"",SUMPRODUCT(MAX(([Lines.Exercise*]=[Exercise])*[Lines.${head}*])))`;

/**
 * For “Days trained” each line counts as one divided by the lines of its date, so two on 2 March
 * give ½ + ½ and the example comes to 3. The head adds one more, which is taken off, and `&""`
 * keeps empty cells from dividing by zero. In “Lifted”, `SUMPRODUCT` takes heads and empty cells
 * as 0, so a run adds nothing.
 */
export const kind: Ledger = {
  shape: 'ledger',
  what: 'Your fitness training day by day, in the gym or running, with your best of each exercise',
  sheet: 'Workouts',
  how: 'One exercise a line; leave empty what it has not. Name your exercises at the right to see your best.',
  top: [
    { name: 'My goal', value: 'Run 10 without a stop' },
    {
      name: 'Days trained',
      format: 'whole',
      formula: 'SUMPRODUCT(([Lines.Date:]<>"")/COUNTIF([Lines.Date:],[Lines.Date:]&""))-1',
      main: true,
    },
    { name: 'Minutes', format: 'whole', formula: 'SUM([Lines.Minutes:])' },
    { name: 'Distance', format: 'number', formula: 'SUM([Lines.Distance:])' },
    { name: 'Lifted', format: 'whole', formula: 'SUMPRODUCT([Lines.Sets:],[Lines.Repeats:],[Lines.Weight:])' },
  ],
  list: {
    columns: [
      { head: 'Date', format: 'date' },
      { head: 'Exercise', width: 20 },
      { head: 'Minutes', format: 'number' },
      { head: 'Distance', format: 'number', width: 11 },
      { head: 'Sets', format: 'whole', width: 8 },
      { head: 'Repeats', format: 'whole', width: 10 },
      { head: 'Weight', format: 'number' },
      { head: 'It felt', align: 'center', states: { Easy: 'good', Right: 'plain', Hard: 'warn', 'Too much': 'bad' } },
      { head: 'Notes', width: 24 },
    ],
    example: [
      ['2026-03-02', 'Squats', 15, null, 3, 10, 40, 'Right', null],
      ['2026-03-02', 'Bench press', 12, null, 3, 8, 30, 'Hard', 'Two minutes between sets'],
      ['2026-03-04', 'Run', 32, 5.2, null, null, null, 'Easy', null],
      ['2026-03-06', 'Squats', 15, null, 3, 8, 45, 'Hard', null],
    ],
    room: 200,
  },
  beside: {
    name: 'Best',
    columns: [
      { head: 'Exercise', width: 18 },
      { head: 'Times', format: 'whole', needs: ['Exercise'], formula: 'COUNTIF([Lines.Exercise:],[Exercise])' },
      { head: 'Heaviest', format: 'number', width: 11, needs: ['Exercise'], formula: most('Weight') },
      { head: 'Farthest', format: 'number', width: 11, needs: ['Exercise'], formula: most('Distance') },
    ],
    example: [['Squats'], ['Bench press'], ['Run']],
    room: 15,
  },
  // Lifted: 3 × 10 × 40 + 3 × 8 × 30 + 3 × 8 × 45 = 1200 + 720 + 1080.
  results: {
    'Days trained': 3,
    Minutes: 74,
    Distance: 5.2,
    Lifted: 3000,
    'Best.Times@1': 2,
    'Best.Heaviest@1': 45,
    'Best.Farthest@3': 5.2,
  },
};
