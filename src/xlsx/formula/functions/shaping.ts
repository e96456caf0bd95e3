/**
 * Lists given another shape: stacked, laid out in one line, wrapped, cut and grown. A form of argument whose answer in
 * Excel is not known is refused.
 */
import type {
  ErrorValue,
  FormulaNode,
  FormulaValue,
  FunctionFamily,
  FunctionHelper,
  PlainValue,
  WorksheetFunction,
} from '../types.ts';
import { array, isArray, isBlank, isError, isRef, MISSING, NA, NUM, tallOf, VALUE } from '../values.ts';
import { eachItem, unasked, whole } from './common.ts';
import { fits, listOf, madeCalc, type Row, type Rows, turned } from './lists.ts';

/**
 * Built by a call because `cut(taken)`, `cut(dropped)` and `expand` read constants set further
 * down. Functions that differ only in direction share a maker, and its argument tells which one is
 * meant.
 */
export const shaping = (): FunctionFamily => ({
  VSTACK: {
    args: 'range, …',
    most: 254,
    does: 'Puts ranges under one another.',
    fn: stacked(false),
  },
  HSTACK: {
    args: 'range, …',
    most: 254,
    does: 'Puts ranges beside one another.',
    fn: stacked(true),
  },
  TOCOL: {
    args: 'range, [leave out], [by column]',
    does: 'All the values of a range in one column.',
    fn: inLine(values => values.map(value => [value])),
  },
  TOROW: {
    args: 'range, [leave out], [by column]',
    does: 'All the values of a range in one row.',
    fn: inLine(values => [values]),
  },
  WRAPROWS: {
    args: 'list, how many, [fill with]',
    does: 'Breaks a list into rows of so many values.',
    fn: wrapped(false),
  },
  WRAPCOLS: {
    args: 'list, how many, [fill with]',
    does: 'Breaks a list into columns of so many values.',
    fn: wrapped(true),
  },
  CHOOSECOLS: {
    args: 'range, column, …',
    most: 254,
    does: 'Only the columns you name; -1 is the last.',
    fn: chosen(true),
  },
  CHOOSEROWS: {
    args: 'range, row, …',
    most: 254,
    does: 'Only the rows you name; -1 is the last.',
    fn: chosen(false),
  },
  TAKE: {
    args: 'range, rows, [columns]',
    does: 'The first rows or columns of a range; below zero, the last.',
    cells: 'maybe',
    fn: cut(taken),
  },
  DROP: {
    args: 'range, rows, [columns]',
    does: 'A range without its first rows or columns; below zero, without its last.',
    cells: 'maybe',
    fn: cut(dropped),
  },
  EXPAND: {
    args: 'range, rows, [columns], [fill with]',
    does: 'A range made larger, the new cells filled.',
    fn: expand,
  },
});

/** A count cut toward zero; null when left out. */
function wholeOf(node: FormulaNode | undefined, h: FunctionHelper): number | ErrorValue | null {
  // An argument that is absent and one written with nothing in it both come back as null, apart
  // from a real 0. Callers therefore fall back with ?? and not with ||.
  const value: FormulaValue = node === undefined ? MISSING : h.evArray(node);
  if (value === MISSING) return null;
  // `unasked` does not return, so the lines after it can count on a single value.
  if (h.isMany(value)) unasked('a list where a count goes');
  const n = h.toNumber(value);
  return isError(n) ? n : whole(n);
}

/** What places that no value reaches hold. */
function padOf(node: FormulaNode | undefined, h: FunctionHelper): PlainValue {
  // No fourth argument means #N/A, but a comma with nothing after it is refused, so the two cases
  // must be kept apart.
  if (node === undefined) return NA;
  const value = h.evArray(node);
  if (value === MISSING) unasked('an empty pad');
  if (h.isMany(value)) unasked('a list as the pad');
  return h.scalar(value);
}

/**
 * The row must not be longer than the width, or the array for the rest would get a length below
 * zero. A full row is handed back itself and not as a copy, so callers must not write into the
 * result.
 */
const filledTo = (row: Row, width: number, pad: PlainValue): Row =>
  row.length === width ? row : [...row, ...new Array<PlainValue>(width - row.length).fill(pad)];

