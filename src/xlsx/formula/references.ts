/**
 * Which cells a formula may read, from its text alone. One pass lists every reference, sheet prefix, name and table
 * reference with the place where it stands, so that others can rewrite just those places.
 *
 * It has to be safe, not exact: reading too much refuses a change that would have been fine, reading too little leaves
 * a stored total wrong. What it cannot read comes back `bad`, which everybody takes as "reads everything".
 *
 * The readers of one reference, one prefix and one bracket group serve the parser too, so that there is one idea of
 * what Sheet1!A1:B2 means. Each reads at an offset and never copies the text.
 */
import { parseRef } from '../read/sheet.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';
import { EXCEL_NAMES } from './excelnames.ts';
import type {
  FormulaScan,
  OffsetStart,
  RefKind,
  RunTimeRef,
  ScannedName,
  ScannedPrefix,
  ScannedRef,
  ScannedTable,
  SheetSpan,
  WrittenArea,
} from './types.ts';

/** More brackets inside each other than any formula of Excel's has; past it a text is not read. */
export const MAX_NESTING = 256;

// The patterns, each for the start of a text.
const ERROR_TEXT =
  '#(?:NULL!|DIV/0!|VALUE!|REF!|NAME\\?|NUM!|N/A|GETTING_DATA|SPILL!|CALC!|FIELD!|BLOCKED!|CONNECT!|UNKNOWN!|BUSY!|PYTHON!)';
const NUMBER_TEXT = '(?:\\d+(?:\\.\\d*)?|\\.\\d+)(?:[eE][+-]?\\d+)?';

const errorHere = new RegExp(ERROR_TEXT, 'iy');
const numberHere = new RegExp(NUMBER_TEXT, 'y');

function lengthOf(pattern: RegExp, text: string, at: number): number {
  pattern.lastIndex = at;
  return pattern.test(text) ? pattern.lastIndex - at : 0;
}

/** The length of the error value at an offset, or 0. */
export const errorAt = (text: string, at: number): number => lengthOf(errorHere, text, at);

/** The length of the number at an offset, or 0. */
export const numberAt = (text: string, at: number): number => lengthOf(numberHere, text, at);

// ---------------------------------------------------------------- characters

const QUOTE = 39;
const DOLLAR = 36;
const COLON = 58;
const OPEN = 40;
const BRACKET = 91;
const HASH = 35;
const BANG = 33;
const QUOTATION = 34;
const CLOSE = 41;
const COMMA = 44;
const POINT = 46;
const SEMICOLON = 59;
const BRACE = 123;

const LETTER = 1;
const DIGIT = 2;
/** "_" and "\": they start a name as a letter does. */
const STARTER = 4;
/** "." and "?": they only go on with a name. */
const INNER = 8;

const ASCII = new Uint8Array(128);
for (let c = 65; c <= 90; c++) ASCII[c] = ASCII[c + 32] = LETTER;
for (let c = 48; c <= 57; c++) ASCII[c] = DIGIT;
ASCII[95] = ASCII[92] = STARTER;
ASCII[46] = ASCII[63] = INNER;

const ANY_LETTER = /\p{L}/u;
/** Digits of any script, and the marks that stand on letters: Thai and Hindi words are full of them. */
const ANY_DIGIT = /[\p{N}\p{M}]/u;

/** What the character at an offset is to a name; 0 for none, the end of the text included. */
function classAt(text: string, at: number): number {
  const code = text.charCodeAt(at);
  if (code < 128) return ASCII[code]!;
  if (Number.isNaN(code)) return 0;
  const char = String.fromCodePoint(text.codePointAt(at)!);
  return ANY_LETTER.test(char) ? LETTER : ANY_DIGIT.test(char) ? DIGIT : 0;
}

/** A space, line feed, carriage return, tab or no-break space. */
export function isSpace(code: number): boolean {
  return code === 32 || code === 10 || code === 13 || code === 9 || code === 160;
}

export function skipSpaces(text: string, at: number): number {
  let end = at;
  while (isSpace(text.charCodeAt(end))) end++;
  return end;
}

/** Where the name run at an offset ends; the offset itself when none starts there. */
export function runEnd(text: string, at: number): number {
  if ((classAt(text, at) & (LETTER | STARTER)) === 0) return at;
  let end = at;
  do end += text.codePointAt(end)! > 0xffff ? 2 : 1;
  while (classAt(text, end) !== 0);
  return end;
}

