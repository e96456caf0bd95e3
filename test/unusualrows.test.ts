/**
 * Rows that another program wrote its own way, far from a sheet's first and last ones: a change that is accepted is saved,
 * shows the same once the workbook is opened again, and goes back to the opened bytes.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Session } from '../src/main/session/index.ts';
import { sheetRows } from '../src/main/sheets/index.ts';
import { blockNamed, cellNamed } from './places.ts';
import { why } from './refusals.ts';
import { bytesOf, folderFor, sessionOver } from './session.ts';

/**
 * The row under a prefix binds `x` to this same namespace, which is what makes `x:row` and `x:c`
 * the same elements as the plain `row` and `c` around them.
 */
const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
/** The row written otherwise; as many stand after it as before. */
const ODD = 150;

/**
 * The stored answer is worked out along with the formula so that the two agree: row 7 holds 7,
 * then `A7*2` with 14, then 1.
 */
const usual = (row: number): string =>
  `<row r="${row}"><c r="A${row}"><v>${row}</v></c><c r="B${row}"><f>A${row}*2</f><v>${2 * row}</v></c><c r="C${row}"><v>1</v></c></row>`;

/**
 * Rows 1 to 300 with `odd` in place of row 150. `first` changes only how long row 1 is, and so how
 * far into the sheet's text every later row begins.
 */
function bookWith(odd: string, first = 1): Uint8Array {
  const rows = Array.from({ length: 2 * ODD }, (_, at) => (at + 1 === ODD ? odd : usual(at + 1)));
  // This replaces the usual first row whole, so B1 and C1 are empty.
  rows[0] = `<row r="1"><c r="A1"><v>${first}</v></c></row>`;
  const sheet = `<worksheet xmlns="${MAIN}"><sheetData>${rows.join('')}</sheetData></worksheet>`;
  // The second sheet reads the odd row's formula cell, so a change that moves B150 must also be
  // followed from there. Its stored answer, 300, is what `A150*2` gives.
  return bytesOf({ One: sheet, Two: { A1: [`=One!B${ODD}`, 2 * ODD] } });
}

/**
 * Each way says the same: 150 in A150, and `A150*2` with the answer 300 in B150. A row or cell
 * that leaves out its address takes the place after the one before it, so a row without a number
 * is row 150 only because 149 rows stand before it. The numbers are written out here and must be
 * changed together with `ODD`.
 */
const WAYS: { readonly [way: string]: string } = {
  'without addresses': '<row r="150"><c><v>150</v></c><c t="n"><f>A150*2</f><v>300</v></c></row>',
  'without a number': '<row><c r="A150"><v>150</v></c><c r="B150"><f>A150*2</f><v>300</v></c></row>',
  'with some addresses': '<row><c r="A150"><v>150</v></c><c><f>A150*2</f><v>300</v></c></row>',
  'beside comments': '<!-- a --><row r="150"><c><v>150</v></c><!-- b --><c r="B150"><f>A150*2</f><v>300</v></c></row>',
  'with a comment before a formula':
    '<row r="150"><c r="A150"><v>150</v></c><c r="B150"><!-- twice --> <f>A150*2</f><v>300</v></c></row>',
  'with zeros before its number':
    '<row r="0150"><c r="A150"><v>150</v></c><c r="B150"><f>A150*2</f><v>300</v></c></row>',
  'in another order':
    "<row ht='15'\n r = '150' ><c t=\"n\" r='a150'><v>150</v></c>\n<c  s='0' r=\"B150\"><f >A150*2</f><v>300</v></c></row>",
  'under a prefix': `<x:row xmlns:x="${MAIN}" r="150"><x:c><x:v>150</x:v></x:c><x:c r="B150"><x:f>A150*2</x:f><x:v>300</x:v></x:c></x:row>`,
};

type Made = { readonly ok: boolean; readonly why?: string };

/**
 * Each change is made on sheet 0, the one with the odd row. For `shiftLines`, the last argument
 * tells putting in (true) from taking out (false): a row put in at 3 moves row 150 to 151, while
 * one put in at 151 leaves it where it is.
 */
const CHANGES: { readonly [what: string]: (session: Session) => Made } = {
  'a row put in above': session => session.shiftLines(0, 'row', 3, 1, true),
  'one taken out above': session => session.shiftLines(0, 'row', 3, 1, false),
  'one put in under it': session => session.shiftLines(0, 'row', ODD + 1, 1, true),
  'a column put in': session => session.shiftLines(0, 'col', 2, 1, true),
  'a column taken out': session => session.shiftLines(0, 'col', 3, 1, false),
  'a value typed into it': session => session.type(0, cellNamed(`A${ODD}`), '7'),
  'a sort': session =>
    session.sort(0, blockNamed('A2:C300'), {
      keys: [{ at: 1, descending: true }],
      headings: false,
      matchCase: false,
      across: false,
    }),
  'cells moved': session => session.drag(0, blockNamed(`A${ODD}:B${ODD}`), blockNamed('D9:E9')),
  'the sheet copied': session => session.copySheet(0),
};

