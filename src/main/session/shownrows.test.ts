/** A list with rows that a sift keeps out of sight: what is done to it is done to the rows that show. */

import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { type MadeSheet, sheetXml } from '../../../test/book.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { readThrough } from '../../../test/reading.ts';
import { why } from '../../../test/refusals.ts';
import { madeSession, shown } from '../../../test/session.ts';
import type { Session } from './index.ts';

/** Rows 3, 5 and 6 are not from France, and hidden. */
const LIST: MadeSheet = {
  ...{ A1: 'Land', A2: 'France', A3: 'Spain', A4: 'France', A5: 'Italy', A6: 'Italy', A7: 'France' },
  ...{ B1: 'Sum', B2: 1.25, B3: 2, B4: ['=B2*2', 2.5], B5: 4, B6: 5, B7: 6 },
};
/**
 * The filter text only states the rule; the rows it would leave out are passed as hidden
 * separately in `listOf`, so the two have to agree: France stands in rows 2, 4 and 7.
 */
const FILTER =
  '<autoFilter ref="A1:B7"><filterColumn colId="0"><filters><filter val="France"/></filters></filterColumn></autoFilter>';
/**
 * Sheet 0 is the list and sheet 1 starts empty, to paste into. Rows 3, 5 and 6 are hidden
 * whichever `filter` is passed, which lets a test compare rows hidden by a sift with rows merely
 * hidden.
 */
const listOf = (t: TestContext, filter = FILTER): Session => {
  const xml = sheetXml(LIST, filter, [3, 5, 6]);
  return madeSession(t, {
    List: xml.replace('<worksheet>', '<worksheet><sheetFormatPr defaultRowHeight="15"/>'),
    Two: {},
  });
};
/**
 * Reads hidden rows too, so one comparison shows both what changed and what had to stay. Index 0
 * is row 1.
 */
const column = (session: Session, letter = 'B', sheet = 0) =>
  [1, 2, 3, 4, 5, 6, 7].map(row => shown(session, `${letter}${row}`, sheet));

test('only the rows that show are emptied, formatted and copied, each as one change', t => {
  const session = listOf(t);
  assert.equal(why(session.format(0, blockNamed('A2:B7'), 'fill', 'FFFF00')), null);
  // True only when both A and B of the row have the fill.
  const filled = (row: number) =>
    session.rail?.showsAll(0, { top: row, left: 1, bottom: row, right: 2 }, 'fill', 'FFFF00');
  assert.deepEqual([2, 3, 4, 5, 6, 7].filter(filled), [2, 4, 7]);

  // Rows 2, 4 and 7 count: 1.25 + 2.5 + 6 = 9.75, and a third of that is 3.25. The 2, 4 and 5 in
  // hidden rows stay out.
  assert.deepEqual(readThrough(session.totals(0, blockNamed('B2:B7'))), { count: 3, sum: '9.75', average: '3.25' });
  const copy = session.copy(0, blockNamed('A1:B7'));
  assert.ok(copy.ok);
  assert.equal(copy.text, 'Land\tSum\r\nFrance\t1.25\r\nFrance\t2.5\r\nFrance\t6\r\n');
  // The four rows that show close up on the other sheet: rows 1, 2, 4 and 7 land in rows 1 to 4.
  assert.partialDeepStrictEqual(session.paste(1, blockNamed('A1'), { text: copy.text }), { ok: true, pasted: 'A1:B4' });
  assert.deepEqual(column(session, 'B', 1).slice(0, 4), ['Sum', '1.25', '2.5', '6']);
  assert.equal(
    session.editText(1, cellNamed('B3')),
    '2.5',
    'what the formula shows, for the cells it reads did not all come along',
  );

  assert.equal(why(session.clear(0, blockNamed('B2:B7'))), null);
  assert.deepEqual(column(session), ['Sum', '', '2', '', '4', '5', '']);
  // Newest first, and each with the whole block as its place, though three separate pieces were
  // changed.
  assert.deepEqual(
    session.changes().map(({ sheet, ref, what }) => [sheet, ref, what]),
    [
      [0, 'B2:B7', 'Emptied, where rows show'],
      [1, 'A1:B4', 'Pasted'],
      [0, 'A2:B7', 'Filled yellow, where rows show'],
    ],
  );
  assert.equal(session.save().saved, true);
  // Undone from the newest to the oldest, so the fill is the last one taken back and the one that
  // `redo` brings again. Row 3 must stay without a fill then too.
  for (const { id } of session.changes()) assert.equal(why(session.undo(id)), null);
  assert.equal(session.rail?.parts().size, 0);
  assert.equal(why(session.redo()), null);
  assert.equal(filled(3), false);
});

