/** What stands on cells goes along when these are cut or dragged: rules, links, notes and comments. */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { sheetXml } from '../../../test/book.ts';
import { savedAgain, typedBook } from '../../../test/everyday.ts';
import { contentTypes } from '../../../test/package.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import { madeSession } from '../../../test/session.ts';
import { areaRef } from '../../xlsx/rail/areas.ts';
import type { SheetKey } from '../../xlsx/read/types.ts';
import { rulesOf as colourRulesOf } from '../sheets/givenlooks.ts';
import type { Session } from './index.ts';
import { railOf } from './steps.ts';

const SHEET = 'application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml';
const STYLES =
  '<styleSheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill><patternFill patternType="none"/></fill></fills><borders count="1"><border/></borders><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellXfs><dxfs count="1"><dxf><font><color rgb="FFFF0000"/></font></dxf></dxfs></styleSheet>';
const coloured = (sqref: string, priority: number, formula: string): string =>
  `<conditionalFormatting sqref="${sqref}"><cfRule type="expression" dxfId="0" priority="${priority}"><formula>${formula}</formula></cfRule></conditionalFormatting>`;
/** A reads a list, B its own cells, C one fixed cell too, and D the cells beside its own. */
const RULES =
  coloured('B2:B5', 1, 'B2&gt;10') +
  coloured('C2:C5', 2, 'C2&gt;$G$1') +
  coloured('D2:D5', 3, 'E2&gt;10') +
  '<dataValidations count="1"><dataValidation type="list" allowBlank="1" showErrorMessage="1" sqref="A2:A5"><formula1>$F$1:$F$2</formula1></dataValidation></dataValidations>';
const CELLS = { A2: 'Tea', B2: 11, B3: 12, B4: 3, C2: 9, C3: 9, D2: 1, E2: 11, F1: 'Tea', F2: 'Jam', G1: 8 };

const ruled = (t: TestContext): Session =>
  madeSession(
    t,
    { One: sheetXml(CELLS, RULES), Two: {} },
    { parts: { '[Content_Types].xml': contentTypes(['worksheets/sheet2.xml', SHEET]), 'xl/styles.xml': STYLES } },
  );

const LISTED = {
  ...{ type: 'list', operator: 'between', value2: '', allowBlank: true, showDropDown: false, showInput: true },
  ...{ promptTitle: '', prompt: '', showError: true, errorStyle: 'stop', errorTitle: '', error: '' },
} as const;

/** The cells that their rules turn red. */
const red = (session: Session): string =>
  Array.from({ length: 20 }, (_, at) => [
    ...(colourRulesOf(session.prep, 0)
      ?.forRows(at + 1, at + 1)
      .keys() ?? []),
  ])
    .flat()
    .join(' ');

const lists = (session: Session, refs: string): string =>
  refs
    .split(' ')
    .filter(ref => {
      const found = session.entryRule(0, cellNamed(ref));
      return found.ok && found.rule?.type === 'list';
    })
    .join(' ');

test('rules go along with cells that are dragged, and read what they read', t => {
  const cases: readonly (readonly [from: string, to: string, red: string, lists: string])[] = [
    ['B3', 'B9', '2:2 2:3 3:3 2:4 9:2', 'A2 A5'],
    ['C3:C4', 'I3', '2:2 3:2 2:3 2:4 3:9', 'A2 A5'],
    ['A2', 'A9', '2:2 3:2 2:3 3:3 2:4', 'A5 A9'],
    // The whole list with all that it reads.
    ['A1:G5', 'A11', '12:2 13:2 12:3 13:3 12:4', 'A12 A15'],
    // Within the cells of one rule.
    ['B2', 'B4', '3:2 4:2 2:3 3:3 2:4', 'A2 A5'],
  ];
  for (const [from, to, reds, listed] of cases) {
    const made = ruled(t);
    assert.equal(why(made.drag(0, blockNamed(from), blockNamed(to))), null, from);
    for (const session of [made, savedAgain(t, made)]) {
      assert.deepEqual(red(session).split(' ').sort(), reds.split(' ').sort(), from);
      assert.equal(lists(session, 'A2 A5 A9 A12 A15'), listed, from);
    }
    assert.ok(made.undoAll().ok);
    assert.equal(made.rail?.parts().size, 0, from);
  }
  const made = ruled(t);
  assert.match(
    why(made.drag(0, blockNamed('D2'), blockNamed('D9'))) ?? '',
    /^D2 has a rule that colours cells, and that reads cells which would stay behind\./,
  );
});

