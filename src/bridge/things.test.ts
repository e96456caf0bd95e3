import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openedSheet, packedSheet } from './things.ts';
import type { SheetLayout, SheetThing } from './types.ts';

test('very many things cross as numbers, and the page has them all', () => {
  const brief = { kind: 'object', name: null, hidden: false, brief: true } as const;
  const [from, to] = [
    { col: 1, colOff: 2.5, row: 3, rowOff: 4 },
    { col: 5, colOff: 6, row: 7, rowOff: 8 },
  ];
  const things: readonly SheetThing[] = [
    { ...brief, id: 4, from, to, size: null },
    { ...brief, id: null, from, to, size: null },
    { ...brief, id: 5, hidden: true, from, to, size: null },
    { ...brief, id: 6, from, size: { w: 1, h: 2 } },
    { ...brief, id: 7, from, to: null, size: null },
    { ...brief, id: 8, at: { x: 1, y: 2 }, size: null },
  ];
  const sheet = { ok: true, things, drawing: 3 } as unknown as SheetLayout;
  const crossed = JSON.parse(JSON.stringify(packedSheet(sheet))) as SheetLayout;
  assert.deepEqual(crossed.things.slice(0, 2), [
    [4, 1, 2.5, 3, 4, 5, 6, 7, 8],
    [null, 1, 2.5, 3, 4, 5, 6, 7, 8],
  ]);
  assert.deepEqual(openedSheet(crossed), sheet);
  const few = { ...sheet, drawing: undefined };
  assert.equal(packedSheet(few), few);
});
