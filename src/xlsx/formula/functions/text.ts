/**
 * Text measured, cut, searched, changed, joined and written. Lengths and positions count UTF-16 code units. Excel counts
 * a character beyond 16 bits (an emoji) once; functions whose answer on such text is not known refuse it.
 */
import { formatValue } from '../../numbers/numfmt.ts';
import { p15 } from '../coerce.ts';
import { lower, proper, search, upper } from '../textorder.ts';
import type {
  ArrayValue,
  DefineFunction,
  ErrorValue,
  FormulaNode,
  FunctionHelper,
  PlainValue,
  WorksheetFunction,
} from '../types.ts';
import { BLANK, isArray, isError, isRef, MISSING, NA, refValue, tallOf, Unsupported, VALUE } from '../values.ts';
import {
  firstOfBlock,
  fitsCell,
  type LiftedValue,
  lifted,
  liftedValues,
  MAX_TEXT,
  nearest,
  plain,
  takenEach,
  whole,
} from './common.ts';

/** How a member reads its arguments, in order: as text or as a number, and what stands for one left out. */
type Taken = 'text' | 'number' | { readonly number: number };

export function text(def: DefineFunction): void {
  /** A function of texts and numbers; the first error among them is the answer. */
  const of = <T extends readonly (string | number)[]>(
    name: string,
    min: number,
    taken: readonly Taken[],
    f: (...values: T) => PlainValue,
  ) =>
    def(name, min, taken.length, (args, h) =>
      lifted(args, h, given => {
        const values: (string | number)[] = [];
        for (let i = 0; i < taken.length; i++) {
          const value = readAs(taken[i]!, given[i] ?? MISSING, h);
          if (typeof value === 'object') return value;
          values.push(value);
        }
        return f(...(values as unknown as T));
      }),
    );

  of<[string]>('LEN', 1, ['text'], value => lengthOf(value));
  of<[string, number]>('LEFT', 1, ['text', { number: 1 }], (value, count) => (count < 0 ? VALUE : left(value, count)));
  of<[string, number]>('RIGHT', 1, ['text', { number: 1 }], (value, count) => {
    if (count < 0) return VALUE;
    countable(value);
    const units = whole(count);
    return units === 0 ? '' : value.slice(-units);
  });
  of<[string, number, number]>('MID', 3, ['text', 'number', 'number'], (value, start, count) => {
    if (start < 1 || count < 0) return VALUE;
    countable(value);
    const from = whole(start) - 1;
    return value.slice(from, from + whole(count));
  });
  of<[string]>('UPPER', 1, ['text'], upper);
  of<[string]>('LOWER', 1, ['text'], lower);
  of<[string]>('PROPER', 1, ['text'], proper);
  of<[string]>('TRIM', 1, ['text'], value => value.replace(/ +/g, ' ').replace(/^ | $/g, ''));
  of<[string]>('CLEAN', 1, ['text'], value => value.replace(/[\0-\x1f]/g, ''));
  of<[string, string, string, number]>('SUBSTITUTE', 3, ['text', 'text', 'text', { number: Number.NaN }], substitute);
  of<[string, number, number, string]>('REPLACE', 4, ['text', 'number', 'number', 'text'], replace);
  of<[string, string, number]>('FIND', 2, ['text', 'text', { number: 1 }], (sought, within, start) =>
    position(sought, within, start, (from, at) => within.indexOf(from, at)),
  );
  of<[string, string, number]>('SEARCH', 2, ['text', 'text', { number: 1 }], (sought, within, start) => {
    countable(sought);
    countable(within);
    return within === '' ? VALUE : position(sought, within, start, (from, at) => search(from, within, at));
  });
  of<[string, number]>('REPT', 2, ['text', 'number'], (value, times) => {
    if (times < 0) return VALUE;
    const count = whole(times);
    if (value === '') return '';
    return value.length * count > MAX_TEXT ? VALUE : value.repeat(count);
  });
  of<[string, string]>('EXACT', 2, ['text', 'text'], (a, b) => a === b);
  of<[number]>('CHAR', 1, ['number'], n => CHARACTERS[whole(n)] ?? VALUE);
  of<[string]>('CODE', 1, ['text'], value => (value === '' ? VALUE : (CODES.get(value[0]!) ?? 63)));
  of<[number]>('UNICHAR', 1, ['number'], n => {
    const code = whole(n);
    if (code < 1 || code > 0x10ffff) return VALUE;
    return code >= 0xd800 && code <= 0xdfff ? NA : String.fromCodePoint(code);
  });
  of<[string]>('UNICODE', 1, ['text'], value => value.codePointAt(0) ?? VALUE);

  def('T', 1, 1, (args, h) =>
    liftedValues([firstOfBlock(args[0]!, h)], h, ([value]) => {
      const one = plain(value);
      return typeof one === 'string' || isError(one) ? one : '';
    }),
  );
  def('VALUE', 1, 1, (args, h) =>
    lifted(args, h, ([value]) => (typeof value === 'boolean' ? VALUE : h.toNumber(plain(value)))),
  );
  def('CONCATENATE', 1, 255, (args, h) => lifted(args, h, values => joined(values.map(plain), '', false, h)));
  def('CONCAT', 1, 253, (args, h) => joined(pieces(args, h), '', false, h));
  def('TEXTJOIN', 3, 252, textJoin);
  def('TEXT', 2, 2, (args, h) => lifted(args, h, ([value, format]) => drawn(plain(value), plain(format), h)));
  def('FIXED', 1, 3, (args, h) => lifted(args, h, ([n, places, bare]) => fixed(n!, places, bare, h)));
  def('DOLLAR', 1, 2, () => NA, { unsupported: "which is written in this computer's money format" });
}

