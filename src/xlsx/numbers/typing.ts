/**
 * What typed text becomes in a cell: a value, the format the cell switches to, and whether it remembers an apostrophe.
 *
 * Each rule is Excel's own for text typed into a cell, and several are not what one would guess: "1,2345" is 12,345
 * while "12,34" is text, digits past the fifteenth are cut and not rounded, and a cell's format changes only when it has
 * one of a few built-in formats.
 */

import type {
  DateOrder,
  FormatCategory,
  NumberReading,
  PlainCellValue,
  SystemSettings,
  TypedCellFormat,
  TypedContent,
  TypedValue,
  TypingLocale,
  TypingOptions,
} from './types.ts';
import { dateOf, timeOf } from './typingdate.ts';

export { currencyCodes } from './money.ts';
export { dateOf, serialOf, timeOf } from './typingdate.ts';

/** The most characters a cell holds. */
export const MAX_TEXT = 32_767;
/** The largest and the smallest magnitude typed as a number. */
export const MAX_NUMBER = 9.99999999999999e307;
export const MIN_NUMBER = 2.2250738585072014e-308;

const REFUSE_LONG = "A cell holds at most 32,767 characters, which is Excel's limit too. Nothing has been changed.";
export const REFUSE_FORMULA =
  'This starts with "=", so Excel takes it as a formula — it cannot be typed as a value. To keep it as text, start it with an apostrophe.';
/** Callers know this refusal by its text. */
export const REFUSE_SIGN_FORMULA =
  'Excel takes this as a formula because it starts with +, - or @. Start it with "=" to type it as one, or with an apostrophe to keep it as text.';
/** Advised is a way of typing it that this computer reads as that day. */
const refuseNamedDateTime = (order: DateOrder): string =>
  `A date with the month's name and a time together cannot be typed yet. Type it as ${order === 'dmy' ? '24/10/2026' : '2026-10-24'} 10:30, or put the time in a cell of its own. To keep it as text, start it with an apostrophe.`;

/** Typed in any letter case, and what is stored. */
const ERRORS: ReadonlyMap<string, string> = new Map([
  ['#null!', '#NULL!'],
  ['#div/0!', '#DIV/0!'],
  ['#value!', '#VALUE!'],
  ['#ref!', '#REF!'],
  ['#name?', '#NAME?'],
  ['#num!', '#NUM!'],
  ['#n/a', '#N/A'],
  ['#getting_data', '#N/A'],
]);

type Family =
  | 'general'
  | 'currency'
  | 'percent'
  | 'scientific'
  | 'fraction'
  | 'date'
  | 'time'
  | 'accounting'
  | 'grouped'
  | 'number';

/** The only formats that typing changes, each with its family. A cell in any other keeps it, whatever is typed. */
const CHANGEABLE: ReadonlyMap<number, Family> = new Map(
  (
    [
      ['general', [0]],
      ['currency', [5, 6, 7, 8]],
      ['percent', [9, 10]],
      ['scientific', [11, 48]],
      ['fraction', [12, 13]],
      ['date', [14, 15, 16, 17, 22]],
      ['time', [18, 19, 20, 21, 45, 46, 47]],
      ['accounting', [41, 42, 43, 44]],
    ] as const
  ).flatMap(([family, ids]) => ids.map((id): [number, Family] => [id, family])),
);

/** The format an amount in euros takes in a text file, by where its sign stood and whether a point was typed. */
const EURO_CODES = {
  before: {
    whole: '[$€-2]\\ #,##0;[Red]\\-[$€-2]\\ #,##0',
    point: '[$€-2]\\ #,##0.00;[Red]\\-[$€-2]\\ #,##0.00',
  },
  after: {
    whole: '#,##0\\ [$€-1];[Red]\\-#,##0\\ [$€-1]',
    point: '#,##0.00\\ [$€-1];[Red]\\-#,##0.00\\ [$€-1]',
  },
} as const;

// ---------------------------------------------------------------- a typed text

const MIXED_FRACTION = /^(-?)(\d+) (\d+)\/(\d{1,2})$/;
const DIVISION = /^(\d+)\/(\d+)$/;

