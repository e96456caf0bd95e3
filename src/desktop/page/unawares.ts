// Keys of somebody who typed on as a question came up, and maybe has not looked up since it was answered with the mouse. What
// they were meant for may be gone, and what the answer brought has not been seen: they are for nothing until a pause, and told
// of then.

import type { TypedOn } from './messages.ts';

interface Unawares {
  /** A question has been answered that somebody typed through. */
  readonly begin: (typedOn: TypedOn) => void;
  /** Whether the key is one of these. */
  readonly takes: (event: KeyboardEvent) => boolean;
  readonly end: () => void;
}

/** `tell` is told how many keys there were, once they have ended. */
export function makeUnawares(tell: (keys: number) => void): Unawares {
  /** Keys that follow one another faster, in milliseconds, are typed in one go: the question counts them so too. */
  const IN_ONE_GO = 300;
  /** After this nobody types any more. The page may have been at work, and hear of a key that late. */
  const OVER = 1000;
  let last: number | null = null;
  let keys = 0;
  let timer = 0;

  const end = () => {
    clearTimeout(timer);
    const taken = keys;
    last = null;
    keys = 0;
    if (taken > 0) tell(taken);
  };
  const goOn = (time: number) => {
    last = time;
    clearTimeout(timer);
    timer = setTimeout(end, OVER) as unknown as number;
  };

  return {
    begin: typedOn => {
      keys = typedOn.keys;
      if (typedOn.goesOn) goOn(performance.now());
      else end();
    },
    takes: ({ key, timeStamp }) => {
      if (last === null) return false;
      if (key === 'Escape' || timeStamp - last >= IN_ONE_GO) {
        end();
        return false;
      }
      keys++;
      goOn(timeStamp);
      return true;
    },
    end,
  };
}
