/** The functions that answer lists: made, sorted, sifted, each value once; and the cells a formula spills over. */
import { isOneCell } from '../../read/areas.ts';
import { chargeList } from '../budget.ts';
import type {
  ErrorValue,
  FormulaNode,
  FormulaValue,
  FunctionFamily,
  FunctionHelper,
  PlainValue,
  WorksheetFunction,
} from '../types.ts';
import {
  array,
  isArray,
  isBlank,
  isError,
  MISSING,
  num,
  REF,
  refValue,
  tallArray,
  tallOf,
  Unsupported,
  VALUE,
} from '../values.ts';
import { isRefusal, type Key, wordKey } from './columns.ts';
import { oneArea, whole } from './common.ts';
import { fits, listOf, madeCalc, type Row, type Rows, turned, valuesOf } from './lists.ts';

/**
 * A function rather than a plain object, because the constants it names, such as `spill`, are
 * declared further down and could not be read yet while the module loads.
 */
export const arrays = (): FunctionFamily => ({
  ANCHORARRAY: {
    args: 'cell',
    does: 'The cells that the formula in a cell spills over, written as C1#.',
    phrase: 'the whole answer of {1}',
    word: 'a whole answer',
    cells: true,
    fn: spill,
  },
  SEQUENCE: {
    args: 'rows, [columns], [start], [step]',
    does: 'A list of numbers that go up by a step.',
    fn: sequence,
  },
  SORT: {
    args: 'range, [by which], [up or down], [by column]',
    does: 'The range in order; -1 puts the largest first.',
    fn: sort,
  },
  SORTBY: {
    args: 'list, by, [up or down], …',
    most: 253,
    does: 'The list in the order of another one.',
    // A list and one key, or a list and whole pairs of key and direction: 2, 3, 5, 7 … arguments.
    // Only a lone key may come without its direction.
    takes: count => count === 2 || count % 2 === 1,
    fn: sortBy,
  },
  FILTER: {
    args: 'range, which to keep, [if none]',
    does: 'Only the rows or columns of a range where a test is true.',
    fn: filter,
  },
  UNIQUE: {
    args: 'range, [by column], [only once]',
    does: 'Each value of a range once.',
    fn: unique,
  },
});

/** A count, an index or an order: one value, cut toward zero. */
function wholeOf(node: FormulaNode | undefined, otherwise: number, h: FunctionHelper): number | ErrorValue {
  // 2.9 becomes 2 and -0.5 becomes 0, so callers that check the sign see the number after the cut.
  const n = numberOf(node, otherwise, h);
  return isError(n) ? n : whole(n);
}

/**
 * An argument that is absent and one written but left empty both take `otherwise`. The fraction is
 * kept, which SEQUENCE needs for its start and step.
 */
function numberOf(node: FormulaNode | undefined, otherwise: number, h: FunctionHelper): number | ErrorValue {
  const value: FormulaValue = node === undefined ? MISSING : h.ev(node);
  return value === MISSING ? otherwise : h.toNumber(value);
}

const flagOf = (node: FormulaNode | undefined, h: FunctionHelper): boolean | ErrorValue =>
  node === undefined ? false : h.bool(node);

// ---------------------------------------------------------------- spills and sequences

const spill: WorksheetFunction = (args, h) => {
  const value = h.ev(args[0]!);
  if (isError(value)) return value;
  const area = oneArea(value);
  // The argument must still be a reference to a single cell here; a plain value or a wider area is
  // #REF! before the model is asked.
  if (area === null || !isOneCell(area)) return REF;
  const block = h.ctx.model.spillAt(area.sheet, area.top, area.left);
  // The block has no sheet of its own, so it takes that of the cell asked about. The answer is a
  // reference, not a copy of the values.
  return block === null ? REF : refValue([{ ...block, sheet: area.sheet }]);
};

