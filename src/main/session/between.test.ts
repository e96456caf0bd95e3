/** Whole rows and columns dragged in between others: nothing is lost, and what read them reads them where they went. */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { MadeSheet } from '../../../test/book.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { folderFor, madeSession, remade, sessionOver, shown } from '../../../test/session.ts';
import type { Session } from './index.ts';

const LIST: MadeSheet = {
  ...{ A1: 'a', B1: 'b', C1: 'c', D1: 'd', A2: 'e', B2: 2, C2: 3, D2: 4, A3: 'f', B3: 20, C3: 30, D3: 40, A4: 'g' },
  ...{ F1: ['C2*10', 30], F2: ['SUM(B2:D2)+SUM(C2:C4)', 42], F3: ['C$3+1', 31] },
};

const texts = (session: Session, refs: string): string =>
  refs
    .split(' ')
    .map(ref => shown(session, ref))
    .join('');

type Case = readonly [from: string, to: string, cells: string, order: string, formulas: readonly [string, string]];
const CASES: readonly Case[] = [
  ['B:B', 'C:C', 'A1 B1 C1 D1', 'acbd', ['=B2*10', '=B$3+1']],
  ['C:C', 'B:B', 'A1 B1 C1 D1', 'acbd', ['=B2*10', '=B$3+1']],
  ['C:D', 'B:C', 'A1 B1 C1 D1', 'acdb', ['=B2*10', '=B$3+1']],
  ['B:B', 'D:D', 'A1 B1 C1 D1', 'acdb', ['=B2*10', '=B$3+1']],
  ['2:2', '3:3', 'A1 A2 A3 A4', 'afeg', ['=C3*10', '=C$2+1']],
  ['3:4', '2:3', 'A1 A2 A3 A4', 'afge', ['=C4*10', '=C$2+1']],
];
const whole = (lines: string): string =>
  /\d/.test(lines) ? lines.replace(/(\d+):(\d+)/, 'A$1:XFD$2') : lines.replace(/(\w+):(\w+)/, '$11:$21048576');

for (const [from, to, cells, order, formulas] of CASES) {
  test(`${from} goes to ${to}, back again, and into the file`, t => {
    const session = madeSession(t, { One: LIST, Two: { A1: ['One!C2', 3] } });
    const lines: unknown[] = [];
    const write = (line: object): boolean => lines.push(JSON.parse(JSON.stringify(line))) > 0;
    session.journal = { id: 'x', write, stop: () => {}, clear: () => {}, rest: () => {}, kept: 'yes', started: true };
    const isMoved = (now: Session): void => {
      assert.equal(texts(now, cells), order);
      const held = ['F1', 'F2', 'F3', 'F4'].map(ref => [now.editText(0, cellNamed(ref)), shown(now, ref)]);
      const found = held.map(([text]) => text).filter(text => /\*10|\+1/.test(text!));
      // A total of all the lines that changed places has them still.
      const total = held.find(([text]) => text?.startsWith('=SUM'))?.[1];
      assert.deepEqual([found, total, shown(now, 'A1', 1)], [formulas, '42', '3']);
    };
    assert.ok(session.type(0, cellNamed('H9'), 'x').ok);
    const answer = session.moveBetween(0, blockNamed(whole(from)), blockNamed(whole(to)));
    assert.ok(answer.ok, answer.ok ? '' : (answer.why ?? ''));
    isMoved(session);
    assert.deepEqual(
      session.changes().map(({ what }) => what),
      ['Moved in between others', undefined],
    );
    const again = madeSession(t, { One: LIST, Two: { A1: ['One!C2', 3] } });
    assert.equal(remade(again, lines).missing, 0);
    isMoved(again);
    assert.ok(session.save().saved);
    isMoved(sessionOver(join(folderFor(t), 'saved.xlsx'), new Uint8Array(readFileSync(session.path))));

    assert.ok(session.undo(session.changes()[0]!.id).ok);
    assert.equal(session.changes().length, 1);
    assert.deepEqual([texts(session, 'A1 B1 C1 D1 A2 A3 A4'), shown(session, 'F1')], ['abcdefg', '30']);
    assert.ok(session.redo().ok);
    isMoved(session);
    assert.ok(session.undoAll().ok);
    assert.equal(session.rail?.parts().size, 0);
  });
}

test('cells of a block are not put in between others, and what keeps lines where they are is said', t => {
  const session = madeSession(t, { One: LIST });
  const why = (from: string, to: string): string => {
    const answer = session.moveBetween(0, blockNamed(from), blockNamed(to));
    assert.equal(session.changes().length, 0);
    return answer.ok ? '' : (answer.why ?? '');
  };
  assert.match(why('A1:B2', 'B1:C2'), /^With Shift whole rows or columns go in between others/);
  assert.match(why('A1:XFD1048576', 'A1:XFD1048576'), /^With Shift whole rows or columns/);
});

test('what a total counts no more is said, and only that', t => {
  const book = {
    One: {
      ...{ A1: 'Nuts', A2: 'Bolts', A3: 'Nails', A4: 'All', A5: 'Later', B1: 1, B2: 2, B3: 3, C1: 1, C2: 2, C3: 3 },
      ...{ B4: ['SUM(B1:B3)', 6], C4: ['SUM(C1:C3)', 6], D2: ['SUM(B2:C2)', 4] },
    },
    Two: { A1: ['SUM(One!B1:B3)', 6], A2: ['One!B2', 2] },
  } satisfies Parameters<typeof madeSession>[1];
  const cases: readonly (readonly [from: string, to: string, says: string | null])[] = [
    ['2:2', '5:5', 'The totals in B3, C3 and Two!A1 count row 5 no more.'],
    ['2:3', '4:5', 'The totals in B2, C2 and Two!A1 count rows 4 to 5 no more.'],
    ['2:2', '1:1', null],
    ['1:1', '2:2', null],
    ['5:5', '2:2', null],
    ['4:4', '5:5', null],
    ['4:4', '1:1', null],
    ['B:B', 'E:E', 'The total in C2 counts column E no more.'],
  ];
  for (const [from, to, says] of cases) {
    const session = madeSession(t, book);
    const answer = session.moveBetween(0, blockNamed(whole(from)), blockNamed(whole(to)));
    assert.ok(answer.ok, answer.ok ? '' : (answer.why ?? ''));
    assert.equal(answer.said, says, `${from} to ${to}`);
  }
});
