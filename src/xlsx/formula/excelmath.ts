/**
 * Operators and elementary functions as an x87 works them, which is how Excel's sixteenth digit comes about: worked out
 * in high precision, rounded to a 64-bit mantissa and then to the double's 53 bits, with π and log2(e) as the x87 holds
 * them.
 *
 * High precision is fixed point: a bigint standing for its value times 10^-60. Every quotient is cut toward zero.
 */
import { spend } from './budget.ts';

export const ONE = 10n ** 60n;

/** What a series of so many digits takes, in steps of a working out. */
const SERIES = 100;

const mul = (a: bigint, b: bigint): bigint => (a * b) / ONE;
const div = (a: bigint, b: bigint): bigint => (a * ONE) / b;

/** z + z³/3 + z⁵/5 + …; with `alternate` z − z³/3 + z⁵/5 − …, which is the arctangent. */
function oddSeries(z: bigint, alternate: boolean): bigint {
  spend(SERIES);
  const square = mul(z, z);
  let power = z;
  let sum = 0n;
  for (let k = 1n; power !== 0n; k += 2n) {
    const term = power / k;
    if (term === 0n) break;
    sum += alternate && k % 4n === 3n ? -term : term;
    power = mul(power, square);
  }
  return sum;
}

const atanh = (z: bigint): bigint => oddSeries(z, false);
const LN2 = 2n * atanh(ONE / 3n);
export const LN10 = 3n * LN2 + 2n * atanh(ONE / 9n);

const PI_X87 = (0xc90fdaa22168c235n * ONE) >> 62n;
const LOG2E_X87 = 0xb8aa3b295c17f0bcn;

/** Below it sin x and tan x are x and cos x is 1. */
const TINY = 1e-9;

// ---------------------------------------------------------------- doubles, exactly

const BITS = new DataView(new ArrayBuffer(8));

/** |x| as mantissa × 2^exponent. */
function partsOf(x: number): { mantissa: bigint; exponent: number } {
  BITS.setFloat64(0, Math.abs(x));
  const bits = BITS.getBigUint64(0);
  const stored = Number(bits >> 52n);
  const fraction = bits & 0xfffffffffffffn;
  return stored === 0
    ? { mantissa: fraction, exponent: -1074 }
    : { mantissa: fraction | 0x10000000000000n, exponent: stored - 1075 };
}

const bitLength = (n: bigint): number => {
  const hex = n.toString(16);
  return hex.length * 4 - Math.clz32(Number.parseInt(hex[0]!, 16)) + 28;
};

/** num/den (both positive) as a mantissa of exactly so many bits × 2^exponent, half to even. */
function roundBits(num: bigint, den: bigint, bits: number): { mantissa: bigint; exponent: number } {
  let exponent = bitLength(num) - bitLength(den) - bits;
  const top = 1n << BigInt(bits);
  for (;;) {
    const n = exponent < 0 ? num << BigInt(-exponent) : num;
    const d = exponent > 0 ? den << BigInt(exponent) : den;
    let mantissa = n / d;
    if (mantissa >= top) {
      exponent++;
      continue;
    }
    const twice = 2n * (n - mantissa * d);
    if (twice > d || (twice === d && (mantissa & 1n) === 1n)) mantissa++;
    if (mantissa === top) return { mantissa: mantissa >> 1n, exponent: exponent + 1 };
    return { mantissa, exponent };
  }
}

/** One multiplication; a result too small for all its bits comes out as what it is rather than as 0. */
function scaled(mantissa: number, exponent: number): number {
  return exponent < -1000 ? mantissa * 2 ** (exponent + 200) * 2 ** -200 : mantissa * 2 ** exponent;
}

/** A 64-bit mantissa stored as a double: its 11 low bits go, half to even. */
function stored(mantissa: bigint, exponent: number): number {
  const low = mantissa & 0x7ffn;
  let kept = mantissa >> 11n;
  if (low > 1024n || (low === 1024n && (kept & 1n) === 1n)) kept++;
  return scaled(Number(kept), exponent + 11);
}

