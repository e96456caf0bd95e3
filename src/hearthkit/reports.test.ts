/*
 * Checks that a crash report outlives a failing writer, and that a self-check's exit code follows
 * its tallies. The crash reporter gets its writer and clearing function from the test, so reports
 * land in an array and clearings are only counted. The self-check run writes a real picture, below
 * a temporary folder that is removed when its test ends.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { type CrashReport, CrashReporter } from './crashes.ts';
import { SmokeRun } from './smoke.ts';

test('a crash is written down, whatever was thrown and whatever becomes of the disk', () => {
  const written: CrashReport[] = [];
  let cleared = 0;
  const options = { appName: 'Sheets', appVersion: '1.2', clear: () => cleared++ };
  const reporter = new CrashReporter({ ...options, writer: report => written.push(report) });
  reporter.record(new TypeError('no such row'), { where: 'main', fatal: true });
  reporter.record('only words', { where: 'page' });
  assert.deepEqual(
    written.map(({ name, message, where, fatal }) => [name, message, where, fatal]),
    [
      ['TypeError', 'no such row', 'main', true],
      ['Error', 'only words', 'page', false],
    ],
  );
  assert.deepEqual(reporter.pending(), written);
  reporter.discardAll();
  assert.deepEqual([reporter.pending(), cleared], [[], 1]);

  // This writer throws, so `record` has to swallow that and still keep the report pending.
  const full = new CrashReporter({ ...options, writer: () => assert.fail('the disk is full') });
  full.record(new Error('x'), { where: 'main' });
  assert.equal(full.pending().length, 1);
});

test('a self-check run passes only when every check did and nothing threw', async t => {
  t.mock.method(console, 'log', () => {});
  t.mock.method(console, 'error', () => {});
  const folder = mkdtempSync(join(tmpdir(), 'smoke-test-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));

  const run = new SmokeRun({ shots: join(folder, 'shots') });
  run.say(true, 'the window opens');
  await run.shot('start-empty', async () => new Uint8Array([1, 2, 3]));
  assert.deepEqual([...readFileSync(join(folder, 'shots', 'start-empty.png'))], [1, 2, 3]);
  assert.equal(run.finish(), 0);
  // `finish` only reads the tallies, so the run can go on: one failed check turns 0 into 1.
  run.say(false, 'the title is right', { title: '' });
  assert.notEqual(run.finish(), 0);

  // No check failed here; the flag that `threw` sets is enough for a code of 1.
  const stopped = new SmokeRun();
  stopped.threw(new Error('gone'));
  assert.notEqual(stopped.finish(), 0);
});