test('filled down and right, only the rows that show are filled, each as one change', t => {
  const session = listOf(t);
  assert.equal(why(session.type(0, cellNamed('B2'), '=LEN(A2)')), null);
  assert.equal(why(session.fill(0, blockNamed('B2:B7'), 'down')), null);
  // Each formula counts the letters of the land in its own row, 6 for France. Hidden rows keep 2,
  // 4 and 5.
  assert.deepEqual(column(session), ['Sum', '6', '2', '6', '4', '5', '6']);
  // References move by the real distance between rows, hidden ones included: five rows down, A2
  // becomes A7.
  assert.equal(session.editText(0, cellNamed('B7')), '=LEN(A7)');
  assert.equal(why(session.fill(0, blockNamed('B2:C7'), 'right')), null);
  // One column to the right the formula reads column B, where "6" is one character long.
  assert.deepEqual(column(session, 'C'), ['', '1', '', '1', '', '', '1']);
  // The place listed leaves out the cells that were filled from: column B for the fill to the
  // right, row 2 for the fill down.
  assert.deepEqual(
    session
      .changes()
      .slice(0, 2)
      .map(({ ref, what }) => [ref, what]),
    [
      ['C2:C7', 'Filled right, where rows show'],
      ['B3:B7', 'Filled down, where rows show'],
    ],
  );
  // Row 2 shows and row 3 does not, so there is a row to fill from but none to fill.
  assert.match(why(session.fill(0, blockNamed('B2:B3'), 'down')) ?? '', /^Only one of these rows shows/);
  assert.equal(session.save().saved, true);
  const [right, down] = session.changes();
  // The older fill is undone first, while the newer one still stands. B4 has its own `=B2*2`
  // again, and as the typed formula stays in B2 it gives 6 * 2 = 12.
  for (const { id } of [down!, right!]) assert.equal(why(session.undo(id)), null);
  assert.deepEqual(column(session), ['Sum', '6', '2', '12', '4', '5', '6']);
});

test('one row put into many, as cells, looks or a formula, goes where rows show', t => {
  const session = listOf(t);
  session.type(0, cellNamed('C2'), '=B2+1');
  const copy = session.copy(0, blockNamed('C2'));
  assert.ok(copy.ok);
  assert.equal(why(session.paste(0, blockNamed('D2:D7'), { text: copy.text })), null);
  // The formula went along, not its text: D2 holds C2 + 1 = 3.25, while D4 and D7 add 1 to empty
  // cells of column C.
  assert.deepEqual(column(session, 'D'), ['', '3.25', '', '1', '', '', '1']);
  assert.equal(why(session.paste(0, blockNamed('B2:B7'), { text: copy.text, how: 'values' })), null);
  assert.deepEqual(column(session), ['Sum', '2.25', '2', '2.25', '4', '5', '2.25']);
  // The figures of column B have to be back before the next step, whose formulas read them: 2.5 +
  // 1 = 3.5 in C4 and 6 + 1 = 7 in C7.
  assert.equal(why(session.undo(session.changes()[0]!.id)), null);
  assert.equal(why(session.autofill(0, blockNamed('C2'), blockNamed('C2:C7'))), null);
  assert.deepEqual(column(session, 'C'), ['', '2.25', '', '3.5', '', '', '7']);

  session.format(0, blockNamed('A1'), 'fill', 'FFFF00');
  assert.equal(why(session.copyLook(0, blockNamed('A1'), 0, blockNamed('A2:A7'))), null);
  const filled = (row: number) =>
    session.rail?.showsAll(0, { top: row, left: 1, bottom: row, right: 1 }, 'fill', 'FFFF00');
  assert.deepEqual([2, 3, 4, 5, 6, 7].filter(filled), [2, 4, 7]);
  // Asked of the rail directly, which formats hidden row 3 as well. Clearing looks through the
  // session must then leave this one fill standing.
  session.rail?.format(0, { top: 3, left: 1, bottom: 3, right: 1 }, 'fill', 'FFFF00');
  assert.equal(why(session.clearLooks(0, blockNamed('A2:A7'))), null);
  assert.deepEqual([2, 3, 4, 5, 6, 7].filter(filled), [3]);
  assert.equal(session.save().saved, true);
});