/** A quote, "$", "(", "[", or the start of a name: what a space before makes an intersection. */
export function startsOperand(text: string, at: number): boolean {
  const code = text.charCodeAt(at);
  if (code === DOLLAR || code === QUOTE || code === OPEN || code === BRACKET) return true;
  return (classAt(text, at) & (LETTER | STARTER)) !== 0;
}

// ---------------------------------------------------------------- one reference

/** One side of a reference: its letters, its digits or both. `col` or `row` is 0 where not written. */
type Side = { end: number; col: number; row: number; colFixed: boolean; rowFixed: boolean };

/** An optional "$" with one to three letters and then an optional "$" with one to seven digits, as far as asked. */
function sideAt(text: string, from: number, letters: boolean, digits: boolean): Side | null {
  let at = from;
  let col = 0;
  let row = 0;
  let colFixed = false;
  let rowFixed = false;
  if (letters) {
    if (text.charCodeAt(at) === DOLLAR) {
      colFixed = true;
      at++;
    }
    const start = at;
    while (at - start < 3) {
      const code = text.charCodeAt(at);
      if (!(code < 128 && ASCII[code] === LETTER)) break;
      col = col * 26 + (code & 31);
      at++;
    }
    if (at === start || col > MAX_COL) return null;
  }
  if (digits) {
    if (text.charCodeAt(at) === DOLLAR) {
      rowFixed = true;
      at++;
    }
    const start = at;
    while (at - start < 7) {
      const digit = text.charCodeAt(at) - 48;
      if (!(digit >= 0 && digit <= 9)) break;
      row = row * 10 + digit;
      at++;
    }
    if (at === start || row < 1 || row > MAX_ROW) return null;
  }
  return { end: at, col, row, colFixed, rowFixed };
}

type AreaAt = WrittenArea & { readonly len: number };

function made(from: number, end: number, kind: RefKind, a: Side, b: Side, spill: boolean): AreaAt {
  const [upper, lower] = b.row < a.row ? [b, a] : [a, b];
  const [nearer, farther] = b.col < a.col ? [b, a] : [a, b];
  const rows = kind !== 'cols';
  const cols = kind !== 'rows';
  return {
    len: end - from,
    kind,
    top: rows ? upper.row : 1,
    left: cols ? nearer.col : 1,
    bottom: rows ? lower.row : MAX_ROW,
    right: cols ? farther.col : MAX_COL,
    abs: {
      top: !rows || upper.rowFixed,
      left: !cols || nearer.colFixed,
      bottom: !rows || lower.rowFixed,
      right: !cols || farther.colFixed,
    },
    spill,
  };
}

/** Whole columns or whole rows at an offset. */
function wholeAt(text: string, from: number, kind: 'cols' | 'rows'): AreaAt | null {
  const cols = kind === 'cols';
  const a = sideAt(text, from, cols, !cols);
  if (a === null || text.charCodeAt(a.end) !== COLON) return null;
  const b = sideAt(text, a.end + 1, cols, !cols);
  if (b === null || classAt(text, b.end) !== 0 || (cols && text.charCodeAt(b.end) === OPEN)) return null;
  return made(from, b.end, kind, a, b, false);
}

/** The reference ends here: what follows makes it no name, function or table. */
function endsAt(text: string, at: number): boolean {
  const code = text.charCodeAt(at);
  return code !== OPEN && code !== BRACKET && classAt(text, at) === 0;
}

/** The reference at an offset (0 unless given), or null. */
export function areaAt(text: string, from = 0): AreaAt | null {
  const first = text.charCodeAt(from);
  if (!(first === DOLLAR || (first < 128 && (ASCII[first]! & (LETTER | DIGIT)) !== 0))) return null;
  const cell = sideAt(text, from, true, true);
  if (cell === null) return wholeAt(text, from, 'cols') ?? wholeAt(text, from, 'rows');
  if (text.charCodeAt(cell.end) === COLON) {
    const other = sideAt(text, cell.end + 1, true, true);
    if (other !== null && endsAt(text, other.end)) {
      const spill = text.charCodeAt(other.end) === HASH;
      return made(from, other.end + (spill ? 1 : 0), 'area', cell, other, spill);
    }
    // A1:Q1Total joins a cell and a name: the cell is read all the same.
  }
  if (!endsAt(text, cell.end)) return null;
  const spill = text.charCodeAt(cell.end) === HASH;
  return made(from, cell.end + (spill ? 1 : 0), 'cell', cell, cell, spill);
}

