/** Prices are set without VAT, and shown with it for those who can't claim it back. */
import type { Ledger } from '../types.ts';

/**
 * Lower, with VAT rounds twice so that it follows from the Lower price shown beside it. For the
 * oak board 12.825 becomes 12.83, and times 1.2 that is 15.40; with one rounding at the end it
 * would be 15.39. The rates are fractions, 0.2 for 20%, and a change to one reprices the whole
 * list. A line without a price leaves the three reckoned prices empty, but its product is still
 * counted. COUNTA has 1 taken off because the range holds one filled cell more than the products:
 * four examples give 4.
 */
export const kind: Ledger = {
  shape: 'ledger',
  what: 'Your products with prices, with and without VAT, and a lower price for many',
  sheet: 'Prices',
  how: 'Type each price without VAT. The others follow: with VAT, and lower for those who take many.',
  top: [
    { name: 'Prices hold from', format: 'date', value: '2026-04-01' },
    { name: 'VAT rate', format: 'rate', value: 0.2, given: true },
    { name: 'Lower price from', format: 'whole', value: 10, given: true },
    { name: 'Lower by', format: 'rate', value: 0.1, given: true },
    { name: 'Products', format: 'whole', formula: 'COUNTA([Lines.Product:])-1' },
  ],
  list: {
    columns: [
      { head: 'Code', format: 'digits', width: 15 },
      { head: 'Product', width: 36 },
      { head: 'Sold by', choose: ['Piece', 'Box', 'Pair', 'Metre', 'Kilo', 'Litre', 'Hour', 'Day'], width: 11 },
      { head: 'Price', format: 'money' },
      { head: 'With VAT', format: 'money', needs: ['Price'], formula: 'ROUND([Price]*(1+{VAT rate}),2)' },
      { head: 'Lower price', format: 'money', needs: ['Price'], formula: 'ROUND([Price]*(1-{Lower by}),2)' },
      {
        head: 'Lower, with VAT',
        format: 'money',
        needs: ['Price'],
        formula: 'ROUND(ROUND([Price]*(1-{Lower by}),2)*(1+{VAT rate}),2)',
      },
    ],
    example: [
      ['B10', 'Birch plywood, 12 mm sheet', 'Piece', 38.5],
      ['B20', 'Oak board, planed', 'Metre', 14.25],
      ['F05', 'Brass screws, 200', 'Box', 6.95],
      ['S01', 'Cutting to size', 'Hour', 32],
    ],
    room: 45,
  },
  turned: false,
  // 38.50 × 1.2; 38.50 × 0.9 = 34.65, × 1.2 = 41.58. 14.25 × 0.9 = 12.825, a 12.83, × 1.2 = 15.396.
  results: {
    Products: 4,
    'Lines.With VAT@1': 46.2,
    'Lines.Lower price@1': 34.65,
    'Lines.Lower, with VAT@1': 41.58,
    'Lines.Lower, with VAT@2': 15.4,
  },
};
