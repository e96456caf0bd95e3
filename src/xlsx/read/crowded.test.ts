import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bookBytes } from '../../../test/package.ts';
import { openWorkbook } from './workbook.ts';

const row = '<row r="1"><c r="A1"><v>1</v></c></row>';
const sheet = (cells: string, after = ''): string => `<worksheet><sheetData>${cells}</sheetData>${after}</worksheet>`;

/** Some letters that do not repeat: a part that shrinks to nearly nothing is refused for that. */
const noise = (i: number): string => ((i * 2_654_435_761) % 4_294_967_296).toString(36);

const links = (count: number, name = 'hyperlink'): string =>
  Array.from({ length: count }, (_, i) => `<${name} ref="B2" tooltip="${noise(i)}"/>`).join('');

test('a workbook that lists more beside its cells than any person makes is refused by its numbers', () => {
  const LINKS = '66,000 links in one place';
  const wide = new Uint8Array(Buffer.from(`\ufeff${sheet(row, links(66_001))}`, 'utf16le'));
  const blocks = Array.from({ length: 100_000 }, (_, i) => `${'ABC'[i % 3]}${i + 1}`).join(' ');
  const cases: readonly (readonly [what: string, sheet: string | Uint8Array, refused: string | null])[] = [
    ['as many links as Excel takes', sheet(row, links(65_530)), null],
    ['more', sheet(row, links(66_001)), LINKS],
    ['with a prefix', sheet(row, links(66_001, 'x:hyperlink')), LINKS],
    ['in the other encoding', wide, LINKS],
    ['behind an empty cell table', `<worksheet><sheetData/>${links(66_001)}</worksheet>`, LINKS],
    [
      'in one tag',
      sheet(row, `<conditionalFormatting sqref="${blocks}"/>`),
      '500,000 letters for a single rule or link',
    ],
    ['among the cells, where nobody looks for them', sheet(`<row r="1">${links(66_001)}</row>`), null],
  ];
  for (const [what, markup, refused] of cases) {
    const parts = { 'xl/worksheets/sheet1.xml': markup };
    const book = openWorkbook(bookBytes({ sheets: { Main: '' }, parts }));
    const why = `This workbook lists more than ${refused}, which no usual workbook does, so it is not opened. The copy on disk has not been changed.`;
    assert.deepEqual(book.ok ? null : [book.code, book.why], refused === null ? null : ['CROWDED', why], what);
  }
});
