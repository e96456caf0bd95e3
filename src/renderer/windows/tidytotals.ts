/** The form for totals of a list: what a group is, and what is worked out under each. */
import type { ElementId } from '../../bridge/names.ts';
import type { ListInfo } from '../../bridge/types.ts';
import type { Chosen } from '../app/command.ts';
import { el } from '../app/elements.ts';
import { areaOf } from '../app/words.ts';
import { choice, choiceOf, tick, tickOf } from './controls.ts';
import { field } from './parts.ts';
import { columnWords } from './tidysort.ts';

export type Totals = {
  readonly kind: 'totals';
  readonly info: ListInfo;
  /** The column grouped by. */
  by: number;
  fn: string;
  /**
   * The columns that get a total. The column grouped by is kept out, both at the start and when it
   * changes.
   */
  readonly cols: Set<number>;
  replace: boolean;
  below: boolean;
  pageBreaks: boolean;
};

const TOTAL_KINDS: readonly (readonly [fn: string, words: string])[] = [
  ['sum', 'Add up'],
  ['count', 'Count'],
  ['average', 'Average'],
  ['max', 'Biggest'],
  ['min', 'Smallest'],
  ['product', 'Multiply'],
  ['countNumbers', 'Count the numbers'],
  ['stdev', 'Spread, as a sample'],
  ['stdevp', 'Spread, of them all'],
  ['var', 'Variance, as a sample'],
  ['varp', 'Variance, of them all'],
];

/**
 * Groups by the chosen cell's column, or by the first one when that cell lies outside the list.
 * The last column starts ticked: in a list of columns 1 to 4 with column 2 chosen, `by` is 2 and
 * `cols` holds 4. With column 4 chosen, `cols` starts empty.
 */
export function totalsOf(info: ListInfo, { active }: Pick<Chosen, 'active'>): Totals {
  const col = areaOf(active)?.left ?? info.left;
  const by = col >= info.left && col <= info.right ? col : info.left;
  const cols = new Set(info.right === by ? [] : [info.right]);
  return { kind: 'totals', info, by, fn: 'sum', cols, replace: true, below: info.below, pageBreaks: false };
}

export function drawTotals(form: Totals, redraw: () => void): readonly Node[] {
  const { info, by, cols } = form;
  // This form has no tick for headings, so the words are made as if there are some; a column with
  // an empty heading still shows its letter.
  const columns = info.columns.map(one => [String(one.col), columnWords(one, true)] as const);
  const list = el('div', 'tidy-columns');
  list.append(
    ...info.columns
      .filter(({ col }) => col !== by)
      .map(one =>
        tick(`tidy-col-${one.col}` as ElementId, columnWords(one, true), cols.has(one.col), ticked => {
          cols[ticked ? 'add' : 'delete'](one.col);
        }),
      ),
  );
  return [
    field(
      'A new group at each change in',
      choice('tidy-by', columns, String(by), value => {
        form.by = Number(value);
        // Has to come before the redraw, which draws no box for the column grouped by: left in the
        // set, it would be totalled with no way to untick it. The column grouped by until then
        // gets its box back, unticked.
        cols.delete(form.by);
        redraw();
      }),
    ),
    field('Work out', choiceOf('tidy-fn', form, 'fn', TOTAL_KINDS)),
    el('p', null, 'Put a total in:'),
    list,
    tickOf('tidy-replace', 'Replace the totals there', form, 'replace'),
    tickOf('tidy-below', 'Totals under each group (untick: over it)', form, 'below'),
    tickOf('tidy-pages', 'A new page for each group', form, 'pageBreaks'),
  ];
}
