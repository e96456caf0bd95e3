import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hasRoom } from '../numbers/numfmt.ts';
import { deviceDigit, dpiOf } from '../read/digits.ts';
import { colPx, storedOf } from '../read/geometry.ts';
import { cellWidth, roomFor, widthModel } from './fit.ts';
import { measured, riseFall, rowHeight, variantOf } from './heights.ts';
import { fittedPx, likelyPx, slantPx, wholeWidth, wrapLines } from './textwidth.ts';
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
    assert.equal(hasRoom(text, cellWidth(px, { sizePt })), fits, text);
  }
  // A column of the usual width has room for nine characters of a date on every screen.
  for (const dpr of [1, 1.25, 1.5]) {
    const width = cellWidth(64, { dpr, font: 'Calibri' });
    assert.deepEqual([hasRoom('10/1/2015', width), hasRoom('10/10/2015', width)], [true, false]);
  }
  // Columns that Excel fits on one screen show their values on every other.
  for (const name of ['Calibri', 'Aptos Narrow']) {
    for (const [fitted, shown] of [1, 1.25, 1.5, 2].flatMap(one => [1, 1.25, 1.5, 2].map(other => [one, other]))) {
      for (const text of ['$1,234.56', '12/25/2026', '12.50%', '(1,000)', '25-Dec-2026 10:30']) {
        const own = { name, size: 11 };
        const width = storedOf(fittedPx(text, font({ name }), { dpr: fitted! })!, deviceDigit(fitted, own));
        const room = cellWidth(colPx(width, shown, own), { dpr: shown, font: name });
        assert.equal(hasRoom(text, room), true, `${text} in ${name}, fitted at ${fitted}, at ${shown}`);
      }
    }
  }
  // A per cent sign is as wide as the font says: in Calibri there is room where Aptos Narrow has none.
  const half = (name: string): boolean => hasRoom('12.5%', cellWidth(39, { font: name }));
  assert.deepEqual([half('Calibri'), half('Aptos Narrow')], [true, false]);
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
    ['Calibri', 11, 2, 15],
    ['Calibri', 12, 0.75, 6],
    ['Aptos Narrow', 11, 1.25, 9],
    ['Arial', 8, 1, 6],
    ['Arial', 10, 0.75, 6],
    ['Arial', 10, 1, 7],
    ['Arial', 10, 1.25, 9],
    ['Arial', 10, 1.5, 11],
    ['Courier', 10, 1, 8],
    ['Arial', 11, 1, 8],
    ['Times New Roman', 10, 0.75, 5],
    ['Times New Roman', 11, 1.25, 9],
    ['Times New Roman', 12, 1, 8],
    ['Times New Roman', 12, 1.5, 12],
    ['Segoe UI', 11, 1.25, 10],
    // Not on the computers that saved them.
    ['Arial Rounded', 16, 1, 12],
    ['Czcionka tekstu podstawowego', 11, 1.25, 10],
  ] as const;
  for (const [name, size, scale, digit] of stored) {
    assert.equal(deviceDigit(scale, { name, size }), digit, `${name} ${size} at ${scale}`);
  }
  assert.equal(deviceDigit(), 7);
});

test('columns are fitted to texts of known width', () => {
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
    ['a "word"', 72 + 9],
    ['naïve Łódź', fittedPx('naive Lodz', font())],
    ['Ωmega', null],
    ['12', 20 + 7 + 2, { name: 'Calibri', size: 10 }],
    ['12', 24 + 7 + 2, { size: 12 }],
    ['12', null, { size: 12 }, 1],
    ['12', null, { name: 'Verdana' }],
    ['12', null, { vertAlign: 'baseline' }],
    ['12', 14 + 5 + 2, {}, 1],
    ['12', 26 + 9 + 2, {}, 1.75],
  ];
  for (const [text, px, look, dpr] of fitted) {
    assert.equal(fittedPx(text, font(look), dpr === undefined ? {} : { dpr }), px, text);
  }
  assert.equal(slantPx('12345678', font(), 29), Math.ceil(117 * Math.SQRT1_2 + 4.5));
  assert.equal(slantPx('1', font({ italic: true }), 29), null);
});

type Widths = Readonly<Record<string, Readonly<Record<string, Readonly<Record<string, string>>>>>>;