/**
 * HSTACK is VSTACK on turned lists. HSTACK({1;2},3) stacks 1, 2 over 3 and #N/A, and turning that
 * back gives the rows 1, 3 and 2, #N/A.
 */
function stacked(across: boolean): WorksheetFunction {
  return (args, h) => {
    const lists: Rows[] = [];
    for (const node of args) {
      if (node.t === 'missing') unasked('an argument left out of a stack');
      const list = listOf(node, h);
      // An error in a cell or a list is one of its values; an error by itself is the answer.
      if (isError(list)) return list;
      lists.push(across ? turned(list.rows) : list.rows);
    }
    // The first row speaks for its whole list, since the rows of a list are equally long and there
    // is at least one.
    const width = Math.max(...lists.map(rows => rows[0]!.length));
    // The heights add up and the widest list sets the width; the size is checked before the filled
    // rows are made.
    fits(
      lists.reduce((height, rows) => height + rows.length, 0),
      width,
    );
    const rows = lists.flatMap(list => list.map(row => filledTo(row, width, NA)));
    return array(across ? turned(rows) : rows);
  };
}

/** TOCOL and TOROW. */
function inLine(laid: (values: Row) => Rows): WorksheetFunction {
  return (args, h) => {
    const list = listOf(args[0]!, h);
    if (isError(list)) return list;
    // Cut to a whole number before the range check, so 1.9 counts as 1.
    const leaveOut = wholeOf(args[1], h) ?? 0;
    if (isError(leaveOut)) return leaveOut;
    if (leaveOut < 0 || leaveOut > 3) return VALUE;
    const downColumns = args[2] === undefined ? false : h.bool(args[2]);
    if (isError(downColumns)) return downColumns;
    // 1 leaves out blanks, 2 leaves out errors and 3 both: odd numbers test for blanks, numbers
    // from 2 up test for errors.
    const stays = (value: PlainValue) => !(leaveOut % 2 === 1 && isBlank(value)) && !(leaveOut >= 2 && isError(value));
    // Of a whole column only the filled part is gone through where its empty rest falls away.
    const { head, last, height } = tallOf(list);
    // With nothing left out the length is known now and is checked before the values are gathered;
    // otherwise it is known only after the filter, and the check comes later.
    if (leaveOut === 0) fits(height * last.length, 1);
    // If no value of the last row would stay, going through `head` is enough. TOCOL(A:B,3) drops
    // blanks, so the empty rest adds nothing; with 2 the blanks stay and all rows are needed.
    const rows = last.some(stays) || head.length === 0 ? list.rows : head;
    // Reading by column is reading the turned list by row: {1,2;3,4} gives 1, 3, 2, 4.
    const values = (downColumns ? turned(rows) : rows).flatMap(row => row.filter(stays));
    if (values.length === 0) unasked('every value left out');
    if (leaveOut !== 0) fits(values.length, 1);
    return array(laid(values));
  };
}

function wrapped(inColumns: boolean): WorksheetFunction {
  return (args, h) => {
    const list = listOf(args[0]!, h);
    if (isError(list)) return list;
    const count = wholeOf(args[1], h);
    // Checked before the number tests below, where null would pass for 0.
    if (count === null) unasked('a count left out');
    if (isError(count)) return count;
    const pad = padOf(args[2], h);
    const { rows } = list;
    // Only a single row or a single column can be wrapped. This comes after the pad is read, so a
    // pad that is refused wins over #VALUE!.
    if (rows.length > 1 && rows[0]!.length > 1) return VALUE;
    if (count < 1) return NUM;
    const values = rows.length > 1 ? rows.map(row => row[0]!) : rows[0]!;
    // A count beyond the length is brought down to it, so three values wrapped at 5 make one row
    // of three with no fill.
    const width = Math.min(count, values.length);
    fits(Math.ceil(values.length / width), width);
    const lines: Row[] = [];
    // Five values at 2 make 1, 2 then 3, 4 then 5 and the pad; WRAPCOLS turns these lines into
    // columns at the end.
    for (let i = 0; i < values.length; i += width) lines.push(filledTo(values.slice(i, i + width), width, pad));
    return array(inColumns ? turned(lines) : lines);
  };
}

