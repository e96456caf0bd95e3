/**
 * The lists and tables the look-up functions search, and their two ways to search them. What a long column of cells
 * tells (where a value stands, whether it is in order) is found out once and kept with the column.
 */
import { firstNot } from '../../read/ordered.ts';
import { agreed, certainOrder, equal, loosely, sameLetters, wildMatch } from '../textorder.ts';
import type { FormulaValue, FunctionHelper, PlainValue, SheetArea } from '../types.ts';
import { BLANK, isError, refValue, tallOf, Unsupported } from '../values.ts';
import { type Column, countUpTo, isRefusal, type Key, keptColumn, placesOf, wordKey } from './columns.ts';
import { oneArea } from './common.ts';
import type { Row } from './lists.ts';

/**
 * The items of one row or column, places from 0. Some are listed, in order; all others are the same: the empty cells of
 * a column, or what the end of a long array repeats.
 */
export type List = {
  readonly length: number;
  readonly listed: number;
  readonly placeOf: (i: number) => number;
  readonly itemOf: (i: number) => PlainValue;
  /** The item at every place not listed. */
  readonly rest: PlainValue;
  readonly at: (place: number) => PlainValue;
  /** Where the items are kept, if they are a long column of cells. */
  readonly column: Column | null;
};

type Table = {
  readonly height: number;
  readonly width: number;
  /** Rows and columns from 0. */
  readonly cell: (row: number, column: number) => PlainValue;
  readonly row: (row: number) => List;
  readonly column: (column: number) => List;
};

// ---------------------------------------------------------------- reading an argument

/** A value as a table; the cells of a reference are read when they are asked for. */
export function tableIn(value: FormulaValue, h: FunctionHelper): Table {
  const area = oneArea(value);
  if (area !== null) {
    const { sheet, top, left, bottom, right } = area;
    return {
      height: bottom - top + 1,
      width: right - left + 1,
      cell: (row, column) => h.ctx.model.cell(sheet, top + row, left + column),
      row: row => listOfCells({ ...area, top: top + row, bottom: top + row }, h),
      column: column => listOfCells({ ...area, left: left + column, right: left + column }, h),
    };
  }
  const { head, last, height } = tallOf(h.toArray(value));
  const rowAt = (row: number): Row => head[row] ?? last;
  return {
    height,
    width: last.length,
    cell: (row, column) => rowAt(row)[column]!,
    row: row => listOfItems(rowAt(row), BLANK, last.length),
    column: column =>
      listOfItems(
        head.map(cells => cells[column]!),
        last[column]!,
        height,
      ),
  };
}

/** A value as one row or column; null where it has several of both. */
export function listIn(value: FormulaValue, h: FunctionHelper): List | null {
  const table = tableIn(value, h);
  if (table.height === 1) return table.row(0);
  return table.width === 1 ? table.column(0) : null;
}

function listOfItems(items: Row, rest: PlainValue, length: number): List {
  return {
    length,
    listed: items.length,
    placeOf: i => i,
    itemOf: i => items[i]!,
    rest,
    at: place => items[place] ?? rest,
    column: null,
  };
}

function listOfCells(area: SheetArea, h: FunctionHelper): List {
  const part = keptColumn(h.ctx.model, area);
  if (part === null) {
    const { head, last, height } = tallOf(h.toArray(refValue([area])));
    return area.top === area.bottom
      ? listOfItems(head[0] ?? last, BLANK, last.length)
      : listOfItems(
          head.map(cells => cells[0]!),
          BLANK,
          height,
        );
  }
  const { column, count } = part;
  const { rows, values } = column;
  const { top } = area;
  return {
    length: area.bottom - top + 1,
    listed: count,
    placeOf: i => rows[i]! - top,
    itemOf: i => values[i]!,
    rest: BLANK,
    at(place) {
      const row = top + place;
      const i = rows[place] === row ? place : countUpTo(rows, row) - 1;
      return rows[i] === row ? values[i]! : BLANK;
    },
    column,
  };
}

/** The first place that is not listed, or the last one; `length` or -1 where all are. */
function unlisted(list: List, last: boolean): number {
  const { length, listed, placeOf } = list;
  // Up to there every place is listed, from there on none stands where it would: halving finds it.
  if (!last) return firstNot(listed, at => placeOf(at) === at);
  return length - 1 - firstNot(listed, at => placeOf(listed - 1 - at) === length - 1 - at);
}

