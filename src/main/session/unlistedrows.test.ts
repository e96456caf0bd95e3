/** Sheets that hide each row they do not list: opened so, or since a person hid all rows from one on. */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { savedAgain, typedBook } from '../../../test/everyday.ts';
import { FEW, USUAL, withMany } from '../../../test/many.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import { folderFor, sessionOver, shown } from '../../../test/session.ts';
import { blankParts, packed } from '../../xlsx/files/blank.ts';
import type { Session } from './index.ts';

/** Rows 1, 2 and 3 show, and row 6 is listed and hidden; B1 counts what shows in column A. */
const ROWS = [
  '<row r="1"><c r="A1"><v>3</v></c><c r="B1"><f>SUBTOTAL(109,A1:A12)</f><v>4</v></c></row>',
  '<row r="2"/>',
  '<row r="3"><c r="A3"><v>1</v></c></row>',
  '<row r="6" hidden="1"><c r="A6"><v>9</v></c></row>',
].join('');

function listedBook(test: TestContext): Session {
  const parts = blankParts().map(part => ({
    ...part,
    text: part.text
      .replace('<sheetFormatPr ', '<sheetFormatPr zeroHeight="1" ')
      .replace('<sheetData/>', `<sheetData>${ROWS}</sheetData>`),
  }));
  return sessionOver(join(folderFor(test), 'Listed.xlsx'), packed(parts), { userName: 'Ada' });
}

/** Which of the first rows show. */
function rowsShown({ prep }: Session): string {
  const { rows, format } = prep.reader.sheet(0)!;
  const hidden = new Map(rows.map(row => [row.r, row.hidden]));
  const all = Array.from({ length: 14 }, (_, at) => at + 1);
  return all.filter(row => !(hidden.get(row) ?? format.zeroHeight)).join(' ');
}

/** What SUBTOTAL counts, wherever rows put it. */
const counted = (session: Session): string => shown(session, 'B1') || shown(session, 'B3');

type Change = (session: Session) => { readonly ok: boolean; readonly why?: string | null };

const line =
  (at: number, count: number, insert: boolean): Change =>
  session =>
    session.shiftLines(0, 'row', at, count, insert);
const typed =
  (ref: string, text: string): Change =>
  session =>
    session.type(0, cellNamed(ref), text);
const rows =
  (block: string, change: { readonly hidden: boolean } | { readonly height: number }): Change =>
  session =>
    session.rows(0, blockNamed(block), change);
const by = { keys: [{ at: 1, descending: false }], headings: false, matchCase: false, across: false };

/** The rows that show once each change was made, one after another on the same sheet, and what B1 then counts. */
const CHANGES: readonly (readonly [what: string, changes: readonly Change[], shows: string, counts: string])[] = [
  ['a value in a hidden row', [typed('A10', '5')], '1 2 3', '4'],
  ['a hidden row with a value shown', [typed('A10', '5'), rows('A10', { hidden: false })], '1 2 3 10', '9'],
  ['the only cell of a row emptied', [session => session.clear(0, blockNamed('A3'))], '1 2 3', '3'],
  ['a cell put into an empty row and emptied again', [typed('A2', '5'), typed('A2', '')], '1 2 3', '4'],
  ['a row put in between', [line(2, 1, true)], '1 2 3 4', '4'],
  ['rows put in before the first', [line(1, 2, true)], '1 2 3 4 5', '4'],
  ['a row put in after the last, and typed into', [line(4, 1, true), typed('A4', '2')], '1 2 3 4', '6'],
  ['a row taken out', [line(2, 1, false)], '1 2', '4'],
  ['rows shown again', [rows('A4:A6', { hidden: false })], '1 2 3 4 5 6', '13'],
  [
    'rows shown, hidden, and one of them shown',
    [rows('A4:A8', { hidden: false }), rows('A5:A8', { hidden: true }), rows('A7', { hidden: false })],
    '1 2 3 4 7',
    '4',
  ],
  ['a row hidden that is listed', [rows('A2', { hidden: true })], '1 3', '4'],
  ['a height given to a hidden row', [rows('A5', { height: 30 })], '1 2 3', '4'],
  ['a long list pasted', [session => session.paste(0, blockNamed('A3'), { text: '1\r\n'.repeat(9) })], '1 2 3', '4'],
  ['a list filled down', [session => session.fill(0, blockNamed('A3:A12'), 'down')], '1 2 3', '4'],
  ['a formula that fills rows', [typed('C1', '=SEQUENCE(9)')], '1 2 3', '4'],
  ['a look over all of them', [session => session.format(0, blockNamed('A1:C12'), 'fill', 'FFFF00')], '1 2 3', '4'],
  ['whole rows with a look', [session => session.format(0, blockNamed('A2:XFD5'), 'bold', true)], '1 2 3', '4'],
  ['larger letters in them', [session => session.format(0, blockNamed('A1:C12'), 'fontSize', 20)], '1 2 3', '4'],
  ['a list sorted', [session => session.sort(0, blockNamed('A1:A3'), by)], '1 2 3', '4'],
  [
    'rows grouped and closed',
    [
      session => session.outline(0, blockNamed('A2:A3'), { axis: 'row', how: 'group' }),
      session => session.outline(0, null, { axis: 'row', how: 'levels', level: 1 }),
    ],
    '1',
    '3',
  ],
  [
    'a list sifted',
    [
      typed('A2', '7'),
      session => session.siftButtons(0, blockNamed('A1:A3')),
      session => session.siftColumn(0, cellNamed('A1'), { kind: 'values', values: ['7'], blank: false, dates: [] }),
    ],
    '1 2',
    '10',
  ],
  ['all rows hidden from one on, which they are', [rows('A4:A1048576', { hidden: true })], '1 2 3', '4'],
  ['all rows shown', [rows('A1:A1048576', { hidden: false })], '1 2 3 4 5 6 7 8 9 10 11 12 13 14', '13'],
];

