/** Many ids as runs: those that one change gave its cells are mostly one. */
import { firstNot } from '../read/ordered.ts';

export type IdRun = readonly [first: number, last: number];

export function runsOf(ids: Uint32Array): readonly IdRun[] {
  const runs: [first: number, last: number][] = [];
  let run: [first: number, last: number] | null = null;
  for (const id of ids.slice().sort()) {
    if (run?.[1] === id - 1) run[1] = id;
    else runs.push((run = [id, id]));
  }
  return runs;
}

/** Runs in their order, those that touch as one. */
export function joinedRuns(runs: readonly IdRun[]): readonly IdRun[] {
  const joined: IdRun[] = [];
  for (const run of runs.toSorted(([a], [b]) => a - b)) {
    const last = joined.at(-1);
    if (last && last[1] >= run[0] - 1) joined[joined.length - 1] = [last[0], Math.max(last[1], run[1])];
    else joined.push(run);
  }
  return joined;
}

/** Whether any of some ids is in a list of runs, which is in order. */
export function isInRuns(runs: readonly IdRun[], first: number, last = first): boolean {
  const run = runs[firstNot(runs.length, at => runs[at]![1] < first)];
  return run !== undefined && run[0] <= last;
}
