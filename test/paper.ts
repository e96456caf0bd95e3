/** Changes of a sheet's paper as a person could make them, for the mixes and for real workbooks. */
import type { PaperNow } from '../src/xlsx/rail/features/paper.ts';
import type { Rail } from '../src/xlsx/rail/index.ts';
import type { PaperValues, RailResult } from '../src/xlsx/rail/types/entries.ts';
import type { SheetInfo } from '../src/xlsx/rail/types/state.ts';
import type { Area } from '../src/xlsx/read/types.ts';
import type { Random } from './mixes.ts';

/**
 * Derives a new value for one part of a sheet's paper from the paper as it stands, a block of
 * cells and a random source. The functions build fresh objects and arrays and leave what they were
 * given unaltered. A step picks one part at random, reads the current paper from the rail and
 * hands the derived value back to it as a change.
 */
type Aspect = keyof PaperValues;
type Change = (now: PaperNow, block: Area, random: Random) => PaperValues[Aspect];

/** One other value for each part of a paper. */
export const PAPER_CHANGES: { readonly [A in Aspect]: Change } = {
  margins: ({ margins }, _, random) => ({ ...margins, left: random.pick([0.25, 0.7086614173228347, 1]) }),
  options: ({ options }) => ({ ...options, gridLines: !options.gridLines, verticalCentered: true }),
  page: ({ page }, _, random) => ({
    ...page,
    orientation: page.orientation === 'portrait' ? 'landscape' : 'portrait',
    paperSize: random.pick([1, 8, 9]),
    fitToPage: !page.fitToPage,
    fitToHeight: 0,
    fitToWidth: 1,
    firstPageNumber: random.pick([null, 1, 5]),
  }),
  headers: ({ headers }, _, random) => ({
    ...headers,
    differentFirst: !headers.differentFirst,
    oddFooter: random.pick(['', '&L&A & more\n&P', '&CPage &P of &N']),
  }),
  // For rows 3 to 9 and columns 2 to 4 this gives rows 3 to 10 of those columns, and the same
  // columns at full height.
  area: ({ area }, { top, left, bottom, right }, random) =>
    area && random.below(2) === 0
      ? null
      : [
          { top, left, bottom: bottom + 1, right },
          { top: 1, left, bottom: 1_048_576, right, kind: 'cols' },
        ],
  titles: ({ titles }, { top, left }, random) =>
    titles && random.below(2) === 0
      ? null
      : { rows: { top, bottom: top }, cols: random.pick([null, { left, right: left }]) },
  // A row break at the block's top is toggled: with top 3, [3, 8] becomes [8], and [8] becomes [8,
  // 3], so the result need not be sorted.
  breaks: ({ breaks }, { top, left }) => ({
    rows: breaks.rows.includes(top) ? breaks.rows.filter(id => id !== top) : [...breaks.rows, top],
    cols: breaks.cols.length > 0 ? [] : [left],
  }),
};

const ASPECTS = Object.keys(PAPER_CHANGES) as readonly Aspect[];

export function paperStep(rail: Rail, { key, part }: SheetInfo, block: Area, random: Random): RailResult | null {
  // Leaves before anything is drawn from the random source.
  if (part === null) return null;
  const aspect = random.pick(ASPECTS);
  return rail.paperChange(key, aspect, PAPER_CHANGES[aspect](rail.paperNow(part), block, random));
}
