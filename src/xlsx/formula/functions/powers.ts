/**
 * Powers, logarithms and trigonometry. Excel keeps all of a number's digits, so it matters which of these functions work
 * as an x87 does (`excelmath`) and which are the plain double ones.
 */
import { asin, atan, cos, exp, LN10, ln, lnFixed, ONE, sin, tan, toDouble } from '../excelmath.ts';
import { power } from '../power.ts';
import type { ErrorValue, FunctionFamily } from '../types.ts';
import { DIV0, NUM, Unsupported } from '../values.ts';
import { fewNumbers, oneNumber } from './common.ts';

/** SIN, COS and TAN of a number this large have no answer. */
const TRIG_LIMIT = 2 ** 27;

/** Of an angle in radians. */
const angle = (f: (n: number) => number) => oneNumber(n => (Math.abs(n) >= TRIG_LIMIT ? NUM : f(n)));

/**
 * A number outside a function's domain is answered with an error value before the mathematics
 * runs, so that no NaN comes out of a logarithm or a root.
 */
export const powers = (): FunctionFamily => ({
  POWER: {
    args: 'number, power',
    does: 'The number to a power.',
    phrase: '{1} to the power of {2}',
    word: 'a power',
    fn: fewNumbers([0, 0], power),
  },
  SQRT: {
    args: 'number',
    does: 'The square root.',
    phrase: 'the square root of {1}',
    word: 'a square root',
    fn: oneNumber(n => (n < 0 ? NUM : Math.sqrt(n))),
  },
  EXP: {
    args: 'number',
    does: 'The number e to a power.',
    phrase: 'e to the power of {1}',
    word: 'a power',
    fn: oneNumber(exp),
  },
  LN: {
    args: 'number',
    does: 'The natural logarithm.',
    phrase: 'the natural logarithm of {1}',
    word: 'a logarithm',
    fn: oneNumber(n => (n <= 0 ? NUM : ln(n))),
  },
  LOG10: {
    args: 'number',
    does: 'The logarithm to base 10.',
    phrase: 'the logarithm of {1} to base 10',
    word: 'a logarithm',
    fn: oneNumber(n => (n <= 0 ? NUM : log10(n))),
  },
  // No base is not the base 10: LOG(1000) is 3 and LOG(1000,10) a hair less.
  LOG: {
    args: 'number, [base]',
    does: 'The logarithm to a base; to base 10 when none is given.',
    phrase: 'the logarithm of {1}[ to base {2}]',
    word: 'a logarithm',
    fn: fewNumbers([0, Number.NaN], (n, base) => {
      // NaN stands for a base left out. It compares false with 0, so it passes this test and is
      // caught by the next line.
      if (n <= 0 || base <= 0) return NUM;
      // Must come before the division, where a NaN base would make the answer NaN. `log10` is set
      // further down the module, which works because this body runs only when a formula is
      // calculated.
      if (Number.isNaN(base)) return log10(n);
      // The logarithm of 1 is 0, hence DIV0. A base between 0 and 1 is allowed and turns the sign:
      // 8 to base 0.5 is -3.
      return base === 1 ? DIV0 : ln(n) / ln(base);
    }),
  },
  PI: {
    args: '',
    does: 'Pi, 3.14159265358979.',
    phrase: 'π',
    word: 'π',
    // Takes no arguments, so it needs none of the wrappers that turn arguments into numbers.
    fn: () => Math.PI,
  },
  SIN: {
    args: 'angle',
    does: 'The sine of an angle in radians.',
    phrase: 'the sine of {1}',
    word: 'a sine',
    fn: angle(sin),
  },
  COS: {
    args: 'angle',
    does: 'The cosine of an angle in radians.',
    phrase: 'the cosine of {1}',
    word: 'a cosine',
    fn: angle(cos),
  },
  TAN: {
    args: 'angle',
    does: 'The tangent of an angle in radians.',
    phrase: 'the tangent of {1}',
    word: 'a tangent',
    fn: angle(tan),
  },
  ASIN: {
    args: 'number',
    does: 'The angle in radians that has this sine.',
    phrase: 'the angle whose sine is {1}',
    word: 'an angle',
    fn: oneNumber(n => (Math.abs(n) > 1 ? NUM : asin(n))),
  },
  ACOS: {
    args: 'number',
    does: 'The angle in radians that has this cosine.',
    phrase: 'the angle whose cosine is {1}',
    word: 'an angle',
    fn: oneNumber(n => (Math.abs(n) > 1 ? NUM : Math.PI / 2 - asin(n))),
  },
  ATAN: {
    args: 'number',
    does: 'The angle in radians that has this tangent.',
    phrase: 'the angle whose tangent is {1}',
    word: 'an angle',
    fn: oneNumber(atan),
  },
  ATAN2: {
    args: 'x, y',
    does: 'The angle in radians from the x axis to a point.',
    phrase: 'the angle of the point {1} across and {2} up',
    word: 'an angle',
    fn: fewNumbers([0, 0], (x, y) => {
      // On the y axis the slope would be a division by zero, so the quarter turns are given
      // directly. The origin has no direction and gives DIV0.
      if (x === 0) return y === 0 ? DIV0 : y > 0 ? Math.PI / 2 : -Math.PI / 2;
      const slope = atan(y / x);
      // The arctangent covers only the right half of the plane, so points on the left need half a
      // turn more or less. (-1, 1) has slope -π/4 and becomes 3π/4; (-1, -1) has π/4 and becomes
      // -3π/4. With y = 0 on the left the answer is π.
      return x > 0 ? slope : y >= 0 ? slope + Math.PI : slope - Math.PI;
    }),
  },
  RADIANS: {
    args: 'degrees',
    does: 'Turns degrees into radians.',
    phrase: '{1} degrees in radians',
    word: 'an angle',
    fn: oneNumber(n => n * (Math.PI / 180)),
  },
  DEGREES: {
    args: 'radians',
    does: 'Turns radians into degrees.',
    phrase: '{1} radians in degrees',
    word: 'an angle',
    fn: oneNumber(n => n * (180 / Math.PI)),
  },
  SINH: {
    args: 'number',
    does: 'The hyperbolic sine.',
    phrase: 'the hyperbolic sine of {1}',
    word: 'a hyperbolic sine',
    fn: oneNumber(n => (Math.abs(n) < 22 ? Math.sinh(n) : (Math.sign(n) * exp(Math.abs(n))) / 2)),
  },
  COSH: {
    args: 'number',
    does: 'The hyperbolic cosine.',
    phrase: 'the hyperbolic cosine of {1}',
    word: 'a hyperbolic cosine',
    fn: oneNumber(n => (exp(n) + exp(-n)) / 2),
  },
  TANH: {
    args: 'number',
    does: 'The hyperbolic tangent.',
    phrase: 'the hyperbolic tangent of {1}',
    word: 'a hyperbolic tangent',
    fn: oneNumber(hyperbolicTangent),
  },
  ASINH: {
    args: 'number',
    does: 'The number that has this hyperbolic sine.',
    phrase: 'the number whose hyperbolic sine is {1}',
    word: 'a number',
    fn: oneNumber(n => {
      // Uses the size and puts the sign back afterwards: with a large negative number the sum
      // would be a difference of two nearly equal values and lose its digits.
      const a = Math.abs(n) + Math.sqrt(n * n + 1);
      // The square passes the largest double from about 1.3e154 on. `a` is then infinite and the
      // answer NUM, though the logarithm itself would be a modest number.
      return Number.isFinite(a) ? Math.sign(n) * ln(a) : NUM;
    }),
  },
  ACOSH: {
    args: 'number',
    does: 'The number that has this hyperbolic cosine.',
    phrase: 'the number whose hyperbolic cosine is {1}',
    word: 'a number',
    fn: oneNumber(n => {
      // No hyperbolic cosine is below 1. At 1 itself the root is 0 and the answer ln(1) = 0.
      if (n < 1) return NUM;
      const a = n + Math.sqrt(n * n - 1);
      // The same limit as in ASINH: a square too large for a double gives NUM.
      return Number.isFinite(a) ? ln(a) : NUM;
    }),
  },
  ATANH: {
    args: 'number',
    does: 'The number that has this hyperbolic tangent.',
    phrase: 'the number whose hyperbolic tangent is {1}',
    word: 'a number',
    fn: oneNumber(inverseTangent),
  },
});