for (const [how, many] of [
  ['few', USUAL],
  ['many', FEW],
] as const) {
  test(`a row that such a sheet lists shows, whatever is changed in it (${how} cells)`, t => {
    withMany(many, () => {
      for (const [what, changes, shows, counts] of CHANGES) {
        const session = listedBook(t);
        for (const change of changes) assert.equal(why(change(session)), null, what);
        assert.deepEqual([rowsShown(session), counted(session)], [shows, counts], what);
        // Over the change stands one more.
        const { ok } = session.type(0, cellNamed('D3'), 'x');
        assert.ok(ok);
        assert.equal(rowsShown(session), shows, `${what}, and a value after it`);
        const again = savedAgain(t, session);
        assert.deepEqual([rowsShown(again), counted(again)], [shows, counts], `${what}, saved and opened again`);
        session.undoAll();
        assert.equal(rowsShown(session), '1 2 3', `${what}, taken back`);
        assert.ok(session.rail?.parts().size === 0, `${what}, taken back to the letter`);
      }
    });
  });
}

/** Rows 2 and 4 hold something, and so does row 12. */
const unlisted = (test: TestContext): Session =>
  typedBook(test, { A2: '3', A4: '4', A12: '5', B1: '=SUBTOTAL(109,A1:A14)' });

test('all rows hidden from one on are a word of the sheet, and taken back to the letter', t => {
  for (const many of [USUAL, FEW]) {
    withMany(many, () => {
      const session = savedAgain(t, unlisted(t));
      const size = (): number => session.rail?.parts().get('xl/worksheets/sheet1.xml')?.text().length ?? 0;
      const hide = rows('A7:A1048576', { hidden: true });
      assert.equal(why(hide(session)), null);
      assert.deepEqual([rowsShown(session), counted(session)], ['1 2 3 4 5 6', '7']);
      assert.ok(size() < 3000, `${size()} letters`);
      for (const [what, changes, shows, counts] of SINCE) {
        const before = session.changes().length;
        for (const change of changes) assert.equal(why(change(session)), null, what);
        assert.deepEqual([rowsShown(session), counted(session)], [shows, counts], what);
        const again = savedAgain(t, session);
        assert.deepEqual([rowsShown(again), counted(again)], [shows, counts], `${what}, saved and opened again`);
        while (session.changes().length > before) assert.equal(why(session.undo(session.changes()[0]!.id)), null, what);
        assert.equal(rowsShown(session), '1 2 3 4 5 6', `${what}, taken back`);
      }
      assert.equal(why(rows('A1:A1048576', { hidden: false })(session)), null);
      assert.equal(session.rail?.parts().get('xl/worksheets/sheet1.xml') ?? null, null, 'shown again');
      session.undoAll();
      assert.equal(session.rail?.parts().size, 0);
    });
  }
});

/** What is changed on that sheet then, the rows that show, and what the formula counts. */
const SINCE: typeof CHANGES = [
  ['a value in a hidden row', [typed('A9', '5')], '1 2 3 4 5 6', '7'],
  ['a row put in among those that show', [line(3, 1, true)], '1 2 3 4 5 6 7', '7'],
  ['a row put in right after them', [line(7, 1, true), typed('A7', '1')], '1 2 3 4 5 6 7', '8'],
  ['rows taken out of either', [line(3, 1, false), line(8, 3, false)], '1 2 3 4 5', '7'],
  ['the only cell of a row emptied', [session => session.clear(0, blockNamed('A4'))], '1 2 3 4 5 6', '3'],
  ['a hidden row shown', [rows('A12', { hidden: false })], '1 2 3 4 5 6 12', '12'],
  ['more of them hidden', [rows('A5:A1048576', { hidden: true })], '1 2 3 4', '7'],
  ['the same rows shown again', [rows('A7:A1048576', { hidden: false })], '1 2 3 4 5 6 7 8 9 10 11 12 13 14', '12'],
  [
    'a long list pasted',
    [session => session.paste(0, blockNamed('A3'), { text: '1\r\n'.repeat(9) })],
    '1 2 3 4 5 6',
    '7',
  ],
  ['the sheet copied', [session => session.copySheet(0), typed('A4', '5')], '1 2 3 4 5 6', '8'],
];
