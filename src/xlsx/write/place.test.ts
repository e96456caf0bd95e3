/*
 * Checks on small handwritten sheets when cells may be typed into, which format an empty place
 * starts from, and what is written for a note, a blank sheet and the tab in front. The first two
 * take a text together with its own scan, the others the text alone. Where whole strings are
 * compared, attribute order, quotes and line breaks count as well.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scanSheet } from '../read/sheet.ts';
import { blankSheet, cellAt, editable, noteText, selectTab, unselectTab } from './place.ts';

const sheet = (data: string, head = '') => `<worksheet>${head}<sheetData>${data}</sheetData></worksheet>`;

test('a sheet that an insertion could move is refused whole', () => {
  const cases: [text: string, sentence: RegExp | null][] = [
    [sheet('<row r="1"><c r="A1"/></row>'), null],
    ['<worksheet/>', /^This sheet has no cell table/],
    ['<x:worksheet><x:sheetData/></x:worksheet>', /names its parts differently/],
    [sheet('<row r="1"/><row/>'), /leaves out row numbers/],
    [sheet('<row r="2"/><row r="1"/>'), /leaves its rows out of order/],
  ];
  for (const [text, sentence] of cases) {
    // Every text is scanned anew: the answer is kept per scan object, so a shared scan would
    // repeat the first case's answer.
    const problem = editable(text, scanSheet(text));
    if (sentence === null) assert.equal(problem, null);
    else assert.match(problem ?? '', sentence);
  }
});

test('an empty place has the format of its row, else of its column', () => {
  const text = sheet(
    '<row r="2" s="5" customFormat="1"><c r="B2" s="7"/></row><row r="3" s="5"/><row r="4"><c/></row><row r="5"><c r="B5"/><c r="B5"/></row><row r="6"><c r="B6"/><c r="A6"/></row>',
    '<cols><col min="2" max="3" style="9"/></cols>',
  );
  const scan = scanSheet(text);
  const found = (
    [
      [1, 1],
      [1, 3],
      [2, 2],
      [2, 3],
      [3, 3],
    ] as const
  ).map(([row, col]) => {
    const place = cellAt(text, scan, row, col);
    return [place.exists, place.styleFrom, place.problem];
  });
  // Row 1 is absent, so column A, outside the declared columns, gives 0 and column C gives 9. Row
  // 2 puts its own 5 before the column's 9; row 3 names a 5 without customFormat, so the column's
  // 9 holds.
  assert.deepEqual(found, [
    [false, 0, null],
    [false, 9, null],
    [true, 7, null],
    [false, 5, null],
    [false, 9, null],
  ]);
  // No cell stands in column 9, yet the problem is told, for it belongs to the whole row.
  assert.match(cellAt(text, scan, 4, 9).problem ?? '', /without cell addresses/);
  for (const row of [5, 6]) assert.match(cellAt(text, scan, row, 9).problem ?? '', /with a cell twice, out of order/);
});

test('a note keeps its line breaks as Excel writes them', () => {
  assert.equal(noteText('a\nb', '', 'x:'), '<x:text><x:r><x:t>a\r\nb</x:t></x:r></x:text>');
  // A lone carriage return is a line break too, and at the end of the words it calls for
  // xml:space.
  assert.match(noteText('a\r'), /^<text><r><rPr><b\/>.*<t xml:space="preserve">a\r\n<\/t>/s);
});

test('a new sheet takes the form of another and nothing of its own', () => {
  const MARKUP = 'http://schemas.openxmlformats.org/markup-compatibility/2006';
  // The comment, the uid, the sheetPr and the rows are what the new sheet must not inherit.
  const source = (format: string, ignorable = ' mc:Ignorable="x14ac xr"') =>
    `<?xml version="1.0"?>\r\n<!-- made --><worksheet xmlns="m" xr:uid="{1}" xmlns:x14ac="a" xmlns:mc="${MARKUP}"${ignorable}><sheetPr codeName="S"/>` +
    `<sheetFormatPr ${format}/><sheetData><row r="1"/></sheetData></worksheet>`;
  const blank = (format: string, ignorable = ' mc:Ignorable="x14ac xr"') =>
    `<?xml version="1.0"?>\r\n<worksheet xmlns="m" xmlns:x14ac="a" xmlns:mc="${MARKUP}"${ignorable}><dimension ref="A1"/>` +
    `<sheetViews><sheetView workbookViewId="0"/></sheetViews>${format}<sheetData/>` +
    '<pageMargins left="0.7" right="0.7" top="0.75" bottom="0.75" header="0.3" footer="0.3"/></worksheet>';
  const format = 'defaultRowHeight="15" x14ac:dyDescent="0.25"';
  assert.deepEqual(blankSheet(source(format)), { text: blank(`<sheetFormatPr ${format}/>`), saysHeight: true });
  // A prefixed attribute is kept only while the root declares its prefix ignorable.
  assert.equal(blankSheet(source(format, ''))?.text, blank('<sheetFormatPr defaultRowHeight="15"/>', ''));
  const others =
    'defaultRowHeight="12.8" customHeight="false" zeroHeight="false" outlineLevelRow="2" defaultColWidth="9"';
  assert.equal(blankSheet(source(others))?.text, blank('<sheetFormatPr defaultRowHeight="12.8"/>'));
  // A height set by hand, or none at all, drops the whole sheetFormatPr.
  for (const own of ['defaultRowHeight="20" customHeight="1"', 'baseColWidth="8"']) {
    assert.deepEqual(blankSheet(source(own)), { text: blank(''), saysHeight: false });
  }
  assert.equal(blankSheet('<x:worksheet><x:sheetData/></x:worksheet>'), null);
});

test('one sheet is marked as the tab in front', () => {
  const view = (attrs: string) => `<worksheet><sheetViews><sheetView${attrs}/></sheetViews><sheetData/></worksheet>`;
  assert.equal(selectTab(view(' workbookViewId="0"')), view(' tabSelected="1" workbookViewId="0"'));
  // A mark already there is changed in place and keeps its quotes.
  assert.equal(selectTab(view(` zoomScale="80" tabSelected='0'`)), view(` zoomScale="80" tabSelected='1'`));
  assert.equal(unselectTab(view(` zoomScale="80" tabSelected='1'`)), view(' zoomScale="80"'));
  assert.equal(selectTab(sheet('')), sheet(''));
});