/** A finite double in fixed point, cut to 60 decimals. */
function fixed(x: number): bigint {
  const { mantissa, exponent } = partsOf(x);
  const scaledUp = mantissa * ONE;
  const size = exponent < 0 ? scaledUp >> BigInt(-exponent) : scaledUp << BigInt(exponent);
  return x < 0 ? -size : size;
}

/** A fixed-point value as a double, the x87's way. */
export function toDouble(f: bigint): number {
  if (f === 0n) return 0;
  const { mantissa, exponent } = roundBits(f < 0n ? -f : f, ONE, 64);
  const size = stored(mantissa, exponent);
  return f < 0n ? -size : size;
}

// ---------------------------------------------------------------- operators

/**
 * An answer worked out in doubles, rounded twice: `rest` is what the exact answer has beyond it. Only where that is all
 * but half a unit of the last place is it another: 64 bits then end halfway between two doubles, and the even one wins.
 */
function roundedTwice(answer: number, rest: number): number {
  // Half a unit is never less than this. What is infinite has no rest that is a number.
  if (!(Math.abs(rest) > Math.abs(answer) * 2 ** -54.5)) return answer;
  BITS.setFloat64(0, answer);
  const even = (BITS.getUint32(4) & 1) === 0;
  if (even) return answer;
  const unit = 2 ** (((BITS.getUint32(0) >>> 20) & 0x7ff) - 1075);
  return Math.abs(rest) >= unit * (0.5 - 2 ** -12) ? answer + Math.sign(rest) * unit : answer;
}

/** What a × b has beyond the double nearest to it, exactly (Dekker): each factor is split into halves of 26 bits. */
function restOfProduct(a: number, b: number, product: number): number {
  const spreadA = a * (2 ** 27 + 1);
  const highA = spreadA - (spreadA - a);
  const lowA = a - highA;
  const spreadB = b * (2 ** 27 + 1);
  const highB = spreadB - (spreadB - b);
  const lowB = b - highB;
  return lowA * lowB - (product - highA * highB - lowA * highB - highA * lowB);
}

export function plus(a: number, b: number): number {
  const sum = a + b;
  const added = sum - a;
  return roundedTwice(sum, a - (sum - added) + (b - added));
}

export function times(a: number, b: number): number {
  const product = a * b;
  return roundedTwice(product, restOfProduct(a, b, product));
}

/** For b other than 0. */
export function over(a: number, b: number): number {
  const quotient = a / b;
  const back = quotient * b;
  return roundedTwice(quotient, (a - back - restOfProduct(quotient, b, back)) / b);
}

// ---------------------------------------------------------------- logarithm and exponential

/** ln x for a positive double. */
export function lnFixed(x: number): bigint {
  const { mantissa, exponent } = partsOf(x);
  const bits = bitLength(mantissa) - 1;
  const half = 1n << BigInt(bits);
  // With x = m × 2^k and 1 ≤ m < 2, (m − 1)/(m + 1) is small enough for the series.
  return 2n * atanh(((mantissa - half) * ONE) / (mantissa + half)) + BigInt(exponent + bits) * LN2;
}

export function ln(x: number): number {
  return toDouble(lnFixed(x));
}

/** Infinite above what a double holds, 0 below. */
export function exp(x: number): number {
  if (x > 709.782712893384) return Number.POSITIVE_INFINITY;
  if (x < -745.1332191019412) return 0;
  if (x === 0) return 1;
  spend(SERIES);
  const parts = partsOf(x);
  const shift = parts.exponent - 63;
  const product = parts.mantissa * LOG2E_X87;
  const t = roundBits(shift > 0 ? product << BigInt(shift) : product, shift < 0 ? 1n << BigInt(-shift) : 1n, 64);

  // t = n + f with |f| ≤ 1/2; t is below 1,100, so its exponent is negative.
  const unit = 1n << BigInt(-t.exponent);
  let whole = t.mantissa / unit;
  let rest = t.mantissa - whole * unit;
  if (2n * rest > unit || (2n * rest === unit && (whole & 1n) === 1n)) {
    whole++;
    rest -= unit;
  }
  if (x < 0) rest = -rest;
  const n = x < 0 ? -Number(whole) : Number(whole);

  const r = (rest * LN2) / unit;
  let grown = 0n;
  let term = r;
  for (let i = 2n; term !== 0n; i++) {
    grown += term;
    term = mul(term, r) / i;
  }
  if (grown === 0n) return scaled(1, n);

  const step = roundBits(grown < 0n ? -grown : grown, ONE, 64);
  const one = 1n << BigInt(-step.exponent);
  const sum = roundBits(grown < 0n ? one - step.mantissa : one + step.mantissa, one, 64);
  return stored(sum.mantissa, sum.exponent + n);
}

