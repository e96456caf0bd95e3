/**
 * Text measured, cut, searched, changed, joined and written. Lengths and positions count UTF-16 code units. Excel counts
 * a character beyond 16 bits (an emoji) once; functions whose answer on such text is not known refuse it.
 */
import { formatValue } from '../../numbers/numfmt.ts';
import type { ShownValue } from '../../numbers/types.ts';
import { chargeText, readText, spend } from '../budget.ts';
import * as words from '../callwords.ts';
import { p15 } from '../coerce.ts';
import { lower, proper, search, upper } from '../textorder.ts';
import type {
  ArrayValue,
  ErrorValue,
  FormulaNode,
  FunctionFamily,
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

/** A function of texts and numbers; the first error among them is the answer. */
const of =
  <T extends readonly (string | number)[]>(
    taken: readonly Taken[],
    f: (...values: T) => PlainValue,
  ): WorksheetFunction =>
  (args, h) =>
    lifted(args, h, given => {
      // Charged inside the callback, so a call spread over a list pays for every element and not
      // once for the whole.
      spend(1);
      const values: (string | number)[] = [];
      // The loop runs over what the function expects, not over what was given, so optional
      // arguments at the end arrive as MISSING. Reading from left to right makes the leftmost
      // error the answer.
      for (let i = 0; i < taken.length; i++) {
        const value = readAs(taken[i]!, given[i] ?? MISSING, h);
        // `readAs` returns a string, a number or an error, so an object here can be nothing but an
        // error.
        if (typeof value === 'object') return value;
        if (typeof value === 'string') readText(value);
        values.push(value);
      }
      const answer = f(...(values as unknown as T));
      if (typeof answer === 'string') chargeText(answer);
      return answer;
    });

/**
 * Entries made with `of` get their arguments already read as texts and numbers. T, VALUE, TEXT,
 * FIXED and the joining functions take the raw values instead, because they must still tell a
 * boolean, a blank or a left-out argument apart, or read whole ranges.
 */
export const text = (): FunctionFamily => ({
  LEN: {
    args: 'text',
    does: 'How many characters the text has.',
    phrase: 'how many characters are in {1}',
    word: 'a length',
    fn: of<[string]>(['text'], value => lengthOf(value)),
  },
  LEFT: {
    args: 'text, [how many]',
    does: 'The first characters of the text.',
    said: words.ofCharacters('first'),
    word: 'some text',
    fn: of<[string, number]>(['text', { number: 1 }], (value, count) => (count < 0 ? VALUE : left(value, count))),
  },
  RIGHT: {
    args: 'text, [how many]',
    does: 'The last characters of the text.',
    said: words.ofCharacters('last'),
    word: 'some text',
    fn: of<[string, number]>(['text', { number: 1 }], (value, count) => {
      // The sign is tested before the text, so a negative count gives #VALUE! even for text that
      // would be refused.
      if (count < 0) return VALUE;
      countable(value);
      const units = whole(count);
      // A count of 0.5 becomes 0, and `slice(-0)` would return the whole text, so 0 has its own
      // answer.
      return units === 0 ? '' : value.slice(-units);
    }),
  },
  MID: {
    args: 'text, start, how many',
    does: 'Characters from the middle of the text.',
    phrase: '{3} characters of {1}, from character {2}',
    word: 'some text',
    fn: of<[string, number, number]>(['text', 'number', 'number'], (value, start, count) => {
      // Tested before rounding down: a start of 0.5 is an error. Let through, it would become
      // index -1, which `slice` counts from the end.
      if (start < 1 || count < 0) return VALUE;
      countable(value);
      // Positions in formulas start at 1, in strings at 0. MID("abc",2,5) slices from 1 to 6 and
      // gets "bc", as a slice stops at the end of the text.
      const from = whole(start) - 1;
      return value.slice(from, from + whole(count));
    }),
  },
  UPPER: {
    args: 'text',
    does: 'The text in capitals.',
    phrase: '{1} in capitals',
    word: 'some text',
    fn: of<[string]>(['text'], upper),
  },
  LOWER: {
    args: 'text',
    does: 'The text in small letters.',
    phrase: '{1} in small letters',
    word: 'some text',
    fn: of<[string]>(['text'], lower),
  },
  PROPER: {
    args: 'text',
    does: 'The text with a capital at the start of each word.',
    phrase: '{1} with a capital at the start of each word',
    word: 'some text',
    fn: of<[string]>(['text'], proper),
  },
  TRIM: {
    args: 'text',
    does: 'The text without spaces at its ends, and with one between words.',
    phrase: '{1} without spare spaces',
    word: 'some text',
    fn: of<[string]>(['text'], value => value.replace(/ +/g, ' ').replace(/^ | $/g, '')),
  },
  CLEAN: {
    args: 'text',
    does: 'The text without line breaks and other characters that do not print.',
    phrase: '{1} without characters that do not print',
    word: 'some text',
    fn: of<[string]>(['text'], value => value.replace(/[\0-\x1f]/g, '')),
  },
  SUBSTITUTE: {
    args: 'text, old, new, [which]',
    does: 'Puts new words in place of old ones, everywhere or only the one you say.',
    phrase: '{1} with {2} changed to {3}[, only time {4}]',
    word: 'some text',
    fn: of<[string, string, string, number]>(['text', 'text', 'text', { number: Number.NaN }], substitute),
  },
  REPLACE: {
    args: 'text, start, how many, new',
    does: 'Puts new words in place of so many characters.',
    phrase: '{1} with {3} characters, from character {2}, changed to {4}',
    word: 'some text',
    fn: of<[string, number, number, string]>(['text', 'number', 'number', 'text'], replace),
  },
  FIND: {
    args: 'look for, text, [start]',
    does: 'Where one text stands in another; capitals matter.',
    phrase: 'where {1} first appears in {2}[, from character {3}], capitals counting',
    word: 'a position',
    fn: of<[string, string, number]>(['text', 'text', { number: 1 }], (sought, within, start) =>
      position(sought, within, start, (from, at) => within.indexOf(from, at)),
    ),
  },
  SEARCH: {
    args: 'look for, text, [start]',
    does: 'Where one text stands in another; capitals do not matter, and ? and * stand for any.',
    phrase: 'where {1} first appears in {2}[, from character {3}]',
    word: 'a position',
    fn: of<[string, string, number]>(['text', 'text', { number: 1 }], (sought, within, start) => {
      // Both texts are checked before the test for empty text, so an emoji is refused even when
      // there is nothing to search. Empty text to search in is an error here, whereas `position`
      // alone would find an empty text in it at 1.
      countable(sought);
      countable(within);
      return within === '' ? VALUE : position(sought, within, start, (from, at) => search(from, within, at));
    }),
  },
  REPT: {
    args: 'text, times',
    does: 'The text so many times over.',
    phrase: '{1} repeated {2} times',
    word: 'some text',
    fn: of<[string, number]>(['text', 'number'], (value, times) => {
      if (times < 0) return VALUE;
      const count = whole(times);
      // Empty text is answered before the length is worked out, so any number of repeats will do.
      if (value === '') return '';
      // The length is multiplied out before anything is built, so a huge count costs nothing. "ab"
      // fits 16383 times (32766 units) but not 16384 times (32768).
      return value.length * count > MAX_TEXT ? VALUE : value.repeat(count);
    }),
  },
  EXACT: {
    args: 'text, other text',
    does: 'TRUE when two texts are the same, capitals too.',
    phrase: '{1} and {2} are exactly the same',
    word: 'a test',
    opposite: '{1} and {2} are not exactly the same',
    fn: of<[string, string]>(['text', 'text'], (a, b) => a === b),
  },
  CHAR: {
    args: 'code',
    does: 'The character with this code, from 1 to 255.',
    phrase: 'the character with the number {1}',
    word: 'a character',
    fn: of<[number]>(['number'], n => CHARACTERS[whole(n)] ?? VALUE),
  },
  CODE: {
    args: 'text',
    does: 'The code of the first character.',
    phrase: 'the number of the first character of {1}',
    word: 'a character number',
    fn: of<[string]>(['text'], value => (value === '' ? VALUE : (CODES.get(value[0]!) ?? 63))),
  },
  UNICHAR: {
    args: 'code',
    does: 'The character with this Unicode number.',
    phrase: 'the Unicode character with the number {1}',
    word: 'a character',
    fn: of<[number]>(['number'], n => {
      const code = whole(n);
      if (code < 1 || code > 0x10ffff) return VALUE;
      // Numbers from 0xD800 to 0xDFFF are halves of surrogate pairs, not characters, and give
      // #N/A; numbers out of range give #VALUE! above.
      return code >= 0xd800 && code <= 0xdfff ? NA : String.fromCodePoint(code);
    }),
  },
  UNICODE: {
    args: 'text',
    does: 'The Unicode number of the first character.',
    phrase: 'the Unicode number of the first character of {1}',
    word: 'a character number',
    fn: of<[string]>(['text'], value => value.codePointAt(0) ?? VALUE),
  },
  T: {
    args: 'value',
    does: 'The value when it is text, else nothing.',
    phrase: '{1} if it is text',
    word: 'some text',
    fn: (args, h) =>
      liftedValues([firstOfBlock(args[0]!, h)], h, ([value]) => {
        // Errors pass through, text is kept, and anything else, such as a number or a boolean,
        // becomes empty text.
        const one = plain(value);
        return typeof one === 'string' || isError(one) ? one : '';
      }),
  },
  VALUE: {
    args: 'text',
    does: 'The number that the text spells.',
    phrase: '{1} as a number',
    word: 'a number',
    fn: (args, h) =>
      lifted(args, h, ([value]) => {
        // Booleans are turned away before the number conversion below: VALUE(TRUE) is an error. An
        // empty cell does reach that conversion and gives 0.
        if (typeof value === 'boolean') return VALUE;
        return typeof value === 'string' ? h.textToNumber(value) : h.toNumber(plain(value));
      }),
  },
  CONCATENATE: {
    args: 'text, …',
    does: 'Joins texts into one.',
    phrase: '{then:from1}',
    word: 'some text',
    // The arguments of one call form a single row that occurs once. CONCAT instead walks through
    // every cell of its ranges by way of `pieces`.
    fn: (args, h) => lifted(args, h, values => joined([{ row: values.map(plain), times: 1 }], '', false, h)),
  },
  CONCAT: {
    args: 'text, …',
    most: 253,
    does: 'Joins texts, and whole ranges of them, into one.',
    phrase: '{then:from1}',
    word: 'some text',
    one: [],
    fn: (args, h) => joined(pieces(args, h), '', false, h),
  },
  TEXTJOIN: {
    args: 'between, skip empty, text, …',
    most: 252,
    does: 'Joins texts into one, with something between them.',
    phrase: '{from3} joined with {1} between',
    word: 'some text',
    one: [1, 2],
    fn: textJoin,
  },
  TEXT: {
    args: 'value, format',
    does: 'The value as text, written in a number format such as "0.00".',
    phrase: '{1} written as {2}',
    word: 'some text',
    fn: (args, h) => lifted(args, h, ([value, format]) => drawn(plain(value), plain(format), h)),
  },
  FIXED: {
    args: 'number, [places], [no separators]',
    does: 'The number as text, rounded to so many decimal places.',
    phrase: '{1} written with [{2} ]decimal places',
    word: 'some text',
    // Places and separators are handed on unread, since `fixed` has its own defaults for those
    // left out.
    fn: (args, h) => lifted(args, h, ([n, places, bare]) => fixed(n!, places, bare, h)),
  },
  DOLLAR: {
    args: 'number, [places]',
    does: 'The number as text, written as money.',
    phrase: '{1} written as money[ with {2} decimal places]',
    word: 'some text',
    one: [],
    unsupported: "which is written in this computer's money format",
    fn: () => NA,
  },
});

function readAs(taken: Taken, value: LiftedValue, h: FunctionHelper): string | number | ErrorValue {
  if (taken === 'text') return h.toText(value);
  // The default stands in for an argument left out, as in LEFT("abc",), and not for an empty cell.
  // A plain 'number' has no default, so there even MISSING goes to `toNumber`.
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

/**
 * The table read backwards. Code 0 has no character in it and is entered under the null character.
 * CODE answers 63, the question mark, for characters that are not found here.
 */
const CODES: ReadonlyMap<string, number> = new Map(CHARACTERS.map((character, code) => [character ?? '\0', code]));

/**
 * Without the u flag this matches either half of a surrogate pair, and a lone half too. Without
 * the g flag `test` keeps no position between calls, so the pattern can be shared.
 */
const BEYOND = /[\ud800-\udfff]/;

/** Refuses text in which Excel may count characters otherwise. */
function countable(value: string): void {
  // Thrown rather than returned: a refusal is not an error value, and a formula could take an
  // error value for a real answer.
  if (BEYOND.test(value)) throw new Unsupported('counting characters in text with an emoji or a character like one');
}

function lengthOf(value: string): number {
  // Text without surrogates has one unit to a character, so its length is the count. Otherwise the
  // loop goes by code points, and an emoji with a letter after it counts 2, not 3.
  if (!BEYOND.test(value)) return value.length;
  let count = 0;
  for (const _character of value) count++;
  return count;
}

function left(value: string, count: number): string {
  const most = whole(count);
  if (!BEYOND.test(value)) return value.slice(0, most);
  // `end` is in UTF-16 units while `taken` is in characters. For one character of an emoji and a
  // letter, `end` stops at 2, so the pair is not cut in half.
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
  // Nothing to look for leaves the text as it is, whatever `which` says, so this comes before the
  // check of `which`.
  if (old === '') return value;
  // NaN, which stands for all occurrences, is not less than 1 and passes on to the branch below.
  if (which < 1) return VALUE;
  if (Number.isNaN(which)) {
    // Splitting and joining takes both texts literally; "$&" in the new text has no special
    // meaning.
    const pieces = value.split(old);
    spend(pieces.length >> 1);
    // The new length is worked out before the text is joined: 20000 letters each changed to two
    // make 20000 + 20000 * 1 = 40000, which is refused.
    fitsCell(value.length + (pieces.length - 1) * (by.length - old.length));
    return pieces.join(by);
  }
  let at = value.indexOf(old);
  // A later occurrence may begin inside the one before it.
  for (let k = whole(which); k > 1 && at >= 0; k--) at = value.indexOf(old, at + 1);
  // Fewer occurrences than asked for is no error; the text comes back unchanged.
  if (at < 0) return value;
  fitsCell(value.length + by.length - old.length);
  return value.slice(0, at) + by + value.slice(at + old.length);
}

function replace(value: string, start: number, count: number, by: string): PlainValue {
  if (start < 1 || count < 0) return VALUE;
  // Only the text that positions are counted in is checked. The new text goes in whole, so an
  // emoji there does no harm.
  countable(value);
  // A start past the end is allowed. REPLACE("abc",9,1,"X") keeps all of "abc", has no rest and
  // appends, giving "abcX".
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
  // The answer is itself a count of characters, so an emoji anywhere in either text is refused,
  // even after the match.
  countable(sought);
  countable(within);
  const from = whole(start);
  // Empty text may also be sought one place past the end, so FIND("","abc",4) is 4. Anything else
  // has to start on a character.
  if (from < 1 || from > within.length + (sought === '' ? 1 : 0)) return VALUE;
  if (sought === '') return from;
  // `find` works with indexes from 0 and a negative number for no match, hence the shift by one
  // going in and coming out.
  const at = find(sought, from - 1);
  return at < 0 ? VALUE : at + 1;
}

// ---------------------------------------------------------------- joining

/** A row of values, and how many of them in turn are that very row. */
type Rows = { readonly row: readonly PlainValue[]; times: number };

/** Every cell of a reference, empty ones included, every element of an array, or the value itself. */
function* pieces(args: readonly FormulaNode[], h: FunctionHelper): Generator<Rows> {
  // Arguments are evaluated as the rows are asked for. When `joined` stops at an error, the
  // arguments after it are not evaluated.
  for (const node of args) {
    const value = h.ev(node);
    // A reference may be made of several areas, which are turned into arrays one by one, in order.
    if (isRef(value)) for (const area of value.areas) yield* rowsOf(h.toArray(refValue([area])));
    else if (isArray(value)) yield* rowsOf(value);
    else yield { row: [h.scalar(value)], times: 1 };
  }
}

/** Empty rows are one and the same object, however many there are between two cells. */
function* rowsOf(list: ArrayValue): Generator<Rows> {
  const { head, last, height } = tallOf(list);
  // Starting from the last row with a count of 0 lets empty rows at the top join this run. If
  // there are none, a run of 0 is yielded, which `joined` skips.
  let now: Rows = { row: last, times: 0 };
  for (const row of head) {
    // Compared by identity, not by content: two rows with equal values but separate objects stay
    // separate runs, which costs time but changes no answer.
    if (row !== now.row) {
      yield now;
      now = { row, times: 0 };
    }
    now.times++;
  }
  yield now;
  // The rows below the head come as one run, however many they are. A head of 3 rows in a list
  // 1000 high leaves a run of 997.
  yield { row: last, times: height - head.length };
}

function joined(rows: Iterable<Rows>, between: string, skipEmpty: boolean, h: FunctionHelper): PlainValue {
  const texts: string[] = [];
  // Each text adds itself and one separator, but the first has none before it, so the count starts
  // one separator short. "a" and "c" with a dash: -1 + 2 + 2 = 3, the length of "a-c".
  let length = -between.length;
  for (const { row, times } of rows) {
    if (times === 0) continue;
    // A column is as many rows of a single value.
    spend(1 + (row.length >> 2));
    const before = length;
    const own: string[] = [];
    for (const value of row) {
      const one = h.toText(value);
      if (isError(one)) return one;
      // Without a separator an empty text changes nothing and can be left out. With one it has to
      // stay, unless empties are skipped, because its separator still shows.
      if (one === '' && (skipEmpty || between === '')) continue;
      length += between.length + one.length;
      // Past the limit only an error can still be the answer.
      if (length <= MAX_TEXT) own.push(one);
    }
    // The row was measured once; its repeats are added by multiplication. A whole column of empty
    // cells therefore goes past the limit without its dashes being built.
    length += (length - before) * (times - 1);
    // Nothing is added once the limit is passed. `own` may then be incomplete, but the answer can
    // no longer be a text.
    if (length <= MAX_TEXT && own.length > 0) for (let i = 0; i < times; i++) texts.push(...own);
  }
  // This waits until all rows are read, so an error in a later cell wins over #VALUE! for the
  // length.
  if (length > MAX_TEXT) return VALUE;
  const text = texts.join(between);
  chargeText(text);
  return text;
}

const textJoin: WorksheetFunction = (args, h) => {
  // The separator is settled first, then the skip flag, then the texts, so an error in an earlier
  // argument wins over one in a later.
  const delimiter = h.ev(args[0]!);
  if (takenEach(delimiter, h)) throw new Unsupported('TEXTJOIN with a list of texts to put between');
  const between = h.toText(delimiter);
  if (isError(between)) return between;
  const skipping = h.ev(args[1]!);
  if (takenEach(skipping, h)) throw new Unsupported('TEXTJOIN told more than once whether to skip empty texts');
  // Left out, the flag means skip: TEXTJOIN("-",,A1:A3) with an empty A2 gives "a-c".
  const skipEmpty = skipping === MISSING ? true : h.toBool(skipping);
  if (isError(skipEmpty)) return skipEmpty;
  return joined(pieces(args.slice(2), h), between, skipEmpty, h);
};

// ---------------------------------------------------------------- numbers written as text

/** TEXT: a value as a cell of that number format shows it. */
function drawn(value: PlainValue, format: PlainValue, h: FunctionHelper): PlainValue {
  if (isError(value)) return value;
  // The format is read before booleans are answered, so an error in the format wins even though a
  // boolean makes no use of it.
  const code = h.toText(format);
  if (isError(code)) return code;
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
  let shown: number | string = value === BLANK ? 0 : (value as number | string);
  if (typeof shown === 'string') {
    // Text that spells a number is drawn as that number, so "12" under 0.0 gives "12.0". Other
    // text stays text and is left to the format.
    const n = h.textToNumber(shown);
    if (typeof n === 'number') shown = n;
  }
  return shownAs(shown, code, h);
}

/** "[$-40C]" before the code of a date: a language, its low ten bits telling English (9), or its name. */
const LANGUAGE = /\[\$-(?:([0-9a-f]+)|([a-z]{2,3}(?:-[a-z]+)*))(?:,[^\]]*)?\]/gi;

const NAMED_DATE = /mmm|ddd/i;

/** A language that a code asks for is not written here, unless it is English. */
function inEnglish(code: string): void {
  // Three or more letters m or d in a row write a name. A code without them holds nothing to
  // translate, so its language does not matter.
  if (!NAMED_DATE.test(code)) return;
  for (const [, number, name] of code.matchAll(LANGUAGE)) {
    // 409 in hexadecimal has the low ten bits 9 and passes; 40C has 12 and is refused. Low bits of
    // 0 name no language and pass too. Every tag in the code is checked, not just the first.
    const known =
      name === undefined
        ? number !== undefined && (/^f[48]00$/i.test(number) || [0, 9].includes(Number.parseInt(number, 16) & 0x3ff))
        : /^(?:en|x)(?:-|$)/i.test(name);
    if (!known) throw new Unsupported('a month or a day written in another language');
  }
}

/** What drawing one text costs, in steps, and each letter of its code. */
const DRAWN = 20;
const PLACED = 1 / 8;

function shownAs(value: number | string, code: string, h: FunctionHelper): PlainValue {
  // Paid before drawing. A code of eight letters such as #,##0.00 costs 20 + 1 = 21 steps.
  h.spend(DRAWN + Math.ceil(code.length * PLACED));
  if (code.includes('[$-')) inEnglish(code);
  const { locale, date1904, dateLanguages } = h.ctx;
  const draw = (tag: string): ShownValue =>
    formatValue(value, tag + (code === '' ? 'General' : code), { locale, date1904 });
  // A code that writes a name without saying in which language is open when the context offers
  // several languages to choose from.
  const isOpen = dateLanguages !== undefined && NAMED_DATE.test(code) && !code.includes('[$-');
  // An open code is drawn once for each possible language, so `dateLanguages` has to give at least
  // one. If all the texts agree, the choice makes no difference and the first is the answer.
  const [shown, ...others] = isOpen ? dateLanguages().map(language => draw(`[$-${language}]`)) : [draw('')];
  if (others.some(({ text }) => text !== shown!.text)) {
    throw new Unsupported('a month or a day in a language that the answers beside it leave open');
  }
  // Where a cell would show hashes there is no text to give, so the answer is #VALUE!.
  if (shown!.hashes) return VALUE;
  chargeText(shown!.text);
  return shown!.text;
}

function fixed(
  value: LiftedValue,
  placesGiven: LiftedValue | undefined,
  bareGiven: LiftedValue | undefined,
  h: FunctionHelper,
): PlainValue {
  const n = h.toNumber(value);
  if (isError(n)) return n;
  // Left out, the places are 2 and the separators stay. The arguments are read in order, so the
  // first error among them is the answer.
  const asked = placesGiven === undefined || placesGiven === MISSING ? 2 : h.toNumber(placesGiven);
  if (isError(asked)) return asked;
  const bare = bareGiven === undefined || bareGiven === MISSING ? false : h.toBool(bareGiven);
  if (isError(bare)) return bare;
  const places = whole(asked);
  if (places > 127) return VALUE;
  // Two places give #,##0.00; one place without separators gives 0.0. No places, or negative ones,
  // leave out the point as well.
  const format = (bare ? '0' : '#,##0') + (places > 0 ? '.' + '0'.repeat(places) : '');
  // The second half of the format is for negative numbers and writes their minus itself. Negative
  // places are rounded off beforehand, since the format can only round to the right of the point.
  return shownAs(places < 0 ? toTens(n, -places) : n, `${format};-${format}`, h);
}

/** A number to the nearest multiple of ten to a power, worked in doubles. */
function toTens(n: number, power: number): number {
  // 1E+308 is the largest power of ten that a double holds. Reading the power from text gives the
  // double nearest to it.
  const unit = power > 308 ? Number.POSITIVE_INFINITY : Number(`1e${power}`);
  // For an endless unit the sum below would be 0 times Infinity, which is NaN, so 0 is returned
  // first. Otherwise 1234.567 to hundreds is 12.34567, then 12, then 1200.
  return unit === Number.POSITIVE_INFINITY ? 0 : p15(nearest(n / unit) * unit);
}
