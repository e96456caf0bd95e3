/**
 * Whole rows or columns that share something, as runs: a sheet has a million rows, and a change of most of them is a few
 * runs, never a million records. Runs are in order and never overlap; lines that no run covers have nothing of their own.
 */
export type Run<T> = { readonly first: number; readonly last: number; readonly value: T };

/** The place of the first run that ends at or after a line. */
function runIndex(runs: readonly { readonly last: number }[], line: number): number {
  let low = 0;
  let high = runs.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if ((runs[middle] as { readonly last: number }).last < line) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** The run that covers a line, or null. */
export function runAt<R extends { readonly first: number; readonly last: number }>(
  runs: readonly R[],
  line: number,
): R | null {
  const run = runs[runIndex(runs, line)];
  return run && run.first <= line ? run : null;
}

/**
 * The runs with the lines from `first` to `last` changed: what a run there has goes through `change`, and lines without
 * one get what `fill` gives them. Neighbours with the very same value become one run.
 */
export function changedRuns<T>(
  runs: readonly Run<T>[],
  first: number,
  last: number,
  change: (value: T) => T,
  fill: (first: number, last: number) => readonly Run<T>[],
): readonly Run<T>[] {
  const now: Run<T>[] = [];
  const add = (run: Run<T>): void => {
    const before = now.at(-1);
    if (before && before.last === run.first - 1 && before.value === run.value) {
      now[now.length - 1] = { ...before, last: run.last };
    } else now.push(run);
  };
  const from = runIndex(runs, first);
  for (const run of runs.slice(0, from)) add(run);
  let next = first;
  let at = from;
  for (; at < runs.length; at++) {
    const run = runs[at] as Run<T>;
    if (run.first > last) break;
    if (run.first < first) add({ ...run, last: first - 1 });
    const start = Math.max(run.first, first);
    if (start > next) for (const filled of fill(next, start - 1)) add(filled);
    add({ first: start, last: Math.min(run.last, last), value: change(run.value) });
    next = Math.min(run.last, last) + 1;
    if (run.last > last) {
      add({ ...run, first: last + 1 });
      at++;
      break;
    }
  }
  if (next <= last) for (const filled of fill(next, last)) add(filled);
  for (const run of runs.slice(at)) add(run);
  return now;
}

/** The runs cut to the lines from `first` to `last`, each with the value that is made of its own. */
export const cutRuns = <A, B>(runs: readonly Run<A>[], first: number, last: number, make: (value: A) => B): Run<B>[] =>
  runs.flatMap(run =>
    run.last < first || run.first > last
      ? []
      : [{ first: Math.max(run.first, first), last: Math.min(run.last, last), value: make(run.value) }],
  );

/** The stretches from `first` to `last` that no run covers. */
export function gapsBetween(
  runs: readonly { readonly first: number; readonly last: number }[],
  first: number,
  last: number,
): { readonly first: number; readonly last: number }[] {
  const gaps: { readonly first: number; readonly last: number }[] = [];
  let next = first;
  for (const run of runs) {
    if (run.last < next) continue;
    if (run.first > last) break;
    if (run.first > next) gaps.push({ first: next, last: run.first - 1 });
    next = run.last + 1;
  }
  if (next <= last) gaps.push({ first: next, last });
  return gaps;
}