/** The cells, whole columns or whole rows that a text names and nothing else; null for any other text. */
export function areaOf(text: string): AreaAt | null {
  const area = areaAt(text);
  return area?.len === text.length && !area.spill ? area : null;
}

// ---------------------------------------------------------------- sheet prefixes and brackets

type PrefixAt = {
  readonly sheet: SheetSpan | null;
  readonly external: boolean;
  /** The characters taken, "!" included; 0 where there is no prefix. */
  readonly used: number;
};

const NO_PREFIX: PrefixAt = { sheet: null, external: false, used: 0 };

const OTHER_BOOK = /\[\d+\]/y;

/** What stands between the quotes of a prefix: another workbook's number, one sheet or a run of sheets. */
function quotedSheets(name: string, used: number): PrefixAt {
  OTHER_BOOK.lastIndex = 0;
  const external = OTHER_BOOK.test(name);
  const rest = external ? name.slice(OTHER_BOOK.lastIndex) : name;
  if (rest === '') return { sheet: null, external, used };
  const colon = rest.indexOf(':');
  const sheet = colon < 0 ? { from: rest, to: null } : { from: rest.slice(0, colon), to: rest.slice(colon + 1) };
  return { sheet, external, used };
}

/** The sheet prefix at an offset (0 unless given); null when one starts there but cannot be read. */
export function prefixAt(text: string, from = 0): PrefixAt | null {
  const first = text.charCodeAt(from);
  if (first === QUOTE) {
    let end = from + 1;
    for (;;) {
      end = text.indexOf("'", end);
      if (end < 0) return null;
      if (text.charCodeAt(end + 1) !== QUOTE) break;
      end += 2;
    }
    if (text.charCodeAt(end + 1) !== BANG) return null;
    return quotedSheets(text.slice(from + 1, end).replaceAll("''", "'"), end + 2 - from);
  }
  if (first === BRACKET) {
    OTHER_BOOK.lastIndex = from;
    if (!OTHER_BOOK.test(text)) return NO_PREFIX;
    const start = OTHER_BOOK.lastIndex;
    const end = runEnd(text, start);
    if (text.charCodeAt(end) !== BANG) return null;
    const sheet = end === start ? null : { from: text.slice(start, end), to: null };
    return { sheet, external: true, used: end + 1 - from };
  }
  const end = runEnd(text, from);
  if (end === from) return NO_PREFIX;
  const after = text.charCodeAt(end);
  if (after === BANG)
    return { sheet: { from: text.slice(from, end), to: null }, external: false, used: end + 1 - from };
  if (after !== COLON) return NO_PREFIX;
  const last = runEnd(text, end + 1);
  if (last === end + 1 || text.charCodeAt(last) !== BANG) return NO_PREFIX;
  return {
    sheet: { from: text.slice(from, end), to: text.slice(end + 1, last) },
    external: false,
    used: last + 1 - from,
  };
}

/** "[" and digits and "]": another workbook, not a table's brackets. */
export function otherBookAt(text: string, at: number): boolean {
  OTHER_BOOK.lastIndex = at;
  return OTHER_BOOK.test(text);
}

/** The length of the bracket group at an offset (0 unless given), or -1 when it never closes. */
export function bracketAt(text: string, from = 0): number {
  let open = 0;
  for (let at = from; at < text.length; at++) {
    const code = text.charCodeAt(at);
    // The character after a "'" is part of a column's name.
    if (code === QUOTE) at++;
    else if (code === BRACKET) open++;
    else if (code === 93 && --open <= 0) return open < 0 ? -1 : at + 1 - from;
  }
  return -1;
}

/** Where the string opened at an offset ends, past its closing quote; -1 when it never closes. */
export function stringEnd(text: string, from: number): number {
  let end = from + 1;
  for (;;) {
    end = text.indexOf('"', end);
    if (end < 0) return -1;
    if (text.charCodeAt(end + 1) !== 34) return end + 1;
    end += 2;
  }
}

