/*
 * Describes a guest list with one line for each invitation, and counts people rather than lines at
 * the top. Numbers invited and coming are typed separately, because part of a family may come. The
 * top adds them up and works out who has not settled an answer, while marks on the lines point to
 * a missing number or an overfull table.
 */
import type { Tracker } from '../types.ts';

/**
 * Adds up the people invited on lines with this reply, not those who come: Yes gives 1 + 4 + 5 =
 * 10 and No gives 2. Still open is then 14 − 10 − 2 = 2, the Maybe line; a line without a reply
 * stays open too. Someone staying away from a family that said yes does not count as open.
 */
const answered = (reply: string): string => `SUMIF([Lines.Reply:],"${reply}",[Lines.Invited:])`;

/**
 * Table compares the people coming on all lines with the same table against the seats: table 1 has
 * 1 + 3 = 4 of 8. Lines without a table are left out, or guests not yet seated would be judged as
 * one table.
 */
export const kind: Tracker = {
  shape: 'tracker',
  what: 'The guests of a wedding, birthday or party: invitations, replies (RSVP), food and seating',
  sheet: 'Guests',
  how: 'One invitation a line, for one person or a family. A table with too many guests turns red, a yes without a number yellow.',
  top: [
    { name: 'Event', value: 'Rose is eighty' },
    { name: 'Invited', format: 'whole', formula: 'SUM([Lines.Invited:])' },
    { name: 'Coming', format: 'whole', formula: 'SUM([Lines.Coming:])', main: true },
    { name: 'Still open', format: 'whole', formula: `{Invited}-${answered('Yes')}-${answered('No')}` },
    { name: 'Seats at a table', format: 'whole', value: 8, given: true },
  ],
  list: {
    columns: [
      { head: 'Guests', format: 'words', width: 30 },
      { head: 'Invited', format: 'whole', width: 10, align: 'center' },
      { head: 'Reply', states: { Yes: 'good', Maybe: 'warn', No: 'quiet' }, width: 10, align: 'center' },
      {
        head: 'Coming',
        format: 'whole',
        width: 10,
        align: 'center',
        marks: [{ when: 'AND([Reply]="Yes",[Coming]="")', tone: 'warn' }],
      },
      { head: 'Food', format: 'words', width: 24 },
      {
        head: 'Table',
        width: 10,
        align: 'center',
        marks: [{ when: 'AND([Table]<>"",SUMIF([Table:],[Table],[Coming:])>{Seats at a table})', tone: 'bad' }],
      },
      { head: 'Address, phone or email', format: 'words', width: 34 },
      { head: 'Thanked', choose: ['Yes'], width: 11 },
      { head: 'Notes', format: 'words', width: 26 },
    ],
    example: [
      ['Grandma Rose', 1, 'Yes', 1, 'Soft food', 1, 'rose@family.example', null, 'Near the door'],
      ['Tom and Priya Hart', 4, 'Yes', 3, 'One vegetarian', 1, '6 Hill Street, Ashby', null, null],
      ['The Limms', 5, 'Yes', 5, 'No nuts', 2, null, null, null],
      ['Uncle Joe', 2, 'No', null, null, null, null, null, null],
      ['Sam Okoro', 2, 'Maybe', null, null, null, null, null, null],
    ],
    room: 72,
  },
  results: { Invited: 14, Coming: 9, 'Still open': 2 },
};
