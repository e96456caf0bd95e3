/**
 * Rows in which nothing stands but what answers fill them with. There may be a million: they are written as texts of many
 * rows each, without an edit for every cell, and are known to the reader as they lie.
 */

import { bareRow, rowsInTurn } from '../read/rows.ts';
import { colName, ROWS_TOGETHER } from '../read/sheet.ts';
import type { RowEntry } from '../read/types.ts';
import { spilledMarkup } from './cell.ts';
import { numberText } from './splice.ts';
import type { FilledColumn, FilledRun } from './types.ts';

const CLOSE = '</row>';

/** Neighbouring rows as one text, and the number of the first. */
type FilledSpan = { readonly first: number; readonly insert: string; readonly rows: readonly RowEntry[] };

export function* filledSpans({ top, bottom, columns }: FilledRun): Generator<FilledSpan> {
  const cells = columns.map(cellsOfColumn);
  for (let first = top; first <= bottom; first += ROWS_TOGETHER) {
    const last = Math.min(bottom, first + ROWS_TOGETHER - 1);
    const pieces: string[] = [];
    /** Where each row's cells begin and end. */
    const places: number[] = [];
    let tag = 0;
    for (let row = first; row <= last; row++) {
      const number = String(row);
      const open = `<row r="${number}">`;
      let inside = '';
      for (const cell of cells) inside += cell(row, number);
      const start = tag + open.length;
      const end = start + inside.length;
      places.push(start, end);
      pieces.push(open, inside, CLOSE);
      tag = end + CLOSE.length;
    }
    const insert = pieces.join('');
    const make = rowsInTurn();
    const bare = bareRow(insert);
    const rows = new Array<RowEntry>(last - first + 1);
    for (let at = 0, tag = 0; at < rows.length; at++) {
      const end = places[2 * at + 1]!;
      rows[at] = make(first + at, tag, places[2 * at]!, end, bare);
      tag = end + CLOSE.length;
    }
    yield { first, insert, rows };
  }
}

/** The markup of a column's cells by their row. */
function cellsOfColumn({ col, s, answer }: FilledColumn): (row: number, number: string) => string {
  const open = `<c r="${colName(col)}`;
  const close = s === 0 ? '"><v>' : `" s="${s}"><v>`;
  /** What follows the row's number in the last cell that held no number: the next one often says the same. */
  let said: { readonly kind: string; readonly v: unknown; readonly rest: string } | null = null;
  return (row, number) => {
    const result = answer(row);
    if (result.kind === 'n') return `${open}${number}${close}${numberText(result.v)}</v></c>`;
    const { kind, v } = result;
    if (said === null || said.kind !== kind || said.v !== v) {
      const markup = spilledMarkup(colName(col) + number, s, { kind: 'spilled', result }, []);
      said = { kind, v, rest: markup.slice(open.length + number.length) };
    }
    return open + number + said.rest;
  };
}
