/** A sheet's paper, read back: what the changes write passes, and each thing wrong in it is named. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertNamed, type Fault } from '../../../../test/faults.ts';
import { madeRail } from '../../../../test/rail.ts';
import { newArchive } from '../../../hearthkit/package.ts';
import { textPart } from '../../read/parts.ts';
import { buildFile } from '../build.ts';
import { verify } from '../verify.ts';

const ONE = 'xl/worksheets/sheet1.xml';
const TWO = 'xl/worksheets/sheet2.xml';
const BOOK = 'xl/workbook.xml';

/**
 * What is passed in goes after the cells, where a sheet's paper elements stand. The <sheetPr> has
 * no page set-up in it, so fitting to pages has to be written into an element that says something
 * else already.
 */
const sheet = (inner: string): string =>
  `<worksheet xmlns:r="r"><sheetPr codeName="Sheet1"/><sheetViews><sheetView workbookViewId="0"/></sheetViews><sheetData><row r="1"><c r="A1"><v>1</v></c></row></sheetData>${inner}</worksheet>`;

/**
 * The three sheets start differently: One has margins, a page with printer's attributes and a
 * break of its own, Two has nothing about paper, and Three has margins but no page. The last two
 * let the test see a page being made.
 */
const rail = madeRail(
  {
    One: sheet(
      '<pageMargins left="0.7" right="0.7" top="0.75" bottom="0.75" header="0.3" footer="0.3"/><pageSetup paperSize="9" horizontalDpi="600" r:id="rId1"/><rowBreaks count="1"><brk id="9" min="1"/></rowBreaks>',
    ),
    Two: sheet(''),
    Three: sheet('<pageMargins left="1" right="1" top="1" bottom="1" header="1" footer="1"/>'),
  },
  { options: { printer: { paperSize: 9, orientation: 'portrait' } } },
);
/**
 * This is read before any change, so each value below can spread it and differ from the sheet in
 * the few members named.
 */
const own = rail.paperNow(ONE);
/**
 * As a reference this is $A$1:$C$5, which the faults in the workbook part look for.
 */
const area = [{ top: 1, left: 1, bottom: 5, right: 3 }];
/**
 * Sheets are counted from 0. The breaks of the first are given as 9 and then 4, to be written in
 * order, and 9 is there already with its min="1", which must outlive the change.
 */
const CHANGES: readonly (readonly [sheet: number, aspect: string, value: unknown])[] = [
  [0, 'margins', { ...own.margins, left: 0.7086614173228347 }],
  [0, 'options', { ...own.options, gridLines: true }],
  [0, 'page', { ...own.page, orientation: 'landscape', fitToPage: true, fitToHeight: 0 }],
  [0, 'headers', { ...own.headers, oddFooter: '&CPage &P' }],
  [0, 'breaks', { rows: [9, 4], cols: [2] }],
  [1, 'area', area],
  [1, 'titles', { rows: { top: 1, bottom: 2 }, cols: { left: 1, right: 1 } }],
  [2, 'breaks', { rows: [3], cols: [] }],
];

/**
 * Each fault gives a part, the text to find in it, what to put there, and words that the problem
 * must hold. The first changes a margin by about the smallest step a number can take at that size,
 * so margins are held to their exact value. Where one part has several faults, each stands for
 * another check.
 */
const FAULTS: readonly Fault[] = [
  [ONE, '0.70866141732283472', '0.70866141732283461', 'One: its margins read as'],
  [ONE, ' r:id="rId1"', '', 'One: its page says something besides'],
  [ONE, 'horizontalDpi="600"', 'horizontalDpi="601"', 'One: its page says something besides'],
  [ONE, 'landscape', 'portrait', 'One: its page reads as'],
  [ONE, ' fitToPage="1"', '', 'One: its page reads as'],
  [ONE, 'codeName="Sheet1"', 'codeName="Sheet2"', 'One: something besides its cells and columns changed'],
  [ONE, ' gridLines="1"', ' gridLines="1" headings="1"', 'One: what it prints besides its cells'],
  [ONE, '&amp;P', '&amp;N', 'One: its headers and footers read as'],
  [ONE, 'id="4"', 'id="5"', 'One: its page breaks between rows are after 5, 9, and should be after 4, 9'],
  [ONE, ' min="1"', '', 'One: a page break it had changed'],
  [ONE, /<colBreaks.*colBreaks>/, '', 'One: its page breaks between columns are after none, and should be after 2'],
  [ONE, '</sheetData>', '</sheetData><phoneticPr/>', 'One: something besides its cells and columns changed'],
  [
    TWO,
    'orientation="portrait"',
    'orientation="portrait" scale="90"',
    "Two: the page made for it is not its printer's",
  ],
  ['xl/worksheets/sheet3.xml', '="portrait"', '="landscape"', "Three: the page made for it is not its printer's"],
  ['xl/worksheets/sheet3.xml', 'left="1"', 'left="2"', 'Three: its pageMargins changed'],
  ['xl/worksheets/sheet3.xml', '</worksheet>', '<colBreaks/></worksheet>', 'Three: its colBreaks are not counted'],
  [BOOK, 'Print_Area" localSheetId="1"', 'Print_Area" localSheetId="0"', 'the names of what its sheets print'],
  [BOOK, 'Two!$A$1:$C$5', 'One!$A$1:$C$5', 'its print area for "Two" as One!$A$1:$C$5, which is not what was set'],
  [BOOK, '$1:$2', '$1:$3', 'what it repeats on every page for "Two" as'],
  [
    BOOK,
    '<definedNames>',
    '<definedNames><definedName name="x">1</definedName>',
    'the workbook part changed in more than',
  ],
];

test("each fault in a sheet's written paper is named", () => {
  // The changes build on one another in the one rail, so all of them must be accepted before
  // anything is written.
  for (const [key, aspect, value] of CHANGES) {
    const answer = rail.paperChange(key, aspect, value);
    assert.ok(answer.ok, answer.ok ? '' : answer.why);
  }
  // A break put in on the page map, which gives the sheet a page: neither is taken for a change that nothing made.
  assert.ok(rail.viewChange(2, 'mode', 'pageBreakPreview').ok);
  // The file to compare with is put together from the bytes of the opened book, part by part.
  const { pkg } = rail.state.book;
  const original = newArchive(pkg.names().map(name => ({ name, bytes: pkg.read(name) })));
  const parts = rail.parts();
  // One part is replaced in a copy of the map. The copy matters: without it a fault would stay in
  // place and be seen again by those tried after it.
  const problemsWith = (part: string, text: string): readonly string[] => {
    const changed = new Map(parts).set(part, textPart(text));
    return verify(original, buildFile(original, changed, rail.state.book.pkg), rail, changed).problems;
  };
  const written = (part: string): string => parts.get(part)?.text() ?? '';
  // The parts as written have to pass first, each with no problem at all. Otherwise a fault might
  // be named for something that was wrong before it was put in.
  for (const part of [ONE, TWO, 'xl/worksheets/sheet3.xml', BOOK])
    assert.deepEqual(problemsWith(part, written(part)), []);
  // Now each fault is put into the written text and its problem looked for.
  assertNamed(FAULTS, written, problemsWith);
});
