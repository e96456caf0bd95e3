/** One small workbook asked everything: each check names what a person would see. */

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bookBytes, relsXml } from '../../../test/package.ts';
import { cellNamed } from '../../../test/places.ts';
import { readThrough } from '../../../test/reading.ts';
import type { Cell, DrawnLook } from '../../bridge/types.ts';
import { EVERY_CELL } from '../../xlsx/read/areas.ts';
import { parseRange } from '../../xlsx/read/sheet.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import {
  blockCells,
  cellDetail,
  copyBlock,
  dateParts,
  eachHeld,
  editTextOf,
  errorChecksOf,
  find,
  jumpFrom,
  lastCellOf,
  linkAt,
  type PreparedView,
  placeNamed,
  prepare,
  resolveFonts,
  sheetRows,
  sheetView,
  stepsFor,
  tabColourOf,
  textsIn,
  totalsOf,
  traceOf,
  warningsIn,
  watchedCell,
} from './index.ts';

/**
 * What is given stands ahead of size and name, so two fonts made here differ in that part alone
 * and both ask for Calibri 11. Tests that compare colours, bold or underline rely on nothing else
 * changing.
 */
const font = (inner: string): string => `<font>${inner}<sz val="11"/><name val="Calibri"/></font>`;
/** Formats: 0 plain, 1 filled, 2 "0.00", 3 a date, 4 per cent, 5 hidden, 6 bold, 7 an apostrophe, 8 a line above. */
const STYLES = `<styleSheet><fonts>${font('')}${font('<b/><color rgb="FFC00000"/>')}</fonts>
<fills><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="solid"><fgColor rgb="FFFFF2CC"/></patternFill></fill></fills>
<borders><border/><border><top style="thin"><color rgb="FF00FF00"/></top></border></borders>
<cellXfs><xf/><xf fillId="1"/><xf numFmtId="2"/><xf numFmtId="14"/><xf numFmtId="9"/><xf><protection hidden="1"/></xf><xf fontId="1"/><xf quotePrefix="1"/><xf borderId="1"/></cellXfs>
<dxfs><dxf><font><i/></font><numFmt numFmtId="200" formatCode="0.000"/><fill><patternFill><bgColor rgb="FF112233"/></patternFill></fill></dxf></dxfs></styleSheet>`;

/**
 * The words go into the XML as they are, so a caller must not pass an ampersand or an angle
 * bracket. The text stands in the cell itself and not among the shared ones, and `s` is a place in
 * the `cellXfs` of whichever style sheet the book has.
 */
const text = (ref: string, words: string, s = 0): string =>
  `<c r="${ref}" s="${s}" t="inlineStr"><is><t>${words}</t></is></c>`;

/**
 * Many tests read this sheet, so a changed cell moves expectations in several of them. Row 5 is
 * left out on purpose, and D is hidden but holds a value in D7. A6 and B6 both begin an array
 * formula over two rows and differ in `cm`: for A7 the bar then shows the formula in braces, for
 * B7 it shows it without them and as a ghost.
 */
const DATA = `<worksheet xmlns:r="r"><sheetPr><tabColor rgb="FF70AD47"/></sheetPr><dimension ref="A1:H12"/>
<cols><col min="2" max="2" width="1.5" customWidth="1"/><col min="4" max="4" width="9" hidden="1"/></cols><sheetData>
<row r="1"><c r="A1"><v>1</v></c><c r="B1" s="2"><v>123456</v></c><c r="C1" s="1"/><c r="D1"/>${text('E1', 'Banana')}</row>
<row r="2"><c r="A2"><v>2</v></c><c r="B2"><f t="shared" ref="B2:B4" si="0">A2*2</f><v>4</v></c><c r="C2" s="3"><v>45000.5</v></c>${text('E2', '007', 7)}</row>
<row r="3"><c r="A3" s="4"><v>0.25</v></c><c r="B3"><f t="shared" si="0"/><v>0.5</v></c><c r="C3" t="e"><v>#N/A</v></c>${text('E3', '12')}</row>
<row r="4" s="6" customFormat="1"><c r="A4"><v>0.30000000000000004</v></c><c r="B4"><f t="shared" si="0"/><v>0.6</v></c><c r="C4" t="b"><v>1</v></c></row>
<row r="6"><c r="A6"><f t="array" ref="A6:A7">A1:A2*3</f><v>3</v></c><c r="B6" cm="1"><f t="array" ref="B6:B7">A1:A2+1</f><v>2</v></c><c r="C6"><f>SUM(A1:A2)</f><v>3</v></c></row>
<row r="7"><c r="A7"><v>6</v></c><c r="B7"><v>3</v></c><c r="C7" s="3"><v>45000.9999999</v></c><c r="D7" s="3"><v>-0.25</v></c><c r="H7" s="8"/></row>
</sheetData><mergeCells><mergeCell ref="B1:C1"/></mergeCells>
<conditionalFormatting sqref="A1:A2"><cfRule type="cellIs" dxfId="0" priority="1" operator="greaterThan"><formula>1</formula></cfRule></conditionalFormatting>
<conditionalFormatting sqref="A1"><cfRule type="somethingNew" priority="2"/></conditionalFormatting>
<dataValidations><dataValidation type="list" sqref="E1"><formula1>$A$1:$A$5</formula1></dataValidation><dataValidation type="list" sqref="E2" showInputMessage="1" promptTitle="Pick"><formula1>"Red,Green"</formula1></dataValidation></dataValidations>
<hyperlinks><hyperlink ref="E1:E2" r:id="l1" location="Other!A1"/><hyperlink ref="A1" location="Other!B2" tooltip="there"/></hyperlinks></worksheet>`;

