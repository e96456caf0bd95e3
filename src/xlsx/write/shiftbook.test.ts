/** Rows and columns through a whole workbook: what refuses them, and every part they reach. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type BookParts, bookBytes, relsXml } from '../../../test/package.ts';
import { buildCalc } from '../calc/index.ts';
import { parseFormula } from '../formula/references.ts';
import { EN_US } from '../numbers/numfmt.ts';
import { partText } from '../read/parts.ts';
import { openWorkbook } from '../read/workbook.ts';
import { AxisMoves, SheetMoves, STILL } from './linemoves.ts';
import { chainMoved, movedFormulas, shiftProblem, shiftWorkbook } from './shiftbook.ts';
import type { BookFormula } from './shiftgate.ts';
import type { LineChange } from './types.ts';

/**
 * The row in at counts from 1. An insertion goes in before that row and a deletion starts with it,
 * so rows(3, 2) puts two blank rows above row 3 and rows(1, 2, false) takes rows 1 and 2 away.
 * Leaving out the third argument inserts.
 */
const rows = (at: number, count: number, insert = true): LineChange => ({ axis: 'row', at, count, insert });
/**
 * Columns count from 1 as well, so 2 is B and 16,384 is XFD, the last one; cols(16_384, 2)
 * therefore runs past the edge of the sheet.
 */
const cols = (at: number, count: number, insert = true): LineChange => ({ axis: 'col', at, count, insert });

/**
 * Columns and panes belong in head, while filters, links and extensions belong in tail, the order
 * in which a worksheet part keeps them around its cell data.
 */
const sheet = (cells: string, tail = '', head = '') =>
  `<worksheet>${head}<sheetData>${cells}</sheetData>${tail}</worksheet>`;
/**
 * Dropping one letter from the reference leaves the row number, so this serves only columns A to
 * Z: A20 gives row 20, but AA20 would give a row called A20.
 */
const cell = (ref: string, f: string) => `<row r="${ref.slice(1)}"><c r="${ref}"><f>${f}</f><v>1</v></c></row>`;
/**
 * Data comes first and Sum second, so a name with localSheetId 0 belongs to Data, and sheetId 1
 * agrees with the i="1" of the calculation chain.
 */
const names = (inner: string) =>
  `<workbook xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"><sheets><sheet name="Data" sheetId="1" r:id="rId1"/><sheet name="Sum" sheetId="2" r:id="rId2"/></sheets><definedNames>${inner}</definedNames></workbook>`;
/**
 * The drawing and the pivot cache definition that use this are given no relationship by their
 * helpers. This override is what tells their kind, since the default for xml says nothing of it.
 */
const types = (part: string, type: string) =>
  `<Types><Default Extension="xml" ContentType="application/xml"/><Override PartName="/xl/workbook.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml"/><Override PartName="/${part}" ContentType="${type}"/></Types>`;

/**
 * The ext has no uri because unmovedOn tells extensions apart by the name of the element inside.
 * The cells drawn and the cell drawn in are separate arguments, so that a deletion can take both,
 * as with A2:C2 in D2, or only the data, as with A2:C2 in D3.
 */
const sparkline = (cells: string, at: string) =>
  `<extLst><ext><x14:sparklineGroups><x14:sparklineGroup><x14:sparklines><x14:sparkline><xm:f>${cells}</xm:f><xm:sqref>${at}</xm:sqref></x14:sparkline></x14:sparklines></x14:sparklineGroup></x14:sparklineGroups></ext></extLst>`;

/**
 * The location leaves out the filters. One row of them and the blank row beneath lie above D4, so
 * the PivotTable really takes up D2:E9. Inserting at row 2 pushes all of it down, whereas row 3
 * would cut between the filter and the body.
 */
