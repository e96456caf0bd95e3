/*
 * Feeds values and format codes through the drawing code and compares the outcome with the text,
 * colour or fill expected. Most tests are tables of value, code and text that `check` passes to
 * `show`; colours and fills are asserted on the record that `formatValue` returns. The later tests
 * turn to the built-in tables, the rewriting of Windows pictures, the time that huge codes take
 * and the cache of compiled codes. That cache is shared by the tests, but it depends on a code's
 * text alone, so their order does not matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fromNumber } from './decimal.ts';
import {
  BUILTIN_EN_GB,
  builtinCode,
  compile,
  EN_US,
  excelDateCode,
  formatValue,
  general,
  makeLocale,
} from './numfmt.ts';
import type { FormatOptions } from './types.ts';
import { categoryOf } from './typing.ts';

/** What a value shows: its text, or "####" for hashes. */
function show(value: unknown, code: string | null, options?: FormatOptions): string {
  const shown = formatValue(value, code, options);
  // A result with hashes has empty text, so without this mark it would pass for a cell that
  // rightly shows nothing, as 0 does in `0;-0;;@`.
  return shown.hashes ? '####' : shown.text;
}

function check(cases: readonly (readonly [unknown, string, string])[], options?: FormatOptions): void {
  for (const [value, code, expected] of cases)
    assert.equal(show(value, code, options), expected, `${value} in ${code}`);
}

const accounting = builtinCode(41);

// Rounding starts from the decimal form: 2.675 gives 2.68 although the double lies just below it.
// A result may have 255 characters: 1e254 has exactly that many, while 1e200 with its 66 commas
// comes to 267 and turns to hashes.
test('numbers in placeholders', () => {
  check([
    [2.675, '0.00', '2.68'],
    [-0.001, '0.00', '0.00'],
    [-1.5, '0.00', '-1.50'],
    [1234567.891, '#,##0.00', '1,234,567.89'],
    [1234567, '#,##0,', '1,235'],
    [1234567, '0.0,,"M"', '1.2M'],
    [5, ',0', ',5'],
    [0.5, '0%', '50%'],
    [0.125, '0.0%', '12.5%'],
    [0.5, '#.##', '.5'],
    [1, '#.##', '1.'],
    [1.5, '0.0#', '1.5'],
    [5, '??0', '  5'],
    [1.5, '0.0??', '1.5  '],
    [1234567, '000-00-00', '123-45-67'],
    [12345678, '00 00,00', '1234 5678'],
    [-1234, '_-£* #,##0_-', '- £1,234 '],
    [-5, 'x', '-x'],
    [-1, '0;0', '1'],
    [0, '0;-0;;@', ''],
    [5, '@', '5'],
    [-5, '@;0', '-5'],
    [1e254, '0', '1' + '0'.repeat(254)],
    [1e255, '0', '####'],
    [1e200, '#,##0', '####'],
  ]);
});

// Three places before the point keep the exponent a multiple of three. Rounding can move it:
// 999.96 becomes 1000.0, which is written 1.0E+3.
test('scientific numbers', () => {
  check([
    [12345, '##0.0E+0', '12.3E+3'],
    [0, '##0.0E+0', '000.0E+0'],
    [999.96, '##0.0E+0', '1.0E+3'],
    [0.0001234, '##0.0E+0', '123.4E-6'],
    [1234, '0.00E+00', '1.23E+03'],
    [-0.001234, '0.00E+00', '-1.23E-03'],
    [1234, '0.0E-0', '1.2E3'],
  ]);
});

