/**
 * Long readings of the open workbook (a text looked for in every cell, the totals of whole columns) go in slices. Between
 * them the turn is given up, so that whoever types meanwhile does not wait for the end.
 */
import type { Queue } from './operations/queue.ts';

/** Ends each step after little work; the last answers. */
export type Reading<Answer> = Generator<void, Answer, void>;

export type Slices = {
  /**
   * Reads to the end, or answers null once another reading of the same kind was asked for. What was read is read again
   * where `stamp` answers something else after others had their turn. Called from inside a task of the queue.
   */
  readonly inSlices: <Answer>(
    kind: string,
    stamp: () => unknown,
    begin: () => Reading<Answer>,
  ) => Promise<Answer | null>;
};

/** Milliseconds. */
const SLICE = 12;

export function createSlices(queue: Pick<Queue, 'meanwhile'>): Slices {
  const latest = new Map<string, object>();
  return {
    async inSlices(kind, stamp, begin) {
      const own = {};
      latest.set(kind, own);
      let stood = stamp();
      let reading = begin();
      for (;;) {
        const until = performance.now() + SLICE;
        do {
          const step = reading.next();
          if (step.done === true) return step.value;
        } while (performance.now() < until);
        await queue.meanwhile(() => new Promise(resolve => setTimeout(resolve)));
        if (latest.get(kind) !== own) return null;
        if (stamp() === stood) continue;
        stood = stamp();
        reading = begin();
      }
    },
  };
}
