/** A module's code cut into tokens. What cannot be read becomes a token that says so, and makes its statement unread. */
import type { NumberKind } from './types.ts';

/**
 * A line's end gives an `nl` token, while a colon between statements stays an `op`, so a reader
 * has to look for both.
 */
export type Token =
  | { readonly t: 'id' | 'str' | 'op'; readonly v: string; readonly line: number }
  | { readonly t: 'num'; readonly v: number; readonly vt: NumberKind | 'bad'; readonly line: number }
  | { readonly t: 'nl'; readonly v: ''; readonly line: number }
  /** `v` says what it is, `text` what stands there. */
  | { readonly t: 'bad'; readonly v: string; readonly text: string; readonly line: number };

const BLANKS = /[ \t]*/y;
/** An underscore that carries its line on. */
const CARRY = /_[ \t]{0,80}(?:\r\n|\r|\n|$)/y;
const COMMENT_CARRY = /[ \t]_[ \t]*$/;
const DECIMAL = /(?:[0-9]+\.?[0-9]*|\.[0-9]+)(?:[eEdD][+-]?[0-9]+)?/y;
const HEX = /&(?:[hH]([0-9a-fA-F]+)|[oO]([0-7]+))(&?)/y;
const WORD = /\p{L}[\p{L}\p{N}_]{0,255}\$?/uy;
/**
 * Longer signs come first, or `<=` would be cut into `<` and `=`.
 */
const OPERATOR = /:=|<=|>=|<>|[=<>+\-*/\\^&(),.:!;]/y;
const SIGNS: ReadonlyMap<string, NumberKind | 'bad'> = new Map([
  ['%', 'Integer'],
  ['&', 'Long'],
  ['#', 'Double'],
  ['!', 'bad'],
  ['@', 'bad'],
  ['^', 'bad'],
]);

/**
 * The patterns are sticky and shared, so each search sets its own start and matches exactly there
 * or not at all.
 */
const matchAt = (pattern: RegExp, text: string, at: number): RegExpExecArray | null => {
  pattern.lastIndex = at;
  return pattern.exec(text);
};