function readAs(taken: Taken, value: LiftedValue, h: FunctionHelper): string | number | ErrorValue {
  if (taken === 'text') return h.toText(value);
  if (taken !== 'number' && value === MISSING) return taken.number;
  return h.toNumber(value);
}

// ---------------------------------------------------------------- characters

/** Windows-1252 as browsers read it: from 128 to 159 it has characters of its own, and five places it leaves alone. */
const CHARACTERS: readonly (string | undefined)[] = [
  undefined,
  ...Array.from({ length: 127 }, (_, i) => String.fromCharCode(i + 1)),
  ...'€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ',
  ...Array.from({ length: 96 }, (_, i) => String.fromCharCode(i + 160)),
];

const CODES: ReadonlyMap<string, number> = new Map(CHARACTERS.map((character, code) => [character ?? '\0', code]));

const BEYOND = /[\ud800-\udfff]/;

/** Refuses text in which Excel may count characters otherwise. */
function countable(value: string): void {
  if (BEYOND.test(value)) throw new Unsupported('counting characters in text with an emoji or a character like one');
}

function lengthOf(value: string): number {
  if (!BEYOND.test(value)) return value.length;
  let count = 0;
  for (const _character of value) count++;
  return count;
}

function left(value: string, count: number): string {
  const most = whole(count);
  if (!BEYOND.test(value)) return value.slice(0, most);
  let end = 0;
  let taken = 0;
  for (const character of value) {
    if (taken++ >= most) break;
    end += character.length;
  }
  return value.slice(0, end);
}

// ---------------------------------------------------------------- changing and finding

/** `which` is the occurrence to replace, or no number for all of them. */
function substitute(value: string, old: string, by: string, which: number): PlainValue {
  if (old === '') return value;
  if (which < 1) return VALUE;
  if (Number.isNaN(which)) {
    let count = 0;
    for (let at = value.indexOf(old); at >= 0; at = value.indexOf(old, at + old.length)) count++;
    fitsCell(value.length + count * (by.length - old.length));
    return value.replaceAll(old, () => by);
  }
  let at = value.indexOf(old);
  // A later occurrence may begin inside the one before it.
  for (let k = whole(which); k > 1 && at >= 0; k--) at = value.indexOf(old, at + 1);
  if (at < 0) return value;
  fitsCell(value.length + by.length - old.length);
  return value.slice(0, at) + by + value.slice(at + old.length);
}

function replace(value: string, start: number, count: number, by: string): PlainValue {
  if (start < 1 || count < 0) return VALUE;
  countable(value);
  const from = whole(start) - 1;
  const kept = value.slice(0, from);
  const rest = value.slice(from + whole(count));
  fitsCell(kept.length + by.length + rest.length);
  return kept + by + rest;
}

function position(
  sought: string,
  within: string,
  start: number,
  find: (sought: string, at: number) => number,
): PlainValue {
  countable(sought);
  countable(within);
  const from = whole(start);
  if (from < 1 || from > within.length + (sought === '' ? 1 : 0)) return VALUE;
  if (sought === '') return from;
  const at = find(sought, from - 1);
  return at < 0 ? VALUE : at + 1;
}

// ---------------------------------------------------------------- joining

/** Every cell of a reference, empty ones included, every element of an array, or the value itself. */
function* pieces(args: readonly FormulaNode[], h: FunctionHelper): Generator<PlainValue> {
  for (const node of args) {
    const value = h.ev(node);
    if (isRef(value)) for (const area of value.areas) yield* itemsOf(h.toArray(refValue([area])));
    else if (isArray(value)) yield* itemsOf(value);
    else yield h.scalar(value);
  }
}

