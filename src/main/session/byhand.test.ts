import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sheetXml } from '../../../test/book.ts';
import { macroSession } from '../../../test/macrobook.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { madeSession, shown } from '../../../test/session.ts';
import type { WantedRule } from '../../bridge/types.ts';
import type { Session } from './index.ts';

const book = {
  One: { A1: 2, B1: ['=A1*10', 20], C1: ['=B1+1', 21], A3: 5 },
  Two: { A1: ['=One!B1', 20] },
} as const;

const newest = (session: Session): number => session.changes()[0]?.id ?? 0;
const waiting = (session: Session): boolean => session.calcMode().waiting;

test('by hand, formulas go on showing what they showed until F9', t => {
  const session = madeSession(t, book);
  assert.partialDeepStrictEqual(session.setCalcMode(true), { ok: true, byHand: { waiting: false } });
  assert.partialDeepStrictEqual(session.format(0, blockNamed('B1'), 'bold', true), { byHand: { waiting: false } });
  assert.partialDeepStrictEqual(session.type(0, cellNamed('A1'), '3'), { byHand: { waiting: true } });
  assert.deepEqual([shown(session, 'A1'), shown(session, 'B1'), shown(session, 'A1', 1)], ['3', '20', '20']);

  // A formula typed works from what is shown, not from what waits.
  session.type(0, cellNamed('D1'), '=B1*2');
  assert.equal(shown(session, 'D1'), '40');
  session.type(0, cellNamed('C1'), '7');
  assert.equal(shown(session, 'C1'), '7');

  // What is held moves with its cell, there and back.
  session.shiftLines(0, 'row', 1, 1, true);
  assert.deepEqual([shown(session, 'B2'), shown(session, 'D2'), shown(session, 'A1', 1)], ['20', '40', '20']);
  session.undo(newest(session));
  assert.deepEqual([shown(session, 'B1'), shown(session, 'D1')], ['20', '40']);

  assert.partialDeepStrictEqual(session.workOutNow(), { ok: true, worked: true, byHand: { waiting: false } });
  assert.deepEqual([shown(session, 'B1'), shown(session, 'D1'), shown(session, 'A1', 1)], ['30', '60', '30']);
  assert.equal(waiting(session), false);
});

test('by hand, what is held goes back with rows that were put in at many places', t => {
  const session = madeSession(t, { One: { B2: ['=Two!A1*10', 20], B6: ['=Two!A1+1', 3] }, Two: { A1: 2 } });
  session.type(1, cellNamed('C1'), '1');
  const places = [1, 5].map(at => ({ axis: 'row', at, count: 1, insert: true }));
  const made = session.rail!.shiftLines(0, places);
  assert.ok(made.ok);
  session.setCalcMode(true);
  session.type(1, cellNamed('A1'), '3');
  assert.deepEqual([shown(session, 'B3'), shown(session, 'B8')], ['20', '3']);
  assert.partialDeepStrictEqual(session.undo(made.entry!.id), { ok: true });
  assert.deepEqual([shown(session, 'B2'), shown(session, 'B6')], ['20', '3']);
});

test('by hand, a change that is refused as it is written leaves the screen as it was', t => {
  const damaged = sheetXml(book.One).replace('</worksheet>', '<colBreaks><brk id="1"></colBreaks></worksheet>');
  const session = madeSession(t, { One: damaged, Two: book.Two }, { calc: '<calcPr calcMode="manual"/>' });
  const answer = session.type(0, cellNamed('C1'), '=A1*4');
  assert.match(answer.ok ? '' : answer.why, /^"One" is damaged in the file/);
  assert.equal(shown(session, 'C1'), '21');
  assert.ok(session.type(1, cellNamed('B1'), '1').ok);
});

test('by hand, Redo brings back what every sheet showed', t => {
  const session = madeSession(t, book);
  const screen = () => [shown(session, 'A1'), shown(session, 'B1'), shown(session, 'A1', 1), waiting(session)];
  session.setCalcMode(true);
  session.type(0, cellNamed('A1'), '3');
  session.type(1, cellNamed('B5'), '1');
  const [typed, , mode] = session.changes().map(({ id }) => id);
  for (const id of [typed!, mode!, newest(session)]) {
    const before = screen();
    assert.ok(session.undo(id).ok);
    assert.partialDeepStrictEqual(session.redo(), { ok: true, byHand: { waiting: true } });
    assert.deepEqual(screen(), before);
  }
  assert.deepEqual(screen(), ['3', '20', '20', true]);
});

const RULE: WantedRule = {
  ...{ type: 'whole', operator: 'between', value1: '1', value2: '10', allowBlank: true, showDropDown: false },
  ...{ showInput: true, promptTitle: '', prompt: '', showError: true, errorStyle: 'stop', errorTitle: '', error: '' },
};
const START = { sheet: 0, ref: 'A1', active: 'A1' };

