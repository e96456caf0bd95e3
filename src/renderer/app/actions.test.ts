import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ACTIONS } from '../../bridge/actions.ts';
import { FEATURES } from './features.ts';

test('what the table of actions says the page carries out is carried out, once, and nothing else', () => {
  const carried = FEATURES.flatMap(({ actions = {} }) => Object.keys(actions)).sort();
  const standing = Object.entries(ACTIONS).flatMap(([name, { stands }]) => (stands ? [name] : []));
  assert.deepEqual(carried, standing.sort());
});
