/**
 * Sheets added, copied, renamed, moved, hidden and deleted: what the changes write passes, and one fault in any written
 * part is named.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHART_HERE, chartParts, chartXml } from '../../../test/charts.ts';
import { assertNamed, type Fault } from '../../../test/faults.ts';
import { bookBytes, relsXml } from '../../../test/package.ts';
import { openRail, type Rail } from '../rail/index.ts';
import { textPart } from '../read/parts.ts';
import type { OpenedBook, PartsMap } from '../read/types.ts';
import { openWorkbook } from '../read/workbook.ts';
import { buildFile } from './build.ts';
import { blankProblem, copyProblem } from './newsheets.ts';
import { appProblem, ownerOf, titlesOf } from './sheetlists.ts';
import { CHART_TYPE, TYPES } from './text.ts';
import { verify } from './verify.ts';

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const BOOK = 'xl/workbook.xml';
const RELS = 'xl/_rels/workbook.xml.rels';
const APP = 'docProps/app.xml';
const CHAIN = 'xl/calcChain.xml';
const CHART = 'xl/charts/chart1.xml';
const LIST = 'xl/pivotCache/pivotCacheDefinition1.xml';
/** Of a PivotTable on the sheet that is deleted. */
const OTHER_LIST = 'xl/pivotCache/pivotCacheDefinition2.xml';
/**
 * Part numbers begin at 1, while the rail's sheets and localSheetId begin at 0: the sheet at place
 * 2 is sheet3.xml.
 */
const sheetPart = (n: number): string => `xl/worksheets/sheet${n}.xml`;

/**
 * The view's attributes must end with a space, because workbookViewId follows them directly.
 */
const sheet = (cells: string, view = ''): string =>
  `<worksheet xmlns="${MAIN}"><dimension ref="A1"/><sheetViews><sheetView ${view}workbookViewId="0"/></sheetViews>` +
  `<sheetFormatPr defaultRowHeight="15"/><sheetData>${cells}</sheetData></worksheet>`;

/**
 * The formula stands in A1 with a stored value of 0, whatever it would work out to.
 */
const cell = (formula: string): string => `<row r="1"><c r="A1"><f>${formula}</f><v>0</v></c></row>`;

/**
 * The heading counts are fixed at 4 worksheets and 2 named ranges, while the size follows the
 * names given. Tests that need another split replace the count in the text.
 */
const titles = (names: readonly string[]): string =>
  '<Properties><HeadingPairs><vector size="4"><variant><lpstr>Worksheets</lpstr></variant><variant><i4>4</i4></variant>' +
  '<variant><lpstr>Named Ranges</lpstr></variant><variant><i4>2</i4></variant></vector></HeadingPairs>' +
  `<TitlesOfParts><vector size="${names.length}">${names.map(name => `<lpstr>${name}</lpstr>`).join('')}</vector></TitlesOfParts></Properties>`;

/**
 * Part names are declared with a leading slash, which they do not have as keys of the parts.
 */
const override = (part: string, type: string): string =>
  `<Override PartName="/${part}" ContentType="application/vnd.openxmlformats-officedocument.${type}+xml"/>`;

/**
 * Four sheets at places 0 to 3 with ids 1 to 4, so Sums is 1 to a local name and 2 to the chain.
 * Data is in front and is named by a defined name, a chart, a PivotTable's list and a formula.
 * Spare has a local name, a chain entry and a PivotTable with a cache of its own, all of which
 * must go with it.
 */
