/**
 * Rows written ahead that stand as they stood while others of their sheet moved: with the same numbers put into the same text
 * they are not written again.
 */
import type { ScannedSheet, Splice } from '../read/types.ts';
import { rowEnd } from './madelines.ts';
import { firstIn } from './numberrows.ts';
import { rowAt } from './place.ts';
import type { RowsPut, WrittenRows } from './types.ts';

type Staying = {
  /** The spans of rows that stay as the text has them now. */
  readonly spans: readonly Splice[];
  /** The stretches of numbers that are left. */
  readonly left: readonly (readonly [from: number, to: number])[];
};

/** Whether more than numbers is put into some rows. */
const holdsMore = ({ restyled, attrs, filled }: RowsPut, first: number, last: number): boolean => {
  if (filled.some(({ top, bottom }) => top <= last && bottom >= first)) return true;
  for (let row = restyled.size + attrs.size > 0 ? first : last + 1; row <= last; row++) {
    if (restyled.has(row) || attrs.has(row)) return true;
  }
  return false;
};

export function stayingRows(
  { text: before, spans, put }: WrittenRows,
  text: string,
  scan: ScannedSheet,
  nowPut: RowsPut,
): Staying {
  const { numbers } = put;
  const now = nowPut.numbers;
  const staying: Splice[] = [];
  const left: (readonly [number, number])[] = [];
  let [was, next, from] = [0, 0, 0];
  for (const span of spans) {
    const [first, last] = [span.rows?.[0]?.r ?? 0, span.rows?.at(-1)?.r ?? 0];
    const past = firstIn(last + 1);
    while (numbers[was]! < firstIn(first)) was += 2;
    while (now[next]! < firstIn(first)) next += 2;
    let to = next;
    while (numbers[was]! < past && now[to] === numbers[was] && now[to + 1] === numbers[was + 1]) {
      [was, to] = [was + 2, to + 2];
    }
    // Another number in one of its rows, be it then or now.
    if (to === next || numbers[was]! < past || now[to]! < past) continue;
    if (holdsMore(put, first, last) || holdsMore(nowPut, first, last)) continue;
    const [top, bottom] = [rowAt(scan, first).row, rowAt(scan, last).row];
    if (top === null || bottom === null) continue;
    const [at, end] = [top.tag, rowEnd(text, bottom)];
    if (text.slice(at, end) !== before.slice(span.at, span.end)) continue;
    staying.push({ ...span, at, end });
    if (next > from) left.push([from, next]);
    next = from = to;
  }
  if (from < now.length) left.push([from, now.length]);
  return { spans: staying, left };
}
