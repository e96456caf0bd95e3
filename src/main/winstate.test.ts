/*
 * Checks how a window's place is cleaned on reading, fitted to the displays of the moment and
 * written as the window moves. Displays are plain rectangles and the window is an object with two
 * methods, so no real window is opened. Tests that write do so in a folder of their own, deleted
 * afterwards.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import type { WindowEvents } from '../desktop/types.ts';
import { DEFAULTS, FILE, load, opening, save, track, usable } from './winstate.ts';

const screen = { x: 0, y: 0, width: 1920, height: 1040 };

function inFolder(act: (dir: string) => void): void {
  const dir = mkdtempSync(join(tmpdir(), 'calvora-place-'));
  try {
    act(dir);
  } finally {
    rmSync(dir, { recursive: true });
  }
}

test('a kept place is read with whatever in it can be used', () => {
  // One bad field does not spoil the others. 1000.6 rounds to 1001 and a height of 100 is raised
  // to 520; -7.5 becomes -7, since `Math.round` takes halves upwards. The text "100" is no number,
  // so `x` is left out, and a `maximized` of 1 is not true.
  const cases = [
    ['null', DEFAULTS],
    ['12', DEFAULTS],
    ['{"x":1', DEFAULTS],
    ['{"width":1000.6,"height":100}', { width: 1001, height: 520, maximized: false }],
    ['{"x":"100","y":-7.5,"maximized":1}', { y: -7, width: 1280, height: 860, maximized: false }],
    [
      '{"x":3,"y":4,"width":900,"height":700,"maximized":true}',
      { x: 3, y: 4, width: 900, height: 700, maximized: true },
    ],
  ] as const;
  inFolder(dir => {
    assert.deepEqual(load(dir), DEFAULTS);
    for (const [text, expected] of cases) {
      writeFileSync(join(dir, FILE), text);
      assert.deepEqual(load(dir), expected, text);
    }
  });
});

test('a place is used while a title bar’s worth of it lies on a display', () => {
  const size = { width: 800, height: 600 };
  // At x 1800 and y 980 exactly 120 by 60 pixels lie on the screen, which is just enough; one
  // pixel further either way is not. At x -680 the right edge stands at 120. A width of 759 is
  // refused wherever it lies.
  const cases = [
    [{ x: 1800, y: 980, ...size }, true],
    [{ x: 1801, y: 980, ...size }, false],
    [{ x: 1800, y: 981, ...size }, false],
    [{ x: -680, y: 0, ...size }, true],
    [{ x: 0, y: 0, width: 759, height: 600 }, false],
    [{ x: Number.NaN, y: 0, ...size }, false],
  ] as const;
  for (const [place, expected] of cases) assert.equal(usable(place, [screen]), expected, JSON.stringify(place));
  assert.equal(usable({ x: 0, y: 0, ...size }, []), false);
});

test('the window opens where it was, or centred when that display is gone', () => {
  const kept = { x: 100, y: 100, width: 500, height: 300, maximized: false };
  assert.deepEqual(opening(null, [screen]), DEFAULTS);
  assert.deepEqual(opening(kept, [screen]), { x: 100, y: 100, width: 760, height: 520, maximized: false });
  assert.deepEqual(opening({ ...kept, x: 5000 }, [screen]), { width: 760, height: 520, maximized: false });
  // Without a display no position can be used, but whether the window was maximized is still kept.
  assert.deepEqual(opening({ ...kept, maximized: true }, []), { width: 760, height: 520, maximized: true });
});

test('a window placed on a larger screen comes back whole on a smaller one', () => {
  const small = { x: 0, y: 0, width: 1366, height: 728 };
  const right = { x: 1366, y: 0, width: 1920, height: 1040 };
  // The first shrinks to the whole screen. The second keeps its size and moves to 1366 - 800 = 566
  // and 728 - 600 = 128. The third has 66 pixels across on the left screen and 734 on the right,
  // so it goes right, and up to 1040 - 600 = 440.
  const cases = [
    [{ x: 900, y: 500, width: 1600, height: 900 }, [small], { x: 0, y: 0, width: 1366, height: 728 }],
    [{ x: 900, y: 500, width: 800, height: 600 }, [small], { x: 566, y: 128, width: 800, height: 600 }],
    [{ x: 1300, y: 500, width: 800, height: 600 }, [small, right], { x: 1366, y: 440, width: 800, height: 600 }],
    [{ x: 20, y: 30, width: 800, height: 600 }, [small, right], { x: 20, y: 30, width: 800, height: 600 }],
  ] as const;
  for (const [place, areas, expected] of cases) {
    assert.deepEqual(opening({ ...place, maximized: false }, areas), { ...expected, maximized: false });
  }
});

test('a moving window is written once it rests, and at once when it closes', () => {
  mock.timers.enable({ apis: ['setTimeout'] });
  try {
    inFolder(dir => {
      const listeners = new Map<string, () => void>();
      let x = 0;
      const window = {
        geometry: () => ({ x, y: 5, width: 800, height: 600, maximized: true }),
        on: (event: keyof WindowEvents, listener: () => void) => void listeners.set(event, listener),
      };
      track(window as Parameters<typeof track>[0], dir);
      // Each event comes 100 ms after the last and restarts the 400 ms of quiet, so nothing is
      // written until 300 more have passed. The loop leaves `x` at 11, and 11 is written because
      // the geometry is read when the timer fires.
      for (x = 1; x <= 10; x++) {
        listeners.get('place')!();
        mock.timers.tick(100);
      }
      assert.deepEqual(load(dir), DEFAULTS);
      mock.timers.tick(300);
      assert.equal(readFileSync(join(dir, FILE), 'utf8'), '{"x":11,"y":5,"width":800,"height":600,"maximized":true}');

      x = 20;
      listeners.get('place')!();
      listeners.get('closed')!();
      assert.equal(load(dir).x, 20);
      // Deleting the file shows that closing also cancelled the timer: one still pending would
      // write it again within this second.
      rmSync(join(dir, FILE));
      mock.timers.tick(1000);
      assert.deepEqual(load(dir), DEFAULTS);
    });
  } finally {
    mock.timers.reset();
  }
});

test('a folder that cannot be written costs only the place', () => {
  assert.equal(save('/no/such/folder', { x: 0, y: 0, width: 800, height: 600, maximized: false }), false);
});
