/*
 * Checks the two ways of moving a format's decimal places against tables of expected answers.
 * stepCode gets stored format codes, and its answer is reduced to one value, the new code or the
 * reason for refusing, so that both outcomes compare with a single column. stepGeneral gets plain
 * numbers and has to name the format itself. The cases share no state, so their order does not
 * matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepCode, stepGeneral } from './decimals.ts';
import { EN_US } from './numfmt.ts';

/**
 * Refusals are compared word for word, so a reason reworded in stepCode has to be reworded here
 * too.
 */
const apart = "Excel was not asked where the places go when a code's digits stand apart.";
const unknown = 'Excel was not asked what one more or one fewer place does to a format like that.';
const lastDigit = 'Excel was not asked what it does when the last digit of a code goes.';

test('a stored code, one place more and one fewer', () => {
  // The code, then what it becomes: null for no change, a sentence for a refusal.
  const cases: [string, string | null, string | null][] = [
    ['0.00', '0.000', '0.0'],
    ['0', '0.0', null],
    ['0.0', '0.00', '0'],
    ['0.0,,', '0.00,,', '0,,'],
    ['0.#', '0.##', '0'],
    ['0.', '0.0.', null],
    ['#,##0;\\-#,##0', '#,##0.0;\\-#,##0.0', null],
    ['0.00;[Red]\\-0.00', '0.000;[Red]\\-0.000', '0.0;[Red]\\-0.0'],
    ['0.0;;0.0', '0.00;;0.00', '0;;0'],
    ['0.0;"none";@', '0.00;"none";@', '0;"none";@'],
    ['0.0E+00', '0.00E+00', '0E+00'],
    ['0%', '0.0%', null],
    ['.0', '.00', lastDigit],
    ['0.0 "x" 0', '0.00 "x" 0', '0. "x" 0'],
    ['0 "x" 0', apart, null],
    ['_-* "-"??_-;0', '_-* "-"??.0_-;0.0', null],
    ['[$h]0', '[$h]0.0', null],
    ['[Red]0;"E+"0', '[Red]0.0;"E+"0.0', null],
    [
      '0. 0',
      ...(Array(2).fill(
        'Excel was not asked how many places a code like that has: its point is not followed by a digit.',
      ) as [string, string]),
    ],
    ...['dd/mm/yyyy', '[h]', 'h:mm', '# ?/?', '@', ';0'].map((code): [string, null, null] => [code, null, null]),
    ...['General;-General', '0 @', '0.00;General', '"x"'].map((code): [string, string, string] => [
      code,
      unknown,
      unknown,
    ]),
  ];
  for (const [code, more, fewer] of cases) {
    for (const [way, expected] of [
      [1, more],
      [-1, fewer],
    ] as const) {
      const answer = stepCode(code, way);
      assert.equal(answer.ok ? answer.code : answer.why, expected, `${code} ${way}`);
    }
  }
  // The fixed characters take five places, so the result has exactly `length` characters. One
  // place more takes 254 to the 255 still allowed, and 255 to 256.
  const long = (length: number) => `0.0"${'x'.repeat(length - 5)}"`;
  assert.equal(stepCode(long(254), 1).ok, true);
  assert.deepEqual(stepCode(long(255), 1), {
    ok: false,
    why: 'A number format code can be at most 255 characters long.',
  });
});

test('a number in General', () => {
  // 1234.5 shows one place, so the steps give two and none. -123457000000 shows as -1.23457E+11,
  // five places, hence six and four.
  const cases: [number, string, string | null][] = [
    [1234.5, '0.00', '0'],
    [42, '0.0', null],
    [-123457000000, '0.000000E+00', '0.0000E+00'],
    [1e11, '0.0E+00', null],
  ];
  for (const [value, more, fewer] of cases) {
    assert.deepEqual(stepGeneral(value, 1, EN_US), { ok: true, code: more });
    assert.deepEqual(stepGeneral(value, -1, EN_US), { ok: true, code: fewer });
  }
});
