/** Sift buttons, their menus and the rows they keep in sight, from the page's calls to the saved file and back. */

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { type MadeSheet, sheetXml } from '../../../../test/book.ts';
import { blockNamed, cellNamed } from '../../../../test/places.ts';
import { why } from '../../../../test/refusals.ts';
import { folderFor, madeSession, sessionOver, shown } from '../../../../test/session.ts';
import { tableOn, tableSheet } from '../../../../test/tables.ts';
import { positionOf } from '../addresses.ts';
import type { Session } from '../index.ts';

/**
 * The amounts are powers of two, so a subtotal tells exactly which rows were counted: 37 can only
 * be 1 + 4 + 32, rows 2, 4 and 7. A4 differs from A2 in its capital alone, and A6 is left out so
 * that the column has a blank inside the block.
 */
const LIST: MadeSheet = {
  ...{ A1: 'Land', A2: 'France', A3: 'Spain', A4: 'france', A5: 'Italy', A7: 'France' },
  ...{ B1: 'Sum', B2: 1, B3: 2, B4: 4, B5: 8, B6: 16, B7: 32, D1: ['=SUBTOTAL(9,B2:B7)', 63] },
};

/**
 * Takes the position of a sheet, not its key, and gives row numbers counted from 1. A sheet that
 * isn't there gives an empty list, the same as one with nothing hidden.
 */
const hiddenOf = (session: Session, sheet = 0): readonly number[] =>
  (session.prep.reader.sheet(sheet)?.rows ?? []).filter(row => row.hidden).map(row => row.r);

/**
 * The choice that ticking values in a menu makes. Blank cells stay in sight only where the second
 * argument asks for them.
 */
const picked = (values: readonly string[], blank = false) => ({ kind: 'values', values, dates: [], blank }) as const;

/**
 * The workbook part as the rail holds it now, or an empty text while no change has touched it, so
 * a match against it fails instead of throwing.
 */
const workbookOf = (session: Session): string => session.rail?.parts().get('xl/workbook.xml')?.text() ?? '';

// Follows one list through the whole round: buttons, menu, two sifted columns, a save, then undo
// down to nothing. Each step builds on the one before, so the order matters.
test('a block is sifted by its columns, saved, opened again the same and given back', t => {
  const session = madeSession(t, { List: LIST });
  // One cell is enough to find the block. Row 6 belongs to it though A6 is empty, because B6 holds
  // 16, and D1 stays outside because column C is empty.
  assert.partialDeepStrictEqual(session.siftButtons(0, blockNamed('B3')), { ok: true, buttons: true, area: 'A1:B7' });
  assert.deepEqual(session.siftsOn(0), [{ area: { top: 1, left: 1, bottom: 7, right: 2 }, target: null, sifted: [] }]);
  // The blank A6 isn't an item but sets the blanks flag, and "france" in A4 is listed under the
  // spelling met first, in A2.
  assert.partialDeepStrictEqual(session.siftMenu(0, cellNamed('A1')), {
    heading: 'Land',
    items: [{ text: 'France' }, { text: 'Italy' }, { text: 'Spain' }],
    blanks: true,
    kind: 'text',
    current: null,
    cannot: null,
  });

  // Capitals make no difference: rows 2, 4 and 7 stay. Rows 3, 5 and 6 go, and the subtotal falls
  // from 63 to 1 + 4 + 32 = 37.
  assert.partialDeepStrictEqual(session.siftColumn(0, cellNamed('A1'), picked(['France'])), { ok: true, hidden: 3 });
  assert.deepEqual(hiddenOf(session), [3, 5, 6]);
  assert.equal(shown(session, 'D1'), '37');
  // The top two are counted over the whole column, not over the rows that column A leaves. They
  // are 16 and 32 in rows 6 and 7; row 6 is hidden by its blank in A, so one row stays and five
  // go. Counted over rows 2, 4 and 7, two rows would have stayed.
  const top = { kind: 'top', top: true, percent: false, val: 2 } as const;
  assert.partialDeepStrictEqual(session.siftColumn(0, cellNamed('B1'), top), { ok: true, hidden: 5 });
  // Columns are numbered from the left edge of the sift, starting at 0.
  assert.deepEqual(session.siftsOn(0)[0]?.sifted, [0, 1]);
  // Three calls have been made by now, yet the list of changes shows them as one, for the sift as
  // a whole.
  assert.deepEqual(
    session.changes().map(({ ref, what }) => [ref, what]),
    [['A1:B7', 'Sifted']],
  );
  // A sift on a sheet also needs a hidden defined name in the workbook, tied to the sheet by its
  // position.
  assert.match(
    workbookOf(session),
    /<definedName name="_xlnm._FilterDatabase" localSheetId="0" hidden="1">List!\$A\$1:\$B\$7</,
  );
  assert.equal(session.save().saved, true);

  // Though the list shows one change, undoing it takes back just the last step: the top two go and
  // the choice of France stands again. Redo brings the five hidden rows back.
  const id = session.changes()[0]!.id;
  assert.equal(why(session.undo(id)), null);
  assert.deepEqual(hiddenOf(session), [3, 5, 6], 'the sift that stood before');
  assert.equal(why(session.redo()), null);
  assert.equal(hiddenOf(session).length, 5);
  // The id is read afresh on every turn, since an undo can leave an earlier state of the same
  // change at the head of the list. At the end no part may differ from the opened file, so the
  // rail holds none.
  while (session.changes()[0]) assert.equal(why(session.undo(session.changes()[0]!.id)), null);
  assert.deepEqual([hiddenOf(session), session.rail?.parts().size], [[], 0]);
});

