/**
 * Totals for each group of a list, as Excel's Subtotal plans them: which rows are a group, where each total row goes, what
 * it holds, and how deep every row of the list ends in the outline. Nothing is read or written here.
 *
 * Every `why` is a phrase for the caller's sentence, without a capital or a full stop.
 */

import { Unsupported } from '../formula/unsupported.ts';
import { firstNot } from '../read/ordered.ts';
import { colName } from '../read/view.ts';

type TotalWords = {
  /** SUBTOTAL's first argument. */
  readonly number: number;
  /** Follows a group's text. */
  readonly word: string;
  readonly grand: string;
};

/** In the order of Excel's box. */
export const FUNCTIONS: ReadonlyMap<string, TotalWords> = new Map([
  ['sum', { number: 9, word: 'Total', grand: 'Grand Total' }],
  ['count', { number: 3, word: 'Count', grand: 'Grand Count' }],
  ['average', { number: 1, word: 'Average', grand: 'Grand Average' }],
  ['max', { number: 4, word: 'Max.', grand: 'Grand Max' }],
  ['min', { number: 5, word: 'Min.', grand: 'Grand Min' }],
  ['product', { number: 6, word: 'Product', grand: 'Grand Product' }],
  ['countNumbers', { number: 2, word: 'Count', grand: 'Grand Count' }],
  ['stdev', { number: 7, word: 'StdDev', grand: 'Grand StdDev' }],
  ['stdevp', { number: 8, word: 'StdDevp', grand: 'Grand StdDevp' }],
  ['var', { number: 10, word: 'Var', grand: 'Grand Var' }],
  ['varp', { number: 11, word: 'Varp', grand: 'Grand Varp' }],
]);

/** Whether a formula is a total as Subtotal writes one. Excel's labels are in its own language, so nothing else tells. */
export const isTotal = (formula: string | null | undefined): boolean => /^\s*SUBTOTAL\s*\(/i.test(formula ?? '');

/** What the cell in the column grouped by shows. */
export type GroupKey =
  | { readonly kind: 'text' | 'number'; readonly shown: string }
  | { readonly kind: 'blank' }
  | { readonly kind: 'other'; readonly why?: string };

export type ListRow = {
  readonly row: number;
  /** It holds a total already. */
  readonly total: boolean;
  readonly key: GroupKey;
};

/** `text` is what its first row shows, with the spaces that it may end in. */
type TotalledGroup = { readonly first: number; readonly last: number; readonly text: string };

type Unplanned = { readonly why: string };

// ---- Groups -----------------------------------------------------------------------------------------------------------------

const BY = 'in the column grouped by';

/**
 * Runs of rows that show the same. Each row is held against the one above it; a total or an empty cell ends a run. `same`
 * throws `Unsupported` for texts that Excel matches in a way that was not measured.
 */
export function groupsOf(
  rows: readonly ListRow[],
  same: (a: string, b: string) => boolean,
): readonly TotalledGroup[] | Unplanned {
  const groups: TotalledGroup[] = [];
  /** What the row above shows, where it is in a group: in the last one. */
  let above: string | null = null;
  for (const { row, total, key } of rows) {
    if (total || key.kind === 'blank') {
      above = null;
      continue;
    }
    if (key.kind === 'other') {
      return { why: `row ${row} ${key.why ?? `holds something ${BY} that Excel was not asked to group`}` };
    }
    const { shown } = key;
    if (/^\s/.test(shown)) {
      return { why: `row ${row} begins with a space ${BY}, and how Excel groups that was not measured` };
    }
    const text = shown.replace(/ +$/, '');
    const group = above === null ? null : groups.at(-1)!;
    let joins = false;
    try {
      joins = above !== null && same(above, text);
    } catch (fault) {
      if (!(fault instanceof Unsupported)) throw fault;
      return { why: `rows ${group?.last} and ${row} hold ${fault.message} ${BY}` };
    }
    above = text;
    if (group && joins) groups[groups.length - 1] = { ...group, last: row };
    else groups.push({ first: row, last: row, text: shown });
  }
  return groups;
}

// ---- The plan ---------------------------------------------------------------------------------------------------------------

export type SubtotalsWanted = {
  readonly bottom: number;
  /** Those under the headings. */
  readonly rows: readonly ListRow[];
  /** The columns totalled, in their order. */
  readonly cols: readonly number[];
  readonly fn: string;
  /** Totals go after their groups. */
  readonly below: boolean;
  /** The totals there stay, and these go inside them. */
  readonly nested: boolean;
  /** How deep the rows are now, where `nested`. */
  readonly level: number;
  readonly same: (a: string, b: string) => boolean;
};

export type TotalRow = {
  /** After every row was put in. */
  readonly row: number;
  /** The row before which it went in. */
  readonly at: number;
  readonly grand: boolean;
  readonly label: string;
  /** As a file writes them. */
  readonly formulas: readonly { readonly col: number; readonly text: string }[];
};

export type SubtotalPlan = {
  /** The lowest place first, so that none moves another. */
  readonly inserts: readonly { readonly at: number; readonly count: number }[];
  readonly totals: readonly TotalRow[];
  /** How deep each row ends, by its number after the inserts. Totals that were there are not among them. */
  readonly levels: ReadonlyMap<number, number>;
  readonly groups: number;
};

type Wanted = { readonly at: number; readonly first: number; readonly last: number; readonly text: string | null };

export function plan(wanted: SubtotalsWanted): SubtotalPlan | Unplanned {
  const { bottom, rows, cols, fn, below, nested, level, same } = wanted;
  const { number, word, grand } = FUNCTIONS.get(fn)!;
  const groups = groupsOf(rows, same);
  if ('why' in groups) return groups;
  if (groups.length === 0) return { why: 'there is nothing in the column grouped by to make groups of' };
  const data = rows.filter(row => !row.total);
  const [firstData, lastData] = [data[0]!.row, data.at(-1)!.row];

  const all = (at: number): readonly Wanted[] => (nested ? [] : [{ at, first: firstData, last: lastData, text: null }]);
  const made: readonly Wanted[] = [
    ...(below ? [] : all(firstData)),
    ...groups.map(({ first, last, text }) => ({ at: below ? last + 1 : first, first, last, text })),
    ...(below ? all(bottom + 1) : []),
  ];

  // The rows wanted rise, so those put in before a row are a stretch from the first.
  const places: { at: number; count: number; before: number }[] = [];
  for (const { at } of made) {
    const last = places.at(-1);
    if (last?.at === at) last.count++;
    else places.push({ at, count: 1, before: last ? last.before + last.count : 0 });
  }
  const moved = (row: number): number => {
    const place = places[firstNot(places.length, one => places[one]!.at <= row) - 1];
    return place ? row + place.before + place.count : row;
  };

  const totals = made.map(({ at, first, last, text }, place): TotalRow => {
    const [from, to] = [moved(first), moved(last)];
    return {
      row: at + place,
      at,
      grand: text === null,
      label: text === null ? grand : `${text} ${word}`,
      formulas: cols.map(col => {
        const letters = colName(col);
        return { col, text: `SUBTOTAL(${number},${letters}${from}:${letters}${to})` };
      }),
    };
  });

  const depth = nested ? level : 1;
  const levels = new Map(data.map(({ row }) => [moved(row), depth]));
  for (const { first, last } of groups) for (let row = first; row <= last; row++) levels.set(moved(row), depth + 1);
  for (const { row, grand: overall } of totals) levels.set(row, overall ? 0 : depth);
  const inserts = places.map(({ at, count }) => ({ at, count })).reverse();
  return { inserts, totals, levels, groups: groups.length };
}
