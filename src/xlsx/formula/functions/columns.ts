/**
 * Columns read once. Ten thousand look-ups into one table, or ten thousand counts over one list, each ask the same
 * cells; here a long column's filled cells are kept as long as the model's `stamp` says that nothing in it may read
 * differently, together with whatever a function worked out from them.
 */
import { Spent, spend } from '../budget.ts';
import { equalKey } from '../textorder.ts';
import type { CalcModel, PlainValue, SheetArea } from '../types.ts';
import { isError } from '../values.ts';

/** The filled cells of one column from some row down. It may grow at its end, but what stands in it stays. */
export type Column = {
  readonly rows: readonly number[];
  readonly values: readonly PlainValue[];
  /**
   * What functions worked out from it, under a name of their own. It has to follow the column's growth: note how many
   * cells it has taken in, and take in the rest.
   */
  readonly kept: Map<string, unknown>;
};

/** The part of a column an area covers: its first `count` cells. */
export type ColumnPart = { readonly column: Column; readonly count: number };

type Entry = {
  readonly stamp: number;
  readonly rows: number[];
  readonly values: PlainValue[];
  readonly kept: Map<string, unknown>;
  /** The last row read. */
  bottom: number;
  /** Has a cell that must be read each time. */
  barred: boolean;
};

/** Valid as long as an entry's stamp is the model's; they go with the model, or all at once when they grow too many. */
type Store = {
  readonly entries: Map<string, Entry>;
  /** The stamp at which a column was last walked without being kept. */
  readonly walked: Map<string, number>;
  cells: number;
};
const stores = new WeakMap<CalcModel, Store>();
const MOST_CELLS = 4_000_000;

/** Shorter areas are read as quickly as they are found. */
const LONG = 48;

/**
 * The filled cells of an area that is one long column; null where they are not kept: the model gives no stamps, or a
 * cell is one the model wants to be asked for each time (a #SPILL!, a value that cannot be read). Walk the area then.
 *
 * With `again`, a column is kept only from its second reading on: a total over a column that changes with every typed
 * value reads it once each time, and keeping costs more than walking.
 */
export function keptColumn(model: CalcModel, area: SheetArea, again = false): ColumnPart | null {
  const { sheet, top, left, bottom, right } = area;
  if (left !== right || bottom - top < LONG) return null;
  const stamp = model.stamp?.(sheet, left);
  if (stamp === undefined) return null;
  let store = stores.get(model);
  if (store === undefined) stores.set(model, (store = { entries: new Map(), walked: new Map(), cells: 0 }));
  const key = `${sheet}:${left}:${top}`;
  let entry = store.entries.get(key);
  if (entry === undefined || entry.stamp !== stamp) {
    if (again && store.walked.get(key) !== stamp) {
      store.walked.set(key, stamp);
      return null;
    }
    if (entry !== undefined) store.cells -= entry.rows.length;
    if (store.cells > MOST_CELLS) {
      store.entries.clear();
      store.cells = 0;
    }
    entry = { stamp, rows: [], values: [], kept: new Map(), bottom: top - 1, barred: false };
    store.entries.set(key, entry);
  }
  if (bottom > entry.bottom && !entry.barred) {
    const before = entry.rows.length;
    extend(model, entry, area);
    store.cells += entry.rows.length - before;
  }
  return entry.barred ? null : { column: entry, count: countUpTo(entry.rows, bottom) };
}

function extend(model: CalcModel, entry: Entry, { sheet, left, bottom }: SheetArea): void {
  const { rows, values } = entry;
  try {
    const spill = model.each(sheet, { top: entry.bottom + 1, left, bottom, right: left }, (row, _col, value) => {
      rows.push(row);
      values.push(value);
      return isError(value) && value.code === '#SPILL!' ? value : null;
    });
    entry.barred = spill !== null;
  } catch (refusal) {
    // Whoever walks the area meets it again, if it gets that far.
    if (!isRefusal(refusal)) throw refusal;
    entry.barred = true;
  }
  entry.bottom = bottom;
}

/** How many of the ascending numbers are at most `limit`. */
export function countUpTo(ascending: ArrayLike<number>, limit: number): number {
  let low = 0;
  let high = ascending.length;
  if (high === 0 || ascending[high - 1]! <= limit) return high;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (ascending[middle]! <= limit) low = middle + 1;
    else high = middle;
  }
  return low;
}

/**
 * Whether something thrown is a refusal: a formula step, or the calculator's own for a cell it cannot read. A working out
 * that is over says nothing of the cell at hand.
 */
export function isRefusal(thrown: unknown): boolean {
  return thrown instanceof Error && 'unsupported' in thrown && !(thrown instanceof Spent);
}

// ---------------------------------------------------------------- cells found by what they may equal

export type Key = number | string | boolean;

/**
 * The places in a column by a key that values share when they may be the same. It only narrows a search: each place
 * found is still asked. Values without a key can never be what is sought; those whose key is refused may be anything,
 * and are in every answer, so that they refuse as they do in a search from cell to cell.
 */
type Places = {
  /** How many of the column's cells are sorted in. */
  upTo: number;
  /** One place, or several in order: most keys stand once. */
  readonly found: Map<Key, number | number[]>;
  readonly always: number[];
};

/** Ascending places: those of a key, and those that are in every answer. */
type PlacesFound = { readonly found: readonly number[]; readonly always: readonly number[] };

const NOWHERE: readonly number[] = [];

/**
 * Where a column may hold what is sought; null when it is to be searched from cell to cell, because the key itself is
 * refused or because this is the first question of its kind, which may be the only one.
 */
export function placesOf(
  column: Column,
  name: string,
  keyOf: (value: PlainValue) => Key | null,
  sought: PlainValue,
): PlacesFound | null {
  let places = column.kept.get(name) as Places | undefined;
  if (places === undefined) {
    const asked = `${name} asked`;
    if (!column.kept.has(asked)) {
      column.kept.set(asked, true);
      return null;
    }
    places = { upTo: 0, found: new Map(), always: [] };
    column.kept.set(name, places);
  }
  const key = tried(() => keyOf(sought));
  if (key === undefined) return null;
  const { found, always } = places;
  for (; places.upTo < column.rows.length; places.upTo++) {
    const own = tried(() => keyOf(column.values[places.upTo]!));
    if (own === null) continue;
    if (own === undefined) {
      always.push(places.upTo);
      continue;
    }
    const before = found.get(own);
    if (before === undefined) found.set(own, places.upTo);
    else if (typeof before === 'number') found.set(own, [before, places.upTo]);
    else before.push(places.upTo);
  }
  const at = key === null ? undefined : found.get(key);
  return { found: at === undefined ? NOWHERE : typeof at === 'number' ? [at] : at, always };
}

/** What texts share that "=" may see as the same: their weights in Excel's order, accents and hyphens aside. */
export function wordKey(text: string): string {
  spend(text.length < 64 ? text.length : 4 * text.length);
  const key = equalKey(text);
  return key.slice(0, key.indexOf('|'));
}

/** The answer, or undefined where it is refused. */
function tried<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch (refusal) {
    if (isRefusal(refusal)) return undefined;
    throw refusal;
  }
}
