/**
 * A row's cells gone through without a record of each, for questions about very many: their stored values, which of them
 * are filled, what they add up to. Only from the first cell that is not written exactly as Excel writes plain ones does the
 * row have records, as `cellsOf` makes them.
 */
import { newPlainCell, PLAIN_FORMULA, type PlainCell, readPlainTag } from './plaintag.ts';
import { cellsFrom } from './sheet.ts';
import type { CellRecord, RowEntry } from './types.ts';

/** The cell holds something: a formula, a text of its own or a value that is not empty. */
export const isPlainFilled = ({ type, formula, from, to }: PlainCell): boolean =>
  formula || to > from || (type === 'inlineStr' && from >= 0);

const LT = 0x3c;
const GT = 0x3e;
const SLASH = 0x2f;
const F = 0x66;

/**
 * Shows each of a row's cells once, in the order of the file: to `plain` what is written as Excel writes plain cells, in the
 * same record each time, with the text that its offsets count in; to `whole` every other cell, in a record of its own. Once
 * either answers true, it has seen enough. `text` is the text that was scanned.
 */
export function eachCellOf(
  text: string,
  row: RowEntry,
  plain: (cell: PlainCell, source: string) => unknown,
  whole: (cell: CellRecord) => unknown,
): void {
  if (row.empty) return;
  const source = row.own ?? text;
  const cell = newPlainCell();
  let at = row.start;
  let col = 0;
  while (at < row.end) {
    const end = readCell(source, at, cell);
    if (end < 0 || end > row.end) {
      cellsFrom(text, row, at, col).some(one => whole(one) === true);
      return;
    }
    if (plain(cell, source) === true) return;
    col = cell.col;
    at = end;
  }
}

/** Reads the cell that begins at `at` and answers where it ends; -1 for one not written plainly. */
export function readCell(source: string, start: number, cell: PlainCell): number {
  let at = readPlainTag(source, start, '<c', cell);
  cell.formula = false;
  cell.from = cell.to = -1;
  if (at < 0) return -1;
  if (source.charCodeAt(at) === SLASH) return source.charCodeAt(at + 1) === GT ? at + 2 : -1;
  if (source.charCodeAt(at++) !== GT) return -1;
  if (cell.type === 'inlineStr') return readText(source, at, cell);
  if (source.charCodeAt(at + 1) === F) {
    cell.formula = true;
    at = pastFormula(source, at);
    if (at < 0) return -1;
  }
  if (source.charCodeAt(at + 1) === SLASH) return source.startsWith('</c>', at) ? at + 4 : -1;
  if (source.charCodeAt(at + 2) === SLASH) {
    cell.from = cell.to = at;
    return source.startsWith('<v/></c>', at) ? at + 8 : -1;
  }
  return readValue(source, at, '<v', '</v></c>', cell);
}

/** The text of a cell that keeps it itself, where it is one run without formatting. */
const readText = (source: string, at: number, cell: PlainCell): number =>
  source.startsWith('<is>', at) ? readValue(source, at + 4, '<t', '</t></is></c>', cell) : -1;

/** What an element may say besides its name: that blanks at the ends of its text count. */
const SPACED = ' xml:space="preserve">';

/** Takes an element's text for the cell's value, and answers where the cell ends. */
function readValue(source: string, start: number, open: string, close: string, cell: PlainCell): number {
  if (!source.startsWith(open, start)) return -1;
  const tag = start + open.length;
  const from = source.charCodeAt(tag) === GT ? tag + 1 : source.startsWith(SPACED, tag) ? tag + SPACED.length : -1;
  const to = from < 0 ? -1 : source.indexOf('<', from);
  if (to < 0 || !source.startsWith(close, to)) return -1;
  cell.from = from;
  cell.to = to;
  return to + close.length;
}

/** Where a formula element without markup inside it ends; -1 for any other. */
function pastFormula(source: string, from: number): number {
  const tag = source.indexOf('>', from);
  const next = source.indexOf('<', from + 1);
  // An attribute may hold a ">": no plain one has more than letters, digits and marks of a reference.
  if (source.charCodeAt(from) !== LT || tag < 0 || (next >= 0 && next < tag)) return -1;
  if (tag > from + 2 && !PLAIN_FORMULA.test(source.slice(from + 2, tag))) return -1;
  if (source.charCodeAt(tag - 1) === SLASH) return tag + 1;
  return source.startsWith('</f>', next) ? next + 4 : -1;
}
