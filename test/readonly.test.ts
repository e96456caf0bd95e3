/** Every change that a session can make, asked of a workbook that is open to read only. */

import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { LOCK_KINDS } from '../scripts/corpus/besidekinds.ts';
import { KINDS } from '../scripts/corpus/changes.ts';
import { newWorkbook } from '../src/xlsx/files/blank.ts';
import { cellNamed } from './places.ts';
import { folderFor, sessionOver } from './session.ts';

// Fills a small table while the session still takes changes, then sets it to read only and tries
// every listed change at three rows. None may succeed, and the count of changes must stay as it
// was.
test('a workbook open to read only takes no change', t => {
  const session = sessionOver(join(folderFor(t), 'Read.xlsx'), newWorkbook());
  const cells = { A1: 'Region', A2: 'East', A3: 'West', B1: 'Sales', B2: '5', B3: '7' };
  for (const [ref, text] of Object.entries(cells)) assert.ok(session.type(0, cellNamed(ref), text).ok);
  const stood = session.changes().length;
  session.readOnly = true;
  for (const { what, make } of [...KINDS, ...LOCK_KINDS]) {
    // Column 2 holds text in row 1, a number in row 2 and nothing in row 9. A missing answer
    // passes as a refusal too.
    for (const row of [1, 2, 9]) assert.ok(!make(session, { sheet: 0, row, col: 2 })?.ok, what);
  }
  assert.equal(session.changes().length, stood);
});
