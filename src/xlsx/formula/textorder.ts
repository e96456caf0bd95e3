/**
 * Excel's two notions of "the same text", and its letter case. Comparison operators follow the order Windows gives
 * words, where "æ" equals "ae" and "co-op" stands next to "coop"; look-ups and patterns go letter by letter with case
 * set aside and nothing else.
 *
 * The tables hold what was measured. A character outside them makes the question decline with `Unsupported`: a place in
 * the order is never guessed.
 */
import { readText, spend } from './budget.ts';
import { CAPITAL, COMBINING, hasNoAccent, MARK, PAIRS, PLAIN, placeOf, UNPLACED, weights } from './textweights.ts';
import { Unsupported } from './values.ts';

// ---------------------------------------------------------------- letter case

const UP = new Map<string, string>();
for (let c = 97; c <= 122; c++) UP.set(String.fromCharCode(c), String.fromCharCode(c - 32));
for (let c = 0xe0; c <= 0xfe; c++) if (c !== 0xf7) UP.set(String.fromCharCode(c), String.fromCharCode(c - 32));
UP.set('ÿ', 'Ÿ');
UP.set('œ', 'Œ');
const DOWN: ReadonlyMap<string, string> = new Map([...UP].map(([small, capital]) => [capital, small]));

const hasCase = (char: string): boolean => char.toUpperCase() !== char || char.toLowerCase() !== char;

const ONLY_ASCII = /^[\0-\x7f]*$/;

/** `turns` are the letters that change; of the rest only those in `stays` or without a case are known to stay. */
function recased(text: string, turns: ReadonlyMap<string, string>, extra: string, what: string): string {
  // Letters added one by one to a text would take some thirty bytes each for as long as it is kept.
  const out: string[] = [];
  for (const char of text) {
    const turned = turns.get(char);
    if (turned !== undefined) out.push(turned);
    else if (char < '\x80' || UP.has(char) || DOWN.has(char) || extra.includes(char) || !hasCase(char)) out.push(char);
    else throw new Unsupported(`${what} letters beyond the ones whose case this app knows Excel's way with`);
  }
  return out.join('');
}

const TO_CAPITALS: ReadonlyMap<string, string> = new Map([...UP, ['ı', 'I']]);
const TO_SMALL: ReadonlyMap<string, string> = new Map([...DOWN, ['İ', 'i']]);

export function upper(s: string): string {
  return ONLY_ASCII.test(s) ? s.toUpperCase() : recased(s, TO_CAPITALS, 'ßµİ', 'upper-casing');
}

export function lower(s: string): string {
  return ONLY_ASCII.test(s) ? s.toLowerCase() : recased(s, TO_SMALL, 'ßµı', 'lower-casing');
}

const LETTER = /\p{L}/u;

/** A capital after anything that is no letter, digits and apostrophes included: O'Neil 2Nd. */
export function proper(s: string): string {
  if (ONLY_ASCII.test(s)) return s.replace(/[a-z]+/gi, word => word[0]!.toUpperCase() + word.slice(1).toLowerCase());
  const out: string[] = [];
  let inWord = false;
  for (const char of s) {
    const letter = LETTER.test(char);
    out.push(!letter ? char : inWord ? lower(char) : upper(char));
    inWord = letter;
  }
  return out.join('');
}

/** The capital of a small letter, where Windows has nothing else between the two; null for any other character. */
function capitalOf(char: string): string | null {
  const capital = char.toUpperCase();
  if (capital === char || capital.length !== 1 || char.length !== 1) return null;
  const { script, primary, accent, form } = weights();
  const [small, large] = [char.charCodeAt(0), capital.charCodeAt(0)];
  const alike = [script, primary, accent].every(weight => weight[small] === weight[large]);
  return alike && script[small] !== 0 && form[large] === form[small]! + CAPITAL ? capital : null;
}

/** Only letters whose case Excel is known to set aside are turned: texts that come out the same match for certain. */
export const strictly = (text: string): string =>
  ONLY_ASCII.test(text) ? text.toUpperCase() : Array.from(text, char => capitalOf(char) ?? char).join('');

/** The text with case set aside, where that is known of each of its letters. */
function folded(text: string): string {
  const capitals = strictly(text);
  for (const char of capitals) {
    if (char < '\x80' || 'ßµ'.includes(char) || !hasCase(char) || capitalOf(char.toLowerCase()) === char) continue;
    throw new Unsupported(`matching letters beyond the ones whose case this app knows Excel's way with`);
  }
  return capitals;
}

