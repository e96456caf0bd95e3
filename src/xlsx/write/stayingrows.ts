/**
 * Rows written ahead that stand as they stood while others of their sheet moved: with the same numbers put into the same text
 * they are not written again.
 */
import type { ScannedSheet, Splice } from '../read/types.ts';
import { rowEnd } from './madelines.ts';
import { numberOf } from './numberrows.ts';
import { rowAt } from './place.ts';
import type { ReplayEdit, WrittenRows } from './types.ts';

const SIZE = 4;

/**
 * Each edit as its row, its column, its format and its number, in the order of the sheet. Of the rows in `read` more changed
 * than numbers: those are written each time.
 */
export function numbersKept(edits: readonly ReplayEdit[], read: ReadonlySet<number>): WrittenRows['numbers'] {
  const kept = new Float64Array(edits.length * SIZE);
  let at = 0;
  for (const edit of edits) {
    kept[at++] = edit.row;
    kept[at++] = edit.col;
    kept[at++] = formatOf(edit);
    kept[at++] = read.has(edit.row) ? Number.NaN : (numberOf(edit) ?? Number.NaN);
  }
  return kept;
}

const formatOf = ({ formula, s }: ReplayEdit): number => (formula ? -1 : (s ?? 0));

/** The spans of such rows as the text has them now, and the edits that are left. */
export function stayingRows(
  { text: before, spans, numbers }: WrittenRows,
  text: string,
  scan: ScannedSheet,
  edits: readonly ReplayEdit[],
): { readonly spans: readonly Splice[]; readonly edits: readonly ReplayEdit[] } {
  const staying: Splice[] = [];
  const left: ReplayEdit[] = [];
  const isSame = (edit: ReplayEdit | undefined, at: number): boolean =>
    edit?.row === numbers[at] &&
    edit?.col === numbers[at + 1] &&
    formatOf(edit!) === numbers[at + 2] &&
    numberOf(edit!) === numbers[at + 3];
  let [was, next] = [0, 0];
  for (const span of spans) {
    const [first, last] = [span.rows?.[0]?.r ?? 0, span.rows?.at(-1)?.r ?? 0];
    while (was < numbers.length && numbers[was]! < first) was += SIZE;
    while (next < edits.length && edits[next]!.row < first) left.push(edits[next++]!);
    let to = next;
    while (was < numbers.length && numbers[was]! <= last && isSame(edits[to], was)) [was, to] = [was + SIZE, to + 1];
    // Another number in one of its rows, be it then or now.
    if (to === next || numbers[was]! <= last || (edits[to]?.row ?? Number.POSITIVE_INFINITY) <= last) continue;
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
