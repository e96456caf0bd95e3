/** Blocks put in order: what moves with a row, what stays, what is written of it, and what is refused. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type MadeSheet, sheetXml } from '../../../../test/book.ts';
import { madeSession, shown } from '../../../../test/session.ts';
import type { Session } from '../index.ts';

const why = (answer: object): string | null => ('why' in answer ? String(answer.why) : null);

const LIST: MadeSheet = {
  ...{ A1: 'Name', A2: 'Cy', A3: 'Al', A4: 'Bo', A5: 'Al' },
  ...{ B1: 'Sum', B2: 1, B3: 2, B4: 3, B5: 4 },
  ...{ C1: 'Twice', C2: ['=B2*2', 2], C3: ['=B3*2', 4], C4: ['=B4*2', 6], C5: ['=B5*2', 8] },
  E1: ['=B2', 1],
};

const column = (session: Session, letter: string, rows = [1, 2, 3, 4, 5]): string =>
  rows.map(row => shown(session, `${letter}${row}`)).join();

const sheetOf = (session: Session): string => session.rail?.parts().get('xl/worksheets/sheet1.xml')?.text() ?? '';
const by = (...keys: readonly number[]) => ({
  keys: keys.map(key => ({ at: Math.abs(key), descending: key < 0 })),
  headings: true,
  matchCase: false,
  across: false,
});

test('rows go whole to their new places, and formulas elsewhere read the same cells', t => {
  const session = madeSession(t, { List: LIST });
  assert.partialDeepStrictEqual(session.quickSort(0, 'B3', 'A3', false), { ok: true, sorted: 'A1:C5' });
  assert.deepEqual(
    [column(session, 'A'), column(session, 'B'), column(session, 'C')],
    ['Name,Al,Al,Bo,Cy', 'Sum,2,4,3,1', 'Twice,4,8,6,2'],
  );
  assert.equal(session.editText(0, 'C3'), '=B3*2');
  assert.equal(shown(session, 'E1'), '2');
  assert.match(
    sheetOf(session),
    /<sortState ref="A2:C5" xmlns:xlrd2="[^"]+"><sortCondition ref="A2:A5"\/><\/sortState>/,
  );
  assert.partialDeepStrictEqual(session.sort(0, 'A1:C5', by(1, -2)), { ok: true });
  assert.equal(column(session, 'B'), 'Sum,4,2,3,1');
  assert.deepEqual(
    session.changes().map(({ what }) => what),
    ['Sorted', 'Sorted'],
  );
  assert.equal(session.save().saved, true);
  for (const { id } of session.changes()) assert.equal(why(session.undo(id)), null);
  assert.equal(session.rail?.parts().size, 0);
});

test('hidden rows stay where they are, and a sort through a sift is noted in the sift', t => {
  const session = madeSession(t, { List: LIST });
  session.siftButtons(0, 'A1:C5');
  session.siftColumn(0, 'B1', { kind: 'custom', and: true, conditions: [{ op: 'notEqual', val: '2' }] });
  assert.equal(why(session.sort(0, 'A1:C5', by(-2))), null);
  assert.equal(column(session, 'B'), 'Sum,4,2,3,1');
  assert.match(sheetOf(session), /<\/filterColumn><sortState ref="A2:C5".*<\/sortState><\/autoFilter>(?!<sortState)/);
  assert.equal(session.save().saved, true);
  session.siftButtons(0, 'A1');
  session.siftButtons(0, 'A1:B5');
  assert.doesNotMatch(sheetOf(session), /sortState/, 'the note names cells of another block');
  assert.equal(session.save().saved, true);
});

test('numbers kept as text are asked about, and the answer travels with the call', t => {
  const session = madeSession(t, { List: { A1: 'No', A2: '10', A3: 9, A4: 'x', A5: '2' } });
  const asked = session.sort(0, 'A1:A5', by(1));
  assert.partialDeepStrictEqual(asked, { ok: false, ask: 'text-numbers' });
  assert.equal(session.changes().length, 0);
  session.sort(0, 'A1:A5', { ...by(1), textAsNumbers: true });
  assert.equal(column(session, 'A'), 'No,2,9,10,x');
  session.undo(session.changes()[0]!.id);
  session.redo();
  assert.equal(column(session, 'A'), 'No,2,9,10,x');
  session.sort(0, 'A1:A5', { ...by(1), textAsNumbers: false });
  assert.equal(column(session, 'A'), 'No,9,10,2,x');
});

test('columns are put in order from left to right', t => {
  const session = madeSession(t, { List: { A1: 'h', B1: 3, C1: 1, D1: 2, B2: 'c', C2: 'a', D2: 'b' } });
  assert.equal(why(session.sort(0, 'A1:D2', { ...by(1), across: true })), null);
  assert.deepEqual(
    ['B2', 'C2', 'D2'].map(ref => shown(session, ref)),
    ['a', 'b', 'c'],
  );
  assert.match(sheetOf(session), /<sortState columnSort="1" ref="B1:D2"/);
  assert.equal(session.save().saved, true);
});

test('what Excel would carry along with its cells refuses a sort', t => {
  const cases: readonly (readonly [string, string])[] = [
    [
      '<mergeCells count="1"><mergeCell ref="B3:C3"/></mergeCells>',
      'B3:C3 is a merged area. Sorting merged cells is not built yet.',
    ],
    [
      '<hyperlinks><hyperlink ref="A2" location="B1"/></hyperlinks>',
      'A2 has a link. Links go with their cells when Excel sorts, which is not built yet.',
    ],
    ['<sheetProtection sheet="1"/>', 'This sheet is locked. Unlock it first (Save tab) to sort.'],
  ];
  for (const [after, says] of cases) {
    const session = madeSession(t, { List: sheetXml(LIST, after) });
    assert.equal(why(session.sort(0, 'A1:C5', by(1))), says);
    assert.equal(session.changes().length, 0);
  }
  const session = madeSession(t, { List: LIST });
  assert.equal(why(session.sort(0, 'A1:C5', by())), 'Choose what to sort by.');
  assert.equal(why(session.sort(0, 'A1:C5', by(9))), 'What to sort by must be inside the block.');
  assert.equal(why(session.sort(0, 'A1:C1', by(1))), 'There is nothing under the headings to sort.');
  assert.equal(why(session.quickSort(0, 'A1:C1', 'A1', false)), 'There is only one row here: nothing to put in order.');
});

test('headings are guessed as Excel guesses them', t => {
  const cases: readonly (readonly [MadeSheet, boolean])[] = [
    [{ A1: 'Name', B1: 'Sum', A2: 'Ann', B2: 1 }, true],
    [{ A1: 'Name', B1: 'City', A2: 'Ann', B2: 'Rome' }, false],
    [{ A1: 'NAME', B1: 'CITY', A2: 'Ann', B2: 'Rome' }, true],
    [{ A1: 'NAME', A2: 'ANN' }, false],
    [{ A1: 1, B1: 2, A2: 3, B2: 4 }, false],
    [{ A1: 'a', A2: 'b', B2: 'c' }, true],
  ];
  for (const [cells, headings] of cases) {
    const session = madeSession(t, { List: cells });
    assert.partialDeepStrictEqual(session.blockInfo(0, 'A1:B2'), { headings }, JSON.stringify(cells));
  }
});

test('formulas that Excel keeps as one go with their rows, each with a text of its own', t => {
  const run = (row: number, shared: string, v: number) => ({
    xml: `<c r="B${row}"><f t="shared" si="0"${shared}</f><v>${v}</v></c>`,
  });
  const cells = {
    ...{ A1: 3, A2: 1, A3: 2, B1: run(1, ' ref="B1:B3">A1+0', 3), B2: run(2, '>', 1), B3: run(3, '>', 2) },
  };
  const session = madeSession(t, { List: cells });
  const how = { keys: [{ at: 1, descending: false }], headings: false, matchCase: false, across: false };
  assert.equal(why(session.sort(0, 'A1:B3', how)), null);
  const formulas = ['B1', 'B2', 'B3'].map(ref => session.editText(0, ref));
  assert.deepEqual(formulas, ['=A1+0', '=A2+0', '=A3+0']);
  assert.equal(session.save().saved, true);
  assert.equal(why(session.type(0, 'B1', '5')), null);
  for (const { id } of session.changes()) assert.equal(why(session.undo(id)), null);
  assert.equal(session.rail?.parts().size, 0);
});

test('a thing that lies in a row goes with it, and comes back with Undo', t => {
  const root = '<worksheet xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships">';
  const session = madeSession(t, { List: sheetXml(LIST).replace('<worksheet>', root) });
  session.rows(0, 'A2:A5', { height: 90 });
  // Beside Cy, and one that lies over several rows.
  assert.equal(why(session.shape(0, 'B2', 'rect')), null);
  assert.equal(why(session.shape(0, 'B3', 'rect')), null);
  const [, tall] = session.rail!.thingsNow(0);
  assert.equal(why(session.thingPlace(0, tall!.id, { x: 60, y: 120, w: 60, h: 200 })), null);
  const rows = () => session.rail!.thingsNow(0).map(({ anchor }) => anchor!.from.row + 1);
  const before = rows();
  assert.deepEqual(session.quickSort(0, 'B3', 'A3', false).ok, true);
  assert.deepEqual([column(session, 'A'), rows()], ['Name,Al,Al,Bo,Cy', [5, before[1]]]);
  assert.equal(session.undo(session.changes()[0]!.id).ok, true);
  assert.deepEqual([column(session, 'A'), rows()], ['Name,Cy,Al,Bo,Al', before]);
  assert.equal(session.redo().ok, true);
  assert.deepEqual(rows(), [5, before[1]]);
});

test('a picture laid a little over the edge of its row still goes with it, as large as it was', t => {
  const root = '<worksheet xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships">';
  const session = madeSession(t, { List: sheetXml(LIST).replace('<worksheet>', root) });
  session.rows(0, 'A2:A5', { height: 60 });
  assert.equal(why(session.shape(0, 'B2', 'rect')), null);
  const { id } = session.rail!.thingsNow(0)[0]!;
  // The first row is 15 points high, and the second ends at 75.
  const rows = () => session.rail!.thingsNow(0).map(({ anchor }) => [anchor!.from, 'to' in anchor! && anchor.to]);
  for (const y of [17, 13]) {
    assert.equal(why(session.thingPlace(0, id, { x: 50, y, w: 40, h: 60 })), null);
    const [from, to] = rows()[0]! as { row: number; rowOff: number }[];
    assert.equal(session.quickSort(0, 'B3', 'A3', false).ok, true);
    assert.equal(column(session, 'A'), 'Name,Al,Al,Bo,Cy');
    const [nowFrom, nowTo] = rows()[0]! as { row: number; rowOff: number }[];
    assert.deepEqual([nowTo!.row, nowTo!.rowOff], [to!.row + 3, to!.rowOff]);
    assert.equal(nowFrom!.row, from!.row + 3);
    assert.equal(session.undo(session.changes()[0]!.id).ok, true);
  }
});
