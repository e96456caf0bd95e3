/*
 * Describes a sheet in which each sale is a line, and sets what has been sold against a target.
 * The typed lines feed two places: the figures at the top and a second table that adds up quantity
 * and money by product. The formulas find their cells through the names of columns and figures, so
 * a renamed heading has to be renamed in them too.
 */
import { AMOUNT } from '../columns.ts';
import type { Ledger } from '../types.ts';

/**
 * A line is a sale once it has a quantity or an amount: the two tests add up to 0, 1 or 2, and the
 * test for more than 0 keeps a line with both from counting twice. N turns a target that is empty
 * or text into 0, so the share shows a dash instead of dividing by zero. In the second table a
 * product named twice is added twice to the total, and one that is not named is missing from it.
 */
export const kind: Ledger = {
  shape: 'ledger',
  what: 'Every sale as it is made, how far the target is and which product sells',
  sheet: 'Sales',
  how: 'Write down each sale. Name your products at the right to see what each brings in.',
  top: [
    { name: 'Target', format: 'money', value: 2000 },
    {
      name: 'Sales',
      format: 'whole',
      formula: 'SUMPRODUCT((([Lines.Quantity*]<>"")+([Lines.Amount*]<>"")>0)*1)',
    },
    { name: 'Sold', format: 'money', formula: 'SUM([Lines.Amount:])+SUMPRODUCT([Lines.Amount+])' },
    { name: 'Of the target', format: 'percent', formula: 'IF(N({Target})=0,"–",{Sold}/{Target})', main: true },
  ],
  list: {
    columns: [
      { head: 'Date', format: 'date' },
      { head: 'Customer', width: 24 },
      { head: 'Product', width: 24 },
      { head: 'Sold by', width: 14 },
      { head: 'Quantity', format: 'number' },
      { head: 'Price', format: 'money' },
      AMOUNT,
    ],
    example: [
      ['2026-03-02', 'Corner café', 'Honey, 12 jars', 'Mina', 4, 54],
      ['2026-03-03', 'Farm shop', 'Candles, box of 6', 'Jo', 10, 27.5],
      ['2026-03-05', 'Mrs Aldous', 'Honey, 12 jars', 'Mina', 1, 58],
      ['2026-03-09', 'Gift shop', 'Soap, box of 20', 'Jo', 3, 46],
    ],
    room: 150,
  },
  beside: {
    name: 'By product',
    columns: [
      { head: 'Product', width: 24 },
      {
        head: 'Quantity',
        format: 'number',
        needs: ['Product'],
        formula: 'SUMIF([Lines.Product:],[Product],[Lines.Quantity:])',
      },
      {
        head: 'Sold',
        format: 'money',
        needs: ['Product'],
        formula:
          'SUMIF([Lines.Product:],[Product],[Lines.Amount:])+SUMPRODUCT(([Lines.Product*]=[Product])*[Lines.Amount+])',
        total: 'sum',
      },
    ],
    example: [['Honey, 12 jars'], ['Candles, box of 6'], ['Soap, box of 20']],
    room: 15,
  },
  // 4 × 54 + 10 × 27.50 + 58 + 3 × 46 = 216 + 275 + 58 + 138, of 2000. Honey: 216 + 58.
  results: { Sales: 4, Sold: 687, 'Of the target': 0.3435, 'By product.Quantity@1': 5, 'By product.Sold@1': 274 },
};