/**
 * A1 has format 5, which hides its formula, and that counts only because the sheet is protected.
 * B1 and C1 lie on the same locked sheet without that format, and so keep theirs in sight. B1 is
 * stored with the result 0, which its formula does not give; the test of the steps needs that
 * mismatch.
 */
const LOCKED = `<worksheet><sheetViews><sheetView showFormulas="1"/></sheetViews><sheetData><row r="1"><c r="A1" s="5"><f>Data!A1+Rate</f><v>2</v></c><c r="B1"><f>_xlfn.CONCAT("a")</f><v>0</v></c><c r="C1" s="3"><v>45000</v></c></row></sheetData><sheetProtection sheet="1"/></worksheet>`;

/**
 * Data comes first and so has index 0, Other has index 1, and the links belong to `sheet1.xml`,
 * which is Data. The `replace` changes the first `/>` only, which is enough for a single
 * relationship; a second one would need its own `TargetMode`.
 */
function shown(): PreparedView {
  const book = openWorkbook(
    bookBytes({
      sheets: { Data: DATA, Other: LOCKED },
      parts: {
        'xl/styles.xml': STYLES,
        'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['l1', 'hyperlink', 'https://example.com/']]).replace(
          '/>',
          ' TargetMode="External"/>',
        ),
      },
      relates: [['styles', 'styles.xml']],
    }),
  );
  // This does more than fail early: it narrows the type to a book that was opened, which `prepare`
  // is then given.
  assert.ok(book.ok);
  const view = prepare(book);
  // A fixed day, so that no answer drawn from this view depends on when the tests are run.
  view.today = { y: 2026, m: 3, d: 14 };
  return view;
}

/**
 * Opened once as the module loads and shared by the tests below, so none of them may change it. A
 * test that needs other content opens a book of its own, sometimes under the same name inside its
 * function.
 */
const view = shown();
/**
 * Cells by their name, such as B1. The letter is made from one character code, 64 + 2 = 66 for B,
 * so it holds for columns 1 to 26 only. A cell that is not sent has no key, which is how a test
 * can tell it from a blank one. Each value is the tuple of column, style, text, kind, colour, fill
 * place, fill letter and hashes.
 */
const cellsOf = (index: number, first = 1, last = 20): ReadonlyMap<string, Cell> =>
  new Map(
    sheetRows(view, index, first, last).flatMap(([row, cells]) =>
      cells.map(cell => [`${String.fromCharCode(64 + cell[0])}${row}`, cell] as const),
    ),
  );

// The link on E1:E2 carries both a relationship and a location, and the outside address wins. The
// one on A1 has only a location, which comes back with a `#` before it and as internal.
test('a sheet is laid out with its links and what is not drawn of it', () => {
  const layout = sheetView(view, 0, 1);
  assert.ok(layout.ok);
  assert.deepEqual(
    layout.links.map(({ ref, target, internal, tooltip }) => [ref, target, internal, tooltip]),
    [
      ['E1:E2', 'https://example.com/', false, null],
      ['A1', '#Other!B2', true, 'there'],
    ],
  );
  // The one rule counted is that of the type `somethingNew`; the `cellIs` rule on the same sheet
  // is drawn and must not be counted.
  assert.deepEqual(layout.undrawn, { colourRules: 1, controls: 0, objects: 0 });
  // A place past the last sheet is answered with a reason in words and does not throw.
  assert.deepEqual(sheetView(view, 5), { ok: false, why: 'That sheet is not in this workbook.' });
  assert.deepEqual([tabColourOf(view, 0), tabColourOf(view, 1)], ['#70AD47', null]);
  assert.deepEqual(Object.keys(resolveFonts(view, new Map([['Calibri', true]])).byFont), ['Calibri']);
});

// Rows 5, 2, 9 and 1 stand in that order in the file. Asked for 2 to 8, the answer must leave out
// 1 and 9 and put 2 before 5; a search that took the file's order for sorted could miss either.
test('rows that stand out of order in the file are shown where they belong', () => {
  const rows = [5, 2, 9, 1].map(row => `<row r="${row}"><c r="A${row}"><v>${row}</v></c></row>`).join('');
  const book = openWorkbook(bookBytes({ sheets: { A: `<worksheet><sheetData>${rows}</sheetData></worksheet>` } }));
  assert.ok(book.ok);
  const shown = sheetRows(prepare(book), 0, 2, 8).map(([row, cells]) => [row, cells[0]?.[2]]);
  assert.deepEqual(shown, [
    [2, '2'],
    [5, '5'],
  ]);
});