const PIVOT = {
  'xl/pivotTables/pivotTable1.xml':
    '<pivotTableDefinition name="P"><location ref="D4:E9" rowPageCount="1" colPageCount="1"/></pivotTableDefinition>',
  'xl/pivotCache/pivotCacheDefinition1.xml': '<a><worksheetSource ref="A1:B9" sheet="Data"/></a>',
};
/** A PivotTable of the first sheet's cells, on the sheet with these relationships. */
const pivoted = (rels: string): Partial<BookParts> => ({
  parts: {
    ...PIVOT,
    [rels]: relsXml([['p', 'pivotTable', '../pivotTables/pivotTable1.xml']]),
    '[Content_Types].xml': types(
      'xl/pivotCache/pivotCacheDefinition1.xml',
      'application/vnd.openxmlformats-officedocument.spreadsheetml.pivotCacheDefinition+xml',
    ),
  },
});

/**
 * Its target is not among the parts that the cases supply, because unmovedOn goes by the kind of
 * the relationship alone: queryTable passes for a change of rows and is refused for one of
 * columns.
 */
const QUERIED = relsXml([['q', 'queryTable', '../queryTables/queryTable1.xml']]);

const showing = (cell: string): Partial<BookParts> => ({
  parts: {
    'xl/drawings/drawing1.xml': `<w><sp textlink="${cell}"/></w>`,
    '[Content_Types].xml': types(
      'xl/drawings/drawing1.xml',
      'application/vnd.openxmlformats-officedocument.drawing+xml',
    ),
  },
});

/**
 * The name and the shown name differ on purpose: formulas and names are matched against Data,
 * while the sentences must say Figures. A mix-up of the two fails the cases below. orig is the
 * sheet's place in the opened book, counted from 0.
 */
const TARGET = { orig: 0, part: 'xl/worksheets/sheet1.xml', name: 'Data', shown: 'Figures', sheetId: 1 };

/**
 * Replacing a sheet keeps its place, since overriding a key of an object does not change the order
 * of its keys. A case that gives only Sum still has an empty Data in front of it, and so TARGET
 * stays right.
 */
function bookOf({ sheets, ...rest }: Partial<BookParts>) {
  const book = openWorkbook(
    bookBytes({ sheets: { Data: sheet(''), Sum: sheet(''), ...sheets }, ...rest } as BookParts),
  );
  // This stops a test at once when its parts do not open as a workbook, and narrows the result to
  // the opened book for the callers.
  assert.ok(book.ok);
  return book;
}

/**
 * The place is always A1 of the second sheet, as sheets count from 0 here. The text has no leading
 * equals sign, and a text with an unclosed bracket goes through parseFormula too, which is how the
 * unreadable case is made.
 */
const formula = (text: string): BookFormula => ({
  where: { kind: 'sheet', sheet: 1, ref: 'A1' },
  text,
  parsed: parseFormula(text),
});

