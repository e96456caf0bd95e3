/** Files of a few kilobytes that say very much of one thing: each is opened and drawn in the time a person waits. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bookBytes } from '../../../test/package.ts';
import { colName } from '../../xlsx/read/view.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import { prepare, sheetRows, sheetView } from './index.ts';
import { reachOn } from './reach.ts';

const FORMATS = ['', 'wrapText="1"', 'textRotation="5"'].map(align => `<xf><alignment ${align}/></xf>`);

const times = (count: number, make: (at: number) => string): string =>
  Array.from({ length: count }, (_, at) => make(at + 1)).join('');

/** Cells down some columns that all hold the first of the shared texts. */
const cells = (rows: number, columns: number, format: (row: number) => number): string =>
  times(rows, row => {
    const each = times(columns, col => `<c r="${colName(col)}${row}" s="${format(row)}" t="s"><v>0</v></c>`);
    return `<row r="${row}">${each}</row>`;
  });

type Heavy = { readonly rows: string; readonly text: string; readonly after?: string; readonly formats?: number };

const words = (text: string): string => `<t xml:space="preserve">${text}</t>`;

const HEAVY: { readonly [what: string]: Heavy } = {
  'a text of 32,700 looks in 2,600 cells': {
    rows: cells(100, 26, () => 0),
    text: '<r><t>a</t></r><r><rPr><b/></rPr><t>b</t></r>'.repeat(16_350),
  },
  'a text of 32,400 letters wrapped in 25,000 cells': {
    rows: cells(25_000, 1, () => 1),
    text: words('word and '.repeat(3600)),
  },
  'the same in as many formats': {
    rows: cells(25_000, 1, row => row + 2),
    text: words('word and '.repeat(3600)),
    formats: 25_000,
  },
  'one long word turned in 25,000 cells': { rows: cells(25_000, 1, () => 2), text: words('word'.repeat(8100)) },
  'a colour scale over 25,000 blocks': {
    rows: cells(25_000, 1, () => 0),
    text: words('word'),
    after: `<conditionalFormatting sqref="${times(25_000, row => `A${row} `)}"><cfRule type="colorScale" priority="1"><colorScale><cfvo type="min"/><cfvo type="max"/><color rgb="FFF8696B"/><color rgb="FF63BE7B"/></colorScale></cfRule></conditionalFormatting>`,
  },
  'colour rules on 25,000 rows under 100,000 others': {
    rows: cells(100_000, 1, () => 0),
    text: words('word'),
    after: times(
      25_000,
      row =>
        `<conditionalFormatting sqref="C${100_000 + row}"><cfRule type="cellIs" dxfId="0" priority="${row}" operator="equal"><formula>5</formula></cfRule></conditionalFormatting>`,
    ),
  },
  'wrapped cells beside 25,000 joined ones': {
    rows: cells(25_000, 1, () => 1),
    text: words('word'),
    after: `<mergeCells>${times(25_000, row => `<mergeCell ref="C${row}:D${row}"/>`)}</mergeCells>`,
  },
};

test('a small file that says very much is shown in the time a person waits', () => {
  for (const [what, { rows, text, after = '', formats = 0 }] of Object.entries(HEAVY)) {
    const book = openWorkbook(
      bookBytes({
        sheets: {
          A: `<worksheet><sheetFormatPr defaultRowHeight="15"/><sheetData>${rows}</sheetData>${after}</worksheet>`,
        },
        parts: {
          'xl/styles.xml': `<styleSheet><fonts><font><sz val="11"/><name val="Calibri"/></font></fonts><fills><fill/></fills><borders><border/></borders><cellXfs>${FORMATS.join('')}${FORMATS[1]!.repeat(formats)}</cellXfs></styleSheet>`,
          'xl/sharedStrings.xml': `<sst><si>${text}</si></sst>`,
        },
        relates: [
          ['styles', 'styles.xml'],
          ['sharedStrings', 'sharedStrings.xml'],
        ],
      }),
    );
    assert.ok(book.ok);
    const before = process.threadCpuUsage();
    const view = prepare(book);
    assert.ok(sheetView(view, 0, 1).ok);
    assert.ok(sheetRows(view, 0, 1, 200).length > 0);
    assert.ok(reachOn(view, 0, [], col => col * 64).extent);
    const ms = process.threadCpuUsage(before).user / 1000;
    assert.ok(ms < 2000, `${what} took ${Math.round(ms)} ms`);
  }
});