// ---------------------------------------------------------------- angles

/** Sine and cosine, the angle brought within an eighth of a turn by the x87's π. */
function sineAndCosine(x: number): { sine: bigint; cosine: bigint } {
  spend(SERIES);
  const quarter = PI_X87 / 2n;
  const angle = fixed(x);
  let turns = angle / quarter;
  let r = angle - turns * quarter;
  if (2n * r > quarter) {
    turns++;
    r -= quarter;
  } else if (2n * r < -quarter) {
    turns--;
    r += quarter;
  }
  const square = -mul(r, r);
  const series = (first: bigint, from: bigint): bigint => {
    let sum = 0n;
    let term = first;
    for (let i = from; term !== 0n; i += 2n) {
      sum += term;
      term = mul(term, square) / (i * (i + 1n));
    }
    return sum;
  };
  const s = series(r, 2n);
  const c = series(ONE, 1n);
  switch (Number(((turns % 4n) + 4n) % 4n)) {
    case 0:
      return { sine: s, cosine: c };
    case 1:
      return { sine: c, cosine: -s };
    case 2:
      return { sine: -s, cosine: -c };
    default:
      return { sine: -c, cosine: s };
  }
}

export function sin(x: number): number {
  return Math.abs(x) < TINY ? x : toDouble(sineAndCosine(x).sine);
}

export function cos(x: number): number {
  return Math.abs(x) < TINY ? 1 : toDouble(sineAndCosine(x).cosine);
}

export function tan(x: number): number {
  if (Math.abs(x) < TINY) return x;
  const { sine, cosine } = sineAndCosine(x);
  return toDouble(div(sine, cosine));
}

function sqrtFixed(f: bigint): bigint {
  const target = f * ONE;
  // Half as many digits, and no less than the root.
  let guess = 1n << BigInt(2 * target.toString(16).length);
  for (;;) {
    const next = (guess + target / guess) / 2n;
    const change = next - guess;
    if (change >= -1n && change <= 1n) return next;
    guess = next;
  }
}

export function atan(x: number): number {
  if (Math.abs(x) < TINY) return x;
  spend(SERIES);
  let z = fixed(x);
  for (let i = 0; i < 6; i++) z = div(z, ONE + sqrtFixed(ONE + mul(z, z)));
  return toDouble(64n * oddSeries(z, true));
}

/** For -1 ≤ x ≤ 1. The last digit hangs on 1 + x being taken as 2 - (1 - x). */
export function asin(x: number): number {
  if (Math.abs(x) === 1) return x * (Math.PI / 2);
  const below = 1 - x;
  return atan(over(x, Math.sqrt(times(below, 2 - below))));
}

// ---------------------------------------------------------------- powers

/** Repeated squaring in doubles, for a whole n. */
export function powInteger(a: number, n: number): number {
  let result = 1;
  let square = a;
  for (let k = Math.abs(n); k > 0; k = Math.floor(k / 2)) {
    // One, nothing and what is past all numbers are their own squares.
    const last = square * square === square;
    if (k % 2 === 1 || last) result *= square;
    if (last) break;
    square *= square;
  }
  return n < 0 ? 1 / result : result;
}

/** For a > 0. */
export function powReal(a: number, b: number): number {
  return exp(b * ln(a));
}