/** What typing `input` into a cell of this format stores. */
export function interpret(input: string, cell: TypedCellFormat, options: TypingOptions): TypedValue {
  const apostrophe = input.startsWith("'");
  if (input.length > MAX_TEXT + (apostrophe ? 1 : 0)) return { why: REFUSE_LONG };
  if (input === '') return stored({ kind: 'blank', v: null });
  if (apostrophe) return { kind: 's', v: input.slice(1), numFmtId: null, quotePrefix: true };
  const category = categoryOf(cell.code ?? 'General');
  const asText = stored({ kind: 's', v: input });
  if (category === 'text') return asText;
  if (input.startsWith('=') && input.length > 1) return { why: REFUSE_FORMULA };

  const lower = input.length <= 16 ? input.toLowerCase() : '';
  if (lower === 'true' || lower === 'false') return stored({ kind: 'b', v: lower === 'true' });
  const error = ERRORS.get(lower);
  if (error !== undefined) return stored({ kind: 'e', v: error });

  // Other programs give General a number of its own.
  const id = cell.code && category === 'general' ? 0 : (cell.numFmtId ?? 0);
  return (/\d/.test(input) ? numberLike(input, id, category, options) : null) ?? signed(input, options) ?? asText;
}

function stored(value: PlainCellValue, numFmtId: number | null = null): TypedContent {
  return { ...value, numFmtId, quotePrefix: null };
}

const SIGNED_COMMA = /^[-+](?:\d+|[1-9]\d{0,2}(?:\.\d{3})+),\d+ ?%?$/;

function signed(input: string, { csv, lenient }: TypingOptions): TypedValue | null {
  if (lenient || input.length < 2 || !/^[-+@]/.test(input)) return null;
  if (csv || !SIGNED_COMMA.test(input)) return { why: REFUSE_SIGN_FORMULA };
  return { why: `Decimals take a point here: ${input.replaceAll('.', '').replace(',', '.')}.` };
}

