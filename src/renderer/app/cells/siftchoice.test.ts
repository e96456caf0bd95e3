import assert from 'node:assert/strict';
import { test } from 'node:test';
import { choiceOf } from './siftchoice.ts';

test('a figure that could be thousands or decimals is asked about where decimals have a comma', () => {
  const more = (val: string) => ({ op: 'greaterThan', val, and: true, op2: '', val2: '' });
  const menu = { kind: 'numbers', current: null } as const;
  const sifted = { kind: 'custom', and: true, conditions: [{ op: 'greaterThan', val: '250.000' }] } as const;
  assert.equal(choiceOf(more('250.000'), menu, true), '250.000 can mean two figures here: type 250000, or 250.');
  assert.deepEqual(choiceOf(more('250.000'), menu), sifted);
  assert.deepEqual(choiceOf(more('250.000'), { ...menu, current: sifted }, true), sifted);
});