const sequence: WorksheetFunction = (args, h) => {
  const height = wholeOf(args[0], 1, h);
  const width = wholeOf(args[1], 1, h);
  if (isError(height)) return height;
  if (isError(width)) return width;
  const start = numberOf(args[2], 1, h);
  const step = numberOf(args[3], 1, h);
  if (isError(start)) return start;
  if (isError(step)) return step;
  // The sign is checked before the zero, so SEQUENCE(-1,0) is #VALUE! and not #CALC!.
  if (height < 0 || width < 0) return VALUE;
  if (height === 0 || width === 0) return madeCalc(h);
  // Has to come before the rows are allocated: a size such as 1048576 by 2 is refused here.
  fits(height, width);
  const rows = new Array<Row>(height);
  // Added up one by one, which shows in the last digits.
  let value = start;
  // Hands out the present number and then steps on, so the order of the calls is the order of the
  // numbers. Filling row by row gives 1, 2, 3 and then 4, 5, 6 for two rows of three.
  const next = (): PlainValue => {
    const now = num(value);
    value += step;
    return now;
  };
  for (let i = 0; i < height; i++) rows[i] = width === 1 ? [next()] : Array.from({ length: width }, next);
  return array(rows);
};

// ---------------------------------------------------------------- sorting

/** Numbers, texts, FALSE and TRUE, errors; empty cells are last whichever way a list is sorted. */
function rankOf(value: PlainValue): number {
  if (typeof value === 'number') return 1;
  if (typeof value === 'string') return 2;
  return typeof value === 'boolean' ? 3 : 4;
}

function order(a: PlainValue, b: PlainValue, down: boolean, h: FunctionHelper): number {
  // Empty cells are settled before `down` is looked at; if they went through the last line, a
  // descending sort would put them first.
  if (isBlank(a) || isBlank(b)) return isBlank(a) ? (isBlank(b) ? 0 : 1) : -1;
  let up = rankOf(a) - rankOf(b);
  // Two errors have the same rank and are compared no further, so #N/A and #REF! tie and keep
  // their order.
  if (up === 0) {
    if (typeof a === 'string') up = h.compareText(a, b as string);
    else if (typeof a !== 'object') up = Number(a) - Number(b);
  }
  return down ? -up : up;
}

/**
 * `values` holds one value for each line, at the line's place before sorting.
 */
type SortKey = { readonly values: Row; readonly down: boolean };

/** Lines in the order of their keys, the first that differs deciding; tied lines stay as they were. */
function inOrder(lines: Rows, keys: readonly SortKey[], h: FunctionHelper): Rows {
  // A line is compared with about as many others as its list can be halved.
  h.spend(Math.ceil((lines.length * keys.length * (4 + Math.log2(lines.length))) / 2));
  // Places are sorted instead of the lines, so that every key can still be read by a line's first
  // place; the lines are fetched at the end.
  return lines
    .map((_line, place) => place)
    .sort((a, b) => {
      for (const { values, down } of keys) {
        const found = order(values[a]!, values[b]!, down, h);
        if (found !== 0) return found;
      }
      // Not turned by `down`: tied lines keep their order in a descending sort too.
      return a - b;
    })
    .map(place => lines[place]!);
}

/** SORT's index or order: one whole number, or a list of them, one for each key. */
function wholesOf(node: FormulaNode | undefined, h: FunctionHelper): readonly number[] | ErrorValue {
  const value: FormulaValue = node === undefined ? MISSING : h.ev(node);
  if (value === MISSING) return [1];
  // An array is taken value by value anywhere, a range of many cells only in an array formula.
  // Elsewhere the range is brought to one value.
  const listed = isArray(value) || (h.ctx.array && h.isMany(value));
  const wholes: number[] = [];
  for (const one of listed ? valuesOf(h.toArray(value)) : [h.scalar(value)]) {
    const n = h.toNumber(one);
    if (isError(n)) return n;
    wholes.push(whole(n));
  }
  return wholes;
}