// An empty code counts as General. Eleven digits still show whole and twelve do not, so
// 99999999999.9, which rounds up to twelve, ends as 1E+11.
test('General', () => {
  check([
    [12345678901, '', '12345678901'],
    [123456789012, '', '1.23457E+11'],
    [99999999999.9, '', '1E+11'],
    [1234.56789012345, '', '1234.56789'],
    [-1234.56789012345, '', '-1234.56789'],
    [0.00001, '', '0.00001'],
    [0.1 + 0.2, '', '0.3'],
    [1.234e-8, '', '1.234E-08'],
    [9.999999e99, '', '1E+100'],
    [1e-100, '', '1E-100'],
    [12.5, '* General"kg"', '12.5kg'],
    [-12.5, '"x"General', '-x12.5'],
    [Number.NaN, '', 'NaN'],
    [null, '', ''],
  ]);
  assert.equal(general(fromNumber(1e15), EN_US, 20), '1000000000000000');
  assert.equal(general(fromNumber(1e20), EN_US, 20), '1E+20');
  assert.equal(general(fromNumber(-1234.5678), EN_US, 8), '-1234.57');
  // The shortest spelling, 1E+10, needs five characters. Null tells the caller that this budget is
  // too small, and `formatGeneral` then tries the next smaller one.
  assert.equal(general(fromNumber(12345678901), EN_US, 4), null);
});

test('the section for a number, by sign and by condition', () => {
  check([
    [-1, '[<0]"neg";0', 'neg'],
    [5, '[<0]"neg";0', '5'],
    [-1234.5, '[>=1000]#,##0,"K";0', '-1235'],
    [12345, '[>=1000]#,##0,"K";0', '12K'],
    [0, '[>0]0;[<0]0', '####'],
    [7, '[>10]0;[>5]"mid";"low"', 'mid'],
    [1, '[>10]0;[>5]"mid";"low"', 'low'],
    [-5, '[<100]0.0;0', '5.0'],
    [1, '0\\;0', '0;1'],
    [1, '[DBNum1]0"', '1'],
  ]);
  // Of two colours the last one counts. A name with spaces inside its brackets is not taken for a
  // colour, nor is a number beyond the palette.
  const colours: [string, string | null][] = [
    ['[Red][Blue]0', '#0000FF'],
    ['[Color3]0', '#FF0000'],
    ['[color 10]0', '#008000'],
    ['[Color57]0', null],
    ['[ red ]0', null],
  ];
  for (const [code, color] of colours) assert.equal(formatValue(1, code).color, color, code);
  // Neither condition takes 0, so no section is chosen and the red of the first one must not reach
  // the hashes.
  assert.deepEqual(formatValue(0, '[>0][Red]0;[<0]0'), { text: '', color: null, fill: null, hashes: true });
});

// Truth values are drawn by the text section. The limit on length spares a section that is nothing
// but `@`: 300 characters pass there, while 254 between the two spaces of the accounting format
// make 256 and fail.
test('texts and truth values', () => {
  check([
    [true, accounting, ' TRUE '],
    [true, '0.00', 'TRUE'],
    ['a', '0;0;0;"<"@">"@', '<a>a'],
    ['a', '0.00', 'a'],
    ['a', ';;;', ''],
    ['x'.repeat(254), accounting, '####'],
    ['x'.repeat(300), '@', 'x'.repeat(300)],
  ]);
});

test('the first fill is noted with the characters before it, a minus among them', () => {
  assert.deepEqual(formatValue(5, accounting).fill, { at: 1, ch: ' ' });
  // The minus and the "a" stand before the fill, hence 2. The text itself holds no fill character,
  // and the second fill, `*y`, is dropped.
  assert.deepEqual(formatValue(-5, '"a"*x0*y'), { text: '-a5', color: null, fill: { at: 2, ch: 'x' }, hashes: false });
});

test('a column too narrow: General gives up digits, the rest shows hashes', () => {
  // Every character measures 8, so 64 is room for eight. The two spaces of `_-General_-` come off
  // that first, which leaves six for 1234.6.
  const width = (avail: number) => ({ width: { avail, digit: 8, measure: (text: string) => text.length * 8 } });
  check(
    [
      [1234.5678, '', '1234.568'],
      [-1234.5678, '', '-1234.57'],
      [12345678901, '', '1.23E+10'],
      [1234.5678, '_-General_-', ' 1234.6 '],
      ['a long text that runs over', '', 'a long text that runs over'],
    ],
    width(64),
  );
  check(
    [
      [12345678901, '', '####'],
      [12345, '0', '####'],
      [false, '', '####'],
      [true, '', 'TRUE'],
    ],
    width(32),
  );
  assert.equal(formatValue(123456, '[Red]0', width(32)).color, '#FF0000');
});