const original = bookBytes({
  sheets: {
    Data: sheet('<row r="1"><c r="A1"><v>5</v></c></row>', 'tabSelected="1" '),
    Sums: sheet(cell('Data!A1*2')),
    Spare: sheet(cell('1+1')),
    Last: sheet(cell('Sums!A1+Last!B1')),
  },
  parts: {
    [TYPES]: `<Types><Default Extension="xml" ContentType="application/xml"/>${override(BOOK, 'spreadsheetml.sheet.main')}${[1, 2, 3, 4].map(n => override(sheetPart(n), 'spreadsheetml.worksheet')).join('')}<Override PartName="/${CHART}" ContentType="${CHART_TYPE}"/>${[LIST, OTHER_LIST].map(part => override(part, 'spreadsheetml.pivotCacheDefinition')).join('')}${override(CHAIN, 'spreadsheetml.calcChain')}</Types>`,
    [BOOK]:
      '<workbook xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"><bookViews><workbookView xWindow="1" activeTab="0"/></bookViews>' +
      `<sheets>${['Data', 'Sums', 'Spare', 'Last'].map((name, n) => `<sheet name="${name}" sheetId="${n + 1}" r:id="rId${n + 1}"/>`).join('')}</sheets>` +
      '<definedNames><definedName name="all">Data!$A$1</definedName><definedName name="own" localSheetId="1">Sums!$A$1</definedName><definedName name="own" localSheetId="2">Spare!$A$1</definedName></definedNames><calcPr calcId="1"/>' +
      '<pivotCaches><pivotCache cacheId="1" r:id="rId10"/><pivotCache cacheId="2" r:id="rId11"/></pivotCaches></workbook>',
    'xl/worksheets/_rels/sheet3.xml.rels': relsXml([['p', 'pivotTable', '../pivotTables/pivotTable1.xml']]),
    'xl/pivotTables/_rels/pivotTable1.xml.rels': relsXml([['p', 'pivotCacheDefinition', `/${OTHER_LIST}`]]),
    'xl/pivotTables/pivotTable1.xml': '<pivotTableDefinition name="P"><location ref="A1:B2"/></pivotTableDefinition>',
    [OTHER_LIST]: '<pivotCacheDefinition><worksheetSource ref="A1:B2" sheet="Spare"/></pivotCacheDefinition>',
    [RELS]: relsXml([
      ...[1, 2, 3, 4].map(n => [`rId${n}`, 'worksheet', `worksheets/sheet${n}.xml`] as const),
      ['rId9', 'calcChain', 'calcChain.xml'],
      ['rId10', 'pivotCacheDefinition', `/${LIST}`],
      ['rId11', 'pivotCacheDefinition', `/${OTHER_LIST}`],
    ]),
    [APP]: titles(['Data', 'Sums', 'Spare', 'Last', 'Sums!own', 'Spare!own']),
    [CHAIN]: '<calcChain><c r="A1" i="2"/><c r="A1" i="3"/><c r="A1" i="4"/></calcChain>',
    [CHART]:
      '<c:chart xmlns:c="c"><c:pivotSource><c:name>[Book.xlsx]Data!PivotTable1</c:name></c:pivotSource><c:f>Data!$A$1</c:f>' +
      '<c15:sqref xmlns:c15="x">Data!$A$1:$A$2</c15:sqref></c:chart>',
    [LIST]: '<pivotCacheDefinition><worksheetSource ref="A1:B2" sheet="Data"/><s v="Data"/></pivotCacheDefinition>',
  },
});

/**
 * A part that a change takes out is in the map with null; a part that is not in the map stays as
 * it was opened.
 */
type Changed = { readonly rail: Rail; readonly book: OpenedBook; readonly parts: PartsMap };

/**
 * The changes run in order on one rail, and a refused one fails the test with its reason, so no
 * test goes on with fewer changes than it lists.
 */
function changedBy(...changes: readonly ((rail: Rail) => { readonly ok: boolean; readonly why?: string })[]): Changed {
  const book = openWorkbook(original);
  assert.ok(book.ok);
  // The day is fixed so that the result does not depend on when the test runs.
  const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 } });
  for (const change of changes) {
    const answer = change(rail);
    assert.ok(answer.ok, answer.why);
  }
  return { rail, book, parts: rail.parts() };
}

const problemsOf = ({ rail, book }: Changed, parts: PartsMap): readonly string[] =>
  verify(original, buildFile(original, parts, book.pkg), rail, parts).problems;

/** The order is then Sums, Facts (Data renamed, hidden), Last, a copy of Last, and a new sheet. */
const everything = (): Changed =>
  changedBy(
    rail => rail.deleteSheet(2),
    rail => rail.copySheet(3, 3),
    rail => rail.renameSheet(0, 'Facts & more'),
    rail => rail.addSheet(rail.sheetsNow().at(-1)!.key),
    rail => rail.moveSheet(0, 1),
    rail => rail.sheetState(0, 'hidden'),
  );

/**
 * The opened file has sheets 1 to 4, so new parts are numbered from 5, the copy first because it
 * is made before the blank sheet. Spare's number 3 is not used again.
 */
const COPY = sheetPart(5);
const NEW = sheetPart(6);

