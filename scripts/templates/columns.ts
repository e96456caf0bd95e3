/** Columns that several kinds have. */
import type { Column } from './types.ts';

export const AMOUNT: Column = {
  head: 'Amount',
  format: 'money',
  width: 14,
  needs: ['Quantity', 'Price'],
  formula: 'ROUND([Quantity]*[Price],2)',
};

/**
 * A fall comes out negative: 12,400 this year after 14,900 last year gives a change of −2,500.
 */
export const CHANGE: Column = {
  head: 'Change',
  format: 'money',
  width: 14,
  needsOne: ['This year', 'Last year'],
  formula: '[This year]-[Last year]',
  total: 'sum',
};
