/**
 * The cells that a sheet's part has, as plain numbers: what a change of whole rows or columns walks. A column of a large
 * sheet so costs a walk over numbers, where records of its cells would be a hundred times as much.
 */
import { eachCellOf, isPlainFilled } from '../read/plaincells.ts';
import type { PlainCell } from '../read/plaintag.ts';
import { cellsOf } from '../read/sheet.ts';
import type { Area, CellRecord, RowEntry, ScannedSheet, SharedStrings } from '../read/types.ts';
import { rowAt } from '../write/place.ts';
import { wholeKind } from './areas.ts';
import { frame, framed, openedScan, rowsMemo, scanOf } from './frame.ts';
import { original } from './state.ts';
import type { RailState } from './types/state.ts';

/** What a cell is, as marks added together. */
export const FILLED = 1;
export const FORMULA = 2;
/** Written without its address. */
export const BARE = 4;
/** With a number into the workbook's metadata, which not every kind of is read. */
export const EXTRA = 8;
/** Its text has formatting of its own inside it. */
export const MIXED = 16;
/** It holds text. */
export const TEXT = 32;

export type FileCell = { readonly row: number; readonly col: number; readonly s: number; readonly marks: number };

/** The cells that a row has, from left to right, and their formats. Rows that have the same mostly share it. */
export type FileRow = { readonly cols: ArrayLike<number>; readonly formats: ArrayLike<number> };

type CellIndex = {
  /** For each row of the scan, where its cells begin and how many they are. */
  readonly starts: Uint32Array;
  readonly sizes: Uint32Array;
  readonly cells: CellNumbers;
  /** The rows asked for, by where their cells begin. */
  readonly rows: Map<number, FileRow>;
};

/** Cells as seven bytes each. In most sheets many rows have the same: they are kept once for all of these. */
class CellNumbers {
  length = 0;
  cols = new Uint16Array(1 << 10);
  formats = new Uint32Array(1 << 10);
  marks = new Uint8Array(1 << 10);

  add(col: number, s: number, marks: number): void {
    if (this.length === this.cols.length) this.#resize(2 * this.length + 1);
    this.cols[this.length] = col;
    this.formats[this.length] = s;
    this.marks[this.length++] = marks;
  }

  /** The same number for rows with the same cells, and mostly another for others. */
  markOf(start: number): number {
    let mark = this.length - start;
    for (let i = start; i < this.length; i++) {
      mark = (Math.imul(mark, 31) + this.cols[i]! + Math.imul(this.formats[i]!, 8191) + (this.marks[i]! << 20)) | 0;
    }
    return mark;
  }

  /** Whether the cells from a place on are those that lie before at another. */
  repeats(start: number, before: number, size: number): boolean {
    if (this.length - start !== size) return false;
    const { cols, formats, marks } = this;
    for (let i = 0; i < size; i++) {
      const [a, b] = [before + i, start + i];
      if (cols[a] !== cols[b] || formats[a] !== formats[b] || marks[a] !== marks[b]) return false;
    }
    return true;
  }

  /** A copy to be added to. */
  copy(): CellNumbers {
    const { length, cols, formats, marks } = this;
    return Object.assign(new CellNumbers(), { length, cols, formats, marks });
  }

  /** Keeps no more room than is filled. */
  close(): void {
    this.#resize(this.length);
  }

  #resize(size: number): void {
    const moved = <A extends Uint8Array | Uint16Array | Uint32Array>(from: A, to: A): A => {
      to.set(from.subarray(0, this.length));
      return to;
    };
    this.cols = moved(this.cols, new Uint16Array(size));
    this.formats = moved(this.formats, new Uint32Array(size));
    this.marks = moved(this.marks, new Uint8Array(size));
  }
}

/** By the scan they were read for, which changes with the text. */
const indexes = new WeakMap<ScannedSheet, CellIndex>();

/** The stretches of a text that has formatting of its own inside it, as the file has them; null for any other. */
export function stretchesIn(rail: RailState, text: string, cell: CellRecord): string | null {
  if (cell.t === 's') return rail.reader.strings.runs.markup(Number(cell.v)) ?? null;
  const own = cell.is && (cell.own ?? text).slice(...cell.is);
  return own && /<(?:\w+:)?rPr[\s/>]/.test(own) ? own : null;
}

