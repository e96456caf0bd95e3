/** The window's one grid: made when the first sheet is shown, kept for the page's life. */

import { create, type Grid } from '../grid/index.ts';
import type { GridOptions } from '../grid/types.ts';
import { $ } from './elements.ts';
import { state } from './state.ts';
import type { Feature } from './types.ts';
import { typingBox } from './typing/typingbox.ts';

let grid: Grid | null = null;
let options: GridOptions = {};

/** Null until the first sheet is shown. */
export const gridNow = (): Grid | null => grid;

export function answerGrid(features: readonly Feature[]): void {
  options = Object.assign({}, ...features.map(feature => feature.grid));
}

export function gridOf(): Grid {
  grid ??= create($('grid'), options);
  return grid;
}

/** Gives the keyboard to the cells, or to what is being typed into one of them. */
export function focusGrid(): void {
  const isTyping = state.editing !== null && !state.editing.committing;
  (isTyping ? typingBox() : $('grid')).focus({ preventScroll: true });
}

/** Whether the keyboard is in the cells. */
export const gridFocused = (): boolean => $('grid').contains(document.activeElement);
