/*
 * Describes a record of trainings, one line for each training of a person, and works out when each
 * has to be repeated. The day it was done and the months it holds give the day it runs out, and
 * the marks compare that day with today. The counts at the top go by the state typed in, not by
 * these dates, so a training that has run out still counts as done.
 */
import type { Tracker } from '../types.ts';

/**
 * EDATE moves whole months and falls back to the last day of a shorter month; 31 January 2026 and
 * 36 months give 31 January 2029. A date in the past meets both conditions, the red one standing
 * first, and one that runs out today is only yellow. The 60 days stand for the two months in the
 * instructions. Cost adds up booked trainings too: 165 + 18 + 165 = 348.
 */
export const kind: Tracker = {
  shape: 'tracker',
  what: 'Who has which training and certificate, and when it has to be done again',
  sheet: 'Training',
  how: 'One training of one person a line. What has run out turns red, what runs out within two months yellow.',
  top: [
    { name: 'Trainings', format: 'whole', formula: 'COUNTA([Lines.Training:])-1' },
    { name: 'Done', format: 'whole', formula: 'COUNTIF([Lines.State:],"Done")', main: true },
    { name: 'Booked', format: 'whole', formula: 'COUNTIF([Lines.State:],"Booked")' },
    { name: 'Still to book', format: 'whole', formula: 'COUNTIF([Lines.State:],"To book")' },
    { name: 'Cost', format: 'money', formula: 'SUM([Lines.Cost:])' },
  ],
  list: {
    columns: [
      { head: 'Name', width: 20 },
      { head: 'Training', width: 26 },
      { head: 'State', states: { 'To book': 'warn', Booked: 'plain', Done: 'good' } },
      { head: 'Done on', format: 'date' },
      { head: 'Months it holds', format: 'whole', width: 16 },
      {
        head: 'Holds until',
        format: 'date',
        width: 13,
        needs: ['Done on', 'Months it holds'],
        formula: 'EDATE([Done on],[Months it holds])',
        marks: [
          { when: 'AND(ISNUMBER([Holds until]),[Holds until]<TODAY())', tone: 'bad' },
          { when: 'AND(ISNUMBER([Holds until]),[Holds until]<TODAY()+60)', tone: 'warn' },
        ],
      },
      { head: 'Given by', width: 22 },
      { head: 'Certificate', width: 16 },
      { head: 'Cost', format: 'money' },
    ],
    example: [
      ['Amira Khan', 'First aid at work', 'Done', '2026-01-31', 36, 'Red Kite Training', 'FA 2217', 165],
      ['Ben Hart', 'Food hygiene', 'Done', '2026-02-12', 24, 'Online', 'FH 0481', 18],
      ['Ben Hart', 'First aid at work', 'Booked', null, 36, 'Red Kite Training', null, 165],
      ['Chloe Ward', 'Lifting and carrying', 'To book', null, 12, null, null, null],
    ],
    room: 100,
  },
  results: { Trainings: 4, Done: 2, Booked: 1, 'Still to book': 1, Cost: 348, 'Lines.Holds until@1': '2029-01-31' },
};
