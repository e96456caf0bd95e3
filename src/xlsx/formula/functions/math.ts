/** Signs, remainders, divisors, factorials and the ways to choose among things; and the numbers at random. */
import { power } from '../power.ts';
import type { ErrorValue, FunctionFamily } from '../types.ts';
import { DIV0, NA, NUM, Unsupported } from '../values.ts';
import { fewNumbers, gathered, oneNumber, whole } from './common.ts';

/**
 * Follows the function's name and a comma in the refusal, as in "RAND, whose answer changes every
 * time Excel calculates", so it must read on from there.
 */
const CHANGES = 'whose answer changes every time Excel calculates';

/**
 * A formula with RAND or RANDBETWEEN is refused with its `unsupported` text, so this #N/A is not
 * the answer it shows.
 */
const never = () => NA;

/**
 * The wrappers around each `fn` hand it plain numbers, so the arithmetic below never meets texts
 * or cells. It answers with a number or an error value, and throws Unsupported where it will not
 * vouch for Excel's answer.
 */
export const math = (): FunctionFamily => ({
  ABS: {
    args: 'number',
    does: 'The number without its minus sign.',
    phrase: '{1} without its sign',
    word: 'a size',
    one: 'all',
    fn: oneNumber(Math.abs),
  },
  SIGN: {
    args: 'number',
    does: '1 for a number above zero, -1 for one below, 0 for zero.',
    phrase: 'the sign of {1}, as 1, 0 or -1',
    word: 'a sign',
    one: 'all',
    fn: oneNumber(Math.sign),
  },
  MOD: {
    args: 'number, divide by',
    does: 'What is left over after dividing.',
    phrase: 'what is left after {1} is divided by {2}',
    word: 'a remainder',
    one: 'all',
    fn: fewNumbers([0, 0], remainder),
  },
  QUOTIENT: {
    args: 'number, divide by',
    does: 'How many whole times one number goes into another.',
    phrase: 'how many whole times {2} goes into {1}',
    word: 'a whole number',
    one: 'all',
    fn: fewNumbers([0, 0], (n, by) => (by === 0 ? DIV0 : Math.trunc(n / by))),
  },
  GCD: {
    args: 'number, …',
    does: 'The largest whole number that divides them all.',
    phrase: 'the greatest common divisor of {all}',
    word: 'a common divisor',
    fn: gathered(list => {
      // The sign is tested before `whole`, so a small negative fraction is an error too.
      if (list.some(n => n < 0)) return NUM;
      // Starting from 0 is harmless, as the divisor of 0 and n is n: 24, 36 and 0 go 24, 12, 12.
      return list.reduce((found, n) => commonDivisor(found, whole(n)), 0);
    }),
  },
  LCM: {
    args: 'number, …',
    does: 'The smallest whole number that they all divide.',
    phrase: 'the least common multiple of {all}',
    word: 'a common multiple',
    fn: gathered(commonMultiple),
  },
  FACT: {
    args: 'number',
    does: 'The factorial: 4 gives 4 × 3 × 2 × 1.',
    phrase: 'the factorial of {1}',
    word: 'a factorial',
    one: 'all',
    fn: oneNumber(n => {
      // 170 is the last factorial that fits a double.
      if (n < 0) return NUM;
      const k = whole(n);
      return k > 170 ? NUM : fallingProduct(k, 1);
    }),
  },
  FACTDOUBLE: {
    args: 'number',
    does: 'The factorial by steps of two: 6 gives 6 × 4 × 2.',
    one: 'all',
    fn: oneNumber(n => {
      // No test of the sign comes first, because -1 is allowed and gives the empty product, 1. At
      // the other end 300 is the last whose product fits a double.
      const k = whole(n);
      return k < -1 || k > 300 ? NUM : fallingProduct(k, 2);
    }),
  },
  COMBIN: {
    args: 'things, chosen',
    does: 'In how many ways so many things can be chosen, whatever their order.',
    phrase: 'how many ways there are to choose {2} out of {1}',
    word: 'a count of ways',
    one: 'all',
    fn: fewNumbers([0, 0], (n, k) => choices(whole(n), whole(k))),
  },
  PERMUT: {
    args: 'things, chosen',
    does: 'In how many orders so many things can be chosen, each once.',
    one: 'all',
    fn: fewNumbers([0, 0], (a, b) => {
      const n = whole(a);
      const k = whole(b);
      // For 5 and 2 this is 4 × 5 = 20; with k = 0 the product is empty and gives 1.
      return n < 0 || k < 0 || k > n ? NUM : risingProduct(n - k, k);
    }),
  },
  PERMUTATIONA: {
    args: 'things, chosen',
    does: 'In how many orders so many things can be chosen, each as often as you like.',
    one: 'all',
    fn: fewNumbers([0, 0], (a, b) => {
      const n = whole(a);
      const k = whole(b);
      if (n < 0 || k < 0) return NUM;
      if (n === 0 && k === 0) throw new Unsupported('PERMUTATIONA(0,0), which Excel was not asked about');
      return power(n, k);
    }),
  },
  RAND: {
    args: '',
    does: 'A random number from 0 to 1.',
    phrase: 'a random number from 0 to 1',
    word: 'a random number',
    unsupported: CHANGES,
    volatile: 'changes',
    fn: never,
  },
  RANDBETWEEN: {
    args: 'lowest, highest',
    does: 'A random whole number between two others.',
    phrase: 'a random whole number from {1} to {2}',
    word: 'a random number',
    unsupported: CHANGES,
    volatile: 'changes',
    fn: never,
  },
  RANDARRAY: {
    args: '[rows], [columns], [lowest], [highest], [whole]',
    does: 'A block of random numbers.',
    phrase: 'a table of random numbers[ from {3}][ to {4}]',
    word: 'a table of random numbers',
    unsupported: CHANGES,
    volatile: 'changes',
    fn: never,
  },
});

