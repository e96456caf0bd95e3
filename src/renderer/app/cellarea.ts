/** Where cells are on screen, for what the page lays over or beside them. */
import type { Box } from '../grid/types.ts';
import { $ } from './elements.ts';
import { gridNow } from './sheetgrid.ts';

/** The part of the sheet area that shows cells: without headings and scrollbars, in the area's own pixels. */
export function cellsArea() {
  const area = $('book-body').getBoundingClientRect();
  const scroller = $('grid').querySelector('.g-scroll')!;
  const { left, top } = scroller.getBoundingClientRect();
  const [x, y] = [left - area.left, top - area.top];
  return { left: x, top: y, right: x + scroller.clientWidth, bottom: y + scroller.clientHeight };
}

/** Whether a cell's first corner, and a few pixels of it, can be seen; never those of a hidden row or column. */
export function inSight({ left, top, width, height }: Box): boolean {
  if (width === 0 || height === 0) return false;
  const area = cellsArea();
  return left >= area.left - 1 && top >= area.top - 1 && left < area.right - 8 && top < area.bottom - 8;
}

/** The chosen cell's place in the sheet area; null while it is out of sight. */
export function chosenBox(): Box | null {
  const grid = gridNow();
  if (grid === null) return null;
  const { row, col } = grid.selected();
  const box = grid.cellBox(row, col);
  return box && inSight(box) ? box : null;
}

/** The place in the window of what shows of the chosen block; null where nothing of it does. */
export function chosenInWindow() {
  const grid = gridNow();
  if (grid === null) return null;
  const { top, left, bottom, right } = grid.range();
  const [first, last] = [grid.cellBox(top, left), grid.cellBox(bottom, right)];
  if (!first || !last) return null;
  const area = cellsArea();
  const [x, y] = [Math.max(area.left, first.left), Math.max(area.top, first.top)];
  const width = Math.min(area.right, last.left + last.width) - x;
  const height = Math.min(area.bottom, last.top + last.height) - y;
  return width > 0 && height > 0 ? inWindow({ left: x, top: y, width, height }) : null;
}

/** From the window's edges. */
const EDGE = 8;

/**
 * Puts something that floats under a box in the window's pixels, or over it where the window ends too soon. What fits
 * neither way lies over the box, whole.
 */
export function placeUnder(
  element: HTMLElement,
  { left, top, bottom }: Pick<DOMRect, 'left' | 'top' | 'bottom'>,
  gap = 2,
): void {
  const { offsetWidth: width, offsetHeight: height } = element;
  // The menu bar stands over the page.
  const highest = document.body.getBoundingClientRect().top + EDGE;
  const lowest = window.innerHeight - EDGE - height;
  const [under, over] = [bottom + gap, top - gap - height];
  const place = under <= lowest ? under : over >= highest ? over : lowest;
  element.style.left = `${Math.round(Math.max(0, Math.min(left, window.innerWidth - width - EDGE)))}px`;
  element.style.top = `${Math.round(Math.max(highest, place))}px`;
}

/** A place in the sheet area as one in the window. */
export function inWindow({ left, top, width, height }: Box) {
  const area = $('book-body').getBoundingClientRect();
  const [x, y] = [area.left + left, area.top + top];
  return { left: x, top: y, right: x + width, bottom: y + height, width, height };
}
