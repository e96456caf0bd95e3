/** One draw pass: what each part of the window shows, the rows it lacks, and everything on screen drawn from the state. */

import { BLOCK, firstFrom } from './cellblocks.ts';
import { emptyPane, type PaneView } from './cells.ts';
import type { Part, Parts } from './heads.ts';
import type { GridModules } from './modules.ts';
import type { GridState, VisibleCells } from './types.ts';

/** How many columns left of the first on screen are drawn too, for texts that run in from there. */
const BEFORE = 4;

/** The most cells that get a box of their own; past them, and on paper, plain cells are drawn a row at a time. */
const MOST_BOXES = 2_900;
/** Below this zoom texts cannot be read, and more than so many of them are drawn as strokes. */
const UNREADABLE = 0.3;
const MOST_TEXTS = 3_000;

type DrawTools = Pick<GridModules, 'geometry' | 'screen' | 'rows' | 'cells' | 'heads'> & {
  readonly panes: { readonly [part in keyof Parts]: PaneView };
  readonly drawn: (visible: VisibleCells, parts: Parts) => void;
};

export function makeDraw(state: GridState, tools: DrawTools) {
  const { geometry, screen, rows, cells, heads, panes } = tools;

  function partsNow(): Parts {
    const { colAt, rowAt } = geometry;
    const span = (at: (px: number) => number, from: number, size: number, most: number): readonly [number, number] => [
      at(from),
      Math.min(at(from + size) + 1, most),
    ];
    const leadW = geometry.leadW();
    const leadH = geometry.leadH();
    const mainX = geometry.mainX();
    const mainY = geometry.mainY();
    const [c0, c1] = span(colAt, mainX, screen.width(), state.nCols);
    const [r0, r1] = span(rowAt, mainY, screen.height(), state.nRows);
    const main = { r0, r1, c0, c1, ox: mainX, oy: mainY };
    const lastPinnedCol = state.frozenCols > 0 ? state.pinLeft + state.frozenCols - 1 : state.nCols;
    const lastPinnedRow = state.frozenRows > 0 ? state.pinTop + state.frozenRows - 1 : state.nRows;
    const leadX = geometry.leadX();
    const leadY = geometry.leadY();
    const across = leadW > 0 ? span(colAt, leadX, leadW, lastPinnedCol) : null;
    const down = leadH > 0 ? span(rowAt, leadY, leadH, lastPinnedRow) : null;
    return {
      main,
      top: down && { ...main, r0: down[0], r1: down[1], oy: leadY },
      left: across && { ...main, c0: across[0], c1: across[1], ox: leadX },
      corner: across && down && { r0: down[0], r1: down[1], c0: across[0], c1: across[1], ox: leadX, oy: leadY },
    };
  }

  /** What the strokes were decided for: they stay until the zoom or the sheet changes. */
  let strokes: GridState['view'] = null;
  function tiny({ r0, r1, c0, c1 }: Part): boolean {
    if (state.zoom >= UNREADABLE) return false;
    if (strokes === state.view) return true;
    let texts = 0;
    for (let row = r0; row <= r1 && texts <= MOST_TEXTS; row++) {
      const loaded = rows.cellsOfRow(row);
      if (loaded !== null) texts += firstFrom(loaded, c1 + 1) - firstFrom(loaded, c0);
    }
    if (texts > MOST_TEXTS) strokes = state.view;
    return texts > MOST_TEXTS;
  }

  /** The first row on screen when it was last drawn. */
  let lastFirst = 0;
  /** While a person scrolls, rows are fetched before they come into sight, where they would be drawn twice: empty first. */
  function needAhead({ r0, r1 }: Part): void {
    const moved = r0 - lastFirst;
    lastFirst = r0;
    if (moved === 0 || Math.abs(moved) > BLOCK) return;
    const ahead = moved > 0 ? Math.min(r1 + BLOCK, state.nRows) : Math.max(r0 - BLOCK, 1);
    if (rows.cellsOfRow(ahead) === null) rows.need(ahead, ahead);
  }

  function draw(): void {
    state.raf = 0;
    if (state.view === null) return;
    const parts = partsNow();
    const { main, top } = parts;
    rows.need(main.r0, main.r1);
    if (top !== null) rows.need(top.r0, top.r1);
    for (const area of state.merges) {
      if (area.top < main.r0 && area.bottom >= main.r0) rows.need(area.top, area.top);
    }
    needAhead(main);

    const firstOwn = state.frozenCols > 0 ? state.pinLeft + state.frozenCols : 1;
    const firstPinned = state.frozenCols > 0 ? state.pinLeft : 1;
    let shown = 0;
    for (const part of Object.values(parts)) {
      if (part === null) continue;
      shown += geometry.rowsShown(part.r0, part.r1).length * (geometry.colsShown(part.c0, part.c1).length + BEFORE);
    }
    const isMuch = shown > MOST_BOXES;
    cells.drawPlainly(isMuch || state.page !== null, isMuch && state.page === null && tiny(main));
    const pane = (name: keyof Parts, floor: number): void => {
      const part: Part | null = parts[name];
      if (part === null) {
        emptyPane(panes[name]);
        return;
      }
      const { r0, r1, c0, c1, ox, oy } = part;
      cells.drawPane(panes[name], r0, r1, Math.max(floor, c0 - BEFORE), c1, ox, oy, name);
    };
    pane('main', firstOwn);
    pane('top', firstOwn);
    pane('left', firstPinned);
    pane('corner', firstPinned);
    heads.drawHeads(parts);
    heads.drawOutline(parts);
    tools.drawn({ r0: main.r0, r1: main.r1, c0: main.c0, c1: main.c1 }, parts);
  }

  return { draw, partsNow };
}
