/** A column's right edge in the headings: dragged to whole characters, or double-clicked to fit. */
import { type Elements, px } from './elements.ts';
import { type Geometry, HEADER_H, HEADER_W } from './geometry.ts';
import type { Hits } from './hits.ts';
import type { GridOptions, GridState, LayoutFacts } from './types.ts';

/**
 * In zoomed pixels, as column places are, so the reach on screen is the same at every zoom.
 */
const NEAR = 4;

type Unit = NonNullable<LayoutFacts['widthUnit']>;

/** The whole characters that a width at 100% holds, and back. */
export const charsOf = (width: number, { digit, padding, dpr }: Unit): number =>
  Math.max(1, Math.min(255, Math.round((width * dpr - padding) / digit)));
/**
 * The text width is counted in device pixels. With digit 7, padding 5 and dpr 1, 10 characters
 * give 75 pixels; a width of 78 rounds back to 10, so the trip from pixels and back can change a
 * width.
 */
export const pxOf = (chars: number, { digit, padding, dpr }: Unit): number => (chars * digit + padding) / dpr;

export function listenToEdges(
  state: GridState,
  elements: Elements,
  geometry: Geometry,
  hits: Hits,
  options: GridOptions,
): void {
  const { colHead, guide, guideLabel } = elements;
  const unit = (): Unit | null => state.view?.layout.widthUnit ?? null;

  function edgeAt(clientX: number, clientY: number): { readonly col: number; readonly ax: number } | null {
    if (unit() === null || !state.view?.layout.headers || !(options.onResize || options.onFit)) return null;
    const { x, y } = hits.inCells(clientX, clientY);
    if (y < -HEADER_H || y > 0 || x < 0) return null;
    const lead = geometry.leadW();
    // Headings up to the lead's width show columns from leadX, the rest from mainX: with a lead of
    // 100, x = 130 lies 30 past mainX.
    const ax = x < lead ? geometry.leadX() + x : geometry.mainX() + x - lead;
    const at = geometry.colAt(ax);
    // Just right of an edge the column before it is meant; a hidden one has no edge.
    for (const col of [at, at - 1]) {
      const end = geometry.X(col + 1);
      // If column 10 starts at 640, a pointer at 642 fails for column 10 but is 2 from the end of
      // column 9, which is returned.
      if (col >= 1 && end > geometry.X(col) && Math.abs(end - ax) <= NEAR) return { col, ax };
    }
    return null;
  }

  function showGuide(): void {
    const { resizing } = state;
    guide.hidden = resizing === null;
    if (resizing === null) return;
    const { col, chars } = resizing;
    // The unit is there: a drag starts only where edgeAt found one, and moves without one return
    // before drawing.
    const width = geometry.z(pxOf(chars, unit()!));
    guide.style.left = px(state.outW + HEADER_W + geometry.screenX(col) + width - 1);
    guide.style.top = px(state.outH);
    guide.dataset['chars'] = String(chars);
    guideLabel.textContent = `${chars} ${chars === 1 ? 'character' : 'characters'}`;
  }

  colHead.addEventListener('mousemove', event => {
    if (state.resizing === null) {
      colHead.classList.toggle('g-over-edge', edgeAt(event.clientX, event.clientY) !== null);
    }
  });
  colHead.addEventListener('mousedown', event => {
    const edge = event.button === 0 && options.onResize ? edgeAt(event.clientX, event.clientY) : null;
    if (edge === null) return;
    event.preventDefault();
    event.stopPropagation();
    // Taken back to 100%, which charsOf expects: 150 pixels at zoom 2 count as 75.
    const width = (geometry.X(edge.col + 1) - geometry.X(edge.col)) / state.zoom;
    state.resizing = { col: edge.col, startX: event.clientX, width, chars: charsOf(width, unit()!) };
    showGuide();
  });
  colHead.addEventListener('dblclick', event => {
    const edge = options.onFit ? edgeAt(event.clientX, event.clientY) : null;
    if (edge === null) return;
    event.preventDefault();
    event.stopPropagation();
    options.onFit!(edge.col);
  });
  window.addEventListener('mousemove', event => {
    const { resizing } = state;
    const measured = unit();
    if (resizing === null || measured === null) return;
    // Reckoned from the starting width and the whole way moved, so rounding does not add up from
    // step to step.
    const chars = charsOf(resizing.width + (event.clientX - resizing.startX) / state.zoom, measured);
    if (chars === resizing.chars) return;
    resizing.chars = chars;
    showGuide();
  });
  window.addEventListener('mouseup', () => {
    const { resizing } = state;
    if (resizing === null) return;
    const measured = unit();
    // Cleared first, so that showGuide hides the guide and onResize finds no drag under way.
    state.resizing = null;
    showGuide();
    // Compared in characters, so a press without a move, or one dragged back, leaves a width
    // between two whole counts as it was.
    if (measured !== null && resizing.chars !== charsOf(resizing.width, measured)) {
      options.onResize?.(resizing.col, resizing.chars);
    }
  });
}