// Sheets made in the session have no part in the opened file, so their hidden rows must reach the
// formulas as those of a file's own sheet do.
test('a subtotal on a sheet added here leaves out what its sift keeps back', t => {
  const session = madeSession(t, { List: LIST });
  session.addSheet(0);
  session.copySheet(0);
  // Sheets made here go by keys of their own, in the order they were made, while a sheet of the
  // file goes by its number.
  const [added, copied] = ['n1', 'n2'] as const;
  for (const [at, text] of ['Sum', '1', '2', '4'].entries()) session.type(added, cellNamed(`A${at + 1}`), text);
  // Both sheets keep 1 and 4, in rows 2 and 4, so both subtotals must come to 5. The lists differ:
  // one was typed in column A, the other came with the copy and is sifted by column B.
  for (const [sheet, ref, cell] of [
    [added, 'A1', 'C1'],
    [copied, 'B1', 'D1'],
  ] as const) {
    session.siftButtons(sheet, blockNamed(ref));
    assert.partialDeepStrictEqual(session.siftColumn(sheet, cellNamed(ref), picked(['1', '4'])), { ok: true });
    // Here the formula is typed after the sift, so it meets rows already hidden. The copy brought
    // its formula along, and that one must be worked out again when the sift changes.
    if (sheet === added) assert.equal(why(session.type(sheet, cellNamed(cell), '=SUBTOTAL(9,A2:A4)')), null);
    // A cell is shown by the position of its sheet, so the key has to be turned into one first.
    assert.equal(shown(session, cell, positionOf(session, sheet)), '5');
  }
  // Sifting the copy must leave the sheet it was made from alone.
  assert.equal(shown(session, 'D1'), '63');
});