function marksOf(rail: RailState, text: string, cell: CellRecord): number {
  const { f, is, v, t, attrs } = cell;
  const holds = f !== null || is !== null || (v !== null && v !== '');
  return (
    (holds ? FILLED : 0) |
    (f === null ? 0 : FORMULA) |
    (cell.explicit ? 0 : BARE) |
    (attrs.has('vm') || attrs.has('cm') ? EXTRA : 0) |
    (holds && (t === 's' || t === 'str' || t === 'inlineStr') ? TEXT : 0) |
    (stretchesIn(rail, text, cell) === null ? 0 : MIXED)
  );
}

/** The marks of a cell read without a record. */
function plainMarks({ runs }: SharedStrings, source: string, cell: PlainCell): number {
  const { type, formula, marked, from, to } = cell;
  const isText = type === 's' || type === 'str' || type === 'inlineStr';
  return (
    (isPlainFilled(cell) ? FILLED | (isText ? TEXT : 0) : 0) |
    (formula ? FORMULA : 0) |
    (marked ? EXTRA : 0) |
    (runs.size > 0 && type === 's' && runs.has(Number(source.slice(from, to))) ? MIXED : 0)
  );
}

/** So many different rows are remembered while a sheet is read. */
const MOST_ALIKE = 100_000;

function indexOf(rail: RailState, part: string): CellIndex {
  const scan = scanOf(rail, part);
  const index = indexes.get(scan) ?? movedIndex(rail, part, scan) ?? indexMade(rail, framed(rail, part), scan);
  indexes.set(scan, index);
  return index;
}

/** Puts the cells of a row of a text behind the others. */
function adding(rail: RailState, text: string, cells: CellNumbers): (row: RowEntry) => void {
  const { strings } = rail.reader;
  const addPlain = (cell: PlainCell, source: string): void =>
    cells.add(cell.col, cell.s, plainMarks(strings, source, cell));
  const addWhole = (cell: CellRecord): void => cells.add(cell.col, cell.s, marksOf(rail, text, cell));
  return row => eachCellOf(text, row, addPlain, addWhole);
}

/**
 * Where rows were put in or taken out, the others have the cells that they were opened with. Null where columns moved too, or
 * rows are there that nobody put in.
 */
function movedIndex(rail: RailState, part: string, scan: ScannedSheet): CellIndex | null {
  const moves = frame(rail).moves?.of(part);
  if (!moves?.cols.still || moves.rows.still || rail.ask.summaryOn(rail, part)) return null;
  const opened = openedScan(rail, part);
  const before = indexes.get(opened) ?? indexMade(rail, original(rail, part).text, opened);
  indexes.set(opened, before);
  const cells = before.cells.copy();
  const add = adding(rail, framed(rail, part), cells);
  const starts = new Uint32Array(scan.rows.length);
  const sizes = new Uint32Array(scan.rows.length);
  let from = 0;
  for (const [at, row] of scan.rows.entries()) {
    if (moves.rows.isMade(row.r)) {
      starts[at] = cells.length;
      if (!row.empty) add(row);
      sizes[at] = cells.length - starts[at]!;
      continue;
    }
    while (from < opened.rows.length && moves.rows.line(opened.rows[from]!.r) < row.r) from++;
    const was = opened.rows[from];
    if (was === undefined || moves.rows.line(was.r) !== row.r) return null;
    starts[at] = before.starts[from]!;
    sizes[at] = before.sizes[from++]!;
  }
  cells.close();
  return { starts, sizes, cells, rows: new Map() };
}

function indexMade(rail: RailState, text: string, scan: ScannedSheet): CellIndex {
  const cells = new CellNumbers();
  const add = adding(rail, text, cells);
  const starts = new Uint32Array(scan.rows.length);
  const sizes = new Uint32Array(scan.rows.length);
  const alike = new Map<number, { readonly start: number; readonly size: number }>();
  for (const [at, row] of scan.rows.entries()) {
    if (row.empty) continue;
    const start = cells.length;
    add(row);
    const mark = cells.markOf(start);
    const before = alike.get(mark);
    const repeats = before !== undefined && cells.repeats(start, before.start, before.size);
    const kept = repeats ? before : { start, size: cells.length - start };
    if (repeats) cells.length = start;
    else if (alike.size < MOST_ALIKE) alike.set(mark, kept);
    starts[at] = kept.start;
    sizes[at] = kept.size;
  }
  cells.close();
  return { starts, sizes, cells, rows: new Map() };
}

