/** A formula that fills thousands of cells, among all that a person does to a sheet beside it, in it and over it. */

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { bytesOf, folderFor, madeSession, sessionOver, shown } from '../../../test/session.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import { prepare, sheetRows } from '../sheets/index.ts';
import type { Session } from './index.ts';

const newest = (session: Session): number => session.changes()[0]?.id ?? 0;

const STEPS: readonly (readonly [what: string, step: (session: Session) => unknown])[] = [
  ['a spill of 6,000 cells', s => s.type(0, cellNamed('B2'), '=SEQUENCE(3000,2)*F1')],
  ['a value beside it', s => s.type(0, cellNamed('D900'), '7')],
  ['a look in it', s => s.format(0, blockNamed('C4:C8'), 'bold', true)],
  ['a look of its columns', s => s.format(0, blockNamed('B1:B1048576'), 'italic', true)],
  ['a look of one of its rows', s => s.format(0, blockNamed('A50:XFD50'), 'fill', 'FFFF00')],
  ['cells emptied in and beside it', s => s.clear(0, blockNamed('C900:D900'))],
  ['other values in it', s => s.type(0, cellNamed('F1'), '3')],
  ['a second one beside it, as text', s => s.type(0, cellNamed('H1'), '="a"&SEQUENCE(1000)')],
  ['something in its way', s => s.type(0, cellNamed('C2000'), 'here')],
  ['which goes again', s => s.undo(newest(s))],
  ['a row put in above', s => s.shiftLines(0, 'row', 1, 1, true)],
  ['both taken away', s => s.clear(0, blockNamed('B3:H3'))],
];

test('a large spill is shown, saved and opened again as it stands, whatever is done around it', async t => {
  const path = join(folderFor(t), 'a.xlsx');
  const session = sessionOver(path, bytesOf({ One: { A1: 'Day', E40: 5, F1: 1, A3001: 'last' } }));
  for (const [what, step] of STEPS) {
    assert.partialDeepStrictEqual(step(session), { ok: true }, what);
    // A save holds what was written to what stands, by rules of its own.
    assert.match((await session.save()).says ?? '', /^Saved |^Nothing has changed/, what);
    const opened = openWorkbook(readFileSync(path));
    assert.ok(opened.ok);
    const again = prepare(opened, session.options.locale);
    for (const [first, last] of [
      [1, 60],
      [890, 910],
      [1990, 2010],
      [2990, 3010],
    ] as const) {
      assert.deepEqual(sheetRows(session.prep, 0, first, last), sheetRows(again, 0, first, last), what);
    }
  }
});

test('emptying cells that a formula fills leaves them filled, also once it was saved and opened again', t => {
  const made = madeSession(t, { One: { A1: 1, A2: 2, A3: 3, E3: 'gone' } });
  made.type(0, cellNamed('D1'), '=A1:A3');
  assert.ok(made.save().saved);
  const again = sessionOver(join(folderFor(t), 'again.xlsx'), readFileSync(made.path));
  for (const [when, session] of Object.entries({ made, again })) {
    const answer = session.clear(0, blockNamed('D2:D3'));
    assert.equal(answer.ok ? null : answer.why, 'D1 fills D2. Empty D1 to take it away.', when);
    assert.equal(session.clear(0, blockNamed('D3:E3')).ok, true, when);
    assert.equal(session.type(0, cellNamed('A3'), '8').ok, true, when);
    assert.deepEqual(
      ['D1', 'D2', 'D3', 'E3'].map(ref => shown(session, ref)),
      ['1', '2', '8', ''],
      when,
    );
    assert.ok(session.save().saved, when);
    assert.equal(session.clear(0, blockNamed('D1:D3')).ok, true, when);
    assert.deepEqual(
      ['D1', 'D2', 'D3'].map(ref => shown(session, ref)),
      ['', '', ''],
      when,
    );
  }
});