test('rules, and names that they read, follow the cells that they read', t => {
  const taken = (session: Session, ref: string): string | undefined => {
    const found = session.entryRule(0, cellNamed(ref));
    return found.ok ? `=${found.rule?.formula1}` : found.why;
  };
  const reds = '2:2 3:2 2:3 3:3 2:4';
  const cases: readonly (readonly [from: string, sheet: number, to: string, comes: string | RegExp, red?: string])[] = [
    ['F1:F2', 0, 'F9', '=$F$9:$F$10'],
    ['F1:F2', 0, 'F2', '=$F$2:$F$3'],
    ['F1:F2', 1, 'B2', '=Two!$B$2:$B$3'],
    ['F1', 0, 'F9', '=$F$1:$F$2'],
    ['G1', 0, 'H20', '=$F$1:$F$2'],
    // Some of a rule's cells go along with what all of them read.
    ['C1:G3', 0, 'C11', '=$F$11:$F$12', '2:2 3:2 12:3 13:3 12:4'],
    // Each of its cells reads another.
    ['E2', 0, 'H2', /^A rule on "One" .* reads these cells/],
    ['G1', 1, 'A1', /^A rule on "One" .* reads these cells/],
    ['B2', 0, 'G1', /^A rule on "One" .* reads these cells/],
    [
      'B2:B3',
      0,
      'J1',
      /^The name "Named" stands for cells that these would go over, and is read by a rule or dropdown on "One"/,
    ],
  ];
  for (const [from, sheet, to, comes, red_ = reds] of cases) {
    const made = ruled(t);
    assert.ok(made.setName(null, { name: 'Named', text: '=One!$J$1:$J$2', scope: -1, comment: '' }).ok);
    const named = { ...LISTED, value1: '=Named' };
    assert.equal(why(made.setEntryRule(0, blockNamed('L1'), named)), null);
    const copy = made.copy(0, blockNamed(from), { cut: true });
    const answer = made.paste(sheet, blockNamed(to), { text: copy.ok ? copy.text : '' });
    if (comes instanceof RegExp) {
      assert.match(why(answer) ?? '', comes, from);
      continue;
    }
    assert.equal(why(answer), null, from);
    for (const session of [made, savedAgain(t, made)]) {
      assert.deepEqual([taken(session, 'A2'), taken(session, 'L1')], [comes, '=Named'], from);
      assert.deepEqual(red(session).split(' ').sort(), red_.split(' ').sort(), from);
    }
    // A newer rule holds all of the sheet's.
    assert.equal(why(made.setEntryRule(0, blockNamed('M1'), named)), null);
    assert.equal(why(made.undo(made.changes()[1]!.id)), null, from);
    assert.deepEqual([taken(made, 'A2'), taken(made, 'M1')], ['=$F$1:$F$2', '=Named'], from);
    assert.deepEqual(red(made).split(' ').sort(), reds.split(' ').sort(), from);
    assert.ok(made.undoAll().ok);
    assert.equal(made.rail?.parts().size, 0, from);
  }
  // One that came before the move is in the list that it left, as it reads now.
  const older = ruled(t);
  const copy = older.copy(0, blockNamed('A2'));
  assert.equal(why(older.paste(0, blockNamed('L1'), { text: copy.ok ? copy.text : '' })), null);
  assert.equal(why(older.drag(0, blockNamed('F1:F2'), blockNamed('F9'))), null);
  assert.equal(why(older.undo(older.changes()[1]!.id)), 'F1:F2 was moved to F9:F10 since. Take that back first.');
  assert.equal(why(older.drag(0, blockNamed('G1'), blockNamed('G9'))), null);
  assert.match(why(older.undo(older.changes()[1]!.id)) ?? '', /^G1 was moved to G9 since/);
  while (older.changes()[0]) assert.equal(why(older.undo(older.changes()[0]!.id)), null);
  assert.deepEqual([lists(older, 'A2 L1'), older.rail?.parts().size], ['A2', 0]);
  const made = ruled(t);
  assert.ok(made.setName(null, { name: 'Named', text: '=One!$F$1:$F$2', scope: -1, comment: '' }).ok);
  assert.equal(why(made.setEntryRule(0, blockNamed('L1'), { ...LISTED, value1: '=Named' })), null);
  assert.equal(why(made.drag(0, blockNamed('F1:F2'), blockNamed('F9'))), null);
  for (const session of [made, savedAgain(t, made)]) {
    assert.equal(session.names().names[0]?.text, 'One!$F$9:$F$10');
    assert.match(why(session.type(0, cellNamed('L1'), 'Nuts')) ?? '', /list|match|rule/i);
    assert.equal(why(session.type(0, cellNamed('L1'), 'Jam')), null);
  }
});

