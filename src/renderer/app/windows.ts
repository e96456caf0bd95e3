/**
 * Showing one of the document's windows. While a modal one stands, nothing under it can be reached, by the application
 * menu's keys neither.
 */
import { $ } from './elements.ts';
import { focusGrid } from './sheetgrid.ts';

const isModal = (window: Element): boolean => window.ariaModal === 'true';

function freeTheRest(): void {
  const windows = [...document.querySelectorAll<HTMLElement>('.cv-window:not([hidden])')];
  const top = windows.findLast(isModal);
  for (const part of document.querySelectorAll<HTMLElement>('body > .bar, body > main, body > .cv-window')) {
    part.inert = top !== undefined && part !== top;
  }
}

/** Whether a window stands that keeps everything under it out of reach. */
export const isModalShown = (): boolean =>
  document.querySelector('.cv-window[aria-modal="true"]:not([hidden])') !== null;

/** The keys that edit in a text box. */
const EDITING = /^([acvxyz]|insert|delete|backspace|home|end|arrow(left|right|up|down))$/i;

/** Whether a key would go by a modal window to the menu, and change what lies under it. */
export function passesModal({ key, ctrlKey, altKey, metaKey, target }: KeyboardEvent): boolean {
  if (!isModalShown()) return false;
  if (/^F\d+$/.test(key)) return true;
  // Ctrl and Alt together write characters on many keyboards.
  if (!(ctrlKey || altKey || metaKey) || (ctrlKey && altKey) || /^(Alt|Control|Meta|Shift)$/.test(key)) return false;
  return !(target instanceof HTMLInputElement && EDITING.test(key));
}

/** What had the keyboard when each window opened. */
const before = new Map<string, Element | null>();

/** `focus` is what gets the keyboard; a box with its text chosen. */
export function showWindow(id: string, focus?: string): void {
  if ($(id).hidden) before.set(id, document.activeElement);
  $(id).hidden = false;
  freeTheRest();
  const first = focus === undefined ? null : $(focus);
  first?.focus();
  if (first instanceof HTMLInputElement && first.type !== 'checkbox') first.select();
}

/** The keyboard goes back to where it was, if it is still in the window. */
export function hideWindow(id: string): void {
  // Tab past the window's last control leaves the keyboard with nothing.
  const held = document.activeElement === document.body || $(id).contains(document.activeElement);
  $(id).hidden = true;
  freeTheRest();
  const back = before.get(id);
  before.delete(id);
  if (held && back?.id === 'grid') focusGrid();
  else if (held && back instanceof HTMLElement) back.focus();
}
