/**
 * A number-format code read once into what the drawers need.
 *
 * A code is up to four sections between ";". Each is read into tokens, then analysed: what kind of thing it draws, and
 * at which tokens its digits, commas and minutes stand, so that drawing a cell never searches the code again. No code
 * is refused; what makes no sense is passed over, as Excel does when a file holds it.
 */
import { dateNames, ENGLISH } from './datenames.ts';
import { PALETTE_56 } from './palette.ts';
import type {
  CommaRole,
  CompiledCode,
  DateNames,
  DateSection,
  FormatCondition,
  FormatSection,
  FormatToken,
  FractionSection,
  NumberSection,
  ScientificSection,
  SectionChoice,
  TokenizedSection,
} from './types.ts';

/** The section texts of a code: a ";" in quotes, in brackets or after "\", "_" or "*" separates nothing. */
export function splitSections(code: string): string[] {
  // Skips over quoted, bracketed and escaped stretches, so that only a bare ";" cuts. The
  // separators are left out, and joining the sections with ";" gives the code back, which stepCode
  // relies on.
  const sections: string[] = [];
  let start = 0;
  let at = 0;
  while (at < code.length) {
    const c = code[at]!;
    // A quote or bracket that is never closed takes the rest of the code, later semicolons
    // included, into the current section.
    if (c === '"') at = past(code, '"', at + 1);
    else if (c === '[') at = past(code, ']', at + 1);
    else if (c === '\\' || c === '_' || c === '*') at += 2;
    else {
      if (c === ';') {
        sections.push(code.slice(start, at));
        start = at + 1;
      }
      at++;
    }
  }
  // The rest is added even when it is empty, so an empty code gives one empty section and "0;"
  // gives two.
  sections.push(code.slice(start));
  return sections;
}

/** The position after the next `mark`, or the text's end without one. */
function past(text: string, mark: string, from: number): number {
  const found = text.indexOf(mark, from);
  return found < 0 ? text.length : found + 1;
}

// ---------------------------------------------------------------- tokens

const NAMED_COLORS: ReadonlyMap<string, string> = new Map([
  ['black', '#000000'],
  ['blue', '#0000FF'],
  ['cyan', '#00FFFF'],
  ['green', '#00FF00'],
  ['magenta', '#FF00FF'],
  ['red', '#FF0000'],
  ['white', '#FFFFFF'],
  ['yellow', '#FFFF00'],
]);

