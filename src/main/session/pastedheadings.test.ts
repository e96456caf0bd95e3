/** A fresh export goes over a table, headings and all: those that say something else rename their columns. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { savedAgain } from '../../../test/everyday.ts';
import { blockNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import { madeSession, shown } from '../../../test/session.ts';
import { tableOn, tableSheet } from '../../../test/tables.ts';
import type { Session } from './index.ts';

const TABLE =
  '<table xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" id="1" name="Sales" displayName="Sales" ref="A1:C3" totalsRowShown="0"><autoFilter ref="A1:C3"/><tableColumns count="3"><tableColumn id="1" name="Who"/><tableColumn id="2" name="2024"/><tableColumn id="3" name="Net_x000a_price"/></tableColumns></table>';
const CELLS = { A1: 'Who', B1: '2024', C1: 'Net\nprice', A2: 'Ada', B2: 5, C2: 1, A3: 'Bob', B3: 6, C3: 2 };
/** The export again, as cells of the workbook. */
const FRESH = { E1: 'Who', F1: 2024, G1: 'Net\nprice', E2: 'Eve', F2: 7, G2: 3, E3: 'Bob', F3: 8, G3: 4 };

const SAME = 'Who\t2024\t"Net\r\nprice"\r\nEve\t7\t3\r\nBob\t8\t4';
const HELD = ['Who', '2024', 'Net\nprice', 'Eve', '7', '3', 'Bob', '8', '4'];

const held = (session: Session) => 'A1 B1 C1 A2 B2 C2 A3 B3 C3'.split(' ').map(ref => shown(session, ref));

test('a fresh export goes over a table with its headings', t => {
  const made = () => madeSession(t, { One: tableSheet({ ...CELLS, ...FRESH }) }, tableOn(TABLE));
  const pasted = made();
  assert.equal(why(pasted.paste(0, blockNamed('A1'), { text: SAME })), null);
  const copied = made();
  const copy = copied.copy(0, blockNamed('E1:G3'));
  assert.ok(copy.ok);
  assert.equal(why(copied.paste(0, blockNamed('A1'), { text: copy.text })), null);
  for (const session of [pasted, copied]) {
    assert.deepEqual(held(session), HELD);
    assert.deepEqual(held(savedAgain(t, session)), HELD);
  }
  for (const [was, now] of [
    ['Who', 'who'],
    ['2024', '2025'],
  ] as const) {
    const session = made();
    assert.equal(why(session.paste(0, blockNamed('A1'), { text: SAME.replace(was, now) })), null);
    const others = HELD.map(one => (one === was ? now : one));
    assert.deepEqual([held(session), held(savedAgain(t, session))], [others, others]);
  }
  const session = made();
  assert.equal(
    why(session.paste(0, blockNamed('A1'), { text: SAME.replace('Who', '') })),
    'A1 is a heading of the table "Sales". Type another over it to change it.',
  );
  assert.equal(session.changes().length, 0);
});