// The book has no theme part, yet `theme="4"` must still come to a colour. The two fonts also set
// `val="none"`, which means no underline, against a bare `<u/>`, which means a single one.
test('a theme’s colours show without a theme, and what says that it has no underline has none', () => {
  const fonts = font('<u val="none"/><color theme="4"/>') + font('<u/>');
  const book = openWorkbook(
    bookBytes({
      sheets: { A: '<worksheet><sheetData/></worksheet>' },
      parts: {
        'xl/styles.xml': `<styleSheet><fonts>${fonts}</fonts><fills/><borders/><cellXfs><xf/><xf fontId="1"/></cellXfs></styleSheet>`,
      },
      relates: [['styles', 'styles.xml']],
    }),
  );
  assert.ok(book.ok);
  assert.deepEqual(
    prepare(book).looks.map(look => [look.font.underline, look.font.color]),
    [
      [null, '#156082'],
      ['single', '#000000'],
    ],
  );
});

// Text 0 is used by A1 and A2, and the colour rule lies on A2 alone. What is drawn of a text is
// kept by its stretches and by the look of the cell, so the red of A2 must not show up in A1.
test('a text of several looks comes with the font of each stretch', () => {
  const run = (look: string, words: string): string => `<r><rPr>${look}</rPr><t>${words}</t></r>`;
  // Four ways to name a colour, each on a stretch whose text is its number. The second takes the
  // theme's white and darkens it by half: 255 × 0.5 = 127.5, rounded to 128, which is 80 in hex
  // and gives #808080. The last is automatic and must be black, not the white of the cell's own
  // font.
  const colours = ['rgb="FF0070C0"', 'theme="0" tint="-0.5"', 'indexed="10"', 'auto="1"'].map((colour, at) =>
    run(`<color ${colour}/><sz val="9"/><rFont val="Arial"/>`, String(at)),
  );
  // A stretch without `rPr` takes the cell's whole font, so "own" is white Calibri. One that has
  // `rPr` takes from the cell only the name and size it lacks; bold counts as off unless the
  // stretch says it.
  const texts = [
    `<r><t>own</t></r>${colours.join('')}`,
    `<r><t>one</t></r>${run('<b/><vertAlign val="superscript"/>', '2')}`,
  ];
  // The number is the text's place in the shared strings, not the text itself.
  const cell = (ref: string, text: number): string => `<c r="${ref}" t="s"><v>${text}</v></c>`;
  const book = openWorkbook(
    bookBytes({
      sheets: {
        S: `<worksheet><sheetData><row r="1">${cell('A1', 0)}${cell('B1', 1)}</row><row r="2">${cell('A2', 0)}</row></sheetData><conditionalFormatting sqref="A2"><cfRule type="containsText" text="own" dxfId="0" priority="1"><formula>TRUE</formula></cfRule></conditionalFormatting></worksheet>`,
      },
      parts: {
        'xl/styles.xml': `<styleSheet><fonts>${font('<color rgb="FFFFFFFF"/>')}</fonts><fills/><borders/><cellXfs><xf/></cellXfs><dxfs><dxf><font><color rgb="FFFF0000"/></font></dxf></dxfs></styleSheet>`,
        'xl/theme/theme1.xml': '<t><clrScheme><lt1><srgbClr val="FFFFFF"/></lt1></clrScheme></t>',
        'xl/sharedStrings.xml': `<sst>${texts.map(text => `<si>${text}</si>`).join('')}</sst>`,
      },
      relates: [
        ['styles', 'styles.xml'],
        ['theme', 'theme/theme1.xml'],
        ['sharedStrings', 'sharedStrings.xml'],
      ],
    }),
  );
  assert.ok(book.ok);
  const shown = prepare(book);
  // The cast holds because each of the three cells has a text of several looks, so its style is a
  // record and not a format's number.
  const runsIn = sheetRows(shown, 0, 1, 2).flatMap(([, cells]) => cells.map(([, look]) => (look as DrawnLook).runs));
  const told = runsIn.map(runs => runs?.map(({ text, font }) => [text, font.color, font.name].join(' ')));
  assert.deepEqual(told[0], [
    'own #FFFFFF Calibri',
    '0 #0070C0 Arial',
    '1 #808080 Arial',
    '2 #FF0000 Arial',
    '3 #000000 Arial',
  ]);
  assert.deepEqual(
    runsIn[1]?.map(({ font }) => [font.bold, font.vertAlign]),
    [
      [false, null],
      [true, 'superscript'],
    ],
  );
  // The rule's font is laid over every stretch after its own colour is worked out, so even those
  // with a colour of their own turn red.
  assert.ok(
    told[2]?.every(run => run.includes('#FF0000')),
    'a colour rule colours them all',
  );
  // Arial is named by stretches only and by no font of the style sheet, yet it has to be listed.
  assert.deepEqual(shown.fontNames, ['Calibri', 'Arial']);
});

