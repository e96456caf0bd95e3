/**
 * Averages, extremes and spreads of lists.
 *
 * A list is added up in one of two ways, and which one is part of a function's answer: as SUM does it (`sumOf`), or
 * plainly (`plainSum`).
 */
import { spend } from '../budget.ts';
import type { ErrorValue, FunctionFamily, PlainValue, WorksheetFunction } from '../types.ts';
import { DIV0, isArray, isError, isRef, MISSING, NA, NUM, Unsupported, VALUE } from '../values.ts';
import {
  eachCell,
  eachItem,
  finished,
  type GatherRule,
  gathered,
  plainSum,
  refuseEmpty,
  sumOf,
  type Totals,
  totals,
} from './common.ts';

/**
 * Works on numbers already gathered, and gives an error back as a value. The list can be empty,
 * which `some` settles before the function runs.
 */
export type ListAnswer = (list: readonly number[]) => number | ErrorValue;

/** A function that needs no list of the numbers. */
const total =
  (f: (all: Totals) => number | ErrorValue, rule: GatherRule = {}): WorksheetFunction =>
  (args, h) => {
    // `totals` gives either an error, told by its `kind`, or the running totals.
    const all = totals(args, h, rule);
    if ('kind' in all) return all;
    const answer = f(all);
    const { count, least, greatest, empty } = all;
    // The same totals with the empty cells of a list taken as 0: they raise the count and pull the
    // extremes to 0, while the sum stays as it is.
    const counted = { ...all, count: count + empty, least: Math.min(least, 0), greatest: Math.max(greatest, 0) };
    // The answer is refused only if it depends on that reading. For 5 and an empty cell AVERAGE is
    // 5 / 1 or 5 / 2 and is refused, while MAX is 5 both ways and stands.
    if (empty > 0 && f(counted) !== answer) refuseEmpty();
    return finished(answer);
  };

/** The functions ending in A count text in cells as 0, TRUE as 1 and FALSE as 0. */
const EVERYTHING: GatherRule = { textInCells: 'zero', boolInCells: 'number' };

/** Another answer for a list that is too short. */
export const some =
  (f: ListAnswer, least = 1, otherwise: number | ErrorValue = DIV0): ListAnswer =>
  list =>
    list.length < least ? otherwise : f(list);

/**
 * Takes only functions that give a number, so the test for a short list goes outside it:
 * some(root(sampleVar), 2).
 */
const root = (f: (list: readonly number[]) => number) => (list: readonly number[]) => Math.sqrt(f(list));

/**
 * Functions that need just a sum, a count or an extreme go through `total`; those that need the
 * numbers themselves go through `gathered`. Samples ask for two numbers because they divide by one
 * less than the count. What a short list gives differs: #DIV/0! for variances, #NUM! for DEVSQ and
 * AVEDEV, #N/A for HARMEAN.
 */
