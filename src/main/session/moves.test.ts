/** Cells cut and pasted with what stands on them, in a workbook as it was made and as it was saved and opened again. */

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { sheetXml } from '../../../test/book.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { folderFor, madeSession, sessionOver, shown } from '../../../test/session.ts';
import { newWorkbook } from '../../xlsx/files/blank.ts';
import { keyAt } from './addresses.ts';
import type { Session } from './index.ts';

/**
 * With Rate on A2, E1 comes to 2*2 = 4 and E2 to 2+1 = 3, and both figures must stay so wherever
 * A2 goes.
 */
const TYPED = { A1: 'Costs', A2: '2', A3: '3', E1: '=Rate*2', E2: '=A2+1', H1: 'Who', H2: 'Ada', H3: 'Bob' };

function makeAll(session: Session): void {
  // The order matters: the name refers to sheet One, so the sheets are named first, and E1 reads
  // Rate, so the name is set before the cells are typed.
  assert.ok(session.addSheet(0).ok && session.renameSheet(0, 'One').ok && session.renameSheet('n1', 'Two').ok);
  assert.ok(session.setName(null, { name: 'Rate', text: '=One!$A$2', scope: -1, comment: '' }).ok);
  for (const [ref, text] of Object.entries(TYPED)) assert.ok(session.type(0, cellNamed(ref), text).ok, ref);
  assert.ok(session.join(0, blockNamed('A1:C1'), {}).ok);
  assert.ok(session.siftButtons(0, blockNamed('H1')).ok);
}

/**
 * Each joined block as top, left, bottom, right, counted from 1, so A9:C9 is 9,1,9,3. A sheet that
 * is not there gives an empty list.
 */
const joined = (session: Session, sheet: number): readonly string[] =>
  (session.prep.reader.sheet(sheet)?.merges ?? []).map(({ top, left, bottom, right }) =>
    [top, left, bottom, right].join(),
  );

/**
 * The cut is made on the first sheet. The target is given by position and turned into a key, since
 * an added sheet need not be keyed by its position: makeAll calls it n1. A refused copy is
 * returned as it is.
 */
function cut(session: Session, from: string, sheet: number, to: string) {
  const copied = session.copy(0, blockNamed(from), { cut: true });
  return copied.ok ? session.paste(keyAt(session, sheet)!, blockNamed(to), { text: copied.text }) : copied;
}

type Moved = { readonly joined: string; readonly name: string; readonly reads: string };

/**
 * When A1:C1 goes alone, A2 stays put, so the name and E2 read as before. When A1:C3 goes to B5,
 * A2 lands on B6: the join becomes 5,2,5,4 and the name One!$B$6. A pattern in place of results
 * means that the cut is refused in those words.
 */
const CUTS: readonly (readonly [from: string, sheet: number, to: string, comes: Moved | RegExp])[] = [
  ['A1:C1', 0, 'A9', { joined: '9,1,9,3', name: 'One!$A$2', reads: '=A2+1' }],
  ['A1:C1', 0, 'B1', { joined: '1,2,1,4', name: 'One!$A$2', reads: '=A2+1' }],
  ['A1:C3', 0, 'B5', { joined: '5,2,5,4', name: 'One!$B$6', reads: '=B6+1' }],
  ['A1:C3', 1, 'D4', { joined: '4,4,4,6', name: 'Two!$D$5', reads: '=Two!D5+1' }],
  ['A2', 0, 'B1', /^A1:C1 is a merged area, which this would part/],
  ['H1:H3', 1, 'H9', /^H1:H3 has sift buttons, which would not go along to another sheet/],
];

test('joined cells, and names that read cells, go along with what is cut', t => {
  const made = sessionOver(join(folderFor(t), 'made.xlsx'), newWorkbook());
  makeAll(made);
  assert.ok(made.save().saved);
  const file = readFileSync(made.path);
  for (const [from, sheet, to, comes] of CUTS) {
    const again = sessionOver(join(folderFor(t), 'again.xlsx'), file);
    // One made session serves every cut, while again is opened anew from the saved file for each.
    // The undo that ends a round is what lets made start the next one from the same cells.
    for (const [when, session] of Object.entries({ made, again })) {
      const where = `${from} to ${to}, ${when}`;
      const answer = cut(session, from, sheet, to);
      if (comes instanceof RegExp) {
        assert.match(answer.ok ? 'moved' : answer.why, comes, where);
        continue;
      }
      assert.ok(answer.ok, `${where}: ${JSON.stringify(answer)}`);
      // Both sheets are listed together, so a join left behind on the first sheet fails this as
      // surely as a missing one.
      assert.deepEqual([...joined(session, 0), ...joined(session, 1)], [comes.joined], where);
      assert.deepEqual(
        session.names().names.map(({ text }) => text),
        [comes.name],
        where,
      );
      assert.deepEqual(
        [session.editText(0, cellNamed('E2')), shown(session, 'E1'), shown(session, 'E2')],
        [comes.reads, '4', '3'],
      );
      assert.match(session.save().says ?? '', /^Saved /, where);
      assert.ok(session.undo(session.changes()[0]!.id).ok, where);
    }
    // This session was opened without changes, so after the undo, or after a refused cut, its rail
    // may hold no parts.
    assert.equal(again.rail?.parts().size, 0, from);
  }
});

