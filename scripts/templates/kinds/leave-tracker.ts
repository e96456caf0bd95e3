/** Weekends do not count as days off; public holidays and half days are taken off by hand, since they differ. */
import type { Tracker } from '../types.ts';

/**
 * Days counts weekdays with both ends included, less what is not counted: Friday 15 to Monday 18
 * May is 2 − 0.5 = 1.5. `MAX` keeps it at 0 when the last day lies before the first, which also
 * turns that date red. Taken adds only lines that are both Holiday and Agreed, matched by the name
 * as typed: Ben's illness leaves his 25 whole, and Amira's ten days in August, only asked for, are
 * not deducted, so 25 − 4 = 21. When Taken reads “incomplete”, Left goes blank, because it
 * subtracts only a number.
 */
export const kind: Tracker = {
  shape: 'tracker',
  what: 'Holiday, vacation and sick leave: who is away when, and how many days everybody has left',
  sheet: 'Time off',
  how: 'Write everybody’s allowance at the right, then each absence on a line of its own.',
  list: {
    columns: [
      { head: 'Name', width: 18 },
      { head: 'Why', choose: ['Holiday', 'Illness', 'Training', 'Unpaid', 'Other'], width: 13 },
      { head: 'First day', format: 'date', width: 13 },
      {
        head: 'Last day',
        format: 'date',
        width: 13,
        marks: [{ when: 'AND([Last day]<>"",[Last day]<[First day])', tone: 'bad' }],
      },
      { head: 'Not counted', format: 'decimal', width: 15 },
      {
        head: 'Days',
        format: 'number',
        width: 12,
        needs: ['First day', 'Last day'],
        formula: 'MAX(0,NETWORKDAYS([First day],[Last day])-[Not counted])',
      },
      { head: 'State', states: { Asked: 'warn', Agreed: 'good', Refused: 'quiet' }, width: 13 },
    ],
    example: [
      ['Amira', 'Holiday', '2026-04-06', '2026-04-10', 1, 'Agreed'],
      ['Ben', 'Illness', '2026-03-03', '2026-03-04', null, 'Agreed'],
      ['Amira', 'Holiday', '2026-08-03', '2026-08-14', null, 'Asked'],
      ['Chloe', 'Holiday', '2026-05-15', '2026-05-18', 0.5, 'Agreed'],
    ],
    room: 80,
  },
  beside: {
    name: 'People',
    columns: [
      { head: 'Who', width: 18 },
      { head: 'Allowance', format: 'number', width: 13 },
      {
        head: 'Taken',
        format: 'number',
        width: 12,
        needs: ['Who'],
        formula:
          'IF([Lines.Days?],"incomplete",SUMIFS([Lines.Days:],[Lines.Name:],[Who],[Lines.Why:],"Holiday",[Lines.State:],"Agreed"))',
      },
      {
        head: 'Left',
        format: 'number',
        width: 10,
        needs: ['Who'],
        formula: 'IF(ISNUMBER([Taken]),[Allowance]-[Taken],"")',
        marks: [{ when: 'AND(ISNUMBER([Left]),[Left]<0)', tone: 'bad' }],
      },
    ],
    example: [
      ['Amira', 25],
      ['Ben', 25],
      ['Chloe', 20],
    ],
    room: 20,
  },
  notes: ['Saturdays and Sundays are no days off. Type public holidays and half days into “Not counted”.'],
  // Monday to Friday less Easter Monday; Friday and Monday less half a day.
  results: {
    'Lines.Days@1': 4,
    'Lines.Days@3': 10,
    'Lines.Days@4': 1.5,
    'People.Left@1': 21,
    'People.Left@2': 25,
    'People.Left@3': 18.5,
  },
};
