/**
 * Rows of a worksheet renumbered with their cells: the way that nearly every row put in or taken out goes. Tens of millions
 * of characters pass through here each time, so they are read and written as numbers.
 */
import { rowLike } from '../read/rows.ts';
import { readTag } from '../read/tags.ts';
import type { RowEntry, ScannedSheet } from '../read/types.ts';
import { type MovedCells, type MovingCells, RowMaker, rowEnd } from './madelines.ts';
import { hasMarks } from './shiftcells.ts';
import { attrValueSpan, valueAt } from './splice.ts';

const LT = 0x3c;
const QUOTE = 0x22;
const ZERO = 0x30;

/** What is read at a time, in characters. */
const PIECE = 1 << 20;
/** A stretch this long that only has to be copied is copied whole. */
const LONG = 1 << 12;

/** Null for a sheet whose rows or cells are written otherwise than Excel does. */
export function rowsMoved(cells: MovingCells): MovedCells | null {
  const { text, scan } = cells;
  if (scan.prefix !== '' || hasMarks(text, scan)) return null;
  const moved = movedBy(new Writer(cells, isWide(text, scan)), cells);
  // A rewritten formula has as signs what the file may have written as their numbers.
  return moved === 'lost' ? (movedBy(new Writer(cells, true), cells) as MovedCells) : moved;
}

function movedBy(out: Writer, cells: MovingCells): MovedCells | 'lost' | null {
  const rows = rowsInto(out, cells);
  if (out.lost) return 'lost';
  return rows && { text: out.finish(), rows };
}

function rowsInto(out: Writer, cells: MovingCells): readonly RowEntry[] | null {
  const { text, scan, moves, formulas } = cells;
  const { data } = scan;
  const maker = new RowMaker(cells);
  const { made } = moves.rows;
  const rows: RowEntry[] = [];
  let nextMade = 0;
  let nextFormula = 0;
  const makeBefore = (line: number): void => {
    for (let run = made[nextMade]; run !== undefined && run.at < line; run = made[++nextMade]) {
      for (const [i, markup] of maker.rowsOf(run).entries()) rows.push(rowFrom(markup, run.at + i, out));
    }
  };
  for (const row of scan.rows) {
    const r = moves.rows.line(row.r);
    const end = rowEnd(text, row);
    if (r === 0) {
      out.copyTo(row.tag);
      out.skipTo(end);
      continue;
    }
    if (made[nextMade] !== undefined && made[nextMade]!.at < r) {
      out.copyTo(row.tag);
      makeBefore(r);
    }
    if (!row.explicit) return null;
    const shifts = out.length - out.cursor;
    let last = formulas[nextFormula];
    if (r === row.r && (last === undefined || last.at >= end)) {
      rows.push(shifts === 0 ? row : rowLike(row, r, row.tag + shifts, row.start + shifts, row.end + shifts));
      continue;
    }
    out.copyTo(row.tag);
    const tag = out.length;
    if (r !== row.r && !out.numberRow(row, r)) return null;
    out.copyTo(row.start);
    const start = out.length;
    for (; last !== undefined && last.at < end; last = formulas[++nextFormula]) {
      if (!out.copyCells(last.at, row.r, r)) return null;
      out.put(last.insert);
      out.skipTo(last.end);
    }
    if (!out.copyCells(row.end, row.r, r)) return null;
    rows.push(rowLike(row, r, tag, start, out.length));
    out.copyTo(end);
  }
  out.copyTo(scan.rows.length === 0 ? data.start : rowEnd(text, scan.rows.at(-1)!));
  makeBefore(Number.POSITIVE_INFINITY);
  out.copyTo(data.end);
  out.put(cells.after);
  return rows;
}

/** Writes a new row and answers its record. */
function rowFrom(markup: string, r: number, out: Writer): RowEntry {
  const tag = out.length;
  out.put(markup);
  const read = readTag(markup, 0)!;
  const number = (name: string): number | null => (read.attrs.has(name) ? Number(read.attrs.get(name)) : null);
  const on = (name: string): boolean => ['1', 'true'].includes(read.attrs.get(name) ?? '');
  const said = {
    empty: read.empty,
    explicit: true,
    height: number('ht'),
    customHeight: on('customHeight'),
    hidden: on('hidden'),
    style: on('customFormat') ? (number('s') ?? 0) : null,
    outlineLevel: number('outlineLevel') ?? 0,
    collapsed: on('collapsed'),
    own: null,
  };
  return rowLike(said, r, tag, tag + read.end, tag + (read.empty ? read.end : markup.lastIndexOf('</')));
}