/** CHOOSEROWS and CHOOSECOLS. */
function chosen(columns: boolean): WorksheetFunction {
  return (args, h) => {
    const list = listOf(args[0]!, h);
    if (isError(list)) return list;
    // Columns are picked as rows of the turned list, and the picks are turned back at the end.
    const lines = columns ? turned(list.rows) : list.rows;
    const picked: Row[] = [];
    for (const node of args.slice(1)) {
      if (node.t === 'missing') unasked('a position left out');
      const positions = listOf(node, h);
      if (isError(positions)) unasked('an error as a position');
      const wrong = eachItem(positions, value => {
        if (isError(value)) unasked('an error as a position');
        const n = h.toNumber(value);
        if (isError(n)) return n;
        const position = whole(n);
        // Counting from the end, -1 of three lines is index 2. Positions 4 and -4 find nothing and
        // give #VALUE!; 0 would also miss, and is named in the test below.
        const line = lines[position > 0 ? position - 1 : lines.length + position];
        if (position === 0 || line === undefined) return VALUE;
        // The same line may be picked again and again; the row itself is added, not a copy.
        picked.push(line);
        return null;
      });
      if (wrong !== null) return wrong;
    }
    // One argument may hold many positions, so the number of lines is known only here.
    fits(picked.length, picked[0]!.length);
    return array(columns ? turned(picked) : picked);
  };
}

// ---------------------------------------------------------------- TAKE, DROP and EXPAND

type Ends = <T>(lines: readonly T[], count: number) => readonly T[];

/**
 * A count past the length takes all there is; 0 takes nothing, which `cut` answers with #CALC!.
 */
const taken: Ends = (lines, count) => (count < 0 ? lines.slice(count) : lines.slice(0, count));

/**
 * 0 must go to the second branch: slice(0) keeps all the lines, where slice(0, 0) would keep none.
 */
const dropped: Ends = (lines, count) => (count < 0 ? lines.slice(0, count) : lines.slice(count));

function cut(ends: Ends): WorksheetFunction {
  return (args, h) => {
    // The value is kept before it becomes a list, because the end of this function must know
    // whether it came from cells.
    const from = h.evArray(args[0]!);
    if (isError(from)) return from;
    const list = h.toArray(from);
    const height = wholeOf(args[1], h);
    if (isError(height ?? 0)) return height as ErrorValue;
    const width = wholeOf(args[2], h);
    if (isError(width ?? 0)) return width as ErrorValue;
    // null leaves that direction whole. TAKE({1,2;3,4},,-1) keeps both rows and takes the last
    // value of each: 2 and 4.
    const rows = height === null ? list.rows : ends(list.rows, height as number);
    const left = width === null ? rows : rows.map(row => ends(row, width as number));
    // The number of rows is tested first, since without rows there is no first row to measure.
    if (left.length === 0 || left[0]!.length === 0) return madeCalc(h);
    // The mark follows the list through nested calls, so DROP(TAKE(A1:A3,2),1) still has it and
    // ROW of that is refused. A list written out, as in TAKE({1;2},1), goes without it.
    return isRef(from) || (isArray(from) && from.maybeCells) ? { ...array(left), maybeCells: true } : array(left);
  };
}

const expand: WorksheetFunction = (args, h) => {
  const list = listOf(args[0]!, h);
  if (isError(list)) return list;
  const { rows } = list;
  // A size left out stays as it is, so EXPAND({1,2},,3) grows in width only.
  const height = wholeOf(args[1], h) ?? rows.length;
  if (isError(height)) return height;
  const width = wholeOf(args[2], h) ?? rows[0]!.length;
  if (isError(width)) return width;
  const pad = padOf(args[3], h);
  // A list is only grown here; a size under its own is an error and not a cut.
  if (height < rows.length || width < rows[0]!.length) return VALUE;
  fits(height, width);
  const grown = rows.map(row => filledTo(row, width, pad));
  const empty = new Array<PlainValue>(width).fill(pad);
  // The added rows are all one and the same array, so none may be written to. The list being grown
  // is the new one from `map`, and the source keeps its length.
  while (grown.length < height) grown.push(empty);
  return array(grown);
};
