/**
 * One thing at a time. What the page asks, what a second launch wants opened and the closing of the window each take their
 * turn, so that nobody finds the workbook changed between a question and its answer. Who waits for something that may
 * take long (a picker, the Recycle Bin, a page being drawn) lets the others in meanwhile, and looks again at what it
 * relies on when its turn comes back.
 */
export type Queue = {
  /** Runs a task in its turn: at once when nothing else runs. */
  readonly run: <Answer>(task: () => Answer | Promise<Answer>) => Promise<Answer>;
  /** Called from inside a task: waits with the turn given up, and takes it again before it answers. */
  readonly meanwhile: <Answer>(wait: () => Promise<Answer>) => Promise<Answer>;
};

export function createQueue(): Queue {
  const waiting: (() => void)[] = [];
  let busy = false;

  const enter = async (): Promise<void> => {
    if (busy) await new Promise<void>(resolve => waiting.push(resolve));
    busy = true;
  };
  /** The turn is handed on directly, so that nobody who asks in between can take it. */
  const leave = (): void => {
    const next = waiting.shift();
    if (next === undefined) busy = false;
    else next();
  };

  return {
    async run(task) {
      await enter();
      try {
        return await task();
      } finally {
        leave();
      }
    },
    async meanwhile(wait) {
      leave();
      try {
        return await wait();
      } finally {
        await enter();
      }
    },
  };
}