// Some refusals rest on arithmetic. A rule on B1:B9 that reads A2 looks one row down from each
// cell. With a row inserted at 5, B3 still reads A4, but B4 stays put while its A5 becomes A6, and
// one relative formula cannot say both. The shared formula of some 30,000 characters in 4,000
// cells would come to about 120 million characters if each cell got its own text.
test('a change that cannot be made exactly is refused in a sentence', () => {
  const data = (cells: string, tail = '', head = '') => ({ sheets: { Data: sheet(cells, tail, head) } });
  // Each case has the parts, the change, the sentence expected or null where the change is
  // allowed, and sometimes a formula. That formula is handed to shiftProblem in its list and is
  // not written into a sheet; formulas inside the sheets' XML reach it through the book alone,
  // with the list empty.
  const cases: (readonly [Partial<BookParts>, LineChange, RegExp | null, string?])[] = [
    [{}, rows(0, 1), /^Those are not rows on this sheet\.$/],
    [{}, cols(16_384, 2), /^Those are not columns on this sheet\.$/],
    [data('', '', '<cols><col min="2" max="0"/></cols>'), cols(2, 1), /^The columns of "Figures" are listed in a way/],
    [
      data('', '', '<cols><col min="1" max="3"/><col min="2" max="4"/></cols>'),
      cols(9, 1),
      /^The columns of "Figures"/,
    ],
    [data('', '', '<cols><col min="1" max="3"/><col min="2" max="4"/></cols>'), rows(9, 1), null],
    [data('', '', '<cols><col min="3"/></cols>'), cols(1, 1), /^The columns of "Figures"/],
    [data('', '', '<cols/>'), cols(1, 1), null],
    [{}, rows(5, 1001), /^That is 1,001 rows\. This app inserts up to 1,000 at a time\.$/],
    [{}, rows(5, 5000, false), null],
    [showing('Data!A1'), rows(1, 1), null],
    [showing('Data!A1'), rows(1, 1, false), /^A shape in this workbook shows the text of a cell that would be deleted/],
    [showing('Data!A1048576'), rows(1, 1), /^A shape in this workbook shows a cell that would be pushed off/],
    [showing('Sum!A1'), rows(1, 1, false), null],
    // Its own sheet's.
    [showing('$A$1'), rows(1, 1, false), null],
    [showing(''), rows(1, 1, false), null],
    [{}, rows(1, 1), /^The formula in Sum!A1 uses OFFSET, which counts/, '1+_xlfn.OFFSET(A1,1,1)'],
    [{}, rows(1, 1), null, 'LEN("INDIRECT(")'],
    [{}, rows(1, 1), /run of sheets Data:Sum, which takes in "Figures"/, 'SUM(Data:Sum!A1)'],
    [{}, rows(1, 1), /written in a way this app cannot read, and may refer to "Figures"/, 'SUM(data!A1'],
    [
      { parts: { 'xl/workbook.xml': names('<definedName name="x">Sum!$A1</definedName>') } },
      rows(1, 1),
      /^The name x refers to cells that move/,
    ],
    // A slicer lies on the sheet as a picture does.
    [data('', '<extLst><ext><x14:slicerList/></ext></extLst>'), rows(1, 1), null],
    [data('', '<dataConsolidate/>'), rows(1, 1), null],
    [
      data('', '<dataConsolidate><dataRefs><dataRef ref="A1"/></dataRefs></dataConsolidate>'),
      rows(1, 1),
      /^"Figures" has a consolidation, which/,
    ],
    [
      data('', '<customSheetViews><customSheetView><selection/></customSheetView></customSheetViews>'),
      rows(1, 1),
      null,
    ],
    [
      data('', '<customSheetViews><customSheetView><rowBreaks/></customSheetView></customSheetViews>'),
      rows(1, 1),
      /^"Figures" has a custom view, which/,
    ],
    // The data that a connection brings has its own columns.
    [{ parts: { 'xl/worksheets/_rels/sheet1.xml.rels': QUERIED } }, rows(1, 1), null],
    [
      { parts: { 'xl/worksheets/_rels/sheet1.xml.rels': QUERIED } },
      cols(1, 1),
      /^"Figures" has data taken from a conn/,
    ],
    [
      { parts: { 'xl/ctrlProps/ctrlProp1.xml': '<formControlPr objectType="Spin" fmlaLink="Data!$A$1"/>' } },
      rows(1, 1),
      /^This workbook has a form control that is linked to cells here/,
    ],
    // A button, and one that belongs to another sheet's cells.
    [{ parts: { 'xl/ctrlProps/ctrlProp1.xml': '<formControlPr objectType="Button"/>' } }, rows(1, 1), null],
    [{ parts: { 'xl/ctrlProps/ctrlProp1.xml': '<formControlPr fmlaLink="Sum!$A$1"/>' } }, rows(1, 1), null],
    [{ parts: { 'xl/webextensions/webextension1.xml': '<we:a><we:bindings/></we:a>' } }, rows(1, 1), null],
    [
      { parts: { 'xl/webextensions/webextension1.xml': '<we:a><we:binding id="b"/></we:a>' } },
      rows(1, 1),
      /^An add-in in this workbook is bound to cells/,
    ],
    [{ parts: { 'xl/connections.xml': '<connections><connection/></connections>' } }, rows(1, 1), null],
    [
      { parts: { 'xl/connections.xml': '<connections><parameter cell="Data!$A$1"/></connections>' } },
      rows(1, 1),
      /^A connection of this workbook takes a value from a cell here/,
    ],
    [data('', '<extLst><ext><mx:PLV/></ext></extLst>'), rows(1, 1), null],
    // A sparkline goes with its cell, and keeps cells that it alone would be left without.
    [data('', sparkline('Data!A2:C2', 'D2')), rows(2, 1, false), null],
    [data('', sparkline('Data!A2:C2', 'D3')), rows(2, 1, false), /^The sparkline in Figures!D3 draws cells that/],
    [{ sheets: { Sum: sheet('', sparkline('Data!A2:C2', 'D3')) } }, rows(2, 1, false), /^The sparkline in Sum!D3/],
    // Its list is in Data!A1:B9, and its filters reach up to row 2.
    [pivoted('xl/worksheets/_rels/sheet1.xml.rels'), rows(2, 1), null],
    [pivoted('xl/worksheets/_rels/sheet1.xml.rels'), rows(3, 1), /the PivotTable "P" is in the way \(D2:E9\)/],
    [pivoted('xl/worksheets/_rels/sheet1.xml.rels'), cols(5, 1), /the PivotTable "P" is in the way/],
    [pivoted('xl/worksheets/_rels/sheet1.xml.rels'), cols(3, 1, false), null],
    [pivoted('xl/worksheets/_rels/sheet2.xml.rels'), rows(5, 1), null],
    [
      pivoted('xl/worksheets/_rels/sheet2.xml.rels'),
      rows(1, 9, false),
      /^A PivotTable in this workbook is made of these/,
    ],
    [
      data('<row r="1048576"><c r="A1048576"/></row>'),
      rows(9, 1),
      /^There are cells at the end of "Figures" that would be pushed/,
    ],
    [data('<row r="2"><c r="XFD2"/></row>'), cols(9, 1), /^There are cells at the end/],
    [
      data('<row r="2"><!-- <c> --><c><v>1</v></c></row>'),
      cols(9, 1),
      /^Row 2 of "Figures" was written without cell addresses/,
    ],
    [
      data('<row r="2"><c r="A3"/></row>'),
      cols(9, 1),
      /^Row 2 of "Figures" holds a cell that says it stands in another row/,
    ],
    [data('', '', '<pane ySplit="1" state="frozen"/>'), rows(1, 2, false), null],
    [
      data('', '', '<sheetView topLeftCell="A4"><pane ySplit="1" state="frozen"/></sheetView>'),
      rows(1, 2, false),
      /^Rows 1 to 2 are part of what is pinned/,
    ],
    [data('<row r="2"><c r="B2"><f t="array" ref="B2:B4">A2:A4</f></c></row>'), rows(2, 3, false), null],
    [
      data('<row r="2"><c r="B2"><f t="array" ref="B2:B4">A2:A4</f></c></row>'),
      rows(3, 1),
      /^The array formula in B2 covers B2:B4/,
    ],
    [
      data('<row r="2"><c r="B2"><f t="shared" si="0"/></c></row>'),
      rows(3, 1),
      /^The formula in B2 of "Figures" is shared/,
    ],
    // Four thousand copies of a text of 30,000 letters.
    [
      data(
        `<row r="1"><c r="B1"><f t="shared" si="0" ref="B1:B4000">${'A1+'.repeat(10_000)}1</f></c></row>${Array.from({ length: 3999 }, (_, i) => `<row r="${i + 2}"><c r="B${i + 2}"><f t="shared" si="0"/></c></row>`).join('')}`,
      ),
      rows(3, 1),
      /^"Figures" has long formulas that very many cells share/,
    ],
    [data('', '<autoFilter ref="A2:B3"/>'), rows(1, 4, false), /^Rows 1 to 4 would take away all of the sift/],
    [
      data('', '<autoFilter ref="A2:B3"><filterColumn colId="1"/></autoFilter>'),
      cols(2, 1, false),
      /^Column B is sifted/,
    ],
    [
      data(
        '',
        '<conditionalFormatting sqref="B1:B9 D1"><cfRule><formula>A2</formula></cfRule></conditionalFormatting>',
      ),
      rows(5, 1),
      /^The rule on Figures!B1:B9 reads other cells/,
    ],
    [
      { sheets: { Sum: sheet(cell('A1', 'Data!A1048576')) } },
      rows(5, 1),
      /^A formula reads cells at the end of "Figures"/,
    ],
    [{ sheets: { Sum: sheet(cell('A1', 'SUM(Data!A1:A1048576)')) } }, rows(5, 1), null],
    [
      {
        ...data(''),
        parts: {
          'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['t', 'table', '../tables/table1.xml']]),
          'xl/tables/table1.xml': '<table name="T" ref="A1:B4"><sortState ref="D9:E9"/></table>',
        },
      },
      rows(9, 1, false),
      /^Row 9 would take away all of the sort on "Figures"/,
    ],
  ];
  // headerRowCount is left out, which by the format's default means one heading row; the totals
  // row has to be declared.
  const table = (inner: string) => ({
    ...data(''),
    parts: {
      'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['t', 'table', '../tables/table1.xml']]),
      'xl/tables/table1.xml': `<table name="T" ref="A2:B8" totalsRowCount="1">${inner}</table>`,
    },
  });
  // Its headings are in row 2, its rows in 3 to 7, its totals in 8.
  const filled = '<tableColumn><calculatedColumnFormula>1</calculatedColumnFormula></tableColumn>';
  // Deleting four rows from row 3 leaves row 7, so the table keeps a row; deleting five takes 3 to
  // 7 and leaves none. Two rows from row 7 reach the totals in 8. Inserting at 8 is allowed, as
  // the new row lands between the last data row and the totals.
  for (const [change, says] of [
    [rows(3, 1), null],
    [rows(4, 2), null],
    [rows(8, 1), null],
    [rows(3, 4, false), null],
    [rows(3, 5, false), /Deleting its headings, its totals or all of its rows/],
    [rows(2, 1, false), /Deleting its headings/],
    [rows(7, 2, false), /Deleting its headings/],
    [cols(2, 1), /Inserting or deleting columns through a table/],
  ] as const) {
    // A table with a calculated column must get the same answer as one without, so each change is
    // tried on both.
    cases.push([table(''), change, says], [table(filled), change, says]);
  }
  for (const [parts, change, sentence, text] of cases) {
    const formulas = text === undefined ? [] : [formula(text)];
    const why = shiftProblem({ book: bookOf(parts), sheet: TARGET, formulas, whereOf: () => 'Sum!A1' }, change);
    // A missing refusal cannot slip through here: String turns null into the word null, which
    // matches none of the sentences.
    if (sentence === null) assert.equal(why, null);
    else assert.match(String(why), sentence);
  }
});

