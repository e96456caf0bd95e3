/**
 * Finding values in lists and tables.
 *
 * An exact search goes letter by letter or as "=" sees texts, whichever the function does, and a number never finds a
 * text. An approximate one is Excel's halving of a list in order; over a list that is not, the answer hangs on the steps
 * of Excel's own halving, and the formula is refused.
 */
import * as words from '../callwords.ts';
import type {
  ErrorValue,
  FormulaNode,
  FormulaValue,
  FunctionFamily,
  FunctionHelper,
  PlainValue,
  RefValue,
  WorksheetFunction,
} from '../types.ts';
import { array, BLANK, isArray, isError, isRef, MISSING, NA, REF, refValue, Unsupported, VALUE } from '../values.ts';
import { type LiftedValue, liftedValues, plain, takenEach, whole } from './common.ts';
import { LONGEST_SOUGHT } from './criteria.ts';
import {
  exactly,
  inOrder,
  type List,
  lastDownTo,
  lastUpTo,
  listIn,
  order,
  sameKind,
  seek,
  type Texts,
  tableIn,
} from './lookuplist.ts';

export const lookup = (): FunctionFamily => ({
  VLOOKUP: {
    args: 'look for, table, column, [near match]',
    does: 'Finds a value in the first column of a table and answers from the same row; FALSE at the end asks for the very value.',
    said: words.lookedUp('the value in column {3} of {2}, on the row whose first column is {1}'),
    word: 'a looked-up value',
    one: [1, 3, 4],
    fn: inTable('down'),
  },
  HLOOKUP: {
    args: 'look for, table, row, [near match]',
    does: 'Finds a value in the first row of a table and answers from the same column; FALSE at the end asks for the very value.',
    said: words.lookedUp('the value in row {3} of {2}, on the column whose top row is {1}'),
    word: 'a looked-up value',
    one: [1, 3, 4],
    fn: inTable('across'),
  },
  MATCH: {
    args: 'look for, range, [how to match]',
    does: 'At which place a value stands in a range; 0 asks for the very value.',
    said: words.match,
    word: 'a position',
    one: [1, 3],
    fn: match,
  },
  LOOKUP: {
    args: 'look for, in range, [answers]',
    does: 'Finds a value in a range in order, or the last one below it.',
    said: words.lookup,
    word: 'a looked-up value',
    one: [1],
    fn: lookUp,
  },
  XLOOKUP: {
    args: 'look for, in range, answers, [if missing], [how to match], [which way]',
    does: 'Finds a value in one range and gives what stands beside it in another.',
    said: words.xlookup,
    word: 'a looked-up value',
    one: [1, 5, 6],
    picks: true,
    cells: true,
    fn: xlookup,
  },
  XMATCH: {
    args: 'look for, in range, [how to match], [which way]',
    does: 'At which place a value stands in a range.',
    phrase: 'where {1} sits in {2}',
    word: 'a position',
    one: [1, 3, 4],
    fn: xmatch,
  },
  INDEX: {
    args: 'range, row, [column], [area]',
    does: 'The value at a row and a column of a range.',
    said: words.index,
    phrase: 'the value at row {2}[, column {3}] of {1}',
    word: 'a value',
    one: [2, 3, 4],
    picks: true,
    cells: true,
    fn: index,
  },
  CHOOSE: {
    args: 'which, value, …',
    does: 'The first, second or third value and so on, by its number.',
    said: words.nth,
    word: 'a choice',
    one: [1],
    chooses: true,
    cells: argument => argument > 1,
    fn: choose,
  },
});

// ---------------------------------------------------------------- arguments

/** An argument that may be left out. */
export const given = (node: FormulaNode | undefined, h: FunctionHelper): FormulaValue =>
  node === undefined ? MISSING : h.ev(node);

