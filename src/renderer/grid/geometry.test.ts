import assert from 'node:assert/strict';
import { test } from 'node:test';
import { gridState, viewOf } from '../../../test/gridstate.ts';
import { colName } from '../../bridge/cellref.ts';
import { MAX_ROW, mergeIndex } from './geometry.ts';
import type { SheetThing } from './types.ts';

test('columns have the letters Excel gives them', () => {
  assert.deepEqual([1, 26, 27, 702, 703, 16_384].map(colName), ['A', 'Z', 'AA', 'ZZ', 'AAA', 'XFD']);
});

test('the sheet is drawn past its cells, its objects, its saved place and the window, and no further', () => {
  const picture: SheetThing = {
    kind: 'picture',
    name: null,
    size: { w: 100, h: 120 },
    from: { col: 1, colOff: 0, row: 2, rowOff: 0 },
  };
  const cases: readonly [string, Parameters<typeof viewOf>, Parameters<typeof gridState>[1], number, number][] = [
    ['used cells', [], {}, 50, 18],
    ['a wide window', [], { width: 1280 }, 50, 23],
    ['a saved place', [{ scrolled: { first: { row: 5000, col: 1 }, main: null } }], {}, 5032, 18],
    ['an object', [{ maxRow: 1 }, { things: [picture] }], {}, 49, 18],
    ['the last row', [{ maxRow: MAX_ROW }], {}, MAX_ROW, 18],
  ];
  for (const [name, view, window, rows, cols] of cases) {
    const { state } = gridState(viewOf(...view), window);
    assert.deepEqual([state.nRows, state.nCols], [rows, cols], name);
  }
});

test('lines smaller than usual fill the window all the same, unless the rest is hidden', () => {
  const narrow = gridState(viewOf({ cols: [[1, 16_384, 20, false]] }), { width: 1300 });
  assert.ok(narrow.geometry.X(narrow.state.nCols + 1) >= 1300);
  const hidden = gridState(viewOf({ cols: [[5, 16_384, 0, true]] }), { width: 1300 });
  assert.equal(hidden.state.nCols, 24);
});

test('pins end where the sheet does', () => {
  const frozen = { rows: 10, cols: 0, first: { row: MAX_ROW - 6, col: 1 } };
  const { state } = gridState(viewOf({ frozen, maxRow: MAX_ROW }));
  assert.deepEqual([state.nRows, state.frozenRows], [MAX_ROW, 6]);
});

test('a thing dropped at another zoom goes to the cells it is seen on', () => {
  const rows: [number, number, boolean][] = [[3, 60, true]];
  const { geometry, state } = gridState(viewOf({ zoom: 40, defaultRowPx: 19, rows }));
  // Rows of 19 pixels are drawn 8 pixels high, not 7.6.
  const [left, top] = [geometry.X(2) - geometry.X(1), geometry.Y(4) - geometry.Y(1)];
  assert.deepEqual([top, state.zoom], [8 + 8 + 24, 0.4]);
  assert.deepEqual(geometry.unzoomed({ left, top, width: 26 + 4, height: 8 + 2 }), {
    left: 64,
    top: 19 + 19 + 60,
    width: 64 + 10,
    height: 19 + 5,
  });
});

test('a saved split near a line is on it, another stays where it is', () => {
  const first = { row: 1, col: 1 };
  for (const [saved, drawn] of [
    [61, 64],
    [72, 64],
    [90, 90],
    [0, 0],
  ] as const) {
    const { state } = gridState(viewOf({ split: { x: saved, y: 40, first, main: first } }));
    assert.equal(state.split?.x, drawn, `${saved} pixels`);
  }
});

test('every line is whole device pixels, and a million of them add up', () => {
  const view = viewOf({ maxRow: MAX_ROW, zoom: 85, defaultRowPx: 19.2, rows: [[3, 0, true]] });
  const { geometry } = gridState(view, { dpr: 1.5 });
  const line = geometry.Y(2) - geometry.Y(1);
  assert.equal(Math.round(line * 1.5), Math.floor(29 * 0.85 + 0.5));
  assert.equal(geometry.Y(MAX_ROW + 1) * 1.5, Math.round(line * 1.5) * (MAX_ROW - 1));
  assert.equal(geometry.rowAt(geometry.Y(3)), 4, 'a hidden row is never under a place');
  assert.deepEqual(geometry.rowsShown(2, 5), [2, 4, 5]);
});

test('growing moves no line', () => {
  const { state, geometry } = gridState(viewOf({ rows: [[5, 33, false]] }));
  const before = Array.from({ length: state.nRows }, (_, i) => geometry.Y(i + 1));
  assert.equal(geometry.grow(state.nRows, 1), false);
  assert.equal(geometry.grow(5000, 1), true);
  assert.equal(state.nRows, 5040);
  assert.deepEqual(
    before.map((_, i) => geometry.Y(i + 1)),
    before,
  );
});

test('a place on screen is in the part that shows it', () => {
  const frozen = { rows: 2, cols: 1, first: { row: 3, col: 1 } };
  const { geometry, screen } = gridState(viewOf({ frozen, maxRow: 500 }));
  screen.scrollTo(0, 200);
  assert.deepEqual([3, 4, 5, 15].map(geometry.screenY), [0, 20, -160, 40]);
  assert.deepEqual([0, 39, 40, 60].map(geometry.rowAtScreen), [3, 4, 15, 16]);
  assert.deepEqual([geometry.colAtScreen(10), geometry.colAtScreen(70)], [1, 2]);
});

test('a merged area is found from any of its cells, however tall', () => {
  const small = { top: 63, left: 2, bottom: 66, right: 3 };
  const tall = { top: 1, left: 5, bottom: MAX_ROW, right: 6 };
  const at = mergeIndex([small, tall]);
  assert.deepEqual([at(63, 2), at(66, 3), at(900_000, 6)], [small, small, tall]);
  assert.deepEqual([at(67, 2), at(64, 4)], [null, null]);
});