// ---------------------------------------------------------------- the whole text

const FILE_PREFIXES = /^(?:_xlfn\.|_xlws\.|_xll\.)+/i;

/** A called word as the registry and Excel's own names know it. */
export function functionName(word: string): string {
  return (word.charCodeAt(0) === 95 ? word.replace(FILE_PREFIXES, '') : word).toUpperCase();
}

/** A LET or LAMBDA name, written "_xlpm.x"; "_xlop.x" for one that may be left out. */
export function isParamWord(word: string): boolean {
  return word.charCodeAt(0) === 95 && /^_xl(?:pm|op)\../i.test(word);
}

export const isTrueOrFalse = (word: string): boolean =>
  (word.length === 4 || word.length === 5) && /^(?:TRUE|FALSE)$/i.test(word);

/** Whether a whole text reads as a cell, or begins as one that is written by the numbers of its row and column. */
export function readsAsCell(name: string): 'a1' | 'r1c1' | null {
  const cell = /^[a-z]{1,3}\d+$/i.test(name) ? parseRef(name.toUpperCase()) : null;
  if (cell && cell.row >= 1 && cell.row <= MAX_ROW && cell.col <= MAX_COL) return 'a1';
  const [, letters = '', digits = '', after = ''] = /^(RC?|C)(\d*)(.*)$/su.exec(name.toUpperCase()) ?? [];
  if (letters === '') return null;
  if (digits === '') return after === '' ? 'r1c1' : null;
  if (after !== '' && !/^[\p{L}_?\\]/u.test(after)) return null;
  const most = after === '' || letters === 'R' ? MAX_ROW : MAX_COL;
  return Number(digits) >= 1 && Number(digits) <= most ? 'r1c1' : null;
}

/** An open bracket: OFFSET's gathers what its first argument names. */
type OpenBracket = { readonly fn: string | null; arg: number; readonly starts: OffsetStart[] };

const MAX_STARTS = 1_000;

const OPERATORS = '+-*/^&=<>%@';

function constantEnd(text: string, from: number): number {
  for (let at = from + 1; at < text.length; at++) {
    const code = text.charCodeAt(at);
    if (code === 125) return at + 1;
    if (code !== 34) continue;
    const end = stringEnd(text, at);
    if (end < 0) return -1;
    at = end - 1;
  }
  return -1;
}

/** Everything a formula's stored text may read. Nothing counts as the empty text; never raises. */
export function parseFormula(stored: unknown): FormulaScan {
  return new Scanner(stored === null || stored === undefined ? '' : String(stored)).scan();
}

/**
 * What a text names that cannot be read as a formula: each piece that reads, whatever stands between them. A sheet's name in
 * double quotes is taken for what it is meant to be.
 */
