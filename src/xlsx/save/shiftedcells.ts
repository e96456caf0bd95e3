/** The cells and rows of a sheet on which rows or columns were inserted or deleted: each is where the change puts it. */
import { cellsOf } from '../read/sheet.ts';
import { readTag } from '../read/tags.ts';
import type { CellRecord, RowEntry } from '../read/types.ts';
import { moveIndex, unmoveIndex } from '../write/refshift.ts';
import {
  formulaOf,
  isNew,
  movedFormula,
  movedRef,
  onlyFormat,
  placeAfter,
  type ReadSheet,
  type ShiftedSides,
  sameAttrs,
  sameHeld,
} from './shiftread.ts';
import { cellRef } from './text.ts';

/** Rows by number; one that is written twice has two. */
function byNumber(rows: readonly RowEntry[]): ReadonlyMap<number, readonly RowEntry[]> {
  const map = new Map<number, RowEntry[]>();
  for (const row of rows) {
    const known = map.get(row.r);
    if (known) known.push(row);
    else map.set(row.r, [row]);
  }
  return map;
}

const NO_ROWS: readonly RowEntry[] = [];

const rowText = ({ text }: ReadSheet, row: RowEntry): string => text.slice(row.tag, row.end);

const rowAttrs = ({ text }: ReadSheet, row: RowEntry): ReadonlyMap<string, string> =>
  readTag(text, row.tag)?.attrs ?? new Map();

const SIZED: readonly string[] = ['r', 'spans'];

/** Cells by their references as written, so that a cell with another row's address is found out. */
type CellsByRef = ReadonlyMap<string, CellRecord>;

export const cellProblems = (sides: ShiftedSides): readonly string[] => new CellCheck(sides).problems();

class CellCheck {
  readonly #sides: ShiftedSides;
  readonly #before: ReadonlyMap<number, readonly RowEntry[]>;
  readonly #after: ReadonlyMap<number, readonly RowEntry[]>;
  // What is wrong, in the order in which it is told.
  readonly #twice: string[] = [];
  readonly #moved: string[] = [];
  readonly #made: string[] = [];
  readonly #rows: string[] = [];

  constructor(sides: ShiftedSides) {
    this.#sides = sides;
    this.#before = byNumber(sides.was.scan.rows);
    this.#after = byNumber(sides.now.scan.rows);
  }

  problems(): readonly string[] {
    this.#rowsThatStay();
    this.#rowsThatAreNew();
    const order = this.#sides.now.scan.rows;
    const late = order.findIndex((row, at) => at > 0 && row.r <= (order[at - 1] as RowEntry).r);
    if (late > 0) this.#rows.push(`row ${order[late]?.r} comes after row ${order[late - 1]?.r}`);
    return [...this.#twice, ...this.#moved, ...this.#made, ...this.#rows];
  }

  #cellsIn(side: ReadSheet, entries: readonly RowEntry[]): CellsByRef {
    const cells = new Map<string, CellRecord>();
    for (const row of entries) {
      for (const cell of cellsOf(side.text, row)) {
        const ref = cell.ref.toUpperCase();
        if (!cells.has(ref)) cells.set(ref, cell);
        else if (side === this.#sides.now) this.#twice.push(`${ref} is written twice`);
      }
    }
    return cells;
  }

  #rowsThatStay(): void {
    const { was, now, change } = this.#sides;
    const onRows = change.axis === 'row';
    for (const [r, entries] of this.#before) {
      const to = onRows ? moveIndex(r, change) : r;
      if (to === null) continue;
      const found = this.#after.get(to) ?? NO_ROWS;
      const [old, got] = [entries[0] as RowEntry, found[0]];
      if (got === undefined) this.#rows.push(`row ${r} is not at row ${to}`);
      else if (!sameAttrs(rowAttrs(was, old), rowAttrs(now, got), SIZED)) {
        this.#rows.push(`row ${r}, now ${to}, is not as it was`);
      }
      // A row that stands where it was, with the same text and no formula, holds the same cells.
      if (onRows && r === to && entries.length === 1 && found.length === 1) {
        const text = rowText(was, old);
        if (!text.includes('<f') && text === rowText(now, got as RowEntry)) continue;
      }
      this.#cellsThatStay(r, this.#cellsIn(was, entries), this.#cellsIn(now, found));
    }
  }

