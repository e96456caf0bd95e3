/**
 * Formulas made of numbers, texts, names, calls and references, as nearly every one of a large sheet is. What is asked about all of
 * them at once is told from their characters, without a list of what each holds: by the hundred thousand that takes a fraction
 * of the time, and no memory.
 */
import type { CellPlace } from '../read/types.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';
import type { SheetSpan } from './types.ts';

const DOLLAR = 0x24;
const POINT = 0x2e;
const COLON = 0x3a;
const OPEN = 0x28;
const CLOSE = 0x29;
const QUOTATION = 0x22;
const QUOTE = 0x27;
const BANG = 0x21;
const UNDERSCORE = 0x5f;
const BRACKET = 0x5b;

const isDigit = (code: number): boolean => code >= 0x30 && code <= 0x39;
const isCapital = (code: number): boolean => code >= 0x41 && code <= 0x5a;
const isLetter = (code: number): boolean => isCapital(code & ~0x20);
/** What the names of functions and of plainly written sheets are made of. */
const isOfWord = (code: number): boolean => isLetter(code) || isDigit(code) || code === POINT || code === UNDERSCORE;

/** What stands between references, numbers and calls. */
const SIGNS = new Uint8Array(128);
for (const sign of '+-*/^&=<>(),% \n') SIGNS[sign.charCodeAt(0)] = 1;

/** Whether an operand ends at a place: a sign follows, or nothing. */
function endsOperand(text: string, at: number): boolean {
  const code = text.charCodeAt(at);
  return Number.isNaN(code) || (code < 128 && SIGNS[code] === 1 && code !== OPEN);
}

/**
 * A corner of a reference as it is written, and where that ends. A class, since few are made and all are read for hours: the
 * engine forgets how literals lie in memory that it has not made for long, and reads them ten times as slowly from then on.
 */
export class Corner {
  row = 0;
  col = 0;
  rowFixed = false;
  colFixed = false;
  end = 0;
}

/** Reads "$B" at a place into a corner's column, and answers where it ends; -1 for anything else. */
function readLetters(text: string, start: number, corner: Corner): number {
  let at = start;
  let code = text.charCodeAt(at);
  corner.colFixed = code === DOLLAR;
  if (corner.colFixed) code = text.charCodeAt(++at);
  const letters = at;
  for (corner.col = 0; isCapital(code); code = text.charCodeAt(++at)) corner.col = corner.col * 26 + code - 0x40;
  return at > letters && at <= letters + 3 ? at : -1;
}

/** Reads "$B$3" at a place into a corner; false for anything else. */
function readCorner(text: string, start: number, corner: Corner): boolean {
  let at = readLetters(text, start, corner);
  if (at < 0) return false;
  let code = text.charCodeAt(at);
  corner.rowFixed = code === DOLLAR;
  if (corner.rowFixed) code = text.charCodeAt(++at);
  const digits = at;
  for (corner.row = 0; isDigit(code); code = text.charCodeAt(++at)) corner.row = corner.row * 10 + code - 0x30;
  corner.end = at;
  if (at === digits || at > digits + 7 || text.charCodeAt(digits) === 0x30) return false;
  return corner.row <= MAX_ROW && corner.col <= MAX_COL;
}

/** Reads "$B:" or "D" of whole columns, with all their rows between the two corners; false for anything else. */
function readColumn(text: string, start: number, corner: Corner, row: number): boolean {
  corner.end = readLetters(text, start, corner);
  corner.row = row;
  corner.rowFixed = true;
  return corner.end >= 0 && corner.col <= MAX_COL;
}

/** Goes through a plain formula from one reference to the next. */
export class PlainReader {
  /** The reference's corners; the same twice for a single cell. */
  readonly from: Corner = new Corner();
  readonly to: Corner = new Corner();
  /** Where the reference lies, without the sheet that it may name. */
  start = 0;
  end = 0;
  /** Where that sheet's name begins; `start` for a cell of the formula's own sheet. */
  sheet = 0;
  /** It is written as a block. */
  block = false;
  /** It is one of whole columns. */
  whole = false;
  /** The formula turned out to be none of these. */
  odd = false;
  #text = '';
  /** Brackets that are open. */
  #open = 0;
  /** The sheet named last, and how it was written: of many formulas one after another names the same. */
  #named = '';
  #span: SheetSpan = { from: '', to: null };

  begin(text: string): void {
    this.#text = text;
    this.#open = 0;
    this.end = 0;
    this.odd = false;
  }

