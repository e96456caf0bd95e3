import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SharedAreas } from './sharedareas.ts';
import type { Area } from './types.ts';

const column = (top: number, bottom: number): Area => ({ top, left: 2, bottom, right: 3 });

test('a block is kept once with what was filed under it, also when more is filed after the first questions', () => {
  const shared = new SharedAreas();
  const filed = new Map<string, number[]>();
  const places = new Map<string, number>();
  const file = (area: Area, number: number): void => {
    const key = `${area.top}:${area.bottom}`;
    const place = shared.add(area, number);
    assert.equal(place, places.has(key) ? null : places.size, key);
    if (place !== null) places.set(key, place);
    filed.set(key, [...(filed.get(key) ?? []), number]);
  };
  const ask = (): void => {
    for (const [key, numbers] of filed) {
      const found: number[] = [];
      shared.each(places.get(key)!, number => found.push(number));
      assert.deepEqual(found, numbers, key);
    }
  };
  // Each its own at first, then some again.
  for (let row = 1; row <= 300; row++) file(column(row, row + 5), 1000 + row);
  ask();
  shared.settle();
  ask();
  for (const row of [7, 300, 7, 301, 1, 301, 7]) file(column(row, row + 5), 2000 + row);
  shared.settle();
  for (let row = 290; row <= 900; row++) file(column(row, row + 5), 3000 + row);
  ask();
  assert.equal(shared.size, 900);
});
