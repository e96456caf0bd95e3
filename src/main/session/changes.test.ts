import assert from 'node:assert/strict';
import { test } from 'node:test';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import { madeSession } from '../../../test/session.ts';
import { whatOf, whereOf } from '../../bridge/changewords.ts';
import { put, standing } from '../../xlsx/rail/state.ts';
import type { Session } from './index.ts';

test('the list of changes says the same asked after each change and asked once at the end', context => {
  const steps: readonly ((session: Session) => { readonly ok: boolean })[] = [
    session => session.type(0, cellNamed('B2'), '0.5'),
    session => session.type(0, cellNamed('B3'), '1.5'),
    session => session.type(0, cellNamed('C5'), '=B2+B3'),
    session => session.shiftLines(0, 'row', 3, 1, true),
    session => session.format(0, blockNamed('B1:B2'), 'numFmt', 10),
    session => session.shiftLines(0, 'col', 1, 2, true),
    session => session.width(0, 1, 2, 20),
    session => session.undo(session.changes().find(({ kind }) => kind === 'format')!.id),
    session => session.addSheet(0),
    session => session.moveSheet(0, 1),
    session => session.type(0, cellNamed('D2'), ''),
    session => session.shiftLines(0, 'row', 1, 1, false),
    session => session.renameSheet(0, 'Figures'),
    session => session.deleteSheet(0),
    session => session.undo(session.changes()[0]!.id),
    session => session.undo(session.changes()[0]!.id),
    session => session.format(0, blockNamed('A1:F9'), 'numFmt', 9),
  ];
  const asked = madeSession(context, { One: { A1: 1, B2: 2, B3: 3 } });
  for (const [last, step] of steps.entries()) {
    assert.partialDeepStrictEqual(step(asked), { ok: true });
    const once = madeSession(context, { One: { A1: 1, B2: 2, B3: 3 } });
    for (const other of steps.slice(0, last + 1)) other(once);
    assert.deepEqual(asked.changes(), once.changes(), `step ${last}`);
  }
});

test('what stood in a cell of a copied sheet is what it was copied with', t => {
  const session = madeSession(t, { Plan: { A1: 80, A2: 5, A3: 6 } });
  session.type(0, cellNamed('A2'), '81');
  session.type(0, cellNamed('A3'), '=A1*2');
  assert.equal(why(session.copySheet(0)), null);
  for (const ref of ['A1', 'A2', 'A3', 'A4']) session.type('n1', cellNamed(ref), '160');
  session.type('n1', cellNamed('A2'), '170');
  const rows = session.changes().filter(({ sheet, ref }) => sheet === 1 && ref !== null);
  assert.deepEqual(
    rows.map(row => ('was' in row ? `${row.ref} ${row.was} → ${row.now}` : row)),
    ['A2 81 → 170', 'A4  → 160', 'A3 =A1*2 → 160', 'A1 80 → 160'],
  );
});

test('a PivotTable is listed on its sheet, where it begins', t => {
  const session = madeSession(
    t,
    { List: { D1: 'Town', E1: 'Sales', D2: 'Bath', E2: 7 } },
    { options: { userName: 'Ada' } },
  );
  const layout = { down: [0], across: [], value: { field: 1, count: false } };
  assert.equal(why(session.makeSummary(0, blockNamed('D1:E2'), layout)), null);
  // It comes with its sheet, as one change: by itself it says where it stands.
  const rail = session.rail!.state;
  for (const { group: _, ...table } of standing(rail, 'summary')) put(rail, table);
  const { sheet, ref, row, col } = session.changes()[0]!;
  assert.deepEqual([sheet, ref, row, col], [0, 'A3:B5', 3, 1]);
});

test('a typed figure that its total counts since is told as it was typed, and no longer once its cells went elsewhere', t => {
  const session = madeSession(t, { List: { A2: 9, B1: 1, B2: 1, B3: 2, B5: ['=SUM(B1:B3)', 4] } });
  const told = () => session.changes().map(change => `${whereOf(change)}: ${whatOf(change)}`);
  session.type(0, cellNamed('B4'), '20');
  assert.deepEqual(told(), ['List!B4: empty → 20']);
  assert.equal(why(session.moveBetween(0, blockNamed('B1:B1048576'), blockNamed('A1:A1048576'))), null);
  assert.deepEqual(told(), ['List!A1:A5: Moved in between others', 'The workbook: Replaced by later changes']);
});
