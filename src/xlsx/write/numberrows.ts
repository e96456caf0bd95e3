/**
 * Rows in which numbers take the place of numbers and nothing else changes: what a day's typing and the sums over it come
 * to, in tens of thousands of rows. They are columns of numbers themselves until they are written, only the numbers' own
 * letters are replaced, and no cell gets a record.
 */

import { readCell } from '../read/plaincells.ts';
import { newPlainCell, type PlainCell } from '../read/plaintag.ts';
import type { RowEntry, ScannedSheet, Splice } from '../read/types.ts';
import { rowAt } from './place.ts';
import { numberText } from './splice.ts';
import type { ReplayEdit } from './types.ts';

const FORMATS = 2 ** 16;
const COLUMNS = 2 ** 15;
const PER_ROW = COLUMNS * FORMATS;
/** A formula keeps the format that it has. */
const OF_FORMULA = FORMATS - 1;

const signOf = (row: number, col: number, s: number): number => row * PER_ROW + col * FORMATS + s;

export const firstIn = (row: number): number => row * PER_ROW;
export const rowIn = (sign: number): number => Math.floor(sign / PER_ROW);
const columnIn = (sign: number): number => Math.floor((sign - firstIn(rowIn(sign))) / FORMATS);

/**
 * What is put into the rows of a sheet: each edit as a sign, which tells its row, column and format and rises as places do,
 * and its number. One that does more than put a number has none.
 */
export type PlacedNumbers = Float64Array;

export class NumbersPut {
  #list: PlacedNumbers = new Float64Array(1024);
  #length = 0;
  #last = 0;

  /** `s` is the format that the cell ends with. False where there are too many formats: it has to come as an edit. */
  typed(row: number, col: number, s: number, v: number): boolean {
    if (s < OF_FORMULA) this.#add(row, signOf(row, col, s), v);
    return s < OF_FORMULA;
  }

  answer(row: number, col: number, v: number): void {
    this.#add(row, signOf(row, col, OF_FORMULA), v);
  }

  /** False for an edit that does more. */
  edit(edit: ReplayEdit): boolean {
    const { row, col, s, formula } = edit;
    const v = numberOf(edit);
    const isNumber = v !== null && (formula ? s == null : (s ?? 0) < OF_FORMULA);
    this.#add(row, signOf(row, col, formula ? OF_FORMULA : Math.min(s ?? 0, OF_FORMULA)), isNumber ? v : Number.NaN);
    return isNumber;
  }

