/*
 * Pins down how macro values turn into numbers, texts and truth values, how they are added and
 * compared, and how a number is spelled for a cell. Most checks are tables of inputs and answers
 * run in a loop, with the input as the message so that a failing row can be found. Where an
 * operation may stop, `told` turns the stop into a plain value, so that errors and refusals stand
 * in the same tables as results.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MacroValue, NumberKind } from './types.ts';
import {
  arith,
  asKind,
  cellNumberText,
  compareValues,
  EMPTY,
  even,
  NOTHING,
  NotDone,
  num,
  numberWords,
  toBool,
  toNum,
  toStr,
  VbaError,
  wordsAsNumber,
} from './values.ts';

const int = (v: number): MacroValue => num(v, 'Integer');

/** What an operation answers; its error number, or "refused". */
function told(work: () => unknown): unknown {
  try {
    return work();
  } catch (stop) {
    if (stop instanceof VbaError) return stop.number;
    // An error of neither class fails the test here instead of passing as a refusal.
    assert.ok(stop instanceof NotDone, String(stop));
    return 'refused';
  }
}

test('texts are read as numbers with a point, and nothing else', () => {
  // Halves go to the even neighbour: 2.5 down to 2, but 3.5 up to 4.
  assert.deepEqual([2.5, 3.5, -2.5, -3.5].map(even), [2, 4, -2, -4]);
  const cases: readonly [text: string, v: number | null][] = [
    [' 3\u00a0', 3],
    ['1.', 1],
    ['.5', 0.5],
    ['-1.5E+2', -150],
    ['2d3', 2000],
    ['1,000', null],
    ['$5', null],
    ['5%', null],
    ['&H10', null],
    ['', null],
  ];
  for (const [text, v] of cases) assert.equal(wordsAsNumber(text), v, text);
  assert.deepEqual(toNum('3'), num(3));
  assert.deepEqual(
    [told(() => toNum('abc')), told(() => toNum('$5')), told(() => toNum(NOTHING))],
    [13, 'refused', 13],
  );
});

test('values become text, and True or False', () => {
  // Fifteen digits are kept, which turns 0.1 + 0.2 into 0.3. The rows on either side of 0.0001 and
  // of 1e15 fix where plain spelling ends and refusal begins.
  const cases: readonly [v: number, words: string][] = [
    [3, '3'],
    [0.1 + 0.2, '0.3'],
    [2 / 3, '0.666666666666667'],
    [-0.5, '-0.5'],
    [0.0001, '0.0001'],
    [-0, '0'],
    [1e15 - 1, '999999999999999'],
    [1e15, 'refused'],
    [0.00009, 'refused'],
    [Infinity, 'refused'],
  ];
  for (const [v, words] of cases)
    assert.equal(
      told(() => numberWords(num(v))),
      words,
      String(v),
    );
  assert.deepEqual([true, EMPTY, int(-7)].map(toStr), ['True', '', '-7']);
  assert.deepEqual([' TRUE ', '0.0', EMPTY, int(-1)].map(toBool), [true, false, false, true]);
  assert.deepEqual([told(() => toBool('yes')), told(() => toStr(NOTHING))], [13, 13]);
});

test('sums keep to the kinds of their numbers', () => {
  // With `vt` the row expects a number of that kind; without it `v` is the answer itself, a joined
  // text, an error number or a refusal. So the 11 for `5 \ 0.4` is an error: 0.4 is rounded to 0
  // before the division.
  const cases: readonly [op: string, x: MacroValue, y: MacroValue, v: number | string, vt?: NumberKind][] = [
    ['\\', int(7), int(2), 3, 'Integer'],
    ['mod', int(-7), int(2), -1, 'Integer'],
    ['mod', int(7), int(-2), 1, 'Integer'],
    ['\\', num(2.5), int(1), 2, 'Long'],
    ['\\', int(5), num(0.4), 11],
    ['/', int(0), int(0), 11],
    ['+', '3', int(4), 7, 'Double'],
    ['+', '3', '4', '34'],
    ['+', 'a', int(4), 13],
    ['+', true, true, -2, 'Integer'],
    ['+', EMPTY, EMPTY, 0, 'Integer'],
    ['+', int(32_767), int(1), 'refused'],
    ['*', int(200), num(200, 'Long'), 40_000, 'Long'],
    ['^', int(2), int(-1), 0.5, 'Double'],
    ['\\', num(-2_147_483_648, 'Long'), int(-1), 6],
  ];
  for (const [op, x, y, v, vt] of cases) {
    assert.deepEqual(
      told(() => arith(op, x, y)),
      vt ? num(v as number, vt) : v,
      `${JSON.stringify(x)} ${op}`,
    );
  }
  // Rounding comes before the range check: -32768.5 goes to -32768 and fits, 32767.5 goes to 32768
  // and does not.
  assert.deepEqual(asKind(-32_768.5, 'Integer'), int(-32_768));
  assert.equal(
    told(() => asKind(32_767.5, 'Integer')),
    6,
  );
});

test('values compare by what they are', () => {
  // The `variant` mark matters: this number sorts before a text, while the unmarked 5 is refused
  // against "abc".
  const cell = num(5, 'Double', true);
  const cases: readonly [x: MacroValue, y: MacroValue, answer: number | string][] = [
    [cell, '', -1],
    [int(5), 'abc', 'refused'],
    [int(5), '5', 0],
    ['10', '9', -1],
    ['B', 'a', -1],
    [EMPTY, '', 0],
    [EMPTY, int(0), 0],
    [true, int(-1), 0],
    [true, 'abc', 'refused'],
    [NOTHING, int(0), 13],
  ];
  for (const [x, y, answer] of cases)
    assert.equal(
      told(() => compareValues(x, y)),
      answer,
      `${JSON.stringify(x)} ${y}`,
    );
});

test('a number goes into a cell in Excel’s own spelling', () => {
  // Null means that no special spelling is given. 2 / 3 needs seventeen digits here, where
  // JavaScript's own text stops at sixteen.
  const cases: readonly [v: number, text: string | null][] = [
    [0.1, null],
    [100, null],
    [-0, '0'],
    [0.1 + 0.2, '0.30000000000000004'],
    [2 / 3, '0.66666666666666663'],
    [0.05 + 0.01, '6.0000000000000005E-2'],
    [-1.2345678901234568e16, '-1.2345678901234568E+16'],
  ];
  for (const [v, text] of cases) assert.equal(cellNumberText(v), text, String(v));
});
