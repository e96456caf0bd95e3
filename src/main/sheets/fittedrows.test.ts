/*
 * Builds one-sheet workbooks in memory, opens and prepares them as the app would, and checks the
 * row heights in the resulting layout. Each case varies the row's markup, its style or the sheet's
 * settings, so that a wrapped text either makes its row higher or leaves it alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bookBytes } from '../../../test/package.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import { prepare, sheetView } from './index.ts';

/**
 * Format 0 is plain and format 1 wraps; only cells with the latter can make a row higher here.
 */
const STYLES = `<styleSheet><fonts><font><sz val="11"/><name val="Calibri"/></font></fonts><fills><fill/></fills><borders><border/></borders>
<cellXfs><xf/><xf applyAlignment="1"><alignment wrapText="1"/></xf></cellXfs></styleSheet>`;

/** The heights, in lines of text, of the rows that are not of the usual one. */
function heights(rows: string, { format = '', after = '' } = {}): Record<number, number> {
  const sheet = `<worksheet><sheetFormatPr defaultRowHeight="15"${format}/><sheetData>${rows}</sheetData>${after}</worksheet>`;
  const book = openWorkbook(
    bookBytes({ sheets: { A: sheet }, parts: { 'xl/styles.xml': STYLES }, relates: [['styles', 'styles.xml']] }),
  );
  assert.ok(book.ok);
  const view = sheetView(prepare(book), 0, 1);
  assert.ok(view.ok);
  // The default of 15 points is 20 pixels, so dividing by 20 counts usual rows; rounding absorbs
  // small differences in font measurements.
  return Object.fromEntries(view.layout.rows.map(([row, px]) => [row, Math.round(px / 20)]));
}

/**
 * `own` is spliced in directly after the quote, so it must begin with a space.
 */
const row = (n: number, text: string, own = '', s = 1): string =>
  `<row r="${n}"${own}><c r="A${n}" s="${s}" t="inlineStr"><is><t>${text}</t></is></c></row>`;

test('a row whose wrapped text was never fitted shows all of its lines', () => {
  const words = 'Monthly totals for every region';
  const rows = [row(1, 'one'), row(2, 'one\ntwo\nthree'), row(3, words), row(4, words, '', 0)].join('');
  // Row 1 wraps but needs one line, and row 4 does not wrap, so neither is listed.
  assert.deepEqual(heights(rows), { 2: 3, 3: 4 });
  const listed = heights(rows, { format: ' zeroHeight="1"' });
  assert.deepEqual(listed, { 1: 1, 2: 3, 3: 4, 4: 1 }, 'where only those show that are listed');
});

test('a row stays as high as the file has it where Excel fitted it, or nothing would', () => {
  assert.deepEqual(heights(row(1, 'one\ntwo', ' x14ac:dyDescent="0.25"')), {}, 'written by Excel');
  // 60 points are 80 pixels, hence 4, although the text has two lines.
  assert.deepEqual(heights(row(1, 'one\ntwo', ' ht="60"')), { 1: 4 }, 'a height of its own');
  assert.deepEqual(heights(row(1, 'one\ntwo'), { format: ' customHeight="1"' }), {}, 'a usual height set by hand');
  const joined = '<mergeCells><mergeCell ref="A1:B1"/></mergeCells>';
  assert.deepEqual(heights(row(1, 'one\ntwo'), { after: joined }), {}, 'joined cells');
});
