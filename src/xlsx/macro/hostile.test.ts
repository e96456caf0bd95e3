/*
 * Builds projects from 200 fixed seeds and the real ones, and requires each to be answered within
 * ten seconds.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hostileProject, realProjects, tryProject } from '../../../test/hostilemacros.ts';

test('projects that nobody would write end in an answer', () => {
  const real = realProjects();
  for (let seed = 0; seed < 200; seed++) {
    const { ms } = tryProject(hostileProject(seed, real));
    assert.ok(ms < 10_000, `${seed} took ${Math.round(ms)} ms`);
  }
});