/**
 * A fault gives the part, the text or pattern to find, what to put there, and words from the
 * problem expected. The counts follow from the changes: three names less Spare's own leave 2, and
 * nine overrides less Spare's sheet and cache, plus two new sheets, are again 9. Sums moves from
 * place 1 to 0, so its local name must now say 0.
 */
const FAULTS: readonly Fault[] = [
  // The list of sheets.
  [BOOK, 'name="Sums"', 'name="Sum"', `sheet 1 is "Sum" (${sheetPart(2)}), and should be "Sums" (${sheetPart(2)})`],
  [BOOK, ' state="hidden"', '', `sheet 2 is "Facts & more" (${sheetPart(1)}), and should be`],
  [BOOK, /<sheet name="Sums"[^>]*>/, '', 'it has 4 sheets, and should have 5'],
  [BOOK, 'sheetId="6"', 'sheetId="4"', 'two sheets share an id, or one has none'],
  [BOOK, 'sheetId="6"', 'sheetId="6" a=""', 'says more, or less, than its name, its id and its part'],
  [BOOK, 'sheetId="2"', 'sheetId="7"', 'the sheet "Sums" changed in more than its name'],
  [BOOK, '</sheets>', 'x</sheets>', 'its list of sheets holds something besides sheets'],
  // Its names.
  [BOOK, 'localSheetId="0"', 'localSheetId="3"', 'the name own is not with its sheet where it now stands'],
  [BOOK, /'Facts &amp; more'!|'Facts & more'!/, 'Data!', 'the name all does not refer to what it did'],
  [BOOK, /<definedName name="own".*?<\/definedName>/, '', 'it has 1 defined names, and should have 2'],
  [BOOK, /<definedNames>.*<\/definedNames>/, '', 'its list of names went'],
  [BOOK, '</definedNames>', 'x</definedNames>', 'its list of names holds something besides names'],
  // Its window, and the rest of it.
  [BOOK, /activeTab="\d"/, 'activeTab="1"', 'the sheet in front is not the one that was, where it now stands'],
  [BOOK, 'xWindow="1"', 'xWindow="2"', 'its window settings changed in more than which sheet is in front'],
  [BOOK, 'activeTab=', 'firstSheet="1" activeTab=', 'the first tab it shows is not a sheet'],
  [BOOK, '<calcPr calcId="1"/>', '', 'the workbook part changed in more than its sheets, its names and which sheet'],
  [BOOK, '<pivotCache cacheId="1" r:id="rId10"/>', '', 'its PivotTables’ caches are not those that were'],
  // The lists of parts.
  [RELS, 'Id="rId9"', 'Id="rId8"', "the workbook's relationships: an entry it kept changed, or moved"],
  [
    RELS,
    '</Relationships>',
    'x</Relationships>',
    "the workbook's relationships: something besides its entries changed",
  ],
  [
    TYPES,
    /<Override PartName="\/xl\/worksheets\/sheet6.xml"[^>]*>/,
    '',
    'the content types: it holds 8 entries, and should hold 9',
  ],
  [TYPES, 'sheet6.xml', 'sheet7.xml', 'the content types: its new entries are not one for each new sheet'],
  [
    APP,
    '<lpstr>Sums</lpstr>',
    '<lpstr>Sum</lpstr>',
    `${APP}: its "Worksheets" does not list the sheets as they now stand`,
  ],
  [APP, 'Sums!own', 'Spare!own', `${APP}: its "Named Ranges" does not list the sheets as they now stand`],
  [APP, /vector size="6"/, 'vector size="5"', `${APP}: its list says 5 and holds 6`],
  [APP, '<Properties>', '<Properties><a/>', `${APP}: something besides its list of sheets changed`],
  [CHAIN, '<c r="A1" i="4"/>', '', "the calculation chain is not what it was less the deleted sheets' formulas"],
  [CHAIN, '<calcChain>', '<calcChain a="">', 'the calculation chain changed outside its entries'],
  // What names a renamed sheet.
  [CHART, ']Facts &amp; more!Pivot', "]'Facts &amp; more'!Pivot", `${CHART} changed in more than the names of renamed`],
  [
    CHART,
    "'Facts &amp; more'!$A$1:$A$2",
    'Data!$A$1:$A$2',
    `${CHART} changed in more than the names of renamed sheets`,
  ],
  [LIST, 'sheet="Facts &amp; more"', 'sheet="Data"', `${LIST} changed in more than the names of renamed sheets`],
  [LIST, 'v="Data"', 'v="Facts &amp; more"', `${LIST} changed in more than the names of renamed sheets`],
  [
    CHART,
    /'Facts &amp; more'|'Facts & more'/,
    'Data',
    `${CHART} changed in more than the names of renamed sheets, or still names one`,
  ],
  [sheetPart(2), /'Facts &amp; more'|'Facts & more'/, 'Data', 'Sums!A1 still names a renamed sheet by its old name'],
  // The new sheets, and the tabs that came to the front and left it.
  [COPY, 'Last (2)', 'Last', 'Last (2)!A1 changed although nothing changed it'],
  [
    NEW,
    '<sheetData/>',
    '<sheetData><row r="1"><c r="A1"><v>1</v></c></row></sheetData>',
    '!A1 changed although nothing changed it',
  ],
  [sheetPart(4), ' tabSelected="1"', '', "Last is in front in the deleted sheet's place, and is not selected"],
  [sheetPart(1), 'sheetView ', 'sheetView tabSelected="1" ', 'was hidden and is still the selected tab'],
];