test('a sift cleared and its buttons taken off leave the sheet as it was opened', t => {
  const session = madeSession(t, { List: LIST });
  session.siftButtons(0, blockNamed('A1:B7'));
  // No value and only the blanks: row 6 alone stays.
  session.siftColumn(0, cellNamed('A1'), picked([], true));
  assert.deepEqual(hiddenOf(session), [2, 3, 4, 5, 7]);
  assert.partialDeepStrictEqual(session.siftClear(0, cellNamed('A1')), { ok: true, hidden: 0 });
  // With the sift gone, what is left of the change is the buttons, and its name says so.
  assert.equal(session.changes()[0]?.what, 'Sift buttons put on');
  // D1 lies outside the block. A sheet has one sift of its own, so while that is on, the call
  // takes it off wherever the chosen cells are.
  assert.partialDeepStrictEqual(session.siftButtons(0, blockNamed('D1')), { ok: true, buttons: false });
  // The sheet part is back to what was opened and drops out of the changed parts. Only the
  // workbook, with the defined name, still differs.
  assert.deepEqual([...(session.rail?.parts().keys() ?? [])], ['xl/workbook.xml'], 'its name stays, as in Excel');
  assert.equal(session.save().saved, true);
  assert.equal(why(session.siftMenu(0, cellNamed('A1'))), 'There is no sift button here.');
  assert.equal(why(session.siftClear(0, cellNamed('A1'))), 'Nothing here is sifted.');
});

// The reference in the file must be read as plain A1:B7, or the sift would not be found by its
// cells or move with them.
test('a sift whose block is written with dollar signs is one like any other', t => {
  const sift =
    '<autoFilter ref="$A$1:$B$7"><filterColumn colId="0"><filters><filter val="Spain"/></filters></filterColumn></autoFilter>';
  // The file is made as if already sifted: only row 3, Spain, shows, and the subtotal is stored as
  // its amount, 2.
  const session = madeSession(t, { List: sheetXml({ ...LIST, D1: ['=SUBTOTAL(9,B2:B7)', 2] }, sift, [2, 4, 5, 6, 7]) });
  assert.deepEqual(session.siftsOn(0), [{ area: { top: 1, left: 1, bottom: 7, right: 2 }, target: null, sifted: [0] }]);
  // A column goes in before A, so the block moves to B1:C7 and is written back without dollar
  // signs. The sifted column is still number 0 but is now reached through B1.
  assert.equal(why(session.shiftLines(0, 'col', 1, 1, true)), null);
  assert.match(session.rail!.parts().get('xl/worksheets/sheet1.xml')!.text(), /<autoFilter ref="B1:C7">/);
  // A choice of null lifts the sift from that one column.
  assert.partialDeepStrictEqual(session.siftColumn(0, cellNamed('B1'), null), { ok: true, hidden: 0 });
  assert.deepEqual(hiddenOf(session), []);
  assert.equal(session.save().saved, true);
});

// Row 4 is hidden by hand first and then meets the sift, since its text is "france". Clearing
// shows it too, and switching the buttons later must not bring any hidden row back.
test('rows that a sift hid show for good once it is cleared, whatever becomes of its buttons', t => {
  const hide = (session: Session) => assert.equal(why(session.rows(0, blockNamed('A4'), { hidden: true })), null);
  const sift = (session: Session) => {
    session.siftButtons(0, blockNamed('A1:B7'));
    session.siftColumn(0, cellNamed('A1'), picked(['France']));
  };
  // Saves and opens the written bytes as a new session, in a folder of its own, so nothing held in
  // memory can help.
  const opened = (made: Session) => {
    assert.equal(made.save().saved, true);
    return sessionOver(join(folderFor(t), 'Again.xlsx'), readFileSync(made.path));
  };
  for (const saved of [false, true]) {
    const made = madeSession(t, { List: LIST });
    hide(made);
    sift(made);
    const session = saved ? opened(made) : made;
    assert.equal(why(session.siftClear(0, cellNamed('A1'))), null);
    // The buttons are still on after the clearing, so the same call first takes them off, then
    // puts them on, then takes them off again.
    for (const step of ['taken off', 'put on', 'taken off again']) {
      assert.equal(why(session.siftButtons(0, blockNamed('A1'))), null, step);
      assert.deepEqual(hiddenOf(session), [], `${step}, ${saved ? 'saved' : 'not saved'} before`);
    }
    assert.equal(session.save().saved, true);
  }
});

