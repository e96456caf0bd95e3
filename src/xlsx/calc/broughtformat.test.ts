/*
 * Parses formula texts and checks which format id autoFormat draws from each tree, with a small
 * map standing in for cells.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parse } from '../formula/parser.ts';
import { autoFormat } from './broughtformat.ts';

test('a General cell takes the format its formula brings', () => {
  // Keyed by row: the lookup takes a reference's first row alone, so A3:A9 counts as row 3, whose
  // id 0 gives way to A1's 10.
  const formats = new Map([
    [1, { id: 10, date: false }],
    [2, { id: 14, date: true }],
    [3, { id: 0, date: false }],
    [4, { id: 20, date: false }],
  ]);
  // A date less a date brings null, but A2-A4 keeps 14, since row 4 is not marked as a date.
  const cases: readonly (readonly [string, number | null])[] = [
    ['A1', 10],
    ['A3', null],
    ['A2+1', 14],
    ['1+A3+A2', 14],
    ['A2-A2', null],
    ['A4-A4-A4', 20],
    ['A2-A4', 14],
    ['A1*A1', null],
    ['-A2', null],
    ['-PV(1,2,3)', 8],
    ['ROUND(PMT(1,2,3),2)', 8],
    ['MAX(PV(1,2,3))', 8],
    ['MAX(PV(1,2,3),1)', null],
    ['MAX(A2)', null],
    ['SUM(A3:A9,A1)', 10],
    ['TODAY()', 14],
    ['TIME(1,2,3)', 18],
    ['IF(A1,A2)', null],
  ];
  for (const [text, id] of cases) {
    const parsed = parse(text);
    assert.ok(parsed.ok);
    assert.equal(
      autoFormat(parsed.ast, ref => (ref.t === 'ref' ? (formats.get(ref.top) ?? null) : null)),
      id,
      text,
    );
  }
});
