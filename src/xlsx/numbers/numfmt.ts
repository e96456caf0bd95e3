/**
 * A value and a number-format code in, the text Excel shows out.
 *
 * Every cell on screen is drawn here at every scroll, so a code is read once and kept. Numbers are drawn from their
 * fifteen-digit decimal form, never from the double; what a format cannot show, or a column has no room for, is
 * answered with `hashes`.
 */
import { fromNumber } from './decimal.ts';
import { drawDate } from './drawdate.ts';
import { drawFraction } from './drawfraction.ts';
import { drawNumber, drawScientific, emit, GENERAL_ROOM, general, hashes, MAX_SHOWN, shown } from './drawnumber.ts';
import { analyse, pickNumberSection, splitSections, tokenize } from './formatcode.ts';
import { currencyCodes } from './money.ts';
import { ownMarks } from './ownmarks.ts';
import type {
  CellWidth,
  CompiledCode,
  Decimal,
  FormatOptions,
  FormatSection,
  Locale,
  ShownValue,
  SystemSettings,
} from './types.ts';

export { general } from './drawnumber.ts';

// ---------------------------------------------------------------- built-in formats

export const BUILTIN_EN_US: ReadonlyMap<number, string> = new Map([
  [0, 'General'],
  [1, '0'],
  [2, '0.00'],
  [3, '#,##0'],
  [4, '#,##0.00'],
  [5, '$#,##0_);($#,##0)'],
  [6, '$#,##0_);[Red]($#,##0)'],
  [7, '$#,##0.00_);($#,##0.00)'],
  [8, '$#,##0.00_);[Red]($#,##0.00)'],
  [9, '0%'],
  [10, '0.00%'],
  [11, '0.00E+00'],
  [12, '# ?/?'],
  [13, '# ??/??'],
  [14, 'm/d/yyyy'],
  [15, 'd-mmm-yy'],
  [16, 'd-mmm'],
  [17, 'mmm-yy'],
  [18, 'h:mm AM/PM'],
  [19, 'h:mm:ss AM/PM'],
  [20, 'h:mm'],
  [21, 'h:mm:ss'],
  [22, 'm/d/yyyy h:mm'],
  [37, '#,##0_);(#,##0)'],
  [38, '#,##0_);[Red](#,##0)'],
  [39, '#,##0.00_);(#,##0.00)'],
  [40, '#,##0.00_);[Red](#,##0.00)'],
  [41, '_(* #,##0_);_(* (#,##0);_(* "-"_);_(@_)'],
  [42, '_($* #,##0_);_($* (#,##0);_($* "-"_);_(@_)'],
  [43, '_(* #,##0.00_);_(* (#,##0.00);_(* "-"??_);_(@_)'],
  [44, '_($* #,##0.00_);_($* (#,##0.00);_($* "-"??_);_(@_)'],
  [45, 'mm:ss'],
  [46, '[h]:mm:ss'],
  [47, 'mm:ss.0'],
  [48, '##0.0E+0'],
  [49, '@'],
]);

export const BUILTIN_EN_GB: ReadonlyMap<number, string> = new Map([
  ...BUILTIN_EN_US,
  [5, '£#,##0;-£#,##0'],
  [6, '£#,##0;[Red]-£#,##0'],
  [7, '£#,##0.00;-£#,##0.00'],
  [8, '£#,##0.00;[Red]-£#,##0.00'],
  [14, 'dd/mm/yyyy'],
  [15, 'dd-mmm-yy'],
  [16, 'dd-mmm'],
  [20, 'hh:mm'],
  [21, 'hh:mm:ss'],
  [22, 'dd/mm/yyyy hh:mm'],
  [37, '#,##0;-#,##0'],
  [38, '#,##0;[Red]-#,##0'],
  [39, '#,##0.00;-#,##0.00'],
  [40, '#,##0.00;[Red]-#,##0.00'],
  [41, '_-* #,##0_-;-* #,##0_-;_-* "-"_-;_-@_-'],
  [42, '_-£* #,##0_-;-£* #,##0_-;_-£* "-"_-;_-@_-'],
  [43, '_-* #,##0.00_-;-* #,##0.00_-;_-* "-"??_-;_-@_-'],
  [44, '_-£* #,##0.00_-;-£* #,##0.00_-;_-£* "-"??_-;_-@_-'],
]);