// Each text has 2000 × 2 + 1 = 4001 stretches, and one answer brings about 100,000. After 24 texts
// the count is 96,024, still under the limit, so the 25th is sent too and brings it to 100,025.
// From then on a new text gets its plain format, while one already sent goes on being drawn.
test('cells that share a text of thousands of looks share what is drawn of it', () => {
  const runs = '<r><t>a</t></r><r><rPr><b/></rPr><t>b</t></r>'.repeat(2000);
  // The number at the end makes the forty texts differ; the 400 rows go through them ten times.
  const texts = Array.from({ length: 40 }, (_, at) => `<si>${runs}<r><t>${at}</t></r></si>`).join('');
  const rows = Array.from(
    { length: 400 },
    (_, at) => `<row r="${at + 1}"><c r="A${at + 1}" t="s"><v>${at % 40}</v></c></row>`,
  );
  const book = openWorkbook(
    bookBytes({
      sheets: { A: `<worksheet><sheetData>${rows.join('')}</sheetData></worksheet>` },
      parts: { 'xl/styles.xml': STYLES, 'xl/sharedStrings.xml': `<sst>${texts}</sst>` },
      relates: [
        ['styles', 'styles.xml'],
        ['sharedStrings', 'sharedStrings.xml'],
      ],
    }),
  );
  assert.ok(book.ok);
  const looks = sheetRows(prepare(book), 0, 1, 400).map(([, [cell]]) => cell![1]);
  const drawn = new Set(looks.filter(look => typeof look === 'object'));
  // `Set` compares records by identity, so 25 also proves that cells with the same text get the
  // very same look and not equal copies.
  assert.equal(drawn.size, 25, 'no more stretches than a screen has letters');
  // The 25 texts that were sent stand in ten rows each, 25 × 10 = 250; the other 150 cells keep a
  // number as their style.
  assert.equal(looks.filter(look => typeof look === 'object').length, 250);
});

// The table is 16,384 columns wide, and areas that span 1024 or more do not count towards how far
// looks are drawn. What is left is the larger of 64 and the sheet's used width, here 64. Rows 2 to
// 99 have no cells in the file, so they are sent only for what the table lays over them.
test('a table over whole rows is drawn as far as the sheet is used', () => {
  const table = `<table id="1" name="T" displayName="T" ref="A1:XFD99"><tableColumns><tableColumn id="1" name="a"/></tableColumns><tableStyleInfo name="TableStyleMedium2" showRowStripes="1"/></table>`;
  const book = openWorkbook(
    bookBytes({
      sheets: { S: '<worksheet><sheetData><row r="1"><c r="A1"><v>1</v></c></row></sheetData></worksheet>' },
      parts: {
        'xl/tables/table1.xml': table,
        'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['t1', 'table', '../tables/table1.xml']]),
      },
    }),
  );
  assert.ok(book.ok);
  const widths = sheetRows(prepare(book), 0, 1, 99).map(([, cells]) => cells.length);
  assert.ok(widths.length === 99 && Math.max(...widths) === 64);
});

// The three fonts are one with the theme's colour, one with none, and a bold one with the theme's
// colour again. A format whose colour differs from that of the workbook's first font keeps it, so
// only B1 stays black in the header, though the theme's own text colour may look just the same.
test('a table colours the letters of cells that have no colour but the workbook’s own', () => {
  const table = `<table id="1" name="T" displayName="T" ref="A1:C2"><tableColumns><tableColumn id="1" name="a"/><tableColumn id="2" name="b"/><tableColumn id="3" name="c"/></tableColumns><tableStyleInfo name="TableStyleMedium2"/></table>`;
  // The place in the list serves as the format, so A1, B1 and C1 have formats 0, 1 and 2.
  const cells = ['A', 'B', 'C'].map((col, s) => `<c r="${col}1" s="${s}" t="str"><v>x</v></c>`).join('');
  const own = '<color theme="1"/>';
  const book = openWorkbook(
    bookBytes({
      sheets: { S: `<worksheet><sheetData><row r="1">${cells}</row></sheetData></worksheet>` },
      parts: {
        'xl/styles.xml': `<styleSheet><fonts>${font(own)}${font('')}${font(`<b/>${own}`)}</fonts><cellXfs><xf/><xf fontId="1"/><xf fontId="2"/></cellXfs></styleSheet>`,
        'xl/theme/theme1.xml': '<t><clrScheme><lt1><srgbClr val="FFFFFF"/></lt1></clrScheme></t>',
        'xl/tables/table1.xml': table,
        'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['t1', 'table', '../tables/table1.xml']]),
      },
      relates: [
        ['styles', 'styles.xml'],
        ['theme', 'theme/theme1.xml'],
      ],
    }),
  );
  assert.ok(book.ok);
  const colours = sheetRows(prepare(book), 0, 1, 1)[0]![1].map(([, look]) => (look as DrawnLook).font.color);
  assert.deepEqual(colours, ['#FFFFFF', '#000000', '#FFFFFF'], 'an automatic colour is another than the theme’s black');
});

