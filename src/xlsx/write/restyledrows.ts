/**
 * Rows in which cells get another format and nothing else. A million may, as one block: their rows are rewritten as texts,
 * without an edit for every cell, and rows that are alike share what is asked of them.
 */

import type { RowEntry } from '../read/types.ts';
import { colName } from '../read/view.ts';
import { emptyCell, withStyle } from './cell.ts';
import type { ReplayEdit, RestyledRow } from './types.ts';

const OPEN = '<c r="';
const CLOSE = '</c>';
const [A, Z, QUOTE, SLASH] = ['A', 'Z', '"', '/'].map(sign => sign.charCodeAt(0)) as [number, number, number, number];

/** What follows a cell's reference in its start tag, by what stands there and the format it gets. */
const restyledTags = new Map<string, string>();
/** Files say little there besides formats and kinds. */
const MOST_TAGS = 10_000;

function restyledTag(said: string, s: number): string {
  const key = `${s}${said}`;
  const known = restyledTags.get(key);
  if (known !== undefined) return known;
  const made = withStyle(`${OPEN}A1"${said}`, s).slice(OPEN.length + 3);
  if (restyledTags.size >= MOST_TAGS) restyledTags.clear();
  restyledTags.set(key, made);
  return made;
}

const emptyCells = ({ cols, formats }: RestyledRow, number: string, from = 0, to = cols.length): string => {
  let cells = '';
  for (let i = from; i < to; i++) cells += emptyCell(colName(cols[i]!) + number, formats[i]!, []);
  return cells;
};

/** A row that is not there yet. */
export const restyledNewRow = (number: number, restyled: RestyledRow): string =>
  `<row r="${number}">${emptyCells(restyled, String(number))}</row>`;

type Restyled = {
  readonly inside: string;
  /** The places of the columns that had no cell. */
  readonly added: readonly number[];
};

/**
 * What a row holds then; null for one written otherwise than Excel writes them, which has to be read. `text` is what its
 * offsets count in.
 */
export function restyledCells(text: string, row: RowEntry, restyled: RestyledRow): Restyled | null {
  const { cols, formats } = restyled;
  const inside = text.slice(row.start, row.end);
  if (row.empty || inside.includes('<!')) return null;
  const number = String(row.r);
  const pieces: string[] = [];
  const added: number[] = [];
  /** Up to here the row's text is among the pieces. */
  let taken = 0;
  let next = 0;
  const addBefore = (col: number, at: number): void => {
    const first = next;
    while (next < cols.length && cols[next]! < col) added.push(cols[next++]!);
    if (next === first) return;
    pieces.push(inside.slice(taken, at), emptyCells(restyled, number, first, next));
    taken = at;
  };
  let before = 0;
  // What stands past the last of the columns stays as it is, unless one of them was not found where it should be.
  for (let at = 0; at < inside.length && (next < cols.length || added.length > 0); ) {
    if (!inside.startsWith(OPEN, at)) return null;
    let past = at + OPEN.length;
    let col = 0;
    for (let code = inside.charCodeAt(past); code >= A && code <= Z; code = inside.charCodeAt(++past)) {
      col = col * 26 + code - A + 1;
    }
    const said = past + number.length + 1;
    const close = inside.indexOf('>', past) + 1;
    if (col <= before || !inside.startsWith(number, past) || inside.charCodeAt(said - 1) !== QUOTE || close === 0)
      return null;
    before = col;
    addBefore(col, at);
    if (cols[next] === col) {
      pieces.push(inside.slice(taken, said), restyledTag(inside.slice(said, close), formats[next++]!));
      taken = close;
    }
    if (inside.charCodeAt(close - 2) === SLASH) at = close;
    else {
      const end = inside.indexOf(CLOSE, close);
      if (end < 0) return null;
      at = end + CLOSE.length;
    }
  }
  addBefore(Number.POSITIVE_INFINITY, inside.length);
  pieces.push(inside.slice(taken));
  return { inside: pieces.join(''), added };
}

/** A row's new looks as edits. */
export const restyledEdits = (row: number, { cols, formats }: RestyledRow): readonly ReplayEdit[] =>
  cols.map((col, i) => ({ row, col, s: formats[i]!, styleOnly: true }));
