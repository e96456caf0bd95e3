/** One printed page in place of the window: its own rows and columns, under the titles that each page repeats. */
import { BLOCK } from './cellblocks.ts';
import type { GridModules } from './modules.ts';
import type { Grid, GridState } from './types.ts';

/** A page whose rows never come is drawn with what came after so many looks for them, this far apart. */
const LOOKS = 201;
const PAUSE = 15;

type PageTools = Pick<GridModules, 'elements' | 'screen' | 'geometry' | 'rows' | 'things'> & {
  readonly draw: () => void;
  readonly show: Grid['show'];
};

const count = (lines: readonly [number, number] | null): number => (lines === null ? 0 : lines[1] - lines[0] + 1);

export function makePrintedPage(state: GridState, tools: PageTools): Grid['showPage'] {
  const { elements, screen, geometry, rows, things, draw, show } = tools;
  const { host } = elements;

  return async (view, sources, page) => {
    host.classList.add('g-page');
    state.page = page;
    state.textScale = (page.scale ?? 100) / 100;
    const { rows: own, cols, titleRows, titleCols } = page;
    const frozen =
      titleRows === null && titleCols === null
        ? null
        : {
            rows: count(titleRows),
            cols: count(titleCols),
            first: { row: titleRows?.[0] ?? own[0], col: titleCols?.[0] ?? cols[0] },
          };
    const layout = {
      ...view.layout,
      frozen,
      split: null,
      // However little is left of the sheet past its first cell, the page begins with that.
      scrolled: { first: null, main: { row: own[0], col: cols[0] } },
      headers: (page.headings?.height ?? 0) > 0,
      zoom: 100,
      maxRow: Math.max(view.layout.maxRow, own[1]),
      maxCol: Math.max(view.layout.maxCol, cols[1]),
    };
    show({ ...view, layout }, sources);
    screen.scrollTo(geometry.X(cols[0]) - geometry.mainX0(), geometry.Y(own[0]) - geometry.mainY0());
    // Asked for before anything is drawn: a page is to be drawn once.
    rows.need(own[0], own[1] + 1);
    if (titleRows !== null) rows.need(titleRows[0], titleRows[1]);
    for (let looked = 1; ; looked++) {
      await new Promise(resolve => setTimeout(resolve, looked === 1 ? 0 : PAUSE));
      if (looked === 1 || state.raf !== 0) draw();
      const here = [...state.pending.keys()].every(block => state.rows.has(block * BLOCK + 1));
      if ((here || looked >= LOOKS) && !things.waiting()) break;
      // It was closed, and its last pictures may never come.
      if (!host.isConnected) return;
    }
    // A picture that its browser has not read yet would be missing on paper; one that cannot be read is left out.
    const images = Array.from(host.querySelectorAll('img'));
    await Promise.all(images.map(image => image.decode().catch(() => image.remove())));
    cancelAnimationFrame(state.raf);
    state.raf = 0;
  };
}
