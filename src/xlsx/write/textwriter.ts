/**
 * A sheet's text copied forwards, with other rows' numbers in its cells and other things put in on the way. Tens of millions
 * of characters pass through here each time, so they are read and written as numbers.
 */

import { readOnce } from '../read/parts.ts';
import type { RowEntry, ScannedSheet } from '../read/types.ts';
import { attrValueSpan, valueAt } from './splice.ts';

const LT = 0x3c;
const QUOTE = 0x22;
const ZERO = 0x30;

/** What is read at a time, in characters. */
const PIECE = 1 << 20;
/** A stretch this long that only has to be copied is copied whole. */
const LONG = 1 << 12;
/** One shorter than this is copied faster sign by sign. */
const SHORT = 64;

const wide = new WeakMap<ScannedSheet, boolean>();

/** Whether a text has signs that take two bytes each. */
export function isWide(text: string, scan: ScannedSheet): boolean {
  const is = wide.get(scan) ?? /[^\0-\xff]/.test(text);
  wide.set(scan, is);
  return is;
}

type CopiedCells = {
  readonly text: string;
  readonly scan: Pick<ScannedSheet, 'data'>;
  /** What stands before the cells in the text being written. */
  readonly before: string;
  /** So much is put in, about. */
  readonly more?: number;
};

/** A text that is read forwards, a piece at a time, as codes. */
export class TextRead {
  readonly text: string;
  codes: Codes;
  /** Where they begin in the text. */
  from = 0;
  #until = 0;
  readonly #to: number;
  readonly #wide: boolean;

  constructor(text: string, to: number, wide: boolean) {
    this.text = text;
    this.#to = to;
    this.#wide = wide;
    this.codes = roomFor(PIECE, wide);
  }

