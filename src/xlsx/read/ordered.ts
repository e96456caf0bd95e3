/** Places in ascending lists, found by halving. */
import type { RowEntry } from './types.ts';

/** The place of the first number that is `least` or more. */
export function firstFrom(numbers: readonly number[], least: number): number {
  let low = 0;
  let high = numbers.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (numbers[middle]! < least) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** The place of the first row numbered `least` or more. */
export function firstRowFrom(rows: readonly RowEntry[], least: number): number {
  let low = 0;
  let high = rows.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (rows[middle]!.r < least) low = middle + 1;
    else high = middle;
  }
  return low;
}