/** Letters are one that any way of setting case aside might take for one: texts that still differ never match. */
export function loosely(text: string): string {
  if (ONLY_ASCII.test(text)) return text.toUpperCase();
  const capitals = text.toLowerCase().toUpperCase();
  // A letter whose capital is written as two is turned by itself.
  return capitals.length === text.length ? capitals : Array.from(text, looseLetter).join('');
}

function looseLetter(char: string): string {
  if (char === 'ı' || char === 'İ') return 'I';
  const small = char.toLowerCase();
  const capital = small.toUpperCase();
  return capital.length === small.length ? capital : small;
}

export function sameLetters(a: string, b: string): boolean {
  if (a === b) return true;
  spend((a.length + b.length) >> 7);
  if (loosely(a) !== loosely(b)) return false;
  return strictly(a) === strictly(b) || folded(a) === folded(b);
}

// ---------------------------------------------------------------- the order of words

/**
 * What a text is ordered by, each list asked only where those before it tie. Marks count only then, as pairs of where one
 * stands and its weight. Doubts are whatever Excel may or may not count besides, as pairs of place and character.
 */
type TextKey = {
  readonly places: number[];
  readonly accents: number[];
  readonly capitals: number[];
  readonly marks: number[];
  readonly doubts: number[];
};

const KOREAN_LETTERS = /[\u1100-\u11ff\ua960-\ua97f\ud7b0-\ud7ff]/;
/** What newer lists of characters have: to Windows it may still be nothing. */
const VISIBLE = /^(?!\p{Default_Ignorable_Code_Point})[\p{L}\p{M}\p{N}\p{P}\p{S}]$/u;

function keyOf(text: string): TextKey {
  const known = weights();
  const key: TextKey = { places: [], accents: [], capitals: [], marks: [], doubts: [] };
  const { places, accents, capitals, marks, doubts } = key;

  const add = (code: number, at: number): void => {
    const script = known.script[code]!;
    const form = known.form[code]! & ~CAPITAL;
    if (script === 0) {
      const char = String.fromCharCode(code);
      const pair = PAIRS.get(char);
      if (pair !== undefined) for (let nth = 0; nth < pair.length; nth++) add(pair.charCodeAt(nth), at);
      else if (VISIBLE.test(char)) doubts.push(places.length, code);
    } else if (script === COMBINING) {
      if (accents.length === 0) accents.push(known.accent[code]!);
      else accents[accents.length - 1]! += known.accent[code]!;
    } else {
      if (script === MARK) marks.push(at, known.primary[code]!);
      else {
        places.push(placeOf(known, code));
        accents.push(hasNoAccent(known, code) ? PLAIN : known.accent[code]!);
        capitals.push(known.form[code]! & CAPITAL);
      }
      if (form !== PLAIN) doubts.push(places.length, form);
    }
  };

  // Korean letters written apart may be the same as those written together.
  const apart = KOREAN_LETTERS.test(text);
  const joined = apart ? text.normalize('NFC') : text;
  for (let at = 0; at < joined.length; at++) add(joined.charCodeAt(at), at);
  if (apart) doubts.push(-1, 0);
  while (accents.at(-1) === PLAIN) accents.pop();
  return key;
}

const signOf = (difference: number): -1 | 0 | 1 => (difference < 0 ? -1 : difference > 0 ? 1 : 0);

const sameList = (a: readonly number[], b: readonly number[]): boolean =>
  a.length === b.length && a.every((n, i) => n === b[i]);

/** By the first difference; a list that ends there comes first. */
function listOrder(a: readonly number[], b: readonly number[]): -1 | 0 | 1 {
  const common = Math.min(a.length, b.length);
  for (let i = 0; i < common; i++) if (a[i] !== b[i]) return signOf(a[i]! - b[i]!);
  return signOf(a.length - b.length);
}

/** The text whose mark stands further left is the greater. */
function markOrder(a: readonly number[], b: readonly number[]): -1 | 0 | 1 {
  for (let i = 0; i < Math.min(a.length, b.length); i += 2) {
    if (a[i] !== b[i]) return signOf(b[i]! - a[i]!);
    if (a[i + 1] !== b[i + 1]) return signOf(a[i + 1]! - b[i + 1]!);
  }
  return signOf(a.length - b.length);
}

/** The order of two texts that plain characters decide, capitals aside; null for any others. */
function plainOrder(a: string, b: string): -1 | 0 | 1 | null {
  const { plain } = weights();
  const common = Math.min(a.length, b.length);
  for (let at = 0; at < common; at++) {
    const [left, right] = [a.charCodeAt(at), b.charCodeAt(at)];
    if (left === right) continue;
    const [x, y] = [plain[left]!, plain[right]!];
    if (x === 0 || y === 0) return null;
    if (x !== y) return signOf(x - y);
  }
  if (a.length === b.length) return 0;
  const next = (a.length > b.length ? a : b).charCodeAt(common);
  return plain[next] === 0 ? null : signOf(a.length - b.length);
}

