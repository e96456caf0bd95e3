import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type MadeSheet, sheetXml } from '../../../../test/book.ts';
import { blockNamed, cellNamed } from '../../../../test/places.ts';
import { madeSession, shown } from '../../../../test/session.ts';

test('totals and summary tables of a sifted list reach over the column added beside its buttons', t => {
  const cells: MadeSheet = {
    ...{ A1: 'Town', A2: 'Ely', A3: 'Ayr', B1: 'Sum', B2: 1, B3: 2, A4: 'Total', B4: ['=SUM(B2:B3)', 3] },
    ...{ C1: 'Land', C2: ['=A2&"!"', 'Ely!'], C3: ['=A3&"!"', 'Ayr!'] },
  };
  const session = madeSession(t, { List: sheetXml(cells, '<autoFilter ref="A1:B3"/>') });
  for (const cell of ['A2', 'C3']) {
    assert.partialDeepStrictEqual(session.summaryList(0, blockNamed(cell)), { ok: true, ref: 'A1:C3' }, cell);
    assert.partialDeepStrictEqual(session.listInfo(0, blockNamed(cell)), { ok: true, block: 'A1:C4' }, cell);
  }
});

test('repeats take along what is worked out beside the buttons, and it can be sorted by', t => {
  const cells: MadeSheet = {
    ...{ A1: 'Town', A2: 'Ely', A3: 'Ely', A4: 'Ayr', B1: 'Land', B2: ['=A2&"!"', 'Ely!'] },
    ...{ B3: ['=A3&"!"', 'Ely!'], B4: ['=A4&"!"', 'Ayr!'] },
  };
  const session = madeSession(t, { List: sheetXml(cells, '<autoFilter ref="A1:A4"/>') });
  const info = session.rowsInfo(0, blockNamed('A2'));
  assert.partialDeepStrictEqual(info, { ok: true, block: 'A1:B4', headings: true });
  assert.partialDeepStrictEqual(session.removeRepeats(0, blockNamed('A1:B4'), { columns: [1, 2], headings: true }), {
    removed: 1,
  });
  assert.deepEqual([shown(session, 'B3'), shown(session, 'B4')], ['Ayr!', '']);
});

test('a record that would come to stand in a row without its formula is asked about', t => {
  const cells: MadeSheet = { A1: 'Sum', A2: 5, A4: 3, B1: 'Twice', B2: ['=A2*2', 10], B4: ['=A4*2', 6] };
  const session = madeSession(t, { List: sheetXml(cells, '<autoFilter ref="A1:A4"/>') });
  const sort = (answered = {}) => session.quickSort(0, blockNamed('A2'), cellNamed('A2'), false, answered);
  assert.partialDeepStrictEqual(sort(), { ok: false, ask: 'alone' });
  assert.partialDeepStrictEqual(sort({ alone: false }), { ok: true, sorted: 'A1:B4' });
  assert.deepEqual([shown(session, 'B2'), shown(session, 'B3')], ['6', '10']);
});
