/**
 * The way round the window without a mouse: F6 goes from the cells to the next part of the window and on, Shift+F6 back;
 * Escape on a control goes to the cells. Inside a part the arrow keys and Tab do the rest. A chart sheet has no cells to go
 * to, and is left as they are: with Ctrl and Page Up or Page Down.
 */
import { focusGrid, gridFocused } from './sheetgrid.ts';
import { showNext } from './sheets/tabs.ts';
import { state } from './state.ts';
import type { Feature } from './types.ts';
import { isTypingBox } from './typing/typingbox.ts';

/** Each part by the control the keyboard comes to. */
const PARTS = ['#grid', '.cv-tab-on', '#changes button:not(:disabled)', '.bar button:not(:disabled)', '.ribbon-tab.on'];

const firstShown = (selector: string): HTMLElement | undefined =>
  [...document.querySelectorAll<HTMLElement>(selector)].find(one => one.getClientRects().length > 0);

const partOf = (element: Element | null): number =>
  [gridFocused, '.cv-foot', '#changes', '.bar', '.cv-bars'].findIndex(part =>
    typeof part === 'string' ? element?.closest(part) : part(),
  );

function go(way: 1 | -1): void {
  const from = partOf(document.activeElement);
  for (let step = 1; step <= PARTS.length; step += 1) {
    const next = firstShown(PARTS.at((from + way * step) % PARTS.length)!);
    if (next === undefined) continue;
    next.focus({ focusVisible: true } as FocusOptions);
    return;
  }
}

export const regionsFeature: Feature = {
  wholeKey: event => {
    // What the grid has taken is done.
    if (state.book === null || event.altKey || event.defaultPrevented) return false;
    const from = event.target instanceof Element ? event.target : null;
    if (event.ctrlKey) {
      const way = { PageUp: -1, PageDown: 1 }[event.key] as -1 | 1 | undefined;
      if (
        way === undefined ||
        (event.shiftKey && state.editing === null) ||
        (from?.matches('input, textarea') && !isTypingBox(from))
      )
        return false;
      event.preventDefault();
      void showNext(way);
      return true;
    }
    if (state.editing !== null) return false;
    if (event.key === 'F6') {
      event.preventDefault();
      go(event.shiftKey ? -1 : 1);
      return true;
    }
    if (state.sheetView === null) return false;
    // Whatever else Escape closes, it closes too.
    const control = from?.closest('button, select')?.closest('.bar, .cv-bars, .cv-foot, #changes');
    if (event.key === 'Escape' && control && state.menu === null && state.tabMenu === null) focusGrid();
    return false;
  },
};
