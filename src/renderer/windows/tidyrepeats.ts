/** The form for repeats: which columns have to hold the same. */
import type { ElementId } from '../../bridge/names.ts';
import type { RowsInfo } from '../../bridge/types.ts';
import { button, el } from '../app/elements.ts';
import { tick, tickOf } from './controls.ts';
import { columnWords } from './tidysort.ts';

export type Repeats = {
  readonly kind: 'repeats';
  readonly info: RowsInfo;
  headings: boolean;
  columns: Set<number>;
};

/**
 * Every column of the block starts in the set, both ends included: with left 2 and right 4 it
 * holds 2, 3 and 4. The set is made new here, so later ticks change this form and leave `info`
 * alone.
 */
export const repeatsOf = (info: RowsInfo): Repeats => {
  // Those past the ones listed are compared too.
  const columns = Array.from({ length: info.right - info.left + 1 }, (_, at) => info.left + at);
  return { kind: 'repeats', info, headings: info.headings, columns: new Set(columns) };
};

export function drawRepeats(form: Repeats, redraw: () => void): readonly Node[] {
  const { info, headings, columns } = form;
  const list = el('div', 'tidy-columns');
  list.append(
    ...info.columns.map(one =>
      tick(`tidy-col-${one.col}` as ElementId, columnWords(one, headings), columns.has(one.col), ticked => {
        // Writes straight into the form's own set and asks for no redraw, since the box already
        // shows its tick.
        columns[ticked ? 'add' : 'delete'](one.col);
      }),
    ),
  );
  const both = el('div', 'cv-buttons');
  both.append(
    button('Tick all', 'tidy-cols-all', {}, 'btn btn-sm'),
    button('Tick none', 'tidy-cols-none', {}, 'btn btn-sm'),
  );
  // The tick for headings is handed `redraw` because the words beside each column depend on it.
  return [
    tickOf('tidy-headings', 'The first row is headings, and is kept', form, 'headings', redraw),
    el('p', null, 'Compare these columns:'),
    list,
    both,
  ];
}
