/** The window's parts: what the wheel does over them, a split's bars, and where a sheet opens scrolled. */
import { BAR, type GridScreen, px } from './elements.ts';
import type { GridModules } from './modules.ts';
import type { GridState } from './types.ts';

/** How near a line's end a split is on it: as near as a saved one is read back onto it. */
const ON_LINE = 8;
/** A bar let go this near the room's ends takes the split away. */
const AT_END = 4;

/** A notch of a wheel, in pixels; some wheels send less for theirs, and a touchpad never as much at once. */
const NOTCH = 100;
const LEAST_NOTCH = 50;
/** A zoom begun after so many milliseconds is another. */
const PAUSE = 400;

type LinesHeld = { readonly lines: number; readonly px: number | null };

/**
 * How many whole lines a first part of a size holds, and device pixels where it ends part way into the next. `endOf` is
 * the end of so many lines from the part's start, `most` how many there are.
 */
export function linesHeld(size: number, endOf: (lines: number) => number, most: number, dpr: number): LinesHeld {
  if (size <= 0) return { lines: 0, px: null };
  let n = 0;
  while (n < most && endOf(n + 1) <= size + 0.25) n++;
  const into = size - endOf(n);
  const line = n < most ? endOf(n + 1) - endOf(n) : 0;
  if (n === 0) return { lines: into > line / 2 ? 1 : 0, px: null };
  if (into <= ON_LINE) return { lines: n, px: null };
  if (line - into <= ON_LINE) return { lines: n + 1, px: null };
  return { lines: n, px: Math.round(size * dpr) };
}

/** How many whole lines end nearest a size; a tie keeps the fewer. */
export function nearestLines(size: number, endOf: (lines: number) => number, most: number): number {
  let nearest = 0;
  for (let k = 1; k <= most; k++) {
    if (Math.abs(endOf(k) - size) < Math.abs(endOf(nearest) - size)) nearest = k;
    if (endOf(k) > size) break;
  }
  return nearest;
}

type PartingTools = Pick<GridModules, 'elements' | 'geometry' | 'hits' | 'options' | 'schedule' | 'layoutPanes'> & {
  readonly screen: GridScreen;
};

