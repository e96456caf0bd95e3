/*
 * Drives saved cases through a whole session and checks three things after each step: the answer's
 * sentence, the cells as shown, and the scenarios element in the sheet's XML. The helpers below
 * build a small workbook, fill in a wanted case and turn an answer into one comparable string.
 * Steps within a test build on one another, and undo takes back the newest change, so moving a
 * step alters what the later undos reach. Several tests end by undoing everything and expecting no
 * changed parts.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { blockNamed, cellNamed } from '../../../../test/places.ts';
import { madeSession, shown } from '../../../../test/session.ts';
import type { WantedCase } from '../../../bridge/types.ts';
import { readScenarios } from '../../../xlsx/tools/scenarios.ts';
import type { Session } from '../index.ts';

const SHEET = 'xl/worksheets/sheet1.xml';

/**
 * B3 is a formula with its stored result, so a shown case can be checked through what it
 * recalculates. Options passed in are spread last and win over the user name.
 */
const opened = (context: TestContext, more: Parameters<typeof madeSession>[2] = {}): Session =>
  madeSession(
    context,
    { Plan: { A1: 'Price', B1: 25, B2: 400, B3: ['=B1*B2', 10_000], C1: 'words' } },
    { ...more, options: { userName: 'Ada', ...more.options } },
  );

/**
 * With was null the case is a new one; naming an existing case there changes that one instead.
 */
const wanted = (given: Partial<WantedCase> = {}): WantedCase => ({
  was: null,
  name: 'Dear',
  cells: 'B1:B2',
  figures: ['30', '400'],
  comment: '',
  ...given,
});

/**
 * Success becomes "done", so a failed assertion prints the refusal's own sentence.
 */
const why = (answer: { readonly ok: boolean; readonly why?: string | null }): string =>
  answer.ok ? 'done' : (answer.why ?? '');

/**
 * Changes are listed newest first, so index 0 is the last one made.
 */
const undo = (session: Session) => session.undo(session.changes()[0]!.id);
const words = (session: Session): readonly string[] => session.changes().map(({ what }) => what ?? '');
/**
 * Null both when the sheet's part has not been changed and when it holds no scenarios element.
 */
const xml = (session: Session): string | null =>
  /<scenarios.*<\/scenarios>/.exec(session.rail!.parts().get(SHEET)?.text() ?? '')?.[0] ?? null;

test('a case is kept as Excel keeps it, shown, changed and taken away, and each change goes back', context => {
  const session = opened(context);
  assert.equal(why(session.keepCase(0, wanted({ figures: ['30', '12%'], comment: 'Created by Ada' }))), 'done');
  assert.equal(
    xml(session),
    '<scenarios current="0"><scenario name="Dear" locked="1" count="2" user="Ada" comment="Created by Ada"><inputCells r="B1" val="30"/><inputCells r="B2" val="0.12"/></scenario></scenarios>',
  );
  // B1 is given twice, once with dollar signs, and counts once, so two figures are enough for B1
  // and C1. The leading apostrophe makes 1-3 words and is not kept itself.
  assert.equal(
    why(session.keepCase(0, wanted({ name: 'Cheap', cells: '$B$1;B1, C1', figures: ['1e21', "'1-3"] }))),
    'done',
  );
  assert.match(xml(session)!, /r="B1" val="1E\+21"\/><inputCells r="C1" val="1-3"/);

  assert.equal(why(session.showCase(0, 'Cheap')), 'done');
  assert.match(xml(session)!, /^<scenarios current="1" show="1">/);
  // B1 is now 1E+21 and B2 still 400, so B3 works out to 4E+23.
  assert.deepEqual([shown(session, 'C1'), shown(session, 'B3')], ['1-3', '4E+23']);
  assert.equal(why(session.showCase(0, 'Dear')), 'done');
  // 12% was kept as 0.12, and 30 times 0.12 is 3.6.
  assert.deepEqual([shown(session, 'B1'), shown(session, 'B2'), shown(session, 'B3')], ['30', '0.12', '3.6']);
  assert.deepEqual(words(session), ['Case Dear shown', 'Case Cheap shown', 'Case Cheap saved']);

  // Taken away before the one shown: that stays the one shown.
  assert.equal(why(session.removeCase(0, 'Cheap')), 'done');
  assert.match(xml(session)!, /^<scenarios current="0" show="0"><scenario name="Dear"/);
  // Only the capitals of the name change, which is not a clash with itself. The user stays Ada,
  // while the empty comment drops the old one.
  assert.equal(why(session.keepCase(0, wanted({ was: 'Dear', name: 'DEAR', figures: ['31', '1'] }))), 'done');
  assert.match(xml(session)!, /name="DEAR" locked="1" count="2" user="Ada"><inputCells r="B1" val="31"/);
  assert.equal(why(session.removeCase(0, 'DEAR')), 'done');
  assert.equal(xml(session), null);

  // The undos bring back, in turn, DEAR, its former name Dear, the case Cheap, and the cells as
  // they were before Dear was shown. The last leaves the list alone, so the count stays at 2.
  for (const left of [1, 1, 2, 2]) {
    undo(session);
    assert.equal(readScenarios(session.rail!.parts().get(SHEET)!.text())?.list.length, left);
  }
  assert.deepEqual([shown(session, 'B1'), shown(session, 'B3')], ['1E+21', '4E+23']);
  undo(session);
  // Taking back the showing of Cheap restores both of its cells, the number and the words, in one
  // step.
  assert.deepEqual([shown(session, 'B1'), shown(session, 'C1')], ['25', 'words']);
  undo(session);
  undo(session);
  assert.equal(session.rail!.parts().size, 0);
});