/** The last argument of VLOOKUP and MATCH: with nothing after its comma it asks for an exact match. */
const emptied = (node: FormulaNode | undefined, otherwise: number | boolean, h: FunctionHelper): FormulaValue => {
  const value = node === undefined ? otherwise : h.ev(node);
  return value === MISSING ? 0 : value;
};

/**
 * The error an argument of one value is, so that nothing after it is worked out; null for a good one, and for a list
 * that an array formula takes value by value.
 */
function wrongIn<T>(
  value: FormulaValue,
  h: FunctionHelper,
  read: (value: FormulaValue) => T | ErrorValue,
): ErrorValue | null {
  if (takenEach(value, h)) return null;
  const one = read(value) as FormulaValue;
  return isError(one) ? one : null;
}

/** An argument of one value, left out or brought to one. */
const oneIn = (value: FormulaValue, h: FunctionHelper): LiftedValue => (value === MISSING ? MISSING : h.scalar(value));

export const numberOr = (value: LiftedValue | undefined, otherwise: number, h: FunctionHelper): number | ErrorValue =>
  value === undefined || value === MISSING ? otherwise : h.toNumber(value);

// ---------------------------------------------------------------- VLOOKUP, HLOOKUP, MATCH, LOOKUP

/** Excel answers these so where the text is longer than they take it. */
const isTooLong = (value: PlainValue): boolean => typeof value === 'string' && value.length > LONGEST_SOUGHT;

/** What these four look for: 0 for an empty cell, where XLOOKUP and XMATCH look for one that is empty. */
function soughtIn(value: LiftedValue | undefined): PlainValue {
  const one = plain(value);
  return one === BLANK ? 0 : one;
}

/** A function that answers with the error that it is to look for, and works out nothing after it. */
const looking =
  (find: (sought: FormulaValue, args: readonly FormulaNode[], h: FunctionHelper) => FormulaValue): WorksheetFunction =>
  (args, h) => {
    const sought = h.ev(args[0]!);
    return wrongIn(sought, h, value => h.scalar(value)) ?? find(sought, args, h);
  };

function inTable(way: 'down' | 'across'): WorksheetFunction {
  return looking((sought, args, h) => {
    const source = h.ev(args[1]!);
    if (isError(source)) return source;
    if (!isRef(source) && !isArray(source)) return NA;
    const column = h.ev(args[2]!);
    const wrongColumn = wrongIn(column, h, value => h.toNumber(value));
    if (wrongColumn !== null) return wrongColumn;
    const near = emptied(args[3], true, h);
    const wrongNear = wrongIn(near, h, value => h.toBool(value));
    if (wrongNear !== null) return wrongNear;

    const table = tableIn(source, h);
    const keys = way === 'down' ? table.column(0) : table.row(0);
    const width = way === 'down' ? table.width : table.height;
    return liftedValues([sought, column, near], h, ([one, columnGiven, nearGiven]) => {
      const value = soughtIn(one);
      if (isError(value)) return value;
      if (isTooLong(value)) return VALUE;
      const n = h.toNumber(columnGiven!);
      if (isError(n)) return n;
      const approximate = h.toBool(nearGiven!);
      if (isError(approximate)) return approximate;
      const at = whole(n) - 1;
      if (at < 0) return VALUE;
      const found = approximate
        ? lastUpTo(keys, value, h)
        : exactly(keys, value, { texts: 'letters', wild: true }, false, h);
      if (found < 0) return NA;
      if (at >= width) return REF;
      return way === 'down' ? table.cell(found, at) : table.cell(at, found);
    });
  });
}

const match: WorksheetFunction = looking((sought, args, h) => {
  const list = listIn(h.evArray(args[1]!), h);
  if (list === null) return NA;
  const type = emptied(args[2], 1, h);
  return liftedValues([sought, type], h, ([one, typeGiven]) => {
    const value = soughtIn(one);
    if (isError(value)) return value;
    if (isTooLong(value)) return VALUE;
    const n = h.toNumber(typeGiven!);
    if (isError(n)) return n;
    const found =
      n === 0
        ? exactly(list, value, { texts: 'letters', wild: true }, false, h)
        : (n > 0 ? lastUpTo : lastDownTo)(list, value, h);
    return found < 0 ? NA : found + 1;
  });
});