// ---------------------------------------------------------------- whole numbers

function remainder(n: number, by: number): number | ErrorValue {
  if (by === 0) return DIV0;
  const times = Math.abs(n / by);
  if (times >= 2 ** 41) return NUM;
  // The half lets 2^41 + 1 divided by 2 through, which is exactly 2^40 + 0.5 times and leaves 1.
  if (times > 2 ** 40 + 0.5)
    throw new Unsupported('MOD of a number this many times its divisor, where Excel may give up');
  const rest = n % by;
  // `%` takes the sign of n, but the answer needs that of the divisor. Where they differ, one
  // divisor is added below: -1 by 3 gives -1 + 3 = 2, and 5 by -3 gives 2 - 3 = -1.
  if (rest === 0 || rest < 0 === by < 0) return rest;
  if (Math.abs(rest) < Math.abs(by) * 2 ** -48)
    throw new Unsupported('MOD of a number a hair from a multiple of its divisor');
  return rest + by;
}

function commonDivisor(a: number, b: number): number {
  // If a is the smaller, the first round merely swaps the two. Both must be finite: an infinite a
  // makes the remainder NaN, which never equals 0, and the loop would not end.
  while (b !== 0) [a, b] = [b, a % b];
  return a;
}

function commonMultiple(list: readonly number[]): number | ErrorValue {
  let found = 1;
  for (const n of list) {
    if (n < 0) return NUM;
    const k = whole(n);
    // The first zero or negative number decides, so 0, -1 gives 0 but -1, 0 gives #NUM!.
    if (k === 0) return 0;
    // Dividing before multiplying keeps the step small: 4 and 6 go 4 / 2 × 6 = 12. Once the
    // multiple has overflowed it stays infinite, and later numbers are only tested for sign and
    // zero.
    if (Number.isFinite(found)) found = (found / commonDivisor(found, k)) * k;
  }
  return found;
}

/** k × (k − step) × … from the top down; the other way round the last digits differ. */
function fallingProduct(k: number, step: number): number {
  let product = 1;
  // Stops above 1, so 7 by twos is 7 × 5 × 3 = 105, and a k of 1 or less leaves 1.
  for (let i = k; i > 1; i -= step) product *= i;
  return product;
}

/** (below + 1) × … × (below + count), from the bottom up. */
function risingProduct(below: number, count: number): number {
  let product = 1;
  // Past the largest double nothing changes any more, however long the run.
  for (let i = 1; i <= count && Number.isFinite(product); i++) product *= below + i;
  return product;
}

function choices(n: number, k: number): number | ErrorValue {
  if (n < 0 || k < 0 || k > n || n >= 2 ** 31 - 1) return NUM;
  // Choosing k is leaving out n - k, so 9 out of 10 counts as 1 out of 10.
  const fewer = Math.min(k, n - k);
  if (fewer === 0) return 1;
  if (fewer === 1) return n;
  // n × (n - 1) can pass 2^53, where doubles lose whole numbers, so it is worked out in BigInt.
  // One of two neighbours is even, so halving leaves no remainder.
  if (fewer === 2) return Number((BigInt(n) * BigInt(n - 1)) / 2n);
  throw new Unsupported("COMBIN choosing more than two, whose last digits this app has not yet matched to Excel's");
}