/** Changes of a workbook worked out by hand, and whether answers wait after them. */
const WAITS: readonly (readonly [what: string, change: (session: Session) => unknown, waits: boolean])[] = [
  ['cells made bold', session => session.format(0, blockNamed('A1'), 'bold', true), false],
  ['a column hidden', session => session.cols(0, blockNamed('B1'), { hidden: true }), false],
  ['two columns made wider', session => session.width(0, 1, 2, 20), false],
  ['a row made higher', session => session.rows(0, blockNamed('A2'), { height: 40 }), false],
  ['a row hidden', session => session.rows(0, blockNamed('A3'), { hidden: true }), true],
  ['columns bundled', session => session.outline(0, blockNamed('A1:B1'), { axis: 'col', how: 'group' }), false],
  ['rows bundled', session => session.outline(0, blockNamed('A1:A2'), { axis: 'row', how: 'group' }), false],
  ['a sheet locked', session => session.lockSheet(0, {}), false],
  ['the tabs locked', session => session.lockBook({}), false],
  ['a sheet renamed', session => session.renameSheet(1, 'Deux'), false],
  ['a sheet hidden', session => session.sheetState(1, 'hidden'), false],
  ['an entry rule made', session => session.setEntryRule(0, blockNamed('A1'), RULE), false],
  ['buttons to sift by', session => session.siftButtons(0, blockNamed('A1:A3')), false],
  ['a macro that paints', session => session.runMacro('Paints', START), false],
  ['a macro that types', session => session.runMacro('Types', START), true],
  ['a row put in', session => session.shiftLines(0, 'row', 1, 1, true), true],
];

test('by hand, answers wait after what can alter one, and after nothing else', t => {
  const code = 'Sub Paints()\nRange("A1").Font.Bold = True\nEnd Sub\nSub Types()\nRange("A1").Value = 3\nEnd Sub';
  for (const [what, change, waits] of WAITS) {
    const session = macroSession(t, code, book);
    session.setCalcMode(true);
    assert.partialDeepStrictEqual(change(session), { ok: true, byHand: { waiting: waits } }, what);
    session.workOutNow();
    assert.partialDeepStrictEqual(
      session.undo(newest(session)),
      { ok: true, byHand: { waiting: waits } },
      `${what}, undone`,
    );
  }
});

test('by hand, an undo brings back what the screen showed, and a save works everything out', t => {
  const session = madeSession(t, book);
  session.setCalcMode(true);
  session.type(0, cellNamed('A1'), '3');
  session.type(0, cellNamed('A1'), '4');
  session.undo(newest(session));
  assert.deepEqual([shown(session, 'A1'), shown(session, 'B1'), waiting(session)], ['3', '20', true]);
  session.type(0, cellNamed('A1'), '5');
  assert.equal(shown(session, 'B1'), '20');

  const saved = session.save();
  assert.partialDeepStrictEqual(saved, { saved: true, workedOut: true, byHand: { waiting: false } });
  assert.deepEqual([shown(session, 'B1'), session.dirty()], ['50', false]);
  assert.match(session.rail?.parts().get('xl/worksheets/sheet1.xml')?.text() ?? '', /<f>A1\*10<\/f><v>50<\/v>/);
});

test('by hand, a spill that met something in its way shows so until F9', t => {
  const session = madeSession(t, { One: { A1: 1, A2: 2, C2: 'full' } });
  session.type(0, cellNamed('C1'), '=A1:A2*3');
  session.setCalcMode(true);
  assert.equal(shown(session, 'C1'), '#SPILL!');
  assert.partialDeepStrictEqual(session.clear(0, blockNamed('C2')), { ok: true, byHand: { waiting: true } });
  assert.equal(shown(session, 'C1'), '#SPILL!');
  session.workOutNow();
  assert.deepEqual([shown(session, 'C1'), shown(session, 'C2')], ['3', '6']);
});

test('a workbook saved by hand opens so, and as you go nothing is held', t => {
  const workbook =
    '<workbook xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"><sheets><sheet name="One" sheetId="1" r:id="rId1"/><sheet name="Two" sheetId="2" r:id="rId2"/></sheets><calcPr calcId="191029" calcMode="manual"/></workbook>';
  const session = madeSession(t, book, { parts: { 'xl/workbook.xml': workbook } });
  assert.partialDeepStrictEqual(session.calcMode(), { byHand: true, words: 'by hand', waiting: false });
  assert.equal(session.rail, null);
  session.type(0, cellNamed('A1'), '3');
  assert.deepEqual([shown(session, 'B1'), waiting(session)], ['20', true]);
  const answer = session.setCalcMode(false);
  assert.partialDeepStrictEqual(answer, { ok: true, byHand: null });
  assert.deepEqual([shown(session, 'B1'), session.workOutNow().worked], ['30', false]);
});
