/**
 * Rounding to decimal places, to whole numbers and to multiples. Whether a number is first taken to its fifteen digits
 * is part of each function.
 */
import * as words from '../callwords.ts';
import { p15 } from '../coerce.ts';
import type { ErrorValue, FunctionFamily } from '../types.ts';
import { DIV0, NUM } from '../values.ts';
import { fewNumbers, nearest, oneNumber, roundDecimal, whole } from './common.ts';

/**
 * ROUND, ROUNDDOWN and TRUNC all go to `roundDecimal`, the last two with 'none' so that digits are
 * cut and not rounded; ROUNDUP adds to such a cut. For multiples, CEILING and FLOOR go through
 * `toMultiple`, and their later kin through `toSize`. A fractional count of places is made whole
 * first.
 */
export const rounding = (): FunctionFamily => ({
  ROUND: {
    args: 'number, places',
    does: 'Rounds to so many decimal places; -2 rounds to hundreds.',
    said: words.rounded('rounded'),
    word: 'a rounded number',
    fn: fewNumbers([0, 0], (n, places) => roundDecimal(n, whole(places))),
  },
  ROUNDDOWN: {
    args: 'number, places',
    does: 'Rounds towards zero, to so many decimal places.',
    said: words.rounded('rounded down'),
    word: 'a rounded number',
    fn: fewNumbers([0, 0], (n, places) => roundDecimal(n, whole(places), 'none')),
  },
  TRUNC: {
    args: 'number, [places]',
    does: 'Cuts the decimal places off, or all but so many.',
    phrase: '{1} cut off[ at {2} places]',
    word: 'a cut-off number',
    fn: fewNumbers([0, 0], (n, places) => roundDecimal(n, whole(places), 'none')),
  },
  ROUNDUP: {
    args: 'number, places',
    does: 'Rounds away from zero, to so many decimal places.',
    said: words.rounded('rounded up'),
    word: 'a rounded number',
    fn: fewNumbers([0, 0], (n, places) => roundUp(n, whole(places))),
  },
  INT: {
    args: 'number',
    does: 'Rounds down to a whole number: -1.5 gives -2.',
    phrase: '{1} rounded down to a whole number',
    word: 'a whole number',
    fn: oneNumber(n => (Number.isInteger(n) ? n : Math.floor(p15(n)))),
  },
  EVEN: {
    args: 'number',
    does: 'Rounds away from zero to an even number.',
    phrase: '{1} rounded away from 0 to an even number',
    word: 'an even number',
    fn: oneNumber(n => Math.sign(n) * 2 * Math.ceil(Math.abs(n) / 2)),
  },
  ODD: {
    args: 'number',
    does: 'Rounds away from zero to an odd number.',
    phrase: '{1} rounded away from 0 to an odd number',
    word: 'an odd number',
    fn: oneNumber(n => {
      // An even size moves one further out: -1.5 goes to 2, then 3, and comes back as -3. The sign
      // is chosen by hand because `Math.sign` is 0 for 0, which would give 0 where 1 is due.
      const up = Math.ceil(Math.abs(n));
      return (n < 0 ? -1 : 1) * (up % 2 === 0 ? up + 1 : up);
    }),
  },
  MROUND: {
    args: 'number, multiple',
    does: 'Rounds to the nearest multiple.',
    phrase: '{1} rounded to the nearest multiple of {2}',
    word: 'a rounded number',
    // Excel rounds the quotient as it is: 6.05 lies under the half between two tenths, 7.05 does not.
    fn: fewNumbers([0, 0], (n, multiple) => {
      // Answered before the division below, which has no use for a multiple of 0.
      if (multiple === 0) return 0;
      // Opposite signs multiply to -1 and give #NUM!; a number of 0 multiplies to 0 and passes.
      // For -7 and -3 the quotient 2.33… goes to 2, and 2 * -3 is -6.
      return Math.sign(n) * Math.sign(multiple) < 0 ? NUM : nearest(n / multiple) * multiple;
    }),
  },
  CEILING: {
    args: 'number, multiple',
    does: 'Rounds up to a multiple, such as the next 0.05.',
    phrase: '{1} rounded up to a multiple of {2}',
    word: 'a rounded number',
    fn: fewNumbers([0, 0], (n, step) => (step === 0 ? 0 : toMultiple(n, step, Math.ceil))),
  },
  FLOOR: {
    args: 'number, multiple',
    does: 'Rounds down to a multiple, such as the last 0.05.',
    phrase: '{1} rounded down to a multiple of {2}',
    word: 'a rounded number',
    fn: fewNumbers([0, 0], (n, step) => {
      // A step of 0 is an error here unless the number is 0 too; CEILING answers 0 for either.
      if (step === 0) return n === 0 ? 0 : DIV0;
      return toMultiple(n, step, Math.floor);
    }),
  },
  'CEILING.MATH': {
    args: 'number, [multiple], [away from zero]',
    does: 'Rounds up to a multiple; you choose which way below zero.',
    fn: fewNumbers([0, 1, 0], (n, step, mode) => toSize(n, step, n >= 0 || mode === 0 ? Math.ceil : Math.floor)),
  },
  'FLOOR.MATH': {
    args: 'number, [multiple], [towards zero]',
    does: 'Rounds down to a multiple; you choose which way below zero.',
    fn: fewNumbers([0, 1, 0], (n, step, mode) => toSize(n, step, n >= 0 || mode === 0 ? Math.floor : Math.ceil)),
  },
  'CEILING.PRECISE': {
    also: 'ISO.CEILING',
    args: 'number, [multiple]',
    does: 'Rounds up to a multiple, below zero too.',
    fn: fewNumbers([0, 1], (n, step) => toSize(n, step, Math.ceil)),
  },
  'FLOOR.PRECISE': {
    args: 'number, [multiple]',
    does: 'Rounds down to a multiple, below zero too.',
    fn: fewNumbers([0, 1], (n, step) => toSize(n, step, Math.floor)),
  },
});