const wide = new WeakMap<ScannedSheet, boolean>();

/** Whether a text has signs that take two bytes each. */
function isWide(text: string, scan: ScannedSheet): boolean {
  const is = wide.get(scan) ?? /[^\0-\xff]/.test(text);
  wide.set(scan, is);
  return is;
}

/**
 * Writes a sheet's text, copying its cells forwards. Places are those of the text; `length` is where the next character comes
 * to lie. All of it lies in one stretch of memory, which is made a text once.
 */
class Writer {
  cursor: number;
  /** What was written. */
  length = 0;
  /** A sign was put in that takes two bytes, where each has one. */
  lost = false;
  readonly #text: string;
  readonly #to: number;
  readonly #wide: boolean;
  /** The codes of a stretch of the text, from `#from` on. */
  #source: Codes;
  #from = 0;
  #until = 0;
  #out: Codes;

  constructor({ text, scan: { data }, before }: MovingCells, wide: boolean) {
    this.#text = text;
    this.#to = data.end;
    this.cursor = data.start;
    this.#wide = wide;
    this.#source = this.#room(PIECE);
    // Numbers grow by a digit here and there.
    this.#out = this.#room(before.length + Math.ceil((data.end - data.start) * 1.02) + PIECE);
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

  skipTo(place: number): void {
    this.cursor = place;
  }

  copyTo(place: number): void {
    const length = place - this.cursor;
    if (length <= 0) return;
    this.#makeRoom(length);
    if (length >= LONG) {
      this.#write(this.#out, this.length, this.#text.slice(this.cursor, place));
      this.length += length;
    } else {
      this.#read(this.cursor, place);
      const [source, out, from] = [this.#source, this.#out, this.#from];
      for (let i = this.cursor - from; i < place - from; i++) out[this.length++] = source[i]!;
    }
    this.cursor = place;
  }

  /** Copies a row's start up to its number, and gives it another. */
  numberRow(row: RowEntry, r: number): boolean {
    if (this.#text.startsWith('<row r="', row.tag)) {
      this.copyTo(row.tag + 8);
      this.put(String(r));
      this.skipTo(this.#text.indexOf('"', row.tag + 8));
      return true;
    }
    const span = attrValueSpan(this.#text, row.tag, row.start, 'r');
    if (span === null) return false;
    this.copyTo(span[0]);
    this.put(valueAt(this.#text, span[0], String(r)));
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
    this.#read(this.cursor, place);
    const [source, out, from] = [this.#source, this.#out, this.#from];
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

  finish(): string {
    const { buffer, byteOffset } = this.#out;
    const bytes = Buffer.from(buffer, byteOffset, this.length * this.#out.BYTES_PER_ELEMENT);
    return bytes.toString(this.#wide ? 'utf16le' : 'latin1');
  }

  #makeRoom(more: number): void {
    if (this.length + more <= this.#out.length) return;
    const out = this.#room(Math.ceil((this.length + more) * 1.2));
    out.set(this.#out.subarray(0, this.length));
    this.#out = out;
  }

  #room(size: number): Codes {
    return this.#wide ? new Uint16Array(size) : new Uint8Array(size);
  }

  #write(to: Codes, at: number, text: string): void {
    const { buffer, byteOffset, byteLength, BYTES_PER_ELEMENT } = to;
    const bytes = Buffer.from(buffer, byteOffset, byteLength);
    bytes.write(text, at * BYTES_PER_ELEMENT, this.#wide ? 'utf16le' : 'latin1');
  }

  /** Has the codes of a stretch ready, with many of those after it. */
  #read(from: number, to: number): void {
    if (from >= this.#from && to <= this.#until) return;
    if (to - from > this.#source.length) this.#source = this.#room(to - from);
    this.#from = from;
    this.#until = Math.min(this.#to, from + this.#source.length);
    this.#write(this.#source, 0, this.#text.slice(from, this.#until));
  }
}

type Codes = Uint8Array<ArrayBuffer> | Uint16Array<ArrayBuffer>;
