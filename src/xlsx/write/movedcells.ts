/**
 * The rows and cells of a worksheet once any number of its rows and columns were inserted and deleted: written in one
 * pass over the opened text, with the formulas that read otherwise now.
 *
 * Inserted lines are as Excel makes them: with the size, group and formats of the line before them, but never hidden.
 */
import { firstRowFrom } from '../read/ordered.ts';
import { cellsOf, colName } from '../read/sheet.ts';
import { readTag } from '../read/tags.ts';
import type { RowEntry, ScannedSheet, Splice } from '../read/types.ts';
import { colNumber } from '../read/view.ts';
import { closeOf } from './elements.ts';
import type { MadeLines, SheetMoves } from './linemoves.ts';
import { moveSpan } from './refshift.ts';
import { CellFinder } from './shiftcells.ts';
import { attrValueSpan, opened, tagWithAttr, valueAt } from './splice.ts';

/** A sheet's text as opened, how its lines moved, and the spans of its formulas that change, in their order. */
export type MovingCells = {
  readonly text: string;
  readonly scan: ScannedSheet;
  readonly moves: SheetMoves;
  readonly formulas: readonly Splice[];
  /** Where the content of `sheetData` begins in the text being written. */
  readonly start: number;
};

/** Text for the content of `sheetData`, in pieces; with the rows' new records where they are known. */
export type MovedCells = { readonly pieces: readonly string[]; readonly rows: readonly RowEntry[] | null };

export function movedCells(cells: MovingCells): MovedCells {
  return (cells.moves.cols.still && rowsMoved(cells)) || { pieces: [linesMoved(cells)], rows: null };
}

const rowEnd = (text: string, row: RowEntry): number =>
  row.empty || !text.startsWith('</', row.end) ? row.end : text.indexOf('>', row.end) + 1;

// ---- Inserted rows ----

/** The rows that were inserted, each as the opened row is that it is like, with the columns as they are now. */
class RowMaker {
  readonly #cells: MovingCells;

  constructor(cells: MovingCells) {
    this.#cells = cells;
  }

  /** The markup of each row of a run; none where they have nothing to say. */
  rowsOf({ at, count, like }: MadeLines): readonly string[] {
    const { text, scan, moves } = this.#cells;
    const above = like === 0 ? undefined : rowNumbered(scan, like);
    const tag = above && readTag(text, above.tag);
    if (!above || !tag) return [];
    const formats = cellsOf(text, above)
      .filter(({ s, col }) => s !== 0 && s !== (above.style ?? columnStyle(scan, col)))
      .flatMap(({ s, col }) => {
        const to = moves.cols.line(col);
        return [...(to === 0 ? [] : [to]), ...madeLike(moves.cols.made, col)].map(now => ({ s, col: colName(now) }));
      });
    if (formats.length === 0 && !['s', 'ht', 'outlineLevel'].some(name => tag.attrs.has(name))) return [];
    const start = opened(
      tagWithSpans(tagWithAttr(text.slice(tag.start, tag.end), 'hidden', null, []), tag.attrs.get('spans'), moves),
    );
    return Array.from({ length: count }, (_, i) => {
      const r = at + i;
      const inside = formats.map(({ s, col }) => `<c r="${col}${r}" s="${s}"/>`).join('');
      const own = tagWithAttr(inside === '' ? `${start.slice(0, -1)}/>` : start, 'r', String(r), []);
      return inside === '' ? own : `${own}${inside}</${tag.name}>`;
    });
  }
}

function rowNumbered({ rows }: ScannedSheet, r: number): RowEntry | undefined {
  const row = rows[firstRowFrom(rows, r)];
  return row?.r === r ? row : undefined;
}

const columnStyle = (scan: ScannedSheet, col: number): number =>
  scan.cols.find(one => one.min <= col && col <= one.max)?.style ?? 0;

const madeLike = (made: readonly MadeLines[], line: number): readonly number[] =>
  made.flatMap(run => (run.like === line ? Array.from({ length: run.count }, (_, i) => run.at + i) : []));

/** The hint which columns a row reaches over. One whose columns all went stays as it is. */
function spansNow(written: string, { changes }: SheetMoves): string {
  const [, first, last] = /^(\d+):(\d+)$/.exec(written) ?? [];
  if (first === undefined) return written;
  let span: readonly [number, number] = [Number(first), Number(last)];
  for (const change of changes) if (change.axis === 'col') span = moveSpan(...span, change) ?? span;
  return span.join(':');
}

const tagWithSpans = (tag: string, spans: string | undefined, moves: SheetMoves): string =>
  spans === undefined || moves.cols.still ? tag : tagWithAttr(tag, 'spans', spansNow(spans, moves), []);

// ---- Rows alone ----

const LT = 0x3c;
const QUOTE = 0x22;
const ZERO = 0x30;

/** What is written at a time, in characters. */
const PIECE = 1 << 20;
/** A stretch this long that only has to be copied is taken as it is. */
const LONG = 1 << 12;

/**
 * Rows renumbered with their cells. A text of tens of millions of characters goes through here at every row put in, so it
 * is read and written as numbers. Null for a sheet whose rows or cells are written otherwise than Excel does.
 */