// Serial 60 is 29 February 1900, a day Excel counts though the calendar lacks it.
// 0.999994212962963 is half a second before midnight, and rounding to whole seconds carries into
// the next day.
test('dates and times', () => {
  check([
    [0, 'dd/mm/yyyy', '00/01/1900'],
    [1, 'dd/mm/yyyy', '01/01/1900'],
    [59, 'dd/mm/yyyy', '28/02/1900'],
    [60, 'dd/mm/yyyy', '29/02/1900'],
    [61, 'dd/mm/yyyy', '01/03/1900'],
    [1, 'dddd', 'Sunday'],
    [61, 'ddd', 'Thu'],
    [0.999994212962963, 'dd/mm/yyyy hh:mm:ss', '01/01/1900 00:00:00'],
    [0.999994212962963, 'd', '1'],
    [30.95 / 86400, '[ss].0', '31.9'],
    [2.995 / 86400, 'ss.00', '02.00'],
    [-1, '[ss]', '-86400'],
    [-1, '[mm]:ss', '####'],
    [-1, 'dd/mm/yyyy', '####'],
    [2958465, 'yyyy', '9999'],
    [2958466, 'yyyy', '####'],
    [12345678, '[h]:mm', '####'],
    [1.25, '[h]:mm:ss', '30:00:00'],
    [0.0012, 'mm:ss', '01:44'],
    [0.0012, 'mm:ss.0', '01:43.7'],
    [0.5, 'h:mm AM/PM', '12:00 PM'],
    [0, 'h:mm AM/PM', '12:00 AM'],
    [0.75, 'h:mm a/p', '6:00 p'],
    [46319.4375, 'm/d/yyyy h:mm', '10/24/2026 10:30'],
    [46319.4375, 'hh "h" mm "m"', '10 h 30 m'],
    [46319, 'mmm mmmm mmmmm yy', 'Oct October O 26'],
    [46319, '[$-409]d\\-mmm\\-yy;@', '24-Oct-26'],
    [46319, '[$-407]dddd, d. mmmm yyyy', 'Samstag, 24. Oktober 2026'],
    [46319, '[$-de-DE]ddd d. mmm', 'Sa 24. Okt'],
    [46319, '[$-40C]mmmm mmmmm', 'octobre o'],
    [46319, '[$-F800]dddd mmmm', 'Saturday October'],
    [46319, '[$€-407] mmmm', '€ October'],
    [0.5, '#,##0 AM/PM', '#,##0 PM'],
    [0.25 / 86400, '0.00 AM/PM', '0.25 AM'],
  ]);
  // Here day 0 is 1 January 1904 and times below zero can be shown. The last day comes 1462
  // serials earlier than in the 1900 system, at 2957003.
  check(
    [
      [0, 'dddd d mmmm yyyy', 'Friday 1 January 1904'],
      [-0.0625, 'h:mm', '-1:30'],
      [-1.25, '[h]:mm:ss', '-30:00:00'],
      [-0.0625, '[ss]', '-5400'],
      [2957004, 'yyyy', '####'],
    ],
    { date1904: true },
  );
});

// A numerator may reach 32767: 327.67 in hundredths still shows, 327.68 does not unless a whole
// part takes the 327. Where no fraction is left, spaces hold its place so that columns stay
// aligned.
test('fractions', () => {
  check([
    [0.5, '# ?/?', ' 1/2'],
    [0.5, '# 0/100', '50/100'],
    [0.5, '#\\-?/?', ' 1/2'],
    [0.5, '?/?', '1/2'],
    [2, '#\\-?/?', '2    '],
    [2, '#\\ #/100', '2'],
    [1234.5, '#,### ?/?', '1,234 1/2'],
    [0, '#,### ?/?', '0    '],
    [0.1, '# ?/?', '0    '],
    [1 / 13, '# ?/?', '0    '],
    [0.01, '# ??/??', '0      '],
    [1.5, '?/?', '3/2'],
    [0, '?/?', '0/1'],
    [0.5, '# ??/??', '  1/2 '],
    [327.67, '0/100', '32767/100'],
    [327.68, '0/100', '####'],
    [327.68, '# 0/100', '327 68/100'],
    [0.9999, '# ?/?', '1    '],
    [-1.25, '# ?/16', '-1 4/16'],
    [Math.PI, '# ???/???', '3  16/113'],
  ]);
  // A hostile number of placeholders ends in an answer, never in an error.
  for (const value of [0.1234567, 1e308, Number.MAX_VALUE]) show(value, `?/${'?'.repeat(400)}`);
  assert.equal(show(Number.MAX_VALUE, '?/?'), '####');
});

