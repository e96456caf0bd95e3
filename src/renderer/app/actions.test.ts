import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ACTIONS } from '../../bridge/actions.ts';
import { FEATURES } from './features.ts';

test('every action of the table is carried out, once, and nothing else', () => {
  const carried = FEATURES.flatMap(({ actions = {} }) => Object.keys(actions)).sort();
  assert.deepEqual(carried, Object.keys(ACTIONS).sort());
});