// Telling whether two texts are equal needs no alphabetical order, so picking values works for
// every text here. Comparing by greater or less does need one.
test('texts of every alphabet are sifted; only an order that nobody knows is refused, by the character', t => {
  const session = madeSession(t, { List: { A1: 'Word', A2: 'Łódź', A3: 'Москва', A4: 'm²', A5: '々', A6: 'łódź' } });
  session.siftButtons(0, blockNamed('A1:A6'));
  // "Łódź" also keeps "łódź" in A6, so three of the five rows go. Each other word stands once and
  // hides four.
  for (const [word, hidden] of [
    ['Łódź', 3],
    ['Москва', 4],
    ['m²', 4],
    ['々', 4],
  ] as const) {
    assert.partialDeepStrictEqual(session.siftColumn(0, cellNamed('A1'), picked([word])), { ok: true, hidden }, word);
  }
  // Every text in the column has to be placed before or after "b". The refusal names the character
  // that has no known place, so a person can find the cell.
  const above = { kind: 'custom', and: false, conditions: [{ op: 'greaterThan', val: 'b' }] } as const;
  assert.match(
    why(session.siftColumn(0, cellNamed('A1'), above)) ?? '',
    /^This list cannot be sifted so yet: .* text with "々"/,
  );
});

test("a file's sift keeps what nobody changed, and one that cannot be worked out refuses only a further one", t => {
  // A kind of sift that can be carried along and cleared, but whose rows can't be worked out here.
  const quarter = '<filterColumn colId="1"><dynamicFilter type="Q3"/></filterColumn>';
  // Row 3 is hidden in each file made here, and the uid and the sort state are there to see
  // whether a change keeps them.
  const open = (columns: string): Session => {
    const filter = `<autoFilter ref="A1:B7" uid="{1}">${columns}<sortState ref="A2:B7"/></autoFilter>`;
    return madeSession(t, { List: sheetXml({ ...LIST, D1: 'x' }, filter, [3]) });
  };
  const session = open(quarter);
  const says = 'A column of this sift keeps something this app cannot work out yet. Change it in Excel.';
  // The menu of column A still opens, with the reason it can't be used, because the trouble lies
  // in column B.
  assert.partialDeepStrictEqual(session.siftMenu(0, cellNamed('A1')), { ok: true, cannot: says, sifted: [1] });
  // The hidden rows depend on all columns together, so one that can't be worked out stops a choice
  // in another. The refusal comes before anything is written.
  assert.equal(why(session.siftColumn(0, cellNamed('A1'), picked(['Spain']))), says);
  assert.equal(session.rail?.parts().size, 0);
  // Clearing drops the column that can't be worked out, so nothing about it needs to be known.
  assert.partialDeepStrictEqual(session.siftClear(0, cellNamed('A1')), { ok: true });
  assert.deepEqual([hiddenOf(session), session.changes()[0]?.what], [[], 'Sift cleared: every row showing']);

  const idle = open('');
  // The first call takes the file's buttons off and the second puts them on. No column was sifted,
  // so the change isn't called a clearing.
  for (const range of ['A1', 'A1:A7']) assert.equal(why(idle.siftButtons(0, blockNamed(range))), null);
  assert.equal(idle.changes()[0]?.what, 'Sift buttons put on', 'there was nothing to clear');
  const used = open('');
  // Sifting and clearing on buttons that came with the file is named as a clearing. On buttons put
  // on in the session it would read as putting them on.
  assert.ok(used.siftColumn(0, cellNamed('A1'), picked(['Spain'])).ok && used.siftClear(0, cellNamed('A1')).ok);
  assert.equal(used.changes()[0]?.what, 'Sift cleared: every row showing', 'the buttons are the file’s own');

  // A column that holds no rows back but hides its button. It must outlive a sift on the other
  // column.
  const own = '<filterColumn colId="1" hiddenButton="1"/>';
  const kept = open(own);
  assert.partialDeepStrictEqual(kept.siftColumn(0, cellNamed('A1'), picked(['Spain'])), { ok: true, hidden: 5 });
  const written = kept.rail?.parts().get('xl/worksheets/sheet1.xml')?.text() ?? '';
  assert.match(written, /<sheetPr filterMode="1"\/>/);
  // The new column is written before the kept one, in the order of their numbers, and everything
  // else inside the element stands as it was.
  assert.ok(
    written.includes(
      `<autoFilter ref="A1:B7" uid="{1}"><filterColumn colId="0"><filters><filter val="Spain"/></filters></filterColumn>${own}<sortState ref="A2:B7"/></autoFilter>`,
    ),
  );
  assert.equal(kept.save().saved, true);
});