const lookUp: WorksheetFunction = looking((sought, args, h) => {
  // Both lists are worked out as lists in any formula, as Excel does here without Ctrl+Shift+Enter.
  const source = h.evArray(args[1]!);
  const results: FormulaValue = args[2] === undefined ? MISSING : h.evArray(args[2]);
  let keys: List | null;
  let answers: List | null;
  if (results !== MISSING) {
    keys = listIn(source, h);
    answers = listIn(results, h);
    if (keys === null || answers === null) return NA;
  } else {
    const table = tableIn(source, h);
    const wide = table.width > table.height;
    keys = wide ? table.row(0) : table.column(0);
    answers = wide ? table.row(table.height - 1) : table.column(table.width - 1);
  }
  const [among, from] = [keys, answers];
  return liftedValues([sought], h, ([one]) => {
    const value = soughtIn(one);
    if (isError(value)) return value;
    const found = lastUpTo(among, value, h);
    return found < 0 || found >= from.length ? NA : from.at(found);
  });
});

// ---------------------------------------------------------------- XLOOKUP and XMATCH

/** How XLOOKUP and XMATCH differ in their search. */
type XWay = {
  readonly texts: Texts;
  /** The next smaller or larger must be a number for a number, a text for a text. */
  readonly ownKindOnly: boolean;
  /** The search modes that go from last to first. */
  readonly backwards: readonly number[];
};

const XLOOKUP: XWay = { texts: 'agreed', ownKindOnly: false, backwards: [-1, -2] };
const XMATCH: XWay = { texts: 'words', ownKindOnly: true, backwards: [-1] };

/** The match mode and the search mode, or the error they make the answer. */
function modesOf(
  matchGiven: LiftedValue | undefined,
  searchGiven: LiftedValue | undefined,
  h: FunctionHelper,
): readonly [mode: number, search: number] | ErrorValue {
  const mode = numberOr(matchGiven, 0, h);
  if (isError(mode)) return mode;
  const search = numberOr(searchGiven, 1, h);
  if (isError(search)) return search;
  const modes = [whole(mode), whole(search)] as const;
  return modes[0] >= -1 && modes[0] <= 2 && [1, -1, 2, -2].includes(modes[1]) ? modes : VALUE;
}

/** The place found, or -1. */
function xfound(
  list: List,
  value: PlainValue,
  [mode, search]: readonly [number, number],
  way: XWay,
  h: FunctionHelper,
): number {
  const binary = search === 2 || search === -2;
  if (binary) inOrder(list, search === 2 ? 'ascending' : 'descending', h);
  const backwards = way.backwards.includes(search);
  let found = exactly(list, value, { texts: way.texts, wild: mode === 2 }, backwards, h);
  const exact = found >= 0;
  if (!exact && (mode === -1 || mode === 1)) found = nextTo(list, value, mode, way, backwards, h);
  return binary && found >= 0 ? landed(list, found, search, mode, exact, h) : found;
}

/** The greatest item below a value, or the least above it; among equal ones the first met. */
function nextTo(
  list: List,
  value: PlainValue,
  mode: -1 | 1,
  { ownKindOnly }: XWay,
  backwards: boolean,
  h: FunctionHelper,
): number {
  let best = -1;
  let bestItem: PlainValue = BLANK;
  seek(list, backwards, h, (item, place) => {
    if (item === BLANK || isError(item) || (ownKindOnly && !sameKind(item, value))) return false;
    if (order(item, value, h) === mode && (best < 0 || order(item, bestItem, h) === -mode)) {
      best = place;
      bestItem = item;
    }
    return false;
  });
  return best;
}

