/** Column letters, row numbers, and the outline's bundles in the margins beside them. */

import { colName } from '../../bridge/cellref.ts';
import { type Elements, el, fill, px } from './elements.ts';
import { type Geometry, HEADER_W, headSize, MAX_COL, MAX_ROW, OUT_LEVEL } from './geometry.ts';
import type { Area, GridOptions, GridState } from './types.ts';

/** What one part of the window shows, and the place of the sheet at its corner. */
export type Part = {
  readonly r0: number;
  readonly r1: number;
  readonly c0: number;
  readonly c1: number;
  /**
   * ox and oy are on the same pixel scale as X and Y: with ox at 250, a column whose X is 300 gets
   * its heading 50 pixels from the left edge of the strip.
   */
  readonly ox: number;
  readonly oy: number;
};
export type Parts = {
  readonly main: Part;
  /**
   * A null part still goes through drawHeads, which then leaves the strip belonging to it empty.
   */
  readonly top: Part | null;
  readonly left: Part | null;
  readonly corner: Part | null;
};

/** A strip's headings by their lines. */
type DrawnHeads = {
  /**
   * A change of look makes the stored nodes unusable, while a change of place alone lets them be
   * kept and shifted.
   */
  readonly look: string;
  readonly place: string;
  readonly nodes: ReadonlyMap<number, HTMLElement>;
};

const BUTTON = 12;