/**
 * Row 7 is the totals row, so the sift of the table ends one row earlier, at B6.
 */
const TABLE =
  '<table id="1" name="T" displayName="T" ref="A1:B7" totalsRowCount="1"><autoFilter ref="A1:B6"/><tableColumns count="2"><tableColumn id="1" name="Land"/><tableColumn id="2" name="Sum"/></tableColumns></table>';

const withTable = (t: TestContext, table = TABLE): Session =>
  madeSession(t, { List: tableSheet(LIST) }, tableOn(table));

// What is typed goes through the same reading as a cell's text, but the file keeps a bare number,
// which depends on no date or currency format.
test('a day or an amount to compare with is typed as in a cell, kept as its number and shown as typed', t => {
  const session = madeSession(t, { List: {} });
  const cells = {
    A: ['Bought', '8/1/2014', '9/18/2018', '9/20/2019'],
    B: ['Price', '5', '1,250', '20%'],
    C: ['Code', '1/2', 'x', 'y'],
  };
  // The apostrophe keeps the codes as text. Without it "1/2" could be taken for a date, and the
  // last case rests on a column of words.
  for (const [col, texts] of Object.entries(cells)) {
    for (const [at, text] of texts.entries())
      session.type(0, cellNamed(`${col}${at + 1}`), col === 'C' ? `'${text}` : text);
  }
  session.siftButtons(0, blockNamed('A1:C4'));
  // Each row holds the heading, the operator, what is typed, the rows that must go and what the
  // file keeps. "$1,000.00" becomes 1000 and hides just 1,250, while "1/2" stays as typed because
  // its column holds words.
  const cases: readonly (readonly [string, string, string, readonly number[], RegExp])[] = [
    ['A1', 'greaterThanOrEqual', '9/18/2018', [2], /val="43361"/],
    ['A1', 'equal', '9/20/2019', [2, 3], /val="43728"/],
    ['B1', 'lessThan', '$1,000.00', [3], /val="1000"/],
    ['C1', 'equal', '1/2', [3, 4], /val="1\/2"/],
  ];
  for (const [ref, op, val, hidden, kept] of cases) {
    const asked = { kind: 'custom', and: true, conditions: [{ op, val }] } as const;
    assert.partialDeepStrictEqual(session.siftColumn(0, cellNamed(ref), asked), { ok: true });
    assert.deepEqual(hiddenOf(session), hidden, `${op} ${val}`);
    assert.match(session.rail?.parts().get('xl/worksheets/sheet1.xml')?.text() ?? '', kept);
    // The menu turns 43361 back into 9/18/2018. Only a column of dates gets this, so the amount is
    // not asked for here.
    if (ref === 'A1') assert.partialDeepStrictEqual(session.siftMenu(0, cellNamed(ref)), { current: asked });
    // Without this the next column would be sifted on top of this one, and both would hide rows.
    session.siftClear(0, cellNamed(ref));
  }
});

