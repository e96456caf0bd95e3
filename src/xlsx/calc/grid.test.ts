import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CellGrid, LaidValues, positionOf } from './grid.ts';

const WHOLE = { top: 1, left: 1, bottom: 1_048_576, right: 16_384 };

test('cells are visited row by row, those of the grid laid over in place of those beneath', () => {
  const under = new CellGrid<string>();
  const over = new CellGrid<string>();
  for (const [row, col] of [
    [70, 3],
    [1, 1],
    [70, 1],
    [1_048_576, 16_384],
    [2, 2],
  ] as const) {
    under.put(row, col, `u${row}:${col}`);
  }
  over.put(70, 1, 'o70:1');
  over.put(69, 9, 'o69:9');
  const all: string[] = [];
  under.eachUnder(over, WHOLE, (_row, _col, value) => {
    all.push(value);
  });
  assert.deepEqual(all, ['u1:1', 'u2:2', 'o69:9', 'o70:1', 'u70:3', 'u1048576:16384']);
  assert.equal(under.size, 5);
  assert.equal(under.get(positionOf(70, 3)), 'u70:3');
  assert.equal(under.get(positionOf(70, 2)), undefined);
  const first = under.eachUnder(over, { top: 2, left: 1, bottom: 70, right: 1 }, (_row, _col, value) => value);
  assert.equal(first, 'o70:1');
});

test('a column has a stamp of its own for every state of the values laid over it', () => {
  const [one, other] = [new LaidValues(), new LaidValues()];
  one.set(0, 1, 1, 5);
  other.set(0, 1, 1, 5);
  const before = one.stamp(0, 1);
  assert.notEqual(before, other.stamp(0, 1));
  one.set(0, 9, 1, 6);
  assert.notEqual(one.stamp(0, 1), before);
  assert.equal(one.stamp(0, 2), 0);
});