/** A condition, matched against a bracket's text without its white space. */
const COND = /^(<=|>=|<>|<|>|=)([+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?)$/;

/**
 * The sticky flag makes a pattern match only at the position matchAt sets, not somewhere further
 * on.
 */
const WORDS = /General|AM\/PM|A\/P/iy;
/**
 * A run is one letter repeated, in either case, so "ddmm" is read as two runs.
 */
const DATE_RUN = /y+|m+|d+|h+|s+/iy;
const DIGITS = /\d+/y;

/**
 * Walks the section once. Colours, conditions and country brackets become properties of the
 * section and leave no token; of several colours the last known one holds, of several conditions
 * the first.
 */
export function tokenize(section: string): TokenizedSection {
  const tokens: FormatToken[] = [];
  let color: string | null = null;
  let cond: FormatCondition | null = null;
  let names: DateNames = ENGLISH;
  let at = 0;

  // Neighbouring literals are joined into one token, so '"a"b' gives a single literal "ab". An
  // empty text adds nothing.
  const literal = (text: string): void => {
    if (text === '') return;
    const last = tokens.at(-1);
    if (last?.t === 'lit') tokens[tokens.length - 1] = { t: 'lit', v: last.v + text };
    else tokens.push({ t: 'lit', v: text });
  };

  while (at < section.length) {
    const c = section[at]!;
    const next = section[at + 1];
    // Quotes, escapes and brackets are taken before any letter is looked at, so that the "d" in a
    // quoted word is not read as a day.
    if (c === '"') {
      const end = section.indexOf('"', at + 1);
      literal(section.slice(at + 1, end < 0 ? undefined : end));
      at = past(section, '"', at + 1);
      continue;
    }
    if (c === '\\') {
      literal(next ?? '');
      at += 2;
      continue;
    }
    if (c === '_' || c === '*') {
      // At the end of the section there is no character to take, and a space stands in for it.
      tokens.push({ t: c === '_' ? 'pad' : 'fill', v: next ?? ' ' });
      at += 2;
      continue;
    }
    if (c === '[') {
      const end = section.indexOf(']', at + 1);
      if (end < 0) {
        literal(section.slice(at));
        break;
      }
      const body = section.slice(at + 1, end);
      at = end + 1;
      // Three answers are told apart: undefined means the bracket is no colour and is read
      // further, while null means a colour number outside the palette, which uses up the bracket
      // but keeps the colour found before.
      const named = NAMED_COLORS.get(body.toLowerCase()) ?? numberedColor(body);
      if (named !== undefined) {
        color = named ?? color;
        continue;
      }
      // White space is removed first, so "[ >= 100 ]" is read as ">=100".
      const asked = COND.exec(body.replace(/\s+/g, ''));
      if (asked) cond ??= { op: asked[1] as FormatCondition['op'], value: Number(asked[2]) };
      else if (body.startsWith('$')) {
        // What stands between "$" and the first "-" is drawn as text: "[$€-407]" gives "€" and
        // leaves the names alone, while "[$-407]" draws nothing and sets the names for dates.
        const [sign = ''] = body.slice(1).split('-', 1);
        literal(sign);
        // A bracket with a sign of money names its country.
        if (sign === '') names = dateNames(body.slice(2));
      } else if (/^(?:h+|m+|s+)$/i.test(body)) {
        // Only a bracket of one repeated letter counts elapsed time: "[hh]" gives hours with n 2.
        // A bracket that fits none of these tests is dropped.
        tokens.push({ t: 'elapsed', unit: body[0]!.toLowerCase() as 'h' | 'm' | 's', n: body.length });
      }
      continue;
    }
    // Words come before date runs, because otherwise the "M" of "AM/PM" would be read as a month.
    const word = matchAt(WORDS, section, at);
    if (word !== null) {
      at += word.length;
      // The length is enough to tell them apart: General has seven letters, while the other two
      // words have five and three characters.
      if (word.length === 7) tokens.push({ t: 'general' });
      else {
        // The halves keep the case they have in the code, so "am/pm" draws in small letters.
        const [am, pm] = word.split('/') as [string, string];
        tokens.push({ t: 'ampm', am, pm });
      }
      continue;
    }
    const run = matchAt(DATE_RUN, section, at);
    if (run !== null) {
      at += run.length;
      // An "m" is noted as a month here; whether it means minutes depends on its neighbours and is
      // settled in dateFacts.
      tokens.push({ t: 'date', k: run[0]!.toLowerCase() as 'y' | 'm' | 'd' | 'h' | 's', n: run.length });
      continue;
    }
    // The position moves on before the character is judged, so the branches below step only over
    // what they take beyond it, and the denominator is read again from `at - 1`.
    at++;
    if (c === '0' || c === '#' || c === '?') tokens.push({ t: 'digit', v: c });
    else if (c === '.') tokens.push({ t: 'point' });
    else if (c === ',') tokens.push({ t: 'comma' });
    else if (c === '%') tokens.push({ t: 'percent' });
    else if ((c === 'E' || c === 'e') && (next === '+' || next === '-')) {
      tokens.push({ t: 'exp', sign: next });
      at++;
    } else if (c === '/') tokens.push({ t: 'slash' });
    else if (c === '@') tokens.push({ t: 'text' });
    else if (c >= '1' && c <= '9' && tokens.at(-1)?.t === 'slash') {
      // Digits from 1 to 9 count only right after a slash: "?/16" gives a denominator of 16, while
      // the 5 in "0 5" is a literal.
      const digits = matchAt(DIGITS, section, at - 1)!;
      // The limit keeps a very long row of digits finite; drawing turns the denominator into a
      // BigInt, which throws on Infinity.
      tokens.push({ t: 'denom', v: Math.min(Number(digits), Number.MAX_VALUE) });
      at += digits.length - 1;
    } else literal(c);
  }
  // `names` is left out for English, and drawDate falls back to ENGLISH without it.
  return { tokens, color, cond, ...(names === ENGLISH ? {} : { names }) };
}

/**
 * The patterns are shared and keep their position between calls, so it is set anew each time. This
 * works only for patterns with the sticky flag.
 */
function matchAt(pattern: RegExp, text: string, at: number): string | null {
  pattern.lastIndex = at;
  return pattern.exec(text)?.[0] ?? null;
}

/** "[Color5]": its colour, null for a number the palette does not have, undefined for any other bracket. */
function numberedColor(body: string): string | null | undefined {
  const found = /^color\s*(\d+)$/i.exec(body);
  if (!found) return undefined;
  // The numbers count from 1 and the palette from 0, so "[Color1]" is entry 0, and "[Color0]"
  // finds nothing and gives null.
  const entry = PALETTE_56[Number(found[1]) - 1];
  return entry === undefined ? null : '#' + entry;
}

// ---------------------------------------------------------------- analysis

export function analyse(read: TokenizedSection): FormatSection {
  // The tests run from the strongest kind to the weakest, and the first that holds wins: a section
  // with both a day and a placeholder is a date.
  const { tokens } = read;
  const has = (...kinds: FormatToken['t'][]) => tokens.some(token => kinds.includes(token.t));
  const common = { ...read, takesText: has('text') };
  // The facts are spread last because dateFacts brings a rewritten token list, which has to
  // replace the one that was read.
  if (has('date', 'elapsed', 'ampm')) return { ...common, ...dateFacts(tokens) };
  if (has('general')) return { ...common, kind: 'general' };
  if (!has('digit', 'denom')) return { ...common, kind: common.takesText ? 'text' : 'literal' };
  if (has('exp')) return { ...common, ...scientificFacts(tokens) };
  const slash = tokens.findIndex(token => token.t === 'slash');
  // A fraction needs a placeholder directly before its first slash and a place somewhere after it.
  // Without a slash the index is -1, the lookup finds nothing, and the section is read as a
  // number.
  if (tokens[slash - 1]?.t === 'digit' && tokens.some((token, at) => at > slash && isPlace(token))) {
    return { ...common, ...fractionFacts(tokens, slash) };
  }
  return { ...common, ...numberFacts(tokens) };
}

/**
 * What a facts function still has to supply once `common` has given the token fields and
 * `takesText`.
 */
type Facts<Section> = Omit<Section, keyof TokenizedSection | 'takesText'>;

function isPlace(token: FormatToken): boolean {
  return token.t === 'digit' || token.t === 'denom';
}

/** The positions of the digit placeholders from one token to before another. */
function digitsIn(tokens: readonly FormatToken[], from: number, to: number): number[] {
  // The positions come in rising order, which the drawers need, as they fill placeholders from one
  // end to the other.
  const found: number[] = [];
  for (let at = from; at < to; at++) if (tokens[at]!.t === 'digit') found.push(at);
  return found;
}

function firstOf(tokens: readonly FormatToken[], kind: FormatToken['t'], before = tokens.length): number | null {
  const at = tokens.findIndex(token => token.t === kind);
  return at < 0 || at >= before ? null : at;
}

function countOf(tokens: readonly FormatToken[], kind: FormatToken['t']): number {
  return tokens.reduce((count, token) => (token.t === kind ? count + 1 : count), 0);
}

/** Nothing but placeholders and commas stands between the first and the last of these placeholders. */
function isUnbroken(tokens: readonly FormatToken[], places: readonly number[]): boolean {
  // Without placeholders the slice is empty and the answer is true.
  return tokens.slice(places[0], (places.at(-1) ?? -1) + 1).every(token => token.t === 'digit' || token.t === 'comma');
}

function numberFacts(tokens: readonly FormatToken[]): Facts<NumberSection> {
  // Only the first point parts whole digits from decimals; placeholders after a second point are
  // still decimals.
  const point = firstOf(tokens, 'point');
  const intDigits = digitsIn(tokens, 0, point ?? tokens.length);
  const roles = commaRoles(tokens, tokens.length, point ?? tokens.length);
  const given = [...roles.values()];
  // For "0.0,," the scale is 2, so drawNumber shifts by -6 and 1234567 shows as 1.2. Each percent
  // sign shifts by 2 the other way.
  return {
    kind: 'number',
    intDigits,
    decDigits: point === null ? [] : digitsIn(tokens, point, tokens.length),
    point,
    roles,
    grouping: given.includes('group'),
    unbroken: isUnbroken(tokens, intDigits),
    scale: given.filter(role => role === 'scale').length,
    percents: countOf(tokens, 'percent'),
  };
}

/**
 * What each comma before `end` does. After a digit it groups thousands when an integer placeholder comes next ("#,##0")
 * and divides by a thousand otherwise ("0,," is millions); before any digit it is a comma. The integer placeholders end
 * before `intEnd`.
 */
function commaRoles(tokens: readonly FormatToken[], end: number, intEnd: number): ReadonlyMap<number, CommaRole> {
  const roles = new Map<number, CommaRole>();
  let digitBefore = false;
  for (let at = 0; at < end; at++) {
    const kind = tokens[at]!.t;
    if (kind === 'digit') digitBefore = true;
    if (kind !== 'comma') continue;
    // A run of commas shares one role, decided by the token after the whole run. In "#,##0," the
    // first comma has a placeholder next and groups, while the last has none and scales.
    let next = at + 1;
    while (next < end && tokens[next]!.t === 'comma') next++;
    const grouping = next < intEnd && tokens[next]!.t === 'digit';
    const role = !digitBefore ? 'literal' : grouping ? 'group' : 'scale';
    for (; at < next; at++) roles.set(at, role);
    // The inner loop stops on the token after the run, and the outer loop is about to step once
    // more; without this step back that token would be skipped and a digit there missed.
    at--;
  }
  return roles;
}

function scientificFacts(tokens: readonly FormatToken[]): Facts<ScientificSection> {
  // analyse comes here only when an exponent token exists. For "##0.0E+00" the whole digits are at
  // 0 to 2, the decimal at 4, the exponent at 5 and its digits at 6 and 7.
  const exp = firstOf(tokens, 'exp')!;
  // A point after the exponent does not start decimals, so it counts as none.
  const point = firstOf(tokens, 'point', exp);
  const intDigits = digitsIn(tokens, 0, point ?? exp);
  return {
    kind: 'scientific',
    exp,
    intDigits,
    decDigits: point === null ? [] : digitsIn(tokens, point, exp),
    expDigits: digitsIn(tokens, exp, tokens.length),
    roles: commaRoles(tokens, exp, point ?? exp),
    percents: countOf(tokens, 'percent'),
    expSign: (tokens[exp] as { readonly sign: '+' | '-' }).sign,
  };
}

function fractionFacts(tokens: readonly FormatToken[], slash: number): Facts<FractionSection> {
  // The numerator is the unbroken row of placeholders that ends at the slash; those before it
  // belong to the whole number. In "# ?/16" the "#" at 0 is the whole number and the "?" at 2 the
  // numerator.
  let numerator = slash;
  while (tokens[numerator - 1]?.t === 'digit') numerator--;
  const intDigits = digitsIn(tokens, 0, numerator);

  let at = slash;
  // This ends because analyse has already found a place after the slash.
  while (!isPlace(tokens[at]!)) at++;
  const first = tokens[at]!;
  const denominator = at;
  // A denominator of the code's own is no digit token, so the loop does not move and `denDigits`
  // stays empty; `fixedDen` carries its value instead.
  while (tokens[at]?.t === 'digit') at++;
  return {
    kind: 'fraction',
    slash,
    intDigits,
    numDigits: digitsIn(tokens, numerator, slash),
    denDigits: digitsIn(tokens, denominator, at),
    fixedDen: first.t === 'denom' ? first.v : null,
    grouping: tokens.slice(intDigits[0] ?? slash, intDigits.at(-1)).some(token => token.t === 'comma'),
    unbroken: isUnbroken(tokens, intDigits),
  };
}

/** Placeholders that mean nothing in a date stand there as the characters they are. */
const AS_WRITTEN: { readonly [kind in FormatToken['t']]?: string } = {
  point: '.',
  comma: ',',
  percent: '%',
  slash: '/',
};

function dateFacts(read: readonly FormatToken[]): Facts<DateSection> & Pick<DateSection, 'tokens'> {
  const tokens: FormatToken[] = [];
  for (let at = 0; at < read.length; at++) {
    const token = read[at]!;
    let zeros = 0;
    // Only zeros directly after the point make parts of a second; in "ss.##" the point and the
    // placeholders become literals.
    if (token.t === 'point') while (isZeroPlace(read[at + 1 + zeros])) zeros++;
    if (zeros > 0) {
      // At most three digits are kept, but every zero is stepped over, so "ss.0000" draws three
      // digits and no stray zero.
      tokens.push({ t: 'subsec', n: Math.min(zeros, 3) });
      at += zeros;
    } else {
      // drawDate gives nothing for these tokens, so a slash in "dd/mm" would vanish if it did not
      // become a literal here.
      const written = token.t === 'digit' ? token.v : AS_WRITTEN[token.t];
      tokens.push(written === undefined ? token : { t: 'lit', v: written });
    }
  }

  const clock = tokens.filter(token => token.t === 'date' || token.t === 'elapsed' || token.t === 'ampm');
  // Parts of a second are not in `clock`, so "[s].00" still counts as elapsed seconds alone. Only
  // such a section draws a negative value in the 1900 system; others give hashes.
  const only = clock.length === 1 ? clock[0]! : null;
  return {
    kind: 'date',
    tokens: tokens.map((token, at) =>
      token.t === 'date' && token.k === 'm' && token.n <= 2 && meansMinutes(tokens, at) ? { ...token, k: 'M' } : token,
    ),
    subsec: tokens.reduce((most, token) => (token.t === 'subsec' ? Math.max(most, token.n) : most), 0),
    twelve: clock.some(token => token.t === 'ampm'),
    signedSeconds: only?.t === 'elapsed' && only.unit === 's',
  };
}

function isZeroPlace(token: FormatToken | undefined): boolean {
  return token?.t === 'digit' && token.v === '0';
}

/** An "m" after hours or before seconds is minutes. */
function meansMinutes(tokens: readonly FormatToken[], at: number): boolean {
  // Literals and AM/PM have no unit and are passed over, so only the nearest unit on either side
  // decides: "h:mm" and "mm:ss" mean minutes, "dd/mm/yyyy" a month.
  let before = at - 1;
  while (before >= 0 && unitOf(tokens[before]!) === null) before--;
  if (before >= 0 && unitOf(tokens[before]!) === 'h') return true;
  let after = at + 1;
  // A part of a second stops the search although it has no unit, because it shows as surely as an
  // "s" that minutes come before it.
  while (after < tokens.length && unitOf(tokens[after]!) === null && tokens[after]!.t !== 'subsec') after++;
  return after < tokens.length && (tokens[after]!.t === 'subsec' || unitOf(tokens[after]!) === 's');
}

/**
 * Elapsed units answer like clock units, so the "mm" in "[h]:mm" is minutes too.
 */
function unitOf(token: FormatToken): string | null {
  return token.t === 'date' ? token.k : token.t === 'elapsed' ? token.unit : null;
}

// ---------------------------------------------------------------- the section for a number

/** Chosen by the double itself: by its sign, or by the code's conditions when it has any. */
export function pickNumberSection(compiled: CompiledCode, v: number): SectionChoice {
  const { sections } = compiled;
  let first: FormatSection | null = null;
  let second: FormatSection | null = null;
  let third: FormatSection | null = null;
  // A fourth section is not considered for numbers, and one with "@" is passed over:
  // '0.0;"none";@' acts as a code of two sections.
  for (let at = 0; at < 3 && at < sections.length; at++) {
    const section = sections[at]!;
    if (section.takesText) continue;
    if (first === null) first = section;
    else if (second === null) second = section;
    else third = section;
  }
  if (first === null) return chosen(null, true);

  if (first.cond === null && (second?.cond ?? null) === null && (third?.cond ?? null) === null) {
    if (second === null) return chosen(first, true);
    // Zero goes with the positive numbers when there are two sections, and has the third to itself
    // when there are three.
    if (third === null) return chosen(v >= 0 ? first : second, false);
    return chosen(v > 0 ? first : v < 0 ? second : third, false);
  }

  for (const section of [first, second]) {
    // Only the sign of the difference matters: 5 against "[>=3]" gives 2, which is not below zero,
    // so the section fits.
    if (!section?.cond || !compares(section.cond.op, v - section.cond.value)) continue;
    return chosen(section, section.cond.op !== '<' && section.cond.op !== '<=');
  }
  // A value that met no condition falls to the first of these sections without one; a third
  // section with a condition is never chosen.
  for (const section of [second, third]) {
    if (section !== null && section.cond === null) return chosen(section, true);
  }
  // `none` tells conditions that left the value without a section from a code that has no section
  // for numbers, where it is false.
  return { section: null, signed: false, none: true };
}

function chosen(section: FormatSection | null, signed: boolean): SectionChoice {
  return { section, signed, none: false };
}

/** What a comparison says of two values that stand in that order. */
export function compares(op: FormatCondition['op'], order: number): boolean {
  // `order` is negative when the first value is the smaller, zero when they are equal. The default
  // branch is ">=".
  switch (op) {
    case '=':
      return order === 0;
    case '<>':
      return order !== 0;
    case '<':
      return order < 0;
    case '>':
      return order > 0;
    case '<=':
      return order <= 0;
    default:
      return order >= 0;
  }
}