function rowsMoved(cells: MovingCells): MovedCells | null {
  const { text, scan, moves, formulas } = cells;
  const { data } = scan;
  const mark = text.indexOf('<!', data.start);
  if (scan.prefix !== '' || (mark >= 0 && mark < data.end)) return null;
  const out = new Writer(text, data.start, data.end, cells.start);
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
      rows.push(
        shifts === 0 ? row : { ...row, tag: row.tag + shifts, start: row.start + shifts, end: row.end + shifts },
      );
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
    rows.push({ ...row, r, tag, start, end: out.length });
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
  return {
    r,
    tag,
    empty: read.empty,
    explicit: true,
    start: tag + read.end,
    end: read.empty ? tag + read.end : tag + markup.lastIndexOf('</'),
    height: number('ht'),
    customHeight: on('customHeight'),
    hidden: on('hidden'),
    style: on('customFormat') ? (number('s') ?? 0) : null,
    outlineLevel: number('outlineLevel') ?? 0,
    collapsed: on('collapsed'),
    own: null,
  };
}

/** Copies a part of a text forwards. Places are those of the text; `length` is where the next character comes to lie. */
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

  constructor(text: string, from: number, to: number, start: number) {
    this.#text = text;
    this.#to = to;
    this.cursor = from;
    this.#written = start;
    this.#wide = /[^\0-\xff]/.test(text);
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

// ---- Rows and columns ----

/** The same through columns too, and for rows and cells written in any way. */
function linesMoved(cells: MovingCells): string {
  const { text, scan, moves, formulas } = cells;
  const out = new Rewriter(text, scan.data.start, formulas);
  const found = new CellFinder(text, scan);
  const maker = new RowMaker(cells);
  let next = 0;
  const makeBefore = (line: number, place: number): void => {
    const { made } = moves.rows;
    for (let run = made[next]; run !== undefined && run.at < line; run = made[++next]) {
      out.put(place, place, maker.rowsOf(run).join(''));
    }
  };
  for (const row of scan.rows) {
    const r = moves.rows.line(row.r);
    if (r === 0) {
      out.put(row.tag, rowEnd(text, row), '');
      continue;
    }
    makeBefore(r, row.tag);
    rowMoved(row, r, cells, found, out);
  }
  const last = scan.rows.at(-1);
  makeBefore(Number.POSITIVE_INFINITY, last === undefined ? scan.data.start : rowEnd(text, last));
  return out.finish(scan.data.end);
}

function rowMoved(
  row: RowEntry,
  r: number,
  { text, scan, moves }: MovingCells,
  found: CellFinder,
  out: Rewriter,
): void {
  const tag = readTag(text, row.tag);
  const number = tag && r !== row.r ? attrValueSpan(text, tag.start, tag.end, 'r') : null;
  const spans = tag && !moves.cols.still ? attrValueSpan(text, tag.start, tag.end, 'spans') : null;
  const edits = [
    ...(number ? [{ span: number, now: String(r) }] : []),
    ...(spans ? [{ span: spans, now: spansNow(text.slice(...spans), moves) }] : []),
  ].sort((a, b) => a.span[0] - b.span[0]);
  for (const { span, now } of edits) out.put(span[0], span[1], valueAt(text, span[0], now));
  if (moves.cols.still) {
    if (r === row.r) return;
    for (const { named, digits, quote } of found.in(row)) if (named) out.put(digits, quote, String(r));
    return;
  }
  for (const { start, named, letters, digits, quote } of found.in(row)) {
    if (!named) throw new Error('edit: no r to set');
    const col = colNumber(text.slice(letters, digits));
    const to = moves.cols.line(col);
    if (to === 0) out.put(start, cellEnd(text, start), '');
    else {
      if (to !== col) out.put(letters, digits, colName(to));
      if (r !== row.r) out.put(digits, quote, String(r));
    }
    const fresh = madeLike(moves.cols.made, col);
    if (fresh.length === 0) continue;
    const s = Number(readTag(text, start)?.attrs.get('s') ?? 0);
    if (s === 0 || s === (row.style ?? columnStyle(scan, col))) continue;
    const end = cellEnd(text, start);
    out.put(end, end, fresh.map(line => `<c r="${colName(line)}${r}" s="${s}"/>`).join(''));
  }
}

function cellEnd(text: string, start: number): number {
  const tag = readTag(text, start)!;
  return closeOf(text, tag)?.end ?? tag.end;
}

/** How many pieces are joined at a time: a text of a million small ones costs more to clear away than to write. */
const PIECES = 4096;

/** Copies a text forwards with spans replaced. Formulas rewritten before are put in on the way. */
class Rewriter {
  readonly #chunks: string[] = [];
  readonly #text: string;
  readonly #formulas: readonly Splice[];
  #pieces: string[] = [];
  #cursor: number;
  #next = 0;

  constructor(text: string, from: number, formulas: readonly Splice[]) {
    this.#text = text;
    this.#cursor = from;
    this.#formulas = formulas;
  }

  put(at: number, end: number, insert: string): void {
    for (let own = this.#formulas[this.#next]; own && own.at < at; own = this.#formulas[++this.#next]) {
      this.#write(own.at, own.end, own.insert);
    }
    this.#write(at, end, insert);
  }

  finish(end: number): string {
    this.put(end, end, '');
    return this.#chunks.join('') + this.#pieces.join('');
  }

  #write(at: number, end: number, insert: string): void {
    this.#pieces.push(this.#text.slice(this.#cursor, at), insert);
    this.#cursor = end;
    if (this.#pieces.length < PIECES) return;
    this.#chunks.push(this.#pieces.join(''));
    this.#pieces = [];
  }
}
