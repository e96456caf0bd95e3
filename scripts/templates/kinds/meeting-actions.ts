/*
 * Describes a list of agreed actions, each with a person, a date and a state, and counts at the
 * top how many are still open. The state decides both that count and the colour of the date: Done
 * and Dropped close an action, and anything else, an empty state included, leaves it open. Both
 * words are repeated in the formulas, so a further closing state has to be added there as well.
 */
import type { Tracker } from '../types.ts';

/**
 * Actions takes 1 off for the heading: 5 − 1 = 4, less one Done and one Dropped leaves 2. A past
 * date meets both conditions on By, and the overdue one is listed first; today and the six days
 * after it meet only the second.
 */
export const kind: Tracker = {
  shape: 'tracker',
  what: 'The minutes of meetings as tasks: who does what, by when, and what came of it',
  sheet: 'Actions',
  how: 'One action a line, with one name. Go through the open ones first at the next meeting.',
  top: [
    { name: 'Meeting', value: 'Parents’ committee' },
    { name: 'Next time', format: 'date', value: '2026-04-14' },
    { name: 'Actions', format: 'whole', formula: 'COUNTA([Lines.What was agreed:])-1' },
    {
      name: 'Still open',
      format: 'whole',
      formula: '{Actions}-COUNTIF([Lines.State:],"Done")-COUNTIF([Lines.State:],"Dropped")',
      main: true,
    },
  ],
  list: {
    columns: [
      { head: 'Agreed on', format: 'date', width: 13 },
      { head: 'About', width: 18 },
      { head: 'What was agreed', width: 42 },
      { head: 'Who', width: 15 },
      {
        head: 'By',
        format: 'date',
        marks: [
          { when: 'AND([By]<>"",[By]<TODAY(),[State]<>"Done",[State]<>"Dropped")', tone: 'bad' },
          { when: 'AND([By]<>"",[By]<TODAY()+7,[State]<>"Done",[State]<>"Dropped")', tone: 'warn' },
        ],
      },
      { head: 'State', states: { Open: 'plain', 'Under way': 'warn', Done: 'good', Dropped: 'quiet' } },
      { head: 'What came of it', width: 36 },
    ],
    example: [
      [
        '2026-03-10',
        'Summer fair',
        'Ask the school for the field',
        'Ada',
        '2026-03-20',
        'Done',
        'Ours on the 20th of June',
      ],
      ['2026-03-10', 'Summer fair', 'Three prices for a tent', 'Tom', '2026-04-10', 'Under way', null],
      ['2026-03-10', 'Library', 'Write to last year’s helpers', 'Priya', '2026-03-31', 'Open', null],
      ['2026-03-10', 'Library', 'New chairs', 'Ben', null, 'Dropped', 'The old ones are mended'],
    ],
    room: 60,
  },
  results: { Actions: 4, 'Still open': 2 },
};
