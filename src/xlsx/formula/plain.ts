/**
 * Formulas made of numbers, texts, calls and references without a sheet, as nearly every one of a large sheet is. What is
 * asked about all of them at once is told from their characters, without a list of what each holds: by the hundred
 * thousand that takes a fraction of the time, and no memory.
 */
import type { CellPlace } from '../read/types.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';

const DOLLAR = 0x24;
const POINT = 0x2e;
const COLON = 0x3a;
const OPEN = 0x28;
const QUOTATION = 0x22;

const isDigit = (code: number): boolean => code >= 0x30 && code <= 0x39;
const isCapital = (code: number): boolean => code >= 0x41 && code <= 0x5a;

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

/** Reads "$B$3" at a place into a corner; false for anything else. */
function readCorner(text: string, start: number, corner: Corner): boolean {
  let at = start;
  let code = text.charCodeAt(at);
  corner.colFixed = code === DOLLAR;
  if (corner.colFixed) code = text.charCodeAt(++at);
  const letters = at;
  for (corner.col = 0; isCapital(code); code = text.charCodeAt(++at)) corner.col = corner.col * 26 + code - 0x40;
  if (at === letters || at > letters + 3) return false;
  corner.rowFixed = code === DOLLAR;
  if (corner.rowFixed) code = text.charCodeAt(++at);
  const digits = at;
  for (corner.row = 0; isDigit(code); code = text.charCodeAt(++at)) corner.row = corner.row * 10 + code - 0x30;
  corner.end = at;
  if (at === digits || at > digits + 7 || text.charCodeAt(digits) === 0x30) return false;
  return corner.row <= MAX_ROW && corner.col <= MAX_COL;
}

/** Goes through a plain formula from one reference to the next. */
export class PlainReader {
  /** The reference's corners; the same twice for a single cell. */
  readonly from: Corner = new Corner();
  readonly to: Corner = new Corner();
  /** Where the reference lies. */
  start = 0;
  end = 0;
  /** It is written as a block. */
  block = false;
  /** The formula turned out to be none of these. */
  odd = false;
  #text = '';

  begin(text: string): void {
    this.#text = text;
    this.end = 0;
    this.odd = false;
  }

  /** Reads on to the next reference; false at the formula's end, or where it is `odd`. */
  next(): boolean {
    const text = this.#text;
    for (let at = this.end; at < text.length; ) {
      const code = text.charCodeAt(at);
      if (code < 128 && SIGNS[code] === 1) at++;
      else if (!isCapital(code) && code !== DOLLAR) {
        at = code === QUOTATION ? text.indexOf('"', at + 1) + 1 : pastNumber(text, at);
        if (at <= 0) return this.#isOdd();
      } else if (readCorner(text, at, this.from) && text.charCodeAt(this.from.end) !== OPEN) return this.#reference(at);
      else {
        // Neither a name nor whole columns: only what is called, LOG10 among it.
        while (isCapital(text.charCodeAt(at)) || isDigit(text.charCodeAt(at)) || text.charCodeAt(at) === POINT) at++;
        if (text.charCodeAt(at) !== OPEN) return this.#isOdd();
      }
    }
    return false;
  }

  #reference(start: number): boolean {
    const text = this.#text;
    const { from, to } = this;
    this.start = start;
    this.block = text.charCodeAt(from.end) === COLON;
    if (this.block) {
      if (!readCorner(text, from.end + 1, to)) return this.#isOdd();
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

  #isOdd(): false {
    this.odd = true;
    return false;
  }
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
    if (one.block !== two.block || !alike(one.from, two.from) || !alike(one.to, two.to)) return false;
  }
}
