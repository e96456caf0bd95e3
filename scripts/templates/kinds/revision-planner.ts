/** What is shaky comes back soon, what is sure late: each look at a topic sets the day of the next. */
import type { Tracker } from '../types.ts';

/**
 * Look again needs both a date and an answer, so a topic not yet looked at has no next day and no
 * mark. The inner IF takes whatever is neither Sure nor Nearly as shaky. From 2 March, Sure leads
 * to 23 March; from 3 March, Shaky leads to 5 March and Nearly to 10 March. New topics do count in
 * the share at the top: one sure of four is 0.25.
 */
export const kind: Tracker = {
  shape: 'tracker',
  what: 'What students learn for an exam: every topic, how sure they are of it and when to look at it again',
  sheet: 'Revision',
  how: 'List the topics. After each look write the date and how sure you are: the next day follows, and turns red when it has come.',
  top: [
    { name: 'Topics', format: 'whole', formula: 'COUNTA([Lines.Topic:])-1' },
    {
      name: 'Sure of',
      format: 'percent',
      formula: 'IF({Topics}=0,0,COUNTIF([Lines.How sure:],"Sure")/{Topics})',
      main: true,
    },
    { name: 'Days if shaky', format: 'whole', value: 2, given: true },
    { name: 'Days if nearly', format: 'whole', value: 7, given: true },
    { name: 'Days if sure', format: 'whole', value: 21, given: true },
  ],
  list: {
    columns: [
      { head: 'Subject', width: 18 },
      { head: 'Topic', width: 36 },
      { head: 'Looked at', format: 'date', width: 14 },
      { head: 'How sure', states: { Shaky: 'bad', Nearly: 'warn', Sure: 'good' }, width: 15 },
      {
        head: 'Look again',
        format: 'date',
        width: 13,
        needs: ['Looked at', 'How sure'],
        formula:
          '[Looked at]+IF([How sure]="Sure",{Days if sure},IF([How sure]="Nearly",{Days if nearly},{Days if shaky}))',
        marks: [{ when: 'AND(ISNUMBER([Look again]),[Look again]<=TODAY())', tone: 'bad' }],
      },
      { head: 'Where it is', width: 30 },
    ],
    example: [
      ['Biology', 'Photosynthesis', '2026-03-02', 'Sure', 'Book, pages 48 to 53'],
      ['Biology', 'The heart and blood', '2026-03-03', 'Shaky', 'Worksheet 12'],
      ['Maths', 'Quadratic equations', '2026-03-03', 'Nearly', 'Past paper, question 7'],
      ['Maths', 'Circles and angles', null, null, null],
    ],
    room: 80,
  },
  beside: {
    name: 'Exams',
    columns: [
      { head: 'Subject', width: 18 },
      {
        head: 'Exam on',
        format: 'date',
        marks: [{ when: 'AND([Exam on]<>"",[Exam on]>=TODAY(),[Exam on]<TODAY()+14)', tone: 'warn' }],
      },
      { head: 'Topics', format: 'whole', needs: ['Subject'], formula: 'COUNTIF([Lines.Subject:],[Subject])' },
      {
        head: 'Sure of',
        format: 'whole',
        width: 10,
        needs: ['Subject'],
        formula: 'SUMPRODUCT(([Lines.Subject*]=[Subject])*([Lines.How sure*]="Sure"))',
      },
    ],
    example: [
      ['Biology', '2026-05-12'],
      ['Maths', '2026-05-20'],
    ],
    room: 12,
  },
  results: {
    Topics: 4,
    'Sure of': 0.25,
    'Lines.Look again@1': '2026-03-23',
    'Lines.Look again@2': '2026-03-05',
    'Lines.Look again@3': '2026-03-10',
    'Exams.Topics@1': 2,
    'Exams.Sure of@1': 1,
  },
};
