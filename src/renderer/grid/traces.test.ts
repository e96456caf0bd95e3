/*
 * Runs `within` over fixed lines against one square region and compares the shares of length it
 * returns.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { within } from './traces.ts';

test('a line is cut where the picture ends, however far it runs on', () => {
  const region = { left: 100, top: 100, right: 200, bottom: 200 };
  const cases = [
    [
      [120, 120],
      [180, 150],
      [0, 1],
    ],
    [
      [150, 0],
      [150, 400],
      [0.25, 0.5],
    ],
    [
      [300, 300],
      [100, 100],
      [0.5, 1],
    ],
    [
      [150, -1e9],
      [150, 1e9],
      [0.5 + 50e-9, 0.5 + 1e-7],
    ],
    [[0, 150], [90, 150], null],
    [[0, 250], [400, 250], null],
    [[0, 190], [190, 400], null],
    [
      [150, 150],
      [150, 150],
      [0, 1],
    ],
  ] as const;
  // Strict equality allows no rounding slack. The line from 0,190 to 190,400 gives null because it
  // leaves by y at 10/210, before it enters by x at 100/190.
  for (const [from, to, span] of cases) assert.deepEqual(within(from, to, region), span, `${from} to ${to}`);
});
