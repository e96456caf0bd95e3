import assert from 'node:assert/strict';
import { test } from 'node:test';
import { digitWidth } from './digits.ts';
import { cellWidth, roomFor, widthModel } from './fit.ts';
import { dpiOf, measured, riseFall, rowHeight, variantOf } from './heights.ts';
import { extent, fittedPx, slantPx, tableFor, wholeWidth, wrapLines } from './textwidth.ts';
import type { RowMetrics, TextFont } from './types.ts';

const font = (change: Partial<TextFont> = {}): TextFont => ({
  name: 'Aptos Narrow',
  size: 11,
  bold: false,
  italic: false,
  vertAlign: null,
  ...change,
});

test('a cell has room for as many digits as Excel draws there', () => {
  const wide = cellWidth(64, { dpr: 1.5 });
  assert.deepEqual([wide.avail, wide.digit, wide.measure('12345678'), wide.measure('123456789')], [89, 11, 88, 99]);
  assert.equal(widthModel().digit, 7);
  assert.ok(Math.abs(roomFor(64) - (59 + 1 / 3)) < 1e-9);
  assert.equal(cellWidth(64, { dpr: 1.5, sizePt: 22 }).digit, 22);
  // Dates in columns that Excel fitted to them on a screen of 125%; a longer one does not fit.
  for (const [text, px, sizePt, fits] of [
    ['12/27/2017', 85, 13, true],
    ['10/14/2021', 131, 20, true],
    ['Saturday, February 01, 2020', 165, 11, true],
    ['Sunday, January 05, 2025', 133, 11, false],
  ] as const) {
    const { avail, measure } = cellWidth(px, { sizePt });
    assert.equal(measure(text) <= avail, fits, text);
  }
  // A per cent sign is as wide as the font says: in Calibri there is room where Aptos Narrow has none.
  const half = (name: string): boolean => {
    const { avail, measure } = cellWidth(40, { font: name });
    return measure('12.5%') <= avail;
  };
  assert.deepEqual([half('Calibri'), half('Aptos Narrow')], [true, false]);
  // Characters nobody measured count as digits, one for each code point.
  assert.equal(wide.measure('é"😀'), 33);
});

test('column widths count in the digits that Excel stored them in', () => {
  // What the widths in real workbooks are whole pixels of, on screens of 72 to 168 dots an inch.
  const stored = [
    ['Calibri', 11, 1, 7],
    ['Calibri', 11, 0.75, 6],
    ['Calibri', 11, 1.25, 9],
    ['Calibri', 11, 1.5, 11],
    ['Calibri', 11, 1.75, 13],
    ['Calibri', 20, 1.25, 17],
    ['Aptos Narrow', 11, 1, 7],
    ['Aptos Narrow', 11, 1.5, 11],
    ['Arial', 10, 0.75, 6],
    ['Arial', 10, 1.5, 11],
    ['Courier', 10, 1, 8],
    ['Times New Roman', 10, 0.75, 5],
    ['Segoe UI', 11, 1.25, 10],
    // Not on the computers that saved them.
    ['Arial Rounded', 16, 1, 12],
    ['Czcionka tekstu podstawowego', 11, 1.25, 10],
  ] as const;
  for (const [name, size, scale, digit] of stored) {
    assert.equal(Math.round(digitWidth({ name, size }) * scale), digit, `${name} ${size} at ${scale}`);
  }
  assert.equal(Math.round(digitWidth(null)), 7);
});

test('columns are fitted to measured texts and to nothing else', () => {
  const text = 'Monthly totals for every region and product';
  assert.equal(wholeWidth(text, font()), 373);
  const fitted: readonly (readonly [text: string, px: number | null, font?: Partial<TextFont>, dpr?: number])[] = [
    ['', 9],
    ['12345678', 97],
    ['1234567$m +', 129],
    ['12345678901', 121 + 9],
    ['123456789012', 132 + 9 + 1],
    ['1234567890123456', 176 + 9 + 2],
    ['123. ', 60, { italic: true }],
    ['a "word"', null],
    ['naïve Łódź', fittedPx('naive Lodz', font())],
    ['Ωmega', null],
    ['12', null, { name: 'Calibri' }],
    ['12', null, { size: 12 }],
    ['12', null, { vertAlign: 'baseline' }],
    ['12', null, {}, 1],
  ];
  for (const [text, px, look, dpr] of fitted) {
    assert.equal(fittedPx(text, font(look), dpr === undefined ? {} : { dpr }), px, text);
  }
  assert.ok(Math.abs(extent('12', font())! - 22.49766) < 1e-9);
  assert.equal(tableFor(font({ bold: true, italic: true }))?.padding, 14.747);
  assert.equal(slantPx('12345678', font(), 29), Math.ceil(117 * Math.SQRT1_2 + 4.5));
  assert.equal(slantPx('1', font({ italic: true }), 29), null);
});

