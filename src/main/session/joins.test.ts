/** Cells joined into one that keeps what the first of them with something in it holds. */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { blockNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import { folderFor, madeSession, sessionOver, shown } from '../../../test/session.ts';
import { areaRef } from '../../xlsx/rail/areas.ts';
import type { Session } from './index.ts';

const cells = (session: Session, ...refs: readonly string[]) => refs.map(ref => shown(session, ref)).join(' | ');

test('what stands in another of the joined cells goes into the first, and whoever reads it follows', t => {
  const session = madeSession(t, {
    One: { B1: 'Budget 2026', C3: ['=2*4', 8], A5: ['=B1&"!"', 'Budget 2026!'], B5: ['=A1&"."', '.'], C5: ['=C3', 8] },
  });
  const opened = cells(session, 'A1', 'B1', 'A3', 'C3', 'A5', 'B5', 'C5');
  assert.deepEqual(session.joinLoses(0, blockNamed('A1:C1')), { count: 0, stays: 'B1' });
  assert.equal(why(session.join(0, blockNamed('A1:C1'), { centre: true })), null);
  assert.equal(why(session.join(0, blockNamed('A2:C3'), { across: true })), null);
  const now = 'Budget 2026 |  | 8 |  | Budget 2026! | Budget 2026. | 8';
  assert.equal(cells(session, 'A1', 'B1', 'A3', 'C3', 'A5', 'B5', 'C5'), now);
  assert.deepEqual(
    session.changes().map(({ what, ref }) => [what, ref]),
    [
      ['Joined, row by row', 'A2:C3'],
      ['Joined and centred', 'A1:C1'],
    ],
  );

  assert.equal(session.save().saved, true);
  const again = sessionOver(join(folderFor(t), 'Again.xlsx'), readFileSync(session.path));
  assert.equal(cells(again, 'A1', 'B1', 'A3', 'C3', 'A5', 'B5', 'C5'), now);
  assert.deepEqual(again.prep.reader.sheet(0)!.merges.map(areaRef), ['A1:C1', 'A2:C2', 'A3:C3']);
  for (const { id } of session.changes()) assert.equal(why(session.undo(id)), null);
  assert.equal(cells(session, 'A1', 'B1', 'A3', 'C3', 'A5', 'B5', 'C5'), opened);
});

test('of several values the first one stays, also where some of the cells were joined before', t => {
  const session = madeSession(t, { One: { B1: 'Title', C2: 'below' } });
  assert.equal(why(session.join(0, blockNamed('B1:C1'))), null);
  assert.deepEqual(session.joinLoses(0, blockNamed('A1:C2')), { count: 1, stays: 'B1' });
  assert.equal(why(session.join(0, blockNamed('A1:C2'))), null);
  assert.equal(cells(session, 'A1', 'B1', 'C2'), 'Title |  | ');
  assert.deepEqual(session.prep.reader.sheet(0)!.merges.map(areaRef), ['A1:C2']);
  assert.equal(session.save().saved, true);
});
