import assert from 'node:assert/strict';
import { test } from 'node:test';
import { asin, atan, cos, exp, ln, powInteger, sin, tan } from './excelmath.ts';
import { power } from './power.ts';
import { DIV0, NUM } from './values.ts';

test("elementary functions come out to Excel's last digit", () => {
  const cases: readonly (readonly [string, number, number])[] = [
    ['sin 45000', sin(45000), -0.17230581739417608],
    ['exp -138', exp(-138), 1.1677812485237085e-60],
    ['exp -200', exp(-200), 1.3838965267367376e-87],
    ['2.5 to 123', powInteger(2.5, 123), 8.843436600416714e48],
    ['asin 0.2', asin(0.2), 0.20135792079033082],
    ['asin -1', asin(-1), -Math.PI / 2],
    ['ln 1', ln(1), 0],
    ['sin tiny', sin(1e-10), 1e-10],
    ['cos tiny', cos(1e-10), 1],
    ['exp 709.79', exp(709.79), Number.POSITIVE_INFINITY],
    ['exp -746', exp(-746), 0],
  ];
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
