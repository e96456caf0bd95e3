/** Names read back: what the changes write passes, also beside changed sheets, and each thing wrong in a name is found. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertNamed, type Fault } from '../../../../test/faults.ts';
import { bookBytes } from '../../../../test/package.ts';
import { openRail } from '../../rail/index.ts';
import { textPart } from '../../read/parts.ts';
import { openWorkbook } from '../../read/workbook.ts';
import { buildFile } from '../build.ts';
import { verify } from '../verify.ts';

const BOOK = 'xl/workbook.xml';
const APP = 'docProps/app.xml';
/**
 * One heading of the document's list: a label and how many titles belong to it.
 */
const pair = (label: string, count: number): string =>
  `<variant><lpstr>${label}</lpstr></variant><variant><i4>${count}</i4></variant>`;
const sheet = '<worksheet><sheetData/></worksheet>';
/**
 * Two names are called Area, each local to its own sheet, so a name is known only together with
 * its scope. The list in the properties agrees with the workbook, 3 sheets and 4 names making 7
 * titles. It has to: a list that did not match at opening is not checked, and the last fault would
 * go unseen.
 */
const original = bookBytes({
  sheets: { One: sheet, Two: sheet, Three: sheet },
  names:
    '<definedNames><definedName name="Area" localSheetId="0">One!$A$1</definedName><definedName name="Area" localSheetId="1">Two!$A$1</definedName><definedName name="Gone">Two!$C:$C</definedName><definedName name="Kept">Two!$D:$D</definedName></definedNames>',
  parts: {
    [APP]: `<Properties><HeadingPairs><vector size="4">${pair('Worksheets', 3)}${pair('Named Ranges', 4)}</vector></HeadingPairs><TitlesOfParts><vector size="7">${['One', 'Two', 'Three', 'One!Area', 'Two!Area', 'Gone', 'Kept'].map(one => `<lpstr>${one}</lpstr>`).join('')}</vector></TitlesOfParts></Properties>`,
  },
});

/**
 * Each row spoils one written part and gives words of the problem expected, with | between
 * alternatives. The second row adds "new" beside "New" and expects a count of 2, since case does
 * not tell names apart. The sixth swaps New and Kept without changing either, so only the check of
 * places can find it.
 */
const FAULTS: readonly Fault[] = [
  [BOOK, /<definedName name="New".*?<\/definedName>/, '', 'names New 0 times'],
  [
    BOOK,
    /(<definedName name="New".*?<\/definedName>)/,
    '<definedName name="New" comment="n">Two!$E:$E</definedName><definedName name="new">4</definedName>',
    'names New 2 times',
  ],
  [BOOK, 'comment="n"', 'comment="m"', 'the name New is saved as New'],
  [BOOK, '>Two!$E:$E<', '>4<', 'the name New is saved as New standing for 4, and should stand for Two!$E:$E'],
  [
    BOOK,
    '</definedNames>',
    '<definedName name="Gone">Two!$C:$C</definedName></definedNames>',
    'the name Gone was taken away, and is still there',
  ],
  [
    BOOK,
    /(<definedName name="Kept">.*?<\/definedName>)(.*?)(?=<\/definedNames>)/,
    '<definedName name="New" comment="n">Two!$E:$E</definedName><definedName name="Kept">Two!$D:$D</definedName>',
    'the name New is not where Excel puts it',
  ],
  [BOOK, '>Two!$D:$D<', '>5<', 'changed in more than its names|Kept does not refer'],
  [APP, '<lpstr>New</lpstr>', '<lpstr>Nwe</lpstr>', 'its named ranges are '],
];

test('names made, changed and taken away: each fault in what is written is found', () => {
  // The second round also moves and renames a sheet. Scopes are places in the row of sheets, so
  // the check must then find each name by where its sheet stands now, and the same faults must
  // still be found.
  for (const structural of [false, true]) {
    const book = openWorkbook(original);
    assert.ok(book.ok);
    const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 } });
    const blank = { scope: -1, comment: '' };
    // The calls run in the order written, so the names are changed before any sheet moves. The
    // keys hold the name in small letters and its scope, with -1 for the whole workbook; the
    // second Area, on sheet 1, is not touched.
    for (const answer of [
      rail.setName(null, { ...blank, name: 'New', text: '=Two!$E:$E', comment: 'n' }),
      rail.setName('nm:f:area|0', { ...blank, name: 'Area', text: '=One!$B$2', scope: 0 }),
      rail.removeName('nm:f:gone|-1'),
      ...(structural ? [rail.moveSheet(0, 2), rail.renameSheet(0, 'A b')] : []),
    ]) {
      assert.ok(answer.ok, answer.ok ? '' : answer.why);
    }
    const parts = rail.parts();
    // The spoiled text replaces one part in a copy of the written ones, so each fault starts from
    // correct output and does not carry over to the next.
    const problemsWith = (part: string, text: string): readonly string[] => {
      const changed = new Map(parts).set(part, textPart(text));
      return verify(original, buildFile(original, changed, book.pkg), rail, changed).problems;
    };
    const textOf = (part: string): string => parts.get(part)?.text() ?? '';
    // The output must pass unspoiled, in both rounds, before a problem can be put down to a fault.
    assert.deepEqual(problemsWith(BOOK, textOf(BOOK)), []);
    assertNamed(FAULTS, textOf, problemsWith);
  }
});

// Zoo stands before Able in the opened file, so its names have no order to keep and a new name's
// place is not checked. Were it checked, Mine would fail here: once Able has gone, it follows Zoo.
test('a name is saved wherever it went in among those that another program left in no order', () => {
  const names =
    '<definedName name="Zoo">4</definedName><definedName name="Able" localSheetId="1">Two!$A$1</definedName>';
  const bytes = bookBytes({ sheets: { One: sheet, Two: sheet }, names: `<definedNames>${names}</definedNames>` });
  const book = openWorkbook(bytes);
  assert.ok(book.ok);
  const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 } });
  // Mine is made while the second sheet still exists, so its place is chosen among names of which
  // one later goes.
  assert.ok(rail.setName(null, { name: 'Mine', text: '=One!$A$1', scope: -1, comment: '' }).ok);
  // It stood behind "Able", which goes with its sheet.
  assert.ok(rail.deleteSheet(1).ok);
  const parts = rail.parts();
  // Able goes with its sheet and not through a change of names, and the whole check must accept
  // that beside the new name.
  assert.deepEqual(verify(bytes, buildFile(bytes, parts, book.pkg), rail, parts).problems, []);
});
