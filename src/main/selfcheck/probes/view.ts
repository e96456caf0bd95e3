/** What the walk over how a sheet is seen reads of the page. The rules are those of index.ts. */
import { type PageReading, probe } from './index.ts';

/**
 * Those measured by READ_VIEW count from the grid's top left corner, not the window's. The bars
 * are passed on with the numbers the grid gives.
 */
type PlacedBox = { readonly left: number; readonly top: number; readonly width: number; readonly height: number };

export type ViewReading = PageReading & {
  readonly parts: {
    readonly pinned: { readonly rows: number; readonly cols: number; readonly top: number; readonly left: number };
    /**
     * Null when the grid reports no split.
     */
    readonly split: { readonly x: number; readonly y: number; readonly sx: number; readonly sy: number } | null;
    /**
     * Either bar can be null by itself.
     */
    readonly bars: { readonly x: PlacedBox | null; readonly y: PlacedBox | null };
    /** In per cent. */
    readonly zoom: number;
    readonly gridlines: boolean;
    readonly headings: boolean;
  };
  /**
   * The words of the zoom box as shown, to hold against the number in `parts.zoom`; null while the
   * box is hidden.
   */
  readonly zoomShown: string | null;
  /**
   * Left edges count from the grid's: a head at 140 in a grid at 20 gives 120.
   */
  readonly colHeads: readonly { readonly text: string; readonly left: number; readonly width: number }[];
  readonly rowHeads: readonly { readonly text: string; readonly top: number; readonly height: number }[];
  /**
   * False only when the strip's own computed display is "none". The strip must be in the page
   * either way, because its style is read without a check.
   */
  readonly rowHeadShown: boolean;
  readonly colHeadShown: boolean;
  /**
   * The computed style of the right border of the first cell in the main pane, or null when no
   * cell is drawn there.
   */
  readonly cellLine: string | null;
  readonly mainPane: PlacedBox | null;
  readonly sel: { readonly row: number; readonly col: number; readonly ref: string };
  readonly tabs: readonly {
    readonly name: string;
    readonly painted: boolean;
    readonly bg: string;
    /**
     * The tab's computed box shadow, which is "none" when it has none.
     */
    readonly band: string;
  }[];
  /**
   * Null while the tab menu is hidden. An open menu without a palette gives zero counts and a
   * false `none`.
   */
  readonly palette: { readonly swatches: number; readonly standard: number; readonly none: boolean } | null;
  readonly sheet: number;
};

/**
 * The bars are taken out of the grid's answer and copied number by number, so that just these four
 * fields of each are passed on; the other parts go through as they are. A grid must already be
 * there.
 */
export const READ_VIEW = probe(`
  const from = grid.getBoundingClientRect();
  const boxOf = element => {
    const box = element?.getBoundingClientRect();
    return box ? { left: box.left - from.left, top: box.top - from.top, width: box.width, height: box.height } : null;
  };
  const strip = name => style(grid.querySelector(name)).display !== 'none';
  const cell = grid.querySelector('.g-main .g-cell[data-ref]');
  const menu = $('tab-menu');
  const { bars, ...parts } = hook.grid.partsDrawn();
  const plain = bar => bar && { left: bar.left, top: bar.top, width: bar.width, height: bar.height };
  return {
    ...common(),
    parts: { ...parts, bars: { x: plain(bars.x), y: plain(bars.y) } },
    zoomShown: $('zoom-box').hidden ? null : text('zoom-value'),
    colHeads: heads('col').map(head => ({ text: head.textContent, left: boxOf(head).left, width: boxOf(head).width })),
    rowHeads: heads('row').map(head => ({ text: head.textContent, top: boxOf(head).top, height: boxOf(head).height })),
    rowHeadShown: strip('.g-rowhead'),
    colHeadShown: strip('.g-colhead'),
    cellLine: cell && style(cell).borderRightStyle,
    cellBox: boxOf(cell),
    mainPane: boxOf(grid.querySelector('.g-main')),
    topPane: boxOf(grid.querySelector('.g-top')),
    sel: hook.grid.selected(),
    tabs: all('.cv-tab[data-index]', $('sheet-tabs')).map(tab => ({
      name: tab.textContent,
      painted: tab.classList.contains('cv-tab-painted'),
      on: tab.classList.contains('cv-tab-on'),
      bg: style(tab).backgroundColor,
      fg: style(tab).color,
      band: style(tab).boxShadow,
    })),
    palette: menu.hidden ? null : {
      swatches: all('.cv-palette-theme .cv-swatch', menu).length,
      standard: all('.cv-palette-standard .cv-swatch', menu).length,
      none: menu.querySelector('[data-none]') !== null,
    },
    sheet: hook.sheet,
  };
`);
