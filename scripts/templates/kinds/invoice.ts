/**
 * Every amount is rounded as it stands on the page, so that a customer who adds them up comes to the subtotal. VAT is charged
 * on that at one rate; without VAT the rate is 0%.
 */
import { AMOUNT } from '../columns.ts';
import type { Form } from '../types.ts';

export const kind: Form = {
  shape: 'form',
  what: 'An invoice to send, with VAT and the date it is due',
  sheet: 'Invoice',
  parties: [
    { title: 'From', lines: ['Your name or firm', 'Street and number', 'Town and postcode', 'Email or phone'] },
    { title: 'To', lines: ['Customer’s name', 'Street and number', 'Town and postcode'] },
  ],
  details: [
    { name: 'Invoice number', value: 1001 },
    { name: 'Invoice date', format: 'date', value: '2026-03-02' },
    { name: 'Days to pay', format: 'whole', value: 30, given: true },
    { name: 'Due', format: 'date', formula: 'IF({Invoice date}="","",{Invoice date}+{Days to pay})' },
    { name: 'VAT number', format: 'digits', value: '000 0000 00' },
  ],
  parts: [
    {
      columns: [
        { head: 'What was done', width: 42 },
        { head: 'Quantity', format: 'number' },
        { head: 'Price', format: 'money' },
        AMOUNT,
      ],
      example: [
        ['Oak shelves, made and fitted', 4, 185],
        ['Old cupboard taken away', 1, 60],
        ['Work on site, hours', 12, 35],
      ],
      room: 12,
    },
  ],
  sums: [
    { name: 'Subtotal', format: 'money', formula: 'SUM([Lines.Amount:])+SUMPRODUCT([Lines.Amount+])' },
    { name: 'VAT rate', format: 'rate', value: 0.2, given: true },
    { name: 'VAT', format: 'money', formula: 'ROUND({Subtotal}*{VAT rate},2)' },
    { name: 'Amount due', format: 'money', formula: '{Subtotal}+{VAT}', main: true },
  ],
  payment: { title: 'Please pay into', lines: ['Name of the account', 'Bank', 'Sort code and account number'] },
  notes: ['Please give the invoice number with your payment.'],
  // 4 × 185 + 60 + 12 × 35 = 740 + 60 + 420; a fifth of it on top.
  results: { Due: '2026-04-01', 'Lines.Amount@1': 740, Subtotal: 1220, VAT: 244, 'Amount due': 1464 },
};