test('a rule taken away before its cells, or those that it reads, were cut waits for these to go back', t => {
  const cases: readonly (readonly [take: (made: Session) => unknown, from: string, sheet: number, waits: boolean])[] = [
    // Cells without a rule go over those with one.
    [made => made.drag(0, blockNamed('J2:J5'), blockNamed('B2'), { copy: true }), 'B2:B3', 0, true],
    [made => made.drag(0, blockNamed('J2:J5'), blockNamed('C2'), { copy: true }), 'G1', 0, true],
    [made => made.drag(0, blockNamed('J2:J5'), blockNamed('D2'), { copy: true }), 'E3', 1, true],
    [made => made.drag(0, blockNamed('J2:J5'), blockNamed('D2'), { copy: true }), 'F5', 0, false],
    [made => made.setEntryRule(0, blockNamed('A2:A5'), null), 'F1:F2', 1, true],
    [made => made.setEntryRule(0, blockNamed('A2:A5'), null), 'A3', 0, true],
    [made => made.setEntryRule(0, blockNamed('A2:A5'), null), 'J2', 0, false],
  ];
  for (const [take, from, sheet, waits] of cases) {
    const made = ruled(t);
    const before = [red(made), lists(made, 'A2 A5')];
    take(made);
    const { id } = made.changes()[0]!;
    const copy = made.copy(0, blockNamed(from), { cut: true });
    assert.equal(why(made.paste(sheet, blockNamed('L9'), { text: copy.ok ? copy.text : '' })), null, from);
    const refused = why(made.undo(id));
    if (waits) assert.match(refused ?? '', new RegExp(`${from} was moved to .*L9.* since\\. Take that back first\\.$`));
    else assert.equal(refused, null, from);
    while (made.changes()[0]) assert.equal(why(made.undo(made.changes()[0]!.id)), null, from);
    assert.deepEqual([red(made), lists(made, 'A2 A5')], before, from);
  }
});

test('links, notes and comments go along, on their sheet and to another', t => {
  const standing = (session: Session, sheet: SheetKey): string => {
    const rail = railOf(session);
    return [
      ...rail.linksNow(sheet).map(({ area }) => `link ${areaRef(area!)}`),
      ...rail.notesNow(sheet).map(({ ref, words }) => `${words} ${ref}`),
      ...rail.threadsNow(sheet).map(({ ref, words, replies }) => `${words} ${replies.length} ${ref}`),
    ].join(', ');
  };
  const made = typedBook(t, { A1: '1', B2: '2', B3: '3', B4: '4' });
  made.link(0, blockNamed('B2:B3'), { address: 'https://a.example/', place: '', words: '', tip: '' });
  made.note(0, cellNamed('B3'), { words: 'Note', shown: false });
  made.comment(0, cellNamed('B4'), 'Talk');
  made.comment(0, cellNamed('B4'), 'More');
  assert.ok(made.addSheet(0).ok);
  const steps: readonly (readonly [from: string, to: string, first: string])[] = [
    ['B3:B4', 'D7', 'link B2, link D7, Note D7, Talk 1 D8'],
    // Onto cells that it leaves.
    ['D7:D8', 'D8', 'link B2, link D8, Note D8, Talk 1 D9'],
  ];
  for (const [from, to, first] of steps) {
    assert.equal(why(made.drag(0, blockNamed(from), blockNamed(to))), null);
    for (const session of [made, savedAgain(t, made)]) assert.equal(standing(session, 0), first, from);
  }
  assert.match(
    why(made.drag(0, blockNamed('A1'), blockNamed('D9'))) ?? '',
    /^D9 has a comment\. Moving cells over one/,
  );
  const copy = made.copy(0, blockNamed('D8:D9'), { cut: true });
  assert.ok(copy.ok);
  assert.equal(why(made.paste('n1', blockNamed('A1'), { text: copy.text })), null);
  assert.deepEqual([standing(made, 0), standing(made, 'n1')], ['link B2', 'link A1, Note A1, Talk 1 A2']);
  const again = savedAgain(t, made);
  assert.deepEqual([standing(again, 0), standing(again, 1)], ['link B2', 'link A1, Note A1, Talk 1 A2']);
  assert.ok(made.undoAll().ok);
  assert.equal(standing(made, 0), '');
});

test('a link or a note that was made, changed or taken away before its cell was cut waits for that to go back', t => {
  const link = (made: Session, to = 'a') =>
    made.link(0, blockNamed('B2'), { address: `https://${to}.example/`, place: '', words: '', tip: '' });
  const cases: readonly (readonly ((made: Session) => unknown)[])[] = [
    [link],
    [link, made => link(made, 'b')],
    [link, made => made.unlink(0, blockNamed('B2'))],
    [made => made.note(0, cellNamed('B2'), { words: 'Note', shown: false }), made => made.unnote(0, cellNamed('B2'))],
  ];
  for (const steps of cases) {
    for (const saved of [false, true]) {
      const made = typedBook(t, { A1: '1', B2: '2' });
      for (const [at, step] of steps.entries()) {
        if (saved && at > 0) assert.ok(made.save().saved);
        step(made);
      }
      const { id } = made.changes()[0]!;
      assert.equal(why(made.drag(0, blockNamed('A1'), blockNamed('A9'))), null);
      assert.equal(why(made.drag(0, blockNamed('B2'), blockNamed('D7'))), null);
      assert.equal(why(made.undo(id)), 'B2 was moved to D7 since. Take that back first.');
      assert.equal(why(made.undo(made.changes()[0]!.id)), null);
      assert.equal(why(made.undo(id)), null);
    }
  }
});
