/** The Sort form: what a block's rows are put in order by. */
import type { ElementId } from '../../bridge/names.ts';
import type { BlockInfo, RowsInfo } from '../../bridge/types.ts';
import type { Chosen } from '../app/command.ts';
import { button, el } from '../app/elements.ts';
import { areaOf } from '../app/words.ts';
import { choice, tickOf } from './controls.ts';

export type Sort = {
  readonly kind: 'sort';
  readonly info: RowsInfo;
  headings: boolean;
  /**
   * In order of weight: the first is "Sort by", those after it "Then by". The array itself may
   * grow and shrink, but the field always keeps the same one.
   */
  readonly keys: { at: number; descending: boolean }[];
  matchCase: boolean;
  readonly across: boolean;
};

export const MOST_KEYS = 64;

/**
 * The first key is the chosen cell's column if it lies in the block. In a block of columns 2 to 5,
 * a cell in column 4 gives 4; one in column 7, or an address `areaOf` can't read, gives 2.
 */
export function sortOf(info: RowsInfo, { active }: Pick<Chosen, 'active'>): Sort {
  const col = areaOf(active)?.left ?? info.left;
  const at = col >= info.left && col <= info.right ? col : info.left;
  const { headings } = info;
  return { kind: 'sort', info, headings, keys: [{ at, descending: false }], matchCase: false, across: false };
}

export function drawSort(form: Sort, redraw: () => void): readonly Node[] {
  const { info, headings, keys } = form;
  const columns = info.columns.map(one => [String(one.col), columnWords(one, headings)] as const);
  const levels = keys.map((key, at) => {
    const row = el('div', 'tidy-level');
    const label = el('label', 'cv-label', at === 0 ? 'Sort by' : 'Then by');
    // A select deals in text, so the column goes out as a string and comes back through `Number`.
    // `key` is the very object in `form.keys`, so writing to it changes the form.
    const by = choice(`tidy-key-${at}` as ElementId, columns, String(key.at), value => {
      key.at = Number(value);
    });
    label.htmlFor = by.id;
    const ways = [
      ['0', 'A to Z, smallest first'],
      ['1', 'Z to A, largest first'],
    ] as const;
    const way = choice(`tidy-order-${at}` as ElementId, ways, key.descending ? '1' : '0', value => {
      key.descending = value === '1';
    });
    way.ariaLabel = 'In which order';
    // The button carries its level's place as `i`. The first level is drawn without one, so a sort
    // can't lose its last key here.
    const remove = button('Remove', 'tidy-key-remove', { i: at }, 'btn btn-sm');
    row.append(label, by, way, ...(at > 0 ? [remove] : []));
    return row;
  });
  const add = button('Add a level', 'tidy-key-add', {}, 'btn btn-sm');
  add.id = 'tidy-key-add';
  // Once `MOST_KEYS` levels stand, the button that adds another is left out.
  return [
    tickOf('tidy-headings', 'The first row is headings, and stays at the top', form, 'headings', redraw),
    ...levels,
    ...(keys.length < MOST_KEYS ? [add] : []),
    tickOf('tidy-case', 'Capitals count (small letters first)', form, 'matchCase'),
  ];
}

/** "Region (A)" under headings, else "Column A". */
export const columnWords = ({ letter, heading }: BlockInfo['columns'][number], headings: boolean): string =>
  headings && heading !== '' ? `${heading} (${letter})` : `Column ${letter}`;