const sort: WorksheetFunction = (args, h) => {
  const list = listOf(args[0]!, h);
  if (isError(list)) return list;
  const indexes = wholesOf(args[1], h);
  const orders = wholesOf(args[2], h);
  // An error is an object with a `kind`, which a list of numbers lacks; this tells the two apart.
  if ('kind' in indexes) return indexes;
  if ('kind' in orders) return orders;
  const byColumn = flagOf(args[3], h);
  if (isError(byColumn)) return byColumn;
  if (orders.some(order => order !== 1 && order !== -1)) return VALUE;
  // One order serves all keys; otherwise there must be one for each key.
  if (orders.length !== 1 && orders.length !== indexes.length)
    throw new Unsupported('SORT with another count of orders than of what it sorts by');
  const { head, last, height } = tallOf(list);
  // An index picks a column when rows are sorted, and a row when columns are. This is the bound
  // that keeps `line[index - 1]` inside the line.
  const length = byColumn ? height : last.length;
  if (indexes.some(index => index < 1 || index > length)) return VALUE;
  const keyed = (lines: Rows) =>
    inOrder(
      lines,
      indexes.map((index, i) => ({
        values: lines.map(line => line[index - 1]!),
        down: (orders[i] ?? orders[0]) === -1,
      })),
      h,
    );
  // Columns are sorted by making them lines and turning the result back: {3,1,2} becomes three
  // lines of one value, is sorted by the first, and ends as {1,2,3}.
  if (byColumn) return array(turned(keyed(turned(list.rows))));
  // Empty keys end a list sorted either way, so the empty rest of a column stays where it is.
  return last.every(isBlank) ? tallArray({ head: keyed(head), last, height }) : array(keyed(list.rows));
};

const sortBy: WorksheetFunction = (args, h) => {
  const list = listOf(args[0]!, h);
  if (isError(list)) return list;
  const asked: { readonly by: Rows; readonly down: boolean }[] = [];
  for (let i = 1; i < args.length; i += 2) {
    const by = listOf(args[i]!, h);
    if (isError(by)) return by;
    const direction = wholeOf(args[i + 1], 1, h);
    if (isError(direction)) return direction;
    if (direction !== 1 && direction !== -1) return VALUE;
    asked.push({ by: by.rows, down: direction === -1 });
  }
  const first = asked[0]!.by;
  // The first key alone decides the direction: one row of several values sorts columns, anything
  // else sorts rows. Later keys have to fit that choice.
  const byColumn = first.length === 1 && first[0]!.length > 1;
  const lines = byColumn ? turned(list.rows) : list.rows;
  const keys: SortKey[] = [];
  for (const { by, down } of asked) {
    // Brings a key to a single row, one value for each line. For {"x";"y"} by {2,1}, columns are
    // sorted, of which there is one, so two key values give #VALUE!.
    const across = byColumn ? by : turned(by);
    if (across.length !== 1 || across[0]!.length !== lines.length) return VALUE;
    keys.push({ values: across[0]!, down });
  }
  const sorted = inOrder(lines, keys, h);
  return array(byColumn ? turned(sorted) : sorted);
};

// ---------------------------------------------------------------- sifting

/** Whether a value of "include" keeps its line. */
function keeps(value: PlainValue): boolean | ErrorValue {
  // Any text is an error, even one that reads TRUE. Numbers other than 0 keep the line, and an
  // empty cell drops it.
  if (typeof value === 'string') return VALUE;
  if (typeof value !== 'object') return value !== false && value !== 0;
  return isError(value) ? value : false;
}

const filter: WorksheetFunction = (args, h) => {
  const list = listOf(args[0]!, h);
  if (isError(list)) return list;
  const include = listOf(args[1]!, h);
  if (isError(include)) return include;
  const lines = tallOf(list);
  const marks = tallOf(include);
  const byRow = marks.last.length === 1 && marks.height === lines.height;
  // Marks that are not one for each row must be a single row with one for each column.
  // FILTER({1;2},TRUE) passes this way: its one mark keeps the one column, and with it both rows.
  if (!byRow && !(marks.height === 1 && marks.last.length === lines.last.length)) return VALUE;

  const kept: number[] = [];
  const values = byRow ? marks.head.map(row => row[0]!) : include.rows[0]!;
  h.spend(values.length);
  for (let i = 0; i < values.length; i++) {
    const keep = keeps(values[i]!);
    if (isError(keep)) return keep;
    if (keep) kept.push(i);
  }
  // Past the listed marks, `last` stands for all the rows that remain, so it is judged once and
  // its verdict holds to the end.
  if (byRow && marks.height > values.length) {
    const rest = keeps(marks.last[0]!);
    if (isError(rest)) return rest;
    if (rest) for (let i = values.length; i < marks.height; i++) kept.push(i);
  }
  // The third argument is worked out only when nothing was kept, so an error in it does not show
  // otherwise.
  if (kept.length === 0) {
    const instead: FormulaValue = args[2] === undefined ? MISSING : h.evArray(args[2]);
    return instead === MISSING ? madeCalc(h) : instead;
  }
  return array(
    byRow ? kept.map(i => lines.head[i] ?? lines.last) : list.rows.map(row => kept.map(column => row[column]!)),
  );
};