// Checks that a subtotal lets go of a sift that is over: its range moves with the deleted column
// and it goes on following the cells, in the same session and in the file opened again.
test('the column that a list was sifted by can go once the sift is cleared, with a subtotal over the list', t => {
  const made = madeSession(t, { List: { ...LIST, D1: ['=SUBTOTAL(9,B2:C7)', 63] } });
  made.siftButtons(0, blockNamed('A1:B7'));
  made.siftColumn(0, cellNamed('A1'), picked(['France']));
  assert.equal(made.save().saved, true);
  const again = sessionOver(join(folderFor(t), 'again.xlsx'), readFileSync(made.path));
  for (const session of [made, again]) {
    assert.equal(shown(session, 'D1'), '37');
    session.siftClear(0, cellNamed('A1'));
    // Column A, the one that was sifted by, goes. The amounts move to A and the subtotal from D1
    // to C1.
    assert.equal(why(session.shiftLines(0, 'col', 1, 1, false)), null);
    assert.equal(shown(session, 'C1'), '63');
    // A2 now holds the 1 that stood in B2. Making it 2 must raise the total from 63 to 64.
    assert.equal(why(session.type(0, cellNamed('A2'), '2')), null);
    assert.equal(shown(session, 'C1'), '64');
    assert.equal(session.save().saved, true);
  }
});

test("a table's totals are never sifted away, and its sift is written in the table", t => {
  const session = withTable(t);
  // Of rows 2 to 6 only Spain in row 3 stays, so four go. Row 7 holds the totals and is never
  // weighed.
  assert.partialDeepStrictEqual(session.siftColumn(0, cellNamed('A1'), picked(['Spain'])), { ok: true, hidden: 4 });
  assert.deepEqual(hiddenOf(session), [2, 4, 5, 6]);
  const made = session.rail?.parts().get('xl/tables/table1.xml')?.text() ?? '';
  // The sift of a table belongs in the part of the table, and its place before the columns is
  // kept.
  assert.match(made, /<autoFilter ref="A1:B6"><filterColumn colId="0">.*<\/autoFilter><tableColumns/);
  assert.equal(session.save().saved, true);
  assert.partialDeepStrictEqual(session.siftButtons(0, blockNamed('B2')), { ok: true, buttons: false });
  assert.doesNotMatch(session.rail?.parts().get('xl/tables/table1.xml')?.text() ?? '', /autoFilter/);
  // Inside a table the chosen cells don't set the size: the buttons go over the whole table again,
  // down to row 6 and short of the totals.
  assert.partialDeepStrictEqual(session.siftButtons(0, blockNamed('B2:B3')), { ok: true, buttons: true });
  assert.deepEqual(session.siftsOn(0)[0]?.area.bottom, 6);
  assert.equal(session.save().saved, true);
});

test('a block that holds a table gets no buttons over those of the table', t => {
  // The table is moved one column right, to B1:C7, so that A1 lies outside it while a block from
  // A1 still covers it.
  const session = withTable(t, TABLE.replaceAll('A1:B', 'B1:C'));
  assert.match(
    why(session.siftButtons(0, blockNamed('A1:C7'))) ?? '',
    /^Those cells hold a table \(B1:C7\), which has sift buttons/,
  );
  // The rows right under the table don't touch its buttons, so they can have their own.
  assert.equal(why(session.siftButtons(0, blockNamed('A8:C9'))), null);
  assert.equal(session.save().saved, true);
});

test('a text longer than a sift can name is refused by name', t => {
  // One text is just over the limit and one is just at it, so the edge is tried from both sides.
  const session = madeSession(t, { List: { A1: 'Remark', A2: 'x'.repeat(256), A3: 'y'.repeat(255) } });
  session.siftButtons(0, blockNamed('A1:A3'));
  // The message cuts the long text to its first 40 characters.
  assert.match(
    why(session.siftColumn(0, cellNamed('A1'), picked(['x'.repeat(256)]))) ?? '',
    /^A sift names texts of at most 255 .*"x{40}…"/,
  );
  assert.equal(why(session.siftColumn(0, cellNamed('A1'), picked(['y'.repeat(255)]))), null);
});

