/**
 * What a measurement is. Each stands beside the work that nobody can avoid, done in the same run on the same machine, so
 * that a slow or busy one makes both longer and the ratio stays.
 */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

/** What was promised of a measure. */
export type Limit =
  /** Under so many times the unavoidable work, or under so many milliseconds more. */
  | { readonly times: number; readonly orMore?: number }
  /** Under so many milliseconds on an idle machine. */
  | { readonly ms: number }
  /** Under so many milliseconds more than the unavoidable work. */
  | { readonly more: number };

/** In milliseconds, or in whatever unit the measure names. */
export type Times = { readonly took: number; readonly unavoidable: number };

export type Measure = {
  readonly what: string;
  /** The unavoidable work in words, after "times". */
  readonly beside: string;
  /** Null for what is measured for its own sake. */
  readonly promised: Limit | null;
  /** What both figures count in: milliseconds when absent. */
  readonly unit?: 'ms' | 'MB';
  readonly measure: () => Times | Promise<Times>;
};

const collect = (() => {
  setFlagsFromString('--expose-gc');
  return runInNewContext('gc') as () => void;
})();

export function timed(work: () => unknown): number {
  const started = performance.now();
  work();
  return performance.now() - started;
}

/**
 * Both works, one after the other, `runs` times over; the fastest run of each counts, since whatever disturbs a run only
 * makes it longer. `before` prepares each run and is not timed.
 */
export function compared<Ground = undefined>(
  runs: number,
  { work, unavoidable, before, short = false }: Compared<Ground>,
): () => Times {
  return () => {
    const took: number[] = [];
    const least: number[] = [];
    for (let run = 0; run < runs; run++) {
      const ground = before?.(run) as Ground;
      least.push(timed(() => unavoidable(ground, run)));
      if (short) collect();
      took.push(timed(() => work(ground, run)));
    }
    return { took: Math.min(...took), unavoidable: Math.min(...least) };
  };
}

type Compared<Ground> = {
  readonly work: (ground: Ground, run: number) => unknown;
  readonly unavoidable: (ground: Ground, run: number) => unknown;
  readonly before?: (run: number) => Ground;
  /** Clearing away what the other left would be a good part of the work: that is done before it. */
  readonly short?: boolean;
};

/** What the process holds, in megabytes, once everything that nobody needs is cleared away. */
export async function heldNow(): Promise<number> {
  for (let round = 0; round < 2; round++) {
    // What was looked at through a weak reference stays until its turn ends.
    await new Promise(resolve => setTimeout(resolve, 10));
    collect();
  }
  const { heapUsed, external } = process.memoryUsage();
  return (heapUsed + external) / 1e6;
}

/** Stops a measurement whose change was refused: it would show the time of a refusal. */
export function must<Answer extends { readonly ok: boolean; readonly why?: string | null }>(
  answer: Answer,
): Extract<Answer, { readonly ok: true }> {
  if (!answer.ok) throw new Error(`bench: ${answer.why}`);
  return answer as Extract<Answer, { readonly ok: true }>;
}

/** The program has its turn between two changes, in which it lets go of what nobody needs. */
export const turn = (): Promise<void> => new Promise(resolve => setImmediate(resolve));

export const middle = (times: readonly number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1] ?? 0;

/** The middle of so many tries. */
export const middleOf = (tries: number, took: (at: number) => number): number =>
  middle(Array.from({ length: tries }, (_, at) => took(at)));

/** The same of both works, done one after the other. */
export function middlesOf(tries: number, both: (at: number) => readonly [took: number, unavoidable: number]): Times {
  const all = Array.from({ length: tries }, (_, at) => both(at));
  return { took: middle(all.map(([took]) => took)), unavoidable: middle(all.map(([, least]) => least)) };
}
