/** Formulas as a person types them, as they stand in the workbook and once it is saved and opened again. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { savedAgain, typedBook } from '../../../test/everyday.ts';
import { cellNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import { shown } from '../../../test/session.ts';
import { REFUSE_SIGN_FORMULA } from '../../xlsx/numbers/typing.ts';
import { editTextOf } from '../sheets/index.ts';
import type { Session } from './index.ts';

const typedAs = ({ prep }: Session, ref: string, sheet = 0): string => editTextOf(prep, sheet, cellNamed(ref));

test('a formula typed at the number pad begins with its sign, and a phone number is none', t => {
  const made = typedBook(t, { C2: '21' });
  const cases: readonly (readonly [typed: string, formula: string, shown: string])[] = [
    ['+C2*2', '=+C2*2', '42'],
    ['-c2*2', '=-C2*2', '-42'],
    ['+5+sum(C1:C3)', '=5+SUM(C1:C3)', '26'],
  ];
  for (const [at, [typed]] of cases.entries()) {
    assert.equal(why(made.type(0, cellNamed(`A${at + 1}`), typed)), null, typed);
  }
  assert.equal(why(made.type(0, cellNamed('B1'), '-C2', { all: 'B1:B2' })), null);
  for (const typed of ['+49-30-1234567', '--5', '-approx(5)', '- see C2']) {
    assert.equal(why(made.type(0, cellNamed('D1'), typed)), REFUSE_SIGN_FORMULA, typed);
  }
  assert.equal(why(made.paste(0, { top: 1, left: 5, bottom: 1, right: 5 }, { text: '+C2*2' })), null);
  for (const session of [made, savedAgain(t, made)]) {
    for (const [at, [, formula, answer]] of cases.entries()) {
      assert.deepEqual([typedAs(session, `A${at + 1}`), shown(session, `A${at + 1}`)], [formula, answer]);
    }
    assert.deepEqual([typedAs(session, 'B2'), typedAs(session, 'E1')], ['=-C3', '+C2*2']);
  }
});
