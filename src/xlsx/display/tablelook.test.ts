/*
 * Checks which font, fill and borders a table style gives to single cells, for built-in styles and
 * for ones a workbook defines. The helpers supply a theme and a small table, and each test changes
 * just the settings it needs before asking for looks by row and column.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyTint } from '../read/looks.ts';
import { readDxfs } from './rules/index.ts';
import { customStyles, tableLooks, tableSettings } from './tablelook.ts';
import type { StyledTable, TableContext } from './types.ts';

const theme = {
  colors: [
    'FFFFFF',
    '000000',
    'E7E6E6',
    '44546A',
    '4472C4',
    'ED7D31',
    'A5A5A5',
    'FFC000',
    '5B9BD5',
    '70AD47',
    null,
    null,
  ],
  majorFont: null,
  minorFont: null,
  lineWidths: [],
};
/**
 * The same text feeds both readers, because a style element's `dxfId` is a position in the list
 * that `readDxfs` returns.
 */
const context = (styles = ''): TableContext => ({
  theme,
  indexed: null,
  custom: customStyles(styles, readDxfs(styles, { theme, indexed: null })),
});

/** B2:D7: a header, four rows and a totals row. */
const table = (change: Partial<StyledTable> = {}): StyledTable => ({
  area: { top: 2, left: 2, bottom: 7, right: 4 },
  headerRows: 1,
  totalsRows: 1,
  style: 'TableStyleMedium2',
  showFirstColumn: false,
  showLastColumn: false,
  showRowStripes: true,
  showColumnStripes: false,
  ...change,
});

test('one of the built-in styles over a table with a header and totals', () => {
  const looks = tableLooks(table(), context())!;
  const pale = applyTint('4472C4', 0.7999816888943144);
  const soft = { width: 1, line: 'solid', color: applyTint('4472C4', 0.3999755851924192) };
  assert.deepEqual(looks.look(2, 2), {
    font: { bold: true, color: '#FFFFFF' },
    fill: '#4472C4',
    border: { left: soft, top: soft, bottom: soft },
  });
  // Stripes are one row each and counted from the first body row, so rows 3 and 5 take the pale
  // fill, while 4 and 6 have none.
  assert.deepEqual(
    [3, 4, 5, 6].map(row => looks.look(row, 3)?.fill),
    [pale, undefined, pale, undefined],
  );
  // The totals row's double line is drawn on the edge it shares with the last row.
  assert.equal(looks.look(6, 3)?.border.bottom, undefined);
  assert.deepEqual(looks.look(7, 3)?.border.top, { width: 3, line: 'double', color: '#4472C4' });
  // Row 8 is just below the area, which gives null, not an empty look.
  assert.equal(looks.look(8, 3), null);
  assert.equal(tableLooks(table({ style: 'No such style' }), context()), null);
  assert.equal(tableLooks(table({ style: null }), context()), null);
});

test('every built-in style draws a table', () => {
  const families = { Light: 21, Medium: 28, Dark: 11 };
  for (const [family, count] of Object.entries(families)) {
    for (let place = 1; place <= count; place++) {
      const looks = tableLooks(table({ style: `TableStyle${family}${place}`, showLastColumn: true }), context());
      // Row 2 is the header, 4 a body row and 7 the totals. A style that is not found would give
      // undefined for all three and fail the comparisons, so the optional call hides nothing.
      const [header, body, totals] = [2, 4, 7].map(row => looks?.look(row, 2));
      assert.notDeepEqual(header, body, `${family}${place}`);
      assert.notDeepEqual(totals, body, `${family}${place}`);
    }
  }
});

test("a workbook's own style: bands of its sizes, fills taken away and left", () => {
  const fill = (inner: string): string => `<dxf><fill>${inner}</fill></dxf>`;
  // The formats are 0 for a fill, 1 for no fill and 2 for bold. The header points at 77, which
  // does not exist, so that part is skipped.
  const styles =
    `<styleSheet><dxfs>${fill('<patternFill><bgColor rgb="FF112233"/></patternFill>')}` +
    `${fill('<patternFill patternType="none"/>')}<dxf><font><b/></font></dxf></dxfs>` +
    '<tableStyles><tableStyle name="Own"><tableStyleElement type="firstRowStripe" size="2" dxfId="0"/>' +
    '<tableStyleElement type="firstColumn" dxfId="1"/><tableStyleElement type="lastColumn" dxfId="2"/>' +
    '<tableStyleElement type="headerRow" dxfId="77"/></tableStyle></tableStyles></styleSheet>';
  const area = { top: 2, left: 2, bottom: 14, right: 4 };
  const own = table({ area, style: 'Own', showFirstColumn: true, showLastColumn: true });
  const looks = tableLooks(own, context(styles))!;
  // The body is rows 3 to 13, long enough that rows 8 to 11 reuse the looks kept for rows 5 to 7.
  // A wrong period in that reuse would show up here.
  const body = Array.from({ length: 11 }, (_, at) => at);
  const fills = (col: number): unknown => body.map(at => looks.look(3 + at, col)?.fill);
  // The first stripe is two rows high and the second, not defined, counts as one. The pattern
  // therefore repeats every three rows, with the third left unfilled.
  assert.deepEqual(
    fills(3),
    body.map(at => (at % 3 === 2 ? undefined : '#112233')),
  );
  // The first column is laid after the stripes and its fill of `none` takes theirs away, giving
  // null. Undefined would mean that no part spoke of a fill.
  assert.deepEqual(
    fills(2),
    body.map(() => null),
  );
  // The last column's format sets only bold, so the stripe's fill under it stays.
  assert.deepEqual(looks.look(3, 4), { font: { bold: true }, fill: '#112233', border: {} });
});

test('settings are read from the table part', () => {
  // The tag is found despite its prefix, both `true` and `0` are understood as flags, and flags
  // that are absent read as false.
  assert.deepEqual(
    tableSettings('<table><x:tableStyleInfo name="S" showRowStripes="true" showLastColumn="0"/></table>'),
    {
      style: 'S',
      showFirstColumn: false,
      showLastColumn: false,
      showRowStripes: true,
      showColumnStripes: false,
    },
  );
  assert.equal(tableSettings('<table/>').style, null);
});
