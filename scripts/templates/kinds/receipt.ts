/** The amounts are what was paid, VAT included: of a total at 20% a sixth is VAT. Without VAT the rate is 0%. */
import type { Form } from '../types.ts';

/**
 * VAT is found by taking the rounded net amount from what was received, so that the two add up to
 * the payment exactly. Of 100 the net is 83.33 and the VAT 16.67. Multiplying 114 by 0.2 would
 * give 22.80, too much, since the 114 already has the tax in it. At a rate of 0 the net equals the
 * payment and the VAT is 0. Amounts here are typed, not reckoned from quantity and price.
 */
export const kind: Form = {
  shape: 'form',
  what: 'A receipt for money received: from whom, for what and how it was paid',
  sheet: 'Receipt',
  parties: [
    {
      title: 'Received by',
      lines: ['Your name, firm or club', 'Street and number', 'Town and postcode', 'VAT number'],
    },
    { title: 'Received from', lines: ['Name of who paid', 'Street and number', 'Town and postcode'] },
  ],
  details: [
    { name: 'Receipt number', value: 'R57' },
    { name: 'Date', format: 'date', value: '2026-03-07' },
    { name: 'Paid by', choose: ['Cash', 'Card', 'Transfer', 'Cheque'], value: 'Cash' },
  ],
  parts: [
    {
      columns: [
        { head: 'What it was for', width: 46 },
        { head: 'Your reference', width: 18 },
        { head: 'Amount', format: 'money', width: 16 },
      ],
      example: [
        ['Two chairs, seats woven anew', 'Job 31', 96],
        ['Collected and brought back', null, 18],
      ],
      room: 8,
    },
  ],
  sums: [
    { name: 'Received', format: 'money', formula: 'SUM([Lines.Amount:])', main: true },
    { name: 'VAT rate', format: 'rate', value: 0.2, given: true },
    { name: 'VAT in it', format: 'money', formula: '{Received}-ROUND({Received}/(1+{VAT rate}),2)' },
  ],
  notes: ['Thank you. Please keep this receipt as proof of payment.'],
  signed: ['Name and signature of who received the money'],
  // 96 + 18; 114 ÷ 1.2 = 95 without VAT.
  results: { Received: 114, 'VAT in it': 19 },
};
