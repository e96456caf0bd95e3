/** VAT is charged on goods and delivery at one rate; without VAT the rate is 0%. */
import { AMOUNT } from '../columns.ts';
import type { Form } from '../types.ts';

/**
 * VAT is reckoned once on the sum, with delivery in it: 114.10 × 0.2 = 22.82, where the goods
 * alone would give 21.52. It is rounded before it goes into Total, so the printed figures add up
 * to the cent. The sums ask for Lines.Amount, so the shared AMOUNT column must keep that head. The
 * example rows stop after Price because the amount is reckoned: 6 × 7.80 = 46.80 in the second. A
 * rate of 0 makes VAT 0 and leaves Total at goods and delivery.
 */
export const kind: Form = {
  shape: 'form',
  what: 'An order to a supplier: what, how many, at which price, and where it goes',
  sheet: 'Order',
  parties: [
    { title: 'From', lines: ['Your name or firm', 'Street and number', 'Town and postcode', 'Email or phone'] },
    { title: 'To', lines: ['Supplier’s name', 'Street and number', 'Town and postcode'] },
    { title: 'Deliver to', lines: ['The same address', 'Monday to Friday, 8 to 4'] },
  ],
  details: [
    { name: 'Order number', value: 2001 },
    { name: 'Order date', format: 'date', value: '2026-03-02' },
    { name: 'Needed by', format: 'date', value: '2026-03-16' },
    { name: 'Your quote', value: 'Q-318' },
  ],
  parts: [
    {
      columns: [
        { head: 'Your code', format: 'digits', width: 15 },
        { head: 'What we order', width: 40 },
        { head: 'Quantity', format: 'number' },
        { head: 'Price', format: 'money' },
        AMOUNT,
      ],
      example: [
        ['CP-20', 'Clay pots, 20 cm', 20, 2.35],
        ['CP-35', 'Clay pots, 35 cm', 6, 7.8],
        ['SA-20', 'Saucers, 20 cm', 12, 1.15],
      ],
      room: 14,
    },
  ],
  sums: [
    { name: 'Goods', format: 'money', formula: 'SUM([Lines.Amount:])+SUMPRODUCT([Lines.Amount+])' },
    { name: 'Delivery', format: 'money', value: 6.5 },
    { name: 'VAT rate', format: 'rate', value: 0.2, given: true },
    { name: 'VAT', format: 'money', formula: 'ROUND(({Goods}+{Delivery})*{VAT rate},2)' },
    { name: 'Total', format: 'money', formula: '{Goods}+{Delivery}+{VAT}', main: true },
  ],
  notes: ['Please put the order number on the delivery note and on the bill, and tell us at once if anything is late.'],
  signed: ['Ordered by, date'],
  // 20 × 2.35 + 6 × 7.80 + 12 × 1.15 = 107.60; a fifth of 114.10 on top.
  results: { 'Lines.Amount@2': 46.8, Goods: 107.6, VAT: 22.82, Total: 136.92 },
};