test('text wraps onto as many lines as in Excel', () => {
  const text = 'Monthly totals for every region and product';
  const cases: readonly (readonly [text: string, px: number, lines: number, edge: boolean])[] = [
    [text, 96, 6, false],
    [text, 150, 3, false],
    [text, 250, 2, false],
    [text, 382, 1, true],
    [text, 383, 1, false],
    ['Unbreakableword', 50, 5, false],
    ['', 100, 1, false],
    ['1\r\n\n2', 100, 3, false],
  ];
  for (const [words, px, lines, edge] of cases) {
    assert.deepEqual(wrapLines(words, px, font()), { lines, edge }, `${words} in ${px}`);
  }
  assert.equal(wrapLines(text, 96, font({ italic: true })), null);
  assert.equal(wrapLines('a\\b', 96, font()), null);
});

test('text rises and falls as measured, scaled to the screen', () => {
  const cases: readonly (readonly [pair: readonly [number, number] | null, font?: Partial<TextFont>, dpr?: number])[] =
    [
      [[22, 7]],
      [[15, 5], {}, 1],
      [[18, 6], {}, 1.25],
      [[26, 7], { vertAlign: 'superscript' }],
      [[24, 9], { vertAlign: 'subscript' }],
      [[22, 7], { vertAlign: 'baseline' }],
      [[21, 7], { size: 10.5 }],
      [[145, 42], { size: 72 }],
      [[24, 7], { name: 'Calibri', size: 12 }],
      [[22, 7], { name: 'Arial', italic: true }],
      [null, { size: 10.75 }],
      [null, { name: 'Comic Sans MS' }],
      [null, { name: 'toString' }],
      [null, { name: null }],
      // Rows in it that Excel fitted are three pixels higher than the other fonts' rule has them.
      [null, { name: 'Segoe UI' }],
    ];
  for (const [pair, look, dpr] of cases) {
    assert.deepEqual(riseFall(font(look), dpr === undefined ? {} : { dpr }), pair, JSON.stringify(look));
  }
  assert.equal(variantOf({ bold: true, italic: true, vertAlign: 'subscript' }), 'bolditalic-sub');
  const { fonts, sizes } = measured();
  assert.equal(fonts[0], 'Aptos Narrow');
  assert.deepEqual([sizes.length, ...sizes.slice(3, 7)], [34, 9, 10, 10.5, 11]);
});

test('a row is as high as its texts and heavy lines', () => {
  const row = (change: Partial<RowMetrics>): RowMetrics => ({
    rises: [22, 15],
    falls: [7, 5],
    top: false,
    bottom: false,
    tall: [],
    ...change,
  });
  const cases: readonly (readonly [change: Partial<RowMetrics>, ht: number, dyText: string, dpi?: number])[] = [
    [{}, 14.5, '0.35'],
    [{ bottom: true }, 15, '0.4'],
    [{ top: true, bottom: true }, 15.5, '0.4'],
    [{ top: true, bottom: true, tall: [40] }, 21, '0.4'],
    [{ falls: [11] }, 16.5, '0.55000000000000004'],
    [{ falls: [43] }, 32.5, '2.15'],
    [{ rises: [15], falls: [5] }, 15, '0.375', 96],
  ];
  for (const [change, ht, dyText, dpi] of cases) {
    const fit = rowHeight(row(change), dpi === undefined ? {} : { dpi });
    assert.deepEqual([fit.ht, fit.dyText], [ht, dyText], JSON.stringify(change));
  }
  assert.equal(dpiOf(1.25), 120);
});