// The faults prove something only if the same parts pass when unharmed, so that is checked first;
// a problem found afterwards comes from the fault.
test('the sheets changed in every way: what was written passes, and one fault in any part is named', () => {
  const changed = everything();
  assert.deepEqual(problemsOf(changed, changed.parts), []);
  // The parts listed here must have been written with content. One that is missing or taken out
  // would give the faults an empty text to work on.
  assert.deepEqual(
    [BOOK, RELS, TYPES, APP, CHAIN, CHART, COPY, NEW].filter(part => !changed.parts.get(part)),
    [],
  );
  // A fault is put into a fresh copy of the map, so faults do not add up and the written parts
  // stay whole for the next one.
  assertNamed(
    FAULTS,
    part => changed.parts.get(part)?.text() ?? '',
    (part, corrupt) => problemsOf(changed, new Map(changed.parts).set(part, textPart(corrupt))),
  );
});

// Sheet One is in front when nothing says otherwise. Once it is hidden, the settings must point to
// Two, which is at place 1 counted from 0, both as the sheet in front and as the first tab shown.
test('a workbook without window settings is given those that say which sheet is in front', () => {
  const bytes = bookBytes({ sheets: { One: sheet(''), Two: sheet('') } });
  const book = openWorkbook(bytes);
  assert.ok(book.ok);
  const rail = openRail(book);
  assert.ok(rail.sheetState(0, 'hidden').ok);
  const parts = rail.parts();
  assert.match(parts.get(BOOK)!.text(), /<workbookView firstSheet="1" activeTab="1"\/>/);
  assert.deepEqual(verify(bytes, buildFile(bytes, parts, book.pkg), rail, parts).problems, []);
});

// In capitals, Straße becomes STRASSE and ŉ becomes two characters, so a length measured on
// capitals would cut the written name in the wrong place. Groß! is there because the sheet's name
// holds the very mark that ends it, beside another sheet called Groß.
test("a PivotTable's chart follows a sheet whose name has more letters in capitals, or an exclamation mark", () => {
  for (const name of ['Straße', 'Groß!', 'ŉ']) {
    // The PivotTable's name holds an exclamation mark too, so neither the first nor the last mark
    // in the text can be taken blindly as the end of the sheet's name.
    const drawn = (sheet: string): string =>
      `<c:pivotSource><c:name>[Book.xlsx]${sheet}!Pivot!1</c:name></c:pivotSource>`;
    const bytes = bookBytes({
      sheets: { [name]: sheet('').replace('</worksheet>', `${CHART_HERE}</worksheet>`), Groß: sheet('') },
      parts: chartParts(chartXml('<c:barChart/>', { before: drawn(name) })),
    });
    const book = openWorkbook(bytes);
    assert.ok(book.ok);
    const rail = openRail(book);
    assert.ok(rail.renameSheet(0, 'Roads').ok);
    const parts = rail.parts();
    // The written chart is passed as the message, so a failure shows what it held.
    assert.ok(parts.get(CHART)?.text().includes(drawn('Roads')), parts.get(CHART)?.text());
    assert.deepEqual(verify(bytes, buildFile(bytes, parts, book.pkg), rail, parts).problems, []);
  }
});