  /** Reads on to the next reference; false at the formula's end, or where it is `odd`. */
  next(): boolean {
    const text = this.#text;
    for (let at = this.end; at < text.length; ) {
      const code = text.charCodeAt(at);
      if (code < 128 && SIGNS[code] === 1) {
        if (code === OPEN) this.#open++;
        else if (code === CLOSE) this.#open--;
        at++;
        continue;
      }
      if (code === QUOTATION || isDigit(code) || code === POINT) {
        at = code === QUOTATION ? text.indexOf('"', at + 1) + 1 : pastNumber(text, at);
        if (at <= 0) return this.#isOdd();
        continue;
      }
      if ((isCapital(code) || code === DOLLAR) && this.#isReference(at)) return this.#reference(at, at);
      const end = code === QUOTE ? pastQuoted(text, at) : pastWord(text, at);
      const after = text.charCodeAt(end);
      if (end > at && after === BANG) return this.#isReference(end + 1) ? this.#reference(at, end + 1) : this.#isOdd();
      // Else only what is called, LOG10 among it, and names.
      if (end === at || !((after === OPEN && code !== QUOTE) || isName(text, at, end))) return this.#isOdd();
      at = end;
    }
    // It may be a piece of a sheet's text, and would hold on to all of that.
    this.#text = '';
    return this.#open !== 0 && this.#isOdd();
  }

  /** Reads the first corner of what may be a reference. */
  #isReference(at: number): boolean {
    const text = this.#text;
    this.whole = false;
    if (readCorner(text, at, this.from)) {
      const after = text.charCodeAt(this.from.end);
      return after !== OPEN && after !== BANG && !isOfWord(after);
    }
    this.whole = readColumn(text, at, this.from, 1) && text.charCodeAt(this.from.end) === COLON;
    return this.whole;
  }

  #reference(sheet: number, start: number): boolean {
    const text = this.#text;
    const { from, to, whole } = this;
    this.sheet = sheet;
    this.start = start;
    this.block = text.charCodeAt(from.end) === COLON;
    if (this.block) {
      const second = from.end + 1;
      if (!(whole ? readColumn(text, second, to, MAX_ROW) : readCorner(text, second, to))) return this.#isOdd();
    } else {
      to.row = from.row;
      to.col = from.col;
      to.rowFixed = from.rowFixed;
      to.colFixed = from.colFixed;
      to.end = from.end;
    }
    this.end = to.end;
    // One written from its last corner to its first is left to those who read all of them.
    return (to.row >= from.row && to.col >= from.col && endsOperand(text, to.end)) || this.#isOdd();
  }

  /** The sheet that the reference names, the very record as long as it is the same; null for the formula's own. */
  get span(): SheetSpan | null {
    const { sheet, start } = this;
    if (sheet === start) return null;
    if (this.#named.length !== start - sheet || !this.#text.startsWith(this.#named, sheet)) {
      const name = this.#text.slice(sheet, start - 1);
      this.#named = `${name}!`;
      this.#span = { from: name.startsWith("'") ? name.slice(1, -1).replaceAll("''", "'") : name, to: null };
    }
    return this.#span;
  }

  #isOdd(): false {
    this.odd = true;
    return false;
  }
}

function pastWord(text: string, start: number): number {
  let at = start;
  while (isOfWord(text.charCodeAt(at))) at++;
  return at;
}

/** Where the name of one sheet of this workbook ends that is written in quotes; the place itself for anything else. */
function pastQuoted(text: string, start: number): number {
  for (let at = start + 1; at < text.length; at++) {
    const code = text.charCodeAt(at);
    // Of several sheets, or of another workbook.
    if (code === COLON || code === BRACKET) break;
    if (code === QUOTE && text.charCodeAt(++at) !== QUOTE) return at;
  }
  return start;
}

/** Whether a word names something, and is no cell written in small letters or off the sheet. */
function isName(text: string, start: number, end: number): boolean {
  let at = start;
  while (isLetter(text.charCodeAt(at))) at++;
  const letters = at - start;
  while (isDigit(text.charCodeAt(at))) at++;
  const isCell = at === end && letters > 0 && letters <= 3 && at > start + letters;
  return !isCell && text.charCodeAt(start) !== QUOTE && endsOperand(text, end);
}

/** Where a number ends; -1 where it may be whole rows, or is none. */
function pastNumber(text: string, start: number): number {
  let at = start;
  while (isDigit(text.charCodeAt(at)) || text.charCodeAt(at) === POINT) at++;
  if (at === start) return -1;
  if (text.charCodeAt(at) === 0x45) {
    const sign = text.charCodeAt(at + 1);
    at += sign === 0x2b || sign === 0x2d ? 2 : 1;
    if (!isDigit(text.charCodeAt(at))) return -1;
    while (isDigit(text.charCodeAt(at))) at++;
  }
  return endsOperand(text, at) ? at : -1;
}

const [one, two] = [new PlainReader(), new PlainReader()];

export function isPlain(text: string): boolean {
  one.begin(text);
  while (one.next());
  return !one.odd;
}

/** Whether a plain formula says in its cell what another says in its own: filled down or across, it would be that one. */
export function saysTheSame(text: string, at: CellPlace, other: string, otherAt: CellPlace): boolean {
  const down = at.row - otherAt.row;
  const across = at.col - otherAt.col;
  const alike = (a: Corner, b: Corner): boolean =>
    a.rowFixed === b.rowFixed &&
    a.colFixed === b.colFixed &&
    a.row - b.row === (a.rowFixed ? 0 : down) &&
    a.col - b.col === (a.colFixed ? 0 : across);
  one.begin(text);
  two.begin(other);
  for (;;) {
    const [from, otherFrom] = [one.end, two.end];
    const more = one.next();
    if (two.next() !== more || one.odd || two.odd) return false;
    const length = (more ? one.start : text.length) - from;
    if (length !== (more ? two.start : other.length) - otherFrom) return false;
    for (let i = 0; i < length; i++) if (text.charCodeAt(from + i) !== other.charCodeAt(otherFrom + i)) return false;
    if (!more) return true;
    if (one.block !== two.block || one.whole !== two.whole || !alike(one.from, two.from) || !alike(one.to, two.to))
      return false;
  }
}
