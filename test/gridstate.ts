/** The grid's state and geometry over a made layout and a window of a given size, without a page. */
import type { LayoutFacts } from '../src/bridge/types.ts';
import { makeGeometry, type Screen } from '../src/renderer/grid/geometry.ts';
import { makeSelection } from '../src/renderer/grid/selection.ts';
import { GridState } from '../src/renderer/grid/state.ts';
import type { GridOptions, GridView } from '../src/renderer/grid/types.ts';
import { filledSheet } from './gridsheets.ts';

export type MadeWindow = { readonly width?: number; readonly height?: number; readonly dpr?: number };

/** Lines of 64 by 20 pixels, used to row 10 and column 10 where the layout does not say otherwise. */
export const viewOf = (layout: Partial<LayoutFacts> = {}, view: Partial<GridView> = {}): GridView => ({
  ...filledSheet({ rows: 10, cols: 10, layout, cell: () => null }).view,
  ...view,
});

export function gridState(view: GridView, { width = 640, height = 600, dpr = 1 }: MadeWindow = {}) {
  const state = new GridState();
  const scrolled = { x: 0, y: 0 };
  const screen: Screen = {
    dpr: () => dpr,
    hostWidth: () => width,
    hostHeight: () => height,
    width: () => width,
    height: () => height,
    scrollX: () => scrolled.x,
    scrollY: () => scrolled.y,
    scrollTo(x, y) {
      scrolled.x = x ?? scrolled.x;
      scrolled.y = y ?? scrolled.y;
    },
  };
  const geometry = makeGeometry(state, screen);
  state.view = view;
  geometry.geometry(view);
  return { state, screen, geometry, scrolled };
}

export function selectionOver(view: GridView, options: GridOptions = {}, window?: MadeWindow) {
  const made = gridState(view, window);
  const { state, screen, geometry } = made;
  const selecting = makeSelection(state, {
    geometry,
    screen,
    options,
    schedule() {},
    layoutPanes() {},
    letThingGo() {},
  });
  return { ...made, selecting };
}