// A sorted and sifted table has two things to carry over to the copy. Rows 3, 5 and 6 must stay
// hidden on both sheets.
test('a copy of a sheet whose table was sifted and sorted is sifted like it, and the sheet stays so', t => {
  const session = withTable(t);
  assert.partialDeepStrictEqual(session.siftColumn(0, cellNamed('A1'), picked(['France'])), { ok: true, hidden: 3 });
  assert.equal(why(session.quickSort(0, blockNamed('B2'), cellNamed('B2'), true)), null);
  assert.partialDeepStrictEqual(session.copySheet(0), { ok: true });
  // Rows are asked for by position and sifts by key, hence both: the copy stands at position 1
  // under the key "n1".
  const sifted = () =>
    ([0, 'n1'] as const).map((sheet, at) => [hiddenOf(session, at), session.siftsOn(sheet)[0]?.sifted]);
  assert.deepEqual(sifted(), [
    [[3, 5, 6], [0]],
    [[3, 5, 6], [0]],
  ]);
  assert.partialDeepStrictEqual(session.save(), { saved: true });
  const again = sessionOver(session.path, readFileSync(session.path));
  // After opening, both sheets go by number. Clearing the first comes before the second is looked
  // at, so this also shows that neither sift hangs on the other.
  for (const sheet of [0, 1]) {
    assert.deepEqual(again.siftsOn(sheet)[0]?.sifted, [0]);
    assert.equal(why(again.siftClear(sheet, cellNamed('A1'))), null);
    assert.deepEqual(hiddenOf(again, sheet), []);
  }
});

test('a colour sift goes by the colour that shows, and gives it a format of its own', t => {
  // The rule paints amounts over 7, so rows 5, 6 and 7 look green though no cell has a fill in its
  // own format.
  const rule =
    '<conditionalFormatting sqref="B2:B7"><cfRule type="cellIs" dxfId="0" priority="1" operator="greaterThan"><formula>7</formula></cfRule></conditionalFormatting>';
  const styles =
    '<styleSheet><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill><patternFill patternType="none"/></fill></fills><borders count="1"><border/></borders><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellXfs><dxfs count="1"><dxf><fill><patternFill><bgColor rgb="FF00FF00"/></patternFill></fill></dxf></dxfs></styleSheet>';
  const session = madeSession(t, { List: sheetXml(LIST, rule) }, { parts: { 'xl/styles.xml': styles } });
  session.siftButtons(0, blockNamed('A1:B7'));
  assert.partialDeepStrictEqual(session.siftMenu(0, cellNamed('B1')), { fills: ['FF00FF00'], fonts: [] });
  const green = { kind: 'colour', rgb: 'FF00FF00', font: false } as const;
  assert.partialDeepStrictEqual(session.siftColumn(0, cellNamed('B1'), green), { ok: true, hidden: 3 });
  assert.deepEqual(hiddenOf(session), [2, 3, 4]);
  // The rule's format sets a background colour. The sift gets a second one, with the colour as
  // foreground, and the rule's own stays as it is.
  assert.match(
    session.rail?.parts().get('xl/styles.xml')?.text() ?? '',
    /<dxfs count="2">.*<fgColor rgb="FF00FF00"\/>/,
  );
  assert.partialDeepStrictEqual(session.siftMenu(0, cellNamed('B1')), { current: green });
  assert.equal(session.save().saved, true);
});

test('what cannot be sifted is refused in one sentence, and nothing changes', t => {
  const session = madeSession(t, { List: LIST });
  session.siftButtons(0, blockNamed('A1:B7'));
  // These choices break the type on purpose, hence the cast below: the check has to hold at run
  // time. They cover an unknown kind, no condition, an unknown operator, a share over 100 and a
  // count that isn't whole.
  const cases: readonly (readonly [object, string])[] = [
    [{ kind: 'icons' }, 'That is not a way of sifting.'],
    [{ kind: 'custom', and: true, conditions: [] }, 'A condition compares with one or two things.'],
    [
      { kind: 'custom', and: true, conditions: [{ op: 'like', val: '' }] },
      'A condition compares with one or two things.',
    ],
    [{ kind: 'top', top: true, percent: true, val: 101 }, 'Keep between 1 and 100 per cent.'],
    [{ kind: 'top', top: true, percent: false, val: 10.5 }, 'Keep between 1 and 500 of them.'],
  ];
  for (const [choice, says] of cases) assert.equal(why(session.siftColumn(0, cellNamed('A1'), choice as never)), says);
  assert.equal(why(session.siftColumn(0, cellNamed('D1'), null)), 'There is no sift button here.');
  // The buttons are on throughout, so a choice that slipped through would have hidden rows.
  assert.equal(hiddenOf(session).length, 0);
});

