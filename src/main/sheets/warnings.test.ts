/** The small green triangles are kept by row, and go by what stands in other rows too. */

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { madeSession } from '../../../test/session.ts';
import type { Session } from '../session/index.ts';

/** The cells of the first ten rows that carry a warning. */
const warned = (session: Session): readonly string[] =>
  session.warnings(0, blockNamed('A1:Z10')).map(([row, col]) => `${col}:${row}`);

test('a warning comes and goes with the cells beside it and with those it reads', test => {
  const session = madeSession(test, {
    Costs: {
      ...{ A1: 1, A2: 2, A3: 3, A4: 4, A5: 5 },
      ...{ B1: ['=A1*2', 2], B2: ['=A2*3', 6], B3: ['=A3*2', 6] },
      D8: ['=SUM(A1:A5)', 15],
    },
  });
  const type = (ref: string, text: string): void => assert.equal(session.type(0, cellNamed(ref), text).ok, true, ref);
  assert.deepEqual(warned(session), ['2:2'], 'unlike the formulas above and below');
  type('B3', '=A3*3');
  assert.deepEqual(warned(session), []);
  type('B3', '=A3*2');
  assert.deepEqual(warned(session), ['2:2']);
  type('A6', '6');
  assert.deepEqual(warned(session), ['2:2', '4:8'], 'the sum leaves out the figure below what it adds');
  session.format(0, blockNamed('A1:B3'), 'bold', true);
  assert.deepEqual(warned(session), ['2:2', '4:8']);
  type('A6', '');
  type('B1', '7');
  assert.deepEqual(warned(session), []);
  session.undoAll();
  assert.deepEqual(warned(session), ['2:2']);
  assert.deepEqual(session.warnings(0, blockNamed('C1:Z10')), [], 'only what is asked about is looked at');
});
