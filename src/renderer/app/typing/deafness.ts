/**
 * After the page had to be loaded anew, the rest of a text may still be coming that was begun before: it would replace what
 * another cell holds. So no key counts until nobody has pressed one for a moment.
 */

/** Milliseconds. */
const PAUSE = 1000;

export function hearNothingTyped(): void {
  const end = (): void => window.removeEventListener('keydown', drop, true);
  let timer = setTimeout(end, PAUSE);
  function drop(event: KeyboardEvent): void {
    event.preventDefault();
    event.stopImmediatePropagation();
    clearTimeout(timer);
    timer = setTimeout(end, PAUSE);
  }
  window.addEventListener('keydown', drop, true);
}
