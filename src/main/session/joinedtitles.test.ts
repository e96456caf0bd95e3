/** A title joined over the columns of a list: what is done to the list, a column or the title does that and no more. */

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import { folderFor, madeSession, sessionOver, shown } from '../../../test/session.ts';
import type { Session } from './index.ts';

const CELLS = { A1: 'Report', A2: 'a', B2: 'b', C2: 'c', D2: 'd', E2: 'e', A3: 1, B3: 2, C3: 3, D3: 4, E3: 5 };

/** As it was made, and as it was saved and opened again. */
function both(t: TestContext): readonly Session[] {
  const made = madeSession(t, { List: CELLS });
  assert.equal(why(made.join(0, blockNamed('A1:E1'), { centre: true })), null);
  assert.equal(why(made.format(0, blockNamed('A1:E1'), 'fill', 'FFF2CC')), null);
  assert.equal(made.save().saved, true);
  return [made, sessionOver(join(folderFor(t), 'Again.xlsx'), readFileSync(made.path))];
}

const joined = (session: Session) =>
  (session.prep.reader.sheet(0)?.merges ?? []).map(({ top, left, bottom, right }) => [top, left, bottom, right].join());
const texts = (session: Session, refs: string) => refs.split(' ').map(ref => shown(session, ref));
const fill = (session: Session, ref: string) =>
  session.prep.looks[
    Number(
      session.prep.reader
        .rows(0, 1, 40)
        .flatMap(({ cells }) => cells)
        .find(({ cell }) => cell.ref === ref)?.cell.s ?? 0,
    )
  ]?.fill;

test('a whole column under a title is changed alone', t => {
  const column = 'C1:C1048576';
  for (const session of both(t)) {
    assert.equal(why(session.clear(0, blockNamed(column))), null);
    assert.deepEqual(texts(session, 'A1 B3 C2 C3 D3'), ['Report', '2', '', '', '4']);
    assert.equal(why(session.format(0, blockNamed(column), 'bold', true)), null);
    assert.deepEqual(session.changes()[0]?.ref, 'C:C');
    assert.equal(why(session.shiftLines(0, 'col', 3, 1, false)), null);
    assert.deepEqual([texts(session, 'A1 B3 C3'), joined(session)], [['Report', '2', '4'], ['1,1,1,4']]);
    assert.equal(why(session.shiftLines(0, 'col', 1, 1, false)), null);
    assert.deepEqual([texts(session, 'A1 A3 B3'), joined(session)], [['Report', '2', '4'], ['1,1,1,3']]);
    assert.equal(session.save().saved, true);
    for (let left = 4; left > 0; left--) assert.equal(why(session.undo(session.changes()[0]!.id)), null);
    assert.deepEqual([texts(session, 'A1 C3 E3'), joined(session)], [['Report', '3', '5'], ['1,1,1,5']]);
  }
});

test('looks and values of a block with whole joined cells are copied, and its looks cleared', t => {
  const yellow = '#FFF2CC';
  for (const session of both(t)) {
    const copied = (how: string, to: string) => {
      const copy = session.copy(0, blockNamed('A1:E3'));
      return why(copy.ok ? session.paste(0, blockNamed(to), { how, text: copy.text }) : copy);
    };
    assert.equal(copied('values', 'A11'), null);
    assert.deepEqual([texts(session, 'A11 B11 E13'), joined(session)], [['Report', '', '5'], ['1,1,1,5']]);
    assert.equal(copied('formats', 'A21'), null);
    assert.deepEqual(
      [texts(session, 'A21 E23'), joined(session)],
      [
        ['', ''],
        ['1,1,1,5', '21,1,21,5'],
      ],
    );
    assert.equal(copied('values', 'A21'), null, 'onto cells joined alike');
    assert.deepEqual(texts(session, 'A21 E23'), ['Report', '5']);
    assert.equal(why(session.copyLook(0, blockNamed('A1:E1'), 0, blockNamed('A31:E31'))), null);
    assert.deepEqual([fill(session, 'A31'), joined(session).at(-1)], [yellow, '31,1,31,5']);
    assert.equal(why(session.clearLooks(0, blockNamed('A1:E2'))), null);
    assert.notEqual(fill(session, 'A1'), yellow);
    assert.match(why(session.clearLooks(0, blockNamed('B1:C2'))) ?? '', /^B1 is covered by the merged cell A1/);
    assert.equal(session.type(0, cellNamed('C41'), 'kept').ok, true);
    assert.match(copied('formats', 'A41') ?? '', /^C41 holds something, which the look of joined cells would cover/);
    assert.equal(session.save().saved, true);
  }
});
