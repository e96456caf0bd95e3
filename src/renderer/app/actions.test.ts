import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ACTIONS } from '../../bridge/actions.ts';
import { FEATURES } from './features.ts';

<<<<<<< HEAD
test('every action of the table is carried out, once, and nothing else', () => {
  const carried = FEATURES.flatMap(({ actions = {} }) => Object.keys(actions)).sort();
  assert.deepEqual(carried, Object.keys(ACTIONS).sort());
=======
test('every action is carried out, in one place, and nothing else', () => {
  const carried = FEATURES.flatMap(({ actions = {} }) => Object.keys(actions));
  assert.deepEqual(carried.sort(), [...ACTIONS].sort());
>>>>>>> 8ca09f3 (Answer every operation, or do not compile: what hid buttons while handlers were missing goes)
});
