import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ACTIONS } from '../../bridge/actions.ts';
import { FEATURES } from './features.ts';

test('every action is carried out, in one place, and nothing else', () => {
  const carried = FEATURES.flatMap(({ actions = {} }) => Object.keys(actions));
  assert.deepEqual(carried.sort(), ACTIONS.map(([action]) => action).sort());
});