test('the window is told what the chosen cells hold, who keeps a case, and the day', context => {
  const session = opened(context);
  const view = session.cases(0, 'B1:B3');
  assert.deepEqual(view.ok && [view.chosen, view.user, view.today, view.editable], [
    { cells: 'B1:B3', figures: ['25', '400', '=B1*B2'] },
    'Ada',
    '3/14/2026',
    true,
  ]);
  // No cells, 33 cells, another sheet and a word that is no cell: each leaves nothing chosen, yet
  // the view itself still succeeds.
  for (const chosen of ['', 'A1:A33', 'Other!A1', 'words']) {
    const other = session.cases(0, chosen);
    assert.equal(other.ok && other.chosen, null, chosen);
  }
});

test('a case that Excel would not keep is refused in a sentence', context => {
  const session = opened(context);
  const kept = (given: Partial<WantedCase>): string => why(session.keepCase(0, wanted(given)));
  const [thirtyTwo, more] = [32, 33].map(count => new Array<string>(count).fill('1'));
  // Exactly 32 cells is still allowed. This also saves the case Dear that the clash below runs
  // into.
  assert.equal(kept({ cells: 'D1:D32', figures: thirtyTwo! }), 'done');
  // Each entry differs from an acceptable case in what its sentence names. The whole-sheet block
  // comes with 33 figures, since cells are counted only up to one past the limit.
  const cases: readonly (readonly [given: Partial<WantedCase>, sentence: string])[] = [
    [{ name: ' ' }, 'Give the case a name.'],
    [{ name: 'x'.repeat(256) }, "A case's name can be at most 255 characters long, as in Excel."],
    [{ name: ' dear' }, 'There is a case called dear on this sheet already.'],
    [{ was: 'Other' }, 'That case is not on this sheet any more.'],
    [{ name: 'B', cells: ' ,' }, 'Choose the cells the case changes.'],
    [{ name: 'B', cells: 'Plan!B1' }, 'A case changes cells on its own sheet only, as in Excel.'],
    [{ name: 'B', cells: 'B1:B2:B3' }, 'B1:B2:B3 is not a cell or a block of cells.'],
    [{ name: 'B', cells: 'A1:XFD1048576', figures: more! }, 'A case changes at most 32 cells, as in Excel.'],
    [{ name: 'B', figures: ['1'] }, 'Give a figure for each of the 2 cells.'],
    [{ name: 'B', cells: 'B2', figures: ['1', '2'] }, 'Give one figure, for B2.'],
    [{ name: 'B', figures: ['1', ' '] }, 'Give a figure for B2.'],
    [{ name: 'B', figures: ['1,5', '2'] }, 'B1: Decimals take a point here: 1.5.'],
    [{ name: 'B', figures: ['1', 'TRUE'] }, 'TRUE, for B2: a case keeps a number or words.'],
    [
      { name: 'B', cells: 'B3', figures: ['1'] },
      'B3 holds a formula. A case gives cells figures — choose cells that hold figures.',
    ],
    [
      { name: 'B', comment: 'x'.repeat(256) },
      "A case's note can be at most 255 characters long, as in Excel. Shorten it, and keep the case again.",
    ],
  ];
  for (const [given, sentence] of cases) assert.equal(kept(given), sentence);
  // Looking a case up needs the exact name, although the clash check above ignores capitals.
  assert.equal(why(session.showCase(0, 'dear')), 'That case is not on this sheet any more.');
  // None of the refusals left a change behind.
  assert.deepEqual(words(session), ['Case Dear saved']);
});

