/** The two boxes a cell is typed into: the one over the cell and the one in the bar. One text stands in both. */
import { $ } from '../elements.ts';
import { state } from '../state.ts';

export const overCell = (): HTMLTextAreaElement => $<HTMLTextAreaElement>('cell-editor');
export const inBar = (): HTMLTextAreaElement => $<HTMLTextAreaElement>('cellbar-input');

/** The box with the caret. */
export const typingBox = (): HTMLTextAreaElement => (state.editing?.inBar ? inBar() : overCell());

export const isTypingBox = (element: Element | null): boolean => element === overCell() || element === inBar();

/**
 * Puts text in place of what stands from `start` to `end`, as if it had been typed: the box's own Undo takes it back, and
 * its listeners hear of it.
 */
export function typeInto(
  box: HTMLTextAreaElement,
  text: string,
  start = box.selectionStart,
  end = box.selectionEnd,
): void {
  box.focus({ preventScroll: true });
  box.setSelectionRange(start, end);
  if (text !== '') document.execCommand('insertText', false, text);
  else if (start !== end) document.execCommand('delete');
}