test('of rows chosen to be deleted only those that show go, as one change', t => {
  const session = listOf(t);
  session.type(0, cellNamed('D1'), '=SUM(B2:B7)');
  // Five rows from row 2 on, so rows 2 to 6, of which 2 and 4 show. Rows 3, 5, 6 and 7 move up,
  // and the sum shrinks to B2:B5: 2 + 4 + 5 + 6 = 17.
  assert.equal(why(session.shiftLines(0, 'row', 2, 5, false)), null);
  assert.deepEqual(column(session), ['Sum', '2', '4', '5', '6', '', '']);
  assert.deepEqual([shown(session, 'D1'), session.editText(0, cellNamed('D1'))], ['17', '=SUM(B2:B5)']);
  const { id, what } = session.changes()[0]!;
  assert.equal(what, '2 rows deleted');
  assert.equal(session.save().saved, true);
  assert.equal(why(session.undo(id)), null);
  assert.deepEqual(column(session), ['Sum', '1.25', '2', '2.5', '4', '5', '6']);
  assert.equal(why(session.redo()), null);
  assert.deepEqual(column(session), ['Sum', '2', '4', '5', '6', '', '']);
});

test('one text or figure dragged down goes where rows show, and what would count on goes nowhere', t => {
  const session = listOf(t);
  for (const ref of ['A2', 'B2']) {
    assert.equal(why(session.autofill(0, blockNamed(ref), blockNamed(`${ref}:${ref[0]}7`))), null);
  }
  assert.deepEqual(column(session), ['Sum', '1.25', '2', '1.25', '4', '5', '1.25']);
  session.type(0, cellNamed('D1'), 'Item 1');
  // With Ctrl it is copied.
  assert.equal(why(session.autofill(0, blockNamed('D1'), blockNamed('D1:D7'), { turned: true })), null);
  assert.deepEqual(column(session, 'D'), ['Item 1', 'Item 1', '', 'Item 1', '', '', 'Item 1']);
});

test('what would reach rows out of sight is refused, and hidden rows without a sift are like any other', t => {
  const session = listOf(t);
  session.type(0, cellNamed('D1'), 'Item 1');
  // Without `turned` the text "Item 1" would count on, and with it the figure would; a single
  // figure or text that is merely copied is not refused.
  for (const [answer, does] of [
    [session.copy(0, blockNamed('A2:B4'), { cut: true }), 'moved'],
    [session.drag(0, blockNamed('A2:B4'), blockNamed('D2:E4')), 'moved'],
    [session.autofill(0, blockNamed('D1'), blockNamed('D1:D7')), 'filled'],
    [session.autofill(0, blockNamed('B2'), blockNamed('B2:B7'), { turned: true }), 'filled'],
  ] as const) {
    assert.match(
      why(answer) ?? '',
      new RegExp(`^A sift keeps some of .* out of sight, and those would be ${does} too`),
    );
  }
  // The count is read before the clearing beside it runs, so the 1 is the typed D1 alone: none of
  // the four refusals left an entry.
  assert.deepEqual([session.changes().length, why(session.clear(0, blockNamed('B7')))], [1, null]);

  // What was typed comes back with the rest, also once rows were put in above and taken out again.
  const typed = listOf(t);
  typed.type(0, cellNamed('B7'), '9');
  typed.type(0, cellNamed('B4'), 'x');
  typed.format(0, blockNamed('B2:B7'), 'bold', true);
  typed.clear(0, blockNamed('B2:B7'));
  const emptied = typed.changes()[0]?.id ?? 0;
  assert.deepEqual(column(typed), ['Sum', '', '2', '', '4', '5', '']);
  assert.equal(why(typed.shiftLines(0, 'row', 1, 1, true)), null);
  // The row put in above moves the places of older changes down by one, from B2:B7 to B3:B8. The
  // two typed cells have no entries of their own here.
  assert.deepEqual(
    typed.changes().map(({ ref }) => ref),
    ['1:1', 'B3:B8', 'B3:B8'],
  );
  assert.equal(why(typed.undo(typed.changes()[0]?.id ?? 0)), null);
  // The id was taken before the row was put in and still finds its change. The typed "x" and "9"
  // come back, not the figures the list began with.
  assert.equal(why(typed.undo(emptied)), null);
  assert.deepEqual(column(typed), ['Sum', '1.25', '2', 'x', '4', '5', '9']);

  const hidden = listOf(t, '');
  hidden.clear(0, blockNamed('B2:B7'));
  // `piecesOf` sees the hidden rows here as well and asks the rail, whose pieces must then cover
  // the whole block: rows 3, 5 and 6 are emptied too.
  assert.deepEqual(column(hidden), ['Sum', '', '', '', '', '', '']);
});