test("rows and columns go in and out of a sift made here as of the file's, and a sift taken off holds nothing back", t => {
  const filter =
    '<autoFilter ref="A1:B7"><filterColumn colId="1"><filters><filter val="2"/></filters></filterColumn></autoFilter>';
  // Column B keeps only the value 2, in row 3.
  const session = madeSession(t, { List: sheetXml({ ...LIST, D1: 'x' }, filter, [2, 4, 5, 6, 7]) });
  const rows = (at: number, count: number, insert: boolean) => session.shiftLines(0, 'row', at, count, insert);
  // Deleting a column that holds rows back would leave them hidden with nothing to show why, so it
  // is refused until the sift is cleared.
  assert.match(why(session.shiftLines(0, 'col', 2, 1, false)) ?? '', /^Column B is sifted/);
  session.siftClear(0, cellNamed('B1'));
  assert.equal(why(session.shiftLines(0, 'col', 2, 1, false)), null);
  // Changes are listed newest first: 1 is the clearing and 0 the deletion made after it. The older
  // one can't be undone while a later one on the sheet stands.
  assert.match(why(session.undo(session.changes()[1]!.id)) ?? '', /^There are changes made on "List" since/);
  assert.equal(session.save().saved, true);
  assert.equal(why(session.undo(session.changes()[0]!.id)), null);

  assert.partialDeepStrictEqual(session.siftColumn(0, cellNamed('A1'), picked(['Spain'])), { ok: true, hidden: 5 });
  // The new row 2 shows, and the hidden rows 2, 4, 5, 6 and 7 become 3, 5, 6, 7 and 8. The sift
  // grows by a row, to end at 8.
  assert.equal(why(rows(2, 1, true)), null);
  assert.deepEqual(hiddenOf(session), [3, 5, 6, 7, 8]);
  assert.equal(session.siftsOn(0)[0]?.area.bottom, 8);
  assert.match(why(rows(1, 8, false)) ?? '', /keeps some of rows 1 to 8 out of sight/);
  assert.equal(session.save().saved, true);
  // Once the buttons are off, the same deletion that was just refused goes through.
  session.siftButtons(0, blockNamed('A1'));
  assert.equal(why(rows(1, 8, false)), null);
  assert.equal(session.save().saved, true);
  // Saving in between doesn't cut the history: undo still goes back to the opened file.
  while (session.changes()[0]) assert.equal(why(session.undo(session.changes()[0]!.id)), null);
  assert.equal(session.rail?.parts().size, 0);
});

// Each sheet has two defined names, and both are tied to it by position. Moving a sheet changes
// those positions, so the names have to follow.
test('the names of sifts and of print areas are saved with their sheets, wherever those stand now', t => {
  const session = madeSession(t, { One: LIST, Two: LIST, Three: LIST });
  for (const sheet of [0, 1, 2]) {
    assert.equal(why(session.siftButtons(sheet, blockNamed('A1'))), null);
    assert.equal(why(session.setPaper(sheet, { area: 'A1:B3' })), null);
  }
  assert.equal(session.save().saved, true);
  const again = sessionOver(session.path, readFileSync(session.path));
  // The last sheet goes to the front, which shifts all three. The sift and the print area are then
  // changed with a save after each, so names written before and after the move have to stand
  // together.
  assert.equal(why(again.moveSheet(2, 0)), null);
  assert.equal(
    why(
      again.siftColumn(0, cellNamed('A1'), { kind: 'custom', and: true, conditions: [{ op: 'notEqual', val: '2' }] }),
    ),
    null,
  );
  assert.equal(again.save().saved, true);
  assert.equal(why(again.setPaper(0, { area: 'A1:B2' })), null);
  assert.equal(again.save().saved, true);
});
