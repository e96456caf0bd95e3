/** Where the keyboard is and goes inside a window. */

const CONTROLS = ':is(button, input, select, textarea, [tabindex]):not(:disabled, [tabindex="-1"], [hidden])';

const isThere = (control: HTMLElement): boolean => control.getClientRects().length > 0;

/** The first box of a window that can be typed into, chosen from or ticked. */
export const firstBox = (part: HTMLElement): HTMLElement | undefined =>
  [...part.querySelectorAll<HTMLElement>(':is(input, select, textarea):not(:disabled)')].find(isThere);

/** A box's text is chosen, so that typing takes its place. */
export function focusOn(control: HTMLElement | null | undefined): void {
  control?.focus();
  if (control instanceof HTMLInputElement && control.type !== 'checkbox') control.select();
}

/** The Tab key's stops. What the arrow keys walk is one of them: its chosen control, or the one the keyboard is on. */
function stopsOf(part: HTMLElement): HTMLElement[] {
  const form = document.activeElement;
  const stops = new Map<Element, HTMLElement>();
  for (const control of part.querySelectorAll<HTMLElement>(CONTROLS)) {
    const walked = control.closest('[data-walked]') ?? control;
    const isChosen =
      control === form || (control.matches('[aria-selected="true"], [aria-pressed="true"]') && !walked.contains(form));
    if ((!stops.has(walked) || isChosen) && isThere(control)) stops.set(walked, control);
  }
  return [...stops.values()];
}

/** Tab goes round inside: past the last control lies nothing that could be reached. */
export function tabRound(part: HTMLElement, back: boolean): void {
  const stops = stopsOf(part);
  const at = stops.indexOf(document.activeElement as HTMLElement);
  focusOn(stops.at(back ? (at < 0 ? -1 : at - 1) : (at + 1) % stops.length));
}

const isAlike = (a: HTMLElement, b: HTMLElement): boolean => {
  const [one, other] = [a, b].map(({ dataset }) => JSON.stringify(Object.entries(dataset).sort()));
  return one === other;
};

/**
 * Draws a part of a window anew. The keyboard stays on its control, known by its id or by what it does, and the caret in
 * its place; answers whether there is such a control.
 */
export function keepingKeyboard(part: HTMLElement, draw: () => void): boolean {
  const form = document.activeElement as HTMLElement;
  if (!part.contains(form)) {
    draw();
    return true;
  }
  const caret = form instanceof HTMLInputElement || form instanceof HTMLTextAreaElement ? form : null;
  const [from, to] = [caret?.selectionStart ?? null, caret?.selectionEnd ?? null];
  draw();
  if (document.activeElement !== document.body) return true;
  const like = form.id
    ? document.getElementById(form.id)
    : [...part.querySelectorAll<HTMLElement>('[data-action]')].find(one => isAlike(one, form));
  like?.focus();
  if (from !== null && (like instanceof HTMLInputElement || like instanceof HTMLTextAreaElement)) {
    like.setSelectionRange(from, to);
  }
  return document.activeElement !== document.body;
}

/**
 * Draws a list anew. The keyboard stays on its control, known by what it does and to whom, or goes to the like one of the row
 * that took the place; `otherwise` has it where no row is left.
 */
export function keepingRow(list: HTMLElement, draw: () => void, otherwise: HTMLElement): void {
  const form = document.activeElement as HTMLElement;
  const at = [...list.children].findIndex(row => row.contains(form));
  draw();
  if (at < 0 || list.contains(document.activeElement)) return;
  const { action, handle, id } = form.dataset;
  const alike = [...list.children].map(row => row.querySelector<HTMLElement>(`[data-action="${action}"]`));
  const isNamed = handle !== undefined || id !== undefined;
  const same = alike.find(one => isNamed && one?.dataset['handle'] === handle && one?.dataset['id'] === id);
  (same ?? alike[Math.min(at, alike.length - 1)] ?? otherwise).focus();
}

/** The keys that edit in a text box. */
const EDITING = /^([acvxyz]|insert|delete|backspace|home|end|arrow(left|right|up|down))$/i;

/** Whether a key would go by a window to the application menu, and change what lies under it. */
export function passesToMenu({ key, ctrlKey, altKey, metaKey, target }: KeyboardEvent): boolean {
  if (/^F\d+$/.test(key)) return true;
  // Ctrl and Alt together write characters on many keyboards.
  if (!(ctrlKey || altKey || metaKey) || (ctrlKey && altKey) || /^(Alt|Control|Meta|Shift)$/.test(key)) return false;
  const isBox = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
  return !(isBox && EDITING.test(key));
}