/** The first character that a test holds for, from where two texts begin to differ. */
function named(a: string, b: string, test: (code: number) => boolean): string {
  const [left, right] = [[...a], [...b]];
  const from = left.findIndex((char, i) => char !== right[i]);
  const rest = from < 0 ? right.slice(left.length) : [...left.slice(from), ...right.slice(from)];
  return rest.find(char => test(char.charCodeAt(0))) ?? rest[0]!;
}

function unplaced(a: string, b: string): Unsupported {
  const known = weights();
  const char = named(a, b, code => known.script[code] !== 0 && placeOf(known, code) >= UNPLACED);
  return new Unsupported(`putting in order text with "${char}", whose place among others this app does not know yet`);
}

function doubtful(a: string, b: string): Unsupported {
  const char = named(a, b, code => keyOf(String.fromCharCode(code)).doubts.length > 0);
  return new Unsupported(`comparing text that differs only by "${char}", which Excel may see as no difference`);
}

/** -1, 0 or 1 in Excel's order, as "<" and "=" see two texts: capitals count only with `matchCase`. */
export function compare(a: string, b: string, matchCase = false): -1 | 0 | 1 {
  if (a === b) return 0;
  readText(a);
  readText(b);
  const plainly = plainOrder(a, b);
  if (plainly !== null && !(matchCase && plainly === 0)) return plainly;
  const [x, y] = [keyOf(a), keyOf(b)];
  const at = x.places.findIndex((place, i) => place !== y.places[i]);
  if (at >= 0 && at < y.places.length && Math.max(x.places[at]!, y.places[at]!) >= UNPLACED) throw unplaced(a, b);
  const order = listOrder(x.places, y.places) || listOrder(x.accents, y.accents);
  if (order !== 0) return order;
  if (!sameList(x.doubts, y.doubts)) throw doubtful(a, b);
  return (matchCase ? listOrder(x.capitals, y.capitals) : 0) || markOrder(x.marks, y.marks);
}

/** A hyphen, an apostrophe and their like, which count among words only where nothing else differs. */
const isMark = (code: number): boolean => weights().script[code] === MARK;
const hasMark = (text: string): boolean => {
  for (let at = 0; at < text.length; at++) if (isMark(text.charCodeAt(at))) return true;
  return false;
};

/** The order of two texts if marks counted as all other signs do, before every letter and digit; null where that is in doubt. */
function countedOrder(a: string, b: string): -1 | 0 | 1 | null {
  const common = Math.min(a.length, b.length);
  for (let at = 0; at < common; at++) {
    const [left, right] = [a.charCodeAt(at), b.charCodeAt(at)];
    const known = isMark(left) || isMark(right) ? 0 : plainOrder(a[at]!, b[at]!);
    if (known === null) return null;
    if (known !== 0) return known;
    if (left === right || !(isMark(left) || isMark(right))) continue;
    // Which of two signs comes first is not known.
    const other = isMark(left) ? right : left;
    if (isMark(left) === isMark(right) || weights().plain[other]! < weights().plain[ZERO]!) return null;
    return isMark(left) ? -1 : 1;
  }
  return signOf(a.length - b.length);
}
const ZERO = '0'.charCodeAt(0);

/** The order of two texts, where it is the same whether hyphens and apostrophes count as other signs do or not. */
export function certainOrder(a: string, b: string): -1 | 0 | 1 {
  const order = compare(a, b);
  if (order === 0 || !(hasMark(a) || hasMark(b)) || countedOrder(a, b) === order) return order;
  throw new Unsupported(
    'a near match among texts with hyphens or apostrophes (VLOOKUP and MATCH that end in FALSE look for the very text)',
  );
}

/** Whether "=" calls two texts the same, which can be told of more texts than their order. */
export function equal(a: string, b: string): boolean {
  if (a === b) return true;
  const plainly = plainOrder(a, b);
  if (plainly !== null) return plainly === 0;
  const [x, y] = [keyOf(a), keyOf(b)];
  if (!sameList(x.places, y.places) || !sameList(x.accents, y.accents) || !sameList(x.marks, y.marks)) return false;
  if (!sameList(x.doubts, y.doubts)) throw doubtful(a, b);
  return true;
}

/**
 * To find equal texts without comparing pairs: they share it. So do texts that may be equal, for all that is known, and
 * no others.
 */
