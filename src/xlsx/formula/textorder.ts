/**
 * Excel's two notions of "the same text", and its letter case. Comparison operators follow the order Windows gives
 * words, where "æ" equals "ae" and "co-op" stands next to "coop"; look-ups and patterns go letter by letter with case
 * set aside and nothing else.
 *
 * The tables hold what was measured. A character outside them makes the question decline with `Unsupported`: a place in
 * the order is never guessed.
 */
import { readText, spend } from './budget.ts';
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

/** The text with case set aside. */
function folded(s: string): string {
  return ONLY_ASCII.test(s) ? s.toUpperCase() : recased(s, UP, 'ßµ', 'matching');
}

/** Only letters whose case Excel is known to set aside are turned: texts that come out the same match for certain. */
const strictly = (text: string): string =>
  ONLY_ASCII.test(text) ? text.toUpperCase() : Array.from(text, char => UP.get(char) ?? char).join('');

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

const SYMBOLS =
  ' \u00a0!"#$%&()*,./:;?@[\\]^_`{|}~\u00a1\u00bf\u2018\u2019\u201c\u201d\u00a2\u00a3\u00a5\u20ac+<=>' +
  '\u00b1\u00ab\u00bb\u00d7\u00f7\u00a7\u00a9\u00ae\u00b0\u00b5\u00b6\u00b7\u2026\u2022';
const ACCENTED: Readonly<Record<string, string>> = {
  a: 'áàâäãå',
  c: 'ç',
  e: 'éèêë',
  i: 'íìîï',
  n: 'ñ',
  o: 'óòôöõø',
  u: 'úùûü',
  y: 'ýÿ',
};
const JOINED: Readonly<Record<string, string>> = { æ: 'ae', œ: 'oe', ß: 'ss', þ: 'th' };
/** They count only when everything else ties. */
const MARKS = "'-\u2013\u2014";
const NOTHING = '\u00ad\u200d\ufeff';
/** The minus sign: unlike every other sign, as real workbooks show, but its place among them was not measured. */
const APART = '\u2212';

/**
 * A character's weight by its code, capitals as their small letters: the primary weight, plus 1,000 times the second
 * one of a joined letter, plus a million times the accent. 0 is a character outside the order.
 */
const TABLE = new Int32Array(0x2213);
const APART_WEIGHT = 900;
const MARK = -10;
const IGNORED = -1;

const letterWeight = (char: string): number => 200 + char.charCodeAt(0) - 97;
const put = (char: string, weight: number): void => {
  TABLE[char.charCodeAt(0)] = weight;
  const capital = UP.get(char);
  if (capital !== undefined) TABLE[capital.charCodeAt(0)] = weight;
};

[...SYMBOLS].forEach((char, i) => {
  put(char, i + 1);
});
for (let digit = 0; digit <= 9; digit++) put(String(digit), 100 + digit);
for (let c = 97; c <= 122; c++) put(String.fromCharCode(c), 200 + c - 97);
for (const [plain, list] of Object.entries(ACCENTED)) {
  [...list].forEach((char, i) => {
    put(char, letterWeight(plain) + (i + 1) * 1_000_000);
  });
}
for (const [char, pair] of Object.entries(JOINED)) put(char, letterWeight(pair[0]!) + letterWeight(pair[1]!) * 1_000);
put(APART, APART_WEIGHT);
[...MARKS].forEach((char, i) => {
  TABLE[char.charCodeAt(0)] = MARK - i;
});

function weightOf(code: number): number {
  const weight = code < TABLE.length ? TABLE[code]! : 0;
  if (weight !== 0) return weight;
  if (NOTHING.includes(String.fromCharCode(code))) return IGNORED;
  throw unplaced();
}

/** Added to the code of a letter that has a place of its own, which is not known. */
const OWN_PLACE = 10_000;

