/**
 * Numbers as Excel sees them: fifteen significant decimal digits, rounded half away from zero.
 *
 * Excel never rounds the binary double. The double nearest 2.675 lies just below it, yet two places show 2.68, since
 * what is rounded is 2.67500000000000. After `fromNumber` no floating-point arithmetic touches the value.
 */
import type { Decimal, FixedDigits } from './types.ts';

const POWERS: bigint[] = [1n];

/** Ten to a whole power, 0 or more. */
export function pow10(n: number): bigint {
  // Doubles need at most a few hundred; a longer one is not worth keeping.
  if (n > 1000) return 10n ** BigInt(n);
  for (let at = POWERS.length; at <= n; at++) POWERS.push(POWERS[at - 1]! * 10n);
  return POWERS[n]!;
}

const ZERO: Decimal = { neg: false, m: 0n, s: 0 };

/** The Decimal Excel sees for a double. */
export function fromNumber(x: number): Decimal {
  if (!Number.isFinite(x)) throw new RangeError('not a finite number');
  if (x === 0) return ZERO;
  const size = Math.abs(x);
  let digits: number;
  let s: number;
  if (size < 1e15 && Number.isInteger(size)) {
    digits = size;
    s = 0;
  } else {
    // "d.dddddddddddddde±p": correctly rounded from the exact binary value, a tie going to the larger magnitude.
    const text = size.toExponential(14);
    digits = Number(text[0]! + text.slice(2, 16));
    s = 14 - Number(text.slice(17));
  }
  // Fifteen digits are whole numbers a double holds exactly.
  while (digits % 10 === 0) {
    digits /= 10;
    s--;
  }
  return { neg: x < 0, m: BigInt(digits), s };
}

export function isZero(d: Decimal): boolean {
  return d.m === 0n;
}

/** The decimal digits of the mantissa. */
export function digitsOf(d: Decimal): string {
  return d.m.toString();
}

/** floor(log10) of a magnitude that is not zero. */
export function exponent(d: Decimal): number {
  return digitsOf(d).length - 1 - d.s;
}

/** d × 10^k. */
export function shift(d: Decimal, k: number): Decimal {
  return { neg: d.neg, m: d.m, s: d.s - k };
}

/** d to so many decimals (negative: tens, hundreds …), half away from zero. A zero it leaves may be negative. */
export function round(d: Decimal, places: number): Decimal {
  if (d.s <= places) return d;
  return { neg: d.neg, m: divided(d.m, pow10(d.s - places)), s: places };
}

/** The quotient of two magnitudes, half up. */
function divided(m: bigint, by: bigint): bigint {
  const quotient = m / by;
  return 2n * (m - quotient * by) >= by ? quotient + 1n : quotient;
}

/** d to so many significant digits. */
export function roundSig(d: Decimal, sig: number): Decimal {
  return isZero(d) ? d : normalise(round(d, sig - 1 - exponent(d)));
}

/** The same value without trailing zeros in its mantissa. */
export function normalise(d: Decimal): Decimal {
  if (isZero(d)) return { neg: d.neg, m: 0n, s: 0 };
  const digits = digitsOf(d);
  let end = digits.length;
  while (digits.charCodeAt(end - 1) === 48) end--;
  const cut = digits.length - end;
  return cut === 0 ? d : { neg: d.neg, m: d.m / pow10(cut), s: d.s - cut };
}

/** The value rounded to so many places, as digit texts. */
export function fixed(d: Decimal, places: number): FixedDigits {
  const r = round(d, places);
  const units = r.s === places ? r.m : r.m * pow10(places - r.s);
  const digits = units.toString().padStart(places + 1, '0');
  const point = digits.length - places;
  return { int: digits.slice(0, point), frac: digits.slice(point), zero: units === 0n };
}

/** The magnitude of d × factor as a whole number, half up. */
export function scaleToInteger(d: Decimal, factor: number): bigint {
  const scaled = d.m * BigInt(factor);
  return d.s <= 0 ? scaled * pow10(-d.s) : divided(scaled, pow10(d.s));
}