export const stats = (): FunctionFamily => ({
  AVERAGE: {
    args: 'number, …',
    does: 'The average of the numbers.',
    phrase: 'the average of {all}',
    word: 'an average',
    totals: true,
    fn: total(({ sum, count }) => (count === 0 ? DIV0 : sum / count)),
  },
  AVERAGEA: {
    args: 'value, …',
    does: 'The average, with text as 0 and TRUE as 1.',
    phrase: 'the average of {all}, text counted as 0',
    word: 'an average',
    totals: true,
    fn: total(({ sum, count }) => (count === 0 ? DIV0 : sum / count), EVERYTHING),
  },
  MAX: {
    args: 'number, …',
    does: 'The largest number.',
    phrase: 'the largest of {all}',
    word: 'a largest value',
    totals: true,
    fn: total(({ greatest, count }) => (count === 0 ? 0 : greatest)),
  },
  MAXA: {
    args: 'value, …',
    does: 'The largest value, with text as 0 and TRUE as 1.',
    phrase: 'the largest of {all}, text counted as 0',
    word: 'a largest value',
    totals: true,
    fn: total(({ greatest, count }) => (count === 0 ? 0 : greatest), EVERYTHING),
  },
  MIN: {
    args: 'number, …',
    does: 'The smallest number.',
    phrase: 'the smallest of {all}',
    word: 'a smallest value',
    totals: true,
    fn: total(({ least, count }) => (count === 0 ? 0 : least)),
  },
  MINA: {
    args: 'value, …',
    does: 'The smallest value, with text as 0 and TRUE as 1.',
    phrase: 'the smallest of {all}, text counted as 0',
    word: 'a smallest value',
    totals: true,
    fn: total(({ least, count }) => (count === 0 ? 0 : least), EVERYTHING),
  },
  VAR: {
    also: 'VAR.S',
    args: 'number, …',
    does: 'The variance of a sample: its standard deviation squared.',
    phrase: 'the variance of {all}, taken as a sample',
    word: 'a variance',
    totals: true,
    fn: gathered(some(sampleVar, 2)),
  },
  VARP: {
    also: 'VAR.P',
    args: 'number, …',
    does: 'The variance when these are all the numbers there are.',
    phrase: 'the variance of {all}',
    word: 'a variance',
    totals: true,
    fn: gathered(some(populationVar)),
  },
  STDEV: {
    also: 'STDEV.S',
    args: 'number, …',
    does: 'How far the numbers lie from their average: the standard deviation of a sample.',
    phrase: 'the spread of {all}, taken as a sample',
    word: 'a spread',
    totals: true,
    fn: gathered(some(root(sampleVar), 2)),
  },
  STDEVP: {
    also: 'STDEV.P',
    args: 'number, …',
    does: 'The standard deviation when these are all the numbers there are.',
    phrase: 'the spread of {all}',
    word: 'a spread',
    totals: true,
    fn: gathered(some(root(populationVar))),
  },
  VARA: {
    args: 'value, …',
    does: 'The variance of a sample, with text as 0 and TRUE as 1.',
    phrase: 'the variance of {all}, taken as a sample, text counted as 0',
    word: 'a variance',
    totals: true,
    fn: gathered(some(sampleVar, 2), EVERYTHING),
  },
  VARPA: {
    args: 'value, …',
    does: 'The variance of all there is, with text as 0 and TRUE as 1.',
    phrase: 'the variance of {all}, text counted as 0',
    word: 'a variance',
    totals: true,
    fn: gathered(some(populationVar), EVERYTHING),
  },
  STDEVA: {
    args: 'value, …',
    does: 'The standard deviation of a sample, with text as 0 and TRUE as 1.',
    phrase: 'the spread of {all}, taken as a sample, text counted as 0',
    word: 'a spread',
    totals: true,
    fn: gathered(some(root(sampleVar), 2), EVERYTHING),
  },
  STDEVPA: {
    args: 'value, …',
    does: 'The standard deviation of all there is, with text as 0 and TRUE as 1.',
    phrase: 'the spread of {all}, text counted as 0',
    word: 'a spread',
    totals: true,
    fn: gathered(some(root(populationVar)), EVERYTHING),
  },
  DEVSQ: {
    args: 'number, …',
    does: 'Adds up the squares of how far each number lies from the average.',
    phrase: 'the total of the squared distances of {all} from their average',
    word: 'a total',
    fn: gathered(
      some(
        list => {
          // For 1, 2 and 3 the mean is 2 and the squares 1, 0 and 1 add up to 2. Both sums are
          // plain ones, which is part of the answer's last digits.
          const mean = plainMean(list);
          return plainSum(list.map(n => (n - mean) * (n - mean)));
        },
        1,
        NUM,
      ),
    ),
  },
  AVEDEV: {
    args: 'number, …',
    does: 'How far the numbers lie from their average, on average.',
    phrase: 'the average distance of {all} from their average',
    word: 'an average',
    fn: gathered(
      some(
        list => {
          // For 1, 2 and 6 the mean is 3, the distances are 2, 1 and 3, and their mean is 2.
          const mean = plainMean(list);
          return plainMean(list.map(n => Math.abs(n - mean)));
        },
        1,
        NUM,
      ),
    ),
  },
  HARMEAN: {
    args: 'number, …',
    does: 'The harmonic mean, as for speeds over the same distance.',
    phrase: 'the harmonic average of {all}',
    word: 'an average',
    fn: gathered(some(list => (list.some(n => n <= 0) ? NUM : list.length / plainSum(list.map(n => 1 / n))), 1, NA)),
  },
  GEOMEAN: {
    args: 'number, …',
    does: 'The geometric mean, as for rates of growth.',
    phrase: 'the geometric average of {all}',
    word: 'an average',
    unsupported: "whose last digits this app has not yet matched to Excel's",
    fn: () => NA,
  },
  MODE: {
    also: 'MODE.SNGL',
    args: 'number, …',
    does: 'The number that comes most often.',
    phrase: 'the most common value of {all}',
    word: 'a most common value',
    totals: true,
    fn: mode,
  },
});

// ---------------------------------------------------------------- averages and variances

/** SUM's sum divided by the count. */
export function average(list: readonly number[]): number {
  // The list must not be empty, as nothing here guards the division.
  return sumOf(list) / list.length;
}

