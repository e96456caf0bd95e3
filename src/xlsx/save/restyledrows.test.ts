/*
 * Holds the row comparison to one sound rewrite and to texts that each depart from it in a single
 * way: a value, a type, another format, a cell gone or written twice, an attribute of the row, a
 * comment. Format 7 is the one asked for throughout.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { StyledCell } from '../rail/types/questions.ts';
import { restyledRow } from './restyledrows.ts';

test('a row is let go where nothing but the formats asked for is new in it', () => {
  const look = (changes = true) => ({ changes }) as StyledCell;
  const looks = new Map([
    ['A5', look()],
    ['B5', look()],
    ['C5', look(false)],
  ]);
  // A5 has no format, so one is put in; B5 trades 2 for 7. C5 has a look that changes nothing: it
  // counts towards the three, yet must keep its text. Z5 has no look.
  const was = '<row r="5"><c r="A5"><v>1</v></c><c r="B5" s="2" t="s"><v>0</v></c><c r="C5"/><c r="Z5"><v>3</v></c>';
  const now = was.replace('r="A5"', 'r="A5" s="7"').replace('s="2"', 's="7"');
  const cases: readonly (readonly [after: string, isRight: boolean])[] = [
    [now, true],
    [was, false],
    [now.replace('<v>1<', '<v>2<'), false],
    [now.replace('s="7" t="s"', 's="8" t="s"'), false],
    [now.replace('r="Z5"', 'r="Z5" s="7"'), false],
    [now.replace('r="C5"', 'r="C5" s="7"'), false],
    [now.replace('t="s"', 't="str"'), false],
    [now.replace(' t="s"', ' t="s" s="9"'), false],
    [now.replace('<c r="C5"/>', ''), false],
    [`${now}<c r="Z5"><v>3</v></c>`, false],
    [now.replace('<row r="5">', '<row r="5" ht="9">'), false],
    [now.replace('<c r="C5"/>', '<c r="C5"/><!-- -->'), false],
  ];
  for (const [after, isRight] of cases) {
    assert.equal(
      restyledRow(was, after, looks, 3, (_, s) => s === 7),
      isRight,
      after,
    );
  }
  // One more was asked for, which the row lacks.
  assert.equal(
    restyledRow(was, now, looks, 4, (_, s) => s === 7),
    false,
  );
});
