/**
 * A row's cells gone through by their tags alone, for the questions that ask little of very many cells: which columns are
 * filled, what a column adds up to. Reading each cell whole costs ten times as much.
 */
import type { RowEntry } from '../../xlsx/read/types.ts';

/** A cell between two places of a text; its content begins at `content`, which is `end` for a cell without any. */
export type QuickCell = { col: number; start: number; content: number; end: number };

const START = '<c r="';
const SLASH = 0x2f;

/**
 * Visits a row's cells, handing out the same record each time. False for a row not written as Excel writes them, which
 * has to be read whole; nothing was visited then.
 */
export function quickCells(source: string, row: RowEntry, visit: (cell: QuickCell) => void): boolean {
  if (row.empty) return true;
  const cell: QuickCell = { col: 0, start: 0, content: 0, end: 0 };
  let at = source.indexOf('<', row.start);
  if (at >= 0 && at < row.end && !source.startsWith(START, at)) return false;
  while (at >= 0 && at < row.end) {
    const tagEnd = source.indexOf('>', at);
    let next = source.indexOf(START, tagEnd);
    if (next < 0 || next > row.end) next = row.end;
    cell.col = columnAt(source, at + START.length);
    cell.start = at;
    cell.content = source.charCodeAt(tagEnd - 1) === SLASH ? next : tagEnd + 1;
    cell.end = next;
    visit(cell);
    at = next;
  }
  return true;
}

function columnAt(source: string, at: number): number {
  let col = 0;
  for (let place = at; ; place++) {
    const letter = (source.charCodeAt(place) | 0x20) - 0x60;
    if (letter < 1 || letter > 26) return col;
    col = col * 26 + letter;
  }
}

/** The cell holds a formula, a text of its own or a value that is not empty. */
export const isQuickFilled = (source: string, { content, end }: QuickCell): boolean =>
  content < end &&
  !source.startsWith('</c>', content) &&
  !source.startsWith('<v></v></c>', content) &&
  !source.startsWith('<v/></c>', content);

/** A cell's type, "n" where it names none. */
export function quickType(source: string, { start, content, end }: QuickCell): string {
  const tag = source.slice(start, content < end ? content : end);
  const at = tag.indexOf(' t="');
  return at < 0 ? 'n' : tag.slice(at + 4, tag.indexOf('"', at + 4));
}

/** The text of a cell's value; '' for none. */
export function quickValue(source: string, { content, end }: QuickCell): string {
  const at = source.startsWith('<v>', content) ? content : source.indexOf('<v>', content);
  return at < 0 || at >= end ? '' : source.slice(at + 3, source.indexOf('<', at + 3));
}