/** Visits the items in order, what repeats only where it first stands; the place at which the visitor is content, or -1. */
export function seek(
  list: List,
  backwards: boolean,
  h: FunctionHelper,
  content: (item: PlainValue, place: number) => boolean,
): number {
  const { length, listed } = list;
  h.spend(4 + Math.ceil(listed / 8));
  const gap = unlisted(list, backwards);
  let gapAhead = gap >= 0 && gap < length;
  for (let n = 0; n < listed; n++) {
    const i = backwards ? listed - 1 - n : n;
    const place = list.placeOf(i);
    if (gapAhead && (backwards ? place < gap : place > gap)) {
      if (content(list.rest, gap)) return gap;
      gapAhead = false;
    }
    if (content(list.itemOf(i), place)) return place;
  }
  return gapAhead && content(list.rest, gap) ? gap : -1;
}

// ---------------------------------------------------------------- an exact search

/** Which texts are the same: letter for letter, as "=" sees them, or only where both ways agree. */
export type Texts = 'letters' | 'words' | 'agreed';

const SAME: Readonly<Record<Texts, (a: string, b: string) => boolean>> = {
  letters: sameLetters,
  words: equal,
  agreed,
};

type TextKey = 'letters' | 'words';

const TEXT_KEYS: Readonly<Record<TextKey, (text: string) => string>> = { letters: loosely, words: wordKey };

/** By which keys the texts that may be the same are found. */
const KEYS_FOR: Readonly<Record<Texts, readonly TextKey[]>> = {
  letters: ['letters'],
  words: ['words'],
  agreed: ['letters', 'words'],
};

export function sameKind(a: PlainValue, b: PlainValue): boolean {
  return typeof a === typeof b && !isError(a) && !isError(b);
}

/** The first place, or going backwards the last, that holds the value; -1 without one. */
export function exactly(
  list: List,
  value: PlainValue,
  { texts, wild }: { readonly texts: Texts; readonly wild: boolean },
  backwards: boolean,
  h: FunctionHelper,
): number {
  if (typeof value === 'string') {
    const pattern = wild && /[*?~]/.test(value);
    const same = pattern ? (item: string) => wildMatch(value, item) : (item: string) => SAME[texts](value, item);
    const matches = (item: PlainValue) => typeof item === 'string' && same(item);
    const places = pattern ? null : placesIn(list, value, texts);
    return places === null ? seek(list, backwards, h, matches) : seekAmong(list, places, backwards, matches);
  }
  const matches = (item: PlainValue) => item === value;
  const places = placesIn(list, value, null);
  return places === null ? seek(list, backwards, h, matches) : seekAmong(list, places, backwards, matches);
}

/** Lists of ascending places in the column that together hold every item that may be the value. */
function placesIn(list: List, value: PlainValue, texts: Texts | null): (readonly number[])[] | null {
  const { column } = list;
  if (column === null || value === BLANK) return null;
  if (texts === null) {
    const places = placesOf(column, 'look-up: values', valueKey, value);
    return places === null ? null : [places.found];
  }
  const places = KEYS_FOR[texts].map(key =>
    placesOf(column, `look-up: ${key}`, item => (typeof item === 'string' ? TEXT_KEYS[key](item) : null), value),
  );
  return places.every(one => one !== null) ? places.flatMap(({ found, always }) => [found, always]) : null;
}

const valueKey = (item: PlainValue): Key | null =>
  typeof item === 'number' || typeof item === 'boolean' ? item : null;

/** Asks the items at the places of several ascending lists, in their common order. */
function seekAmong(
  list: List,
  places: readonly (readonly number[])[],
  backwards: boolean,
  content: (item: PlainValue) => boolean,
): number {
  // The column may go on below the list.
  let limit = backwards ? list.listed : -1;
  for (;;) {
    let next = backwards ? -1 : list.listed;
    for (const one of places) {
      const upTo = backwards ? countUpTo(one, limit - 1) - 1 : countUpTo(one, limit);
      const i = one[upTo];
      if (i !== undefined) next = backwards ? Math.max(next, i) : Math.min(next, i);
    }
    if (next < 0 || next >= list.listed) return -1;
    if (content(list.itemOf(next))) return list.placeOf(next);
    limit = next;
  }
}

