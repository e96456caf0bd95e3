/**
 * Showing one of the document's windows. While a modal one stands, nothing under it can be reached; the application menu
 * can, as its keys can.
 */
import { $ } from './elements.ts';

const isModal = (window: Element): boolean => window.ariaModal === 'true';

function freeTheRest(): void {
  const windows = [...document.querySelectorAll<HTMLElement>('.cv-window:not([hidden])')];
  const top = windows.findLast(isModal);
  for (const part of document.querySelectorAll<HTMLElement>('body > .bar, body > main, body > .cv-window')) {
    part.inert = top !== undefined && part !== top;
  }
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
  const held = $(id).contains(document.activeElement);
  $(id).hidden = true;
  freeTheRest();
  const back = before.get(id);
  before.delete(id);
  if (held && back instanceof HTMLElement) back.focus();
}
