/*
 * Drives conversations on cells through a session and compares the messages and refusal sentences
 * that come back. A test writes to a cell, reads the conversation again and checks it; its steps
 * share one session, so each builds on those before. Saving, undo and redo, copying and the
 * journal are gone through as well, to see that ids, times and writers hold.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import test from 'node:test';
import { savedAgain, typedBook } from '../../../../test/everyday.ts';
import { blockNamed, cellNamed } from '../../../../test/places.ts';
import { bytesOf, folderFor, sessionOver } from '../../../../test/session.ts';
import { EN_US } from '../../../xlsx/numbers/numfmt.ts';
import { settle, waiting } from '../../journal.ts';
import { viewOf } from '../../operations/replies.ts';
import type { Session } from '../index.ts';
import { keepJournal, putBack } from '../putback.ts';
import { railOf } from '../steps.ts';

/**
 * A sheet with no rows or cells, so comments here go on cells that the file does not list.
 */
const SHEET =
  '<worksheet xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"><sheetData/></worksheet>';

const BOOK = bytesOf({ Talk: SHEET });
/**
 * Keeping the journal and putting it back take the same folder and system settings, so these
 * cannot account for a difference between the two sessions.
 */
const place = (dir: string) => ({ dir, system: { name: 'en-US', shortDate: 'M/d/yyyy', currency: '$' }, app: '1.0.0' });

/**
 * Success and refusal become one string, so a single equality check covers both and a failure
 * shows the sentence.
 */
const said = (answer: { readonly ok: boolean; readonly why?: string }): string => (answer.ok ? 'done' : answer.why!);

/**
 * Reads B2 alone, and gives an empty list where it has no conversation, which is how a deletion is
 * checked.
 */
const messages = (session: Session) => {
  const view = session.threadAt(0, cellNamed('B2'));
  assert.ok(view.ok);
  return view.thread?.messages ?? [];
};

test('a conversation goes its way, each refusal in its sentence', context => {
  // The session is given a function rather than a name, so the person at the computer can change
  // halfway through the test.
  let name = 'Ada';
  const session = sessionOver(join(folderFor(context), 'Talk.xlsx'), BOOK, { userName: () => name });
  const write = (words: string) => said(session.comment(0, cellNamed('b2'), words));
  assert.equal(write(' \n'), 'A comment needs some words.');
  assert.equal(write('Hello'), 'done');
  assert.equal(write('One'), 'done');
  assert.equal(write('Two'), 'done');
  // The opening comment comes first, then replies in the order written, so the three ids can be
  // told apart by position.
  const [first, one, two] = messages(session).map(({ id }) => id) as [string, string, string];
  assert.equal(said(session.commentEdit(0, cellNamed('B2'), one, 'One!')), 'done');
  name = 'Bob';
  // The calls run while this list is built, before the first comparison, and each relies on those
  // above it: the second deletion of `two` finds it gone, and 'Late' is refused because the line
  // before resolved the conversation.
  const cases: [answer: ReturnType<Session['comment']>, says: string][] = [
    [
      session.commentEdit(0, cellNamed('B2'), one, 'No'),
      'Only the person who wrote a comment can change it, as in Excel.',
    ],
    [session.commentDelete(0, cellNamed('B2'), two), 'done'],
    [session.commentDelete(0, cellNamed('B2'), two), 'That reply is not there any more.'],
    [session.commentResolve(0, cellNamed('B2'), false), 'It is open already.'],
    [session.commentResolve(0, cellNamed('B2'), true), 'done'],
    [session.comment(0, cellNamed('B2'), 'Late'), 'This conversation is resolved. Open it again first, then reply.'],
    [session.commentDelete(0, cellNamed('C3'), first), 'That cell has no comment.'],
  ];
  for (const [answer, says] of cases) assert.equal(said(answer), says);
  assert.deepEqual(
    messages(session).map(({ author, own, words }) => [author, own, words]),
    [
      ['Ada', false, 'Hello'],
      ['Ada', false, 'One!'],
    ],
  );
  // `own` is worked out on reading, from the name at that moment, so the same messages turn from
  // false to true without a change.
  name = 'Ada';
  assert.deepEqual(
    messages(session).map(({ own }) => own),
    [true, true],
  );
  // The time comes from the clock, so only its shape is checked: month, day and four-digit year,
  // then hours and minutes.
  assert.match(messages(session)[0]!.when, /^\d+\/\d+\/\d{4} \d+:\d\d/);
  // Deleting the opening comment takes its remaining reply along, even though the conversation is
  // resolved.
  assert.equal(said(session.commentDelete(0, cellNamed('B2'), first)), 'done');
  assert.deepEqual(messages(session), []);
});