test('cells are cut out of a table and pasted into it; its headings stay', t => {
  const cells = { A1: 'Item', B1: 'Sum', A2: 'Tea', B2: 4, A3: 'Jam', B3: 5, D1: ['SUM(B2:B3)', 9], D5: 7 } as const;
  const columns =
    '<tableColumns count="2"><tableColumn id="1" name="Item"/><tableColumn id="2" name="Sum"/></tableColumns>';
  const session = madeSession(
    t,
    { List: sheetXml(cells, '<tableParts count="1"><tablePart id="rId1"/></tableParts>') },
    {
      parts: {
        'xl/worksheets/_rels/sheet1.xml.rels':
          '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId1" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/table" Target="../tables/table1.xml"/></Relationships>',
        'xl/tables/table1.xml': `<table id="1" name="Costs" displayName="Costs" ref="A1:B3">${columns}</table>`,
      },
    },
  );
  assert.ok(session.drag(0, blockNamed('B3'), blockNamed('F3')).ok);
  // D1 still sums B2:B3 once B3 has left, so 9 drops to 4: the formula does not follow a single
  // cell out of its range.
  assert.deepEqual([shown(session, 'B3'), shown(session, 'F3'), shown(session, 'D1')], ['', '5', '4']);
  assert.ok(session.drag(0, blockNamed('D5'), blockNamed('B3')).ok);
  assert.equal(shown(session, 'B3'), '7');
  // The block takes in the heading A1 along with a row beneath it, and the heading alone is enough
  // for a refusal.
  const heading = session.drag(0, blockNamed('A1:A2'), blockNamed('F9'));
  assert.match(heading.ok ? 'moved' : heading.why, /^A1:B3 is a table\. Moving its headings or totals/);
  assert.ok(session.save().saved);
});

test('a move goes back only while its figures stand where it put them, and nothing stands where they came from', t => {
  type Step = (session: Session) => { readonly ok: boolean };
  const dragged =
    (from: string, to: string): Step =>
    session =>
      session.drag(0, blockNamed(from), blockNamed(to));
  const typed =
    (ref: string, text: string): Step =>
    session =>
      session.type(0, cellNamed(ref), text);
  // After a drag from A1 that cell is already blank, yet emptying a block that holds it still
  // counts as a change to it, as the third case shows.
  const emptied: Step = session => session.clear(0, blockNamed('A1:A2'));
  const onto =
    (sheet: number, from: string, to: string): Step =>
    session =>
      cut(session, from, sheet, to);
  // A null means that the undo goes through. In the last case the deletion of row 1 brings the
  // moved figure up from B5, which is why the refusal speaks of B4.
  const cases: readonly (readonly [steps: readonly Step[], says: string | null])[] = [
    [[dragged('A1', 'A5'), dragged('A5', 'B7')], 'A1 was moved to A5, and A5 was changed since. Take that back first.'],
    [[dragged('A1', 'B1'), typed('A1', '7')], 'A1 was moved to B1, and A1 was changed since. Take that back first.'],
    [
      [dragged('A1', 'B1'), typed('A2', '7'), emptied],
      'A1 was moved to B1, and A1 was changed since. Take that back first.',
    ],
    [[dragged('A1', 'B1'), typed('B1', '7')], 'A1 was moved to B1, and B1 was changed since. Take that back first.'],
    [[dragged('A1', 'B1'), typed('A2', '7'), typed('B2', '7')], null],
    [
      [onto(1, 'E1', 'A5'), typed('E1', '7')],
      'One!E1 was moved to Two!A5, and E1 was changed since. Take that back first.',
    ],
    [
      [
        session => session.setName(null, { name: 'Rate', text: '=One!$A$1', scope: -1, comment: '' }),
        dragged('A1', 'B1'),
        session => {
          // The text is set again as it stands and only the comment differs, which is enough to
          // stop the move from going back.
          const { key, text } = session.names().names[0]!;
          return session.setName(key, { name: 'Rate', text: `=${text}`, scope: -1, comment: 'Of this year' });
        },
      ],
      'A1 was moved to B1, and the name Rate was changed since. Take that back first.',
    ],
    // A sheet added here gives back what was moved onto it.
    [
      [session => session.addSheet(1), onto(2, 'E1', 'A5'), typed('E1', '7')],
      'One!E1 was moved to Sheet1!A5, and E1 was changed since. Take that back first.',
    ],
    [
      [dragged('A1', 'B5'), session => session.shiftLines(0, 'row', 1, 1, false)],
      'Cells were moved to B4, and rows or columns there were deleted since. Take that back first.',
    ],
  ];
  for (const [steps, says] of cases) {
    const session = madeSession(t, { One: { A1: 100, D1: ['SUM(A1:B9)', 100], E1: 50 }, Two: {} });
    for (const step of steps) {
      const answer = step(session);
      assert.ok(answer.ok, JSON.stringify(answer));
    }
    const before = shown(session, 'D1');
    // The list runs from newest to oldest, so this is the first step made. Where a case begins
    // with a name or a new sheet, that is not the move itself, yet the refusal speaks of the move.
    const change = session.changes().at(-1)!;
    const answer = session.undo(change.id);
    assert.equal(answer.ok ? null : answer.why, says);
    if (says !== null) assert.equal(shown(session, 'D1'), before);
    // Taken back newest first, every change must go, even after the refusal above, and the sheet
    // ends with its first figures and no parts in the rail.
    while (session.changes().length > 0) assert.ok(session.undo(session.changes()[0]!.id).ok);
    assert.deepEqual([shown(session, 'A1'), shown(session, 'D1'), session.rail?.parts().size], ['100', '100', 0]);
  }
});