export function tokenize(code: string): Token[] {
  const tokens: Token[] = [];
  let line = 1;
  let at = 0;
  // Call it while `at` is still on the token's first character: the `bad` text is cut from there
  // before `at` moves.
  const take = (t: 'id' | 'str' | 'op' | 'bad', v: string, length: number): void => {
    tokens.push(t === 'bad' ? { t, v, text: code.slice(at, at + length), line } : { t, v, line });
    at += length;
  };
  const isBreak = (place: number): boolean => code[place] === '\n' || code[place] === '\r';
  const breakLength = (place: number): number => (code.startsWith('\r\n', place) ? 2 : 1);
  const lineEnd = (place: number): number => {
    let end = place;
    while (end < code.length && !isBreak(end)) end++;
    return end;
  };
  // Leaves `at` on the line break, so that the main loop still writes the `nl`. A comment line
  // ending in a blank and an underscore takes the next line with it.
  const passComment = (): void => {
    at = lineEnd(at);
    while (at < code.length && COMMENT_CARRY.test(code.slice(Math.max(0, at - 64), at))) {
      at = lineEnd(at + breakLength(at));
      line++;
    }
  };
  /** Whether a point begins a number: not after what can have a member. */
  const isNumberPoint = (): boolean => {
    const before = tokens.at(-1);
    if (before === undefined) return true;
    // In `x.5` the point is an operator, in `= .5` it begins a number.
    return !(before.t === 'id' || before.t === 'num' || before.t === 'str' || (before.t === 'op' && before.v === ')'));
  };

  while (at < code.length) {
    const char = code[at]!;
    if (isBreak(at)) {
      tokens.push({ t: 'nl', v: '', line });
      at += breakLength(at);
      line++;
    } else if (char === ' ' || char === '\t') {
      at += matchAt(BLANKS, code, at)![0].length;
      // An underscore carries the line on only after a blank. No `nl` is written then, so the
      // statement runs on over the break.
      const carry = code[at] === '_' ? matchAt(CARRY, code, at) : null;
      if (carry === null) continue;
      at += carry[0].length;
      if (/[\r\n]$/.test(carry[0])) line++;
    } else if (char === "'") {
      passComment();
    } else if (char === '"') {
      takeText();
    } else if (isDigit(char) || (char === '.' && isDigit(code[at + 1]) && isNumberPoint())) {
      takeNumber(matchAt(DECIMAL, code, at)![0]);
    } else if (char === '&' && takeBased()) {
      // Taken: a hexadecimal or octal number.
    } else if (char === '#') {
      take('bad', 'a date or file number written with #', 1);
    } else if (char === '[') {
      take('bad', 'a name in square brackets', 1);
    } else {
      const operator = matchAt(OPERATOR, code, at)?.[0];
      const word = operator === undefined ? matchAt(WORD, code, at)?.[0] : undefined;
      const before = tokens.at(-1);
      // `Rem` is a comment only where a statement can begin; in `x.Rem` it is a name.
      const isStart = before === undefined || before.t === 'nl' || (before.t === 'op' && before.v === ':');
      if (operator !== undefined) take('op', operator, operator.length);
      else if (word === undefined) take('bad', `the character ${JSON.stringify(char)}`, 1);
      else if (isStart && word.toLowerCase() === 'rem') passComment();
      else take('id', word, word.length);
    }
  }
  // The last line is closed too, so even empty code gives one token.
  tokens.push({ t: 'nl', v: '', line });
  return tokens;

  // `at` stays on the opening quote until `take`, so the length counts both quotes. A doubled
  // quote stands for one: `"a""b"` gives `a"b`.
  function takeText(): void {
    let text = '';
    for (let from = at + 1; ; ) {
      let end = from;
      while (end < code.length && code[end] !== '"' && !isBreak(end)) end++;
      text += code.slice(from, end);
      if (code[end] !== '"') {
        take('bad', 'a string with no end', end - at);
        return;
      }
      if (code[end + 1] !== '"') {
        take('str', text, end + 1 - at);
        return;
      }
      text += '"';
      from = end + 2;
    }
  }

  function takeNumber(digits: string): void {
    // `Number` does not know the exponent letter D, so `2d3` is read as `2e3`, 2000.
    const v = Number(digits.replace(/[dD]/, 'e'));
    const sign = SIGNS.get(code[at + digits.length] ?? '');
    // Size decides for plain digits: 32767 is an Integer, 32768 a Long, 2147483648 a Double. A
    // point or exponent makes a Double, and a sign behind the digits overrides both.
    const whole = v <= 32_767 ? 'Integer' : v <= 2_147_483_647 ? 'Long' : 'Double';
    tokens.push({ t: 'num', v, vt: sign ?? (/[.eEdD]/.test(digits) ? 'Double' : whole), line });
    at += digits.length + (sign === undefined ? 0 : 1);
  }

  // Answers false without moving `at`, so that the ampersand is then read as an operator.
  function takeBased(): boolean {
    const found = matchAt(HEX, code, at);
    if (found === null) return false;
    const [all, hex, octal, long] = found;
    const v = Number.parseInt(hex ?? octal!, hex === undefined ? 8 : 16);
    const isLong = long === '&' || v > 0xffff;
    // The upper half of each range stands for negative numbers: `&HFFFF` is 65535, above 0x7fff,
    // and becomes 65535 - 65536 = -1. `&HFFFF&` is a Long and stays 65535.
    const [half, whole] = isLong ? [0x7fffffff, 0x100000000] : [0x7fff, 0x10000];
    if (v > 0xffffffff) tokens.push({ t: 'num', v, vt: 'bad', line });
    else tokens.push({ t: 'num', v: v > half ? v - whole : v, vt: isLong ? 'Long' : 'Integer', line });
    at += all.length;
    return true;
  }
}

const isDigit = (char: string | undefined): boolean => char !== undefined && char >= '0' && char <= '9';