/** What is done to the formula in D1, which fills D1:D3, and what each cell then shows. */
const DONE: readonly (readonly [what: string, step: (session: Session) => { readonly ok: boolean }, Shown])[] = [
  ['copied', s => pasted(s, 'D1', 'F1'), { D3: '3', F1: '0', F3: '0' }],
  ['copied with its answers', s => pasted(s, 'D1:D3', 'D11'), { D3: '3', D11: '11', D12: '12', D13: '13' }],
  ['copied as values', s => pasted(s, 'D1:D3', 'F1', 'values'), { F1: '1', F2: '2', F3: '3' }],
  ['filled right', s => s.fill(0, blockNamed('D1:E1'), 'right'), { D3: '3', E1: '0', E3: '0' }],
  ['filled by its corner', s => s.autofill(0, blockNamed('D1:D3'), blockNamed('D1:E3')), { E1: '0', E3: '0' }],
  ['moved', s => s.drag(0, blockNamed('D1'), blockNamed('F5')), { D1: '', D3: '', F5: '1', F7: '3', H1: '6' }],
  [
    'moved with its answers',
    s => s.drag(0, blockNamed('D1:D3'), blockNamed('D2')),
    { D1: '', D2: '1', D4: '3', H1: '6' },
  ],
];

type Shown = { readonly [ref: string]: string };

function pasted(session: Session, from: string, to: string, how = 'all') {
  const copied = session.copy(0, blockNamed(from));
  return copied.ok ? session.paste(0, blockNamed(to), { how, text: copied.text }) : copied;
}

test('a formula that fills several cells is copied, filled and moved as one, made here or in the file', t => {
  const made = madeSession(t, { One: { A1: 1, A2: 2, A3: 3, A11: 11, A12: 12, A13: 13 } });
  for (const [ref, text] of Object.entries({ D1: '=A1:A3', H1: '=SUM(D1#)' }))
    assert.ok(made.type(0, cellNamed(ref), text).ok);
  assert.ok(made.save().saved);
  const file = readFileSync(made.path);
  for (const [what, step, cells] of DONE) {
    const again = sessionOver(join(folderFor(t), 'again.xlsx'), file);
    for (const [when, session] of Object.entries({ made, again })) {
      const answer = step(session);
      assert.ok(answer.ok, `${what}, ${when}: ${JSON.stringify(answer)}`);
      assert.deepEqual(
        Object.fromEntries(Object.keys(cells).map(ref => [ref, shown(session, ref)])),
        cells,
        `${what}, ${when}`,
      );
      assert.match(session.save().says ?? '', /^Saved |^Nothing has changed/, `${what}, ${when}`);
    }
    assert.ok(made.undo(newest(made)).ok);
  }
});

const lines = (axis: string, at: number, insert: boolean) => (session: Session) =>
  session.shiftLines(0, axis, at, 1, insert);

/** Rows and columns through what D1 and F1 fill, and what each cell then shows. */
const THROUGH: readonly (readonly [what: string, step: (session: Session) => { readonly ok: boolean }, Shown])[] = [
  ['a row put in', lines('row', 2, true), { D1: '1', D2: '2', D3: '3', D4: '', H1: '6', D6: 'under' }],
  ['a row taken out', lines('row', 2, false), { D1: '1', D2: '2', D3: '3', H1: '6', D4: 'under' }],
  [
    'rows taken out that bring something in the way',
    s => s.shiftLines(0, 'row', 3, 2, false),
    { D1: '#SPILL!', D3: 'under' },
  ],
  ['a column put in', lines('col', 7, true), { F1: '1', G1: '2', H1: '', I1: '6' }],
  ['the formula with its row', lines('row', 1, false), { D1: '', D2: '', F1: '', D4: 'under' }],
  ['the formula with its column', lines('col', 6, false), { F1: '', G1: '#REF!' }],
];

