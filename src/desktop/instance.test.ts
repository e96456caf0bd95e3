import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { holdInstance } from './instance.ts';
import type { Launch } from './types.ts';

test('where the data folder has a long name, the way in lies in a folder of the person’s own', {
  skip: process.platform === 'win32',
}, async () => {
  const folder = join(mkdtempSync(join(tmpdir(), 'calvora-instance-')), 'x'.repeat(120));
  mkdirSync(folder);
  try {
    const heard: Launch[] = [];
    const launch = { argv: ['Budget.xlsx'], folder: '/' };
    // A run that was killed has left its own.
    const left = await holdInstance(folder, launch, () => true);
    const before = readFileSync(join(folder, 'instance.door'), 'utf8');
    left?.release();
    const first = await holdInstance(folder, launch, other => heard.push(other) > 0);
    const door = readFileSync(join(folder, 'instance.door'), 'utf8');
    assert.notEqual(door, before);
    assert.ok(!existsSync(dirname(before)));
    assert.equal(statSync(dirname(door)).mode & 0o777, 0o700);
    assert.equal(await holdInstance(folder, launch, () => false), null);
    assert.deepEqual(heard, [launch]);
    first?.release();
    assert.ok(!existsSync(dirname(door)));
  } finally {
    rmSync(dirname(folder), { recursive: true });
  }
});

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