export function makeParting(state: GridState, tools: PartingTools) {
  const { elements, screen, geometry, hits, options, schedule, layoutPanes } = tools;
  const { X, Y } = geometry;

  /** The lines of a first part, from where it is scrolled to. */
  function linesOf(axis: 'x' | 'y'): { readonly endOf: (lines: number) => number; readonly most: number } {
    const at = axis === 'x' ? X : Y;
    const count = axis === 'x' ? state.nCols : state.nRows;
    const first = axis === 'x' ? geometry.colAt(geometry.leadX()) : geometry.rowAt(geometry.leadY());
    return { endOf: lines => at(first + lines) - at(first), most: count - first + 1 };
  }

  function heldNow(axis: 'x' | 'y', size: number): number {
    const { endOf, most } = linesOf(axis);
    return size > 0 ? nearestLines(size, endOf, most) : 0;
  }

  function scrollToSaved(): void {
    const layout = state.view!.layout;
    const first = layout.scrolled.first ?? { row: 1, col: 1 };
    const { main } = layout.scrolled;
    const down = state.frozenRows > 0 || (state.split?.y ?? 0) > 0;
    const across = state.frozenCols > 0 || (state.split?.x ?? 0) > 0;
    const row = main !== null && down ? main.row : first.row;
    const col = main !== null && across ? main.col : first.col;
    screen.scrollTo(
      Math.max(0, X(Math.min(col, state.nCols)) - geometry.mainX0()),
      Math.max(0, Y(Math.min(row, state.nRows)) - geometry.mainY0()),
    );
  }

  // --- The wheel ----------------------------------------------------------------------------------------------------

  /** How far the wheel went since the last step of the zoom, in pixels, and when it moved last. */
  let travel = 0;
  let moved = Number.NEGATIVE_INFINITY;

  /** A wheel moves by notches, each a step; what a touchpad sends is added up to one. */
  function zoomTravel({ deltaY, deltaMode, timeStamp }: WheelEvent): 1 | -1 | 0 {
    if (deltaY * travel < 0 || timeStamp - moved > PAUSE) travel = 0;
    moved = timeStamp;
    travel += deltaY;
    const isNotch = deltaMode !== 0 || Math.abs(deltaY) >= LEAST_NOTCH;
    if (deltaY === 0 || (!isNotch && Math.abs(travel) < NOTCH)) return 0;
    travel = 0;
    return deltaY < 0 ? 1 : -1;
  }

  function wheel(event: WheelEvent): void {
    if (state.view === null) return;
    if (event.ctrlKey) {
      event.preventDefault();
      const way = zoomTravel(event);
      if (way !== 0) options.onZoomWheel?.(way);
      return;
    }
    const { scroller, leadDown, leadAcross } = elements;
    const target = event.target as Node;
    // Over a scrolling box the browser scrolls. Headings, first parts and things lie beside or over it.
    if ([scroller, leadDown.box, leadAcross.box].some(box => box.contains(target))) return;
    const unit = event.deltaMode === 1 ? 16 : event.deltaMode === 2 ? screen.height() : 1;
    let down = event.shiftKey ? 0 : event.deltaY * unit;
    let across = (event.shiftKey ? event.deltaY || event.deltaX : event.deltaX) * unit;
    if (down === 0 && across === 0) return;
    event.preventDefault();
    const { x, y } = hits.inCells(event.clientX, event.clientY);
    if (state.split !== null) {
      if (down !== 0 && y >= 0 && y < geometry.leadH()) {
        screen.leadDown.moveTo(screen.leadDown.position() + down);
        down = 0;
      }
      if (across !== 0 && x >= 0 && x < geometry.leadW()) {
        screen.leadAcross.moveTo(screen.leadAcross.position() + across);
        across = 0;
      }
      takeLead();
    }
    screen.scrollTo(across === 0 ? null : screen.scrollX() + across, down === 0 ? null : screen.scrollY() + down);
    schedule();
  }

  /** Keeps where a split's first parts are scrolled. */
  function takeLead(): void {
    if (state.split === null) return;
    const { x, y, sx, sy } = state.split;
    state.split = {
      ...state.split,
      sx: x > 0 ? screen.leadAcross.position() : sx,
      sy: y > 0 ? screen.leadDown.position() : sy,
    };
    schedule();
  }

  // --- The split's bars ---------------------------------------------------------------------------------------------

  function dragBar(axis: 'x' | 'y', event: MouseEvent): void {
    if (state.split === null || event.button !== 0) return;
    event.preventDefault();
    event.stopPropagation();
    const bar = axis === 'x' ? elements.barX : elements.barY;
    const host = elements.host.getBoundingClientRect();
    const follow = (moved: MouseEvent): void => {
      if (axis === 'x') bar.style.left = px(Math.max(state.outW, moved.clientX - host.left - BAR));
      else bar.style.top = px(Math.max(state.outH, moved.clientY - host.top - BAR));
    };
    const letGo = (last: MouseEvent): void => {
      window.removeEventListener('mousemove', follow);
      window.removeEventListener('mouseup', letGo);
      if (state.split === null) return;
      const place = hits.inCells(last.clientX, last.clientY)[axis];
      const room = axis === 'x' ? screen.width() + geometry.leadW() : screen.height() + geometry.leadH();
      const size = place <= AT_END || place >= room - AT_END ? 0 : place;
      const across = heldAt('x', axis === 'x' ? size : state.split.x);
      const down = heldAt('y', axis === 'y' ? size : state.split.y);
      if (options.onSplitMoved) {
        options.onSplitMoved({ cols: across.lines, x: across.px, rows: down.lines, y: down.px });
      } else {
        layoutPanes();
      }
    };
    window.addEventListener('mousemove', follow);
    window.addEventListener('mouseup', letGo);
  }

  function heldAt(axis: 'x' | 'y', size: number): LinesHeld {
    const { endOf, most } = linesOf(axis);
    return linesHeld(size, endOf, most, geometry.dpr());
  }

  function listen(): void {
    const { host, scroller, barX, barY, leadDown, leadAcross } = elements;
    host.addEventListener('wheel', wheel, { passive: false });
    scroller.addEventListener(
      'scroll',
      () => {
        const moved = [screen.across.heard(), screen.down.heard()].includes(true);
        if (moved) schedule();
      },
      { passive: true },
    );
    scroller.addEventListener('scrollend', () => {
      screen.across.settle();
      screen.down.settle();
    });
    for (const [box, part] of [
      [leadDown.box, screen.leadDown],
      [leadAcross.box, screen.leadAcross],
    ] as const) {
      box.addEventListener('scroll', () => part.heard() && takeLead(), { passive: true });
      box.addEventListener('scrollend', part.settle);
    }
    barX.addEventListener('mousedown', event => dragBar('x', event));
    barY.addEventListener('mousedown', event => dragBar('y', event));
  }

  return { heldNow, scrollToSaved, listen };
}
