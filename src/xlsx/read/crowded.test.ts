/*
 * Builds workbooks in memory whose lists reach or pass the limits in crowded.ts and checks what
 * opening them gives. The first test expects a refusal in its exact words, or none. The second
 * expects a workbook that opens, to read only where rules were too many, with the rules gone from
 * just the sheets concerned.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bookBytes } from '../../../test/package.ts';
import { readWorkbook } from './reader.ts';
import { openWorkbook } from './workbook.ts';

const row = '<row r="1"><c r="A1"><v>1</v></c></row>';
const sheet = (cells: string, after = ''): string => `<worksheet><sheetData>${cells}</sheetData>${after}</worksheet>`;

/** Some letters that do not repeat: a part that shrinks to nearly nothing is refused for that. */
const noise = (i: number): string => ((i * 2_654_435_761) % 4_294_967_296).toString(36);

const links = (count: number, name = 'hyperlink'): string =>
  Array.from({ length: count }, (_, i) => `<${name} ref="B2" tooltip="${noise(i)}"/>`).join('');

/**
 * A1 B2 C3 A4 and so on up to A100000: 688,894 characters with the blanks, more than the 500,000 a
 * single tag may run to.
 */
const BLOCKS = Array.from({ length: 100_000 }, (_, i) => `${'ABC'[i % 3]}${i + 1}`).join(' ');

test('a workbook that lists more beside its cells than any person makes is refused by its numbers', () => {
  const LINKS = '66,000 links in one place';
  // Starts with the bytes ff fe, by which crowdedWithRules knows that it has to decode the text
  // before it counts tags.
  const wide = new Uint8Array(Buffer.from(`\ufeff${sheet(row, links(66_001))}`, 'utf16le'));
  // The limit for links is 66,000, so 66,001 is the first number refused. After an empty cell
  // table no closing tag is found, and the whole part is counted. Links between the table's tags
  // are passed over, so that case opens.
  const cases: readonly (readonly [what: string, sheet: string | Uint8Array, refused: string | null])[] = [
    ['as many links as Excel takes', sheet(row, links(65_530)), null],
    ['more', sheet(row, links(66_001)), LINKS],
    ['with a prefix', sheet(row, links(66_001, 'x:hyperlink')), LINKS],
    ['in the other encoding', wide, LINKS],
    ['behind an empty cell table', `<worksheet><sheetData/>${links(66_001)}</worksheet>`, LINKS],
    ['in one tag', sheet(row, `<hyperlink ref="${BLOCKS}"/>`), '500,000 letters for a single link or thing'],
    ['among the cells, where nobody looks for them', sheet(`<row r="1">${links(66_001)}</row>`), null],
  ];
  for (const [what, markup, refused] of cases) {
    const parts = { 'xl/worksheets/sheet1.xml': markup };
    const book = openWorkbook(bookBytes({ sheets: { Main: '' }, parts }));
    const why = `This workbook lists more than ${refused}, which no usual workbook does, so it is not opened. The copy on disk has not been changed.`;
    assert.deepEqual(book.ok ? null : [book.code, book.why], refused === null ? null : ['CROWDED', why], what);
  }
});

test('a sheet with more rules than are gone through is shown without them, and its workbook open to read only', () => {
  const rules = (count: number, name: string): string =>
    Array.from({ length: count }, (_, i) => `<${name} sqref="A${i + 1}" prompt="${noise(i)}"/>`).join('');
  // One rule of either kind, far under the limits: the second sheet has to keep them unless the
  // stylesheet is what is crowded.
  const one = '<conditionalFormatting sqref="A1"><cfRule/></conditionalFormatting><dataValidation sqref="A1"/>';
  const styles = `<styleSheet><dxfs>${links(66_001, 'dxf')}</dxfs></styleSheet>`;
  // The numbers in unruled are the positions of sheets that lose their rules. Formats of rules
  // stand in the stylesheet that both sheets share, so 66,001 of them cost both sheets theirs.
  const cases: readonly (readonly [what: string, main: string, unruled: readonly number[], styles?: string])[] = [
    ['as many as are read', rules(30_000, 'conditionalFormatting'), []],
    ['colour rules', rules(30_001, 'conditionalFormatting'), [0]],
    ['entry rules', rules(66_001, 'dataValidation'), [0]],
    ['a rule for very many blocks', `<conditionalFormatting sqref="${BLOCKS}"/>`, [0]],
    ['formats of rules', one, [0, 1], styles],
  ];
  for (const [what, main, unruled, formats = '<styleSheet/>'] of cases) {
    const sheets = { Main: sheet(row, main), Other: sheet(row, one) };
    const book = openWorkbook(bookBytes({ sheets, parts: { 'xl/styles.xml': formats } }));
    assert.ok(book.ok, what);
    assert.equal(book.readOnly, unruled.length > 0, what);
    assert.match(book.why ?? '', unruled.length > 0 ? /^A sheet of this workbook has more colour rules/ : /^$/, what);
    const reader = readWorkbook(book);
    for (const at of [0, 1]) {
      // Both counts have to be zero on a listed sheet; on any other at least one is left.
      const { conditionalFormatting, dataValidation } = reader.sheet(at)!.counts;
      assert.equal(conditionalFormatting + dataValidation === 0, unruled.includes(at), `${what} on sheet ${at + 1}`);
    }
  }
});
