/**
 * Words from slides and mail hold characters that XML does not have: a soft line break is U+000B. Wherever a person's
 * words are written, the part can be read, and the words come back as they were.
 */

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import type { Session } from '../src/main/session/index.ts';
import { drawnChart, sheetView } from '../src/main/sheets/index.ts';
import { newWorkbook } from '../src/xlsx/files/blank.ts';
import { textOf } from '../src/xlsx/read/parts.ts';
import type { SheetKey } from '../src/xlsx/read/types.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';
import { blockNamed, cellNamed } from './places.ts';
import { folderFor, sessionOver } from './session.ts';

/**
 * Each piece tries a different risk. U+000B and U+FFFF may not stand in XML at all, not even as
 * character references. The literal `_x0041_` has the form by which spreadsheet files write such
 * characters, so unless its underscore is escaped it would come back as "A". The ampersand and the
 * quotes need ordinary XML escaping.
 */
const WORDS = 'soft\u000bbreak \uffff_x0041_ & "so"';

const RULE = {
  ...{ type: 'list', operator: 'between', value1: WORDS, value2: '', allowBlank: true, showError: true },
  ...{ errorStyle: 'stop', errorTitle: WORDS, error: `${WORDS}\ntwo`, showInput: true, promptTitle: WORDS },
  ...{ prompt: WORDS, showDropDown: false },
};

/** The text box, and the words that the chart is drawn with. */
function thingsOn({ prep }: Session): unknown {
  // The 1 here and in drawnChart is a position among the sheets, not a session's key: the
  // summary's sheet stands at 0, both before the save and after it. So this needs makeSummary to
  // have run.
  const view = sheetView(prep, 1, 1);
  assert.ok(view.ok);
  const charts = prep.book.pkg.names().filter(name => /charts\/chart\d+\.xml$/.test(name));
  const drawn = charts.map(part => drawnChart(prep, 1, part, 300, 200));
  assert.match(JSON.stringify(drawn), /soft\\u000b/);
  return [view.things.map(({ shape }) => shape?.words), drawn];
}

/** What the program says of all of them. */
const said = (session: Session, sheet: SheetKey): unknown => [
  session.siftMenu(sheet, cellNamed('A1')),
  session.entryRule(sheet, cellNamed('C2')),
  session.paperOf(sheet),
  session.noteAt(sheet, cellNamed('D2')),
  session.threadAt(sheet, cellNamed('D4')),
  session.cases(sheet, 'B2'),
  session.linkAt(sheet, cellNamed('E2')),
  session.names().names.map(({ comment }) => comment),
  session.details(),
  thingsOn(session),
];

test('words with letters that XML does not have come back wherever they are written', t => {
  const path = `${folderFor(t)}/words.xlsx`;
  const options = { userName: `Ada${WORDS}` };
  const session = sessionOver(path, newWorkbook(), options);
  // The arguments are evaluated before the loop starts, so every call in a list has run, in order,
  // by the time the first refusal is reported.
  const made = (...answers: readonly { readonly ok: boolean; readonly why?: string | null }[]): void => {
    for (const answer of answers) assert.ok(answer.ok, answer.why ?? '');
  };
  const cells = { A1: WORDS, A2: WORDS, A3: 'other', A4: WORDS, B1: `${WORDS}2`, B2: '1', B3: '2', B4: '3' };
  made(...Object.entries(cells).map(([ref, text]) => session.type(0, cellNamed(ref), text)));
  // These calls build on the cells typed above: the filter on WORDS, for one, matches A2 and A4
  // but not A3.
  made(
    session.makeChart(0, blockNamed('A1:B4'), 'column', { x: 500, y: 300 }),
    session.siftButtons(0, blockNamed('A1')),
    session.siftColumn(0, cellNamed('A1'), { kind: 'values', values: [WORDS], dates: [], blank: false }),
    session.setEntryRule(0, blockNamed('C2:C4'), RULE),
    session.setPaper(0, { headers: { texts: { oddHeader: { left: '\uffff _x0041_' } } } }),
    session.note(0, cellNamed('D2'), { words: WORDS, shown: false }),
    session.comment(0, cellNamed('D4'), WORDS),
    session.keepCase(0, { was: null, name: '_x0041_ \u000b', cells: 'B2', figures: ['4'], comment: WORDS }),
    session.link(0, blockNamed('E2'), { address: 'https://a.example/', place: '', words: WORDS, tip: WORDS }),
    session.setName(null, { name: 'Growth', text: '=Sheet1!$B$2', scope: -1, comment: WORDS }),
    session.setDetails({ title: 'soft\u000bbreak \uffff' }),
    session.wordBox(0, cellNamed('G20'), WORDS),
    // Its sheet comes before the others.
    session.makeSummary(0, blockNamed('A1:B4'), { down: [0], across: [], value: { field: 1, count: false } }),
  );
  const saved = session.save();
  assert.ok(saved.saved, saved.says ?? '');

  const book = openWorkbook(new Uint8Array(readFileSync(path)));
  assert.ok(book.ok);
  for (const part of book.pkg.names().filter(name => /\.(?:xml|rels|vml)$/.test(name))) {
    // Tab, line feed and carriage return (09, 0A, 0D) are left out of the pattern because XML
    // allows them.
    assert.doesNotMatch(textOf(book.pkg.read(part)), /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]/, part);
  }
  const again = sessionOver(path, new Uint8Array(readFileSync(path)), options);
  // The same sheet has key 0 in the session that made it and key 1 once reopened, where the
  // summary's sheet comes first.
  assert.deepEqual(said(again, 1), said(session, 0));
});
