/*
 * Pins the view helpers to exact results, mostly at their edges: references beyond the sheet,
 * zooms outside the table, equal spellings of one view, and tints that fall between the steps
 * Excel stores. The helpers keep no state between calls, so the tests can run in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  cellOf,
  cellRef,
  colName,
  headings,
  readTabColor,
  readView,
  storedTint,
  tabColorXml,
  tintText,
  zoomAttrs,
  zoomed,
} from './view.ts';

test('references are written and read with their dollar signs', () => {
  assert.deepEqual([colName(0), colName(26), colName(27), cellRef(7, 16384)], ['', 'Z', 'AA', 'XFD7']);
  // No bounds are checked: row 0 passes, and ZZZ is 26 × 676 + 26 × 26 + 26 = 18278, past
  // `MAX_COL`, so callers must check the range.
  assert.deepEqual(
    [cellOf('$c$7'), cellOf('A0'), cellOf('ZZZ1')],
    [
      { row: 7, col: 3 },
      { row: 0, col: 1 },
      { row: 1, col: 18278 },
    ],
  );
  for (const ref of ['C7:D8', '', 'ABCD1', 'Sheet1!A1', null]) assert.equal(cellOf(ref), null);
});

test('zooms', () => {
  assert.deepEqual(zoomAttrs(100), { zoomScale: null, zoomScaleNormal: '100' });
  assert.deepEqual([zoomed(25, 50), zoomed(64, 75)], [13, 48]);
  assert.deepEqual(headings(100, 3), { w: 40, h: 29 });
  // The table holds sizes at 144 dpi, so 96 dpi takes 2/3 of each: 40 gives 26.67 and so 27, 29
  // gives 19.33 and so 19.
  assert.deepEqual(headings(100, 3, 96), { w: 27, h: 19 });
  assert.deepEqual(headings(100, 5), { w: 62, h: 29 });
  assert.deepEqual(headings(99.6, 1), headings(100, 3));
  assert.deepEqual(headings(5, 3), headings(10, 3));
  assert.ok(headings(53, 3).w < headings(52, 3).w, 'the one place where the headings get narrower');
});

test('a view reads back in one form, whichever of the equal ways it is written', () => {
  // Only "0" and "false" switch a flag off, so "no" still shows gridlines; a zoom of 0 falls back
  // to 100.
  const full =
    '<x:sheetView showGridLines="no" zoomScale="0" activePane="a"><x:pane xSplit="2" activePane="topLeft" state="split"/><x:selection pane="topLeft" activeCell="A1" sqref="A1"/></x:sheetView>';
  const view = readView(full);
  assert.deepEqual(
    [view.gridlines, view.zoom, view.view, view.formulas, view.headings],
    [true, 100, 'normal', false, true],
  );
  assert.deepEqual(view.pane, { xSplit: 2, ySplit: null, topLeftCell: null, activePane: null, state: null });
  assert.deepEqual(view.selections, [{ pane: null, activeCell: null, sqref: null }]);
  assert.deepEqual(readView('<sheetView/><pane/>').pane, null);
  assert.deepEqual(readView('').selections, []);
});

test('tints and tab colours are written as Excel writes them', () => {
  // A tint is cut, not rounded, to a step: 0.4 × 32767 = 13106.8 gives 13106. One within a
  // millionth of a step keeps it, as 0.249977111117893 does at 8191.
  const tints: readonly [number, string][] = [
    [0, '0'],
    [0.00001, '0'],
    [0.4, '0.39997558519241921'],
    [0.249977111117893, '0.249977111117893'],
    [-0.1, '-9.9978637043366805E-2'],
    [0.0001, '9.1555528427991577E-5'],
    [2, '1'],
  ];
  for (const [tint, text] of tints) assert.equal(tintText(tint), text);
  assert.equal(storedTint(0.1), 3276 / 32767);
  assert.equal(tabColorXml({ rgb: '#ff0000' }, ''), '<tabColor rgb="FFFF0000"/>');
  assert.equal(tabColorXml({ rgb: '80FF0000' }, 'x'), '<x:tabColor rgb="FFFF0000"/>');
  assert.equal(tabColorXml({ theme: 4, tint: 0.00001 }, ''), '<tabColor theme="4"/>');
  assert.equal(tabColorXml(null, ''), '');
  assert.deepEqual(
    readTabColor(
      new Map([
        ['rgb', 'ffa0b0c0'],
        ['theme', '1'],
      ]),
    ),
    { rgb: 'A0B0C0' },
  );
  assert.deepEqual(readTabColor(new Map([['theme', '1']])), { theme: 1, tint: 0 });
  assert.equal(readTabColor(new Map([['auto', '1']])), null);
});
