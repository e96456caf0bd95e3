/**
 * A sheet's tab dragged along the line: the sheet is moved to where a mark shows that it will land, or copied there with Ctrl
 * held. Escape calls it off, and so does letting go away from the tabs.
 */
import { changeable } from '../command.ts';
import { $, el } from '../elements.ts';
import { state } from '../state.ts';
import { canPoint } from '../typing/pointing.ts';
import { putSheet } from './sheetcommands.ts';

/** So far the mouse moves in a press that is no drag, in pixels. */
const STILL = 4;
/** So far above or below the tabs one is still dropped among them. */
const BESIDE = 30;
/** So far the line goes on with each picture while a tab is held beyond its end. */
const ROLLS = 8;

type Drag = {
  /** The sheet's own id: tabs may be drawn anew meanwhile. */
  readonly id: string;
  x: number;
  y: number;
  moved: boolean;
  copies: boolean;
};

const tabsShown = (): readonly HTMLElement[] => [...$('sheet-line').querySelectorAll<HTMLElement>('.cv-tab')];

/** Before which of the tabs one is let go, their number for after them all; null away from them. */
function placeOf({ x, y }: Drag): number | null {
  const { top, bottom } = $('sheet-tabs').getBoundingClientRect();
  if (y < top - BESIDE || y > bottom + BESIDE) return null;
  const tabs = tabsShown();
  // Beyond the line's end it goes in where the line stops.
  const ends = $('sheet-line').getBoundingClientRect();
  const over = Math.max(ends.left, Math.min(x, ends.right));
  const next = tabs.findIndex(tab => {
    const { left, width } = tab.getBoundingClientRect();
    return over < left + width / 2;
  });
  return next < 0 ? tabs.length : next;
}

export function listenToTabDrags(line: HTMLElement): void {
  const mark = el('span', 'cv-tab-mark');
  let drag: Drag | null = null;
  let hearing = new AbortController();

  function draw(): void {
    if (!drag?.moved) return;
    const place = placeOf(drag);
    const tabs = tabsShown();
    const [next, last] = [tabs[place ?? 0], tabs.at(-1)];
    mark.hidden = place === null;
    mark.style.left = `${next?.offsetLeft ?? (last ? last.offsetLeft + last.offsetWidth : 0)}px`;
    $('sheet-tabs').dataset['drags'] = place === null ? 'nowhere' : drag.copies ? 'copy' : 'move';
    if (!mark.isConnected) line.append(mark);
  }

  /** Goes on to tabs out of sight while one is held beyond the line's end. */
  function roll(): void {
    if (drag === null) return;
    const { left, right } = line.getBoundingClientRect();
    const way = drag.x < left ? -1 : drag.x > right ? 1 : 0;
    if (way !== 0) {
      line.scrollLeft += way * ROLLS;
      draw();
    }
    requestAnimationFrame(roll);
  }

  function end(): void {
    drag = null;
    hearing.abort();
    mark.remove();
    delete $('sheet-tabs').dataset['drags'];
  }

  function moved({ clientX: x, clientY: y, buttons, ctrlKey: copies }: MouseEvent): void {
    if (drag === null || (!drag.moved && Math.hypot(x - drag.x, y - drag.y) <= STILL)) return;
    // It may have been let go where nobody heard of it.
    if ((buttons & 1) === 0 || !(drag.moved || changeable())) {
      end();
      return;
    }
    const begins = !drag.moved;
    Object.assign(drag, { x, y, copies, moved: true });
    draw();
    if (begins) roll();
  }

  function letGo({ ctrlKey }: MouseEvent): void {
    const held = drag;
    end();
    if (!held?.moved) return;
    // Over the tab itself it would be a press on it as well.
    const stop = (event: Event): void => event.stopPropagation();
    document.addEventListener('click', stop, true);
    setTimeout(() => document.removeEventListener('click', stop, true));
    const place = placeOf(held);
    const index = state.book?.sheets.findIndex(({ id }) => id === held.id) ?? -1;
    if (place !== null && index >= 0) void putSheet(index, place, ctrlKey);
  }

  function keyed(event: KeyboardEvent): void {
    if (!drag?.moved) return;
    drag.copies = event.ctrlKey;
    draw();
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    end();
  }

  line.addEventListener('mousedown', ({ target, button, clientX: x, clientY: y }) => {
    const id = (target as Element).closest<HTMLElement>('.cv-tab')?.dataset['key'];
    if (button !== 0 || id === undefined || canPoint()) return;
    drag = { id, x, y, moved: false, copies: false };
    hearing = new AbortController();
    const whileHeld = { signal: hearing.signal, capture: true };
    document.addEventListener('mousemove', moved, whileHeld);
    document.addEventListener('mouseup', letGo, whileHeld);
    document.addEventListener('keydown', keyed, whileHeld);
    document.addEventListener('keyup', keyed, whileHeld);
  });
}
