/** What lies under a point of the window. */
import type { Elements } from './elements.ts';
import type { Geometry } from './geometry.ts';
import type { GridState } from './types.ts';

export type GridSpot =
  | { readonly on: 'cell'; readonly row: number; readonly col: number }
  | { readonly on: 'col'; readonly col: number }
  | { readonly on: 'row'; readonly row: number }
  | { readonly on: 'corner' };

/** How near the block's outline a press takes hold of it, and how near its corner the fill handle has the press. */
export const EDGE = 4;
const HANDLE = 6;

export type Hits = ReturnType<typeof makeHits>;

export function makeHits(state: GridState, { host }: Elements, geometry: Geometry) {
  /** A point counted from where the cells start. */
  function inCells(clientX: number, clientY: number): { readonly x: number; readonly y: number } {
    const box = host.getBoundingClientRect();
    const { ox, oy, headW, headH } = geometry.room();
    return { x: clientX - box.left - ox - headW, y: clientY - box.top - oy - headH };
  }

  function spotAt(clientX: number, clientY: number): GridSpot | null {
    if (state.view === null) return null;
    const { headW, headH } = geometry.room();
    const { x, y } = inCells(clientX, clientY);
    // Past the headings lie the outline's margins.
    if (x < -headW || y < -headH) return null;
    if (x < 0 && y < 0) return { on: 'corner' };
    if (y < 0) return { on: 'col', col: geometry.colAtScreen(x) };
    if (x < 0) return { on: 'row', row: geometry.rowAtScreen(y) };
    return { on: 'cell', row: geometry.rowAtScreen(y), col: geometry.colAtScreen(x) };
  }

  /** On the drawn outline of the block, and not on its fill handle. */
  function onBlockEdge(clientX: number, clientY: number): boolean {
    for (const node of host.querySelectorAll('.g-sel')) {
      const { left, top, right, bottom, width, height } = node.getBoundingClientRect();
      if (width <= 0 || height <= 0) continue;
      const near = (at: number, line: number): boolean => Math.abs(at - line) <= EDGE;
      const within =
        clientX >= left - EDGE && clientX <= right + EDGE && clientY >= top - EDGE && clientY <= bottom + EDGE;
      const onLine = near(clientX, left) || near(clientX, right) || near(clientY, top) || near(clientY, bottom);
      const onHandle = Math.abs(clientX - right) <= HANDLE && Math.abs(clientY - bottom) <= HANDLE;
      if (within && onLine && !onHandle) return true;
    }
    return false;
  }

  return { inCells, spotAt, onBlockEdge };
}