const ANY_LETTER = /^(?!\p{Default_Ignorable_Code_Point})[\p{Lu}\p{Ll}\p{Lo}]$/u;
/** Kana may stand for each other, and a Turkish i for the plain one. */
const MAY_BE_ANOTHER = /^[\p{Script=Hiragana}\p{Script=Katakana}ıİς]$/u;
const LATIN = /^\p{Script=Latin}$/u;
const WITH_MARKS = /^[a-z]\p{M}+$/iu;
const WITH_STROKES = 'łđħŧ';
/** Arrows, ticks, crosses, stars and boxes, as lists are ticked off with; not the digits in circles. */
const SIGN = /^[\u2190-\u21ff\u2500-\u2775\u2794-\u27bf]$/;

const ownPlaces = new Map<number, number>();

/**
 * For "=": what tells a letter or sign outside the order from every other one, its capital aside. 0 for what may be the
 * same as something else: two letters written as one, wide, raised and joined forms.
 */
function ownPlace(code: number): number {
  let place = ownPlaces.get(code);
  if (place === undefined) {
    const char = String.fromCharCode(code).toLowerCase();
    const single = ANY_LETTER.test(char) && !MAY_BE_ANOTHER.test(char) && char.normalize('NFKC') === char;
    const known =
      single && (!LATIN.test(char) || WITH_MARKS.test(char.normalize('NFD')) || WITH_STROKES.includes(char));
    place = known || SIGN.test(char) ? OWN_PLACE + char.charCodeAt(0) : 0;
    ownPlaces.set(code, place);
  }
  return place;
}

const unplaced = (): Unsupported =>
  new Unsupported("comparing text with characters whose place in Excel's order this app does not know yet");

/** What a text is ordered by. Accents go with the primary weights one by one; marks are pairs of place and weight. */
type TextKey = { readonly primary: number[]; readonly accents: number[]; readonly marks: number[] };

/** For `equality` a letter outside the order needs no place in it, only one of its own. */
function keyOf(text: string, equality: boolean): TextKey {
  const primary: number[] = [];
  const accents: number[] = [];
  const marks: number[] = [];
  // No character beyond 16 bits is in the table, so up to the first one code units are characters.
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at);
    const own = equality && !TABLE[code] ? ownPlace(code) : 0;
    if (own > 0) {
      primary.push(own);
      accents.push(0);
      continue;
    }
    const weight = weightOf(code);
    if (weight > 0) {
      primary.push(weight % 1_000);
      accents.push(Math.floor(weight / 1_000_000));
      const second = Math.floor(weight / 1_000) % 1_000;
      if (second > 0) {
        primary.push(second);
        accents.push(0);
      }
    } else if (weight <= MARK) marks.push(at, MARK - weight + 1);
  }
  return { primary, accents, marks };
}

const signOf = (difference: number): -1 | 1 => (difference < 0 ? -1 : 1);

const sameList = (a: readonly number[], b: readonly number[]): boolean =>
  a.length === b.length && a.every((n, i) => n === b[i]);

/** -1, 0 or 1 in Excel's order, as "<" and "=" see two texts. Case never counts. */
export function compare(a: string, b: string): -1 | 0 | 1 {
  return compared(a, b, false);
}

/** Has a weight of its own and nothing else that counts: by far the most characters. */
const isPlain = (weight: number | undefined): boolean => weight !== undefined && weight > 0 && weight < APART_WEIGHT;

const allPlain = (text: string, from: number): boolean => {
  for (let at = from; at < text.length; at++) if (!isPlain(TABLE[text.charCodeAt(at)])) return false;
  return true;
};

/**
 * The order of two texts of plain characters, which the first difference decides; null for any others. Where only
 * `equality` is asked, nothing after that difference counts.
 */
function plainOrder(a: string, b: string, equality: boolean): -1 | 0 | 1 | null {
  const common = Math.min(a.length, b.length);
  for (let at = 0; at < common; at++) {
    const x = TABLE[a.charCodeAt(at)];
    const y = TABLE[b.charCodeAt(at)];
    if (!isPlain(x) || !isPlain(y)) return null;
    if (x !== y) return equality || (allPlain(a, at + 1) && allPlain(b, at + 1)) ? signOf(x! - y!) : null;
  }
  if (!allPlain(a, common) || !allPlain(b, common)) return null;
  return a.length === b.length ? 0 : signOf(a.length - b.length);
}