// What a table's look comes to is kept for the whole process, by the table's look and then by the
// cell's own. Both books have the same pivot and differ only in alignment: were the second key
// dropped, the second book would come out as `right` too.
test('a PivotTable lies over the formats of its own workbook, whatever was open before', () => {
  const pivot = `<pivotTableDefinition><location ref="A1:A2" firstDataRow="0"/><rowFields><field x="0"/><field x="1"/></rowFields><rowItems><i><x/></i><i r="1"><x/></i></rowItems><formats><format dxfId="1"><pivotArea type="all"/></format></formats><pivotTableStyleInfo name="PivotStyleLight16" showRowHeaders="1"/></pivotTableDefinition>`;
  const boxed = '<dxfs><dxf/><dxf><border><left style="medium"/></border></dxf></dxfs>';
  const looks = ['right', 'center'].map(horizontal => {
    const book = openWorkbook(
      bookBytes({
        sheets: { S: '<worksheet><sheetData><row r="1"><c r="A1" s="1"><v>1</v></c></row></sheetData></worksheet>' },
        parts: {
          'xl/styles.xml': `<styleSheet><cellXfs><xf/><xf><alignment horizontal="${horizontal}"/></xf></cellXfs>${boxed}</styleSheet>`,
          'xl/pivotTables/pivotTable1.xml': pivot,
          'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['p1', 'pivotTable', '../pivotTables/pivotTable1.xml']]),
        },
        relates: [['styles', 'styles.xml']],
      }),
    );
    assert.ok(book.ok);
    const { font, align, border } = sheetRows(prepare(book), 0, 1, 1)[0]![1][0]![1] as DrawnLook;
    return [font.bold, align.horizontal, border.left?.width];
  });
  assert.deepEqual(looks, [
    [true, 'right', 2],
    [true, 'center', 2],
  ]);
});

// `active` is row and column, `block` is top, left, bottom and right. Where several blocks are
// chosen, the one round the active cell counts: C3 lies in B2:C4, not in A1. With split panes the
// selection of the active pane counts, whichever stands first. No selection, or one that names no
// real cell such as B0, falls back to A1.
test('a sheet is opened on the cells that its file has chosen', () => {
  const select = (inner: string): string => `<selection ${inner}/>`;
  const pinned = '<pane xSplit="1" ySplit="1" topLeftCell="B2" activePane="bottomRight" state="frozen"/>';
  for (const [view, active, block] of [
    ['', [1, 1], [1, 1, 1, 1]],
    [select('activeCell="C3" sqref="A1 B2:C4"'), [3, 3], [2, 2, 4, 3]],
    [select('activeCell="C1" sqref="C:D"'), [1, 3], [1, 3, 1_048_576, 4]],
    [
      `${pinned}${select('pane="topRight"')}${select('pane="bottomRight" activeCell="B7" sqref="B7"')}`,
      [7, 2],
      [7, 2, 7, 2],
    ],
    [select('activeCell="B0" sqref="B0:ZZZ9"'), [1, 1], [1, 1, 1, 1]],
  ] as const) {
    const xml = `<worksheet><sheetViews><sheetView>${view}</sheetView></sheetViews><sheetData/></worksheet>`;
    const book = openWorkbook(bookBytes({ sheets: { Data: xml } }));
    assert.ok(book.ok);
    const shows = sheetView(prepare(book), 0);
    assert.ok(shows.ok);
    const { top, left, bottom, right } = shows.chosen.block;
    assert.deepEqual([Object.values(shows.chosen.active), [top, left, bottom, right]], [active, block], view);
  }
});

test('rows come as Excel shows them', () => {
  const cells = cellsOf(0);
  // In its merged area the number fits; alone in column B it would not.
  assert.deepEqual(cells.get('B1')?.slice(1, 4), [2, '123456.00', 'number']);
  // C1 is covered by the join with B1 and empty, but its format has a fill, so it is sent as a
  // blank with its look.
  assert.deepEqual(cells.get('C1'), [3, 1, '', 'blank', null, -1, '', false]);
  // D1 stands in the file without value or format and nothing lies over it, so there is nothing to
  // draw and it is left out.
  assert.equal(cells.has('D1'), false);
  assert.deepEqual(cells.get('C3')?.slice(2, 4), ['#N/A', 'error']);
  // The rule lays its look over the cell and shows the number in its own format.
  const ruled = cells.get('A2')!;
  const look = ruled[1] as DrawnLook;
  assert.deepEqual([ruled[2], look.fill, look.font.italic, look.font.name], ['2.000', '#112233', true, 'Calibri']);
  // The rule asks for more than 1, and A1 is exactly 1. Its style therefore stays the plain
  // format's number, with no look made for it.
  assert.equal(cells.get('A1')?.[1], 0);
  // Among others a number kept as words.
  const warned = warningsIn(view, 0, EVERY_CELL);
  assert.equal(warned.find(({ row, col }) => row === 3 && col === 5)?.words, 'a number kept as words');
  // The check that runs in steps and the one that answers at once must agree, in the same order.
  assert.deepEqual(readThrough(errorChecksOf(view, 0)), warned);
  // Waved away in Excel, which the file keeps for this one kind of warning.
  const rows = `<row r="1">${text('A1', '12')}${text('B1', '12')}${text('C1', '1/2/26')}</row>`;
  // B1 and C1 are both in the ignored range, but only for numbers kept as words. B1 falls silent,
  // while C1 is still warned about because its year has two digits, which is another kind.
  const ignored = '<ignoredErrors><ignoredError sqref="B1:C1 E1" numberStoredAsText="1"/></ignoredErrors>';
  const sheets = { A: `<worksheet><sheetData>${rows}</sheetData>${ignored}</worksheet>` };
  const book = openWorkbook(bookBytes({ sheets }));
  assert.ok(book.ok);
  const waved = prepare(book);
  assert.deepEqual(
    warningsIn(waved, 0, EVERY_CELL).map(({ col, kind }) => [col, kind]),
    [
      [1, 'words'],
      [3, 'year'],
    ],
  );
  assert.deepEqual(readThrough(errorChecksOf(waved, 0)), warningsIn(waved, 0, EVERY_CELL));
  // A run whose last row comes before its first is answered with no rows.
  assert.equal(sheetRows(view, 0, 7, 6).length, 0);
});