// Dropping an entry from the map leaves the opened part in place: here Spare's sheet, which should
// have gone, and then the chart that still says Data.
test('a deleted sheet whose part stays, and a chart that keeps an old name, are named', () => {
  const changed = everything();
  const kept = new Map(changed.parts);
  kept.delete(sheetPart(3));
  assert.ok(problemsOf(changed, kept).includes('the sheet "Spare" was deleted, and its part is still there'));
  const stale = new Map(changed.parts);
  stale.delete(CHART);
  assert.ok(
    problemsOf(changed, stale).includes(
      `${CHART} changed in more than the names of renamed sheets, or still names one`,
    ),
  );
});

// Typing 5 over the formula in Sums takes away one chain entry, and deleting Last and Spare takes
// the other two. With no entry left, the chain must go as well.
test('the last formulas go with their sheets, and the chain with them', () => {
  // Sheets keep their keys when others go, so the order of the two deletions does not matter to
  // the numbers given here.
  const changed = changedBy(
    rail => rail.type(1, 1, 1, '5'),
    rail => rail.deleteSheet(3),
    rail => rail.deleteSheet(2),
  );
  // Null says that the part is taken out; undefined would mean that it was left as opened, and the
  // strict comparison tells the two apart.
  assert.equal(changed.parts.get(CHAIN), null);
  assert.deepEqual(problemsOf(changed, changed.parts), []);
});

test('a new sheet is a blank that Excel opens, or the sheet it copies', () => {
  // A blank sheet must have its cells written as one empty element. The open and close pair that
  // the helper gives is refused, as the last case below shows.
  const blank = sheet('').replace('<sheetData></sheetData>', '<sheetData/>');
  const blanks: readonly (readonly [text: string, says: string | null])[] = [
    [blank, null],
    [`<?xml version="1.0"?>\r\n${blank}`, null],
    [blank.replaceAll('worksheet', 'x:worksheet'), 'is not a worksheet'],
    [blank.replace(MAIN, 'other'), 'is not in the spreadsheet namespace'],
    [`<!-- -->${blank}`, 'has something before its root'],
    [
      blank.replace(/(<dimension[^>]*>)(<sheetViews>.*<\/sheetViews>)/, '$2$1'),
      'holds <dimension> where a blank sheet has none',
    ],
    [blank.replace('<sheetData/>', '<sheetData></sheetData>'), 'is not empty'],
  ];
  // The text itself is the message, so a failing case can be told from the others.
  for (const [text, says] of blanks) assert.equal(blankProblem(text), says, text);

  // A worksheet's unique id made of one repeated digit, so that the copy can be given one that
  // differs from its source.
  const uid = (digit: string): string => ` xr:uid="{${digit.repeat(8)}-0000-0000-0000-000000000000}"`;
  // The source names itself and another sheet, is the selected tab and has an id of its own, so
  // one text tries all that a copy must change or keep.
  const source = sheet(cell('Last!B1+Data!B1'), 'tabSelected="1" ').replace(' xmlns', `${uid('1')} xmlns`);
  // The copy names itself where the source named itself, is not selected and has another id.
  // Data!B1 stays as it is, since it refers to a third sheet.
  const made = source.replace('Last!', "'Last (2)'!").replace('tabSelected="1" ', '').replace(uid('1'), uid('2'));
  const copies: readonly (readonly [text: string, says: string | null])[] = [
    [made, null],
    [made.replace('<f>', '<g>').replace('</f>', '</g>'), 'does not hold the formulas of the sheet it copies'],
    [
      made.replace("'Last (2)'!", 'Last!'),
      'holds a formula that is not the one it copies, with the sheet itself named as the copy',
    ],
    [made.replace('<v>0</v>', '<v>1</v>'), 'is not the sheet it copies, as Excel copies one'],
  ];
  // The first name is the one the source's formulas use for their own sheet, the second the one
  // they must use on the copy.
  const copy = { written: 'Last', born: 'Last (2)' };
  for (const [text, says] of copies) assert.equal(copyProblem(source, text, copy), says, text);

  // A formula that its cells share is each cell's own on the copy.
  const cells = (b1: string, c1: string): string => sheet(`<row r="1"><c r="B1">${b1}</c><c r="C1">${c1}</c></row>`);
  // B1 holds the formula for the group and C1 just points to it by its index, so what C1 works out
  // has to be derived from B1.
  const shared = cells('<f t="shared" si="0" ref="B1:C1">A1+Last!$A$1</f>', '<f t="shared" si="0"/>');
  const own = (b1: string, c1: string) => copyProblem(shared, cells(`<f>${b1}</f>`, `<f>${c1}</f>`), copy);
  // C1 is one column to the right of B1, so A1 becomes B1 there, while $A$1 stays; the sheet's own
  // name becomes the copy's in both cells.
  assert.equal(own("A1+'Last (2)'!$A$1", "B1+'Last (2)'!$A$1"), null);
  // Three wrong answers for C1: the reference not moved along, the sheet's old name kept, and no
  // formula at all.
  for (const c1 of ["A1+'Last (2)'!$A$1", 'B1+Last!$A$1', '']) {
    assert.match(own("A1+'Last (2)'!$A$1", c1) ?? '', /^holds a formula that is not what the cells/, c1);
  }
  // Excel drops the spaces around a text whose element does not ask for them.
  const asks = ' xml:space="preserve"';
  // The group's formula begins with a space that counts, because its element asks for it to be
  // kept. The copied C1 must ask as well, or the same characters would be read as another formula.
  const spaced = cells(`<f t="shared" si="0" ref="B1:C1"${asks}> A1</f>`, '<f t="shared" si="0"/>');
  const copied = (ask: string): string => cells(`<f${asks}> A1</f>`, `<f${ask}> B1</f>`);
  assert.equal(copyProblem(spaced, copied(asks), copy), null);
  assert.match(copyProblem(spaced, copied(''), copy) ?? '', /^holds a formula that is not what the cells/);

  // Another program may declare the prefix where it names the printer's part, which the copy has not.
  const printed = (text: string, id: string): string =>
    text.replace('</worksheet>', `<pageSetup xmlns:r="r"${id} scale="50"/></worksheet>`);
  // The relationship's id may be dropped with the printer's part, while the prefix declared on the
  // element may stay. The next case has no id on either side and must pass too.
  assert.equal(copyProblem(printed(source, ' r:id="rId1"'), printed(made, ''), copy), null);
  assert.equal(copyProblem(printed(source, ''), printed(made, ''), copy), null);

  // The matched tag is put back after the inserted one by the $& in the replacement, so the
  // sheet's views are kept.
  const named = (text: string, code: string): string => text.replace('<sheetViews>', `<sheetPr codeName="${code}"/>$&`);
  // A code name has to be the sheet's own: a copy with another one passes, and one that repeats
  // its source's is named.
  assert.equal(copyProblem(named(source, 'Sheet1'), named(made, 'Sheet2'), copy), null);
  assert.match(copyProblem(named(source, 'Sheet1'), named(made, 'Sheet1'), copy) ?? '', /^has the code name of/);
});

