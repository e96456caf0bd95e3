/** A text cut into pieces, and the pieces that are read in ways of their own. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type CutOptions, dateIn, piecesOf, trailingMinus } from './splittext.ts';

test('a text is cut where Excel cuts it', () => {
  const at = (more: Partial<CutOptions>): CutOptions => ({ by: 'separators', ...more });
  // Quotes count only at the start of a piece, so 'x"y' keeps its mark, and an unclosed one runs
  // to the end. Of '|x' just the first character separates. The widths reduce to starts at 0, 3
  // and 100, as doubles, negatives and fractions are dropped; the start past the end gives an
  // empty piece.
  const cases: readonly (readonly [string, CutOptions, readonly string[]])[] = [
    ['a b  c', at({ space: true, runs: true }), ['a', 'b', 'c']],
    ['a b  c', at({ space: true }), ['a', 'b', '', 'c']],
    ['  a', at({ space: true, runs: true }), ['', 'a']],
    ['a,', at({ comma: true }), ['a', '']],
    ['', at({ comma: true }), ['']],
    ['"a,b",c', at({ comma: true, quote: '"' }), ['a,b', 'c']],
    ['"r"s,"5"" x"', at({ comma: true, quote: '"' }), ['rs', '5" x']],
    ['x"y,"never, closed', at({ comma: true, quote: '"' }), ['x"y', 'never, closed']],
    ['"a,b"', at({ comma: true, quote: null }), ['"a', 'b"']],
    ['a|b\tc', at({ other: '|x', tab: true }), ['a', 'b', 'c']],
    ['abcdef', { by: 'widths', widths: [100, 3, 3, -1, 1.5] }, ['abc', 'def', '']],
  ];
  for (const [text, options, pieces] of cases) assert.deepEqual(piecesOf(text, options), pieces, text);
});

test('dates in an order of their own, a minus at the end, and marks of another country', () => {
  // Piece, order and the date wanted, or null. 1900 was no leap year but 2000 was. Two-figure
  // years turn at 30, so 29 is 2029 and 30 is 1930. '0013' fails for its length alone. Without
  // separators exactly eight figures are needed, so six or nine give null.
  const dates: readonly (readonly [string, string, string | null])[] = [
    ['20/1/2', 'ymd', '2020-1-2'],
    ['29/2/1900', 'dmy', null],
    [' 29.2.2000 ', 'dmy', '2000-2-29'],
    ['1-1-29', 'dmy', '2029-1-1'],
    ['1 1 30', 'mdy', '1930-1-1'],
    ['05/0013/2020', 'dmy', null],
    ['1/2/2020', 'xyz', null],
    ...[
      ['20251231', 'ymd'],
      ['31122025', 'dmy'],
      ['12312025', 'mdy'],
      ['12202531', 'myd'],
      ['31202512', 'dym'],
      ['20253112 ', 'ydm'],
    ].map(([piece, order]) => [piece!, order!, '2025-12-31'] as const),
    ['20251331', 'ymd', null],
    ['251231', 'ymd', null],
    ['202512311', 'ymd', null],
  ];
  for (const [piece, order, wanted] of dates) {
    const date = dateIn(piece, order);
    // A null date passes through as null, which is what the refused cases expect.
    assert.equal(date && `${date.y}-${date.m}-${date.d}`, wanted, piece);
  }
  // The minus must come last and the number must start with a figure or a point, so '-3' and ',3-'
  // are refused.
  const minus = ['1,234.5-', '3-', ' .5- ', '-3', ',3-', 'x-'].map(trailingMinus);
  assert.deepEqual(minus, [-1234.5, -3, -0.5, null, null, null]);
});