/** The computer's built-in formats, from its regional settings. */
export function makeLocale(options: SystemSettings = {}): Locale {
  const name = options.name || 'en-US';
  const british = /^en-/i.test(name) && !/^en-us$/i.test(name);
  const builtins = new Map(british ? BUILTIN_EN_GB : BUILTIN_EN_US);
  const money = currencyCodes(options);
  for (const id of [5, 6, 7, 8]) {
    const code = money(id);
    if (code !== null) builtins.set(id, code);
  }
  const { shortDate, shortTime, longTime } = options;
  if (shortDate) builtins.set(14, excelDateCode(shortDate));
  if (shortTime) builtins.set(20, dayLong(shortTime));
  if (longTime) builtins.set(21, dayLong(longTime));
  if (shortDate && shortTime) builtins.set(22, `${excelDateCode(shortDate)} ${dayLong(shortTime)}`);
  return { name, builtins, decimal: '.', group: ',', own: ownMarks(options) };
}

/**
 * A Windows time picture in Excel's spelling, by the 24 hours of a day, as formats 20 to 22 are also where the clock has
 * twelve: a time worked or a time stamp is shown by them. With AM and PM there are 18 and 19.
 */
function dayLong(picture: string): string {
  const code = excelDateCode(picture);
  return /AM\/PM|A\/P/.test(code) ? code.replace(/\s*(?:AM\/PM|A\/P)\s*/g, '') : code;
}

/** What a Windows date picture holds besides separators and letters that mean the same in Excel. */
const PICTURE_PARTS = /'(?:[^']|'')*'?|"[^"]*"?|\\.|AM\/PM|A\/P|tt|t|M|H/gs;

/**
 * A Windows date or time picture in Excel's spelling ("dd/MM/yyyy", "h:mm tt"); one already in it stays as it is. Text
 * that Windows puts in single quotes ("d.M.yyyy 'г.'") is quoted as Excel quotes it.
 */
export function excelDateCode(picture: string): string {
  return picture.replace(PICTURE_PARTS, part => {
    if (part.startsWith("'")) return quoted(part.replace(/^'|'$/g, '').replaceAll("''", "'"));
    switch (part) {
      case 'tt':
        return 'AM/PM';
      case 't':
        return 'A/P';
      case 'M':
        return 'm';
      case 'H':
        return 'h';
      default:
        return part;
    }
  });
}

function quoted(text: string): string {
  // A double quote cannot stand inside double quotes, only after a backslash.
  return text
    .split('"')
    .map(piece => (piece === '' ? '' : `"${piece}"`))
    .join('\\"');
}

/** Stands in wherever no Locale is given. */
export const EN_US: Locale = makeLocale({ name: 'en-US' });

/** The code of a built-in format; "General" for an id the table does not hold. */
export function builtinCode(id: number | string, locale?: Locale | null): string {
  return (locale ?? EN_US).builtins.get(Number(id)) ?? 'General';
}

// ---------------------------------------------------------------- compiled codes

const MOST_CODES = 5000;

/** Holds only what follows from a code's text, so it is valid for as long as the process runs. */
const codes = new Map<string, CompiledCode>();

/** The code read into sections; the same record for the same text while it is kept. */
export function compile(code: string): CompiledCode {
  const known = codes.get(code);
  if (known) return known;
  const compiled = { code, sections: splitSections(code).map(section => analyse(tokenize(section))) };
  if (codes.size > MOST_CODES) codes.clear();
  codes.set(code, compiled);
  return compiled;
}

// ---------------------------------------------------------------- drawing

/** What a cell with this value and number format shows. */
export function formatValue(value: unknown, code?: string | null, options: FormatOptions = {}): ShownValue {
  const compiled = compile(code || 'General');
  const width = options.width ?? null;
  if (typeof value === 'number') return formatNumber(value, compiled, options, width);
  if (typeof value === 'string') return formatText(value, compiled);
  if (typeof value === 'boolean') {
    // Text runs over into the next cell; a truth value does not.
    return fitted(formatText(value ? 'TRUE' : 'FALSE', compiled), width);
  }
  return plain('');
}