// ---------------------------------------------------------------- an approximate search

/** -1, 0 or 1 as a look-up orders two values: numbers exactly, without the fifteen digits that "=" allows. */
export function order(a: PlainValue, b: PlainValue, h: FunctionHelper): number {
  if (typeof a === 'number' && typeof b === 'number') return a < b ? -1 : a > b ? 1 : 0;
  if (typeof a === 'string' && typeof b === 'string') return certainOrder(a, b);
  return h.compare(a, b) as number;
}

type Direction = 'ascending' | 'descending';

const GAPS = 'an approximate lookup over a list with gaps or errors in it';

/** Refuses two neighbours that no list in order has. */
function neighbours(a: PlainValue, b: PlainValue, direction: Direction, h: FunctionHelper): void {
  if (a === BLANK || b === BLANK || isError(a) || isError(b)) throw new Unsupported(GAPS);
  const found = order(a, b, h);
  if (direction === 'ascending' ? found > 0 : found < 0)
    throw new Unsupported(`an approximate lookup over a list that is not in ${direction} order`);
}

/** How far a list was found to be in order, and what refuses it there. */
type Checked = { upTo: number; refusal: Error | null };

/** What is known of lists that are no columns; it goes with the call that made them. */
const knownOfLists = new WeakMap<List, Map<string, unknown>>();

/** What was worked out of a list, a column's as long as the column holds. */
function knownOf(list: List): Map<string, unknown> {
  let known = list.column?.kept ?? knownOfLists.get(list);
  if (known === undefined) knownOfLists.set(list, (known = new Map()));
  return known;
}

/** How many items a list in order has without the empty ones at its end. A list that is not in order is refused. */
export function inOrder(list: List, direction: Direction, h: FunctionHelper): number {
  const { column, listed } = list;
  const kept = knownOf(list);
  const name = `in order: ${direction}`;
  let checked = kept.get(name) as Checked | undefined;
  if (checked === undefined) kept.set(name, (checked = { upTo: 1, refusal: null }));

  let count = listed;
  if (column === null) {
    if (list.length > listed && list.rest !== BLANK) count = list.length;
    else while (count > 0 && list.itemOf(count - 1) === BLANK) count--;
  }
  // What repeats at an array's end is in order with itself if it is with its first neighbour and once more.
  const pairs = Math.min(count, listed + 2);
  const itemAt = column === null ? list.at : list.itemOf;
  const gap = column === null ? count : unlisted(list, false);
  for (; checked.refusal === null && checked.upTo < pairs; checked.upTo++) {
    try {
      neighbours(itemAt(checked.upTo - 1), itemAt(checked.upTo), direction, h);
    } catch (refusal) {
      if (!isRefusal(refusal)) throw refusal;
      checked.refusal = refusal as Error;
      break;
    }
  }
  // Of a column only the filled cells were looked at: the first gap may come before what else is wrong.
  const wrong = checked.refusal !== null && checked.upTo < count;
  if (gap < count && !(wrong && checked.upTo < gap)) throw new Unsupported(GAPS);
  if (wrong) throw checked.refusal!;
  return count;
}

/** Of a list's items of one kind, how far they were looked at: the greatest and whether it came once, the last and its place. */
type OfKind = { upTo: number; greatest: PlainValue; once: boolean; last: PlainValue; at: number };

/**
 * Where nothing of the value's kind is greater than it, halving goes right at every step, whatever the order: past errors,
 * gaps and other kinds to the last item that is left. Its place, -1 without one; null where the answer hangs on the steps.
 */
function lastLeft(list: List, value: PlainValue, h: FunctionHelper): number | null {
  const { length, listed, rest } = list;
  const known = knownOf(list);
  const name = `last: ${typeof value}`;
  let of = known.get(name) as OfKind | undefined;
  if (of === undefined || of.upTo > listed)
    known.set(name, (of = { upTo: 0, greatest: BLANK, once: true, last: BLANK, at: -1 }));
  h.spend(4 + Math.ceil((listed - of.upTo) / 8));
  for (; of.upTo < listed; of.upTo++) {
    const item = list.itemOf(of.upTo);
    if (!sameKind(item, value)) continue;
    const side = of.at < 0 ? 1 : order(item, of.greatest, h);
    if (side > 0) of.greatest = item;
    if (side >= 0) of.once = side > 0;
    of.last = item;
    of.at = of.upTo;
  }
  const ends = length > listed && sameKind(rest, value);
  if (of.at < 0 && !ends) return -1;
  const side = Math.max(...[of.at < 0 ? rest : of.greatest, ends ? rest : of.last].map(item => order(item, value, h)));
  // An equal item further up might end the halving there.
  if (side > 0 || (side === 0 && (ends || !of.once || order(of.last, value, h) !== 0))) return null;
  return ends ? length - 1 : list.placeOf(of.at);
}