test('a list that shows in very many pieces is coloured and emptied as one change each', t => {
  const rows = Array.from({ length: 120 }, (_, at) => at + 2);
  const cells = Object.fromEntries(
    rows.flatMap(
      row =>
        [
          [`A${row}`, row % 2],
          [`B${row}`, row],
        ] as const,
    ),
  );
  const session = madeSession(t, { List: { A1: 'Odd', B1: 'Row', ...cells } });
  session.siftButtons(0, blockNamed('A1'));
  // Keeps the odd rows 3 to 121, none next to another, so 60 pieces of one row each. That is more
  // than `MOST_APART` (40) and fewer than `MOST_PIECES` (300).
  session.siftColumn(0, cellNamed('A1'), { kind: 'values', values: ['1'], dates: [], blank: false });
  assert.equal(why(session.format(0, blockNamed('A2:B121'), 'fill', 'FFFF00')), null);
  const filled = (row: number) =>
    session.rail?.showsAll(0, { top: row, left: 1, bottom: row, right: 2 }, 'fill', 'FFFF00');
  assert.deepEqual([2, 3, 4, 5, 121].filter(filled), [3, 5, 121]);
  assert.equal(why(session.clear(0, blockNamed('B2:B121'))), null);
  assert.deepEqual(
    ['B2', 'B3', 'B120', 'B121'].map(ref => shown(session, ref)),
    ['2', '', '120', ''],
  );
  assert.deepEqual(
    session.changes().map(({ ref, what }) => [ref, what]),
    [
      ['B2:B121', 'Emptied, where rows show'],
      ['A2:B121', 'Filled yellow, where rows show'],
      ['A1:B121', 'Sifted'],
    ],
  );
  assert.equal(session.save().saved, true);
  for (const { id } of session.changes()) assert.equal(why(session.undo(id)), null);
  // The loop above goes through the list as it stood before; this one reads it afresh after each
  // undo, until no entry is left.
  while (session.changes()[0]) session.undo(session.changes()[0]!.id);
  assert.equal(session.rail?.parts().size, 0);
});

test('a paste over rows out of sight says how many it changed, and a block of which none shows is left alone', t => {
  const session = listOf(t);
  for (const [ref, text] of [
    ['D1', '10'],
    ['D2', '20'],
    ['E2', '30'],
  ] as const)
    session.type(1, cellNamed(ref), text);
  const copy = session.copy(1, blockNamed('D1:D2'));
  assert.ok(copy.ok);
  // Two copied rows go into two rows one for one, hidden row 3 included, and the answer has to say
  // so.
  const pasted = session.paste(0, blockNamed('B2:B3'), { text: copy.text });
  assert.partialDeepStrictEqual(pasted, {
    ok: true,
    said: '1 hidden row was changed too: a sift keeps it out of sight.',
  });
  // Four lines from B4 reach rows 4 to 7. Rows 4 and 7 show, which leaves two hidden rows to be
  // reported.
  assert.partialDeepStrictEqual(session.paste(0, blockNamed('B4'), { text: '1\r\n2\r\n3\r\n4' }), {
    ok: true,
    said: '2 hidden rows were changed too: a sift keeps them out of sight.',
  });
  assert.deepEqual(column(session), ['Sum', '10', '20', '1', '2', '3', '4']);
  const row = session.copy(1, blockNamed('D1'));
  assert.ok(row.ok);
  // A single copied cell is repeated over the block, and so goes just to rows 2, 4 and 7. With no
  // hidden row written over, nothing is said.
  assert.partialDeepStrictEqual(session.paste(0, blockNamed('B2:B7'), { text: row.text }), { ok: true, said: null });

  const before = session.changes().length;
  // Whole rows are named as rows and other blocks by their reference, so A5:XFD5 is called "row
  // 5".
  const none =
    /^A sift keeps all of (?:B5:B6|B5|row 5|rows 5 to 6) out of sight, so nothing was changed\. Clear the sift first\.$/;
  const again = session.copy(1, blockNamed('D1:E2'));
  assert.ok(again.ok);
  for (const answer of [
    session.clear(0, blockNamed('B5:B6')),
    session.clear(0, blockNamed('A5:XFD5')),
    session.fill(0, blockNamed('B5:B6'), 'down'),
    session.format(0, blockNamed('B5:B6'), 'bold', true),
    session.clearLooks(0, blockNamed('B5:B6')),
    session.paste(0, blockNamed('B5'), { text: row.text }),
    session.paste(0, blockNamed('B5'), { text: 'x' }),
    session.shiftLines(0, 'row', 5, 2, false),
    session.ticks(0, blockNamed('B5:B6')),
  ]) {
    // An answer without a reason would mean the change went through; "changed" then fails the
    // match.
    assert.match(why(answer) ?? 'changed', none);
  }
  assert.equal(session.changes().length, before);
  assert.deepEqual(column(session).slice(4, 6), ['2', '3']);
});
