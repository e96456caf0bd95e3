/**
 * A sheet's text with cells written into it as if it had been opened so, and its scan. What stands for as long as a list that
 * was filled down is written into the text once, and every later change goes over it as over the file's own cells.
 */
import { applySplices } from '../read/parts.ts';
import { rowLike } from '../read/rows.ts';
import type { RowEntry, ScannedSheet, Splice } from '../read/types.ts';
import { cellRef } from '../read/view.ts';
import { cellMarkup } from './cell.ts';
import { boxOf, dimensionSplice, rowAt } from './place.ts';
import { editedRow, withSpans } from './sheet.ts';
import { hasMarks, knowMarks } from './shiftcells.ts';
import type { ReplayEdit, WrittenValue } from './types.ts';

type SettledCells = {
  readonly text: string;
  readonly scan: ScannedSheet;
  /** What could not be written so: in rows that the text has not, or that have nothing in them. */
  readonly left: readonly ReplayEdit[];
};

/** The edits stand in the order of their cells, and each holds a value. Null for a sheet that is not written as Excel does. */
export function settledCells(text: string, scan: ScannedSheet, edits: readonly ReplayEdit[]): SettledCells | null {
  if (scan.prefix !== '' || hasMarks(text, scan)) return null;
  const left: ReplayEdit[] = [];
  const added: { readonly row: number; readonly col: number }[] = [];
  const splices: Splice[] = [];
  for (let from = 0, to = 0; from < edits.length; from = to) {
    const number = edits[from]!.row;
    while (edits[to]?.row === number) to++;
    const { row } = rowAt(scan, number);
    const inRow = edits.slice(from, to);
    if (row === null || row.empty) {
      for (const edit of inRow) left.push(edit);
      continue;
    }
    const change = cellsAfter(text, row, inRow) ?? editedRow(text, row, inRow);
    for (const splice of change.splices) splices.push(splice);
    for (const place of change.added) added.push(place);
  }
  const box = boxOf(added);
  const dimension = box && dimensionSplice(text, scan, box);
  const all = dimension ? [dimension, ...splices] : splices;
  const now = { text: applySplices(text, all), scan: scanAfter(scan, all, dimension), left };
  knowMarks(now.scan, false);
  return now;
}

const CELL = '<c r="';

/** Cells put in after all that a row has, which needs not be read for them; null where others stand there or after them. */
function cellsAfter(text: string, row: RowEntry, edits: readonly ReplayEdit[]): ReturnType<typeof editedRow> | null {
  const last = text.lastIndexOf('<c', row.end - 1);
  if (last >= row.start && !(text.startsWith(CELL, last) && columnAt(text, last + CELL.length) < edits[0]!.col)) {
    return null;
  }
  let insert = '';
  for (const { col, s, value } of edits) {
    if (!value || value.kind === 'blank') return null;
    insert += cellMarkup(cellRef(row.r, col), s ?? 0, value as WrittenValue);
  }
  const splices = [{ at: row.end, end: row.end, insert }];
  const tag = text.slice(row.tag, row.start);
  const now = tag.includes('spans') ? withSpans(tag, edits[0]!.col, edits.at(-1)!.col) : tag;
  return { splices: now === tag ? splices : [{ at: row.tag, end: row.start, insert: now }, ...splices], added: edits };
}

/** The column that an address names. */
function columnAt(text: string, at: number): number {
  let col = 0;
  for (let code = text.charCodeAt(at); code > 0x40; code = text.charCodeAt(++at)) col = col * 26 + code - 0x40;
  return col;
}

/** The scan of a text in which cells were put into rows. */
function scanAfter(scan: ScannedSheet, splices: readonly Splice[], dimension: Splice | null): ScannedSheet {
  let next = 0;
  let by = 0;
  /** Where a place is, once all that begins before it is as it is now. */
  const moved = (place: number, before = place): number => {
    for (let splice = splices[next]; splice !== undefined && splice.at < before; splice = splices[++next]) {
      by += splice.insert.length - (splice.end - splice.at);
    }
    return place + by;
  };
  const start = moved(scan.data.start);
  const rows = scan.rows.map((row): RowEntry => {
    // What is put in where the cells begin, or end, is one of them; a row without any may end where the next one begins.
    const [tag, first] = [moved(row.tag), moved(row.start)];
    const end = row.empty ? first : moved(row.end, row.end + 1);
    return tag === row.tag && end === row.end ? row : rowLike(row, row.r, tag, first, end);
  });
  return { ...scan, dimension: dimension?.insert ?? scan.dimension, rows, data: { start, end: moved(scan.data.end) } };
}
