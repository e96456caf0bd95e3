/*
 * Checks where jumps land, how far a region grows and which cell is last, against places written
 * as cell references. The jump and region tests share one small set of filled cells. A new index
 * is built from it on each call of index(), because refill changes an index in place. The
 * last-cell test scans markup of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { filledByRow } from '../../../test/jumps.ts';
import { parseRange, parseRef, scanSheet } from '../read/sheet.ts';
import { cellRef } from '../read/view.ts';
import { type Direction, isFilled, type JumpIndex, jump, lastCell, refill, region, rowIndex } from './moves.ts';

/**
 * With the two last rows hidden, a jump that finds nothing more must step back from the edge to
 * row 1048574.
 */
const HIDDEN_ROWS = new Set([6, 1_048_575, 1_048_576]);
const HIDDEN_COLS = new Set([4]);

/** Two islands that touch at a corner, one beyond a gap, and a merged area beside them. */
const filled = 'B2 B3 B4 B5 B6 B7 C2 C4 D2 E2 D8 B20 H2'.split(' ').map(ref => parseRef(ref)!);
const index = (): JumpIndex => rowIndex(filledByRow(filled), HIDDEN_ROWS, HIDDEN_COLS, [parseRange('H2:J4')!]);

test('Ctrl+arrow lands where Excel lands', () => {
  const cases: readonly (readonly [from: string, direction: Direction, to: string])[] = [
    ['B2', 'down', 'B7'], // over the hidden row 6 and on
    ['B7', 'down', 'B20'],
    ['B20', 'down', 'B1048574'], // the last rows are hidden
    ['B20', 'up', 'B7'],
    ['B7', 'up', 'B2'],
    ['B2', 'up', 'B1'],
    ['B1', 'up', 'B1'],
    ['B1', 'down', 'B2'],
    ['B2', 'right', 'E2'], // D is hidden, filled or not
    ['E2', 'right', 'H2'], // a merged area is its first cell alone
    ['H2', 'right', 'XFD2'],
    ['A9', 'right', 'XFD9'],
    ['H2', 'left', 'E2'],
    ['D1', 'down', 'D2'],
  ];
  for (const [from, direction, to] of cases) {
    const { row, col } = parseRef(from)!;
    const found = jump(index(), row, col, direction);
    assert.equal(cellRef(found.row, found.col), to, `${from} ${direction}`);
  }
});

test('where no line is hidden, a run of filled cells is left at its end', () => {
  // With no line hidden, jump finds the end of a run by runEnd's search instead of line by line.
  // In column B, row 2 is at place 0 and row 7 at place 5, both 2 apart; row 20 at place 6 is 14
  // apart, so the run ends at 7.
  const none = new Set<number>();
  const open = rowIndex(filledByRow(filled), none, none, []);
  const cases: readonly (readonly [from: string, direction: Direction, to: string])[] = [
    ['B2', 'down', 'B7'],
    ['B4', 'up', 'B2'],
    ['B7', 'down', 'B20'],
    ['B20', 'up', 'B7'],
    ['C2', 'right', 'E2'],
    ['E2', 'left', 'B2'],
    ['C2', 'down', 'C4'],
    ['B20', 'down', 'B1048576'],
    ['A1', 'right', 'XFD1'],
  ];
  for (const [from, direction, to] of cases) {
    const { row, col } = parseRef(from)!;
    const found = jump(open, row, col, direction);
    assert.equal(cellRef(found.row, found.col), to, `${from} ${direction}`);
  }
});

test('the region round a cell takes in what touches it, corners and merged areas included', () => {
  const at = (ref: string): string => {
    const { top, left, bottom, right } = region(index(), parseRange(ref)!);
    return `${cellRef(top, left)}:${cellRef(bottom, right)}`;
  };
  assert.equal(at('C4'), 'B2:E8');
  // K5 touches J4, a corner of the merged H2:J4, which counts as filled all over because H2 is.
  assert.equal(at('K5'), 'H2:K5');
  assert.equal(at('M30'), 'M30:M30');
  // The starting cell stays in the block even when empty; A1 meets B2 at a corner and takes in the
  // rest from there.
  assert.equal(at('A1'), 'A1:E8');
});

test('a changed row is taken in without the others being read again', () => {
  const one = index();
  // Row 3 loses B and gains C and E, so column B now breaks after row 2, while column C runs from
  // 2 to 4.
  refill(one, 3, [3, 5]);
  assert.deepEqual([isFilled(one, 3, 2), isFilled(one, 3, 3), isFilled(one, 3, 5)], [false, true, true]);
  assert.deepEqual(jump(one, 2, 2, 'down'), { row: 4, col: 2 });
  assert.deepEqual(jump(one, 2, 3, 'down'), { row: 4, col: 3 });
  refill(one, 3, [2]);
  // Equality holds because columns C and E keep other filled rows; a column emptied by refill
  // would keep an empty list that a new index lacks.
  assert.deepEqual(one, index());
});

test('the last cell counts formats but not rows without cells', () => {
  const text =
    '<worksheet><sheetData><row r="2"><c r="B2"><v>1</v></c><c r="D2" s="3"/></row>' +
    '<row r="5"><c><v>1</v></c></row><row r="9"/><row r="12" s="1" customFormat="1"></row></sheetData></worksheet>';
  // Row 5 and column D come from different rows: the cell without a reference gives the row, the
  // merely formatted D2 the column.
  assert.deepEqual(lastCell(text, scanSheet(text)), { row: 5, col: 4 });
  assert.deepEqual(lastCell('<worksheet/>', scanSheet('<worksheet/>')), { row: 1, col: 1 });
  // F2 does not begin with its reference, so lastCol has to read the row's cells instead of its
  // last tag.
  const mixed = '<worksheet><sheetData><row r="2"><c r="B2"/><c s="3" r="F2"/></row></sheetData></worksheet>';
  assert.deepEqual(lastCell(mixed, scanSheet(mixed)), { row: 2, col: 6 }, 'one typed beside cells of another program');
});