  /** The cells of one row before the change, and of the row it came to. */
  #cellsThatStay(r: number, before: CellsByRef, after: CellsByRef): void {
    const { change } = this.#sides;
    const placed = new Set<string>();
    for (const [ref, cell] of before) {
      const place = placeAfter(cell, change);
      if (place === null) continue;
      const at = cellRef(place.row, place.col);
      placed.add(at);
      this.#moved.push(...movedCell(this.#sides, ref, cell, at, after.get(at)));
    }
    for (const [ref, cell] of after) {
      if (placed.has(ref)) continue;
      const beside = change.axis === 'col' && isNew(cell.col, change) ? cellRef(r, change.at - 1) : null;
      this.#made.push(...newCell(ref, cell, beside, before.get(beside ?? '') ?? null));
    }
  }

  #rowsThatAreNew(): void {
    const { was, now, change } = this.#sides;
    const onRows = change.axis === 'row';
    const above = onRows && change.insert ? (this.#before.get(change.at - 1) ?? NO_ROWS) : NO_ROWS;
    let aboveCells: CellsByRef | null = null;
    for (const [r, entries] of this.#after) {
      const fresh = onRows && isNew(r, change);
      if (!fresh && this.#before.has(onRows ? unmoveIndex(r, change) : r)) continue;
      aboveCells ??= this.#cellsIn(was, above);
      for (const [ref, cell] of this.#cellsIn(now, entries)) {
        const neighbour = fresh ? cellRef(change.at - 1, cell.col) : null;
        this.#made.push(...newCell(ref, cell, neighbour, aboveCells.get(neighbour ?? '') ?? null));
      }
      if (!fresh) {
        this.#rows.push(`row ${r} is there, and the change made no row there`);
        continue;
      }
      const attrs = above[0] && new Map(rowAttrs(was, above[0]));
      attrs?.delete('hidden');
      if (!attrs || !sameAttrs(attrs, rowAttrs(now, entries[0] as RowEntry), SIZED)) {
        this.#rows.push(`row ${r} is a new row that is not as row ${change.at - 1} was`);
      }
    }
  }
}

function movedCell(
  { was, now, change, own }: ShiftedSides,
  ref: string,
  old: CellRecord,
  to: string,
  got: CellRecord | undefined,
): string[] {
  if (got === undefined) return [`${ref} is not at ${to}`];
  const problems: string[] = [];
  if (!sameHeld(was, old, now, got)) problems.push(`${ref}, now ${to}, is not as it was`);
  if (old.f === null && got.f === null) return problems;
  const before = formulaOf(was, old);
  const after = formulaOf(now, got);
  if (before === null || after === null) {
    if (before !== after) {
      problems.push(`${ref}, now ${to}, ${after === null ? 'lost its formula' : 'has a formula it did not have'}`);
    }
    return problems;
  }
  if (before.own === null || after.own === null) {
    problems.push(`${to} is a copy of a shared formula whose first cell is missing`);
  } else if (!movedFormula(before.own, after.own, change, own)) {
    problems.push(`${to}'s formula does not read what ${ref}'s did`);
  }
  if (before.kind !== after.kind && !(before.kind === 'shared' && after.kind === 'normal')) {
    problems.push(`${to}'s formula is no longer ${before.kind}`);
  }
  if (!sameAttrs(before.attrs, after.attrs, ['t', 'si', 'ref'])) {
    problems.push(`${to}'s formula changed in more than where it reads`);
  }
  const [array, arrayNow] = [before.attrs.get('ref') ?? null, after.attrs.get('ref') ?? null];
  if (before.kind === 'array' && !movedRef(array, arrayNow, change)) {
    problems.push(`${to}'s array is not where the change puts it`);
  }
  return problems;
}

/** A cell that no cell before was moved to. In a new row or column it may take its neighbour's format and no more. */
function newCell(ref: string, cell: CellRecord, neighbour: string | null, beside: CellRecord | null): string[] {
  if (neighbour === null) return [`${ref} is there, and the change made no cell there`];
  const right = cell.s !== 0 && cell.s === beside?.s && onlyFormat(cell);
  return right ? [] : [`${ref} is a new cell holding more than ${neighbour}'s format`];
}
