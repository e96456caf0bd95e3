import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Layered } from './layered.ts';

test('a layered map holds what a plain one does, in its order, and so does every copy kept of it', () => {
  let seed = 11;
  const below = (limit: number): number => {
    seed = (seed * 48271) % 2147483647;
    return seed % limit;
  };
  let map = new Layered<number, { readonly at: number }>();
  let plain = new Map<number, { readonly at: number }>();
  const kept: { readonly copy: Layered<number, { readonly at: number }>; readonly was: typeof plain }[] = [];
  const same = (a: Iterable<unknown>, b: Iterable<unknown>): void => assert.deepEqual([...a], [...b]);
  for (let step = 0; step < 30_000; step++) {
    const key = below(3000);
    if (below(3000) === 0) {
      const many = Array.from({ length: below(2) === 0 ? 10 : 1500 }, () => ({ at: below(3000) }));
      map.setAll(many, ({ at }) => at);
      for (const value of many) plain.set(value.at, value);
    } else if (below(step % 4000 < 2000 ? 8 : 2) === 0) assert.equal(map.delete(key), plain.delete(key));
    else {
      const value = { at: step };
      map.set(key, value);
      plain.set(key, value);
    }
    assert.equal(map.size, plain.size);
    assert.equal(map.get(key), plain.get(key));
    if (below(500) > 0) continue;
    same(map, plain);
    const { ground, over } = map.layers();
    const joined = new Map([...ground, ...over]);
    same(joined, plain);
    for (const { copy, was } of kept) {
      same(copy, was);
      const gone = [...was].flatMap(([at, value]) => (plain.get(at) === value ? [] : [value.at]));
      same(
        copy
          .notIn(map)
          .map(({ at }) => at)
          .sort(),
        gone.sort(),
      );
    }
    if (kept.length > 3) kept.shift();
    kept.push({ copy: map.copy(), was: new Map(plain) });
    const back = below(4) === 0 ? kept[0] : undefined;
    if (back) [map, plain] = [back.copy.copy(), new Map(back.was)];
  }
});