// All columns are 5 wide, too narrow for the number. Shrinking lifts the limit on room, but not
// where the text also wraps, so A1 and C1 show hashes and B1 does not. The turned date in E1 has
// no limit either. D1 may shrink and still gets hashes, since -1 is no date at any width.
test('a number that shrinks to fit, or is turned, is never shown as ####', () => {
  const styles = ['', 'shrinkToFit="1"', 'shrinkToFit="1" wrapText="1"'].map(
    align => `<xf numFmtId="4"><alignment ${align}/></xf>`,
  );
  const cells = ['A', 'B', 'C'].map((col, s) => `<c r="${col}1" s="${s}"><v>1234567.891</v></c>`).join('');
  const sheet = `<worksheet><cols><col min="1" max="5" width="5" customWidth="1"/></cols><sheetData><row r="1">${cells}<c r="D1" s="3"><v>-1</v></c><c r="E1" s="4"><v>45322</v></c></row></sheetData></worksheet>`;
  const styleSheet = `<styleSheet><cellXfs>${styles.join('')}<xf numFmtId="14"><alignment shrinkToFit="1"/></xf><xf numFmtId="14"><alignment textRotation="60"/></xf></cellXfs></styleSheet>`;
  const book = openWorkbook(
    bookBytes({ sheets: { S: sheet }, parts: { 'xl/styles.xml': styleSheet }, relates: [['styles', 'styles.xml']] }),
  );
  assert.ok(book.ok);
  // A cell full of hashes comes with an empty text and its last field set, so `||` gives the text
  // where there is one and `true` where there is not.
  const shown = sheetRows(prepare(book), 0, 1, 1).flatMap(([, row]) => row.map(cell => cell[2] || cell[7]));
  assert.deepEqual(
    shown,
    [true, '1,234,567.89', true, true, '1/31/2024'],
    'and a date before the first day is no number',
  );
});

// A1 falls back to its value because its formula is hidden, B1 loses the `_xlfn.` that only the
// file uses, and C1 shows the number behind its date, since this view leaves formats aside.
test('a sheet shown with its formulas keeps hidden ones from sight', () => {
  const cells = cellsOf(1);
  assert.deepEqual(
    ['A1', 'B1', 'C1'].map(ref => [cells.get(ref)?.[2], cells.get(ref)?.[3]]),
    [
      ['2', 'formula'],
      ['=CONCAT("a")', 'formula'],
      ['45000', 'formula'],
    ],
  );
  // The formula bar and the editor show nothing at all for the hidden formula, not even its value;
  // the list of watched cells gives the value but no formula.
  assert.deepEqual(
    [cellDetail(view, 1, cellNamed('A1'))?.formula, cellDetail(view, 1, cellNamed('A1'))?.shown],
    [null, ''],
  );
  assert.equal(editTextOf(view, 1, cellNamed('A1')), '');
  assert.equal(stepsFor(view, 1, cellNamed('A1')).ok, false);
  assert.deepEqual(watchedCell(view, 1, cellNamed('A1')), { shown: '2', formula: null });
  assert.equal(cellDetail(view, 1, cellNamed('B1'))?.formula, '=CONCAT("a")');
  assert.deepEqual(watchedCell(view, 0, cellNamed('A7')), { shown: '6', formula: '{=A1:A2*3}' });
});