/**
 * Low is locked and Far does not say so. Far's two cells are B1 and the last cell of the sheet, so
 * the block around them is nearly the whole grid.
 */
const FILED =
  '<scenarios current="1" show="1" sqref="B9"><scenario name="Low" locked="1" count="1" user="Bob"><inputCells r="B1" val="20" numFmtId="165"/></scenario><scenario name="Far" count="2"><inputCells r="B1" val="1"/><inputCells r="XFD1048576" val="2"/></scenario></scenarios>';

test("the file's own cases are locked as they say, lie however far apart, and keep rows only while they are there", context => {
  const locked = '<sheetProtection sheet="1" scenarios="1"/>';
  const sheet = (around: string): string =>
    `<worksheet><sheetData><row r="1"><c r="B1"><v>25</v></c></row></sheetData>${around}</worksheet>`;
  const shut = madeSession(context, { Plan: sheet(`${locked}${FILED}`) });
  assert.equal(
    why(shut.removeCase(0, 'Low')),
    'This sheet is locked. Unlock it first (Save tab) to change or take away its saved cases.',
  );
  // The sheet's lock stops only cases that are themselves locked, so Far can go.
  assert.equal(why(shut.removeCase(0, 'Far')), 'done');

  const session = madeSession(context, { Plan: sheet(FILED) });
  assert.equal(why(session.showCase(0, 'Far')), 'done');
  assert.equal(shown(session, 'XFD1048576'), '2');
  // The two cells are too far apart for one block, yet a single undo takes both figures and the
  // mark back.
  undo(session);
  assert.equal(session.rail!.parts().size, 0);
  const row = () => session.shiftLines(0, 'row', 1, 1, true);
  // Far's figure for the sheet's last cell stands in the way; once both cases are gone the same
  // call goes through.
  assert.match(why(row()), /^The saved case "Far" on "Plan" has a figure for XFD1048576/);
  session.removeCase(0, 'Low');
  session.removeCase(0, 'Far');
  assert.equal(why(row()), 'done');
  // The second newest change is the removal of Far. The row change made after it has to be taken
  // back first.
  const [, taken] = session.changes();
  assert.match(session.rail!.undoProblem(taken!.id) ?? '', /Take those back first/);
  undo(session);
  undo(session);
  undo(session);
  assert.equal(session.rail!.parts().size, 0);
});

test('tables and cases go with their sheet, come back with it, and a copy has its own', context => {
  const cells = { A1: 25, A2: 400, A3: ['=A1*A2', 10_000], C2: 20, D1: ['=A3', 10_000] } as const;
  const session = madeSession(context, { One: { A1: 1 }, Two: cells });
  // D1 reads A3, so the table puts C2's 20 into A1 and D2 becomes 20 times 400, or 8000.
  assert.equal(why(session.whatIfTable(1, blockNamed('C1:D2'), { rowInput: '', colInput: 'A1' })), 'done');
  assert.equal(why(session.keepCase(1, wanted({ cells: 'A1', figures: ['3'] }))), 'done');
  assert.equal(why(session.copySheet(1)), 'done');
  // On the copy A2 becomes 1, so its table gives 20 times 1 while the first sheet's still gives
  // 8000.
  session.type('n1', cellNamed('A2'), '1');
  assert.deepEqual([shown(session, 'D2', 1), shown(session, 'D2', 2)], ['8000', '20']);
  const stood = words(session);
  assert.equal(why(session.deleteSheet(1)), 'done');
  // Changes that belong to the deleted sheet's table and case leave the list, and undoing the
  // deletion brings the same list back.
  assert.deepEqual(
    words(session).filter(said => /table|Case/.test(said)),
    [],
  );
  undo(session);
  assert.deepEqual(words(session), stood);
  assert.equal(shown(session, 'D2', 1), '8000');
  assert.ok(session.save().saved);
});
