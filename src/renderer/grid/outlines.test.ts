import assert from 'node:assert/strict';
import { test } from 'node:test';
import { outlineOf } from './outlines.ts';

test('a call-out points to its place from the side that is nearest to it', () => {
  const path = (prst: string, adjusted: readonly number[]): string =>
    outlineOf({ prst, adjusted, box: false, fill: null, line: null, words: null, say: null }, 120, 60, one => one)!
      .path;
  const cases: readonly (readonly [handles: readonly number[], path: string])[] = [
    [[], 'M0 0L120 0L120 60L50 60L35.0004 67.5L20 60L0 60L0 0Z'],
    [[-50_000, -100_000], 'M0 0L20 0L0 -30L50 0L120 0L120 60L0 60L0 0Z'],
    [[100_000, 10_000], 'M0 0L120 0L120 35L180 36L120 50L120 60L0 60L0 0Z'],
    [[-100_000, -10_000], 'M0 0L120 0L120 60L0 60L0 25L-60 24L0 10L0 0Z'],
  ];
  for (const [handles, wanted] of cases) assert.equal(path('wedgeRectCallout', handles), wanted);
  assert.match(path('wedgeRoundRectCallout', [100_000, 10_000, 16_667]), /^M10.* 0L.*A10.*L180 36L/);
  assert.match(path('wedgeEllipseCallout', [0, 100_000]), /L60 90Z$/);
});