  /** Has the codes of a stretch ready, with many of those after it. */
  read(from: number, to: number): void {
    if (from >= this.from && to <= this.#until) return;
    if (to - from > this.codes.length) this.codes = roomFor(to - from, this.#wide);
    this.from = from;
    this.#until = Math.min(this.#to, from + this.codes.length);
    writeCodes(this.codes, 0, this.text.slice(from, this.#until), this.#wide);
  }
}

const roomFor = (size: number, wide: boolean): Codes => (wide ? new Uint16Array(size) : new Uint8Array(size));

function writeCodes(to: Codes, at: number, text: string, wide: boolean): void {
  const { buffer, byteOffset, byteLength, BYTES_PER_ELEMENT } = to;
  const bytes = Buffer.from(buffer, byteOffset, byteLength);
  bytes.write(text, at * BYTES_PER_ELEMENT, wide ? 'utf16le' : 'latin1');
}

/**
 * Writes a sheet's text, copying its cells forwards. Places are those of the text; `length` is where the next character comes
 * to lie. All of it lies in one stretch of memory, which is made a text once.
 */
export class TextWriter {
  cursor: number;
  /** What was written. */
  length = 0;
  /** A sign was put in that takes two bytes, where each has one. */
  lost = false;
  readonly #wide: boolean;
  /** The text that is copied. */
  #source: TextRead;
  #out: Codes;

  constructor({ text, scan: { data }, before, more = 0 }: CopiedCells, wide: boolean) {
    this.cursor = data.start;
    this.#wide = wide;
    this.#source = new TextRead(text, data.end, wide);
    // Numbers grow by a digit here and there.
    this.#out = roomFor(before.length + Math.ceil((data.end - data.start) * 1.02) + more + PIECE, wide);
    this.put(before);
  }

  put(text: string): void {
    this.#makeRoom(text.length);
    const out = this.#out;
    for (let i = 0; i < text.length; i++) {
      const code = text.charCodeAt(i);
      if (code > 0xff) this.lost ||= !this.#wide;
      out[this.length++] = code;
    }
  }

  /** Puts in a row's number, or another whole one above zero. */
  putNumber(number: number): void {
    this.#makeRoom(16);
    let digits = 1;
    for (let rest = number; rest >= 10; rest = Math.floor(rest / 10)) digits++;
    this.length += digits;
    for (let at = this.length, rest = number; digits > 0; digits--) {
      const less = Math.floor(rest / 10);
      this.#out[--at] = ZERO + rest - less * 10;
      rest = less;
    }
  }

  skipTo(place: number): void {
    this.cursor = place;
  }

  copyTo(place: number): void {
    const length = place - this.cursor;
    if (length <= 0) return;
    this.#makeRoom(length);
    if (length >= LONG) {
      writeCodes(this.#out, this.length, this.#source.text.slice(this.cursor, place), this.#wide);
      this.length += length;
    } else {
      this.#source.read(this.cursor, place);
      const [{ codes: source, from }, out] = [this.#source, this.#out];
      if (length >= SHORT) {
        out.set(source.subarray(this.cursor - from, place - from), this.length);
        this.length += length;
      } else for (let i = this.cursor - from; i < place - from; i++) out[this.length++] = source[i]!;
    }
    this.cursor = place;
  }

  /** Copies a row's start up to its number, and gives it another. */
  numberRow(row: RowEntry, r: number): boolean {
    if (this.#source.text.startsWith('<row r="', row.tag)) {
      this.copyTo(row.tag + 8);
      this.put(String(r));
      this.skipTo(this.#source.text.indexOf('"', row.tag + 8));
      return true;
    }
    const span = attrValueSpan(this.#source.text, row.tag, row.start, 'r');
    if (span === null) return false;
    this.copyTo(span[0]);
    this.put(valueAt(this.#source.text, span[0], String(r)));
    this.skipTo(span[1]);
    return true;
  }

  /** Copies up to a place, cells that begin before it with another row's number. False for one written unusually. */
  copyCells(place: number, was: number, r: number): boolean {
    if (was === r) {
      this.copyTo(place);
      return true;
    }
    const number = String(r);
    const digits = number.length;
    // No cell is shorter than its address and what stands round it.
    this.#makeRoom((place - this.cursor) * 2 + 16);
    this.#source.read(this.cursor, place);
    const [{ codes: source, from }, out] = [this.#source, this.#out];
    const end = place - from;
    let size = this.length;
    let i = this.cursor - from;
    while (i < end) {
      const code = source[i++]!;
      out[size++] = code;
      // No other element among the cells is called "c"; one without attributes has no number.
      if (code !== LT || source[i] !== 0x63 || source[i + 1]! > 0x20) continue;
      if (source[i + 1] !== 0x20 || source[i + 2] !== 0x72 || source[i + 3] !== 0x3d || source[i + 4] !== QUOTE)
        return false;
      for (let k = 0; k < 5; k++) out[size++] = source[i++]!;
      while (source[i]! > 0x40) out[size++] = source[i++]!;
      while (source[i]! >= ZERO && source[i]! < 0x3a) i++;
      if (source[i] !== QUOTE) return false;
      for (let k = 0; k < digits; k++) out[size++] = number.charCodeAt(k);
    }
    this.length = size;
    this.cursor = place;
    return true;
  }

  /** Copies a row's cells from another text, with another row's number. False for one written unusually. */
  copyRowOf(source: TextRead, { r: was, start, end }: RowEntry, r: number): boolean {
    const [own, cursor] = [this.#source, this.cursor];
    [this.#source, this.cursor] = [source, start];
    const isCopied = this.copyCells(end, was, r);
    [this.#source, this.cursor] = [own, cursor];
    return isCopied;
  }

  /** The text. Nothing is written any more. */
  finish(): string {
    const { buffer, byteOffset } = this.#out;
    const bytes = Buffer.from(buffer, byteOffset, this.length * this.#out.BYTES_PER_ELEMENT);
    return readOnce(bytes, this.#wide ? 'utf16le' : 'latin1');
  }

  #makeRoom(more: number): void {
    if (this.length + more <= this.#out.length) return;
    const out = roomFor(Math.ceil((this.length + more) * 1.2), this.#wide);
    out.set(this.#out.subarray(0, this.length));
    this.#out = out;
  }
}

type Codes = Uint8Array<ArrayBuffer> | Uint16Array<ArrayBuffer>;
