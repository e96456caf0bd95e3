/*
 * Opens the real main window on a virtual display, closes it and opens it again, to see that its
 * title reaches the display and its place comes back from the state folder. The window finds the
 * display through `DISPLAY`, which holds for the whole process, so the old value is put back at
 * the end. Without Xvfb the test is skipped.
 */
import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { buildPages } from '../../scripts/build.ts';
import { createWindow } from './window.ts';
import { load } from './winstate.ts';

const XVFB = '/usr/bin/Xvfb';

/** Starts a display without a screen and answers its name and how to end it. */
async function startDisplay(): Promise<{ readonly name: string; readonly end: () => void }> {
  const display = spawn(XVFB, ['-displayfd', '1', '-screen', '0', '1440x900x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // Xvfb chooses a free number and writes it to descriptor 1 once it is ready, so reading it both
  // names the display and waits for it. An exit before that rejects, where the promise would
  // otherwise hang.
  const number = await new Promise<string>((resolve, reject) => {
    display.stdout.once('data', data => resolve(String(data).trim()));
    display.once('exit', () => reject(new Error('the display did not start')));
  });
  return { name: `:${number}`, end: () => display.kill() };
}

/** The windows that the display itself lists, with their titles. */
const windowsOn = (display: string): string =>
  spawnSync('xwininfo', ['-display', display, '-root', '-tree'], {
    encoding: 'utf8',
    env: { ...process.env, LC_ALL: 'C.UTF-8' },
  }).stdout;

/**
 * A title reaches the display in its own time, so this asks every 50 ms and fails after 200 tries,
 * about ten seconds.
 */
async function until(holds: () => boolean): Promise<void> {
  for (let tries = 0; !holds(); tries++) {
    assert.ok(tries < 200, 'it never came');
    await pause(50);
  }
}

const skip = !existsSync(XVFB) && 'no virtual display is installed';

test('the main window opens on a display, and opens again where it was left', { skip }, async () => {
  await buildPages();
  const folder = mkdtempSync(join(tmpdir(), 'calvora-window-'));
  const display = await startDisplay();
  const before = process.env['DISPLAY'];
  process.env['DISPLAY'] = display.name;
  const options = { stateDir: folder, profile: join(folder, 'browser'), preload: null, onRequest: () => null };
  try {
    const first = await createWindow(options);
    await first.load('index.html');
    assert.equal(await first.driver.run('document.title'), 'Quorvel Calvora');
    await first.driver.run(`document.title = 'Plan.xlsx (not saved) — Quorvel Calvora'; 0`);
    await until(() => windowsOn(display.name).includes('"Plan.xlsx (not saved) — Quorvel Calvora'));
    // With nothing kept the window opens maximized, so it is restored before it gets a size.
    await first.restore();
    await first.setSize(900, 300);
    assert.equal(await first.close(), true);
    const kept = load(folder);
    // The 300 asked for is below the least height, so 520 is what gets kept.
    assert.deepEqual([kept.width, kept.height, kept.maximized], [900, 520, false]);

    const second = await createWindow(options);
    assert.deepEqual(second.geometry(), kept);
    await second.destroy();
  } finally {
    if (before === undefined) delete process.env['DISPLAY'];
    else process.env['DISPLAY'] = before;
    display.end();
    rmSync(folder, { recursive: true, force: true });
  }
});