export function namedIn(text: string): Pick<FormulaScan, 'refs' | 'names' | 'tables'> {
  const meant = text.replace(/"([^"]+)"!/g, (_, name: string) => `'${name.replaceAll("'", "''")}'!`);
  return new Scanner(meant).scan(true);
}

/** Reads a text piece by piece. Each reader answers where its piece ends; -1 for a text that cannot be read. */
class Scanner {
  readonly #text: string;
  readonly #refs: ScannedRef[] = [];
  readonly #names: ScannedName[] = [];
  readonly #tables: ScannedTable[] = [];
  readonly #dynamic: RunTimeRef[] = [];
  readonly #prefixes: ScannedPrefix[] = [];
  readonly #open: OpenBracket[] = [];
  #rangeOp = false;

  constructor(text: string) {
    this.#text = text;
  }

  /** `anyhow`: what cannot be read is passed over. */
  scan(anyhow = false): FormulaScan {
    const text = this.#text;
    let at = 0;
    while (at >= 0 && at < text.length) {
      const next = isSpace(text.charCodeAt(at)) ? at + 1 : this.#piece(at);
      at = next < 0 && anyhow ? Math.max(at + 1, runEnd(text, at)) : next;
    }
    return {
      refs: this.#refs,
      names: this.#names,
      tables: this.#tables,
      dynamic: this.#dynamic,
      prefixes: this.#prefixes,
      rangeOp: this.#rangeOp,
      bad: at < 0 || this.#open.length > 0,
    };
  }

  #piece(at: number): number {
    const text = this.#text;
    switch (text.charCodeAt(at)) {
      case QUOTATION:
        return stringEnd(text, at);
      case BRACE:
        return constantEnd(text, at);
      case HASH:
        return after(errorAt(text, at), at);
      case OPEN:
        return this.#opened(null, at + 1);
      case CLOSE: {
        const bracket = this.#open.pop();
        if (bracket?.fn === 'OFFSET') this.#dynamic.push({ fn: 'OFFSET', starts: bracket.starts });
        return bracket === undefined ? -1 : at + 1;
      }
      case COMMA:
      case SEMICOLON: {
        const bracket = this.#open.at(-1);
        if (bracket !== undefined) bracket.arg++;
        return at + 1;
      }
      case COLON:
        this.#rangeOp = true;
        return at + 1;
      case BRACKET:
        return otherBookAt(text, at) ? this.#operand(at) : this.#tableRead(null, at);
      default:
        return this.#operand(at);
    }
  }

  /** A reference, a number, a name, a function's or a table's; else an operator. */
  #operand(at: number): number {
    const text = this.#text;
    const prefix = prefixAt(text, at);
    if (prefix === null) return -1;
    const { sheet, external, used } = prefix;
    if (used > 0) this.#prefixes.push({ sheet, external, at, used });
    const from = at + used;
    if (used > 0 && text.charCodeAt(from) === HASH) return after(errorAt(text, from), from);

    const area = areaAt(text, from);
    if (area !== null) {
      const { kind, top, left, bottom, right, abs, spill, len } = area;
      this.#refs.push({
        kind,
        top,
        left,
        bottom,
        right,
        abs,
        spill,
        sheet,
        external,
        at,
        len: used + len,
        prefixLen: used,
      });
      return external || this.#isStart({ kind: 'ref', sheet }) ? from + len : -1;
    }
    const code = text.charCodeAt(at);
    if (used === 0 && (code === POINT || (code >= 48 && code <= 57))) return after(numberAt(text, at), at);
    const end = runEnd(text, from);
    if (end > from) return this.#word(text.slice(from, end), end, prefix);
    return used === 0 && OPERATORS.includes(text[at]!) ? at + 1 : -1;
  }

  /** `end` is where the word ends. */
  #word(word: string, end: number, { sheet, external, used }: PrefixAt): number {
    const next = this.#text.charCodeAt(end);
    if (used === 0 && next === OPEN) {
      const fn = functionName(word);
      if (fn === 'INDIRECT') this.#dynamic.push({ fn, starts: [] });
      if (!EXCEL_NAMES.has(fn) && !isParamWord(word)) this.#names.push({ name: word, sheet: null });
      return this.#opened(fn, end + 1);
    }
    if (next === BRACKET) return external ? after(bracketAt(this.#text, end), end) : this.#tableRead(word, end);
    if (external || (used === 0 && (isTrueOrFalse(word) || isParamWord(word)))) return end;
    this.#names.push({ name: word, sheet });
    return this.#isStart({ kind: 'name', name: word, sheet }) ? end : -1;
  }

  #tableRead(table: string | null, at: number): number {
    const length = bracketAt(this.#text, at);
    if (length < 0) {
      if (table !== null) this.#names.push({ name: table, sheet: null });
      return -1;
    }
    this.#tables.push({ table, spec: this.#text.slice(at, at + length), at });
    return this.#isStart({ kind: 'table', table }) ? at + length : -1;
  }

  #opened(fn: string | null, next: number): number {
    if (this.#open.length >= MAX_NESTING) return -1;
    this.#open.push({ fn, arg: 0, starts: [] });
    return next;
  }

  /** Notes what OFFSET may start from. False when one names more than anybody writes: its text counts as unreadable. */
  #isStart(start: OffsetStart): boolean {
    for (const bracket of this.#open) {
      if (bracket.fn === 'OFFSET' && bracket.arg === 0 && bracket.starts.push(start) > MAX_STARTS) return false;
    }
    return true;
  }
}

/** Where a piece of a length ends; -1 for none of any. */
const after = (length: number, at: number): number => (length > 0 ? at + length : -1);
