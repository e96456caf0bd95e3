/**
 * The keys inside a menu, a row of tabs or a field of swatches. The arrows go to the next control as the eye sees it, round
 * at the ends; letters go to the next whose words begin with them.
 */

import { focusOn } from '../windows/keyboard.ts';

const CONTROLS = 'button:not(:disabled):not([hidden])';

/** The control one visual line up or down that lies nearest; from the last line round to the first. */
function acrossLines(controls: readonly HTMLElement[], from: HTMLElement, way: 1 | -1): HTMLElement {
  const lines = [...new Set(controls.map(control => control.offsetTop))].sort((a, b) => a - b);
  const line = lines.at((lines.indexOf(from.offsetTop) + way) % lines.length);
  const away = (control: HTMLElement) => Math.abs(control.offsetLeft - from.offsetLeft);
  return controls.filter(control => control.offsetTop === line).reduce((a, b) => (away(b) < away(a) ? b : a));
}

/** Tab goes round inside a menu that is open: past its end lies a control that nobody was looking at. */
function tabRound(menu: HTMLElement, event: KeyboardEvent): void {
  const controls = [...menu.querySelectorAll<HTMLElement>(`${CONTROLS}, input, select`)];
  const at = controls.indexOf(event.target as HTMLElement);
  event.preventDefault();
  focusOn(controls.at(event.shiftKey ? at - 1 : (at + 1) % controls.length));
}

/** Letters pressed within a second of each other are one beginning. */
const TOGETHER = 1000;
const NOTHING = { letters: '', at: Number.NEGATIVE_INFINITY };
let begun = NOTHING;

/**
 * The place of the next words that begin with what was typed, from `at` on; null for a key that is no letter. Asked of
 * every key: one that goes somewhere ends the beginning.
 */
export function typedTo(
  { key, ctrlKey, altKey, metaKey, timeStamp }: KeyboardEvent,
  count: number,
  at: number,
  wordsAt: (place: number) => string,
): number | null {
  if (/^(Arrow|Page|Home|End|Enter|Tab)/.test(key)) begun = NOTHING;
  const isNew = timeStamp - begun.at > TOGETHER;
  // A space by itself presses what the keyboard is on.
  if (key.length !== 1 || (isNew && key === ' ') || ctrlKey || altKey || metaKey) return null;
  const letters = (isNew ? '' : begun.letters) + key.toLowerCase();
  begun = { letters, at: timeStamp };
  // The same letter again goes on to the next; a longer beginning may fit where the keyboard is.
  const isOne = [...letters].every(letter => letter === letters[0]);
  const wanted = isOne ? letters[0]! : letters;
  for (let step = isOne ? 1 : 0; step <= count; step += 1) {
    const place = (at + step) % count;
    if (wordsAt(place).trimStart().toLowerCase().startsWith(wanted)) return place;
  }
  return at;
}

const wordsOf = (control: HTMLElement): string => control.ariaLabel ?? control.textContent;

/** With `press`, what the keyboard comes to is pressed too. */
export function arrowKeys(menu: HTMLElement, { press = false }: { readonly press?: boolean } = {}): void {
  menu.dataset['walked'] = '';
  menu.addEventListener('keydown', event => {
    const from = event.target as HTMLElement;
    if (event.key === 'Tab' && menu.matches('.cv-pop')) tabRound(menu, event);
    if (from.tagName !== 'BUTTON' || event.ctrlKey || event.altKey) return;
    const controls = [...menu.querySelectorAll<HTMLElement>(CONTROLS)];
    const at = controls.indexOf(from);
    const go = {
      ArrowRight: () => controls.at((at + 1) % controls.length),
      ArrowLeft: () => controls.at(at - 1),
      ArrowDown: () => acrossLines(controls, from, 1),
      ArrowUp: () => acrossLines(controls, from, -1),
      Home: () => controls[0],
      End: () => controls.at(-1),
    }[event.key];
    const typed = typedTo(event, controls.length, at, place => wordsOf(controls[place]!));
    if (!go && typed === null) return;
    event.preventDefault();
    const next = go ? go() : controls[typed!];
    next?.focus();
    if (press && next !== from) next?.click();
  });
}
