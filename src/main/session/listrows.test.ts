/** A new row under a plain list goes on as the rows above it do, in a change of its own. */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { MadeSheet } from '../../../test/book.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import { folderFor, madeSession, sessionOver, shown } from '../../../test/session.ts';
import type { Session } from './index.ts';
import { railOf } from './steps.ts';

const formula = (session: Session, ref: string): string => {
  const held = railOf(session).contentAt(0, cellNamed(ref).row, cellNamed(ref).col);
  return held.why === undefined && held.value.kind === 'f' ? held.value.text : '';
};
const typed = (session: Session, ref: string, text: string) => why(session.type(0, cellNamed(ref), text));
const undone = (session: Session) => why(session.undo(session.changes()[0]!.id));
const isBold = (session: Session, ref: string): boolean => {
  const { row, col } = cellNamed(ref);
  const cell = session.prep.reader.rows(0, row, row)[0]?.cells.find(one => one.cell.col === col);
  return session.prep.looks[cell?.cell.s ?? 0]?.font.bold === true;
};

/** Five records: what was bought, how many, at what price, and what that comes to, with and without tax. */
const list = (rows = 5): MadeSheet => {
  const cells: Record<string, MadeSheet[string]> = { A1: 'Item', B1: 'Count', C1: 'Price', D1: 'Sum', E1: 'Taxed' };
  for (let row = 2; row < rows + 2; row++) {
    Object.assign(cells, { [`A${row}`]: `No. ${row}`, [`B${row}`]: row, [`C${row}`]: 10 });
    Object.assign(cells, { [`D${row}`]: [`=B${row}*C${row}`, row * 10], [`E${row}`]: [`=D${row}*1.5`, row * 15] });
  }
  return cells;
};

const without = (cells: MadeSheet, ...refs: readonly string[]): MadeSheet =>
  Object.fromEntries(Object.entries(cells).filter(([ref]) => !refs.includes(ref)));

test('a figure typed under a list brings the formulas that read it, and a total goes on counting it', t => {
  const session = madeSession(t, { List: { ...list(), B8: ['=SUM(B2:B6)', 20], C8: ['=MAX(C2:C6)', 10] } });
  session.format(0, blockNamed('A3:A6'), 'bold', true);
  assert.equal(typed(session, 'A7', 'No. 7'), null);
  assert.deepEqual([isBold(session, 'A7'), formula(session, 'D7')], [true, '']);
  assert.equal(undone(session), null);
  assert.deepEqual([isBold(session, 'A7'), shown(session, 'A7')], [false, 'No. 7']);
  assert.equal(why(session.redo()), null);
  assert.equal(typed(session, 'B7', '7'), null);
  assert.deepEqual(
    ['D7', 'E7', 'B8'].map(ref => formula(session, ref)),
    ['B7*C7', 'D7*1.5', 'SUM(B2:B7)'],
  );
  assert.equal(undone(session), null);
  assert.deepEqual([formula(session, 'D7'), shown(session, 'B7'), shown(session, 'B8')], ['', '7', '27']);
  assert.equal(typed(session, 'C7', '20'), null);
  assert.deepEqual([shown(session, 'D7'), shown(session, 'E7'), formula(session, 'C8')], ['140', '210', 'MAX(C2:C7)']);
  assert.partialDeepStrictEqual(session.save(), { saved: true });
  const later = sessionOver(join(folderFor(t), 'Again.xlsx'), readFileSync(session.path));
  assert.deepEqual([shown(later, 'E7'), isBold(later, 'A7')], ['210', true]);
  while (session.changes()[0]) assert.equal(undone(session), null);
  assert.equal(session.rail?.parts().size, 0);
});

test('a total counts the formula that goes on above it, and Undo takes both back together', t => {
  const session = madeSession(t, { List: { ...list(), C7: 10, D8: ['=SUM(D2:D6)', 200] } });
  assert.equal(typed(session, 'B7', '7'), null);
  assert.deepEqual(
    [formula(session, 'D7'), formula(session, 'D8'), shown(session, 'D8')],
    ['B7*C7', 'SUM(D2:D7)', '270'],
  );
  assert.equal(undone(session), null);
  assert.deepEqual([formula(session, 'D7'), formula(session, 'D8'), shown(session, 'B7')], ['', 'SUM(D2:D6)', '7']);
  assert.equal(why(session.redo()), null);
  assert.equal(shown(session, 'D8'), '270');
  assert.partialDeepStrictEqual(session.save(), { saved: true });
});

test('what does not follow from the rows above is left to the person', t => {
  const cases: readonly (readonly [says: string, cells: MadeSheet, ref: string, text: string, formulas: string])[] = [
    ['four rows have the formula', list(4), 'B6', '6', 'B6*C6'],
    ['three rows have it', list(3), 'B5', '5', ''],
    ['one of the last four has another', { ...list(), D4: ['=B4+C4', 14] }, 'B7', '7', ''],
    ['the first has another', { ...list(), D2: ['=B2+C2', 12] }, 'B7', '7', 'B7*C7'],
    ['a column between is left empty', without(list(), 'C3', 'C4', 'C5', 'C6'), 'B7', '7', 'B7*C7'],
    ['no formula reads it', list(), 'A7', 'Total', ''],
    ['it is no figure as those above', list(), 'B7', 'none', ''],
    ['it is a formula itself', list(), 'B7', '=SUM(B2:B6)', ''],
    ['a row of totals', { ...list(), B7: ['=SUM(B2:B6)', 20] }, 'C7', '7', ''],
    ['a row is left out', list(), 'B8', '8', ''],
    ['something stands there', { ...list(), D7: 'no' }, 'B7', '7', ''],
  ];
  for (const [says, cells, ref, text, reads] of cases) {
    const session = madeSession(t, { List: cells });
    assert.equal(typed(session, ref, text), null, says);
    assert.equal(formula(session, `D${cellNamed(ref).row}`), reads, says);
    assert.equal(session.changes().length, reads === '' ? 1 : 2, says);
  }
});

test('a new row looks as three of the last five rows do', t => {
  for (const [bold, goesOn] of [
    [['A2:E4'], true],
    [['A3:E4', 'A6:E6'], true],
    [['A5:E6'], false],
  ] as const) {
    const session = madeSession(t, { List: list() });
    for (const block of bold) session.format(0, blockNamed(block), 'bold', true);
    assert.equal(typed(session, 'B7', '7'), null);
    assert.deepEqual(
      ['A7', 'B7', 'E7'].map(ref => isBold(session, ref)),
      [goesOn, goesOn, goesOn],
      bold.join(),
    );
  }
});
