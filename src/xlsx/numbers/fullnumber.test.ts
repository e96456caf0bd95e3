/*
 * Checks in one table how a number is spelled where no format code governs it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { numberText } from './fullnumber.ts';

// The limit of 21 characters leaves out the sign: -1e-19 takes exactly 21 and stays in full,
// -1.2e-19 would take 22 and gets an exponent.
test('a number is written out to fifteen figures while that is short enough', () => {
  const cases: readonly (readonly [number, string])[] = [
    [-0, '0'],
    [-5, '-5'],
    [0.1 + 0.2, '0.3'],
    [1 / 3, '0.333333333333333'],
    [1e20, '100000000000000000000'],
    [1e21, '1E+21'],
    [1.5e21, '1.5E+21'],
    [-1e-19, '-0.0000000000000000001'],
    [-1.2e-19, '-1.2E-19'],
    [0.000000123456789012345, '1.23456789012345E-07'],
    [1e100, '1E+100'],
    [123456789012345680, '123456789012346000'],
    [99999999999999.98, '100000000000000'],
    [1234.5, '1234.5'],
  ];
  for (const [number, text] of cases) assert.equal(numberText(number), text);
});