/** The place of a character that stands for one letter, digit or sign, its accent aside; 0 for any other. */
const placeOf = (code: number): number => {
  const weight = TABLE[code] ?? 0;
  if (weight === 0) return ownPlace(code);
  return weight > 0 && Math.floor(weight / 1_000) % 1_000 === 0 ? weight % 1_000 : 0;
};

const IGNORABLE = new RegExp(`[${NOTHING}]`, 'g');

/** Letters with their marks as one character each, as nearly every program writes them. */
const whatCounts = (text: string): string => text.replace(IGNORABLE, '').normalize('NFC');

/**
 * Whether two texts are unlike for certain: where they first differ stand two places, or one goes on with words where the
 * other ends. Nothing else in them can make them equal again.
 */
function areApart(a: string, b: string): boolean {
  const common = Math.min(a.length, b.length);
  for (let at = 0; at < common; at++) {
    const [left, right] = [a.charCodeAt(at), b.charCodeAt(at)];
    if (left === right) continue;
    const [x, y] = [placeOf(left), placeOf(right)];
    if (x === 0 || y === 0) return false;
    if (x !== y) return true;
  }
  return hasWords(a.length > b.length ? a : b, common);
}

/** Whether a text holds a letter, a digit or a sign from an offset on. */
function hasWords(text: string, from = 0): boolean {
  for (let at = from; at < text.length; at++) {
    const code = text.charCodeAt(at);
    if (placeOf(code) > 0 || (TABLE[code] ?? 0) > 0 || ANY_LETTER.test(text[at]!)) return true;
  }
  return false;
}

/** With `equality` only 0 or not 0 is asked, which can be told where the order is not known. */
function compared(a: string, b: string, equality: boolean): -1 | 0 | 1 {
  if (a === b) return 0;
  if (!equality) {
    readText(a);
    readText(b);
  }
  const plainly = plainOrder(a, b, equality);
  if (plainly !== null) return plainly;
  const [left, right] = [whatCounts(a), whatCounts(b)];
  if (equality && areApart(left, right)) return 1;
  // Nothing comes before any letter, wherever that has its place.
  if (left === '' && hasWords(right)) return -1;
  if (right === '' && hasWords(left)) return 1;
  const x = keyOf(a, equality);
  const y = keyOf(b, equality);
  const common = Math.min(x.primary.length, y.primary.length);
  for (let i = 0; i < common; i++) {
    if (x.primary[i] === y.primary[i]) continue;
    if (!equality && (x.primary[i] === APART_WEIGHT || y.primary[i] === APART_WEIGHT)) throw unplaced();
    return signOf(x.primary[i]! - y.primary[i]!);
  }
  if (x.primary.length !== y.primary.length) return signOf(x.primary.length - y.primary.length);

  const sameMarks = sameList(x.marks, y.marks);
  let accent: -1 | 0 | 1 = 0;
  for (let i = 0; i < common; i++) {
    if (x.accents[i] === y.accents[i]) continue;
    if (equality) return 1;
    if (accent !== 0 || !sameMarks)
      throw new Unsupported(
        'putting in order text that differs in more than one accent, or in accents and hyphens both',
      );
    accent = signOf(x.accents[i]! - y.accents[i]!);
  }
  if (accent !== 0 || sameMarks) return accent;

  for (let i = 0; i < Math.min(x.marks.length, y.marks.length); i += 2) {
    // The text whose mark stands further left is the greater.
    if (x.marks[i] !== y.marks[i]) return signOf(y.marks[i]! - x.marks[i]!);
    if (x.marks[i + 1] !== y.marks[i + 1]) return signOf(x.marks[i + 1]! - y.marks[i + 1]!);
  }
  return signOf(x.marks.length - y.marks.length);
}

export function equal(a: string, b: string): boolean {
  return compared(a, b, true) === 0;
}

/** Two texts share it exactly when no step of the order tells them apart: to find repeats without comparing pairs. */
export function equalKey(s: string): string {
  const { primary, accents, marks } = keyOf(s, true);
  const placed: string[] = [];
  for (let i = 0; i < marks.length; i += 2) placed.push(`${marks[i]}:${marks[i + 1]}`);
  return `${primary.join(',')}|${accents.join(',')}|${placed.join(',')}`;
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
