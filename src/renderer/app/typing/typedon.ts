/**
 * What is typed on after a text was refused was meant for the cells further along: it goes nowhere, and above all not into the
 * refused text, which stays as it was typed for whoever looks up and mends it.
 */
import { leaveOut } from '../note.ts';
import type { Feature } from '../types.ts';

/** Keys that follow one another faster than this, in milliseconds, are typed in one go: nobody has looked up between. */
const IN_ONE_GO = 400;
/** Before this, in milliseconds, nobody has read why a text was refused. */
const READS = 1000;

let lastKey = Number.NEGATIVE_INFINITY;
let refusedAt = Number.NEGATIVE_INFINITY;
/** The box with the refused text, while its person may be typing on. */
let refused: Element | null = null;

/** The box that has the keyboard holds a text that was refused just now. */
export function textRefused(): void {
  refused = document.activeElement;
  refusedAt = performance.now();
}

function dropTypedOn(event: KeyboardEvent): void {
  const { key, ctrlKey, altKey, metaKey } = event;
  const now = performance.now();
  const inOneGo = now - lastKey < IN_ONE_GO || now - refusedAt < READS;
  lastKey = now;
  if (refused === null) return;
  const goesOn = inOneGo && refused === document.activeElement && /^(?:.|Enter|Tab|Shift|Arrow\w+)$/u.test(key);
  if (!goesOn) refused = null;
  if (!goesOn || ctrlKey || altKey || metaKey) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  if (key !== 'Shift') leaveOut();
}

export const typedOnFeature: Feature = {
  pressed: () => {
    refused = null;
  },
  starts: () => document.addEventListener('keydown', dropTypedOn, true),
};