/**
 * Differs from `average` only in how the sum is made, so swapping one for the other can change
 * last digits.
 */
export const plainMean = (list: readonly number[]): number => plainSum(list) / list.length;

/** How much of the sum of squares the variance must be for Excel to take the shortcut, and to take the mean first. */
const SHORTCUT_FROM = 0.010003196143157853;
/**
 * Between this and the limit above neither way is taken for granted: `variance` answers there only
 * if both agree.
 */
const MEAN_FIRST_UNDER = 0.009995943204868154;

/**
 * Needs at least two numbers, since it divides by n - 1; the table sees to that through `some`.
 */
export function sampleVar(list: readonly number[]): number {
  return variance(list, true);
}

/**
 * One number is enough and gives 0; an empty list must be kept out by the caller.
 */
export function populationVar(list: readonly number[]): number {
  return variance(list, false);
}

/** Excel works a variance out in one pass (the shortcut), or mean first where the numbers lie close together. */
function variance(list: readonly number[], sample: boolean): number {
  const n = list.length;
  let s = 0;
  let q = 0;
  // One pass gathers the sum and the sum of squares. They are added in list order, and another
  // order could round differently.
  for (const x of list) {
    s += x;
    q += x * x;
  }
  // The two forms are not brought to one formula, because the order of the operations decides the
  // last digits. VARP(1,1,3) has s = 5 and q = 11, so (33 - 25) / 9 = 0.888….
  const shortcut = sample ? (q - (s * s) / n) / (n - 1) : (n * q - s * s) / (n * n);
  // VAR(1,1,2) has a share of (18 - 16) / 18 = 0.111 and takes the shortcut; VAR(5,5,6) has (258 -
  // 256) / 258 = 0.0078 and goes mean first. Where the squares add up to 0 the share is set to 1,
  // which avoids 0 / 0 and leads to the shortcut.
  const share = q === 0 ? 1 : Math.abs(n * q - s * s) / (n * q);
  // An overflow leaves no share to compare; the shortcut holds then too.
  if (!(share < SHORTCUT_FROM)) return shortcut;
  const mean = s / n;
  let squares = 0;
  for (const x of list) squares += (x - mean) * (x - mean);
  const meanFirst = squares / (sample ? n - 1 : n);
  // 57, 65 and 73 have a share of 384 / 38409 = 0.009998, between the limits, but both ways give
  // 64, so the choice does not matter.
  if (share <= MEAN_FIRST_UNDER || meanFirst === shortcut) return meanFirst;
  throw new Unsupported(
    "a variance of numbers this close together, whose last digits this app has not yet matched to Excel's",
  );
}

/** MODE takes only what is a number, also among values written into the call. */
const mode: WorksheetFunction = (args, h) => {
  const list: number[] = [];
  // Collects numbers and passes over text, TRUE and blanks. An error is handed back as the answer;
  // null means nothing is wrong.
  const take = (value: PlainValue): ErrorValue | null => {
    if (typeof value === 'number') list.push(value);
    return isError(value) ? value : null;
  };
  for (const node of args) {
    const value = h.ev(node);
    // An argument left out is #VALUE! for the whole call and is not skipped, as in MODE(A1:A3,).
    if (value === MISSING) return VALUE;
    let wrong: ErrorValue | null = null;
    // A reference of several blocks is turned down before any of its cells is read.
    if (isRef(value)) wrong = value.areas.length > 1 ? VALUE : eachCell(value, h, take);
    else if (isArray(value)) wrong = eachItem(value, take);
    else if (typeof value === 'number' || isError(value)) wrong = take(value);
    // Arguments are taken from left to right, so the first one with an error decides which error
    // is returned.
    if (wrong !== null) return wrong;
  }
  return pickMode(list);
};

/** The number met most often, among equals the one met first. */
function pickMode(list: readonly number[]): number | ErrorValue {
  // The budget is told of the work before the counting starts, in proportion to the length of the
  // list.
  spend(6 * list.length);
  // A map keeps its keys in the order they were first met.
  const counts = new Map<number, number>();
  for (const n of list) counts.set(n, (counts.get(n) ?? 0) + 1);
  // Starting from 1 means a number must come at least twice; if none does, or the list is empty,
  // #N/A stays.
  let most = 1;
  let found: number | ErrorValue = NA;
  for (const [n, count] of counts) {
    // Strictly more, so a later number with an equal count does not take over: 3, 5, 5, 3, 7
    // counts 3 and 5 twice each and gives 3.
    if (count > most) {
      most = count;
      found = n;
    }
  }
  return found;
}
