/*
 * Pins how formula texts change when lines are inserted or deleted, when a formula is read from
 * another cell or transposed, and when a block is cut and pasted within a sheet or across two.
 * Formulas go in as text, with a callback that says which sheet names are meant, and the new text
 * comes back with flags such as changed, bad and lost. The last test asks whether one text can go
 * on serving many cells.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SheetSpan } from '../formula/types.ts';
import {
  anchoredHolds,
  moveAcrossFormula,
  moveArea,
  moveFormula,
  shiftFormula,
  translateFormula,
  transposeFormula,
} from './refshift.ts';
import type { LineChange } from './types.ts';

const rows = (at: number, count: number, insert = true): LineChange => ({ axis: 'row', at, count, insert });
const cols = (at: number, count: number, insert = true): LineChange => ({ axis: 'col', at, count, insert });
/**
 * A reference without a sheet name counts as one to Data, the sheet whose lines change.
 */
const own = (sheet: SheetSpan | null) => sheet === null || sheet.from === 'Data';

test('references move with inserted and deleted lines as Excel moves them', () => {
  // An insertion at the last row of a range still grows it, one just below does not. Deleting rows
  // 1 to 3 leaves rows 4 to 10 of B2:B10, which become B1:B7. A cell pushed past row 1048576 is
  // lost, while a range ending there keeps its end.
  const cases: readonly (readonly [string, LineChange, string])[] = [
    ['SUM(B2:B10)', rows(5, 2), 'SUM(B2:B12)'],
    ['SUM(B2:B10)', rows(2, 2), 'SUM(B4:B12)'],
    ['SUM(B2:B10)', rows(10, 1), 'SUM(B2:B11)'],
    ['SUM(B2:B10)', rows(11, 1), 'SUM(B2:B10)'],
    ['SUM(B2:B10)', rows(5, 3, false), 'SUM(B2:B7)'],
    ['SUM(B2:B10)', rows(3, 8, false), 'SUM(B2:B2)'],
    ['SUM(B2:B10)', rows(1, 3, false), 'SUM(B1:B7)'],
    ['SUM(Data!B2:B10)', rows(2, 9, false), 'SUM(Data!#REF!)'],
    ['$A$5+A5+C:C+3:5+Data!$A5#', rows(3, 2), '$A$7+A7+C:C+5:7+Data!$A7#'],
    ['3:5', rows(3, 3, false), '#REF!'],
    ['SUM(A1:A1048576)+A9', rows(1, 1), 'SUM(A1:A1048576)+A10'],
    ['A1048576+SUM(A2:A1048576)', rows(3, 1), '#REF!+SUM(A2:A1048576)'],
    ['Other!A9+Jan:Mar!A9+[1]Data!A9+"A9"+A9_x', rows(3, 1), 'Other!A9+Jan:Mar!A9+[1]Data!A9+"A9"+A9_x'],
    ['C1+$C:D+3:5', cols(3, 1), 'D1+$D:E+3:5'],
    ['C1+D1', cols(3, 1, false), '#REF!+C1'],
  ];
  for (const [text, change, now] of cases) {
    const answer = shiftFormula(text, change, own);
    assert.equal(answer.text, now);
    assert.equal(answer.changed, now !== text);
    assert.equal(answer.lost, now.includes('#REF!'));
  }
  assert.deepEqual(shiftFormula('SUM(A9', rows(1, 1), own), { text: 'SUM(A9', changed: false, bad: true, lost: false });
  // An area of kind sheet outlives the deletion of all nine rows it covers, and keeps its bottom.
  assert.deepEqual(moveArea({ top: 1, left: 1, bottom: 9, right: 9, kind: 'sheet' }, rows(1, 9, false))?.bottom, 9);
});

test('a formula is read from another cell, and with rows and columns swapped', () => {
  const moved = (text: string, dr: number, dc: number) => translateFormula(text, dr, dc).text;
  assert.equal(moved('a1+$B$2+Other!C:C', 2, 1), 'B3+$B$2+Other!D:D');
  // A move by nothing leaves the text as typed, small letters included; a real move writes a1 in
  // capitals.
  assert.equal(moved('a1', 0, 0), 'a1');
  assert.equal(moved('Data!A1+B2', -1, 0), 'Data!#REF!+B1');
  // One edge fixed, the other moved off the sheet.
  assert.equal(moved('SUM(A$5:A2)', -3, 0), 'SUM(#REF!)');
  // A fixed edge that the other one passes is the first from then on, and the last again on the way back.
  for (const [text, dr, dc, now] of [
    ['SUM(A1:A$3)', 3, 0, 'SUM(A$3:A4)'],
    ['SUM($B5:C$9)', 7, 2, 'SUM($B$9:E12)'],
    ['SUM(Two!A$1:$C2)', 0, 5, 'SUM(Two!$C$1:F2)'],
    ['SUM(1:$3)+SUM(A:$C)', 3, 3, 'SUM($3:4)+SUM($C:D)'],
  ] as const) {
    assert.equal(moved(text, dr, dc), now);
    // Moved 3 down, A1:A$3 has the edges 4 and $3, which are swapped with their dollar signs to
    // A$3:A4. Moving back swaps them again, so the first text must return exactly.
    assert.equal(moved(now, -dr, -dc), text);
  }

  const from = { row: 2, col: 3 };
  const to = { row: 42, col: 12 };
  // Offsets from C2 are swapped and counted from L42: A2 lies two columns to the left, so it
  // becomes two rows up, L40.
  assert.equal(transposeFormula('A2*B2', from, to).text, 'L40*L41');
  assert.equal(transposeFormula('SUM(A2:B3)+$A$1', from, to).text, 'SUM(L40:M41)+$A$1');
  // A whole column, or a reference with only one part fixed, cannot be turned, and then the whole
  // formula stays, even the A2 that could be.
  for (const text of ['A2+C:C', 'B3+A$1']) {
    assert.deepEqual(transposeFormula(text, from, to), { text, bad: false, mixed: true });
  }
});