export function makeHeads(state: GridState, elements: Elements, geometry: Geometry, range: () => Area) {
  const { X, Y } = geometry;
  /**
   * What each strip of headings was drawn for: scrolled one way, the other stays. Headings that look the same are moved.
   */
  let drawnFor = new Map<HTMLElement, DrawnHeads>();
  // After this the next drawHeads builds every heading anew. The next drawOutline redraws too,
  // since an empty list can't match main.ox, which is a number.
  const forget = (): void => {
    drawnFor = new Map();
    outlineFor = [];
  };

  // state.view must be set before this is called. With headings turned off it returns early and
  // leaves the strips as they are.
  function drawHeads({ main, top, left }: Parts): void {
    if (!state.view!.layout.headers) return;
    const block = range();
    // A block that runs through all rows is a selection of whole columns, so it is the column
    // headings that get the stronger mark; everyCol does the same for row headings.
    const everyRow = block.top === 1 && block.bottom === MAX_ROW;
    const everyCol = block.left === 1 && block.right === MAX_COL;
    const head = (cls: string, words: string, on: boolean, whole: boolean): HTMLElement => {
      const node = el('div', on ? (whole ? `${cls} g-head-on g-head-whole` : `${cls} g-head-on`) : cls);
      node.textContent = words;
      return node;
    };
    const column = (c: number): HTMLElement => {
      const node = head('g-head', colName(c), c >= block.left && c <= block.right, everyRow);
      node.style.width = px(X(c + 1) - X(c));
      return node;
    };
    // Reads leastRow, which is assigned further down. That works because strip, the only caller,
    // runs after the assignment.
    const row = (r: number): HTMLElement => {
      const height = Y(r + 1) - Y(r);
      const words = height < leastRow ? '' : String(r);
      const node = head('g-head g-rowhead-cell', words, r >= block.top && r <= block.bottom, everyCol);
      node.style.height = px(height);
      return node;
    };
    // In a lower row a number would be sliced, and run into the next.
    const leastRow = headSize(state) * (11 / 12);
    // The block is part of the look, so moving the selection rebuilds the headings and their marks
    // are never carried over stale.
    const look = [state.drawn, ...Object.values(block)].join();
    const strip = (holder: HTMLElement, part: Part | null, across: boolean): void => {
      const place = part === null ? '' : (across ? [part.c0, part.c1, part.ox] : [part.r0, part.r1, part.oy]).join();
      const before = drawnFor.get(holder);
      const known = before?.look === look ? before : null;
      // Neither look nor place has changed, so the strip's elements stay untouched. Scrolling
      // sideways alters only ox and the columns, and the row strips stop here.
      if (known?.place === place) return;
      const nodes = new Map<number, HTMLElement>();
      if (part !== null) {
        const lines = across ? geometry.colsShown(part.c0, part.c1) : geometry.rowsShown(part.r0, part.r1);
        for (const line of lines) {
          // A line still in view keeps its element; one that has just come into view gets a new
          // one.
          const node = known?.nodes.get(line) ?? (across ? column(line) : row(line));
          // Set on kept nodes as well, because their offset from the corner changes with every
          // scroll.
          if (across) node.style.left = px(X(line) - part.ox);
          else node.style.top = px(Y(line) - part.oy);
          nodes.set(line, node);
        }
      }
      // Only the lines of this pass are stored, so headings that scrolled out of view are let go.
      drawnFor.set(holder, { look, place, nodes });
      fill(holder, [...nodes.values()]);
    };
    strip(elements.colLead, left, true);
    strip(elements.colMain, main, true);
    strip(elements.rowLead, top, false);
    strip(elements.rowMain, main, false);
  }

  // The tabIndex of -1 keeps these buttons out of the Tab order. What is put in data is read back
  // from the dataset by listenToMargins.
  function button(cls: string, words: string, title: string, data: Readonly<Record<string, string>>): HTMLElement {
    const node = el('button', cls);
    node.type = 'button';
    node.tabIndex = -1;
    node.textContent = words;
    node.title = title;
    Object.assign(node.dataset, data);
    return node;
  }

  function drawLevels(axis: 'row' | 'col', box: HTMLElement): void {
    const side = axis === 'row' ? state.outline?.rows : state.outline?.cols;
    const nodes: HTMLElement[] = [];
    // There is one button more than the depth: an outline two levels deep gets 1, 2 and 3. Without
    // an outline the loop doesn't run and the box is emptied.
    for (let level = 1; side && side.depth > 0 && level <= side.depth + 1; level++) {
      const node = button('g-out-level', String(level), `Show level ${level}`, { axis, level: String(level) });
      // Row levels stand side by side, column levels one below the other, each a further OUT_LEVEL
      // along.
      const along = px((level - 1) * OUT_LEVEL + 2);
      node.style.left = axis === 'row' ? along : px(Math.round((HEADER_W - BUTTON) / 2));
      node.style.top = axis === 'row' ? px(4) : along;
      nodes.push(node);
    }
    box.replaceChildren(...nodes);
  }

  function drawBundles(axis: 'row' | 'col', margin: HTMLElement): void {
    const rows = axis === 'row';
    const side = rows ? state.outline?.rows : state.outline?.cols;
    const nodes: HTMLElement[] = [];
    const screenAt = rows ? geometry.screenY : geometry.screenX;
    const lengthOf = (line: number): number => (rows ? Y(line + 1) - Y(line) : X(line + 1) - X(line));
    // A height of "400px" gives 400. An unset size parses to NaN and falls back to infinity, so
    // nothing is then cut off at the far end.
    const room = Number.parseFloat(rows ? margin.style.height : margin.style.width) || Number.POSITIVE_INFINITY;
    for (const { lo, hi, level, summary, closed, summaryHidden } of side?.groups ?? []) {
      const across = (level - 1) * OUT_LEVEL + Math.round(OUT_LEVEL / 2) + 1;
      const start = screenAt(lo);
      const end = screenAt(hi) + lengthOf(hi);
      const at = summary === null ? null : screenAt(summary);
      // The summary line may lie before or after its bundle, so the stretch tested for visibility
      // is widened to take in both.
      const from = Math.min(start, at ?? start);
      const to = Math.max(end, at === null ? end : at + lengthOf(summary!));
      if (to <= 0 || from >= room) continue;
      if (!closed && end > start) {
        const line = el('div', 'g-out-line');
        // Bundles of a million lines are drawn only where they show.
        const first = Math.max(start, -OUT_LEVEL);
        // Were OUT_LEVEL 16 and room 400, a bundle from -5000 to 300 would start at -16 and be 316
        // long. The overhang keeps the cut ends out of sight.
        const length = Math.max(0, Math.min(end, room + OUT_LEVEL) - first);
        line.style[rows ? 'left' : 'top'] = px(across);
        line.style[rows ? 'top' : 'left'] = px(first);
        line.style[rows ? 'height' : 'width'] = px(length);
        nodes.push(line);
      }
      // The button sits on the summary line, so a bundle whose summary is missing, hidden or of no
      // size gets none.
      if (at !== null && !summaryHidden && lengthOf(summary!) > 0) {
        const node = button('g-out-btn', closed ? '+' : '−', closed ? 'Open this bundle' : 'Fold this bundle away', {
          axis,
          how: closed ? 'open' : 'close',
          at: String(summary),
        });
        // Centred on the summary line: at 100 with a length of 20, the button starts at 110 - 6 =
        // 104.
        const along = px(Math.round(at + lengthOf(summary!) / 2) - BUTTON / 2);
        node.style[rows ? 'top' : 'left'] = along;
        node.style[rows ? 'left' : 'top'] = px(across - BUTTON / 2);
        nodes.push(node);
      }
    }
    margin.replaceChildren(...nodes);
  }

  let outlineFor: readonly unknown[] = [];
  function drawOutline({ main, top, left }: Parts): void {
    // Drawn only when it differs: a button that goes between press and release is never clicked.
    const now = [state.outline, state.drawn, main.ox, main.oy, left?.ox, top?.oy, geometry.leadW(), geometry.leadH()];
    // The outline is compared by identity, so one altered in place is noticed only if another
    // value in the list changes too.
    if (now.every((value, i) => value === outlineFor[i])) return;
    outlineFor = now;
    drawLevels('row', elements.rowLevels);
    drawLevels('col', elements.colLevels);
    drawBundles('row', elements.rowOut);
    drawBundles('col', elements.colOut);
  }

  return { drawHeads, drawOutline, forget };
}

/** The margins keep their presses to themselves; a button's click goes to the page. */
export function listenToMargins(elements: Elements, options: GridOptions): void {
  for (const margin of [elements.rowOut, elements.colOut, elements.rowLevels, elements.colLevels]) {
    // Stopping the press here keeps it from handlers further out, and preventing the default keeps
    // focus where it was.
    margin.addEventListener('mousedown', event => {
      event.stopPropagation();
      event.preventDefault();
    });
    margin.addEventListener('click', event => {
      // A click on the bare margin finds no button and is left to bubble on, as is any click when
      // onOutline isn't given.
      const pressed = (event.target as Element).closest<HTMLElement>('.g-out-btn, .g-out-level');
      if (pressed === null || !options.onOutline) return;
      event.stopPropagation();
      const { axis, how, at, level } = pressed.dataset;
      const way = axis === 'col' ? 'col' : 'row';
      // Only level buttons carry a level, so its presence tells the two kinds apart. Dataset
      // values are strings, hence the conversion back to numbers.
      if (level !== undefined) options.onOutline({ axis: way, how: 'levels', level: Number(level) });
      else options.onOutline({ axis: way, how: how === 'open' ? 'open' : 'close', at: Number(at) });
    });
  }
}