test('rows and columns go through the cells that a formula fills, made here or in the file', t => {
  const made = madeSession(t, { One: { D5: 'under' } });
  const typed = { D1: '=SEQUENCE(3)', F1: '=SEQUENCE(1,2)', H1: '=SUM(D1#)+SUM(F1#)-3' };
  for (const [ref, text] of Object.entries(typed)) assert.ok(made.type(0, cellNamed(ref), text).ok);
  assert.ok(made.save().saved);
  const file = readFileSync(made.path);
  for (const [what, step, cells] of THROUGH) {
    const again = sessionOver(join(folderFor(t), 'again.xlsx'), file);
    for (const [when, session] of Object.entries({ made, again })) {
      const answer = step(session);
      assert.ok(answer.ok, `${what}, ${when}: ${JSON.stringify(answer)}`);
      const now = Object.fromEntries(Object.keys(cells).map(ref => [ref, shown(session, ref)]));
      assert.deepEqual(now, cells, `${what}, ${when}`);
      assert.match(session.save().says ?? '', /^Saved /, `${what}, ${when}`);
    }
    assert.ok(made.undo(newest(made)).ok);
    assert.ok(again.undo(newest(again)).ok);
    assert.equal(again.rail?.parts().size, 0, what);
  }
});

test('a formula of the file that takes one value of many goes on doing so, wherever it is put', t => {
  const session = madeSession(t, { One: { A1: 1, A2: 2, A3: 3, A4: 4, D2: ['A1:A4*2', 4] } });
  assert.ok(pasted(session, 'D2', 'D3').ok);
  assert.ok(session.drag(0, blockNamed('D2'), blockNamed('F4')).ok);
  assert.ok(session.fill(0, blockNamed('D3:D4'), 'down').ok);
  assert.ok(session.drag(0, blockNamed('A4'), blockNamed('A6')).ok);
  const cells = ['D1', 'D2', 'D3', 'D4', 'D5', 'F4', 'F5'];
  const answers = ['', '', '6', '0', '', '0', ''];
  assert.deepEqual(
    cells.map(ref => shown(session, ref)),
    answers,
  );
  assert.ok(session.save().saved);
  const again = sessionOver(join(folderFor(t), 'again.xlsx'), readFileSync(session.path));
  assert.ok(again.type(0, cellNamed('A3'), '5').ok);
  assert.deepEqual(
    cells.map(ref => shown(again, ref)),
    answers.with(2, '10'),
  );
});

test('what a formula of the file filled until now does not stand in the way of one put among it', t => {
  const made = madeSession(t, { One: { A1: 1, A2: 2, A3: 3, A4: 4, A5: 5, A6: 6 } });
  assert.ok(made.type(0, cellNamed('D1'), '=A1:A6*2').ok && made.save().saved);
  const again = sessionOver(join(folderFor(t), 'again.xlsx'), readFileSync(made.path));
  // Worked out for this first, the old answer lies under what comes now.
  assert.ok(again.clear(0, blockNamed('A6')).ok);
  assert.ok(again.type(0, cellNamed('H2'), 'here').ok && again.type(0, cellNamed('H3'), '=E3:E5+7').ok);
  assert.ok(pasted(again, 'H2:H3', 'D2').ok);
  const column = ['D1', 'D2', 'D3', 'D4', 'D5', 'D6'].map(ref => shown(again, ref));
  assert.deepEqual(column, ['#SPILL!', 'here', '10', '11', '12', '']);
});

test('a formula that stands in the way of another and reads it closes no loop, also once it was saved', t => {
  const made = madeSession(t, { One: { A1: 1, A2: 2, A3: 3 } });
  assert.ok(made.type(0, cellNamed('D3'), '=IFERROR(D1,COUNT(A1:A3))').ok);
  assert.ok(made.type(0, cellNamed('D1'), '=A1:A3*2').ok && made.save().saved);
  const again = sessionOver(join(folderFor(t), 'again.xlsx'), readFileSync(made.path));
  for (const session of [made, again]) {
    assert.partialDeepStrictEqual(session.type(0, cellNamed('A2'), 'x'), { ok: true });
    assert.deepEqual([shown(session, 'D1'), shown(session, 'D3')], ['#SPILL!', '2']);
  }
  assert.ok(again.clear(0, blockNamed('D3')).ok);
  assert.equal(shown(again, 'D3'), '6');
});
