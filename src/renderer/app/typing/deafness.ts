/**
 * After the page had to be loaded anew, the rest of a text may still be coming that was begun before: it would replace what
 * another cell holds. So no key counts until nobody has pressed one for a moment.
 */

/** Milliseconds. */
const PAUSE = 1000;

/** What is pressed until the sheet is `shown` comes only then. */
export function hearNothingTyped(shown: Promise<unknown>): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = (): void => window.removeEventListener('keydown', drop, true);
  const wait = (): void => {
    clearTimeout(timer);
    timer = setTimeout(end, PAUSE);
  };
  function drop(event: KeyboardEvent): void {
    event.preventDefault();
    event.stopImmediatePropagation();
    if (timer !== undefined) wait();
  }
  window.addEventListener('keydown', drop, true);
  shown.then(wait, wait);
}