test('a copied cell takes its conversation along, under ids of its own, and never over another', context => {
  const session = typedBook(context, { A1: '7', B2: '7' });
  session.comment(0, cellNamed('B2'), 'Hello');
  session.comment(0, cellNamed('B2'), 'Reply');
  // A refused copy is handed back as the answer, so `said` shows its reason just as it would for a
  // refused paste.
  const pasted = (from: string, to: string, how = 'all') => {
    const copy = session.copy(0, blockNamed(from));
    return copy.ok ? session.paste(0, blockNamed(to), { text: copy.text, how }) : copy;
  };
  assert.equal(said(pasted('B2', 'C5')), 'done');
  // A whole row, as wide as an Excel sheet goes, moves six rows down: the conversation on B2 lands
  // on B8.
  assert.equal(said(pasted('A2:XFD2', 'A8')), 'done');
  for (const [from, to, why] of [
    ['A1', 'B2', 'B2 has a comment. Copying cells over one is not built yet: paste the values only.'],
    [
      'B2',
      'D1:D2',
      'B2 has a comment. Pasting cells with comments more than once over is not built yet: paste them once.',
    ],
  ] as const) {
    // The same cells are refused with their comments and then taken as values, which bring no
    // conversation to D1:D2 and leave the one on B2.
    assert.equal(said(pasted(from, to)), why);
    assert.equal(said(pasted(from, to, 'values')), 'done');
  }
  // A fill leaves comments where they are, on either side.
  assert.equal(said(session.fill(0, blockNamed('B1:B3'), 'down')), 'done');
  assert.equal(said(session.autofill(0, blockNamed('B2'), blockNamed('B2:B4'))), 'done');

  const wordsAt = (one: Session, ref: string) => {
    const found = one.threadAt(0, cellNamed(ref));
    return found.ok ? found.thread?.messages.map(({ author, words }) => `${author}: ${words}`) : null;
  };
  // The saved copy is held to the same checks, so what was pasted must have been written to the
  // file too.
  for (const one of [session, savedAgain(context, session)]) {
    for (const ref of ['B2', 'C5', 'B8']) assert.deepEqual(wordsAt(one, ref), ['Ada: Hello', 'Ada: Reply'], ref);
    // B2, C5 and B8 have one conversation each, with one reply: three conversations and six ids,
    // which must all differ.
    assert.equal(railOf(one).threadsNow(0).length, 3);
    const ids = railOf(one)
      .threadsNow(0)
      .flatMap(({ id, replies }) => [id, ...replies.map(reply => reply.id)]);
    assert.equal(new Set(ids).size, 6);
  }
  // Those who wrote stay known with the copy alone.
  for (const { id, what } of session.changes()) if (/omment/.test(what ?? '')) session.undo(id);
  assert.deepEqual(wordsAt(session, 'C5'), ['Ada: Hello', 'Ada: Reply']);
  assert.ok(session.undoAll().ok);
  assert.equal(railOf(session).threadsNow(0).length, 0);
});

test('replies go back one at a time, and come again as they were', context => {
  const session = sessionOver(join(folderFor(context), 'Talk.xlsx'), BOOK, { userName: 'Ada' });
  for (const words of ['Hello', 'One', 'Two', 'Three']) session.comment(0, cellNamed('B2'), words);
  const all = messages(session);
  // The newest change stands first in the list, so each round takes back the last message written:
  // four become 3, 2, 1 and 0.
  for (const left of [3, 2, 1, 0]) {
    // What is said of a cell stands in the sheet's layout.
    assert.partialDeepStrictEqual(session.undo(session.changes()[0]!.id), { ok: true, relayout: true });
    assert.equal(messages(session).length, left);
  }
  for (let at = 0; at < 4; at++) assert.equal(session.redo().ok, true);
  // The comparison includes ids and times, so a redo that made new ones would fail here.
  assert.deepEqual(messages(session), all);
});

test('a conversation comes back after a stop with the same ids, times and names', async context => {
  const dir = folderFor(context);
  const session = sessionOver(join(dir, 'Talk.xlsx'), BOOK, { userName: 'Ada' });
  keepJournal(session, { ...place(dir), dpr: 1.5 });
  session.comment(0, cellNamed('B2'), 'Hello');
  session.commentEdit(0, cellNamed('B2'), messages(session)[0]!.id, 'Hello again');
  session.comment(0, cellNamed('B2'), 'Reply');
  settle(dir, { stopped: true });
  const [row] = waiting(dir);
  let again: Session | null = null;
  // The book is put back under another name, so a writer taken from whoever opens it would show up
  // in the comparison below.
  await putBack(row!.id, {
    ...place(dir),
    userName: 'Somebody else',
    mayLeave: async () => true,
    showSession: shown => {
      again = shown;
      return viewOf({ books: new Map([[1, shown]]), locale: EN_US, codeFor: () => null }, 1);
    },
  });
  // Only `own` may differ, as somebody else is now at the computer.
  assert.deepEqual(
    messages(again!),
    messages(session).map(message => ({ ...message, own: false })),
  );
  // The part as it would be written is compared as text, which also catches differences that the
  // view leaves out.
  const textOf = (one: Session) => one.rail!.parts().get('xl/threadedComments/threadedComment1.xml')!.text();
  assert.equal(textOf(again!), textOf(session));
});

test('a comment is called one in a saved workbook too, where it keeps others from its cell', context => {
  const folder = folderFor(context);
  const session = sessionOver(join(folder, 'Talk.xlsx'), BOOK, { userName: 'Ada' });
  assert.ok(session.comment(0, cellNamed('B2'), 'Agreed?').ok && session.save().saved);
  // This session reads the comment from the saved bytes, while the first one made it, and both
  // must refuse alike.
  const again = sessionOver(join(folder, 'Again.xlsx'), readFileSync(session.path));
  for (const one of [session, again]) {
    assert.equal(
      said(one.drag(0, blockNamed('B9'), blockNamed('B2'))),
      'B2 has a comment. Moving cells over one is not built yet: take it away first.',
    );
  }
});
