import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  colPx,
  columnChars,
  defaultChars,
  defaultColPx,
  defaultStoredWidth,
  extent,
  rowPx,
  sheetLayout,
  storedWidth,
} from './geometry.ts';
import { scanSheet } from './sheet.ts';

const calibri = { name: 'Calibri', size: 11 };

test('stored widths and pixels', () => {
  assert.deepEqual([colPx(9.140625), colPx(8.7109375), colPx(10), colPx(null)], [64, 61, 70, null]);
  assert.deepEqual([defaultColPx(8), defaultColPx(null, 1.5)], [64, 64]);
  assert.deepEqual([storedWidth(8, calibri), storedWidth(12, calibri, 1.5)], [8.7109375, 12.6328125]);
  assert.deepEqual([storedWidth(256, calibri), storedWidth(0.5, calibri)], [null, null]);
  // Excel's usual width, as its Column Width box shows it, and one between two dots.
  assert.deepEqual(
    [8.43, 10.5].map(chars => columnChars(storedWidth(chars, calibri), 1, calibri)),
    [8.43, 10.57],
  );
  // What Excel's own files have as the default width, saved on screens of 100%, 125% and 150%.
  assert.deepEqual(
    [1, 1.25, 1.5].map(scale => defaultStoredWidth(8, calibri, scale)),
    [9.140625, 8.88671875, 8.7265625],
  );
  assert.equal(storedWidth(8, calibri, 2), 8.59765625);
  assert.equal(columnChars(12.6328125, 1.5), 12);
  const usual = { defaultColWidth: null, baseColWidth: 8 };
  assert.deepEqual([defaultChars(usual), defaultChars({ ...usual, defaultColWidth: 12.7109375 })], [8.43, 12]);
  assert.equal(rowPx(15), 20);
});

test('a column is as wide as its characters in the standard font of its workbook', () => {
  // Courier 10 has digits of 8 pixels, Arial Rounded 16 of 12, Calibri 20 of 17 at 125%.
  const courier = { name: 'Courier', size: 10 };
  assert.deepEqual(
    [
      colPx(9.625, 1, courier),
      colPx(8.4140625, 1, { name: 'Arial Rounded', size: 16 }),
      colPx(4.87890625, 1.25, { name: 'Calibri', size: 20 }),
    ],
    [77, 101, 83 / 1.25],
  );
  assert.deepEqual([defaultColPx(8, 1, courier), defaultColPx(8, 2, calibri)], [72, 68]);
  assert.equal(columnChars(9.625, 1, courier), 9);
  // What is written is drawn as wide as it was asked for, whatever the font and the screen.
  for (const font of [calibri, courier, { name: 'Times New Roman', size: 12 }, { name: 'Comic Sans MS', size: 9 }]) {
    for (const scale of [1, 1.1, 1.25, 1.5, 1.75, 2, 3]) {
      assert.equal(columnChars(storedWidth(12, font, scale), scale, font), 12, `${font.name} at ${scale}`);
      assert.equal(colPx(defaultStoredWidth(8, font, scale), scale, font), defaultColPx(8, scale, font));
    }
  }
  // Usual columns of ten characters, as a workbook has them that was last saved at 100%.
  assert.equal(defaultStoredWidth(10, calibri), 11.42578125);
  const sheet = scanSheet('<worksheet><cols><col min="1" max="1" width="9.625"/></cols></worksheet>');
  const layout = sheetLayout(sheet, { font: courier });
  assert.deepEqual([layout.cols, layout.defaultColPx], [[[1, 1, 77, false]], 72]);
});

test('thousands of elements over the same columns are settled, the last counting', () => {
  const cols = Array.from({ length: 300 }, (_, i) => `<col min="${(i % 3) + 1}" max="16384" width="${i + 1}"/>`);
  const sheet = scanSheet(
    `<worksheet><cols>${cols.join('')}<col min="5" max="6" hidden="1"/></cols><sheetData/></worksheet>`,
  );
  assert.deepEqual(
    sheet.cols.map(({ min, max, width, hidden }) => [min, max, width, hidden]),
    [
      [1, 1, 298, false],
      [2, 2, 299, false],
      [3, 4, 300, false],
      [5, 6, null, true],
      [7, 16384, 300, false],
    ],
  );
});

test('a sheet is laid out with only what differs from the default', () => {
  const text = `<worksheet><dimension ref="A1"/><sheetViews><sheetView showFormulas="0"><pane xSplit="2400"/></sheetView></sheetViews>
    <cols><col min="1" max="2" width="9.140625"/><col min="3" max="16385" width="10" style="2"/><col min="4" max="4" hidden="1"/></cols>
    <sheetData><row r="2" ht="15"/><row r="3" ht="30"/><row r="4" s="0" customFormat="1" hidden="1"/></sheetData><mergeCell ref="A1:E20"/></worksheet>`;
  const sheet = scanSheet(text);
  const layout = sheetLayout(sheet);
  assert.deepEqual([layout.defaultRowPx, layout.defaultColPx, layout.maxRow, layout.maxCol], [20, 64, 20, 5]);
  assert.deepEqual(layout.cols, [
    [3, 16384, 70, false],
    [4, 4, 0, true],
  ]);
  assert.deepEqual(layout.rows, [
    [3, 40, false],
    [4, 0, true],
  ]);
  assert.deepEqual([layout.colStyles, layout.rowStyles], [[[3, 16384, 2]], [[4, 0]]]);
  assert.deepEqual(layout.split, { x: 160 - 27, y: 0, first: { row: 1, col: 1 }, main: { row: 1, col: 1 } });
  assert.deepEqual(layout.widthUnit, { digit: 7, padding: 5, dpr: 1 });
  assert.deepEqual(sheetLayout(sheet, { dpr: 1.75 }).widthUnit, { digit: 13, padding: 9, dpr: 1.75 });
  assert.equal(sheetLayout(sheet, { dpr: 9 }).widthUnit?.dpr, 1);
  assert.deepEqual(extent(scanSheet('')), { maxRow: 1, maxCol: 1 });

  const formulas = sheetLayout(scanSheet(text.replace('showFormulas="0"', 'showFormulas="1"')));
  assert.deepEqual([formulas.defaultColPx, formulas.cols[0]?.[2], formulas.widthUnit], [128, 140, null]);

  // Only the rows named are shown, so those at the default height are told, too.
  const bare = text.replace('<sheetData>', '<sheetFormatPr zeroHeight="1"/><sheetData>');
  assert.deepEqual(sheetLayout(scanSheet(bare)).rows, [
    [2, 20, false],
    [3, 40, false],
    [4, 0, true],
  ]);
});
