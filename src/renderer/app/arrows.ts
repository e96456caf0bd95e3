/** The arrow keys inside a menu, a list or a field of swatches: to the next control as the eye sees it, round at the ends. */

const CONTROLS = 'button:not(:disabled):not([data-absent]):not([hidden])';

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
  controls.at(event.shiftKey ? at - 1 : (at + 1) % controls.length)?.focus();
}

export function arrowKeys(menu: HTMLElement): void {
  menu.addEventListener('keydown', event => {
    const from = event.target as HTMLElement;
    if (event.key === 'Tab' && menu.matches('.cv-pop')) tabRound(menu, event);
    if (from.tagName !== 'BUTTON' || event.ctrlKey || event.altKey) return;
    const controls = [...menu.querySelectorAll<HTMLElement>(CONTROLS)];
    const at = controls.indexOf(from);
    const next = {
      ArrowRight: () => controls.at((at + 1) % controls.length),
      ArrowLeft: () => controls.at(at - 1),
      ArrowDown: () => acrossLines(controls, from, 1),
      ArrowUp: () => acrossLines(controls, from, -1),
      Home: () => controls[0],
      End: () => controls.at(-1),
    }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    next()?.focus();
  });
}
