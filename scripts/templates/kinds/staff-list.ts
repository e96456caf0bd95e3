/*
 * Describes a staff list with one person a line and turns the weekly hours of all of them into
 * full-time posts. The hours are added up first, then divided by what counts as full time, which
 * is typed at the top.
 */
import type { Ledger } from '../types.ts';

/**
 * COUNTA has to find one filled cell more than there are people, since 1 is taken off: four for
 * the three examples. Somebody without hours still counts as a person but adds nothing to the
 * posts; 30 hours add 0.8 of a post and 7.5 add 0.2. N turns empty or text full-time hours into 0,
 * and the formula then gives 0 posts instead of an error.
 */
export const kind: Ledger = {
  shape: 'ledger',
  what: 'Employees and other staff: job, hours, how to reach them and whom to call in an emergency',
  sheet: 'Staff',
  how: 'One person a line. Keep this file where only those can open it who need it.',
  top: [
    { name: 'Full time is, hours', format: 'decimal', value: 37.5, given: true },
    { name: 'People', format: 'whole', formula: 'COUNTA([Lines.Name:])-1' },
    { name: 'Hours a week', format: 'decimal', formula: 'SUM([Lines.Hours:])' },
    {
      name: 'Full-time posts',
      format: 'decimal',
      formula: 'IF(N({Full time is, hours})=0,0,{Hours a week}/{Full time is, hours})',
      main: true,
    },
  ],
  list: {
    columns: [
      { head: 'Name', width: 22 },
      { head: 'Job', width: 20 },
      { head: 'Team', width: 14 },
      { head: 'Started', format: 'date' },
      { head: 'Contract', choose: ['Permanent', 'Fixed term', 'Casual', 'Apprentice'], width: 15 },
      { head: 'Hours', format: 'decimal', width: 10 },
      { head: 'Phone', width: 16 },
      { head: 'Email', width: 26 },
      { head: 'In an emergency call', width: 28 },
    ],
    example: [
      ['Amira Khan', 'Manager', 'Shop', '2019-05-01', 'Permanent', 37.5, null, 'amira@example.com', 'Sister, Leila'],
      ['Ben Ode', 'Sales', 'Shop', '2023-09-04', 'Permanent', 30, null, 'ben@example.com', null],
      ['Chloe Hart', 'Sales', 'Shop', '2025-11-10', 'Casual', 7.5, null, null, null],
    ],
    room: 40,
  },
  // 37.5 + 30 + 7.5 = 75 hours, two full posts.
  results: { People: 3, 'Hours a week': 75, 'Full-time posts': 2 },
};
