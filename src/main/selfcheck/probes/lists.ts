/** What the walks over lists and bundles read of the page. The rules are those of index.ts. */
import { type PageReading, probe } from './index.ts';

/**
 * Null and empty tell different things here: a null `menu` is hidden, while an empty one is open
 * with no labels in it.
 */
export type TidyReading = PageReading & {
  readonly arrows: readonly {
    readonly ref: string;
    /**
     * True only when the arrow's `data-sifted` is exactly "1"; a missing attribute or another
     * value reads as false.
     */
    readonly sifted: boolean;
    /**
     * The four edges are in window coordinates and unrounded, so they move when the page around
     * the grid does.
     */
    readonly left: number;
    readonly top: number;
    readonly right: number;
    readonly bottom: number;
  }[];
  readonly menu: readonly string[] | null;
  readonly window: string | null;
  readonly prompt: string | null;
};

export const READ_TIDY = probe(`
  return {
    ...common(),
    arrows: all('.cv-sift-arrow', $('sift-arrows')).map(arrow => {
      const { left, top, right, bottom } = arrow.getBoundingClientRect();
      return { ref: arrow.dataset.ref, sifted: arrow.dataset.sifted === '1', left, top, right, bottom };
    }),
    menu: $('sift-menu').hidden ? null : all('label', $('sift-values')).map(label => label.textContent),
    window: $('tidy').hidden ? null : text('tidy-title'),
    prompt: $('rule-prompt').hidden ? null : text('rule-prompt'),
  };
`);

export type BundlesReading = PageReading &
  OutlineDrawn & {
    /**
     * Measured from the grid's own left edge, so it does not matter where the grid stands in the
     * window: a strip at 60 in a grid at 20 gives 40. Null when the grid holds no such strip.
     */
    readonly rowHeadLeft: number | null;
    readonly colHeadTop: number | null;
    readonly window: string | null;
  };

/** What the margins beside the headings hold, as the grid tells it. */
type OutlineDrawn = {
  readonly buttons: readonly {
    readonly axis: string;
    readonly at: number;
    readonly how: string;
    readonly text: string;
  }[];
  readonly levels: readonly { readonly axis: string; readonly level: number }[];
  readonly outW: number;
  readonly outH: number;
};

/**
 * Reads `hook.grid` without a guard, so a grid must be there before this runs.
 */
export const READ_BUNDLES = probe(`
  const { buttons, levels, outW, outH } = hook.grid.outlineDrawn();
  const from = grid.getBoundingClientRect();
  const [rows, cols] = ['.g-rowhead', '.g-colhead'].map(strip => grid.querySelector(strip)?.getBoundingClientRect());
  return {
    ...common(),
    buttons,
    levels,
    outW,
    outH,
    rowHeadLeft: rows ? rows.left - from.left : null,
    colHeadTop: cols ? cols.top - from.top : null,
    window: $('tidy').hidden ? null : text('tidy-title'),
  };
`);