  #add(row: number, sign: number, v: number): void {
    if (this.#length === this.#list.length) {
      const more = new Float64Array(this.#length * 2);
      more.set(this.#list);
      this.#list = more;
    }
    this.#list[this.#length++] = sign;
    this.#list[this.#length++] = v;
    if (row > this.#last) this.#last = row;
  }

  /** All of them in the order of the sheet. */
  sorted(): PlacedNumbers {
    const numbers = this.#list.subarray(0, this.#length);
    const byRow = (list: PlacedNumbers): PlacedNumbers => spread(list, rowIn, this.#last + 1);
    const sorted = byRow(numbers);
    // Mostly each row's came from left to right. Those that come by their columns do, however long a row is.
    return rises(sorted) ? sorted : byRow(spread(numbers, columnIn, COLUMNS));
  }
}

function rises(numbers: PlacedNumbers): boolean {
  for (let at = 2; at < numbers.length; at += 2) if (numbers[at]! < numbers[at - 2]!) return false;
  return true;
}

/** The numbers by one of so many places that each belongs to, those of one place as they came. */
function spread(numbers: PlacedNumbers, placeOf: (sign: number) => number, places: number): PlacedNumbers {
  const begins = new Uint32Array(places + 1);
  for (let at = 0; at < numbers.length; at += 2) begins[placeOf(numbers[at]!) + 1]!++;
  for (let place = 1; place < begins.length; place++) begins[place]! += begins[place - 1]!;
  const sorted = new Float64Array(numbers.length);
  for (let at = 0; at < numbers.length; at += 2) {
    const to = begins[placeOf(numbers[at]!)]!++ * 2;
    sorted[to] = numbers[at]!;
    sorted[to + 1] = numbers[at + 1]!;
  }
  return sorted;
}

/** What an edit puts in a number's place; null for one that does more. */
function numberOf({ value, shared, tableCell }: ReplayEdit): number | null {
  if (value?.kind !== 'n' || shared || tableCell || 'spelt' in value) return null;
  return 'rich' in value || 'ca' in value || 'block' in value ? null : value.v;
}

/** One of them as the edit that it is. */
function editOf(sign: number, v: number): ReplayEdit {
  const [row, col, s] = [rowIn(sign), columnIn(sign), sign % FORMATS];
  return s === OF_FORMULA
    ? { row, col, s: null, value: { kind: 'n', v }, formula: true }
    : { row, col, s, value: { kind: 'n', v } };
}

/**
 * The spans that change in some of the rows. `apart` are rows in which more changes: the numbers of these, and of rows that
 * have to be read, are answered as edits, and are none among the others any more.
 */
export function numbersWritten(
  text: string,
  scan: ScannedSheet,
  numbers: PlacedNumbers,
  stretches: readonly (readonly [from: number, to: number])[],
  apart: ReadonlySet<number>,
): { readonly splices: Splice[]; readonly left: ReplayEdit[] } {
  const splices: Splice[] = [];
  const left: ReplayEdit[] = [];
  let place = 0;
  for (const [from, to] of stretches) {
    for (let at = from, end = from; at < to; at = end) {
      const number = rowIn(numbers[at]!);
      const past = firstIn(number + 1);
      while (end < to && numbers[end]! < past) end += 2;
      if (!apart.has(number)) {
        const near = scan.rows[place];
        const { row, index } = near?.r === number ? { row: near, index: place } : rowAt(scan, number);
        place = index + 1;
        const before = splices.length;
        if (row !== null && numbersPut(text, row, numbers, at, end, splices)) continue;
        splices.length = before;
      }
      for (; at < end; at += 2) {
        if (!Number.isNaN(numbers[at + 1])) left.push(editOf(numbers[at]!, numbers[at + 1]!));
        numbers[at + 1] = Number.NaN;
      }
    }
  }
  return { splices, left };
}

const OPEN = '<c r="';
const VALUE = '<v>';
const cell = newPlainCell();

/** Adds the spans that change in a row; false for one that has to be read. `text` is what its offsets count in. */
function numbersPut(
  text: string,
  row: RowEntry,
  numbers: PlacedNumbers,
  from: number,
  to: number,
  splices: Splice[],
): boolean {
  if (row.empty) return false;
  let place = row.start;
  for (let at = from; at < to; at += 2) {
    const sign = numbers[at]! - firstIn(row.r);
    const col = Math.floor(sign / FORMATS);
    let start = place;
    for (cell.col = 0; cell.col < col; ) {
      start = place;
      place = start < row.end ? readCell(text, start, cell) : -1;
      if (place < 0 || place > row.end) return false;
    }
    if (cell.col > col || !holdsNumber(text, start, cell, sign % FORMATS)) return false;
    const insert = numberText(numbers[at + 1]!);
    if (cell.to - cell.from !== insert.length || !text.startsWith(insert, cell.from)) {
      splices.push({ at: cell.from, end: cell.to, insert });
    }
  }
  return true;
}

/** Whether a cell would be written just so with another number in it. */
function holdsNumber(text: string, start: number, { type, formula, marked, from }: PlainCell, s: number): boolean {
  const answers = s === OF_FORMULA;
  if (type !== 'n' || marked || formula !== answers || !text.startsWith(VALUE, from - VALUE.length)) return false;
  const close = text.indexOf('>', start);
  if (formula) return !text.startsWith(' t="n"', close - 6);
  const said = s === 0 ? '' : ` s="${s}"`;
  return (
    text.indexOf('"', start + OPEN.length) + 1 === close - said.length && text.startsWith(said, close - said.length)
  );
}