test('names, notes with their boxes, links, tables and the chain move with the rows', () => {
  // Rows and columns in a note's shape count from 0, so row 4 and column 1 are cell B5. The third
  // and seventh numbers of the anchor are the rows of its top and bottom edges. The line break
  // before the anchor's numbers is there because the whole text is compared, so spacing has to
  // survive a move.
  const box = (row: number, top: number, bottom: number) =>
    `<xml><v:shape id="a"><x:ClientData ObjectType="Note"><x:Anchor>\n 1, 15, ${top}, 2, 3, 15, ${bottom}, 4</x:Anchor><x:Row>${row}</x:Row><x:Column>1</x:Column></x:ClientData></v:shape></xml>`;
  const TABLE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.table+xml';
  // The range stands in both the table and its filter, and the two must stay equal after a move.
  const table = (ref: string, reads: string) =>
    `<table name="T" ref="${ref}"><autoFilter ref="${ref}"/><calculatedColumnFormula>${reads}</calculatedColumnFormula></table>`;
  const links = '<hyperlinks><hyperlink ref="A1" r:id="l1"/><hyperlink ref="A20" r:id="l2"/></hyperlinks>';
  const book = bookOf({
    sheets: { Data: sheet(cell('A20', 'A1'), links), Sum: sheet(cell('A1', 'Data!A20')) },
    relates: [['calcChain', 'calcChain.xml']],
    parts: {
      '[Content_Types].xml': types('xl/tables/table1.xml', TABLE),
      'xl/workbook.xml': names('<definedName name="_xlnm.Print_Area" localSheetId="0">Data!$A$1:$B$20</definedName>'),
      'xl/worksheets/_rels/sheet1.xml.rels': relsXml([
        ['l1', 'hyperlink', 'a.xml'],
        ['l2', 'hyperlink', 'b.xml'],
        ['n', 'comments', '../comments1.xml'],
        ['v', 'vmlDrawing', '../drawings/vmlDrawing1.vml'],
        ['t', 'table', '../tables/table1.xml'],
      ]),
      'xl/comments1.xml': '<comments><commentList><comment ref="B5"/></commentList></comments>',
      'xl/drawings/vmlDrawing1.vml': box(4, 3, 7),
      'xl/tables/table1.xml': table('C9:D12', 'Data!A20+A1'),
      'xl/calcChain.xml': '<calcChain><c r="A20" i="1"/><c r="A1" i="2"/></calcChain>',
    },
  });
  const moved = (change: LineChange) => shiftWorkbook({ book, sheet: TARGET }, change);

  // Two rows go in above row 3, so whatever lies from row 3 down gains 2: A20 becomes A22, B5
  // becomes B7 and C9:D12 becomes C11:D14, while A1 stays. The note's row goes from 4 to 6 and its
  // box from 3 and 7 to 5 and 9.
  const down = moved(rows(3, 2));
  assert.match(String(down.get('xl/workbook.xml')), /Data!\$A\$1:\$B\$22</);
  assert.match(String(down.get('xl/comments1.xml')), /ref="B7"/);
  assert.equal(down.get('xl/drawings/vmlDrawing1.vml'), box(6, 5, 9));
  assert.equal(down.get('xl/tables/table1.xml'), table('C11:D14', 'Data!A22+A1'));
  assert.match(String(down.get('xl/calcChain.xml')), /r="A22" i="1"/);
  assert.match(String(down.get('xl/worksheets/sheet2.xml')), /Data!A22/);
  // The result holds only parts that changed. No link was lost, so the relationships are absent.
  assert.ok(!down.has('xl/worksheets/_rels/sheet1.xml.rels'));

  // Below the note's cell, though inside its box; and the only formula of the sheet goes with its link.
  const cut = moved(rows(20, 1, false));
  assert.ok(!cut.has('xl/drawings/vmlDrawing1.vml') && !cut.has('xl/comments1.xml'));
  assert.match(String(cut.get('xl/calcChain.xml')), /^<calcChain><c r="A1" i="2"\/>/);
  // The link in A20 went with its row, and its relationship must go too, while the one for A1
  // stays.
  assert.doesNotMatch(String(cut.get('xl/worksheets/_rels/sheet1.xml.rels')), /"l2"/);
  assert.match(String(cut.get('xl/worksheets/sheet2.xml')), /Data!#REF!/);

  // Of a sheet added since only what lies beside its cells knows it.
  const added = shiftWorkbook({ book, sheet: { ...TARGET, orig: null } }, rows(3, 2));
  // The comparison is with sorted keys, so this list has to be in alphabetical order, with the
  // sheet's own part last. The workbook's names, the chain and the sheet Sum must not appear.
  const beside = ['xl/comments1.xml', 'xl/drawings/vmlDrawing1.vml', 'xl/tables/table1.xml'];
  assert.deepEqual([...added.keys()].sort(), [...beside, TARGET.part]);
  assert.equal(added.get('xl/tables/table1.xml'), table('C11:D14', 'Data!A22+A1'));
});

test('an entry of the chain that leaned on one that went says its sheet itself', () => {
  const chain = (inner: string) => `<calcChain>${inner}</calcChain>`;
  const moved = (text: string, id: number, change: LineChange) =>
    chainMoved(text, new Map([[id, new SheetMoves([change])]]));
  // An entry without i belongs to the sheet of the entry before it, so B5 and B6 are on sheet 1
  // through B4. When row 4 goes, the old B5 moves up to B4 and would fall to sheet 2 after A1
  // unless it is given i="1" itself; the next entry can go on leaning on it.
  const was = chain('<c r="A1" i="2"/><c r="B4" i="1"/><c r="B5"/><c r="B6"/>');
  assert.equal(moved(was, 1, rows(4, 1, false)), chain('<c r="A1" i="2"/><c i="1" r="B4"/><c r="B5"/>'));
  // A change on sheet 2 takes away A1 only. The entries of sheet 1 keep their rows, and B4 already
  // names its sheet.
  assert.equal(moved(was, 2, rows(1, 1, false)), chain('<c r="B4" i="1"/><c r="B5"/><c r="B6"/>'));
  // A chain with no entries left comes back as null instead of an empty element.
  assert.equal(moved(chain('<c r="B4" i="1"/>'), 1, rows(4, 1, false)), null);
});

test('a formula can come to something else only where what it reads does not move as a whole', () => {
  const cells = [
    ['A1', 'SUM(B2:B10)'],
    ['A2', 'ROW(B1)'],
    ['A3', 'ROW(B20)'],
    ['A4', 'B1+B20'],
    ['A5', 'SUM(B:B)'],
    ['A30', 'ROW()'],
  ] as const;
  const book = bookOf({ sheets: { Data: sheet(cells.map(([ref, f]) => cell(ref, f)).join('')) } });
  // A fixed date keeps the outcome from depending on the day of the run.
  const calculator = buildCalc(book, {
    textOf: part => partText(book.pkg, part),
    locale: EN_US,
    typing: null,
    today: { y: 2026, m: 1, d: 1 },
  });
  // The formulas all stand in column A, so the row is enough to name one. It is the row before the
  // change: A30 is still called that after a row is inserted above it.
  const found = (change: LineChange) => {
    const lines = new AxisMoves(change.axis, [change]);
    return movedFormulas(calculator, 0, { target: 0, lines, before: () => STILL }).map(one => `A${one.row}`);
  };
  // Row 8 lies inside B2:B10, so that range is stretched. ROW(B20) and the ROW() in A30 now give
  // one more, and B:B takes in the new row. B1+B20 is left out because each cell it reads keeps
  // its value wherever it goes.
  assert.deepEqual(found(rows(8, 1)), ['A1', 'A3', 'A5', 'A30']);
  // Row 11 is just below B2:B10, so the range stays whole and A1 drops out.
  assert.deepEqual(found(rows(11, 1)), ['A3', 'A5', 'A30']);
  // Column B moves as a whole, so both sums are left out. ROW(B1) and ROW(B20) are listed although
  // their row numbers stay the same: a formula that asks where a moved cell stands counts as one
  // that can change. A30 asks about its own cell, which stays in column A.
  assert.deepEqual(found(cols(2, 1)), ['A2', 'A3']);
});
