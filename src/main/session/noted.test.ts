import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cellNamed } from '../../../test/places.ts';
import { madeSession } from '../../../test/session.ts';

test('rows deleted from a list tell of what stood in a list beside it', t => {
  const cells = { A1: 'What', B1: 'Cost', E1: 'Kinds', F1: 'Sum' };
  for (const row of [2, 3, 4, 5, 6]) {
    Object.assign(cells, { [`A${row}`]: `No. ${row}`, [`B${row}`]: row });
    if (row < 5) Object.assign(cells, { [`E${row}`]: `Kind ${row}`, [`F${row}`]: [`B${row}`, row] });
  }
  for (const [chosen, at, count, says] of [
    ['B3', 3, 1, '“Kind 3” in E3, beside the list, went too.'],
    ['A2', 2, 2, '“Kind 2” in E2 and 1 more cell beside the list went too.'],
    ['E3', 3, 1, '“No. 3” in A3 and 1 more cell beside the list went too.'],
    ['B4', 4, 1, '“Kind 4” in E4, beside the list, went too.'],
    // Nothing stands beside it there, and what is chosen is elsewhere.
    ['B6', 6, 1, undefined],
    ['B6', 3, 1, undefined],
  ] as const) {
    const session = madeSession(t, { List: cells });
    session.chosen = { sheet: 0, ...cellNamed(chosen) };
    const deleted = session.shiftLines(0, 'row', at, count, false);
    assert.ok(deleted.ok);
    assert.equal(deleted.noted, says, `${chosen} ${at}`);
  }
});
