/**
 * Rows in which numbers take the place of numbers and nothing else changes: what a day's typing and the sums over it come
 * to, in tens of thousands of rows. Only the numbers' own letters are replaced, and no cell gets a record.
 */

import { readCell } from '../read/plaincells.ts';
import { newPlainCell, type PlainCell } from '../read/plaintag.ts';
import type { RowEntry, Splice } from '../read/types.ts';
import { numberText } from './splice.ts';
import type { ReplayEdit } from './types.ts';

const OPEN = '<c r="';
const VALUE = '<v>';

/** The spans that change; null for a row that has to be read. `text` is what its offsets count in. */
export function numbersPut(text: string, row: RowEntry, edits: readonly ReplayEdit[]): readonly Splice[] | null {
  if (row.empty) return null;
  const spans: Splice[] = [];
  const cell = newPlainCell();
  let at = row.start;
  for (const edit of edits) {
    const number = numberOf(edit);
    if (number === null) return null;
    let start = at;
    for (cell.col = 0; cell.col < edit.col; ) {
      start = at;
      at = start < row.end ? readCell(text, start, cell) : -1;
      if (at < 0 || at > row.end) return null;
    }
    if (cell.col > edit.col || !holdsNumber(text, start, cell, edit)) return null;
    const { from, to } = cell;
    const insert = numberText(number);
    if (to - from !== insert.length || !text.startsWith(insert, from)) spans.push({ at: from, end: to, insert });
  }
  return spans;
}

/** What an edit puts in a number's place; null for one that does more. */
export function numberOf({ value, shared, tableCell }: ReplayEdit): number | null {
  if (value?.kind !== 'n' || shared || tableCell || 'spelt' in value) return null;
  return 'rich' in value || 'ca' in value || 'block' in value ? null : value.v;
}

/** Whether a cell would be written just so with another number in it. */
function holdsNumber(
  text: string,
  start: number,
  { type, formula, marked, from }: PlainCell,
  edit: ReplayEdit,
): boolean {
  if (type !== 'n' || marked || formula !== (edit.formula === true) || !text.startsWith(VALUE, from - VALUE.length))
    return false;
  const close = text.indexOf('>', start);
  if (formula) return edit.s == null && !text.startsWith(' t="n"', close - 6);
  const said = edit.s ? ` s="${edit.s}"` : '';
  return (
    text.indexOf('"', start + OPEN.length) + 1 === close - said.length && text.startsWith(said, close - said.length)
  );
}
