/*
 * Describes a task list that counts what is open, urgent and done, and marks what is late or
 * finished. The state decides most of it: Done takes a task out of the open counts and silences
 * the marks on its date.
 */
import type { Tracker } from '../types.ts';

/**
 * Open is what remains after the done ones, so a task under way or without a state counts as open:
 * 5 - 1 - 1 = 3. The late mark asks for a date first, since an empty cell compares as 0 and would
 * lie before today. The digits in front of the priorities make them sort by urgency, and the
 * urgent count looks for the exact text of the first.
 */
export const kind: Tracker = {
  shape: 'tracker',
  what: 'A checklist of tasks: what has to be done, what comes first and what is late',
  sheet: 'To do',
  how: 'One thing a line. What is done turns grey; sort by “Priority” or “Due” to see what comes next.',
  top: [
    {
      name: 'Open',
      format: 'whole',
      formula: 'COUNTA([Lines.What:])-1-COUNTIF([Lines.State:],"Done")',
      main: true,
    },
    {
      name: 'Open and urgent',
      format: 'whole',
      formula: 'COUNTIFS([Lines.Priority:],"1 – today",[Lines.State:],"<>Done")',
    },
    { name: 'Done', format: 'whole', formula: 'COUNTIF([Lines.State:],"Done")' },
  ],
  list: {
    columns: [
      { head: 'What', width: 42, marks: [{ when: '[State]="Done"', tone: 'quiet', line: true }] },
      { head: 'Priority', states: { '1 – today': 'bad', '2 – this week': 'warn', '3 – some day': 'plain' }, width: 18 },
      {
        head: 'Due',
        format: 'date',
        width: 13,
        marks: [
          { when: 'AND([Due]<>"",[Due]<TODAY(),[State]<>"Done")', tone: 'bad' },
          { when: 'AND([Due]=TODAY(),[State]<>"Done")', tone: 'warn' },
        ],
      },
      { head: 'State', states: { Open: 'plain', 'Under way': 'warn', Done: 'good' }, width: 14 },
      { head: 'Notes', width: 32 },
    ],
    example: [
      ['Renew the passport', '1 – today', '2026-03-06', 'Open', 'New photo first'],
      ['Book the car’s service', '2 – this week', '2026-03-12', 'Under way', null],
      ['Paint the fence', '3 – some day', null, 'Open', null],
      ['Call the insurance', '1 – today', '2026-03-02', 'Done', null],
    ],
    room: 50,
  },
  results: { Open: 3, 'Open and urgent': 1, Done: 1 },
};
