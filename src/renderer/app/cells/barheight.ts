/**
 * The bar shows a line or two of what a cell holds. Where that is not all of it, an arrow opens the bar over the sheet; it
 * stays open from cell to cell until it is closed.
 */
import { $, icon } from '../elements.ts';
import type { Feature } from '../types.ts';
import { inBar } from '../typing/typingbox.ts';

const isOpen = (): boolean => $('cellbar').classList.contains('is-open');

function showArrow(): void {
  const shown = $('cellbar-text').hidden ? inBar() : $('cellbar-text');
  const fits = shown.scrollHeight <= shown.clientHeight + 1 && shown.scrollWidth <= shown.clientWidth + 1;
  $('cellbar-more').hidden = fits && !isOpen();
  // What takes a line lies over nothing.
  $('cellbar').classList.toggle('is-over', isOpen() && $('cellbar-edit').offsetHeight > $('cellbar').offsetHeight);
}

function setOpen(open: boolean): void {
  $('cellbar').classList.toggle('is-open', open);
  const arrow = $('cellbar-more');
  arrow.ariaExpanded = String(open);
  arrow.title = open ? 'Show a line of it' : 'Show all of it';
  showArrow();
}

export const barFeature: Feature = {
  follows: { bookLeft: () => setOpen(false) },
  starts: () => {
    $('cellbar-more').append(icon('chevronDown'));
    $('cellbar-more').addEventListener('click', () => setOpen(!isOpen()));
    const text = $('cellbar-text');
    new MutationObserver(showArrow).observe(text, {
      childList: true,
      characterData: true,
      subtree: true,
      attributeFilter: ['hidden'],
    });
    new ResizeObserver(showArrow).observe(text);
  },
};
