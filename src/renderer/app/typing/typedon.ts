/**
 * What is typed on after a refusal was meant for what comes after it: it goes nowhere, and above all not into the box that has
 * the keyboard. What stands there stays as it was typed for whoever looks up and mends it.
 */
import { leaveOut, refusedLast } from '../note.ts';
import type { Feature } from '../types.ts';

/** Keys that follow one another faster than this, in milliseconds, are typed in one go: nobody has looked up between. */
const IN_ONE_GO = 400;
/** Before this, in milliseconds, nobody has read why something was refused. */
const READS = 1000;

/** Alone they ask for nothing. */
const MODIFIERS = /^(?:Shift|Control|Alt|AltGraph|Meta|CapsLock)$/;
/** Who looks up begins to mend a text with one of these. */
const MENDS = /^(?:Backspace|Delete|Home|End|F\d+)$/;

let lastKey = Number.NEGATIVE_INFINITY;
/** The refusal that its person has seen. */
let seen: ReturnType<typeof refusedLast> = null;

function dropTypedOn(event: KeyboardEvent): void {
  const { key } = event;
  const now = performance.now();
  const refusal = refusedLast();
  const { presses = 0, at = lastKey } = refusal ?? {};
  // Of those that had to wait until then nothing was heard here.
  const inOneGo = now - (presses > 0 ? Math.max(lastKey, at) : lastKey) < IN_ONE_GO;
  lastKey = now;
  if (refusal === null || refusal === seen || MODIFIERS.test(key)) return;
  // To the cells all comes in its order, unless some of it is left out already.
  const isAstray = presses > 0 || document.activeElement?.matches('input, select, textarea') === true;
  const isUnseen = MENDS.test(key) ? presses > 0 && inOneGo : inOneGo || now - at < READS;
  if (!isAstray || !isUnseen || key === 'Escape') {
    seen = refusal;
    return;
  }
  event.preventDefault();
  event.stopImmediatePropagation();
  leaveOut(refusal);
}

export const typedOnFeature: Feature = {
  pressed: () => {
    seen = refusedLast();
  },
  starts: () => document.addEventListener('keydown', dropTypedOn, true),
};