// B3 holds only a reference to the shared formula of B2, so `A2*2` has to be moved down a row to
// `A3*2`. G9 has no cell in the file and still gets an answer, an empty one.
test('the bar shows a cell’s formula, whoever holds it', () => {
  const cases: readonly (readonly [ref: string, formula: string | null, ghost: boolean, shown: string])[] = [
    ['B3', '=A3*2', false, '0.5'],
    ['A6', '{=A1:A2*3}', false, '3'],
    ['A7', '{=A1:A2*3}', false, '6'],
    ['B6', '=A1:A2+1', false, '2'],
    ['B7', '=A1:A2+1', true, '3'],
    ['A1', null, false, '1'],
    ['G9', null, false, ''],
  ];
  for (const [ref, formula, ghost, text] of cases) {
    const detail = cellDetail(view, 0, cellNamed(ref));
    assert.deepEqual([detail?.formula, detail?.ghost === true, detail?.shown], [formula, ghost, text], ref);
  }
  // The list reads A1:A5 as the cells show: A3 as 25%, A4 rounded to 0.3, and A5, which has no
  // row, as an empty item.
  assert.deepEqual(cellDetail(view, 0, cellNamed('E1'))?.list, { items: ['1', '2', '25%', '0.3', ''] });
  assert.deepEqual(cellDetail(view, 0, cellNamed('E2'))?.list, { items: ['Red', 'Green'] });
  assert.deepEqual(cellDetail(view, 0, cellNamed('E2'))?.prompt, { title: 'Pick', text: '' });
  // F4 has no cell of its own, so its format comes from row 4, which is bold and red.
  assert.deepEqual(
    [cellDetail(view, 0, cellNamed('F4'))?.format.bold, cellDetail(view, 0, cellNamed('F4'))?.format.color],
    [true, 'C00000'],
  );
  assert.equal(cellDetail(view, 0, cellNamed('C1'))?.format.fillHex, 'FFF2CC');
});

// Entering the text unchanged should give the same cell again. So the array formula comes without
// the braces the bar shows, the per cent keeps its sign, the date has its time, and the text 007
// has its apostrophe, without which it would be read as the number 7.
test('the editor starts with what would be typed', () => {
  const cases = { B3: '=A3*2', A7: '=A1:A2*3', A3: '25%', A4: '0.3', C2: '3/15/2023 12:00:00', C4: 'TRUE', E2: "'007" };
  // A hair before midnight is written as the next day, never as the beginning of the one before.
  assert.equal(editTextOf(view, 0, cellNamed('C7')), '3/16/2023');
  // The cell has a date format, but a number below zero is no day, so the number itself is
  // offered.
  assert.equal(editTextOf(view, 0, cellNamed('D7')), '-0.25');
  for (const [ref, typed] of Object.entries(cases)) assert.equal(editTextOf(view, 0, cellNamed(ref)), typed, ref);
  assert.deepEqual(linkAt(view, 0, cellNamed('E2')), { external: 'https://example.com/' });
  assert.deepEqual(
    [linkAt(view, 0, cellNamed('A1')), linkAt(view, 0, cellNamed('B1'))],
    [{ internal: 'Other!B2' }, null],
  );
});

// Texts, errors and numbers all count, but only numbers are added. In B1:E1 the count is 2 with
// "Banana", while the sum is that of B1 alone, written in B1's format.
test('totals are said as Excel’s status bar says them', () => {
  const totals = (ref: string) => readThrough(totalsOf(view, 0, parseRange(ref)!));
  assert.deepEqual(totals('A1:A2'), { count: 2, sum: '3', average: '1.5' });
  assert.deepEqual(totals('C1:C2'), null);
  assert.deepEqual(totals('C2:C3'), { count: 2, sum: null, average: null });
  assert.deepEqual(totals('B1:E1'), { count: 2, sum: '123456.00', average: '123456.00' });
  // The block runs to the sheet's last row, yet only the four filled cells A6, A7, B6 and B7
  // count.
  assert.deepEqual(totals('A6:B1048576')?.count, 4);
  // No day stands for the sum of a column of dates.
  assert.deepEqual(totals('D2:E7'), { count: 3, sum: '-0.25', average: '-0.25' });
});

// Excel writes `r` first, so the row begins in the expected way and leaves it at C1. A reader that
// changes its method there must neither read A1 and B1 again nor lose C1 and D1. Each question
// below would show such a slip: the count of 4, the sum 1 + 8 = 9, the columns in order.
test('each cell counts once in a row that only begins as Excel writes it', () => {
  const odd = '<c s="0" r="C1"><v>8</v></c><c r="D1" t="inlineStr"><is><r><t>low</t></r></is></c>';
  const row = `<row r="1"><c r="A1"><v>1</v></c>${text('B1', 'high')}${odd}</row>`;
  const book = openWorkbook(bookBytes({ sheets: { A: `<worksheet><sheetData>${row}</sheetData></worksheet>` } }));
  assert.ok(book.ok);
  const view = prepare(book);
  const line = parseRange('A1:D1')!;
  assert.deepEqual(readThrough(totalsOf(view, 0, line)), { count: 4, sum: '9', average: '4.5' });
  assert.deepEqual([...textsIn(view, 0, line)], ['high', 'low']);
  const held: number[] = [];
  eachHeld(view, 0, line, (_, col) => held.push(col));
  assert.deepEqual(held, [1, 2, 3, 4]);
  assert.deepEqual(
    readThrough(find(view, 'h')).hits.map(({ ref }) => ref),
    ['B1'],
  );
  assert.deepEqual(jumpFrom(view, 0, 1, 1, 'right'), { row: 1, col: 4 });
});

