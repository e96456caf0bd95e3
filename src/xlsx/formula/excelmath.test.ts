/*
 * Holds the arithmetic to exact results where the last bit matters: some answers are written out
 * in full, and powers also cover inputs that yield an error value or throw. A sweep against Math
 * allows a small tolerance. The operators are compared with a slow bigint model that rounds to 64
 * bits and then to 53, using its own helper rather than the rounding under test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { asin, atan, cos, exp, ln, over, plus, powInteger, sin, tan, times } from './excelmath.ts';
import { power } from './power.ts';
import { DIV0, NUM } from './values.ts';

test("elementary functions come out to Excel's last digit", () => {
  const cases: readonly (readonly [string, number, number])[] = [
    ['sin 45000', sin(45000), -0.17230581739417608],
    ['exp -138', exp(-138), 1.1677812485237085e-60],
    ['exp -200', exp(-200), 1.3838965267367376e-87],
    ['2.5 to 123', powInteger(2.5, 123), 8.843436600416714e48],
    ['asin 0.2', asin(0.2), 0.20135792079033082],
    ['asin 0.143', asin(0.14309299153703078), 0.14358586577869115],
    ['asin -0.029', asin(-0.02956662063869524), -0.02957093011717376],
    ['asin -1', asin(-1), -Math.PI / 2],
    ['ln 1', ln(1), 0],
    ['sin tiny', sin(1e-10), 1e-10],
    ['cos tiny', cos(1e-10), 1],
    ['exp 709.79', exp(709.79), Number.POSITIVE_INFINITY],
    ['exp -746', exp(-746), 0],
  ];
  // The strict assert compares by Object.is, so there is no tolerance and -0 fails where 0 is
  // expected.
  for (const [what, found, expected] of cases) assert.equal(found, expected, what);
});

test('they stay within a digit of the ordinary ones', () => {
  for (let i = 1; i < 400; i++) {
    const x = i * 0.37;
    for (const [what, found, near] of [
      ['ln', ln(x), Math.log(x)],
      ['exp', exp(x), Math.exp(x)],
      ['atan', atan(x), Math.atan(x)],
      ['sin', sin(x), Math.sin(x)],
      ['tan', tan(x) / (1 + tan(x) ** 2), Math.sin(x) * Math.cos(x)],
    ] as const) {
      // The tolerance is absolute up to 1 and relative above it. The tangent goes in as sin x ·
      // cos x, which stays bounded near its poles.
      assert.ok(Math.abs(found - near) <= 2e-15 * Math.max(1, Math.abs(near)), `${what} ${x}: ${found}, ${near}`);
    }
  }
});

test('powers follow their own rules', () => {
  const cases: readonly (readonly [number, number, unknown])[] = [
    [0, 0, NUM],
    [0, -1, DIV0],
    [0, 3, 0],
    [10, 123, 1e123],
    [10, -23, 1.0000000000000001e-23],
    [10, 308, 1e308],
    [10, 309, NUM],
    [10, -401, 0],
    [-2, 3, -8],
    [2, 0.5, Math.SQRT2],
    [2, -0.5, 1 / Math.SQRT2],
    [-8, 1 / 3, -1.9999999999999998],
    [-8, 0.5, NUM],
    [-8, -0.5, NUM],
  ];
  for (const [a, b, expected] of cases) assert.equal(power(a, b), expected, `${a}^${b}`);
  assert.throws(() => power(10, -308), /a number nearer zero/);
  assert.throws(() => power(1e300, -1.5), /the positive one overflows/);
});

/** A positive fraction rounded to so many bits, half to even, as a numerator and a power of two. */
function rounded(num: bigint, den: bigint, bits: number): readonly [bigint, number] {
  // The quotient lies between 2^(size-1) and 2^(size+1), so the loop starts too fine and stops at
  // the first exponent whose cut quotient fits.
  const size = num.toString(2).length - den.toString(2).length;
  for (let exponent = size - bits - 1; ; exponent++) {
    const [n, d] = exponent < 0 ? [num << BigInt(-exponent), den] : [num, den << BigInt(exponent)];
    const cut = n / d;
    if (cut >= 1n << BigInt(bits)) continue;
    const twice = 2n * (n % d);
    // 5 to two bits is a tie, 2 × 2^1. 7 goes up to 4 × 2^1, one bit too long but still the right
    // value.
    return [cut + (twice > d || (twice === d && cut % 2n === 1n) ? 1n : 0n), exponent];
  }
}

test('operators round to 64 bits first, then to a double', () => {
  // BigInt throws on a fraction; b is at least 1/128, so its last bit is 2^-59 or more and scales
  // to a whole number.
  const SCALE = 2 ** 60;
  const exact = (x: number): bigint => BigInt(x * SCALE);
  const twice = (num: bigint, den: bigint): number => {
    const [wide, by] = rounded(num, den, 64);
    const [narrow, more] = rounded(wide, 1n, 53);
    return Number(narrow) * 2 ** (by + more);
  };
  const one = 1n << 60n;
  let seed = 7;
  const next = (): number => {
    // The product stays below 2^53, so the sequence is exact and the same on every run.
    seed = (seed * 48271) % 2147483647;
    return seed / 2147483647;
  };
  let otherwise = 0;
  for (let i = 0; i < 10_000; i++) {
    const a = 1 + next() * 900;
    const b = (1 + next()) / 128;
    const [x, y] = [exact(a), exact(b)];
    assert.equal(times(a, b), twice(x * y, one * one), `${a}*${b}`);
    assert.equal(over(a, b), twice(x, y), `${a}/${b}`);
    assert.equal(plus(a, b), twice(x + y, one), `${a}+${b}`);
    // a is above 1 and b at most 1/64, so the difference stays positive, as rounded needs.
    assert.equal(plus(a, -b), twice(x - y, one), `${a}-${b}`);
    if (times(a, b) !== a * b) otherwise++;
  }
  // Without one such case, plain a * b would pass too.
  assert.ok(otherwise > 0);
  assert.equal(times(96450, 0.0001), 9.645);
  // The rest comes out as NaN here, and the infinite product must survive it.
  assert.equal(times(1e200, 1e200), Number.POSITIVE_INFINITY);
  assert.equal(times(1e300, 0.1), 1e300 * 0.1);
  assert.equal(over(1, 3), 1 / 3);
});
