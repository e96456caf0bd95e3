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

/** What is written at a time, in characters. */
const PIECE = 1 << 20;
/** A stretch this long that only has to be copied is taken as it is. */
const LONG = 1 << 12;

/** Null for a sheet whose rows or cells are written otherwise than Excel does. */
export function rowsMoved(cells: MovingCells): MovedCells | null {
  const { text, scan, moves, formulas } = cells;
  const { data } = scan;
  if (scan.prefix !== '' || hasMarks(text, scan)) return null;
  const out = new Writer(text, scan, cells.start);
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
  return { pieces: out.finish(), rows };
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

/** Copies a sheet's cells forwards. Places are those of the text; `length` is where the next character comes to lie. */
class Writer {
  cursor: number;
  readonly #text: string;
  readonly #to: number;
  readonly #wide: boolean;
  /** The codes of a stretch of the text, from `#from` on. */
  #source: Codes;
  #from = 0;
  #until = 0;
  #out: Codes;
  #size = 0;
  #written: number;
  readonly #pieces: string[] = [];

  constructor(text: string, scan: ScannedSheet, start: number) {
    this.#text = text;
    this.#to = scan.data.end;
    this.cursor = scan.data.start;
    this.#written = start;
    this.#wide = isWide(text, scan);
    this.#source = this.#room(PIECE);
    this.#out = this.#room(PIECE);
  }

  get length(): number {
    return this.#written + this.#size;
  }

  put(text: string): void {
    this.#makeRoom(text.length);
    const out = this.#out;
    for (let i = 0; i < text.length; i++) out[this.#size++] = text.charCodeAt(i);
  }

  skipTo(place: number): void {
    this.cursor = place;
  }

  copyTo(place: number): void {
    const length = place - this.cursor;
    if (length <= 0) return;
    if (length >= LONG) {
      this.#flush();
      this.#pieces.push(this.#text.slice(this.cursor, place));
      this.#written += length;
    } else {
      this.#makeRoom(length);
      this.#read(this.cursor, place);
      const [source, out, from] = [this.#source, this.#out, this.#from];
      for (let i = this.cursor - from; i < place - from; i++) out[this.#size++] = source[i]!;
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
    let size = this.#size;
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
    this.#size = size;
    this.cursor = place;
    return true;
  }

  finish(): readonly string[] {
    this.#flush();
    return this.#pieces;
  }

  #makeRoom(more: number): void {
    if (this.#size + more <= this.#out.length) return;
    this.#flush();
    if (more > this.#out.length) this.#out = this.#room(more);
  }

  #room(size: number): Codes {
    return this.#wide ? new Uint16Array(size) : new Uint8Array(size);
  }

  /** Has the codes of a stretch ready, with many of those after it. */
  #read(from: number, to: number): void {
    if (from >= this.#from && to <= this.#until) return;
    if (to - from > this.#source.length) this.#source = this.#room(to - from);
    this.#from = from;
    this.#until = Math.min(this.#to, from + this.#source.length);
    const { buffer, byteOffset, byteLength } = this.#source;
    const bytes = Buffer.from(buffer, byteOffset, byteLength);
    bytes.write(this.#text.slice(from, this.#until), this.#wide ? 'utf16le' : 'latin1');
  }

  #flush(): void {
    if (this.#size === 0) return;
    const { buffer, byteOffset } = this.#out;
    const bytes = Buffer.from(buffer, byteOffset, this.#size * this.#out.BYTES_PER_ELEMENT);
    this.#pieces.push(bytes.toString(this.#wide ? 'utf16le' : 'latin1'));
    this.#written += this.#size;
    this.#size = 0;
  }
}

type Codes = Uint8Array<ArrayBuffer> | Uint16Array<ArrayBuffer>;