/** Calibri's characters by their width, at two sizes in pixels: those of 11 points at 100% and at 125%. */
const CALIBRI: Widths = {
  1: {
    plain: {
      3: " '",
      4: ',.:;I`ijl',
      5: '!()-J[]frt{}',
      6: '"/L\\csz',
      7: '#$*+0123456789<=>?EFSTYZ^_agkvxy|~',
      8: 'BCKPRXbdehnopqu',
      9: 'ADGHUV',
      10: '&NOQ',
      11: '%w',
      12: 'Mm',
      13: '@W',
    },
    bold: {
      3: ' ',
      4: "',.:;Iijl",
      5: '!()-J[]`frt{}',
      6: '/L\\csz',
      7: '"#*+<=>?EFSTZ^_agkvxy|~',
      8: '$0123456789BCKPRXYbdehnopqu',
      9: 'ADHV',
      10: 'GNOQU',
      11: '%&w',
      12: 'm',
      13: '@M',
      14: 'W',
    },
  },
  1.25: {
    plain: {
      4: " ',ijl",
      5: '().:;I`',
      6: '!-J[]frt{}',
      7: '"/\\sz',
      8: '?FLSZcgkvxy|',
      9: '#$*+0123456789<=>EKPTXY^_abdehnpqu~',
      10: 'ABCRVo',
      11: 'DGH',
      12: '&NOQU',
      13: '%w',
      14: 'm',
      15: 'M',
      16: '@W',
    },
    bold: {
      4: " 'il",
      5: ',.:;I`j',
      6: '!()-J[]frt{}',
      7: 'sz',
      8: '"/?FL\\cx',
      9: '#$*+0123456789<=>ESTYZ^_aegkvy|~',
      10: 'BCKPRXbdhnopqu',
      11: 'ADGHV',
      12: 'NOQU',
      13: '%&w',
      15: 'm',
      16: '@MW',
    },
  },
};

/** The widths of Aptos Narrow. */
const APTOS: Widths = {
  1: {
    plain: {
      3: " '",
      4: ',.:;I[]fijlt',
      5: '!"()-/Jr',
      6: 'L_vxyz',
      7: '0123456789$?EFSTYZcegks',
      8: '#*+<=>ABCKPRVX^abdhnopqu~',
      9: '&DGU',
      10: 'HNOQw',
      11: 'M',
      12: '%@Wm',
    },
    bold: {
      3: " '",
      4: ',-.:;I[]ijl',
      5: '!"()/Jfrt',
      6: '_z',
      7: '?FLTZacgksvxy',
      8: '0123456789#$*+<=>ABEKPSVXY^bdehnopqu~',
      9: '&R',
      10: 'CDGHNOQUw',
      11: 'M',
      12: '%Wm',
      13: '@',
    },
  },
  1.25: {
    plain: {
      3: " '",
      4: 'Iijl',
      5: '(),.:;J[]ft',
      6: '!"-/r',
      7: '_vxyz',
      8: '?LTZgks',
      9: '0123456789#$*+<=>EFKSXY^abcdehnopqu~',
      10: 'ABPRV',
      11: '&CDU',
      12: 'GHNOQw',
      13: 'M',
      14: '%m',
      15: '@W',
    },
    bold: {
      3: ' ',
      4: "'",
      5: ',-.:;I[]fijl',
      6: '!"()/Jrt',
      7: '_z',
      8: '?LTgksvxy',
      9: '0123456789#$*+<=>EFXYZ^acehnou~',
      10: 'ABKPRSVbdpq',
      11: '&CDU',
      12: 'GHNOQw',
      13: 'M',
      14: '%',
      15: '@Wm',
    },
  },
};