/** So many rows are read as records, which are kept, rather than by the index. */
const FEW_ROWS = 300;
/** An index is made only for more than this share of a sheet's rows. */
const SMALL_SHARE = 1 / 4;

const readsIndex = (scan: ScannedSheet, area: Area): boolean => {
  const rows = area.bottom - area.top;
  const share = indexes.has(scan) ? 0 : scan.rows.length * SMALL_SHARE;
  return wholeKind(area) === 'cols' || (rows >= FEW_ROWS && rows >= share);
};

/** From left to right, and of two cells in one place the first. */
function inColumns(cols: ArrayLike<number>, formats: ArrayLike<number>): FileRow {
  let rising = true;
  for (let i = 1; i < cols.length && rising; i++) rising = cols[i - 1]! < cols[i]!;
  if (rising) return { cols, formats };
  const byColumn = new Map<number, number>();
  for (let i = 0; i < cols.length; i++) if (!byColumn.has(cols[i]!)) byColumn.set(cols[i]!, formats[i]!);
  const sorted = [...byColumn].sort(([a], [b]) => a - b);
  return { cols: sorted.map(([col]) => col), formats: sorted.map(([, s]) => s) };
}

/** Finds the cells of each row that a part has, for a change that reaches over an area's rows; null for a row without any. */
export function rowsOfFile(rail: RailState, part: string, area: Area): (row: number) => FileRow | null {
  const scan = scanOf(rail, part);
  if (!readsIndex(scan, area)) {
    const [text, memo] = [framed(rail, part), rowsMemo(rail, part)];
    const few = area.bottom - area.top < FEW_ROWS;
    return number => {
      const { row } = rowAt(scan, number);
      if (row === null || row.empty) return null;
      const cells = memo.get(number) ?? cellsOf(text, row);
      if (few) memo.set(number, cells);
      return inColumns(
        cells.map(cell => cell.col),
        cells.map(cell => cell.s),
      );
    };
  }
  const { starts, sizes, cells, rows } = indexOf(rail, part);
  return number => {
    const { row, index } = rowAt(scan, number);
    const size = sizes[index]!;
    if (row === null || size === 0) return null;
    const start = starts[index]!;
    const known = rows.get(start);
    if (known) return known;
    const made = inColumns(cells.cols.subarray(start, start + size), cells.formats.subarray(start, start + size));
    rows.set(start, made);
    return made;
  };
}

/** Visits the cells that a part has in an area, row by row; it ends early where the visitor answers true. */
export function eachFileCell(rail: RailState, part: string, area: Area, visit: (cell: FileCell) => unknown): void {
  const { top, left, bottom, right } = area;
  const scan = scanOf(rail, part);
  const few = bottom - top < FEW_ROWS;
  if (!readsIndex(scan, area)) {
    const text = framed(rail, part);
    const memo = rowsMemo(rail, part);
    for (let at = rowAt(scan, top).index; at < scan.rows.length; at++) {
      const row = scan.rows[at];
      if (!row || row.r > bottom) return;
      if (row.empty) continue;
      const cells = memo.get(row.r) ?? cellsOf(text, row);
      if (few) memo.set(row.r, cells);
      for (const cell of cells) {
        if (cell.col < left || cell.col > right) continue;
        if (visit({ row: row.r, col: cell.col, s: cell.s, marks: marksOf(rail, text, cell) }) === true) return;
      }
    }
    return;
  }
  const { starts, sizes, cells } = indexOf(rail, part);
  const { cols, formats, marks } = cells;
  for (let at = rowAt(scan, top).index; at < scan.rows.length; at++) {
    const row = (scan.rows[at] as RowEntry).r;
    if (row > bottom) return;
    const start = starts[at] as number;
    const end = start + (sizes[at] as number);
    for (let i = start; i < end; i++) {
      const col = cols[i] as number;
      if (col < left || col > right) continue;
      if (visit({ row, col, s: formats[i] as number, marks: marks[i] as number }) === true) return;
    }
  }
}

export function countFileCells(rail: RailState, part: string, area: Area): number {
  let count = 0;
  eachFileCell(rail, part, area, () => {
    count++;
  });
  return count;
}