// ---------------------------------------------------------------- each value once

function same(a: PlainValue, b: PlainValue, h: FunctionHelper): boolean {
  // Values of different types differ, so 1 and "1" are two values, while two errors are the same
  // when their codes are.
  if (typeof a === 'string' && typeof b === 'string') return h.textEqual(a, b);
  return isError(a) ? isError(b) && a.code === b.code : a === b;
}

/** What the only value of a line shares with every value that may be the same; null for a text that cannot be placed. */
function valueKey(value: PlainValue): Key | null {
  // The leading mark keeps texts and errors apart from each other and from the bare numbers and
  // booleans.
  if (typeof value !== 'string') return typeof value === 'object' ? (isError(value) ? `#${value.code}` : '') : value;
  try {
    return `"${wordKey(value)}`;
  } catch (refusal) {
    // Only a refusal means that the text has no key; anything else thrown, such as a spent budget,
    // must go on up.
    if (!isRefusal(refusal)) throw refusal;
    return null;
  }
}

/**
 * What a line shares with every line that may be the same. A column whose texts cannot all be placed in Excel's order is
 * left out of it: such texts are compared one by one, and refuse there.
 */
function lineKeys(lines: Rows): readonly Key[] {
  const columns = lines[0]!.map((_value, column) => {
    const keys = lines.map(line => valueKey(line[column]!));
    // When one text of a column has no key, all its texts share one. Giving that to the refused
    // text alone would keep it from being compared with a placed text that may equal it.
    return keys.includes(null) ? keys.map((key, i) => (typeof lines[i]![column] === 'string' ? '"' : key!)) : keys;
  }) as (readonly Key[])[];
  // Joined keys may coincide for lines that differ. That costs a comparison but no wrong answer,
  // since `unique` compares the values as well.
  return columns.length === 1 ? columns[0]! : lines.map((_line, i) => columns.map(keys => keys[i]!).join(';'));
}

const unique: WorksheetFunction = (args, h) => {
  const list = listOf(args[0]!, h);
  if (isError(list)) return list;
  const byColumn = flagOf(args[1], h);
  const once = flagOf(args[2], h);
  if (isError(byColumn)) return byColumn;
  if (isError(once)) return once;
  const { head, last, height } = tallOf(list);
  const rest = height - head.length;
  // The rows after `head` all say what `last` says, so one line stands for them and is counted
  // `rest` times below.
  const lines = byColumn ? turned(list.rows) : rest > 0 ? [...head, last] : head;

  // A million lines may each be another one: of each there is a number, not a record.
  const width = lines[0]!.length;
  chargeList(lines.length, width);
  h.spend(lines.length * (width === 1 ? 2 : 4 * width));
  const firstOf = new Map<Key, number>();
  // Chains lines that share a key but differ. It holds the next line's place plus one, so the 0 it
  // starts with means the end of a chain.
  const next = new Int32Array(lines.length);
  const times = new Int32Array(lines.length);
  lineKeys(lines).forEach((key, i) => {
    const line = lines[i]!;
    let before = -1;
    let like = firstOf.get(key) ?? -1;
    // Follows the chain to a line that is the same throughout; `before` stays on the last one that
    // differed, where a new line is hung.
    while (like >= 0 && !lines[like]!.every((value, column) => same(value, line[column]!, h))) {
      before = like;
      like = next[like]! - 1;
    }
    if (like < 0) {
      if (before < 0) firstOf.set(key, i);
      else next[before] = i + 1;
    }
    // Counts go to the first line of its kind. With 5 rows listed of a height of 8, the line at
    // place 5 adds 3, so "only once" drops it.
    times[like < 0 ? i : like]! += !byColumn && i === head.length ? rest : 1;
  });
  // Later repeats have a count of 0 and fall out, which leaves the first spelling: of "a" and "A"
  // the "a" stays.
  const kept = lines.filter((_line, i) => (once ? times[i] === 1 : times[i]! > 0));
  if (kept.length === 0) return madeCalc(h);
  return array(byColumn ? turned(kept) : kept);
};
