/** A tab dragged along the line takes its sheet with it. */
import { $ } from '../elements.ts';
import { state } from '../state.ts';
import type { Feature } from '../types.ts';
import { canPoint } from '../typing/pointing.ts';
import { placeSheet } from './sheetcommands.ts';

/** A hand trembles: nearer than this, in pixels, the tab is pressed and not dragged. */
const TREMBLE = 4;
/** Over the line's ends it scrolls by so many pixels each time. */
const [END, STEP, TIME] = [24, 12, 30];

let held: { readonly id: string; readonly from: number; at: number; scrolls: number | null } | null = null;

/** The tab that it would stand before, or after where it is the last. */
function beside(x: number): { readonly tab: HTMLElement; readonly after: boolean } {
  const tabs = [...$('sheet-line').querySelectorAll<HTMLElement>('.cv-tab')];
  const next = tabs.find(tab => {
    const { left, width } = tab.getBoundingClientRect();
    return x < left + width / 2;
  });
  return { tab: next ?? tabs.at(-1)!, after: next === undefined };
}

function mark(): void {
  for (const tab of $('sheet-line').querySelectorAll('[data-drop]')) tab.removeAttribute('data-drop');
  if (held === null || held.scrolls === null) return;
  const { tab, after } = beside(held.at);
  tab.dataset['drop'] = after ? 'after' : 'before';
}

function scroll(): void {
  const { left, right } = $('sheet-line').getBoundingClientRect();
  const way = held!.at < left + END ? -1 : held!.at > right - END ? 1 : 0;
  $('sheet-line').scrollLeft += way * STEP;
  mark();
}

function letGo(): typeof held {
  const was = held;
  if (was?.scrolls) clearInterval(was.scrolls);
  held = null;
  mark();
  return was;
}

function drag({ buttons, clientX }: MouseEvent): void {
  if (held === null) return;
  // Let go where the page did not hear of it.
  if (buttons === 0) {
    letGo();
    return;
  }
  held.at = clientX;
  if (held.scrolls === null && Math.abs(clientX - held.from) < TREMBLE) return;
  held.scrolls ??= window.setInterval(scroll, TIME);
  mark();
}

function drop({ clientX }: MouseEvent): void {
  const was = letGo();
  if (was === null || was.scrolls === null) return;
  const from = state.book?.sheets.findIndex(({ id }) => id === was.id) ?? -1;
  const { tab, after } = beside(clientX);
  const before = Number(tab.dataset['index']) + (after ? 1 : 0);
  // The sheet itself leaves its place to those behind it.
  const to = before > from ? before - 1 : before;
  if (from >= 0 && to !== from) void placeSheet(from, to);
}

export const tabDragFeature: Feature = {
  starts: () => {
    $('sheet-line').addEventListener('mousedown', ({ button, clientX, target }) => {
      const id = (target as Element).closest<HTMLElement>('.cv-tab')?.dataset['key'];
      if (button === 0 && id !== undefined && !canPoint()) held = { id, from: clientX, at: clientX, scrolls: null };
    });
    window.addEventListener('mousemove', drag);
    window.addEventListener('mouseup', drop);
  },
};
