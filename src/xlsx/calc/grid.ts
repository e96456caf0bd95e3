/**
 * Cells kept by where they stand. A sheet may hold a million of them in one column or one in every thousandth row, and
 * a total over whole columns must touch only those that hold something, in the order of the sheet. So each column is
 * cut into bands of rows, and a band exists only where it holds a cell.
 *
 * Outside this folder a cell of a sheet is known by one number, column + row × 16,385; `get` and `has` take that.
 */
import type { SheetKey } from '../formula/types.ts';
import { EVERY_CELL } from '../read/areas.ts';
import { firstFrom } from '../read/ordered.ts';
import type { Area } from '../read/types.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';
import type { GridMoves, StoredValue } from './types.ts';

const BITS = 6;
const HEIGHT = 1 << BITS;
const MASK = HEIGHT - 1;

type Band<T> = (T | undefined)[];
type Column<T> = (Band<T> | undefined)[];

/** Row by row, left to right. */
export function eachCell(area: Area, visit: (row: number, col: number) => void): void {
  for (let row = area.top; row <= area.bottom; row++) {
    for (let col = area.left; col <= area.right; col++) visit(row, col);
  }
}

export function positionOf(row: number, col: number): number {
  return col + row * (MAX_COL + 1);
}

/**
 * Rows that are put into grids only when somebody asks for a cell among them, a band at a time: a value typed into a sheet
 * of a million cells so reads the few rows it has to do with. Several grids may be filled from the same rows.
 */
export class LateRows {
  readonly #read: (top: number, bottom: number) => void;
  readonly #waiting: Uint8Array;
  #left: number;

  /** `read` puts the cells of the rows from top to bottom into their grids; `last` is the last row that has any. */
  constructor(last: number, read: (top: number, bottom: number) => void) {
    this.#read = read;
    this.#left = (Math.min(last, MAX_ROW) >> BITS) + 1;
    this.#waiting = new Uint8Array(this.#left).fill(1);
  }

