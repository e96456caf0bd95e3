/*
 * Checks on a faked setTimeout that work waits for a pause in requests, and that a failure ends
 * it. performance.now stays real, so slices still measure true time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createQuiet } from './quiet.ts';

test('work begins once it is quiet, and every request puts it off', t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const done: string[] = [];
  let begun = 0;
  const quiet = createQuiet(
    function* () {
      begun++;
      done.push('first');
      yield;
      done.push('last');
    },
    error => assert.fail(String(error)),
  );
  t.mock.timers.tick(10_000);
  assert.equal(begun, 0, 'nobody has asked for anything yet');
  quiet.disturb();
  t.mock.timers.tick(200);
  quiet.disturb();
  // The second request at 200 moved the start from 300 to 500, so at 400 nothing has begun.
  t.mock.timers.tick(200);
  assert.equal(begun, 0);
  t.mock.timers.tick(10_000);
  assert.deepEqual([begun, done], [1, ['first', 'last']]);
  quiet.disturb();
  quiet.end();
  t.mock.timers.tick(10_000);
  assert.equal(begun, 1);
});

test('work that fails is reported and let go', t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const reported: unknown[] = [];
  const quiet = createQuiet(
    () => ({
      next: () => {
        throw new Error('broken');
      },
    }),
    error => reported.push(error),
  );
  quiet.disturb();
  t.mock.timers.tick(10_000);
  // A throw arms no further timer, so ten seconds bring one report, not several.
  assert.equal(reported.length, 1);
});
