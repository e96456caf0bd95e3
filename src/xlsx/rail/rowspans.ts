/** Rows taken together as stretches of them: joined ones are in order and lie apart. */
import { runAt } from './runs.ts';

export type Span = { readonly first: number; readonly last: number };

export const oneRow = (row: number): Span => ({ first: row, last: row });

export function joinedSpans(spans: readonly Span[]): readonly Span[] {
  const joined: Span[] = [];
  for (const span of spans.toSorted((a, b) => a.first - b.first)) {
    const before = joined.at(-1);
    if (before && span.first <= before.last + 1) {
      if (span.last > before.last) joined[joined.length - 1] = { first: before.first, last: span.last };
    } else joined.push(span);
  }
  return joined;
}

/** The rows that lie among one of two lists of joined spans and not among the other. */
export function spansBetween(some: readonly Span[], others: readonly Span[]): readonly Span[] {
  if (some === others) return [];
  // Each place where one of the lists begins or ends parts rows that lie in one of them from rows that do not.
  const edges = [...some, ...others].flatMap(({ first, last }) => [first, last + 1]).sort((a, b) => a - b);
  const between: Span[] = [];
  for (let at = 0; at < edges.length; at += 2) {
    const [first, next] = [edges[at]!, edges[at + 1]!];
    if (first < next) between.push({ first, last: next - 1 });
  }
  return between;
}

/** The rows that lie among both of two lists of joined spans. */
export function spansInBoth(some: readonly Span[], others: readonly Span[]): readonly Span[] {
  const both: Span[] = [];
  for (let a = 0, b = 0; a < some.length && b < others.length; ) {
    const [one, other] = [some[a]!, others[b]!];
    const [first, last] = [Math.max(one.first, other.first), Math.min(one.last, other.last)];
    if (first <= last) both.push({ first, last });
    if (one.last < other.last) a++;
    else b++;
  }
  return both;
}

export const rowsCounted = (spans: readonly Span[]): number =>
  spans.reduce((count, { first, last }) => count + last - first + 1, 0);

/** What is kept of the rows among joined spans: by the rows or by what is kept, whichever are fewer. */
export function* rowsAmong<T>(map: ReadonlyMap<number, T>, spans: readonly Span[]): Generator<readonly [number, T]> {
  if (rowsCounted(spans) > map.size) {
    for (const entry of map) if (runAt(spans, entry[0])) yield entry;
    return;
  }
  for (const { first, last } of spans) {
    for (let row = first; row <= last; row++) {
      const one = map.get(row);
      if (one !== undefined) yield [row, one];
    }
  }
}
