/*
 * Describes a spending sheet as plain data: a ledger of purchases, a list of categories beside it
 * and figures at the top. Amounts flow from the purchase lines two ways, into the overall Spent
 * and, matched by the text of the category, into the list beside, whose first column also supplies
 * the choices for a purchase. The formulas are strings that name columns and figures by their
 * headings, so a renamed heading has to change in each formula and result that mentions it.
 */
import type { Ledger } from '../types.ts';

/**
 * Food has to stay first, because the result for `By category.Spent@1` expects its 103 there. The
 * nine names also set the room beside: 9 + 3 = 12 lines.
 */
const CATEGORIES = ['Food', 'Home', 'Travel', 'Children', 'Health', 'Clothes', 'Going out', 'Presents', 'Other'];

/**
 * Left is blank when something was spent but no limit is typed, instead of showing the spending as
 * a minus. In Share, `[Spent]` is the category's own sum and `{Spent}` the figure at the top: 103
 * / 150.40 is about 68% for Food. With nothing spent it stays blank rather than dividing by 0.
 */
export const kind: Ledger = {
  shape: 'ledger',
  what: 'Every purchase with its category, and where the money went',
  sheet: 'Spending',
  how: 'Write down each purchase. The list at the right adds them up: its categories are yours to change.',
  top: [
    { name: 'Can be spent', format: 'money', value: 900 },
    { name: 'Spent', format: 'money', formula: 'SUM([Lines.Amount:])' },
    {
      name: 'Left',
      format: 'money',
      formula: 'IF(AND({Can be spent}="",{Spent}>0),"",{Can be spent}-{Spent})',
      main: true,
      marks: [{ when: 'AND(ISNUMBER({Left}),{Left}<0)', tone: 'bad' }],
    },
  ],
  list: {
    columns: [
      { head: 'Date', format: 'date' },
      { head: 'What', width: 32 },
      { head: 'Category', choose: 'By category.Where it went', width: 14 },
      { head: 'Paid by', choose: ['Card', 'Cash', 'Transfer'], width: 12 },
      { head: 'Amount', format: 'money', width: 14 },
    ],
    example: [
      ['2026-03-02', 'Weekly shop', 'Food', 'Card', 84.35],
      ['2026-03-03', 'Train to town', 'Travel', 'Card', 12.4],
      ['2026-03-05', 'School trip', 'Children', 'Transfer', 35],
      ['2026-03-07', 'Market', 'Food', 'Cash', 18.65],
    ],
    room: 100,
  },
  beside: {
    name: 'By category',
    columns: [
      { head: 'Where it went', given: true, width: 16 },
      {
        head: 'Spent',
        format: 'money',
        needs: ['Where it went'],
        formula: 'SUMIF([Lines.Category:],[Where it went],[Lines.Amount:])',
        // A category that went with a line taken out at the left is missed here.
        total: 'sum',
      },
      { head: 'Share', format: 'percent', needs: ['Where it went'], formula: 'IF({Spent}=0,"",[Spent]/{Spent})' },
    ],
    example: CATEGORIES.map(category => [category]),
    // Some lines more, for one's own.
    room: CATEGORIES.length + 3,
  },
  // 84.35 + 18.65 = 103 of food; 12.40 and 35 besides.
  results: { Spent: 150.4, Left: 749.6, 'By category.Spent@1': 103 },
};
