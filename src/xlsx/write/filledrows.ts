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
export type FilledSpan = { readonly first: number; readonly insert: string; readonly rows: readonly RowEntry[] };

export function* filledSpans({ top, bottom, columns }: FilledRun): Generator<FilledSpan> {
  const cells = columns.map(cellsOfColumn);
  for (let first = top; first <= bottom; first += ROWS_TOGETHER) {
    const last = Math.min(bottom, first + ROWS_TOGETHER - 1);
    const pieces: string[] = [];
    const places: [tag: number, start: number, end: number][] = [];
    let tag = 0;
    for (let row = first; row <= last; row++) {
      const number = String(row);
      const open = `<row r="${number}">`;
      let inside = '';
      for (const cell of cells) inside += cell(row, number);
      const start = tag + open.length;
      const end = start + inside.length;
      places.push([tag, start, end]);
      pieces.push(open, inside, CLOSE);
      tag = end + CLOSE.length;
    }
    const insert = pieces.join('');
    const make = rowsInTurn();
    const bare = bareRow(insert);
    yield {
      first,
      insert,
      rows: places.map(([tag, start, end], at) => make(first + at, tag, start, end, bare)),
    };
  }
}

/** The markup of a column's cells by their row. */
function cellsOfColumn({ col, s, answer }: FilledColumn): (row: number, number: string) => string {
  const open = `<c r="${colName(col)}`;
  const close = s === 0 ? '"><v>' : `" s="${s}"><v>`;
  return (row, number) => {
    const result = answer(row);
    if (result.kind === 'n') return `${open}${number}${close}${numberText(result.v)}</v></c>`;
    return spilledMarkup(colName(col) + number, s, { kind: 'spilled', result }, []);
  };
}