/**
 * One row more than the book has is read, since a row put in pushes row 300 to 301. Blank texts
 * are dropped, so an empty cell and a missing one compare as equal. Going over all sheets takes in
 * a copied one as well.
 */
const screen = ({ prep }: Session): readonly string[] =>
  prep.book.sheets.flatMap(({ index, name }) =>
    sheetRows(prep, index, 1, 2 * ODD + 1).flatMap(([row, cells]) =>
      cells.flatMap(([col, , text]) => (text === '' ? [] : `${name} ${row}:${col} ${text}`)),
    ),
  );

/** What the change made of the workbook is what its file says, and nothing of it is left once it is undone. */
function savedAndBack(folder: string, bytes: Uint8Array, make: (session: Session) => Made, where: string): void {
  const path = join(folder, 'Rows.xlsx');
  const session = sessionOver(path, bytes);
  const made = make(session);
  assert.ok(made.ok, `${where}: ${made.why}`);
  const saved = session.save();
  assert.ok(saved.saved, `${where}: ${saved.says}`);
  // The saved bytes are opened under a second name, so the first session keeps its own file and
  // can still undo afterwards.
  const again = sessionOver(join(folder, 'Again.xlsx'), readFileSync(path));
  assert.deepEqual(screen(again), screen(session), where);
  assert.ok(session.undoAll().ok, where);
  assert.ok(session.save().saved, where);
  // Comparing bytes asks more than comparing what is shown: an odd row put back in the usual
  // spelling would look the same and still fail here.
  assert.ok(Buffer.from(bytes).equals(readFileSync(path)), `${where}: undone, other bytes are left`);
}

for (const [way, odd] of Object.entries(WAYS)) {
  test(`a row ${way} takes every change, and all is saved`, t => {
    const folder = folderFor(t);
    // The book is built afresh for each change, so none of them starts from what another left.
    for (const [what, make] of Object.entries(CHANGES)) savedAndBack(folder, bookWith(odd), make, what);
  });
}

test('cells without addresses are saved wherever the rows above them end', t => {
  const folder = folderFor(t);
  const [odd, putIn] = [WAYS['without addresses']!, CHANGES['a row put in above']!];
  // `10 ** digits` is written with one more character each time, from 10 to 10000000000000000, so
  // the odd row is tried at sixteen successive distances from the start of the sheet.
  for (let digits = 1; digits <= 16; digits++)
    savedAndBack(folder, bookWith(odd, 10 ** digits), putIn, `${digits} digits above`);
});

test('lines put in or taken out move what other sheets read, whatever stands before a formula there, or are refused at once', t => {
  const folder = folderFor(t);
  // What stands between a cell's opening tag and its formula, and whether a change that has to
  // rewrite that formula is accepted.
  const befores: { readonly [before: string]: boolean } = {
    '': true,
    '<!-- the last -->': true,
    '<is><t>3</t></is>': true,
    '<extLst><ext uri="f"/></extLst>': true,
    // No reader can be relied on to take this for a cell's answer.
    '<v>3</v>': false,
  };
  for (const [before, isTaken] of Object.entries(befores)) {
    const cell = (col: string, formula: string) =>
      `<c r="${col}1"${before.startsWith('<is>') ? ' t="inlineStr"' : ''}>${before}<f>${formula}</f></c>`;
    // One formula reads a single cell and the other a range, as the two follow a change
    // differently: with column B taken out, `One!C1` becomes `One!B1` and `One!A1:C1` shrinks to
    // `One!A1:B1`.
    const row = `<row r="1">${cell('A', 'One!C1')}${cell('B', 'SUM(One!A1:C1)')}</row>`;
    const bytes = bytesOf({
      One: { A1: 1, B1: 2, C1: 3 },
      Two: `<worksheet xmlns="${MAIN}"><sheetData>${row}</sheetData></worksheet>`,
    });
    // Each of these touches what both formulas read. Taking out column 3 removes the very cell
    // that the first one names, while the range only gets shorter.
    for (const [axis, at, insert] of [
      ['col', 2, false],
      ['col', 3, false],
      ['col', 2, true],
      ['row', 1, true],
    ] as const) {
      const where = `${before} ${axis} ${at} ${insert}`;
      const make = (session: Session): Made => session.shiftLines(0, axis, at, 1, insert);
      // The refusal has to name row 1 of "Two", although the change was asked for on "One". A
      // change that is accepted gives no reason, and the empty text then fails the match.
      if (isTaken) savedAndBack(folder, bytes, make, where);
      else
        assert.match(
          why(make(sessionOver(join(folder, 'Rows.xlsx'), bytes))) ?? '',
          /^Row 1 of "Two" was written/,
          where,
        );
    }
  }
});
