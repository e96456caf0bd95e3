import assert from 'node:assert/strict';
import { test } from 'node:test';
import { holdFacts } from './facts.ts';

test('a fact is read once, when it is first needed, unless a check has set it', () => {
  let reads = 0;
  const regional = { name: 'en-GB' } as never;
  const printer = { printer: null, paperSize: 9, orientation: 'portrait' } as const;
  const { facts, replace } = holdFacts({
    regional: () => regional,
    printer: () => printer,
    userName: () => `read ${++reads}`,
    screenScale: () => 1.5,
  });
  assert.equal(reads, 0);
  assert.deepEqual([facts.userName, facts.userName, facts.screenScale], ['read 1', 'read 1', 1.5]);
  replace({ userName: null, screenScale: 2 });
  assert.deepEqual([facts.userName, facts.screenScale, facts.printer], [null, 2, printer]);
});
