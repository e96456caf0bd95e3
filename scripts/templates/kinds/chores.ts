import type { Planner } from '../types.ts';

export const kind: Planner = {
  shape: 'planner',
  what: 'Cleaning, cooking and other jobs in the house: who does which on which day, shared out fairly',
  sheet: 'Chores',
  how: 'Write a name into each day. The list at the end counts how often everybody’s turn comes.',
  top: [{ name: 'Jobs given out', format: 'whole', formula: 'COUNTA([Lines.Monday:Sunday])-7' }],
  list: {
    before: [{ head: 'Job', width: 26, given: true }],
    day: { width: 13, format: 'text' },
    example: [
      ['Wash up', 'Ella', 'Max', 'Ella', 'Max', 'Dad', 'Mum', 'Dad'],
      ['Lay and clear the table', 'Max', 'Ella', 'Max', 'Ella', null, null, null],
      ['Take out the bins', null, null, null, 'Dad', null, null, null],
      ...['Vacuum', 'Clean the bathroom', 'Washing', 'Feed the animals', 'Water the plants', 'Tidy own room'].map(
        job => [job, ...Array<null>(7).fill(null)],
      ),
    ],
    room: 12,
    tall: 27,
  },
  after: [
    {
      name: 'Turns',
      columns: [
        { head: 'Who', width: 26 },
        { head: 'Turns', format: 'whole', width: 13, needs: ['Who'], formula: 'COUNTIF([Lines.Monday:Sunday],[Who])' },
        {
          head: 'Share',
          format: 'percent',
          width: 13,
          needs: ['Who'],
          formula: 'IF({Jobs given out}=0,0,[Turns]/{Jobs given out})',
        },
      ],
      example: [['Ella'], ['Max'], ['Mum'], ['Dad']],
      room: 6,
    },
  ],
  results: { 'Jobs given out': 12, 'Turns.Turns@1': 4, 'Turns.Turns@4': 3, 'Turns.Share@4': 0.25 },
};
