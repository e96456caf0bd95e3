import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createQueue } from './operations/queue.ts';
import { createSlices } from './slices.ts';

const SLOW = 30;

function* counted(to: number, seen: number[]): Generator<void, number, void> {
  for (let at = 1; at <= to; at++) {
    const until = performance.now() + SLOW;
    while (performance.now() < until);
    seen.push(at);
    yield;
  }
  return to;
}

test('a long reading lets others have their turn, and begins anew over a workbook that they changed', async () => {
  const queue = createQueue();
  const { inSlices } = createSlices(queue);
  const seen: number[] = [];
  let book = 'opened';
  const stamp = () => book;
  const long = queue.run(() => inSlices('find', stamp, () => counted(3, seen)));
  await queue.run(() => {
    assert.deepEqual(seen, [1]);
    book = 'changed';
  });
  assert.equal(await long, 3);
  assert.deepEqual(seen, [1, 1, 2, 3]);
});

test('a reading ends when another of its kind is asked for', async () => {
  const queue = createQueue();
  const { inSlices } = createSlices(queue);
  const seen: number[] = [];
  const stamp = () => 0;
  const first = queue.run(() => inSlices('totals', stamp, () => counted(9, seen)));
  const other = queue.run(() => inSlices('find', stamp, () => counted(2, [])));
  const second = queue.run(() => inSlices('totals', stamp, () => counted(0, [])));
  assert.deepEqual(await Promise.all([first, other, second]), [null, 2, 0]);
  assert.ok(seen.length < 4, `${seen.length} steps`);
});