test('references follow a block that is cut and pasted', () => {
  const block = { top: 2, left: 1, bottom: 3, right: 1 };
  const move = { from: block, dr: 0, dc: 2 };
  const at = (text: string) => moveFormula(text, move, own);
  assert.equal(at('$A$2+SUM(A2:A3)+SUM(A2:A6)').text, '$C$2+SUM(C2:C3)+SUM(A2:A6)');
  // C3 lies where the block lands, so what it named is overwritten; C4 is just below.
  assert.deepEqual(at('C3+C4'), { text: '#REF!+C4', changed: true, bad: false, lost: true });

  // The block A2:A3 goes from Src to A12:A13 of Dst. With `moved` the formula goes along, so its
  // bare names then mean Dst, and what stayed behind needs the Src prefix.
  const across = (text: string, moved: boolean, from = block) =>
    moveAcrossFormula(
      text,
      { from, dr: 10, dc: 0 },
      {
        at: sheet => (sheet === null || sheet.from === 'Src' ? 'src' : sheet.from === 'Dst' ? 'dst' : null),
        moved,
        srcPrefix: 'Src!',
        dstPrefix: 'Dst!',
      },
    );
  // A range cut at its end shrinks to what the formula's own sheet holds: A4:A6 for one that
  // stays, and A12:A13 for one that moves, as the next check shows.
  assert.equal(across('SUM(A2:A6)+A2', false).text, 'SUM(A4:A6)+Dst!A12');
  assert.equal(across('SUM(A2:A6)+A2+B9+Src!A3', true).text, 'SUM(A12:A13)+A12+Src!B9+Dst!A13');
  assert.equal(across('Dst!A12+Dst!A14', false).text, 'Dst!#REF!+Dst!A14');
  // Whole columns and rows stay where they are, and who went goes on reading them there.
  assert.equal(across('SUM(A:A)+SUM(2:3)+SUM(Dst!B:B)', true).text, 'SUM(Src!A:A)+SUM(Src!2:3)+SUM(Dst!B:B)');
  assert.equal(across('SUM(A:A)+SUM(2:3)', false).text, 'SUM(A:A)+SUM(2:3)');
  const column = { top: 1, left: 2, bottom: 1_048_576, right: 2 };
  const lines = { from: column, dr: 0, dc: 3 };
  // B moves to E, so a reference to the old E is lost. $A:B reaches beyond the block and stays.
  assert.equal(
    moveFormula('SUM(B:B)+SUM($A:B)+B7+SUM(1:1)+SUM(E:E)', lines, own).text,
    'SUM(E:E)+SUM($A:B)+E7+SUM(1:1)+SUM(#REF!)',
  );
  const split = across('A2+SUM(A1:A6)', false);
  // Taking rows 2 and 3 out of A1:A6 leaves A1 and A4:A6, which no single range can name, so the
  // whole text stays, A2 included.
  assert.deepEqual([split.split, split.text], [true, 'A2+SUM(A1:A6)']);
});

test('one text is held for many cells only while it can say what each of them means', () => {
  const anchor = { row: 1, col: 2 };
  const members = [{ top: 1, left: 2, bottom: 1_000_000, right: 2 }];
  const holds = (text: string, change: LineChange, here = true) =>
    anchoredHolds(text, anchor, members, change, own, here);
  assert.ok(holds('A1>0', rows(500, 2)), 'what stands beside moves along');
  // B499 reads A500, which the insertion moves to A502, while B498 still reads the row right below
  // it.
  assert.ok(!holds('A2>0', rows(500, 2)), 'one cell would read past the new rows');
  assert.ok(!holds('A2>0', rows(500, 2, false)));
  // These read the same from every member: a fixed cell above the change, a whole column, and
  // another sheet.
  assert.ok(holds('$A$7>0', rows(500, 2)) && holds('C:C', rows(5, 1)) && holds('Other!A9', rows(5, 1)));
  assert.ok(!holds('Data!A1>0', rows(500, 2), false), 'the members stay where they are');
  assert.ok(!holds('SUM(A1', rows(500, 2)), 'it cannot be read');
});
