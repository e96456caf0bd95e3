/** Pictures go along with cells that are copied on their sheet; what else lies there stays, and the answer says so. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { savedAgain, typedBook } from '../../../test/everyday.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import type { Session } from './index.ts';
import { railOf } from './steps.ts';

/** One red dot. */
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==';

/** Where each thing of the first sheet begins. */
const things = (session: Session): readonly string[] =>
  railOf(session)
    .thingsNow(0)
    .map(({ kind, anchor }) => `${kind} ${anchor?.from.row} ${anchor?.from.col}`);

const pasted = (session: Session, from: string, to: string, sheet: 0 | 'n1' = 0, how = 'all') => {
  const copy = session.copy(0, blockNamed(from));
  assert.ok(copy.ok);
  const answer = session.paste(sheet, blockNamed(to), { text: copy.text, how });
  assert.equal(why(answer), null);
  return answer.ok ? answer.said : null;
};

test('a picture in the cells is copied with them, one of the file as one put on here', t => {
  const opened = typedBook(t, { A2: 'Lamp', A3: '5' });
  assert.ok(opened.picture(0, cellNamed('B2'), { name: 'dot.png', data: DOT }).ok);
  for (const made of [opened, savedAgain(t, opened)]) {
    assert.equal(pasted(made, 'A2:C3', 'A10'), null);
    // Whole rows, and a copy copied again.
    assert.equal(pasted(made, 'A10:XFD10', 'A15'), null);
    assert.equal(pasted(made, 'A2:C3', 'A20', 0, 'values'), null);
    const all = ['picture 1 1', 'picture 9 1', 'picture 14 1'];
    assert.deepEqual(things(made), all);
    const again = savedAgain(t, made);
    assert.deepEqual(things(again), all);
    assert.equal(again.prep.book.pkg.names().filter(name => name.startsWith('xl/media/')).length, 1);

    assert.ok(made.shape(0, cellNamed('C2'), 'ellipse').ok);
    assert.match(pasted(made, 'A2:E9', 'A30') ?? '', /^Oval \d+ stays where it is: only pictures are copied/);
    assert.equal(things(made).filter(one => one.startsWith('picture')).length, 4);
    assert.match(
      pasted(made, 'A2:B3', 'A40:B43') ?? '',
      /^Picture \d+ stays where it is: pictures are copied with cells/,
    );
    made.addSheet(0);
    assert.match(
      pasted(made, 'A2:B3', 'A1', 'n1') ?? '',
      /^Picture \d+ stays on its sheet: only cells go to another\.$/,
    );
    assert.ok(made.undoAll().ok);
  }
});