test('blocks, texts found and days', () => {
  const block = blockCells(view, 0, parseRange('C1:E2')!);
  // D1 is listed because the file has a cell there, though an empty one; D2 is in no row and is
  // missing.
  assert.deepEqual([...block.keys()], ['1:3', '1:4', '1:5', '2:3', '2:5']);
  assert.deepEqual(block.get('2:3')?.date, { y: 2023, m: 3, d: 15 });
  assert.deepEqual([block.get('1:3')?.fill, block.get('1:3')?.value.kind], ['FFFFF2CC', 'blank']);
  // Unlike the block above, a copy is a full rectangle: F1 and F2 do not exist and come as empty
  // texts.
  assert.deepEqual(
    copyBlock(view, 0, parseRange('E1:F2')!).map(row => row.map(cell => cell.text)),
    [
      ['Banana', ''],
      ['007', ''],
    ],
  );
  assert.deepEqual(
    readThrough(find(view, 'AN')).hits.map(({ ref }) => ref),
    ['E1'],
  );
  assert.equal(readThrough(find(view, '2', { limit: 2 })).more, true);
  // H7 has no value, only a line above, and still is the last cell. The dimension says H12, but no
  // row stands there.
  assert.deepEqual(lastCellOf(view, 0), { row: 7, col: 8 });
  // Excel counts a 29 February 1900 that never was, as day 60, and the days after it depend on
  // that. In the 1904 system day 0 is 1 January 1904.
  const days = [59, 60, 61].map(serial => Object.values(dateParts(serial, false)).join('-'));
  assert.deepEqual(
    [...days, Object.values(dateParts(0, true)).join('-')],
    ['1900-2-28', '1900-2-29', '1900-3-1', '1904-1-1'],
  );
});

test('formulas are traced and stepped through', () => {
  const traced = (ref: string, which: 'reads' | 'readBy') => {
    const answer = readThrough(traceOf(view, 0, cellNamed(ref), which));
    assert.ok(answer.ok);
    return [answer.cells.map(area => `${area.top}:${area.left}`), answer.other];
  };
  // Cells come as row and column: B3 reads A3, which is 3:1.
  assert.deepEqual(traced('B3', 'reads'), [['3:1'], false]);
  // The other sheet's formula that reads it is hidden there.
  assert.deepEqual(traced('A1', 'readBy'), [['6:1', '6:2', '6:3'], false]);
  // The steps work out 0.25 × 2 = 0.5, the same as the stored result, and so they are shown.
  const steps = stepsFor(view, 0, cellNamed('B3'));
  assert.ok(steps.ok);
  assert.equal(steps.value, '0.5');
  // The file's answer is another: the steps come to their own, and say so.
  const other = stepsFor(view, 1, cellNamed('B1'));
  assert.match(other.ok ? '' : other.why, /^B1 shows another answer than this one/);
  const none = stepsFor(view, 0, cellNamed('A1'));
  assert.equal(none.ok ? '' : none.why, 'A1 holds no formula to step through.');
});

// B1 needs the result of A1, which the file does not have. Taken for empty, A1 would count as 0
// and B1 would come to 1; the steps are refused instead.
test('a formula saved without its result is not taken for an empty cell', () => {
  const row = '<row r="1"><c r="A1"><f>1+1</f><v></v></c><c r="B1"><f>A1+1</f><v>3</v></c></row>';
  const book = openWorkbook(bookBytes({ sheets: { A: `<worksheet><sheetData>${row}</sheetData></worksheet>` } }));
  assert.ok(book.ok);
  assert.equal(stepsFor(prepare(book), 0, cellNamed('B1')).ok, false);
});

// Names are found whatever their case, but only whole: "Rat" does not lead to "Rate". "Rate"
// itself stands for the number 0.2, so there is no place to go to, and the answer says that and
// not that the name is unknown.
test('a name without cells, and a sheet that cannot be shown, are told from what is not there', () => {
  const book = openWorkbook(
    bookBytes({
      sheets: { Data: '<worksheet><sheetData/></worksheet>', Kept: '<worksheet><sheetData/></worksheet>' },
      names: '<definedName name="Rate">0.2</definedName><definedName name="Away">Kept!$A$1</definedName>',
    }),
  );
  assert.ok(book.ok);
  const there = (state: 'visible' | 'hidden' | 'veryHidden', words: string): string => {
    // Only copies get another state, so the same opened book serves each case and none depends on
    // the one before.
    const sheets = book.sheets.map(sheet => (sheet.name === 'Kept' ? { ...sheet, state } : sheet));
    const place = placeNamed(prepare({ ...book, sheets }), 0, words);
    return place.ok ? `${place.sheet}` : place.why;
  };
  assert.equal(there('visible', 'away'), '1');
  assert.equal(there('hidden', 'Away'), '"Away" lies on the sheet "Kept", which is hidden. Show that sheet first.');
  assert.match(there('veryHidden', 'Away'), /which is hidden so that only Excel's own code can show it\.$/);
  assert.equal(there('visible', 'rate'), '"rate" is a name, and this app finds no cells that it stands for.');
  assert.equal(there('visible', 'Rat'), 'There is no cell, block or name called "Rat" in this workbook.');
});