test('the usual fonts have widths of their own on each screen', () => {
  for (const [name, scales, ascii] of [
    ['Calibri', CALIBRI, 95],
    ['Aptos Narrow', APTOS, 90],
  ] as const) {
    for (const [scale, looks] of Object.entries(scales)) {
      for (const [look, widths] of Object.entries(looks)) {
        const own = font({ name, bold: look === 'bold' });
        const dpr = Number(scale);
        for (const [width, chars] of Object.entries(widths)) {
          for (const char of chars)
            assert.equal(wholeWidth(char, own, { dpr }), Number(width), `${name} ${look} ${char}`);
        }
        assert.equal(wholeWidth('él', own, { dpr }), wholeWidth('el', own, { dpr }));
        assert.equal(Object.values(widths).join('').length, ascii);
        assert.equal(wholeWidth('£€', own, { dpr }), 2 * wholeWidth('$', own, { dpr })!);
      }
    }
  }
  // Twenty digits and what a column has beside them, at 150% and 200%; larger headings, which are bold.
  const digits = '0123456789'.repeat(2);
  for (const [look, dpr, px] of [
    [{}, 1.5, 220 + 7 + 5],
    [{}, 2, 300 + 9 + 5],
    [{ size: 12, bold: true }, 1, 160 + 5 + 5],
    [{ size: 14, bold: true }, 1, 200 + 7 + 5],
  ] as const) {
    assert.equal(fittedPx(digits, font({ name: 'Calibri', ...look }), { dpr }), px, JSON.stringify([look, dpr]));
  }
  // The same pixels on another screen; no other size, and nothing slanted.
  const small = font({ name: 'Calibri', size: 9 });
  assert.equal(wholeWidth('Total', small, { dpr: 1.5 }), wholeWidth('Total', font({ name: 'Calibri' }), { dpr: 1.25 }));
  for (const look of [{ size: 12 }, { italic: true }, { vertAlign: 'superscript' }]) {
    assert.equal(fittedPx('12', font({ name: 'Calibri', ...look }), { dpr: 1 }), null);
  }
});

test('a column for a text of unknown width is rather wider than Excel would make it', () => {
  // What Excel fitted in real workbooks.
  for (const [text, px, look, dpr] of [
    ['Human Resources', 170, { name: 'Times New Roman', size: 13 }, 1.25],
    ['Windows Assembled', 215, { name: 'Times New Roman', size: 14, bold: true }, 1.25],
    ['Student 10', 85, { name: 'Arial', size: 10 }, 1.25],
    ['growth for equity share', 160, { name: 'Arial', size: 11 }, 1],
    ['Bananas', 85, { name: 'Verdana', size: 11 }, 1.25],
    ['Regression Statistics', 126, { name: 'Calibri', italic: true }, 1],
  ] as const) {
    const likely = likelyPx([{ text, font: font(look) }], { dpr, unit: deviceDigit(dpr) });
    assert.ok(likely >= px && likely <= px * 1.1 + 12, `${text}: ${likely}, Excel has ${px}`);
  }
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
  // Calibri has room for a line up to seven pixels less than its column at 100%, and nine less at 125%.
  for (const [dpr, digit, beside] of [
    [1, 7, 7],
    [1.25, 9, 9],
  ] as const) {
    const lines = (words: string, px: number) => wrapLines(words, px, font({ name: 'Calibri' }), { dpr })?.lines;
    const words = 10 * digit + wholeWidth(' ', font({ name: 'Calibri' }), { dpr })!;
    assert.equal(lines('12345 67890', words + beside), 1);
    assert.equal(lines('12345 67890', words + beside - 1), 2);
    assert.equal(lines('12345 67890   ', words + beside), 1, 'spaces at the end hang over');
  }
  assert.equal(wrapLines('a\\b', 96, font()), null);
});

test('text rises and falls as measured, and by the same rule on other screens', () => {
  const cases: readonly (readonly [pair: readonly [number, number] | null, font?: Partial<TextFont>, dpr?: number])[] =
    [
      [[22, 7]],
      [[15, 5], {}, 1],
      // Worked out for the screen, not scaled: each would be a pixel off.
      [[23, 7], { name: 'Calibri', size: 14 }, 1.25],
      [[21, 6], { name: 'Times New Roman', size: 16 }, 1],
      [[15, 5], { name: 'Calibri' }, 1],
      [[18, 6], { name: 'Calibri' }, 1.25],
      // Rows that Excel fitted are higher there.
      [[20, 5], { name: 'Arial', size: 15 }, 1],
      [null, { name: 'Arial', size: 16 }, 1],
      [null, { name: 'Arial', size: 24 }, 1.25],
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
    // No row is higher.
    [{ tall: [870] }, 409.5, '0.35'],
    [{ tall: [870] }, 409.2, '0.35', 120],
    // As in every workbook that Excel saved on such a screen.
    [{ rises: [15], falls: [5] }, 15, '0.25', 96],
    [{ rises: [18], falls: [6] }, 14.4, '0.3', 120],
  ];
  for (const [change, ht, dyText, dpi] of cases) {
    const fit = rowHeight(row(change), dpi === undefined ? {} : { dpi });
    assert.deepEqual([fit.ht, fit.dyText], [ht, dyText], JSON.stringify(change));
  }
  assert.equal(dpiOf(1.25), 120);
});