  /** Sees to it that the rows of a band are there. */
  readBand(band: number): void {
    if (this.#waiting[band] !== 1) return;
    this.#waiting[band] = 0;
    this.#left--;
    this.#read(band << BITS, (band << BITS) + MASK);
  }

  readRows(top: number, bottom: number): void {
    if (this.#left === 0) return;
    const last = Math.min(bottom >> BITS, this.#waiting.length - 1);
    for (let band = top >> BITS; band <= last; band++) this.readBand(band);
  }
}

export class CellGrid<T> {
  /** By column number; arrays with gaps, which the runtime keeps small when they are mostly gaps. */
  #columns: (Column<T> | undefined)[] = [];
  /** The columns that hold a cell, ascending. */
  #used: number[] = [];
  #size = 0;
  readonly #late: LateRows | null;

  /** Nobody but the reader of `late` puts cells into a grid that has it. */
  constructor(late: LateRows | null = null) {
    this.#late = late;
  }

  get size(): number {
    this.#late?.readRows(0, MAX_ROW);
    return this.#size;
  }

  at(row: number, col: number): T | undefined {
    const band = this.#columns[col]?.[row >> BITS];
    if (band !== undefined) return band[row & MASK];
    if (this.#late === null) return undefined;
    // A band that was read is there for every column that has a cell in it.
    this.#late.readBand(row >> BITS);
    return this.#columns[col]?.[row >> BITS]?.[row & MASK];
  }

  get(position: number): T | undefined {
    return this.at(Math.floor(position / (MAX_COL + 1)), position % (MAX_COL + 1));
  }

  has(position: number): boolean {
    return this.get(position) !== undefined;
  }

  put(row: number, col: number, value: T): void {
    const column = this.#columnAt(col);
    let band = column[row >> BITS];
    if (band === undefined) {
      band = new Array<T | undefined>(HEIGHT);
      column[row >> BITS] = band;
    }
    if (band[row & MASK] === undefined) this.#size++;
    band[row & MASK] = value;
  }

  take(row: number, col: number): void {
    const band = this.#columns[col]?.[row >> BITS];
    if (band?.[row & MASK] === undefined) return;
    band[row & MASK] = undefined;
    this.#size--;
  }

  /**
   * Lays a block of values, given row by row, over what stands there, and answers how to put that back while nothing else
   * has changed since. A band is copied before it is written into, so that a million values cost a fraction of as many put
   * in one by one.
   */
  lay({ top, left, bottom, right }: Area, values: readonly T[]): () => void {
    const width = right - left + 1;
    const [first, last] = [top >> BITS, bottom >> BITS];
    const size = this.#size;
    const before: (readonly [column: Column<T>, bands: Column<T>])[] = [];
    for (let col = left; col <= right; col++) {
      const column = this.#columnAt(col);
      before.push([column, column.slice(first, last + 1)]);
      for (let place = first; place <= last; place++) {
        const band = column[place]?.slice() ?? new Array<T | undefined>(HEIGHT);
        const to = Math.min(bottom, (place << BITS) + MASK);
        for (let row = Math.max(top, place << BITS); row <= to; row++) {
          if (band[row & MASK] === undefined) this.#size++;
          band[row & MASK] = values[(row - top) * width + col - left];
        }
        column[place] = band;
      }
    }
    return () => {
      for (const [column, bands] of before) for (let at = first; at <= last; at++) column[at] = bands[at - first];
      this.#size = size;
    };
  }

  #columnAt(col: number): Column<T> {
    const known = this.#columns[col];
    if (known !== undefined) return known;
    const column: Column<T> = [];
    this.#columns[col] = column;
    const used = this.#used;
    // A sheet may have a cell in every column, and they come in any order.
    if (used.length === 0 || used[used.length - 1]! < col) used.push(col);
    else used.splice(firstFrom(used, col), 0, col);
    return column;
  }

  /** Takes every cell of a row away. */
  clearRow(row: number): void {
    for (const col of this.#used) {
      const band = this.#columns[col]?.[row >> BITS];
      if (band?.[row & MASK] === undefined) continue;
      band[row & MASK] = undefined;
      this.#size--;
    }
  }

  /** Every cell, row by row. */
  values(): T[] {
    const all = new Array<T>(this.size);
    let at = 0;
    this.each(EVERY_CELL, (_row, _col, value) => {
      all[at++] = value;
    });
    return all;
  }

  /** Takes in the cells of another grid, each where its row and column went. Nothing is here yet. Answers the columns. */
  putMoved(from: CellGrid<T>, { rows, cols }: GridMoves): readonly number[] {
    from.#late?.readRows(0, MAX_ROW);
    const runs = rows.breaks.map(first => ({ first, to: rows.line(first) }));
    for (const col of from.#used) {
      const across = cols.line(col);
      if (across !== 0) this.#putColumn(this.#columnAt(across), from.#columns[col]!, runs);
    }
    return this.#used;
  }

  #putColumn(column: Column<T>, from: Column<T>, runs: readonly { first: number; to: number }[]): void {
    let run = 0;
    for (let place = 0; place < from.length; place++) {
      const band = from[place];
      if (band === undefined) continue;
      for (let i = 0; i < HEIGHT; i++) {
        const value = band[i];
        if (value === undefined) continue;
        const row = (place << BITS) + i;
        while (run + 1 < runs.length && runs[run + 1]!.first <= row) run++;
        const { first, to } = runs[run]!;
        if (to === 0) continue;
        const now = row - first + to;
        column[now >> BITS] ??= new Array<T | undefined>(HEIGHT);
        column[now >> BITS]![now & MASK] = value;
        this.#size++;
      }
    }
  }

  /** Visits the cells of an area row by row; the first answer that is something ends the walk and is handed back. */
  each<R>(area: Area, visit: (row: number, col: number, value: T) => Answer<R>): R | null {
    return this.eachUnder<T, R>(undefined, area, visit);
  }

  /** As `each`, with another grid laid over this one: where it holds a cell, that one is visited instead. */
  eachUnder<O, R>(
    over: CellGrid<O> | undefined,
    area: Area,
    visit: (row: number, col: number, value: T | O) => Answer<R>,
  ): R | null {
    this.#late?.readRows(area.top, area.bottom);
    if (over !== undefined) over.#late?.readRows(area.top, area.bottom);
    const columns = within(this.#used, area);
    const laid = over === undefined || over.#size === 0 ? null : over;
    const places = laid === null ? columns : union(columns, within(laid.#used, area));
    if (places.length === 0) return null;
    let last = 0;
    for (const col of places) {
      const covered = laid === null ? undefined : laid.#columns[col];
      last = Math.max(last, this.#columns[col]?.length ?? 0, covered?.length ?? 0);
    }
    last = Math.min(last - 1, area.bottom >> BITS);
    const below: Band<T>[] = [];
    const above: Band<O>[] = [];
    const at: number[] = [];
    for (let place = area.top >> BITS; place <= last; place++) {
      let count = 0;
      for (const col of places) {
        const under = this.#columns[col]?.[place];
        const top = laid === null ? undefined : laid.#columns[col]?.[place];
        if (under === undefined && top === undefined) continue;
        below[count] = under ?? (EMPTY as Band<T>);
        above[count] = top ?? (EMPTY as Band<O>);
        at[count] = col;
        count++;
      }
      if (count === 0) continue;
      const from = Math.max(area.top, place << BITS);
      const to = Math.min(area.bottom, (place << BITS) + MASK);
      for (let row = from; row <= to; row++) {
        const i = row & MASK;
        for (let k = 0; k < count; k++) {
          const value = above[k]![i] ?? below[k]![i];
          if (value === undefined) continue;
          const answer = visit(row, at[k]!, value);
          if (answer !== undefined && answer !== null) return answer;
        }
      }
    }
    return null;
  }
}

// biome-ignore lint/suspicious/noConfusingVoidType: a visitor that never stops the walk answers nothing
type Answer<R> = R | null | undefined | void;

const EMPTY: Band<unknown> = [];

/** The columns of an ascending list that lie in the area. */
function within(used: readonly number[], area: Area): readonly number[] {
  const from = firstFrom(used, area.left);
  const to = firstFrom(used, area.right + 1);
  return from === 0 && to === used.length ? used : used.slice(from, to);
}

function union(a: readonly number[], b: readonly number[]): readonly number[] {
  if (b.length === 0) return a;
  if (a.length === 0) return b;
  return [...new Set([...a, ...b])].sort((x, y) => x - y);
}

type Before<T> =
  | {
      readonly grid: CellGrid<T>;
      readonly row: number;
      readonly col: number;
      readonly was: T | undefined;
    }
  /** Of a whole block: how to put it back. */
  | (() => void);

/** Cells of several sheets. */
export class SheetGrids<T> {
  #sheets = new Map<SheetKey, CellGrid<T>>();
  #lastKey: SheetKey | null = null;
  #last: CellGrid<T> | undefined = undefined;
  /** What stood where something was put in, while that is to be put back. */
  #before: Before<T>[] | null = null;
  /** What was being remembered as that began, the latest last. */
  readonly #around: (Before<T>[] | null)[] = [];

  get empty(): boolean {
    return this.#sheets.size === 0;
  }

  on(sheet: SheetKey): CellGrid<T> | undefined {
    if (sheet !== this.#lastKey) {
      this.#last = this.#sheets.get(sheet);
      this.#lastKey = sheet;
    }
    return this.#last;
  }

  get(sheet: SheetKey, row: number, col: number): T | undefined {
    return this.on(sheet)?.at(row, col);
  }

  set(sheet: SheetKey, row: number, col: number, value: T): void {
    const grid = this.#gridOf(sheet);
    this.#before?.push({ grid, row, col, was: grid.at(row, col) });
    grid.put(row, col, value);
  }

  /** A block of values, given row by row. */
  lay(sheet: SheetKey, area: Area, values: readonly T[]): void {
    const back = this.#gridOf(sheet).lay(area, values);
    this.#before?.push(back);
  }

  /** Takes in what others hold on a sheet, as its cells moved. Nothing is on it yet. Answers the columns. */
  putMoved(sheet: SheetKey, from: SheetGrids<T>, moves: GridMoves): readonly number[] {
    const grid = from.on(sheet);
    return grid === undefined ? [] : this.#gridOf(sheet).putMoved(grid, moves);
  }

  #gridOf(sheet: SheetKey): CellGrid<T> {
    const known = this.on(sheet);
    if (known !== undefined) return known;
    const grid = new CellGrid<T>();
    this.#sheets.set(sheet, grid);
    this.#last = grid;
    return grid;
  }

  /** Takes a cell out again. */
  take(sheet: SheetKey, row: number, col: number): void {
    const grid = this.on(sheet);
    const was = grid?.at(row, col);
    if (grid === undefined || was === undefined) return;
    this.#before?.push({ grid, row, col, was });
    grid.take(row, col);
  }

  /** From now on every change is remembered, to be put back. One may stand inside another. */
  remember(): void {
    this.#around.push(this.#before);
    this.#before = [];
  }

  /** Everything as it was when `remember` was last called. */
  putBack(): void {
    for (const before of (this.#before ?? []).reverse()) {
      if (typeof before === 'function') {
        before();
        continue;
      }
      const { grid, row, col, was } = before;
      if (was === undefined) grid.take(row, col);
      else grid.put(row, col, was);
    }
    this.#before = this.#around.pop() ?? null;
  }
}

let changes = 0;

type StampBefore = { readonly stamps: number[]; readonly col: number; readonly was: number | undefined };

/** Values laid over the file, with a stamp for every column that tells one state of it from every other. */
export class LaidValues extends SheetGrids<StoredValue> {
  #stamps = new Map<SheetKey, number[]>();
  #stampedSheet: SheetKey | null = null;
  #stamped: number[] = [];
  #stampsBefore: StampBefore[] | null = null;
  readonly #stampsAround: (StampBefore[] | null)[] = [];

  override set(sheet: SheetKey, row: number, col: number, value: StoredValue): void {
    super.set(sheet, row, col, value);
    this.#stampOn(sheet, col);
  }

  override lay(sheet: SheetKey, area: Area, values: readonly StoredValue[]): void {
    super.lay(sheet, area, values);
    for (let col = area.left; col <= area.right; col++) this.#stampOn(sheet, col);
  }

  override putMoved(sheet: SheetKey, from: LaidValues, moves: GridMoves): readonly number[] {
    const cols = super.putMoved(sheet, from, moves);
    for (const col of cols) this.#stampOn(sheet, col);
    return cols;
  }

  override take(sheet: SheetKey, row: number, col: number): void {
    super.take(sheet, row, col);
    this.#stampOn(sheet, col);
  }

  override remember(): void {
    super.remember();
    this.#stampsAround.push(this.#stampsBefore);
    this.#stampsBefore = [];
  }

  /** A column whose values are as they were has its old stamp too: what was worked out for it holds again. */
  override putBack(): void {
    super.putBack();
    for (const { stamps, col, was } of (this.#stampsBefore ?? []).reverse()) stamps[col] = was ?? 0;
    this.#stampsBefore = this.#stampsAround.pop() ?? null;
  }

  #stampOn(sheet: SheetKey, col: number): void {
    if (sheet !== this.#stampedSheet) {
      this.#stamped = this.#stamps.get(sheet) ?? [];
      this.#stamps.set(sheet, this.#stamped);
      this.#stampedSheet = sheet;
    }
    this.#stampsBefore?.push({ stamps: this.#stamped, col, was: this.#stamped[col] });
    this.#stamped[col] = ++changes;
  }

  /** 0 for a column that only the file fills. */
  stamp(sheet: SheetKey, col: number): number {
    return this.#stamps.get(sheet)?.[col] ?? 0;
  }
}