/** Where a binary search ends that found one of several equal items. */
function landed(list: List, found: number, search: number, mode: number, exact: boolean, h: FunctionHelper): number {
  const item = list.at(found);
  const equalAt = (place: number): boolean =>
    place >= 0 && place < list.length && sameKind(list.at(place), item) && order(list.at(place), item, h) === 0;
  if (!equalAt(found - 1) && !equalAt(found + 1)) return found;
  const step = exact ? (search === 2 ? -1 : 1) : search === 2 && mode === -1 ? 1 : 0;
  if (step === 0) throw new Unsupported('a binary search that lands among equal values');
  let place = found;
  while (equalAt(place + step)) place += step;
  return place;
}

const xmatch: WorksheetFunction = looking((sought, args, h) => {
  const list = listIn(h.evArray(args[1]!), h);
  if (list === null) return VALUE;
  const mode = given(args[2], h);
  const wrongMode = wrongIn(mode, h, value => h.toNumber(value));
  if (wrongMode !== null) return wrongMode;
  const search = given(args[3], h);
  return liftedValues([sought, mode, search], h, ([one, modeGiven, searchGiven]) => {
    const value = plain(one);
    if (isError(value)) return value;
    const modes = modesOf(modeGiven, searchGiven, h);
    if ('kind' in modes) return modes;
    const found = xfound(list, value, modes, XMATCH, h);
    return found < 0 ? NA : found + 1;
  });
});

const xlookup: WorksheetFunction = looking((sought, args, h) => {
  const source = h.ev(args[1]!);
  const list = listIn(source, h);
  if (list === null) return VALUE;
  const results = h.ev(args[2]!);
  const table = tableIn(results, h);
  const tall = tableIn(source, h).height > 1;
  const byRow = tall && table.height === list.length;
  const fitting = (byRow ? table.height : table.width) === list.length;
  const mode = given(args[4], h);
  const wrongMode = wrongIn(mode, h, value => h.toNumber(value));
  if (wrongMode !== null) return wrongMode;
  const search = given(args[5], h);
  const ifNone = (): FormulaValue => {
    const instead = given(args[3], h);
    return instead === MISSING ? NA : instead;
  };

  if (!takenEach(sought, h)) {
    const modes = modesOf(oneIn(mode, h), oneIn(search, h), h);
    if ('kind' in modes) return modes;
    const found = xfound(list, h.scalar(sought), modes, XLOOKUP, h);
    if (found < 0) return ifNone();
    if (!fitting) return VALUE;
    if (isRef(results)) return lineOf(results, byRow ? found : null, byRow ? null : found);
    const { rows } = h.toArray(results);
    return array(byRow ? [rows[found]!] : rows.map(row => [row[found]!]));
  }

  // Of many values looked up, each has one place to answer in.
  let instead: PlainValue | null = null;
  return liftedValues([sought, mode, search], h, ([one, modeGiven, searchGiven]) => {
    const value = plain(one);
    if (isError(value)) return value;
    const modes = modesOf(modeGiven, searchGiven, h);
    if ('kind' in modes) return modes;
    const found = xfound(list, value, modes, XLOOKUP, h);
    if (found < 0) {
      if (instead === null) {
        const none = ifNone();
        if (h.isMany(none)) throw new Unsupported('XLOOKUP of many values with a list for those not found');
        instead = h.scalar(none);
      }
      return instead;
    }
    if (!fitting) return VALUE;
    if ((byRow ? table.width : table.height) > 1)
      throw new Unsupported('XLOOKUP of many values, each with several to answer');
    return byRow ? table.cell(found, 0) : table.cell(0, found);
  });
});

// ---------------------------------------------------------------- INDEX and CHOOSE