/** A list's items of one kind: their places among the listed ones, and from which of them on they are out of order. */
type Alike = { upTo: number; readonly items: number[]; wrong: number; refusal: Error | null };

/** The items of the value's kind, and how far they are in ascending order. */
function alikeIn(list: List, value: PlainValue, h: FunctionHelper): Alike {
  const { listed, itemOf } = list;
  const known = knownOf(list);
  const name = `alike: ${typeof value}`;
  let alike = known.get(name) as Alike | undefined;
  if (alike === undefined)
    known.set(name, (alike = { upTo: 0, items: [], wrong: Number.POSITIVE_INFINITY, refusal: null }));
  const { items } = alike;
  h.spend(4 + Math.ceil(Math.max(0, listed - alike.upTo) / 8));
  for (; alike.upTo < listed; alike.upTo++) {
    const item = itemOf(alike.upTo);
    if (!sameKind(item, value)) continue;
    if (alike.refusal === null && items.length > 0) {
      try {
        neighbours(itemOf(items.at(-1)!), item, 'ascending', h);
      } catch (refusal) {
        if (!isRefusal(refusal)) throw refusal;
        alike.refusal = refusal as Error;
        alike.wrong = alike.upTo;
      }
    }
    items.push(alike.upTo);
  }
  return alike;
}

/**
 * Where Excel's halving of a list in ascending order ends: at the last item at or below the value; -1 for none. Only items of
 * the value's kind count: a heading over numbers, a gap or an error is passed over.
 */
export function lastUpTo(list: List, value: PlainValue, h: FunctionHelper): number {
  const { length, listed, rest, itemOf, placeOf } = list;
  if (value === BLANK || isError(value)) return -1;
  const { items, wrong, refusal } = alikeIn(list, value, h);
  // The column may go on below the list.
  const count = countUpTo(items, listed - 1);
  const ends = length > listed && sameKind(rest, value);
  try {
    if (wrong < listed) throw refusal!;
    if (ends && count > 0) neighbours(itemOf(items[count - 1]!), rest, 'ascending', h);
  } catch (why) {
    const last = isRefusal(why) ? lastLeft(list, value, h) : null;
    if (last === null) throw why;
    return last;
  }
  /** How many items are below the value, or with `orAt` not above it. */
  const below = (orAt: boolean): number =>
    firstNot(count, at => {
      const side = order(itemOf(items[at]!), value, h);
      return orAt ? side <= 0 : side < 0;
    });
  const upTo = below(true);
  const side = ends && upTo === count ? order(rest, value, h) : 1;
  const found = side <= 0 ? length - 1 : upTo === 0 ? -1 : placeOf(items[upTo - 1]!);
  // The halving ends at an item that is the value, and goes on to the last of its like only where these are neighbours.
  const first = below(false);
  if (first < upTo && found - placeOf(items[first]!) !== upTo - 1 - first + (side <= 0 ? length - listed : 0))
    throw new Unsupported(GAPS);
  return found;
}

/** The first of the last items at or above the value, in a list in descending order; -1 for none. */
export function lastDownTo(list: List, value: PlainValue, h: FunctionHelper): number {
  let low = 0;
  let high = inOrder(list, 'descending', h) - 1;
  let found = -1;
  while (low <= high) {
    const middle = (low + high) >> 1;
    const item = list.at(middle);
    // Only a list of one item can hold such.
    if (item === BLANK || isError(item) || order(item, value, h) < 0) high = middle - 1;
    else {
      if (sameKind(item, value)) found = middle;
      low = middle + 1;
    }
  }
  if (found < 0) return found;
  const item = list.at(found);
  while (found > 0 && sameKind(list.at(found - 1), item) && order(list.at(found - 1), item, h) === 0) found--;
  return found;
}