test("the document's list of what is in the file", () => {
  // Two apostrophes inside a quoted sheet name stand for one, and the quotation marks themselves
  // are not part of the name.
  assert.deepEqual(ownerOf("'Bob''s & Co'!Print_Area"), { sheet: "Bob's & Co", rest: 'Print_Area' });
  // A name without a sheet in front belongs to the whole workbook, so it has no owner.
  assert.equal(ownerOf('Print_Area'), null);
  const listed = titles(['A', 'B', 'C', 'D', 'A!x', "'B b'!y"]);
  assert.deepEqual(titlesOf(listed)?.groups, [
    { label: 'Worksheets', items: ['A', 'B', 'C', 'D'] },
    { label: 'Named Ranges', items: ['A!x', "'B b'!y"] },
  ]);
  // The headings now promise 4 and 3 entries while the list holds 6, so the groups cannot be cut
  // out and nothing is returned.
  assert.equal(titlesOf(listed.replace('<i4>2', '<i4>3')), null);
  const sheets = (...names: string[]) => names.map(name => ({ name, type: 'worksheet', state: 'visible' }) as const);
  // Sheet D was deleted and nothing renamed. A set made from a string takes its characters one by
  // one, which gives the name here because it has one letter.
  const change = {
    opened: sheets('A', 'B', 'C', 'D'),
    sheets: sheets('A', 'B', 'C'),
    map: new Map(),
    gone: new Set('D'),
  };
  // A list that could not be read before asks for nothing afterwards. One that could be read
  // before and cannot be now is a problem.
  assert.equal(appProblem('<a/>', '<a/>', change), null);
  assert.match(appProblem(listed, '<a/>', change) ?? '', /cannot be read/);
  assert.match(appProblem(listed, listed, change) ?? '', /lists 4, and should list 3/);
  // A list that was not true before stays as it was.
  assert.equal(appProblem(listed, listed, { ...change, opened: sheets('A', 'B', 'C', 'E') }), null);
  // The count is lowered to 2, so the last two entries are named ranges that happen to be called A
  // and B, like the sheets.
  const [alike, renamed] = [titles(['A', 'B', 'A', 'B']), titles(['A', 'C', 'A', 'B'])].map(text =>
    text.replace('<i4>4', '<i4>2'),
  );
  const one = {
    opened: sheets('A', 'B'),
    sheets: sheets('A', 'C'),
    map: new Map([['B', 'C']]),
    gone: new Set<string>(),
  };
  // Sheet B became C, and the named range B must stay: the new name belongs in the worksheets'
  // group alone.
  assert.equal(appProblem(alike!, renamed!, one), null, 'names that are called as the sheets were');
});