test('the computer’s built-in formats', () => {
  assert.equal(makeLocale({ name: 'en-AU' }).builtins.get(14), 'dd/mm/yyyy');
  assert.equal(makeLocale({ name: 'de-DE' }).builtins.get(14), 'm/d/yyyy');
  assert.equal(builtinCode(30), 'General');
  assert.equal(builtinCode('14', makeLocale({ name: 'en-GB' })), 'dd/mm/yyyy');
  const dateOnly = makeLocale({ name: 'en-GB', shortDate: 'yyyy-MM-dd' });
  assert.equal(builtinCode(14, dateOnly), 'yyyy-mm-dd');
  // Format 22 joins date and time, so a short date alone leaves the table's own code in place.
  assert.equal(builtinCode(22, dateOnly), 'dd/mm/yyyy hh:mm');
  // A time sheet counts hours by these, so they have no AM and PM on a computer whose clock has.
  const clocks: readonly (readonly [short: string, long: string, codes: readonly string[]])[] = [
    ['h:mm tt', 'h:mm:ss tt', ['h:mm', 'h:mm:ss', 'm/d/yyyy h:mm']],
    ['tt h:mm', 'tt h:mm:ss', ['h:mm', 'h:mm:ss', 'm/d/yyyy h:mm']],
    ['HH:mm', 'HH:mm:ss', ['hh:mm', 'hh:mm:ss', 'm/d/yyyy hh:mm']],
  ];
  for (const [shortTime, longTime, codes] of clocks) {
    const locale = makeLocale({ shortDate: 'M/d/yyyy', shortTime, longTime });
    // Format 18 comes last in the list because it keeps its AM/PM whatever the clock pictures say.
    assert.deepEqual(
      [...[20, 21, 22].map(id => builtinCode(id, locale)), builtinCode(18, locale)],
      [...codes, 'h:mm AM/PM'],
    );
  }
  assert.equal(BUILTIN_EN_GB.get(14), 'dd/mm/yyyy');
});

test('text that Windows quotes in a date picture stays text', () => {
  assert.equal(excelDateCode("d.M.yyyy 'г.'"), 'd.m.yyyy "г."');
  assert.equal(excelDateCode("d 'Mt''s' MMMM"), 'd "Mt\'s" mmmm');
  // Quoted text and AM/PM are matched as whole pieces, otherwise the capitals in them would be
  // made small like the M of a month.
  assert.equal(excelDateCode('h:mm AM/PM "MH"'), 'h:mm AM/PM "MH"');
  assert.equal(show(46319, excelDateCode("d.M.yyyy 'г.'")), '24.10.2026 г.');
});

test('no code that a file can hold makes drawing endless', () => {
  const long = 20_000;
  // Processor time in microseconds, so waiting behind other processes does not count. The limit
  // below amounts to ten seconds.
  const started = process.cpuUsage();
  for (const piece of ['0,', '0.', '#', '0.0', 'm ', 'm#', '[', '"', '0E+0', '?/?', '0', '@', '*x', 'AM/PM']) {
    for (const code of [piece.repeat(long), `0.${piece.repeat(long)}`]) {
      formatValue(-1234.5, code);
      formatValue('text', code);
      categoryOf(code);
    }
  }
  // A second of work in all; searched anew for every piece, one code alone would take longer.
  assert.ok(process.cpuUsage(started).user < 10_000_000);
});

test('a code is read once', () => {
  // Strict equality of two objects asks for the very same record, not one with equal contents.
  assert.equal(compile('0.000'), compile('0.000'));
  // These 5002 codes exceed what the cache holds, so it is emptied at least once on the way. A
  // code read after that must still be kept.
  for (let n = 0; n <= 5001; n++) compile(`0"${n}"`);
  assert.equal(compile('0"5001"'), compile('0"5001"'));
});