function plain(text: string): ShownValue {
  return { text, color: null, fill: null, hashes: false };
}

function fitted(value: ShownValue, width: CellWidth | null): ShownValue {
  return width !== null && !value.hashes && !hasRoom(value.text, width) ? hashes(value.color) : value;
}

/** Whether a value shows whole, where it cannot do with fewer digits. */
export const hasRoom = (text: string, { avail, measure, least = measure }: CellWidth): boolean => least(text) <= avail;

/** The characters whose room a code keeps free in what this value shows; its text has a space for each. */
export function padsIn(value: unknown, code: string): readonly string[] {
  const compiled = compile(code);
  const section = typeof value === 'number' ? pickNumberSection(compiled, value).section : textSection(compiled);
  return (section?.tokens ?? []).flatMap(token => (token.t === 'pad' ? [token.v] : []));
}

const textSection = ({ sections }: CompiledCode): FormatSection | undefined =>
  sections.length >= 4 ? sections[3]! : sections.find(candidate => candidate.takesText);

function formatText(text: string, compiled: CompiledCode): ShownValue {
  const section = textSection(compiled);
  if (section === undefined) return plain(text);
  const drawn = emit(section, token => (token.t === 'text' ? text : ''));
  if (section.tokens.length > 1 && drawn.text.length > MAX_SHOWN) return hashes(section.color);
  return shown(section, drawn, false);
}

function formatNumber(
  value: number,
  compiled: CompiledCode,
  { locale, date1904 }: FormatOptions,
  width: CellWidth | null,
): ShownValue {
  if (!Number.isFinite(value)) return plain(String(value));
  const few = compiled.code === 'General' ? fewDigits(value, locale ?? EN_US) : null;
  if (few !== null && (width === null || width.measure(few) <= width.avail)) return plain(few);
  const { section, signed, none } = pickNumberSection(compiled, value);
  if (none) return hashes(null);
  const words = locale ?? EN_US;
  const minus = signed && value < 0;
  if (section?.kind === 'date') {
    return checked(drawDate(section, { neg: minus, v: Math.abs(value) }, { date1904 }), width);
  }
  const exact = fromNumber(value);
  const magnitude = exact.neg ? { ...exact, neg: false } : exact;
  switch (section?.kind) {
    case 'number':
      return checked(drawNumber(section, magnitude, minus, words), width);
    case 'scientific':
      return checked(drawScientific(section, magnitude, minus, words), width);
    case 'fraction':
      return checked(drawFraction(section, magnitude, minus, words), width);
    case 'literal':
      return checked(shown(section, emit(section, nothing), minus), width);
    default:
      return formatGeneral(minus ? exact : magnitude, section, words, width);
  }
}

/** A number that General shows as it is, which most are; null for any other. */
function fewDigits(value: number, { decimal }: Locale): string | null {
  const text = String(value);
  if (text.length > GENERAL_ROOM || text.includes('e')) return null;
  return decimal === '.' ? text : text.replace('.', decimal);
}

const nothing = () => '';

function checked(value: ShownValue, width: CellWidth | null): ShownValue {
  return value.text.length > MAX_SHOWN ? hashes(value.color) : fitted(value, width);
}

/** General gives up places until it fits; every other format shows hashes at once. */
function formatGeneral(d: Decimal, section: FormatSection | null, locale: Locale, width: CellWidth | null): ShownValue {
  const around = (text: string): ShownValue => {
    if (section === null) return plain(text);
    const digits = d.neg ? text.slice(1) : text;
    return shown(
      section,
      emit(section, token => (token.t === 'general' ? digits : '')),
      d.neg,
    );
  };
  const text = general(d, locale)!;
  const whole = around(text);
  if (width === null || whole.text.length > MAX_SHOWN) return checked(whole, width);
  if (width.measure(whole.text) <= width.avail) return whole;
  if (!text.includes(locale.decimal) && hasRoom(whole.text, width)) return whole;

  const extra = whole.text.length - text.length;
  for (let budget = Math.floor(width.avail / width.digit) - extra; budget >= 1; budget--) {
    const shorter = general(d, locale, budget);
    if (shorter === null) continue;
    const value = around(shorter);
    if (width.measure(value.text) <= width.avail) return value;
  }
  return hashes(whole.color);
}
