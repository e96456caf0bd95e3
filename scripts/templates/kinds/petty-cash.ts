/** The tin is filled up again to the same float, by what was paid out of it. */
import type { Column, Ledger } from '../types.ts';

/**
 * These names fill the table By category, from which the list's Category column takes its choices,
 * and SUMIF matches them by their text. The example lines must therefore spell them as here. Their
 * order counts too: the results expect 32 in at row 1, From the bank, and 6.80 out at row 2, Post.
 */
const CATEGORIES = ['From the bank', 'Post', 'Travel', 'Tea and coffee', 'Office', 'Cleaning', 'Repairs', 'Other'];
/** For categories of one's own. */
const FREE = 4;

/**
 * ROUND in Over or short removes the tiny remainders of decimal arithmetic, which the test for <>0
 * would otherwise mark as a difference. The good mark's test also holds for a shortage, so the bad
 * one has to stand first. An empty Counted falls back on what should be there, while a typed 0 is
 * a real count and asks for the whole float; MAX keeps a tin that is too full from giving a
 * negative sum. Balance runs in the order of the lines, whatever their dates. The map's In and Out
 * double as column names in the list.
 */
export const kind: Ledger = {
  shape: 'ledger',
  what: 'Every coin into and out of the cash tin of a firm or a club, and whether it holds what it should',
  sheet: 'Petty cash',
  how: 'One receipt a line. Count the tin now and then, and type in what is in it. The categories at the right are yours to change.',
  top: [
    { name: 'Float', format: 'money', value: 100 },
    { name: 'At the start', format: 'money', value: 100 },
    {
      name: 'Should be in the tin',
      format: 'money',
      formula: 'ROUND({At the start}+SUM([Lines.In:])-SUM([Lines.Out:]),2)',
      main: true,
    },
    { name: 'Counted', format: 'money', value: 94.75 },
    {
      name: 'Over or short',
      format: 'money',
      formula: 'IF({Counted}="","",ROUND({Counted}-{Should be in the tin},2))',
      marks: [
        { when: 'AND(ISNUMBER([.]),[.]<>0)', tone: 'bad' },
        { when: 'ISNUMBER([.])', tone: 'good' },
      ],
    },
    // What was counted is what is there: a shortage is filled up too.
    {
      name: 'To fill up',
      format: 'money',
      formula: 'MAX({Float}-IF({Counted}="",{Should be in the tin},{Counted}),0)',
    },
  ],
  list: {
    columns: [
      { head: 'Date', format: 'date' },
      { head: 'Receipt', format: 'whole', width: 13, align: 'center' },
      { head: 'What', width: 32 },
      { head: 'Category', choose: 'By category.Category', width: 17 },
      { head: 'In', format: 'money' },
      { head: 'Out', format: 'money' },
      {
        head: 'Balance',
        format: 'money',
        width: 14,
        formula: 'IF(COUNT([In],[Out])=0,"",ROUND({At the start}+SUM([In..])-SUM([Out..]),2))',
        marks: [{ when: 'AND(ISNUMBER([Balance]),[Balance]<0)', tone: 'bad' }],
      },
    ],
    example: [
      ['2026-03-02', 1, 'Stamps', 'Post', null, 6.8],
      ['2026-03-03', 2, 'Milk and coffee', 'Tea and coffee', null, 9.45],
      ['2026-03-05', 3, 'Bus to the customer', 'Travel', null, 4.2],
      ['2026-03-06', 4, 'Printer paper', 'Office', null, 11.55],
      ['2026-03-09', null, 'Tin filled up', 'From the bank', 32, null],
      ['2026-03-10', 5, 'Cloths and soap', 'Cleaning', null, 5.25],
    ],
    room: 60,
  },
  beside: {
    name: 'By category',
    columns: [
      { head: 'Category', given: true, width: 16 },
      ...['In', 'Out'].map(
        (head): Column => ({
          head,
          format: 'money',
          needs: ['Category'],
          formula: `SUMIF([Lines.Category:],[Category],[Lines.${head}:])`,
          total: 'sum',
        }),
      ),
    ],
    example: CATEGORIES.map(category => [category]),
    room: CATEGORIES.length + FREE,
  },
  // 100 − 6.80 − 9.45 − 4.20 − 11.55 = 68; 32 fills it up again, and 5.25 goes.
  results: {
    'Lines.Balance@4': 68,
    'Should be in the tin': 94.75,
    'Over or short': 0,
    'To fill up': 5.25,
    'By category.In@1': 32,
    'By category.Out@2': 6.8,
  },
};
