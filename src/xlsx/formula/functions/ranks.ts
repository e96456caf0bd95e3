/** Places in a list put in order: the middle, the k-th largest, ranks, percentiles and quartiles. */
import { firstFrom } from '../../read/ordered.ts';
import * as words from '../callwords.ts';
import type { ErrorValue, FormulaValue, FunctionFamily, FunctionHelper, WorksheetFunction } from '../types.ts';
import { isError, isRef, NA, NUM, notCells, num } from '../values.ts';
import { countUpTo, keptColumn } from './columns.ts';
import { finished, gathered, gatherValue, liftedValues, oneArea, takenEach, whole } from './common.ts';
import { some } from './stats.ts';

/**
 * The positions in `one` and `inCells` count from 1, as the arguments are written: for RANK the
 * number and the direction are 1 and 3, the range is 2. They have to be changed together with the
 * order of the arguments.
 */
export const ranks = (): FunctionFamily => ({
  MEDIAN: {
    args: 'number, …',
    does: 'The number in the middle when they are put in order.',
    phrase: 'the middle value of {all}',
    word: 'a middle value',
    totals: true,
    fn: gathered(some(median, 1, NUM)),
  },
  LARGE: {
    args: 'range, k',
    does: 'The k-th largest number: 2 gives the second largest.',
    said: words.ranked('largest'),
    word: 'a ranked value',
    one: [2],
    fn: ofListAnd((ordered, k) => atPosition(ordered, Math.ceil(k))),
  },
  SMALL: {
    args: 'range, k',
    does: 'The k-th smallest number: 2 gives the second smallest.',
    said: words.ranked('smallest'),
    word: 'a ranked value',
    one: [2],
    fn: ofListAnd((ordered, k) => atPosition(ordered, Math.ceil(ordered.length + 1 - k))),
  },
  RANK: {
    also: 'RANK.EQ',
    args: 'number, range, [smallest first]',
    does: 'Which place a number takes among others; equals share the best one.',
    phrase: 'the rank of {1} among {2}',
    word: 'a rank',
    one: [1, 3],
    inCells: [2],
    fn: rank(false),
  },
  'RANK.AVG': {
    args: 'number, range, [smallest first]',
    does: 'Which place a number takes among others; equals share the middle one.',
    phrase: 'the rank of {1} among {2}, equals sharing theirs',
    word: 'a rank',
    one: [1, 3],
    inCells: [2],
    fn: rank(true),
  },
  PERCENTILE: {
    args: 'range, k',
    does: 'The number below which a share k of the range lies: 0.9 for nine tenths.',
    said: words.percentile,
    word: 'a percentile',
    one: [2],
    fn: ofListAnd(inclusive),
  },
  'PERCENTILE.INC': {
    args: 'range, k',
    does: 'The number below which a share k of the range lies, from 0 to 1.',
    said: words.percentile,
    word: 'a percentile',
    one: [2],
    fn: ofListAnd(inclusive),
  },
  'PERCENTILE.EXC': {
    args: 'range, k',
    does: 'The number below which a share k of the range lies, 0 and 1 left out.',
    said: words.percentile,
    word: 'a percentile',
    one: [2],
    fn: ofListAnd(exclusive),
  },
  QUARTILE: {
    also: 'QUARTILE.INC',
    args: 'range, quarter',
    does: 'The number at a quarter of the range: 1, 2 or 3; 0 is the smallest, 4 the largest.',
    phrase: 'quarter mark {2} of {1}',
    word: 'a quarter mark',
    one: [2],
    fn: quartile(0, 4, inclusive),
  },
  'QUARTILE.EXC': {
    args: 'range, quarter',
    does: 'The number at a quarter of the range, 1, 2 or 3, its ends left out.',
    phrase: 'quarter mark {2} of {1}, the ends left out',
    word: 'a quarter mark',
    one: [2],
    fn: quartile(1, 3, exclusive),
  },
});

function median(list: readonly number[]): number {
  // As a percentile: halfway from one middle number to the other, which may differ in the last digit from their mean.
  const ordered = Float64Array.from(list).sort();
  // With 1, 3, 5, 9 the place is 1.5, so the answer is 3 + 0.5 * 2 = 4. An odd count gives a whole
  // place and the middle number itself.
  return between(ordered, (ordered.length - 1) / 2);
}

/** The numbers of an argument already worked out, ascending. Those of a long column are kept with it. */
function orderedNumbers(value: FormulaValue, h: FunctionHelper): Float64Array | ErrorValue {
  const area = oneArea(value);
  // Only a value that is one area can have a kept column; for others the list is gathered and
  // sorted at each call.
  const part = area === null ? null : keptColumn(h.ctx.model, area);
  const known = part?.column.kept.get('stats: in order') as KeptOrder | undefined;
  // The same column may be asked for with another number of cells, so a kept list counts only when
  // its count agrees. The array is shared with later calls, and callers must not change it.
  if (part !== null && known?.count === part.count) return known.answer;
  const list: number[] = [];
  // gatherValue fills `list` as it goes and returns something only on an error, so the sorting has
  // to wait for it. A Float64Array sorts by value, where an ordinary array would sort as text.
  const answer = gatherValue(value, h, list) ?? Float64Array.from(list).sort();
  // An error is kept as well. There is one entry for a column, so a range with another count
  // replaces it.
  part?.column.kept.set('stats: in order', { count: part.count, answer } satisfies KeptOrder);
  return answer;
}

