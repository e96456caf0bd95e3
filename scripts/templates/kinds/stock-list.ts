/*
 * Describes an inventory that tells what to order again and what that will cost. An item is due
 * once its stock has fallen to its order level or below, and the order fills it up to a second
 * level. The figures at the top repeat this test over all lines instead of reading the columns
 * that show it, so a change to the rule has to be made in both places.
 */
import type { Tracker } from '../types.ts';

/**
 * A stock equal to the order level is already due, and an empty stock is passed over, not taken as
 * 0. The factor that asks whether the upper level exceeds the stock does what MAX does in “To
 * order”: it keeps an order from going below 0. So 28 × 2.50 + 8 × 9.75 = 148. State tests for
 * none left first, because such a line can pass the order test too. Sorting from Z to A relies on
 * the state names themselves: Order now, None left, Enough.
 */
export const kind: Tracker = {
  shape: 'tracker',
  what: 'The inventory: what is on the shelves, what it is worth, and what has to be ordered again',
  sheet: 'Stock',
  how: 'One item a line, with how many are left when you order, and up to how many. Sorted by “State” from Z to A, orders come first.',
  top: [
    { name: 'Items', format: 'whole', formula: 'COUNTA([Lines.Item:])-1' },
    {
      name: 'Items to order',
      format: 'whole',
      formula: 'SUMPRODUCT(([Lines.Item*]<>"")*([Lines.In stock*]<>"")*([Lines.In stock*]<=[Lines.Order at*]))',
    },
    {
      name: 'The order comes to',
      format: 'money',
      formula:
        'SUMPRODUCT(([Lines.Item*]<>"")*([Lines.In stock*]<>"")*([Lines.In stock*]<=[Lines.Order at*])*([Lines.Fill up to*]>[Lines.In stock*])*([Lines.Fill up to*]-[Lines.In stock*])*[Lines.Cost each*])',
    },
    {
      name: 'Worth in all',
      format: 'money',
      formula: 'SUM([Lines.Worth:])+SUMPRODUCT([Lines.Worth+])',
      main: true,
    },
  ],
  list: {
    columns: [
      { head: 'Code', format: 'digits', width: 15 },
      { head: 'Item', width: 32 },
      { head: 'Where', width: 13 },
      { head: 'Supplier', width: 20 },
      { head: 'In stock', format: 'number' },
      { head: 'Order at', format: 'number' },
      { head: 'Fill up to', format: 'number', width: 11 },
      { head: 'Cost each', format: 'money' },
      { head: 'Worth', format: 'money', needs: ['In stock', 'Cost each'], formula: 'ROUND([In stock]*[Cost each],2)' },
      {
        head: 'To order',
        format: 'number',
        needs: ['Item', 'In stock'],
        formula: 'IF([In stock]<=[Order at],MAX([Fill up to]-[In stock],0),0)',
        marks: [{ when: '[To order]=0', tone: 'quiet' }],
      },
      {
        head: 'State',
        align: 'center',
        states: { Enough: 'good', 'Order now': 'warn', 'None left': 'bad' },
        needs: ['Item', 'In stock'],
        formula: 'IF([In stock]<=0,"None left",IF([In stock]<=[Order at],"Order now","Enough"))',
      },
    ],
    example: [
      ['P-10', 'Potting compost, 40 litres', 'Yard', 'Green Lane Peat', 35, 20, 60, 4.2],
      ['P-21', 'Clay pots, 20 cm', 'Shelf 3', 'Harlow Pottery', 12, 15, 40, 2.5],
      ['T-04', 'Watering can, 9 litres', 'Shelf 1', 'Dunn Hardware', 0, 3, 8, 9.75],
      ['T-09', 'Garden twine, 50 m', 'Shelf 1', 'Dunn Hardware', 26, 10, 30, 1.8],
    ],
    room: 100,
  },
  // 35 × 4.20 + 12 × 2.50 + 26 × 1.80; 28 pots and 8 cans are ordered.
  results: {
    Items: 4,
    'Items to order': 2,
    'The order comes to': 148,
    'Worth in all': 223.8,
    'Lines.To order@2': 28,
    'Lines.To order@4': 0,
    'Lines.State@3': 'None left',
  },
};