export function equalKey(s: string): string {
  const { places, accents, marks } = keyOf(s);
  return `${places.join(',')}|${accents.join(',')}|${marks.join(',')}`;
}

/** For functions whose way of matching is not settled: the answer both ways give. */
export function agreed(a: string, b: string): boolean {
  const letters = sameLetters(a, b);
  if (letters !== equal(a, b)) throw new Unsupported('matching text that Excel matches two ways, which disagree here');
  return letters;
}

// ---------------------------------------------------------------- patterns

/**
 * A pattern cut at its "*"s. Between two of them stand characters, null for "?". The first stretch that fits is always
 * as good as a later one, so a pattern is matched from left to right without ever going back further than one stretch.
 */
type Pattern = readonly (readonly (string | null)[])[];

type Fold = (text: string) => string;

/** The last pattern read, by how case was set aside: a criterion is asked of one cell after another. */
const patterns = new Map<Fold, { readonly text: string; readonly pattern: Pattern }>();

function patternOf(text: string, fold: Fold): Pattern {
  const last = patterns.get(fold);
  if (last?.text === text) return last.pattern;
  spend(5 + 2 * text.length);
  const chars = [...fold(text)];
  const stretches: (string | null)[][] = [[]];
  for (let i = 0; i < chars.length; i++) {
    const char = chars[i]!;
    const next = chars[i + 1];
    if (char === '~' && (next === '*' || next === '?' || next === '~')) {
      stretches.at(-1)!.push(next);
      i++;
    } else if (char === '*') stretches.push([]);
    else stretches.at(-1)!.push(char === '?' ? null : char);
  }
  patterns.set(fold, { text, pattern: stretches });
  return stretches;
}

function fits(stretch: readonly (string | null)[], chars: readonly string[], at: number): boolean {
  if (at < 0 || at + stretch.length > chars.length) return false;
  for (let i = 0; i < stretch.length; i++) {
    const char = stretch[i];
    if (char !== null && char !== chars[at + i]) return false;
  }
  return true;
}

/** Where the stretches from `first` up to `last` have all been found, one after another from `at`; -1 if they are not. */
function findAll(pattern: Pattern, first: number, last: number, chars: readonly string[], at: number): number {
  let from = at;
  for (let i = first; i < last; i++) {
    const stretch = pattern[i]!;
    while (!fits(stretch, chars, from)) if (++from > chars.length) return -1;
    from += stretch.length;
  }
  return from;
}

/** A pattern may be tried at every letter of a text, each time nearly to its end. */
const matched = (pattern: string, text: string): void => spend((text.length * (128 + pattern.length)) >> 8);

/** Whether the whole text is as the pattern says: "*" any run, "?" any one character, "~" makes either plain. */
export function wildMatch(pattern: string, text: string): boolean {
  matched(pattern, text);
  return whicheverCase(fold => matches(pattern, text, fold), false);
}

/** As `wildMatch`, where no answer may be missing: letters whose case is not known count as they are written. */
export function strictMatch(pattern: string, text: string): boolean {
  matched(pattern, text);
  return matches(pattern, text, strictly);
}

/** The first place at or after `start` where the pattern fits, in characters from 0, or -1. */
export function search(find: string, within: string, start: number): number {
  matched(find, within);
  return whicheverCase(fold => placeIn(find, within, start, fold), -1);
}

/** The answer that holds however Excel sets case aside. What is `none` loosely is none at all. */
function whicheverCase<T>(answer: (fold: Fold) => T, none: T): T {
  const loose = answer(loosely);
  return loose === none || answer(strictly) === loose ? loose : answer(folded);
}

function matches(pattern: string, text: string, fold: Fold): boolean {
  const stretches = patternOf(pattern, fold);
  const chars = [...fold(text)];
  const first = stretches[0]!;
  if (!fits(first, chars, 0)) return false;
  if (stretches.length === 1) return first.length === chars.length;
  const last = stretches.at(-1)!;
  const from = findAll(stretches, 1, stretches.length - 1, chars, first.length);
  return from >= 0 && chars.length - last.length >= from && fits(last, chars, chars.length - last.length);
}

function placeIn(find: string, within: string, start: number, fold: Fold): number {
  const stretches = patternOf(find, fold);
  const chars = [...fold(within)];
  for (let at = start; at < chars.length; at++) {
    if (!fits(stretches[0]!, chars, at)) continue;
    // What does not follow here does not follow further right either.
    return findAll(stretches, 1, stretches.length, chars, at + stretches[0]!.length) < 0 ? -1 : at;
  }
  return -1;
}
