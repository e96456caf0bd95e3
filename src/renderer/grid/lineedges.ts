/**
 * The edges of columns and rows in the headings: dragged to another size, or double-clicked to fit. Columns are sized in
 * whole characters, rows in the points of whole pixels.
 */
import { type Elements, px } from './elements.ts';
import { type Geometry, HEADER_H, HEADER_W } from './geometry.ts';
import type { Hits } from './hits.ts';
import type { GridOptions, GridState, LayoutFacts } from './types.ts';

const NEAR = 4;
/** In points. */
const HIGHEST = 409;

type Unit = NonNullable<LayoutFacts['widthUnit']>;

/** The whole characters that a width at 100% holds, and back. */
export const charsOf = (width: number, { digit, padding, dpr }: Unit): number =>
  Math.max(1, Math.min(255, Math.round((width * dpr - padding) / digit)));
export const pxOf = (chars: number, { digit, padding, dpr }: Unit): number => (chars * digit + padding) / dpr;

/** The points of a height at 100% on a screen's whole pixels. */
export const pointsOf = (height: number, dpr: number): number =>
  Math.min(HIGHEST, Math.round((Math.max(1, Math.round(height * dpr)) * 7200) / (96 * dpr)) / 100);

/** What differs between the edges of columns and those of rows. A size is counted in characters or in points. */
type Way = {
  readonly axis: 'col' | 'row';
  readonly head: HTMLElement;
  /** Its edges are on offer. */
  readonly sizes: () => boolean;
  readonly fits: () => boolean;
  readonly countOf: (length: number) => number;
  readonly lengthOf: (count: number) => number;
  readonly words: (count: number) => string;
  readonly sized: (line: number, count: number) => void;
  readonly fitted: (line: number) => void;
};

export function listenToEdges(
  state: GridState,
  elements: Elements,
  geometry: Geometry,
  hits: Hits,
  options: GridOptions,
): void {
  const { guide, guideLabel } = elements;
  const unit = (): Unit | null => state.view?.layout.widthUnit ?? null;

  const columns: Way = {
    axis: 'col',
    head: elements.colHead,
    sizes: () => unit() !== null && options.onResize !== undefined,
    fits: () => unit() !== null && options.onFit !== undefined,
    countOf: width => charsOf(width, unit()!),
    lengthOf: chars => pxOf(chars, unit()!),
    words: chars => `${chars} ${chars === 1 ? 'character' : 'characters'}`,
    sized: (col, chars) => options.onResize?.(col, chars),
    fitted: col => options.onFit?.(col),
  };
  const rows: Way = {
    axis: 'row',
    head: elements.rowHead,
    sizes: () => options.onResizeRow !== undefined,
    fits: () => options.onFitRow !== undefined,
    countOf: height => pointsOf(height, geometry.dpr()),
    lengthOf: points => (points * 4) / 3,
    words: points => `${points} points`,
    sized: (row, points) => options.onResizeRow?.(row, points),
    fitted: row => options.onFitRow?.(row),
  };

  function edgeAt({ axis, sizes, fits }: Way, { clientX, clientY }: MouseEvent): number | null {
    if (!state.view?.layout.headers || !(sizes() || fits())) return null;
    const { x, y } = hits.inCells(clientX, clientY);
    const [along, beside, head] = axis === 'col' ? [x, y, HEADER_H] : [y, x, HEADER_W];
    if (beside < -head || beside > 0 || along < 0) return null;
    const { colAt, rowAt, X, Y } = geometry;
    const lead = axis === 'col' ? geometry.leadW() : geometry.leadH();
    const [leadStart, mainStart] =
      axis === 'col' ? [geometry.leadX(), geometry.mainX()] : [geometry.leadY(), geometry.mainY()];
    const place = along < lead ? leadStart + along : mainStart + along - lead;
    const [lineAt, startOf] = axis === 'col' ? [colAt, X] : [rowAt, Y];
    const at = lineAt(place);
    // Just past an edge the line before it is meant; a hidden one has no edge.
    for (const line of [at, at - 1]) {
      const end = startOf(line + 1);
      if (line >= 1 && end > startOf(line) && Math.abs(end - place) <= NEAR) return line;
    }
    return null;
  }

  function showGuide({ axis, lengthOf, words }: Way): void {
    const { resizing } = state;
    guide.hidden = resizing === null;
    if (resizing === null) return;
    const { line, count } = resizing;
    const length = geometry.z(lengthOf(count));
    const across = axis === 'col';
    guide.classList.toggle('g-resize-row', !across);
    guide.style.left = px(state.outW + (across ? HEADER_W + geometry.screenX(line) + length - 1 : 0));
    guide.style.top = px(state.outH + (across ? 0 : HEADER_H + geometry.screenY(line) + length - 1));
    guide.dataset[across ? 'chars' : 'points'] = String(count);
    guideLabel.textContent = words(count);
  }

  const pointer = ({ axis }: Way, { clientX, clientY }: MouseEvent): number => (axis === 'col' ? clientX : clientY);

  for (const way of [columns, rows]) {
    const { axis, head, countOf } = way;
    const [startOf, lineEnd] =
      axis === 'col'
        ? [geometry.X, (col: number) => geometry.X(col + 1)]
        : [geometry.Y, (row: number) => geometry.Y(row + 1)];
    head.addEventListener('mousemove', event => {
      if (state.resizing === null) head.classList.toggle('g-over-edge', edgeAt(way, event) !== null);
    });
    head.addEventListener('mousedown', event => {
      const line = event.button === 0 && way.sizes() ? edgeAt(way, event) : null;
      if (line === null) return;
      event.preventDefault();
      event.stopPropagation();
      const length = (lineEnd(line) - startOf(line)) / state.zoom;
      state.resizing = { axis, line, start: pointer(way, event), length, count: countOf(length) };
      showGuide(way);
    });
    head.addEventListener('dblclick', event => {
      const line = way.fits() ? edgeAt(way, event) : null;
      if (line === null) return;
      event.preventDefault();
      event.stopPropagation();
      way.fitted(line);
    });
    const letGo = (): void => {
      const { resizing } = state;
      if (resizing?.axis !== axis) return;
      state.resizing = null;
      showGuide(way);
      if (way.sizes() && resizing.count !== countOf(resizing.length)) way.sized(resizing.line, resizing.count);
    };
    window.addEventListener('mousemove', event => {
      const { resizing } = state;
      if (resizing?.axis !== axis || !way.sizes()) return;
      // Let go where the page did not hear of it.
      if (event.buttons === 0) {
        letGo();
        return;
      }
      const count = countOf(resizing.length + (pointer(way, event) - resizing.start) / state.zoom);
      if (count === resizing.count) return;
      resizing.count = count;
      showGuide(way);
    });
    window.addEventListener('mouseup', letGo);
  }
}
