/*
 * Runs the goal search on plain functions in place of workbook formulas, so that each outcome can
 * be checked by arithmetic. The first test recomputes the formula at the figure found, and the
 * second goes through the ways a search ends without one. Both also hold the search to its limit
 * on tries.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { seek, TRIES, type Try } from './seek.ts';

/** What a loan's monthly payment comes to at a rate. */
const payment: Try = rate => (rate <= -1 ? null : rate === 0 ? 100 : (10_000 * rate) / (1 - (1 + rate) ** -100));

test('the figure found brings the formula to the goal exactly wherever one does', () => {
  const cases: readonly (readonly [formula: Try, goal: number, start: number])[] = [
    [x => x * 1.1, 110, 3],
    [x => x * 3 + 1, 100, 0],
    [x => x ** 3 - x, 24, 0.5],
    [x => 1 / x, 5, 2],
    [x => (x < 0 ? null : Math.sqrt(x)), 7, 1],
    [x => Math.exp(x), 1e-3, 40],
    [payment, 250, 0],
    [x => x * 7, 1.4e15, 1],
    [x => -x, 0, 5],
    [x => (x - 3) ** 2, 0, 0],
  ];
  for (const [formula, goal, start] of cases) {
    let tries = 0;
    const counted: Try = x => {
      tries++;
      return formula(x);
    };
    const answer = seek(counted, goal, start);
    assert.ok(answer.ok && !answer.already, formula.toString());
    const off = Math.abs(formula(answer.x)! - goal);
    // Far tighter than the 0.001 the search itself accepts; for a goal of 0 it allows no
    // difference at all.
    assert.ok(off <= Math.abs(goal) * 1e-15, `${formula} at ${answer.x} is ${off} off`);
    // The rounded figures tried for a neat answer count too.
    assert.ok(tries <= TRIES);
  }
  // Of figures that come equally near, the neat one.
  assert.deepEqual(
    seek(x => x * 3 + 1, 100, 0),
    { ok: true, x: 33 },
  );
});

test('a search that finds nothing says why', () => {
  assert.deepEqual(
    seek(x => x, 5, 5),
    { ok: true, already: true },
  );
  assert.deepEqual(
    seek(() => null, 5, 1),
    { ok: false, kind: 'start' },
  );
  assert.deepEqual(
    seek(() => 3, 5, 1),
    { ok: false, kind: 'flat' },
  );
  // It jumps over the goal, never reaches it, or comes to a number nowhere else.
  assert.deepEqual(
    seek(x => (x < 7 ? 0 : 8), 5, 1),
    { ok: false, best: { y: 8 } },
  );
  assert.deepEqual(
    seek(x => x * x + 2, 1, 0),
    { ok: false, best: { y: 2 } },
  );
  // No second number turns up, so it is not called flat; the starting answer is reported as the
  // best.
  assert.deepEqual(
    seek(x => (x === 1 ? 3 : null), 5, 1),
    { ok: false, best: { y: 3 } },
  );
  let tries = 0;
  // The counter shifts each answer, so repeating a figure gives another result; answers stay
  // between 1 and 3 and never reach 0.5.
  seek(x => Math.sin(x * 1e6 + tries++) + 2, 0.5, 1);
  assert.ok(tries <= TRIES);
});
