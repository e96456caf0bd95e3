/** Places in ascending lists, found by halving, and runs of places laid over each other. */
import type { RowEntry } from './types.ts';
import { MAX_COL } from './view.ts';

/** The place of the first number that is `least` or more. */
export function firstFrom(numbers: ArrayLike<number>, least: number): number {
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
  // Most sheets leave no row out, and all of their rows may be asked for in turn.
  const guess = least - (rows[0]?.r ?? 0);
  if (rows[guess]?.r === least && (guess === 0 || rows[guess - 1]!.r < least)) return guess;
  let low = 0;
  let high = rows.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (rows[middle]!.r < least) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** The place of the first cell of a row that stands in this column or further right. */
export function firstColumnFrom(cells: readonly { readonly col: number }[], least: number): number {
  // Most rows leave no column out.
  const guess = least - (cells[0]?.col ?? 0);
  return cells[guess]?.col === least ? guess : firstNot(cells.length, at => cells[at]!.col < least);
}

/**
 * By place, up to the last one, the first run that holds it. A file can lay a hundred thousand runs over the same places:
 * each place is settled once.
 */
export function firstHolding<Run extends { readonly min: number; readonly max: number }>(
  runs: readonly Run[],
  last: number,
): readonly (Run | undefined)[] {
  const holds = new Array<Run | undefined>(last + 1).fill(undefined);
  /** From each place, one on the way to the next that no run holds yet. */
  const free = Int32Array.from({ length: last + 2 }, (_, place) => place);
  const freeFrom = (place: number): number => {
    let at = place;
    while (free[at] !== at) at = free[at] = free[free[at]!]!;
    return at;
  };
  for (const run of runs) {
    const end = Math.min(run.max, last);
    for (let at = Math.max(1, run.min); at <= end; at++) {
      at = freeFrom(at);
      if (at > end) break;
      holds[at] = run;
      free[at] = at + 1;
    }
  }
  return holds;
}

type Columns = { readonly min: number; readonly max: number };

/** So few are gone through sooner than kept by place. */
const FEW = 8;
const byPlace = new WeakMap<readonly Columns[], readonly (Columns | undefined)[]>();

/** The first element of a list of columns that holds one: a file may give each of 16,384 its own. */
export function columnAt<Run extends Columns>(cols: readonly Run[], col: number): Run | undefined {
  if (cols.length <= FEW) return cols.find(({ min, max }) => min <= col && col <= max);
  let places = byPlace.get(cols) as readonly (Run | undefined)[] | undefined;
  if (places === undefined) byPlace.set(cols, (places = firstHolding(cols, MAX_COL)));
  return places[col];
}

/** The last number from `first` to `last` for which a test holds that holds up to some number; `first` where it never does. */
export function lastWhere(first: number, last: number, holds: (number: number) => boolean): number {
  let low = first;
  let high = last;
  while (low < high) {
    const middle = (low + high + 1) >>> 1;
    if (holds(middle)) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** The first place at which a test no longer holds that holds up to some place; `length` where it always does. */
export function firstNot(length: number, holds: (place: number) => boolean): number {
  let low = 0;
  let high = length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (holds(middle)) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** What runs of places come to before a place: each holds a value for every place from its first to its last. */
export function sumBefore(
  runs: readonly { readonly min: number; readonly max: number; readonly value: number }[],
): (place: number) => number {
  const sums = [0];
  for (const { min, max, value } of runs) sums.push(sums.at(-1)! + (max - min + 1) * value);
  return place => {
    const from = firstNot(runs.length, at => runs[at]!.min < place);
    const last = runs[from - 1];
    return last ? sums[from]! - Math.max(0, last.max - place + 1) * last.value : 0;
  };
}
