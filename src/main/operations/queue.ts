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
  /** As `meanwhile`, for who has nothing more to do with what is open: `alone` does not wait for that. */
  readonly apart: <Answer>(wait: () => Promise<Answer>) => Promise<Answer>;
  /** Runs a task in its turn, once nobody is waiting for a picker or the like: what they do afterwards comes first. */
  readonly alone: <Answer>(task: () => Answer | Promise<Answer>) => Promise<Answer>;
  /** Called from inside a task that keeps its turn while a person is asked something. */
  readonly asking: <Answer>(wait: () => Promise<Answer>) => Promise<Answer>;
  /** Settles once nobody is at work: all that was asked before is done, or waits for a person. */
  readonly free: () => Promise<void>;
};

export function createQueue(): Queue {
  const waiting: (() => void)[] = [];
  let busy = false;
  /** How many tasks have given up their turn, and who waits for them to be back. */
  let away = 0;
  let comeBack: (() => void)[] = [];
  /** Settled while a person is being asked. */
  let asked = Promise.withResolvers<void>();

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

  const inTurn = async <Answer>(task: () => Answer | Promise<Answer>): Promise<Answer> => {
    try {
      return await task();
    } finally {
      leave();
    }
  };

  const apart: Queue['apart'] = async wait => {
    leave();
    try {
      return await wait();
    } finally {
      await enter();
    }
  };

  const run: Queue['run'] = async task => {
    await enter();
    return inTurn(task);
  };

  return {
    apart,
    run,
    free: () => Promise.race([asked.promise, run(() => {})]),
    async asking(wait) {
      asked.resolve();
      try {
        return await wait();
      } finally {
        asked = Promise.withResolvers<void>();
      }
    },
    async alone(task) {
      await enter();
      while (away > 0) {
        const back = new Promise<void>(resolve => comeBack.push(resolve));
        leave();
        await back;
        await enter();
      }
      return inTurn(task);
    },
    async meanwhile(wait) {
      away++;
      try {
        return await apart(wait);
      } finally {
        away--;
        if (away === 0) {
          for (const tell of comeBack) tell();
          comeBack = [];
        }
      }
    },
  };
}