/**
 * Cuts towards zero first and then adds one unit of the last place if the cut took something off.
 * Counts of places below zero work the same way, on tens and hundreds.
 */
function roundUp(n: number, places: number): number {
  const cut = roundDecimal(n, places, 'none');
  // The cut is compared with the number at fifteen digits, so noise beyond them does not push a
  // number up that already ends at this place: ROUNDUP(2.5,1) stays 2.5.
  if (cut === p15(n)) return cut;
  // One unit of the last place in plain doubles, the odd last digit included: ROUNDUP(2.675,2) is 2.6799999999999997.
  const unit = Number(`1e${-Math.max(places, -400)}`);
  // The unit goes away from zero on either side: for -121 and -1 place the cut is -120 and the
  // unit 10, which makes -130.
  return n < 0 ? cut - unit : cut + unit;
}

/** CEILING and FLOOR as they were before they had a mode: the step's sign counts. */
function toMultiple(n: number, step: number, cut: (n: number) => number): number | ErrorValue {
  // Only a number above zero with a step below it is #NUM!. FLOOR(-7,2) takes -3.5 to -4 and gives
  // -8, while FLOOR(-7,-2) takes 3.5 to 3 and gives -6. The quotient goes through `p15` because
  // 0.3 / 0.1 is 2.9999999999999996, which would otherwise be cut to 2.
  return n > 0 && step < 0 ? NUM : cut(p15(n / step)) * step;
}

/** The later kin of CEILING and FLOOR: only the step's size counts. */
function toSize(n: number, step: number, cut: (n: number) => number): number {
  // With the sign gone, rounding up always heads for the greater number: -7 with a step of -2 or 2
  // has the quotient -3.5, which goes to -3 and gives -6.
  const size = Math.abs(step);
  // A size of 0 is caught before it divides and gives 0, for the FLOOR kin as well.
  return size === 0 ? 0 : cut(p15(n / size)) * size;
}