/** The formula Excel makes of a text led by +, - or @; null for text. */
export function signFormula(typed: string): string | null {
  if (typed.startsWith('@')) return /^@[\p{L}_][\p{L}\p{N}_.]*\(/u.test(typed) ? `=${typed.slice(1)}` : null;
  let formula = '=';
  let quoted = false;
  /** The last character that is not white space; a sign may follow these. */
  let before = '';
  for (let at = 0; at < typed.length; at++) {
    const char = typed.charAt(at);
    if (char === '"') quoted = !quoted;
    const signPlace = before === '' || '-+*/^&=<>(,'.includes(before);
    const dropped = !quoted && char === '+' && signPlace && /^[\d.]/.test(typed.slice(at + 1));
    if (!dropped) formula += char;
    if (!/\s/.test(char)) before = char;
  }
  return formula;
}

/** Numbers, fractions, times and dates, in the order Excel tries them; null for none of them. */
function numberLike(input: string, id: number, category: FormatCategory, options: TypingOptions): TypedValue | null {
  const { locale, today, date1904, csv, coerce, lenient } = options;
  const number = (v: number, fmt: number | null, family: Family) =>
    stored({ kind: 'n', v }, changedFormat(id, fmt, family));

  const read = numberOf(input, locale, { csv });
  if (read?.tooBig) return stored({ kind: 's', v: input }, changedFormat(id, read.numFmtId, 'scientific'));
  if (read) {
    if (csv && read.euro !== null && !read.exponent && id === 0) {
      const code = EURO_CODES[read.euro][read.point ? 'point' : 'whole'];
      return { ...stored({ kind: 'n', v: read.value }), numFmtCode: code };
    }
    return number(read.value, read.numFmtId, read.family);
  }

  const fraction = fractionOf(input, category);
  if (fraction) return number(fraction.value, fraction.fmt, 'fraction');

  // A time past its hour or day is kept as a plain number.
  const plainNumber = (v: number) => stored({ kind: 'n', v }, id !== 0 && CHANGEABLE.has(id) ? 0 : null);
  const time = timeOf(input);
  if (time) return time.overflow ? plainNumber(time.fraction) : number(time.fraction, time.fmt, 'time');

  const order = locale?.order ?? 'dmy';
  const date = dateOf(input, { today, date1904, order, points: locale?.points });
  if (date?.fmt === 'unasked') {
    if (lenient) return null;
    return coerce ? stored({ kind: 'n', v: date.value }) : { why: refuseNamedDateTime(order) };
  }
  if (date) return date.fmt === 0 ? plainNumber(date.value) : number(date.value, date.fmt, 'date');
  return null;
}

/** "1 1/2" anywhere, "1/2" only where the cell shows numbers. */
function fractionOf(input: string, category: FormatCategory): { value: number; fmt: number } | null {
  const mixed = MIXED_FRACTION.exec(input);
  const [numerator, denominator] = mixed ? [mixed[3]!, mixed[4]!] : (DIVISION.exec(input)?.slice(1) ?? []);
  if (numerator === undefined || denominator === undefined || Number(denominator) === 0) return null;
  if (!mixed && (category !== 'number' || Number(numerator) === 0)) return null;
  const size = Number(mixed?.[2] ?? 0) + Number(numerator) / Number(denominator);
  // Hundreds of digits are no number a cell could hold.
  if (!(size <= MAX_NUMBER)) return null;
  return { value: mixed?.[1] && size !== 0 ? -size : size, fmt: denominator.length === 1 ? 12 : 13 };
}

/** The format a cell changes to for an input that takes `fmt`, or null when it keeps its own. */
function changedFormat(id: number, fmt: number | null, family: Family): number | null {
  const own = CHANGEABLE.get(id);
  if (fmt === null || own === undefined || fmt === id) return null;
  if (own === 'general') return fmt;
  return family === 'grouped' || family === 'number' || family === own ? null : fmt;
}

/**
 * What a person means by a plain number in a cell that shows per cents: 5 is 5%. A number below 1 is taken as it stands,
 * so that 0.5 shows as 50%.
 */
export function meantInPercent(input: string, code: string, locale?: Partial<TypingLocale> | null): string {
  if (!/^[-+]?\d[\d,.]*$/.test(input) || !code.replace(/"[^"]*"|\\./g, '').includes('%')) return input;
  const read = numberOf(input, locale);
  return read && !read.tooBig && Math.abs(read.value) >= 1 ? `${input}%` : input;
}

// ---------------------------------------------------------------- numbers

const DIGITS = /^(\d[\d,]*)?(?:(\.)(\d*))?(?:[eE]([+-]?\d+))?$/;

const FEW_DIGITS = /^-?\d{1,9}(?:\.\d{1,6})?$/;
/** As most numbers are typed: nothing about them is to be read but their digits. */
export const isPlainNumber = (text: string): boolean => FEW_DIGITS.test(text);
const PLAIN_NUMBER = { numFmtId: null, exponent: false, family: 'number', euro: null } as const;

/** What stands around a typed number's digits. */
type Dressed = {
  /** The number itself: digits, separators, a point, an exponent. */
  readonly digits: string;
  readonly negative: boolean;
  readonly percent: boolean;
  /** It has the computer's money sign. */
  readonly money: boolean;
  readonly euro: 'before' | 'after' | null;
};

/** Takes signs, brackets, money and per cent off a text; null where no number is dressed so. */
function undressed(text: string, currency: string, csv: boolean): Dressed | null {
  let rest = text.trim();
  let negative = false;
  if (rest.startsWith('(') && rest.endsWith(')')) {
    rest = rest.slice(1, -1);
    if (/^[+-]/.test(rest)) return null;
    negative = true;
  } else if (rest.startsWith('-')) {
    negative = true;
    rest = rest.slice(1);
  } else if (rest.startsWith('+')) rest = rest.slice(1);

  const money = rest.startsWith(currency);
  let euro: Dressed['euro'] = null;
  if (!money && rest.startsWith('€')) euro = 'before';
  if (money || euro) {
    rest = rest.slice(money ? currency.length : 1);
    if (money || csv) {
      rest = rest.replace(/^\s/, '');
      if (rest.startsWith('-')) {
        if (negative) return null;
        negative = true;
        rest = rest.slice(1);
      }
    }
  }

  let percent = rest.startsWith('%');
  if (percent) rest = rest.slice(1);
  if (!money && !euro && rest.endsWith('€')) {
    euro = 'after';
    rest = rest.slice(0, -1);
    if (csv) rest = rest.replace(/\s$/, '');
  }
  if (!percent && rest.endsWith('%')) {
    percent = true;
    rest = rest.slice(0, -1).replace(/\s$/, '');
  }
  if (percent && (money || (csv && euro))) return null;
  return { digits: rest, negative, percent, money, euro };
}

/** The format that each family of typed numbers takes: without a point, and with one. */
const TAKEN = {
  scientific: [11, 11],
  currency: [6, 8],
  percent: [9, 10],
  grouped: [3, 4],
  number: [null, null],
} as const;

/** A text read as a number, or null when it is none. */
function numberOf(
  text: string,
  locale?: Partial<TypingLocale> | null,
  { csv = false }: { readonly csv?: boolean | undefined } = {},
): NumberReading | null {
  if (isPlainNumber(text)) return { ...PLAIN_NUMBER, value: Number(text) + 0, point: text.includes('.') };
  const dressed = undressed(text, locale?.currency || '£', csv);
  const found = dressed === null ? null : DIGITS.exec(dressed.digits);
  if (dressed === null || found === null) return null;
  const { negative, percent, money, euro } = dressed;
  const [, int = '', point, frac = '', exponent] = found;
  if (int === '' && frac === '') return null;
  const grouped = int.includes(',');
  if (grouped && !int.split(',').every((digits, at) => at === 0 || digits.length >= 3)) return null;

  const digits = int.replaceAll(',', '');
  let value = cutToFifteen(digits, frac, exponent);
  if (percent) value /= 100;
  const scientific = exponent !== undefined;
  const lost = value === 0 && /[1-9]/.test(digits + frac);
  if (lost || value > MAX_NUMBER || (value !== 0 && value < MIN_NUMBER)) {
    return { tooBig: true, numFmtId: scientific ? 11 : null };
  }

  const family = scientific ? 'scientific' : money ? 'currency' : percent ? 'percent' : grouped ? 'grouped' : 'number';
  return {
    value: negative && value !== 0 ? -value : value,
    numFmtId: TAKEN[family][point ? 1 : 0],
    exponent: scientific,
    family,
    euro,
    point: point !== undefined,
  };
}

/** The double of a typed number whose digits past the fifteenth count as zeros. */
function cutToFifteen(int: string, frac: string, exponent = '0'): number {
  const digits = int + frac;
  const first = digits.search(/[1-9]/);
  if (first < 0) return 0;
  const kept = digits.slice(0, first + 15).padEnd(digits.length, '0');
  return Number(`${kept.slice(0, int.length)}.${kept.slice(int.length)}e${exponent}`);
}

// ---------------------------------------------------------------- formats and settings

/** What a format code shows, decided by its first section. */
export function categoryOf(code: string): FormatCategory {
  if (/^general$/i.test(code.trim())) return 'general';
  const bare = code
    .replace(/"[^"]*"/g, '')
    .replace(/\\./gs, '')
    .replace(/_./gs, '')
    .replace(/\*./gs, '');
  // Past the last "]" no bracket closes, and looking for its end from each "[" would take forever.
  const closed = bare.lastIndexOf(']') + 1;
  const shown = bare.slice(0, closed).replace(/\[(?!(?:h+|m+|s+)\])[^\]]*\]/gi, '') + bare.slice(closed);
  const first = shown.split(';', 1)[0]!;
  if (first.includes('@')) return 'text';
  return /[dmyhs]/i.test(first.replace(/AM\/PM|A\/P/gi, '')) ? 'date' : 'number';
}

/** The computer's money sign, and how its dates are written. */
export function typingLocale(settings: SystemSettings): TypingLocale {
  const picture = settings.shortDate ?? '';
  const month = picture.indexOf('M');
  const day = picture.search(/d/i);
  const name = (settings.name ?? '').toLowerCase();
  return {
    currency: settings.currency || (name === 'en-us' ? '$' : name === 'en-gb' ? '£' : ''),
    order: month >= 0 && month < day ? 'mdy' : 'dmy',
    ...(/[dMy]\.\s?[dMy]/.test(picture) && { points: true }),
  };
}
