/**
 * Rows written ahead that stand as they stood while others of their sheet moved: with the same numbers put into the same text
 * they are not written again.
 */
import type { ScannedSheet, Splice } from '../read/types.ts';
import { rowEnd } from './madelines.ts';
import { numberOf } from './numberrows.ts';
import { rowAt } from './place.ts';
import type { ReplayEdit, WrittenRows } from './types.ts';

const FORMATS = 2 ** 16;
const PER_ROW = 2 ** 15 * FORMATS;

/** An edit's row, column and format in one number, rising as places do. A formula keeps the format that it has. */
const signOf = ({ row, col, formula, s }: ReplayEdit): number =>
  row * PER_ROW + col * FORMATS + (formula ? FORMATS - 1 : (s ?? 0));

/** What is put into rows, each edit as its sign and its number, in the order of the sheet. */
export function numbersIn(edits: readonly ReplayEdit[]): WrittenRows['numbers'] {
  const numbers = new Float64Array(edits.length * 2);
  let at = 0;
  for (const edit of edits) {
    numbers[at++] = signOf(edit);
    numbers[at++] = (edit.s ?? 0) >= FORMATS - 1 ? Number.NaN : (numberOf(edit) ?? Number.NaN);
  }
  return numbers;
}

/** The same without the rows in `read`: more changed in them than numbers, so they are written each time. */
export function numbersKept(
  numbers: WrittenRows['numbers'],
  edits: readonly ReplayEdit[],
  read: ReadonlySet<number>,
): WrittenRows['numbers'] {
  if (read.size > 0) for (const [at, { row }] of edits.entries()) if (read.has(row)) numbers[at * 2 + 1] = Number.NaN;
  return numbers;
}

/** The spans of rows that stay as the text has them now, and the edits that are left. */
export function stayingRows(
  { text: before, spans, numbers }: WrittenRows,
  text: string,
  scan: ScannedSheet,
  edits: readonly ReplayEdit[],
  now: WrittenRows['numbers'],
): { readonly spans: readonly Splice[]; readonly edits: readonly ReplayEdit[] } {
  const staying: Splice[] = [];
  const left: ReplayEdit[] = [];
  const isSame = (next: number, at: number): boolean =>
    next < edits.length && now[next * 2] === numbers[at] && now[next * 2 + 1] === numbers[at + 1];
  let [was, next] = [0, 0];
  for (const span of spans) {
    const [first, last] = [span.rows?.[0]?.r ?? 0, span.rows?.at(-1)?.r ?? 0];
    const past = (last + 1) * PER_ROW;
    while (numbers[was]! < first * PER_ROW) was += 2;
    while (next < edits.length && edits[next]!.row < first) left.push(edits[next++]!);
    let to = next;
    while (numbers[was]! < past && isSame(to, was)) [was, to] = [was + 2, to + 1];
    // Another number in one of its rows, be it then or now.
    if (to === next || numbers[was]! < past || (edits[to]?.row ?? Number.POSITIVE_INFINITY) <= last) continue;
    const [from, until] = [rowAt(scan, first).row, rowAt(scan, last).row];
    if (from === null || until === null) continue;
    const [at, end] = [from.tag, rowEnd(text, until)];
    if (text.slice(at, end) !== before.slice(span.at, span.end)) continue;
    staying.push({ ...span, at, end });
    next = to;
  }
  while (next < edits.length) left.push(edits[next++]!);
  return { spans: staying, edits: left };
}
