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

/** `focus` is what gets the keyboard; a box with its text chosen. */
export function showWindow(id: string, focus?: string): void {
  $(id).hidden = false;
  freeTheRest();
  const first = focus === undefined ? null : $(focus);
  first?.focus();
  if (first instanceof HTMLInputElement && first.type !== 'checkbox') first.select();
}

export function hideWindow(id: string): void {
  $(id).hidden = true;
  freeTheRest();
}