// Three kinds of list are tried: one that leaves out the very hidden sheet, one that holds a sheet
// that does not exist, and none at all. The first gains the new sheet; the other two must stay as
// they were.
test('what the document lists does not keep sheets from coming and going', () => {
  const plain = sheet('');
  // With the count lowered to 2, One and Two are the worksheets listed and N and M the named
  // ranges. Three is in the workbook but not in this list.
  const shown = titles(['One', 'Two', 'N', 'M']).replace('<i4>4', '<i4>2');
  /** Each as the workbook came with it, and once a sheet was added after the first. */
  const lists: readonly (readonly [string, string])[] = [
    [shown, titles(['One', 'New', 'Two', 'N', 'M']).replace('<i4>4', '<i4>3')],
    [titles(['One', 'Two', 'Old', 'Three', 'N', 'M']), titles(['One', 'Two', 'Old', 'Three', 'N', 'M'])],
    ['<Properties/>', '<Properties/>'],
  ];
  for (const [list, after] of lists) {
    // One is visible, Two is hidden and Three is very hidden, a state that differs from hidden in
    // what the list above says of it.
    const states = ['', 'state="hidden" ', 'state="veryHidden" '];
    const listed = ['One', 'Two', 'Three'].map((name, n) => {
      return `<sheet name="${name}" ${states[n]}sheetId="${n + 1}" r:id="rId${n + 1}"/>`;
    });
    const relations = 'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"';
    // The sheet in front is one that does not show.
    const views = '<bookViews><workbookView activeTab="1"/></bookViews>';
    const parts = {
      [APP]: list,
      [BOOK]: `<workbook ${relations}>${views}<sheets>${listed.join('')}</sheets></workbook>`,
    };
    const bytes = bookBytes({ sheets: { One: plain, Two: plain, Three: plain }, parts });
    const book = openWorkbook(bytes);
    assert.ok(book.ok);
    const rail = openRail(book);
    const added = rail.addSheet(0);
    assert.ok(added.ok && rail.renameSheet(added.key, 'New').ok);
    const made = rail.parts();
    // If the part was not written at all, the opened list is what the file will hold, so that is
    // compared instead.
    assert.equal(made.get(APP)?.text() ?? list, after);
    assert.deepEqual(verify(bytes, buildFile(bytes, made, book.pkg), rail, made).problems, []);
    // Taking the added sheet away again must leave nothing to write, so no part keeps a trace of a
    // sheet that came and went.
    assert.ok(rail.deleteSheet(added.key).ok);
    assert.deepEqual([...rail.parts().keys()], []);
  }
});

// There is no sheetView to mark as selected in these sheets. One is deleted while in front and Two
// is then hidden, so Three has to come forward without such a mark.
test('a workbook whose sheets have no views can lose the sheet in front', () => {
  const plain = `<worksheet xmlns="${MAIN}"><sheetData/></worksheet>`;
  const bytes = bookBytes({ sheets: { One: plain, Two: plain, Three: plain } });
  const book = openWorkbook(bytes);
  assert.ok(book.ok);
  const rail = openRail(book);
  assert.ok(rail.deleteSheet(0).ok);
  assert.ok(rail.sheetState(1, 'hidden').ok);
  const parts = rail.parts();
  assert.deepEqual(verify(bytes, buildFile(bytes, parts, book.pkg), rail, parts).problems, []);
});
