/**
 * Work done while nobody asks for anything: it begins a moment after the last request was answered, goes on in slices too
 * short to notice, and is put off by the next request.
 */
type Quiet = {
  /** Somebody is at work: whatever is under way waits until it is quiet again. */
  readonly disturb: () => void;
  readonly end: () => void;
};

/** Milliseconds. */
const UNTIL_QUIET = 300;
const SLICE = 10;
const PAUSE = 4;

/** `begin` is called each time it has become quiet, and passes over what was done before. */
export function createQuiet(begin: () => Iterator<void, void>, report: (error: unknown) => void): Quiet {
  let timer: NodeJS.Timeout | undefined;
  const wait = (milliseconds: number, then: () => void): void => {
    clearTimeout(timer);
    timer = setTimeout(then, milliseconds).unref();
  };
  const workOn = (steps: Iterator<void, void>): void => {
    const until = performance.now() + SLICE;
    try {
      while (performance.now() < until) if (steps.next().done === true) return;
    } catch (error) {
      // Whoever needs it will do the work again, and be told.
      report(error);
      return;
    }
    wait(PAUSE, () => workOn(steps));
  };
  return {
    disturb: () => wait(UNTIL_QUIET, () => workOn(begin())),
    end: () => clearTimeout(timer),
  };
}
