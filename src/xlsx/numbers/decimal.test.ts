/*
 * Pins the decimal arithmetic to worked values: a double first becomes a sign, a whole mantissa
 * and a scale, and rounding, digit texts and scaling then work on those. The cases sit at ties,
 * carries, trailing zeros and negative zero.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { exponent, fixed, fromNumber, isZero, normalise, round, roundSig, scaleToInteger, shift } from './decimal.ts';

/**
 * The value is m / 10^s, so a negative s stands for zeros at the end: -120 is 12 with s -1.
 */
const decimal = (neg: boolean, m: bigint, s: number) => ({ neg, m, s });

test('a double becomes the fifteen digits Excel sees', () => {
  const cases: [number, ReturnType<typeof decimal>][] = [
    [0, decimal(false, 0n, 0)],
    [-0, decimal(false, 0n, 0)],
    [2.675, decimal(false, 2675n, 3)],
    [1.0049999999999999, decimal(false, 1005n, 3)],
    [-120, decimal(true, 12n, -1)],
    [1e21, decimal(false, 1n, -21)],
    [123456789012345680, decimal(false, 123456789012346n, -3)],
    // An exact tie at the sixteenth digit goes to the larger magnitude.
    [1000000000000000.5, decimal(false, 1n, -15)],
    [100000000000000.5, decimal(false, 100000000000001n, 0)],
    [5e-324, decimal(false, 494065645841247n, 338)],
  ];
  for (const [x, expected] of cases) assert.deepEqual(fromNumber(x), expected, String(x));
  for (const x of [Number.NaN, Number.POSITIVE_INFINITY]) {
    assert.throws(() => fromNumber(x), { name: 'RangeError', message: 'not a finite number' });
  }
});

test('rounding is half away from zero on the decimal digits', () => {
  const cases: [number, number, string, string][] = [
    [2.675, 2, '2', '68'],
    [1.005, 2, '1', '01'],
    [0.125, 2, '0', '13'],
    [9.995, 2, '10', '00'],
    [1e21, 0, '1' + '0'.repeat(21), ''],
    [0.5, 0, '1', ''],
    [12.5, 4, '12', '5000'],
  ];
  for (const [x, places, int, frac] of cases) {
    assert.deepEqual(fixed(fromNumber(x), places), { int, frac, zero: false }, `${x} to ${places}`);
  }
  assert.equal(fixed(fromNumber(-0.001), 2).zero, true);
  // The sign outlives the digits here, though -0 itself comes in without one.
  const lost = round(fromNumber(-0.001), 2);
  assert.ok(isZero(lost) && lost.neg);
  assert.deepEqual(normalise(lost), decimal(true, 0n, 0));
  assert.deepEqual(round(fromNumber(1250), -2), decimal(false, 13n, -2));
  assert.deepEqual(roundSig(fromNumber(123456), 2), decimal(false, 12n, -4));
  // 999999 with s 5 rounds to 1000 with s 2, which loses its zeros and becomes 1 with s -1.
  assert.deepEqual(roundSig(fromNumber(9.99999), 3), decimal(false, 1n, -1));
});

test('size, shift and a whole multiple', () => {
  assert.equal(exponent(fromNumber(0.00123)), -3);
  assert.equal(exponent(fromNumber(1234)), 3);
  assert.deepEqual(shift(fromNumber(1.5), 2), decimal(false, 15n, -1));
  assert.equal(scaleToInteger(fromNumber(0.5), 1), 1n);
  // 327675 × 100 over 10^3 is 32767.5, and the half goes up.
  assert.equal(scaleToInteger(fromNumber(327.675), 100), 32768n);
  assert.equal(scaleToInteger(fromNumber(-300), 7), 2100n);
});
