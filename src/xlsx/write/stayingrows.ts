/**
 * Rows written ahead that stand as they stood while others of their sheet moved: with the same numbers put into the same text
 * they are not written again.
 */
import type { ScannedSheet, Splice } from '../read/types.ts';
import { rowEnd } from './madelines.ts';
import { firstIn, type PlacedNumbers, rowIn } from './numberrows.ts';
import { rowAt } from './place.ts';
import type { WrittenRows } from './types.ts';

/** The same without the rows that are `apart`: more changed in them than numbers, so they are written each time. */
export function numbersKept(numbers: PlacedNumbers, apart: ReadonlySet<number>): PlacedNumbers {
  if (apart.size > 0) {
    for (let at = 0; at < numbers.length; at += 2) if (apart.has(rowIn(numbers[at]!))) numbers[at + 1] = Number.NaN;
  }
  return numbers;
}

type Staying = {
  /** The spans of rows that stay as the text has them now. */
  readonly spans: readonly Splice[];
  /** The stretches of numbers that are left. */
  readonly left: readonly (readonly [from: number, to: number])[];
};

export function stayingRows(
  { text: before, spans, numbers }: WrittenRows,
  text: string,
  scan: ScannedSheet,
  now: PlacedNumbers,
): Staying {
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
