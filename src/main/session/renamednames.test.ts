/** A name that is called otherwise has all that reads it say so, here as in Excel. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { savedAgain, typedBook } from '../../../test/everyday.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import { shown } from '../../../test/session.ts';
import type { Session } from './index.ts';

const LISTED = {
  ...{ type: 'list', operator: 'between', value1: '=Rate', value2: '', allowBlank: true, showDropDown: false },
  ...{ showInput: true, promptTitle: '', prompt: '', showError: true, errorStyle: 'stop', errorTitle: '', error: '' },
} as const;

const renamed = (session: Session, from: string, to: string) => {
  const { key, text, comment } = session.names().names.find(({ name }) => name === from)!;
  return session.setName(key, { name: to, text: `=${text}`, scope: -1, comment });
};

/** What the cells, a dropdown and the names say. */
function says(session: Session): string {
  const rule = session.entryRule(0, cellNamed('D1'));
  const cells = ['B1', 'B2', 'B3'].map(ref => session.editText(0, cellNamed(ref)));
  return [...cells, rule.ok ? rule.rule?.formula1 : rule.why, ...session.names().names.map(({ text }) => text)].join(
    ' ',
  );
}

test('a used name is renamed wherever it is read', t => {
  const made = typedBook(t, { A1: '2' });
  const named = (name: string, text: string) => made.setName(null, { name, text, scope: -1, comment: '' });
  assert.ok(named('Rate', '=Sheet1!$A$1').ok && named('Twice', '=Rate*2').ok);
  for (const [ref, text] of Object.entries({ B1: '=Rate+1', B2: '=Twice&" Rate"', B3: '=SUM(rate,1)' }))
    assert.equal(why(made.type(0, cellNamed(ref), text)), null);
  assert.equal(why(made.setEntryRule(0, blockNamed('D1'), LISTED)), null);
  const before = '=Rate+1 =Twice&" Rate" =SUM(Rate,1) Rate Sheet1!$A$1 Rate*2';
  const after = '=Share+1 =Twice&" Rate" =SUM(Share,1) Share Sheet1!$A$1 Share*2';
  assert.equal(says(made), before);
  const file = savedAgain(t, made);
  for (const session of [made, file]) {
    assert.equal(why(renamed(session, 'Rate', 'Share')), null);
    assert.equal(says(session), after);
    assert.deepEqual([shown(session, 'B1'), shown(session, 'B2')], ['3', '4 Rate']);
    const [change] = session.changes();
    assert.match(change!.what ?? '', /^The name Rate called Share/);
    assert.equal(says(savedAgain(t, session)), after);
    // What uses it since would read nothing.
    assert.equal(why(session.type(0, cellNamed('C1'), '=Share*5')), null);
    assert.match(why(session.undo(change!.id)) ?? '', /^The formula in C1 uses the name Share since/);
    assert.equal(why(session.undo(session.changes()[0]!.id)), null);
    // Its cell goes on under the name that it has now.
    assert.equal(why(session.drag(0, blockNamed('A1'), blockNamed('A5'))), null);
    assert.equal(why(session.undo(change!.id)), 'A1 was moved to A5 since. Take that back first.');
    assert.equal(why(session.undo(session.changes()[0]!.id)), null);
    assert.equal(why(session.undo(change!.id)), null);
    assert.equal(says(session), before);
  }
  assert.equal(file.rail?.parts().size, 0);
});

test('a name is changed where a what-if table works with it', t => {
  const made = typedBook(t, { A1: '2', B1: '10', C2: '1', C3: '5' });
  assert.equal(why(made.setName(null, { name: 'Rate', text: '=Sheet1!$A$1', scope: -1, comment: '' })), null);
  assert.equal(why(made.type(0, cellNamed('D1'), '=Rate*B1')), null);
  assert.equal(why(made.whatIfTable(0, blockNamed('C1:D3'), { rowInput: '', colInput: 'B1' })), null);
  const file = savedAgain(t, made);
  const answers = (session: Session) => ['D1', 'D2', 'D3'].map(ref => shown(session, ref)).join(' ');
  for (const session of [made, file]) {
    assert.equal(why(renamed(session, 'Rate', 'Share')), null);
    assert.equal(answers(session), '20 2 10');
    const { key } = session.names().names[0]!;
    assert.equal(why(session.setName(key, { name: 'Share', text: '=Sheet1!$C$3', scope: -1, comment: '' })), null);
    assert.equal(answers(session), '50 5 25');
    assert.equal(answers(savedAgain(t, session)), '50 5 25');
    for (let left = 2; left > 0; left--) assert.equal(why(session.undo(session.changes()[0]!.id)), null);
    assert.equal(answers(session), '20 2 10');
  }
  assert.equal(file.rail?.parts().size, 0);
});