/** One row, one column, one cell or all of a reference's first area; places from 0, null for all. */
function lineOf(reference: RefValue, row: number | null, column: number | null): RefValue {
  const area = reference.areas[0]!;
  return refValue([
    {
      sheet: area.sheet,
      top: area.top + (row ?? 0),
      left: area.left + (column ?? 0),
      bottom: row === null ? area.bottom : area.top + row,
      right: column === null ? area.right : area.left + column,
    },
  ]);
}

const index: WorksheetFunction = (args, h) => {
  // What it picks from is worked out as a list in any formula: INDEX(A1:A9*B1:B9,0) is every product, or the first.
  const source = h.evArray(args[0]!);
  if (isError(source)) return source;
  const numbers: FormulaValue[] = [];
  for (const node of args.slice(1)) {
    const value = h.ev(node);
    const wrong = wrongIn(value, h, one => h.toNumber(one));
    if (wrong !== null) return wrong;
    numbers.push(value);
  }
  const [row = MISSING, column = MISSING, areaGiven = MISSING] = numbers;

  let from: FormulaValue = source;
  if (isRef(source)) {
    const n = areaGiven === MISSING ? 1 : h.toNumber(areaGiven);
    if (isError(n)) return n;
    const area = source.areas[whole(n) - 1];
    if (area === undefined) return REF;
    from = refValue([area]);
  }
  const table = tableIn(from, h);
  /** The row and column asked for, 0 for all of them; an error where there is no such. */
  const placesOf = (rowGiven: LiftedValue, columnGiven: LiftedValue): readonly [number, number] | ErrorValue => {
    const rowNumber = numberOr(rowGiven, 0, h);
    if (isError(rowNumber)) return rowNumber;
    const columnNumber = numberOr(columnGiven, 0, h);
    if (isError(columnNumber)) return columnNumber;
    let r = whole(rowNumber);
    let c = whole(columnNumber);
    // Of a single row, one number alone counts the columns; with a comma after it, it does not.
    if (args.length === 2 && table.height === 1 && (table.width > 1 || !isRef(from))) [r, c] = [1, r];
    return r < 0 || c < 0 || r > table.height || c > table.width ? REF : [r, c];
  };

  if (takenEach(row, h) || takenEach(column, h)) {
    return liftedValues([row, column], h, ([rowGiven, columnGiven]) => {
      const places = placesOf(rowGiven!, columnGiven!);
      if ('kind' in places) return places;
      const r = places[0] === 0 && table.height === 1 ? 1 : places[0];
      const c = places[1] === 0 && table.width === 1 ? 1 : places[1];
      if (r === 0 || c === 0) throw new Unsupported('INDEX asked for several whole rows or columns at once');
      return table.cell(r - 1, c - 1);
    });
  }
  const places = placesOf(oneIn(row, h), oneIn(column, h));
  if ('kind' in places) return places;
  const [r, c] = places;
  if (isRef(from)) return lineOf(from, r === 0 ? null : r - 1, c === 0 ? null : c - 1);
  if (r > 0 && c > 0) return table.cell(r - 1, c - 1);
  const { rows } = h.toArray(from);
  if (r > 0) return array([rows[r - 1]!]);
  return array(c > 0 ? rows.map(cells => [cells[c - 1]!]) : rows);
};

const choose: WorksheetFunction = (args, h) => {
  const which = h.ev(args[0]!);
  if (takenEach(which, h)) {
    // Over a list of numbers every choice is worked out, and each place takes its own element.
    return liftedValues([which, ...args.slice(1).map(node => h.ev(node))], h, ([one, ...choices]) => {
      const n = h.toNumber(one!);
      if (isError(n)) return n;
      const chosen = choices[whole(n) - 1];
      return chosen === undefined ? VALUE : chosen === MISSING ? 0 : (chosen as PlainValue);
    });
  }
  const n = h.toNumber(which);
  if (isError(n)) return n;
  const node = args[whole(n)];
  if (whole(n) < 1 || node === undefined) return VALUE;
  const value = h.ev(node);
  return value === MISSING ? 0 : value;
};
