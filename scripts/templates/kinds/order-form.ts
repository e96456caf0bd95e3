/*
 * Describes an order form that the seller fills with goods and prices and the customer with
 * quantities. A line gets an amount once both are there; the amounts are added up, delivery is put
 * on top, and that gives the sum to pay.
 */
import type { Form } from '../types.ts';

/**
 * The book bag and the coat have a price but null for How many, so they add nothing to the 54.75.
 * Rounding is done line by line, so that the total agrees with the amounts printed above it. Goods
 * together and Delivery are read by name in To pay, so a new name has to be put into that formula
 * too.
 */
export const kind: Form = {
  shape: 'form',
  what: 'A list of your goods on which customers order, with the total they pay',
  sheet: 'Order',
  parties: [
    { title: 'Send this form to', lines: ['Your name, firm or school', 'Street and number, town', 'Email or phone'] },
    { title: 'Ordered by', lines: ['Name', 'Street and number', 'Town and postcode', 'Phone or email'] },
  ],
  details: [
    { name: 'Order by', format: 'date', value: '2026-06-19' },
    { name: 'Ready on', format: 'date', value: '2026-08-28' },
    { name: 'Date of order', format: 'date', value: '2026-06-02' },
  ],
  parts: [
    {
      columns: [
        { head: 'Goods', width: 34 },
        { head: 'Size or colour', width: 18 },
        { head: 'Price', format: 'money' },
        { head: 'How many', format: 'number', width: 13 },
        {
          head: 'Amount',
          format: 'money',
          width: 14,
          needs: ['Price', 'How many'],
          formula: 'ROUND([Price]*[How many],2)',
        },
      ],
      example: [
        ['School jumper', 'Age 7–8', 14.5, 2],
        ['Polo shirt, pack of two', 'Age 7–8', 9, 1],
        ['PE kit with bag', 'Age 7–8', 16.75, 1],
        ['Book bag', 'Navy', 6.5, null],
        ['Winter coat', null, 32, null],
      ],
      room: 14,
    },
  ],
  sums: [
    { name: 'Goods together', format: 'money', formula: 'SUM([Lines.Amount:])+SUMPRODUCT([Lines.Amount+])' },
    { name: 'Delivery', format: 'money', value: 3.5 },
    { name: 'To pay', format: 'money', formula: '{Goods together}+{Delivery}', main: true },
  ],
  notes: ['Prices include VAT. Write how many of each you want, sign below and send the form back with your payment.'],
  signed: ['Signature'],
  // 29 + 9 + 16.75, and 3.50 to bring them.
  results: { 'Goods together': 54.75, 'To pay': 58.25 },
};