type KeptOrder = { readonly count: number; readonly answer: Float64Array | ErrorValue };

type OfOrdered = (ordered: Float64Array, k: number) => number | ErrorValue;

/** A function of a list and a number. A list of numbers, in an array formula, is answered number by number. */
function ofListAnd(f: OfOrdered): WorksheetFunction {
  return ([source, which], h) => {
    // The list is worked out once, before k, so an error in it is the answer whatever k is.
    const ordered = orderedNumbers(h.ev(source!), h);
    if (!(ordered instanceof Float64Array)) return ordered;
    return liftedValues([h.ev(which!)], h, ([value]) => {
      const k = h.toNumber(value!);
      return isError(k) ? k : finished(f(ordered, k));
    });
  };
}

/** The number at a position counted from the largest, of an ascending list. */
function atPosition(ordered: Float64Array, position: number): number | ErrorValue {
  // SMALL turns its k round first. Of five numbers the second smallest is position 5 + 1 - 2 = 4,
  // index 1. As both round the position up, k = 1.5 gives the second largest but the very
  // smallest. An empty list has no valid position and gives NUM.
  return position < 1 || position > ordered.length ? NUM : ordered[ordered.length - position]!;
}

function inclusive(ordered: Float64Array, k: number): number | ErrorValue {
  // The ends belong to it: 0 is the smallest number and 1 the largest. Of five numbers, 0.9 is
  // place 3.6, six tenths of the way from the fourth to the fifth.
  return ordered.length === 0 || k < 0 || k > 1 ? NUM : between(ordered, (ordered.length - 1) * k);
}

function exclusive(ordered: Float64Array, k: number): number | ErrorValue {
  if (ordered.length === 0 || k <= 0 || k >= 1) return NUM;
  const place = (ordered.length + 1) * k - 1;
  // A share too near an end falls outside the list. Of four numbers, 0.25 is place 5 * 0.25 - 1 =
  // 0.25, but 0.1 is place -0.5 and gives NUM.
  return place < 0 || place > ordered.length - 1 ? NUM : between(ordered, place);
}

function between(ordered: Float64Array, place: number): number {
  // The place counts from 0 and must lie within the list, which the callers see to; nothing here
  // tests it.
  const low = Math.floor(place);
  const value = ordered[low]!;
  // On the last number there is no neighbour to move towards, so it is returned as it is.
  return low + 1 < ordered.length ? value + (place - low) * (ordered[low + 1]! - value) : value;
}

/** The quart is looked at before the list is. */
function quartile(from: number, to: number, percentile: OfOrdered): WorksheetFunction {
  return ([source, which], h) => {
    let ordered: Float64Array | ErrorValue | null = null;
    return liftedValues([h.ev(which!)], h, ([value]) => {
      const n = h.toNumber(value!);
      if (isError(n)) return n;
      const quart = whole(n);
      if (quart < from || quart > to) return NUM;
      // Evaluated at the first valid quart and then remembered, an error included. If no quart is
      // valid, the range is not evaluated at all.
      ordered ??= orderedNumbers(h.ev(source!), h);
      return ordered instanceof Float64Array ? finished(percentile(ordered, quart / 4)) : ordered;
    });
  };
}

function rank(averaged: boolean): WorksheetFunction {
  return ([which, source, direction], h) => {
    const asked = h.ev(which!);
    const number = takenEach(asked, h) ? null : h.toNumber(asked);
    // A single number's error is answered before the range is looked at. Where several are taken
    // each, errors are left to the loop below, so one does not spoil the others.
    if (number !== null && isError(number)) return number;
    const list = h.ev(source!);
    if (!isRef(list)) return notCells(list);
    const ordered = orderedNumbers(list, h);
    if (!(ordered instanceof Float64Array)) return ordered;
    const order = direction === undefined ? 0 : h.ev(direction);
    return liftedValues([number ?? asked, order], h, ([value, from]) => {
      const n = h.toNumber(value!);
      if (isError(n)) return n;
      const up = h.toNumber(from!);
      if (isError(up)) return up;
      // `through` counts the numbers up to n and `below` those smaller, so their difference is how
      // often n occurs; none means NA.
      const through = countUpTo(ordered, n);
      const below = firstFrom(ordered, n);
      const same = through - below;
      if (same === 0) return NA;
      // Among 1, 3, 5, 5, 7 the number 5 has through 4 and below 2. From the largest, one number
      // stands before it: rank 2, or 2.5 averaged over places 2 and 3. From the smallest, two do:
      // 3, or 3.5.
      const before = up === 0 ? ordered.length - through : below;
      return num(averaged ? before + (same + 1) / 2 : before + 1);
    });
  };
}
