/*
 * Describes a task list whose colours come from the state of a task and from its due date compared
 * with today. The top counts tasks and finished ones and divides the two.
 */
import type { Tracker } from '../types.ts';

/**
 * A task due today is not yet late: it gets the warning, as do those due in the next six days. The
 * late test has to stand first, because an overdue date passes the second one too. Without the
 * test for an empty Due, a blank would count as 0 and look long overdue. The word Done in the
 * formulas must match the state's name.
 */
export const kind: Tracker = {
  shape: 'tracker',
  what: 'The plan or schedule of a project: its tasks, who does each, by when, and how far it is',
  sheet: 'Project',
  how: 'One task a line. What is late turns red by itself, what is done turns green.',
  top: [
    { name: 'Project', value: 'Village hall kitchen' },
    { name: 'Tasks', format: 'whole', formula: 'COUNTA([Lines.Task:])-1' },
    { name: 'Done', format: 'whole', formula: 'COUNTIF([Lines.State:],"Done")' },
    { name: 'Share done', format: 'percent', formula: 'IF({Tasks}=0,0,{Done}/{Tasks})', main: true },
  ],
  list: {
    columns: [
      { head: 'Task', format: 'words', width: 38 },
      { head: 'Who', width: 16 },
      { head: 'Starts', format: 'date' },
      {
        head: 'Due',
        format: 'date',
        marks: [
          { when: 'AND([Due]<>"",[Due]<TODAY(),[State]<>"Done")', tone: 'bad' },
          { when: 'AND([Due]<>"",[Due]<TODAY()+7,[State]<>"Done")', tone: 'warn' },
        ],
      },
      { head: 'State', states: { 'To do': 'plain', 'Under way': 'warn', Waiting: 'quiet', Done: 'good' } },
      { head: 'Notes', format: 'words', width: 36 },
    ],
    example: [
      ['Measure the room', 'Priya', '2026-03-02', '2026-03-06', 'Done', null],
      ['Three quotes for the units', 'Tom', '2026-03-09', '2026-03-20', 'Under way', 'Two are in'],
      ['Ask the parish for the grant', 'Ada', '2026-03-09', '2026-03-31', 'Waiting', 'They meet on the last Thursday'],
      ['Book the plumber', 'Tom', null, null, 'To do', null],
    ],
    room: 40,
  },
  results: { Tasks: 4, Done: 1, 'Share done': 0.25 },
};
