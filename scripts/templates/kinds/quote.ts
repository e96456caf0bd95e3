/** Reckoned as the invoice that follows it; VAT is charged on what the discount leaves. */
import { AMOUNT } from '../columns.ts';
import type { Form } from '../types.ts';

/**
 * Less discount is a sum of money, not a percentage, and is typed without a minus because both VAT
 * and Total subtract it. Were VAT taken from the full 1,612, it would be 322.40 instead of 310.
 * Holds until adds whole days to the date, so 2 March and 30 days give 1 April. Without a date it
 * stays empty; otherwise the blank would count as 0 and a meaningless early date would appear. An
 * empty discount counts as nothing, which leaves VAT on the whole Subtotal.
 */
export const kind: Form = {
  shape: 'form',
  what: 'A price for work to come, line by line, for the customer to sign',
  sheet: 'Quote',
  parties: [
    { title: 'From', lines: ['Your name or firm', 'Street and number', 'Town and postcode', 'Email or phone'] },
    { title: 'For', lines: ['Customer’s name', 'Street and number', 'Town and postcode'] },
  ],
  details: [
    { name: 'Quote number', value: 'Q201' },
    { name: 'Date', format: 'date', value: '2026-03-02' },
    { name: 'Days it holds', format: 'whole', value: 30, given: true },
    { name: 'Holds until', format: 'date', formula: 'IF({Date}="","",{Date}+{Days it holds})' },
  ],
  parts: [
    {
      columns: [
        { head: 'What we offer', width: 42 },
        { head: 'Quantity', format: 'number' },
        { head: 'Price', format: 'money' },
        AMOUNT,
      ],
      example: [
        ['Old fence taken down, metres', 18, 9.5],
        ['New fence with posts, metres', 18, 62],
        ['Garden gate, hung and painted', 1, 240],
        ['Waste taken away', 1, 85],
      ],
      room: 12,
    },
  ],
  sums: [
    { name: 'Subtotal', format: 'money', formula: 'SUM([Lines.Amount:])+SUMPRODUCT([Lines.Amount+])' },
    { name: 'Less discount', format: 'money', value: 62 },
    { name: 'VAT rate', format: 'rate', value: 0.2, given: true },
    { name: 'VAT', format: 'money', formula: 'ROUND(({Subtotal}-{Less discount})*{VAT rate},2)' },
    { name: 'Total', format: 'money', formula: '{Subtotal}-{Less discount}+{VAT}', main: true },
  ],
  notes: ['The price holds until the date above. Work beyond these lines is agreed first.'],
  signed: ['To accept, sign here and send back: name, signature and date'],
  // 18 × 9.50 + 18 × 62 + 240 + 85 = 171 + 1116 + 325; less 62 it is 1550, and a fifth of it on top.
  results: { 'Holds until': '2026-04-01', Subtotal: 1612, VAT: 310, Total: 1860 },
};