/** Of the row that a tall list ends in, no more than a text has room for: by then it is too long, or they add nothing. */
function* itemsOf(list: ArrayValue): Generator<PlainValue> {
  const { head, last, height } = tallOf(list);
  for (const row of head) yield* row;
  for (let i = Math.min(height - head.length, MAX_TEXT + 1); i > 0; i--) yield* last;
}

function joined(values: Iterable<PlainValue>, between: string, skipEmpty: boolean, h: FunctionHelper): PlainValue {
  const texts: string[] = [];
  let length = -between.length;
  for (const value of values) {
    const one = h.toText(value);
    if (isError(one)) return one;
    if (skipEmpty && one === '') continue;
    length += between.length + one.length;
    // Past the limit only an error can still be the answer.
    if (length <= MAX_TEXT) texts.push(one);
  }
  return length > MAX_TEXT ? VALUE : texts.join(between);
}

const textJoin: WorksheetFunction = (args, h) => {
  const delimiter = h.ev(args[0]!);
  if (takenEach(delimiter, h)) throw new Unsupported('TEXTJOIN with a list of texts to put between');
  const between = h.toText(delimiter);
  if (isError(between)) return between;
  const skipping = h.ev(args[1]!);
  if (takenEach(skipping, h)) throw new Unsupported('TEXTJOIN told more than once whether to skip empty texts');
  const skipEmpty = h.toBool(skipping);
  if (isError(skipEmpty)) return skipEmpty;
  return joined(pieces(args.slice(2), h), between, skipEmpty, h);
};

// ---------------------------------------------------------------- numbers written as text

/** TEXT: a value as a cell of that number format shows it. */
function drawn(value: PlainValue, format: PlainValue, h: FunctionHelper): PlainValue {
  if (isError(value)) return value;
  const code = h.toText(format);
  if (isError(code)) return code;
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
  let shown: number | string = value === BLANK ? 0 : (value as number | string);
  if (typeof shown === 'string') {
    const n = h.textToNumber(shown);
    if (typeof n === 'number') shown = n;
  }
  return shownAs(shown, code, h);
}

/** "[$-40C]" before the code of a date: a language, its low ten bits telling English (9), or its name. */
const LANGUAGE = /\[\$-(?:([0-9a-f]+)|([a-z]{2,3}(?:-[a-z]+)*))(?:,[^\]]*)?\]/gi;

/** Months and days have no names here but English ones. */
function inEnglish(code: string): void {
  if (!/mmm|ddd/i.test(code)) return;
  for (const [, number, name] of code.matchAll(LANGUAGE)) {
    const known =
      name === undefined
        ? number !== undefined && (/^f[48]00$/i.test(number) || [0, 9].includes(Number.parseInt(number, 16) & 0x3ff))
        : /^(?:en|x)(?:-|$)/i.test(name);
    if (!known) throw new Unsupported('a month or a day written in another language');
  }
}

/** What drawing one text costs, in steps. */
const DRAWN = 20;

function shownAs(value: number | string, code: string, h: FunctionHelper): PlainValue {
  h.spend(DRAWN);
  if (code.includes('[$-')) inEnglish(code);
  const { locale, date1904 } = h.ctx;
  const shown = formatValue(value, code === '' ? 'General' : code, { locale, date1904 });
  return shown.hashes ? VALUE : shown.text;
}

function fixed(
  value: LiftedValue,
  placesGiven: LiftedValue | undefined,
  bareGiven: LiftedValue | undefined,
  h: FunctionHelper,
): PlainValue {
  const n = h.toNumber(value);
  if (isError(n)) return n;
  const asked = placesGiven === undefined || placesGiven === MISSING ? 2 : h.toNumber(placesGiven);
  if (isError(asked)) return asked;
  const bare = bareGiven === undefined || bareGiven === MISSING ? false : h.toBool(bareGiven);
  if (isError(bare)) return bare;
  const places = whole(asked);
  if (places > 127) return VALUE;
  const format = (bare ? '0' : '#,##0') + (places > 0 ? '.' + '0'.repeat(places) : '');
  return shownAs(places < 0 ? toTens(n, -places) : n, `${format};-${format}`, h);
}

/** A number to the nearest multiple of ten to a power, worked in doubles. */
function toTens(n: number, power: number): number {
  const unit = power > 308 ? Number.POSITIVE_INFINITY : Number(`1e${power}`);
  return unit === Number.POSITIVE_INFINITY ? 0 : p15(nearest(n / unit) * unit);
}
