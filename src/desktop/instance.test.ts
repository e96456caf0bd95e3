import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { holdInstance } from './instance.ts';
import type { Launch } from './types.ts';

test('a second start hands its arguments and its folder to the first', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'calvora-instance-'));
  try {
    const heard: Launch[] = [];
    const launch = { argv: ['--open', 'Büdget.xlsx'], folder: '/home/a b' };
    const first = await holdInstance(folder, { argv: [], folder: '/' }, other => heard.push(other) > 0);
    assert.ok(first);
    assert.equal(await holdInstance(folder, launch, () => assert.fail('nobody speaks to a second start')), null);
    assert.deepEqual(heard, [launch]);

    first.release();
    await pause(10);
    const next = await holdInstance(folder, launch, () => false);
    assert.ok(next, 'the next start is the first again');
    // It is about to end and takes nothing more: whoever starts now waits for its place.
    setTimeout(() => next.release(), 150);
    const last = await holdInstance(folder, launch, () => false);
    assert.ok(last);
    last.release();
  } finally {
    rmSync(folder, { recursive: true });
  }
});
