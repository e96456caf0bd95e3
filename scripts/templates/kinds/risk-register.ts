/** A risk weighs how likely it is times how bad it would be, each from 1 to 5: 15 and more is red, 8 and more yellow. */
import type { Column, Tracker } from '../types.ts';

/**
 * Builds a column for one of the two scores. The comparison with INT turns away fractions: 2.5
 * lies between 1 and 5, but INT makes it 2, so it fails. The second argument only ends the message
 * shown for a wrong entry; the limits themselves are fixed in the rule, so another scale means
 * changing both the rule and its text.
 */
const fromOneToFive = (head: string, what: string): Column => ({
  head,
  format: 'whole',
  width: 11,
  align: 'center',
  rule: { holds: 'AND(ISNUMBER([.]),[.]>=1,[.]<=5,[.]=INT([.]))', says: `Type a number from 1 to 5: ${what}.` },
});

/**
 * Gives the text of a formula, not a number. For each line it multiplies two tests, so a line
 * counts as 1 only if it is not Over and its weight reaches the limit. An empty state counts as
 * not Over, and an empty score makes the weight 0, which stays below both limits used here. The
 * examples weigh 15, 9, 8 and 16, the last one Over: from 15 that gives 1, from 8 it gives 3.
 */
const weighing = (from: number): string =>
  `SUMPRODUCT(([Lines.State*]<>"Over")*([Lines.Likely*]*[Lines.Bad*]>=${from}))`;

/**
 * Everything from 8 up, less the heavy ones, leaves the middle band: 3 - 1 = 2. The limits 15 and
 * 8 stand in the names, the formulas and the marks, so they have to change together. A weight of
 * 15 meets all three conditions for a mark, which run from the strictest to the loosest. Example
 * rows leave out Weight, because it is worked out.
 */
export const kind: Tracker = {
  shape: 'tracker',
  what: 'What could go wrong, how likely and how bad it would be, and what is done about it',
  sheet: 'Risks',
  how: 'Likely: 1 hardly ever, 5 almost surely. Bad: 1 hardly felt, 5 the end of it. See to the heaviest first.',
  top: [
    { name: 'Project', value: 'Summer fair' },
    { name: 'Risks', format: 'whole', formula: 'COUNTA([Lines.What could happen:])-1' },
    { name: 'Heavy, 15 and more', format: 'whole', formula: weighing(15), main: true },
    { name: 'To watch, 8 to 14', format: 'whole', formula: `${weighing(8)}-{Heavy, 15 and more}` },
  ],
  list: {
    columns: [
      { head: 'What could happen', width: 36 },
      { head: 'What it would do', width: 30 },
      fromOneToFive('Likely', '1 is hardly ever, 5 is almost surely'),
      fromOneToFive('Bad', '1 would hardly be felt, 5 would be the end of it'),
      {
        head: 'Weight',
        format: 'whole',
        width: 10,
        align: 'center',
        needs: ['Likely', 'Bad'],
        formula: '[Likely]*[Bad]',
        marks: [
          { when: 'AND(ISNUMBER([Weight]),[State]<>"Over",[Weight]>=15)', tone: 'bad' },
          { when: 'AND(ISNUMBER([Weight]),[State]<>"Over",[Weight]>=8)', tone: 'warn' },
          { when: 'AND(ISNUMBER([Weight]),[State]<>"Over")', tone: 'good' },
        ],
      },
      { head: 'What we do about it', width: 38 },
      { head: 'Who', width: 14 },
      {
        head: 'Look again on',
        format: 'date',
        width: 15,
        marks: [{ when: 'AND([Look again on]<>"",[Look again on]<TODAY(),[State]<>"Over")', tone: 'bad' }],
      },
      { head: 'State', states: { Open: 'plain', 'Seen to': 'good', Happened: 'bad', Over: 'quiet' } },
    ],
    example: [
      [
        'Rain all day',
        'Nobody comes, food is left over',
        3,
        5,
        'Hire a tent, ask for the school hall',
        'Tom',
        '2026-06-13',
        'Open',
      ],
      [
        'Too few helpers',
        'Stalls stay closed',
        3,
        3,
        'Rota a month before, two to spare',
        'Priya',
        '2026-05-20',
        'Seen to',
      ],
      [
        'Somebody is hurt',
        'A claim against the club',
        2,
        4,
        'First-aider, insurance asked',
        'Ada',
        '2026-05-04',
        'Open',
      ],
      ['No licence for the bar', 'No bar', 4, 4, 'Sent in, granted', 'Ben', null, 'Over'],
    ],
    room: 40,
  },
  results: { Risks: 4, 'Heavy, 15 and more': 1, 'To watch, 8 to 14': 2, 'Lines.Weight@3': 8 },
};
