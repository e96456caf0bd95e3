/*
 * Describes a club's member list in which the kind of membership picks the fee, and what is owed
 * follows from the fee and the payment. One table of fees supplies the figures at the top, the
 * choices for Kind and the branches of the Fee formula, so a new kind is added in that table
 * alone.
 */
import type { Ledger, Named } from '../types.ts';

/**
 * Starting amounts only: the Fee formula reads the figures at the top, so a fee changed on the
 * sheet takes effect there.
 */
const FEES = { Adult: 60, Junior: 25, Family: 130, Senior: 40, Honorary: 0 };
const KINDS = Object.keys(FEES);
/**
 * Gives names such as “Fee, adult”, used both to define the figure and to refer to it, so the two
 * cannot drift apart.
 */
const feeOf = (kind: string): string => `Fee, ${kind.toLowerCase()}`;

/**
 * Fee nests one IF for each kind and ends in 0, hence as many closing brackets as kinds. Its
 * `lines` text states the same choice as a sum of products, so both have to change together. Owes
 * is 0, 25 and 65, which makes 90; an empty Paid counts as 0. The mark needs `ISNUMBER`, because a
 * spreadsheet ranks text, even blank text, above any number and would turn such lines yellow.
 */
export const kind: Ledger = {
  shape: 'ledger',
  what: 'The members of a club with phone and email, their fees or dues and who has yet to pay',
  sheet: 'Members',
  how: 'Set the fees for the year, then one member a line. What is still owed turns yellow.',
  top: [
    { name: 'Members', format: 'whole', formula: 'COUNTA([Lines.Name:])-1' },
    {
      name: 'Fees',
      format: 'money',
      formula: 'SUM([Lines.Fee:])+SUMPRODUCT([Lines.Fee+])',
    },
    { name: 'Paid', format: 'money', formula: 'SUM([Lines.Paid:])' },
    {
      name: 'Still owed',
      format: 'money',
      formula: 'SUM([Lines.Owes:])+SUMPRODUCT(([Lines.Owes:]="")*1,[Lines.Fee:])+SUMPRODUCT([Lines.Owes+])',
      main: true,
    },
    ...Object.entries(FEES).map(([kind, value]): Named => ({ name: feeOf(kind), format: 'money', value, given: true })),
  ],
  list: {
    columns: [
      { head: 'Name', width: 24 },
      { head: 'Kind', choose: KINDS, width: 13 },
      { head: 'Joined', format: 'date' },
      { head: 'Phone', format: 'digits', width: 16 },
      { head: 'Email', width: 25 },
      { head: 'In an emergency', width: 25 },
      {
        head: 'Fee',
        format: 'money',
        needs: ['Kind'],
        formula: `${KINDS.map(kind => `IF([Kind]="${kind}",{${feeOf(kind)}},`).join('')}0${')'.repeat(KINDS.length)}`,
        lines: KINDS.map(kind => `([Kind*]="${kind}")*{${feeOf(kind)}}`).join('+'),
      },
      { head: 'Paid', format: 'money' },
      { head: 'Paid on', format: 'date' },
      {
        head: 'Owes',
        format: 'money',
        needs: ['Kind'],
        formula: '[Fee]-[Paid]',
        lines: '[Fee+]-[Paid*]',
        marks: [{ when: 'AND(ISNUMBER([Owes]),[Owes]>0)', tone: 'warn' }],
      },
      { head: 'Notes', width: 24 },
    ],
    example: [
      [
        'Ada Quill',
        'Adult',
        '2019-04-01',
        '00000 111222',
        'ada@club.example',
        'Tom, 00000 222333',
        60,
        '2026-01-09',
        null,
      ],
      ['Noor Said', 'Junior', '2025-09-01', null, 'said@home.example', 'Leila, 00000 444555', null, null, null],
      ['The Harts', 'Family', '2022-01-15', '00000 666777', null, null, 65, '2026-01-20', 'Pays in two parts'],
    ],
    room: 150,
  },
  turned: true,
  // 60 + 25 + 130; 60 + 65 came.
  results: { Members: 3, Fees: 215, Paid: 125, 'Still owed': 90, 'Lines.Owes@3': 65 },
};
