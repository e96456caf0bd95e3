/**
 * Straight line, by the month: cost less what it will fetch at the end, in equal parts over the months of use. The month in
 * which a thing was bought counts whole.
 */
import type { Ledger } from '../types.ts';

/** What was written off after so many months. */
const after = (months: string): string =>
  `ROUND(([Cost]-[Worth at the end])*MIN(${months},[Years of use]*12)/([Years of use]*12),2)`;
const needs = ['Cost', 'Years of use', 'Months'];

export const kind: Ledger = {
  shape: 'ledger',
  what: 'What machines, vehicles and computers lose in value each year, and what they are still worth',
  sheet: 'Depreciation',
  how: 'Straight line, by the month: cost less what it will be worth at the end, in equal parts over the time of use.',
  top: [
    { name: 'Year ends on', format: 'date', value: '2026-03-31' },
    { name: 'Cost', format: 'money', formula: '{Lines.Cost}' },
    { name: 'Written off this year', format: 'money', formula: '{Lines.This year}', main: true },
    { name: 'Book value', format: 'money', formula: '{Lines.Book value}' },
  ],
  list: {
    columns: [
      { head: 'What', width: 30 },
      {
        head: 'Bought on',
        format: 'date',
        marks: [
          { when: 'AND([Cost]<>"",[Bought on]="")', tone: 'warn' },
          { when: 'AND({Year ends on}<>"",[Bought on]>{Year ends on})', tone: 'warn' },
        ],
      },
      { head: 'Cost', format: 'money', width: 13, total: 'sum' },
      { head: 'Worth at the end', format: 'money', width: 18 },
      {
        head: 'Years of use',
        format: 'number',
        width: 14,
        rule: { holds: 'AND(ISNUMBER([.]),[.]>0)', says: 'Type how many years it will be used, such as 3.' },
        marks: [{ when: 'AND([Cost]<>"",[Years of use]="")', tone: 'warn' }],
      },
      {
        head: 'Months',
        format: 'whole',
        needs: ['Bought on'],
        formula:
          'IF({Year ends on}="","",MAX((YEAR({Year ends on})-YEAR([Bought on]))*12+MONTH({Year ends on})-MONTH([Bought on])+1,0))',
      },
      {
        head: 'Earlier years',
        format: 'money',
        width: 14,
        needs,
        formula: after('MAX([Months]-12,0)'),
        total: 'sum',
      },
      {
        head: 'This year',
        format: 'money',
        width: 13,
        needs,
        formula: `ROUND(${after('[Months]')}-[Earlier years],2)`,
        total: 'sum',
      },
      {
        head: 'Book value',
        format: 'money',
        width: 13,
        needs,
        formula: 'IF([Months]=0,0,ROUND([Cost]-[Earlier years]-[This year],2))',
        total: 'sum',
      },
    ],
    example: [
      ['Van', '2024-06-15', 18000, 6000, 5],
      ['Office computer', '2022-01-10', 1200, null, 3],
      ['Table saw', '2025-12-01', 2400, null, 4],
    ],
    room: 30,
  },
  notes: [
    'The month of buying counts whole. In a new year, type in its last day: everything is worked out again.',
    'Yellow marks a date that is missing, or after the end of the year: nothing is written off such a thing yet, and it has no book value. Take out what was sold or scrapped. What it fetched, less its book value, is a profit or loss of the year.',
  ],
  // Van: 200 a month, 22 months, 12 of them this year. Computer: written off whole since 2024. Saw: 50 a month, 4 months.
  results: {
    'Lines.Months@1': 22,
    'Lines.Earlier years@1': 2000,
    'Lines.This year@1': 2400,
    'Lines.Book value@1': 13600,
    'Lines.This year@2': 0,
    'Lines.Book value@2': 0,
    'Written off this year': 2600,
    'Book value': 15800,
  },
};