/** The double nearest the logarithm. The runtime's own is off by a bit in one of twenty-five; its arctangent too. */
const log10 = (n: number): number => toDouble((lnFixed(n) * ONE) / LN10);

// ---------------------------------------------------------------- hyperbolic functions

function hyperbolicTangent(n: number): number {
  // Zero is let through, as 0 / 1 gives it exactly.
  if (n !== 0 && Math.abs(n) < 0.1)
    throw new Unsupported("TANH of a number this small, whose last digits this app has not yet matched to Excel's");
  const up = Math.sinh(n);
  const down = Math.cosh(n);
  // Both grow past the largest double at about 710, and infinity over infinity would be NaN. The
  // quotient has long been 1 or -1 to the last bit by then, so the sign alone is the answer.
  return Number.isFinite(up) && Number.isFinite(down) ? up / down : Math.sign(n);
}

function inverseTangent(n: number): number | ErrorValue {
  const size = Math.abs(n);
  // At 1 or -1 the fraction below would divide by zero or be zero, and beyond them it is negative.
  if (size >= 1) return NUM;
  // The next term of the series is a third of the cube, here less than one part in 1e16 of the
  // number, so the nearest double is the number itself. This also answers 0, and it has to stand
  // before the refusal, which would otherwise take these too.
  if (size <= 1e-8) return n;
  if (size < 0.1)
    throw new Unsupported("ATANH of a number this small, whose last digits this app has not yet matched to Excel's");
  // For 0.5 this is half of ln(1.5 / 0.5) = ln(3), about 0.5493.
  return 0.5 * ln((1 + n) / (1 - n));
}
