/** Where cells are and how many; references written as text, and those worked out from text or from other cells. */
import { colName, MAX_COL, MAX_ROW } from '../../read/view.ts';
import { charge, listBytes } from '../budget.ts';
import { parse } from '../parser.ts';
import { hasColumns } from '../structured.ts';
import type { FormulaNode, FunctionFamily, FunctionHelper, PlainValue, WorksheetFunction } from '../types.ts';
import { array, isError, isRef, MISSING, notCells, REF, refValue, Unsupported, VALUE } from '../values.ts';
import { type LiftedValue, lifted, oneArea, whole } from './common.ts';
import { turned } from './lists.ts';
import { given, numberOr } from './lookup.ts';
import { tableIn } from './lookuplist.ts';

/**
 * Why OFFSET and INDIRECT are refused. The text reads on from the function's name and a comma, as
 * GEOMEAN's own reason does.
 */
const PICKS_CELLS = 'which picks the cells it reads while it calculates';

/**
 * The table is made by a call because `transpose`, `offset` and `indirect` are constants set
 * further down; a plain object here would read them before they have a value.
 */
export const references = (): FunctionFamily => ({
  ROW: {
    args: '[cell]',
    does: 'The row number of a cell, or of this one.',
    phrase: 'the row number of [{1}]',
    word: 'a row number',
    tells: 'place',
    inCells: 'all',
    fn: placeOf('row'),
  },
  COLUMN: {
    args: '[cell]',
    does: 'The column number of a cell, or of this one.',
    phrase: 'the column number of [{1}]',
    word: 'a column number',
    tells: 'place',
    inCells: 'all',
    fn: placeOf('col'),
  },
  ROWS: {
    args: 'range',
    does: 'How many rows a range has.',
    phrase: 'how many rows are in {1}',
    word: 'a count of rows',
    tells: 'size',
    fn: sizeOf('row'),
  },
  COLUMNS: {
    args: 'range',
    does: 'How many columns a range has.',
    phrase: 'how many columns are in {1}',
    word: 'a count of columns',
    tells: 'size',
    fn: sizeOf('col'),
  },
  AREAS: {
    args: 'range',
    does: 'How many blocks of cells a reference has.',
    phrase: 'how many blocks are in {1}',
    word: 'a count of blocks',
    tells: 'size',
    notTyped: true,
    // The count is of blocks, not of cells: (A1:A2,A3:A5) gives 2. A value that is no reference
    // has no blocks, so `notCells` settles the answer.
    fn: (args, h) => {
      const value = h.ev(args[0]!);
      return isRef(value) ? value.areas.length : notCells(value);
    },
  },
  TRANSPOSE: {
    args: 'range',
    does: 'A range with its rows and columns swapped.',
    phrase: '{1} with its rows and columns swapped',
    word: 'a table',
    fn: transpose,
  },
  ADDRESS: {
    args: 'row, column, [dollar signs], [as A1], [sheet]',
    does: 'The reference of a cell, as text.',
    phrase: 'the address of the cell at row {1}, column {2}[, on the sheet {5}]',
    word: 'an address',
    one: 'all',
    // Inside this arrow `given` is the list of values handed over by `lifted`, and it hides the
    // imported function of the same name.
    fn: (args, h) => lifted(args, h, given => address(given, h)),
  },
  OFFSET: {
    args: 'from, down, across, [height], [width]',
    does: 'The cells so many rows down and columns across from others.',
    phrase: 'what is {2} rows down and {3} columns across from {1}[, {4} high][, {5} wide]',
    word: 'some cells',
    one: [2, 3, 4, 5],
    unsupported: PICKS_CELLS,
    drawOk: true,
    volatile: true,
    picks: true,
    lines: 'counts its cells from another',
    notTyped: true,
    cells: true,
    fn: offset,
  },
  INDIRECT: {
    args: 'text, [as A1]',
    does: 'The cells that a text names.',
    phrase: 'what is in the cells that {1} names',
    word: 'some cells',
    one: 'all',
    unsupported: PICKS_CELLS,
    drawOk: true,
    volatile: true,
    picks: true,
    lines: 'builds a reference from text',
    sheets: { why: 'builds a reference from text', after: ['rename', 'add', 'copy', 'delete'] },
    notTyped: true,
    cells: true,
    fn: indirect,
  },
});

// ---------------------------------------------------------------- where cells are and how many

function placeOf(way: 'row' | 'col'): WorksheetFunction {
  return (args, h) => {
    const value = given(args[0], h);
    // With no cell named, the answer is the place of the formula's own cell, which the context
    // carries.
    if (value === MISSING) return h.ctx[way];
    if (isError(value)) return value;
    if (!isRef(value)) return notCells(value);
    // Only the first block of a reference counts here, where `sizeOf` turns several blocks down.
    const { top, left, bottom, right } = value.areas[0]!;
    const [first, last] = way === 'row' ? [top, bottom] : [left, right];
    // Outside an array calculation a range answers with its first line alone: ROW(A3:A5) is 3.
    if (!h.ctx.array || !h.isMany(value)) return first;
    const count = last - first + 1;
    // The budget hears of the work before a list of that length is built. In an array calculation
    // ROW(A3:A5) spends 5 - 3 + 1 = 3 and gives 3, 4 and 5.
    h.spend(count);
    if (way === 'row') {
      // A tall answer holds one small array for each row, which is what gets charged; COLUMN's
      // answer is a single row.
      charge(listBytes(count, 1));
      return array(Array.from({ length: count }, (_, i) => [first + i]));
    }
    return array([Array.from({ length: count }, (_, i) => first + i)]);
  };
}

/**
 * ROWS and COLUMNS share this. Errors go through as they are, several blocks are #REF! since they
 * have no one height or width, and anything else is measured by `tableIn`.
 */
function sizeOf(way: 'row' | 'col'): WorksheetFunction {
  return (args, h) => {
    const value = h.ev(args[0]!);
    if (isError(value)) return value;
    if (isRef(value) && value.areas.length > 1) return REF;
    const { height, width } = tableIn(value, h);
    return way === 'row' ? height : width;
  };
}

/**
 * Inside an array formula the argument is worked out as a list and turned. In a plain cell only an
 * error or a range has an answer here; a single value, or an array calculation that is not an
 * array formula, falls through to the refusal at the end.
 */
const transpose: WorksheetFunction = (args, h) => {
  if (h.ctx.arrayFormula) return array(turned(h.toArray(h.evArray(args[0]!)).rows));
  if (!h.ctx.array) {
    const value = h.ev(args[0]!);
    if (isError(value)) return value;
    if (h.isMany(value)) return VALUE;
  }
  throw new Unsupported('TRANSPOSE outside an array formula');
};

/**
 * Sheet names that stand before the "!" without quotes: Sheet1 passes, while a name with a space
 * or a digit in front does not.
 */
const BARE_SHEET = /^[A-Za-z_][A-Za-z0-9_.]*$/;

/**
 * Works on the values of one answer, in the order row, column, kind, A1 style, sheet. The first of
 * them that is an error is returned, so the order of the steps decides which error is seen.
 */
function address(values: readonly LiftedValue[], h: FunctionHelper): PlainValue {
  const numbers: number[] = [];
  for (const [i, otherwise] of [0, 0, 1].entries()) {
    const n = numberOr(values[i], otherwise, h);
    if (isError(n)) return n;
    numbers.push(whole(n));
  }
  const [row, column, kind] = numbers as [number, number, number];
  const a1 = values[3] === undefined || values[3] === MISSING ? true : h.toBool(values[3]);
  if (isError(a1)) return a1;
  // The limits hold for the R1C1 style too, so a bracketed row or column is also at least 1.
  if (row < 1 || row > MAX_ROW || column < 1 || column > MAX_COL || kind < 1 || kind > 4) return VALUE;
  // For row 2 and column 3 the kinds 1 to 4 give $C$2, C$2, $C2 and C2, or R2C3, R2C[3], R[2]C3
  // and R[2]C[3] in the other style.
  const rowFixed = kind <= 2;
  const columnFixed = kind % 2 === 1;
  const reference = a1
    ? `${columnFixed ? '$' : ''}${colName(column)}${rowFixed ? '$' : ''}${row}`
    : `R${rowFixed ? row : `[${row}]`}C${columnFixed ? column : `[${column}]`}`;
  if (values[4] === undefined || values[4] === MISSING) return reference;
  const sheet = h.toText(values[4]);
  if (isError(sheet)) return sheet;
  // A quote within a quoted name is doubled, or it would end the name early: Year's end becomes
  // 'Year''s end'!$A$1.
  return `${BARE_SHEET.test(sheet) ? sheet : `'${sheet.replaceAll("'", "''")}'`}!${reference}`;
}

// ---------------------------------------------------------------- references worked out, while drawing only

const offset: WorksheetFunction = (args, h) => {
  // The first argument is needed as a reference, not as the values in its cells, because the
  // answer is counted from its edges.
  const base = h.ev(args[0]!);
  if (isError(base)) return base;
  const area = oneArea(base);
  if (area === null) return notCells(base);
  const numbers: number[] = [];
  // Height and width fall back to the size of the starting block: OFFSET(B2:C4,1,0) keeps 3 rows
  // and 2 columns and gives B3:C5.
  for (const [i, otherwise] of [0, 0, area.bottom - area.top + 1, area.right - area.left + 1].entries()) {
    const value = given(args[i + 1], h);
    const n = value === MISSING ? otherwise : h.toNumber(value);
    if (isError(n)) return n;
    numbers.push(whole(n));
  }
  const [down, across, height, width] = numbers as [number, number, number, number];
  // A block of no rows or no columns names no cell, and the sums below would put its end before
  // its start.
  if (height === 0 || width === 0) return REF;
  // A negative size runs up or left and ends at the cell moved to.
  const top = area.top + down + (height < 0 ? height + 1 : 0);
  const left = area.left + across + (width < 0 ? width + 1 : 0);
  // OFFSET(C5,0,0,-3) has its top at 5 + 0 - 2 = 3 and its bottom at 3 + 3 - 1 = 5, which is
  // C3:C5.
  const bottom = top + Math.abs(height) - 1;
  const right = left + Math.abs(width) - 1;
  // A block that sticks out over an edge of the sheet is an error as a whole; it is not cut down
  // to the part that fits.
  if (top < 1 || left < 1 || bottom > MAX_ROW || right > MAX_COL) return REF;
  return refValue([{ sheet: area.sheet, top, left, bottom, right }]);
};

/**
 * The kinds of parsed text that can stand for cells. Text that parses as something else, such as a
 * sum, is turned down before it is worked out.
 */
const NAMES_CELLS: ReadonlySet<FormulaNode['t']> = new Set(['ref', 'name', 'range', 'struct']);

const indirect: WorksheetFunction = (args, h) => {
  const text = h.text(args[0]!);
  if (isError(text)) return text;
  const style = given(args[1], h);
  const a1 = style === MISSING ? true : h.toBool(style);
  if (isError(a1)) return a1;
  // A style the parser is not asked to read is refused by throwing, so it does not pass for an
  // error value that the formula could go on with.
  if (!a1) throw new Unsupported('INDIRECT with an R1C1 reference, not built yet');
  // Only spaces are taken off the ends; other white space reaches the parser.
  const parsed = parse(text.replace(/^ +| +$/g, ''));
  if (!parsed.ok || !NAMES_CELLS.has(parsed.ast.t)) return REF;
  // A table reference is looked up first: one that names no table, an unknown table or a column
  // the table lacks gives #REF! without being worked out.
  if (parsed.ast.t === 'struct') {
    const table = parsed.ast.table === null ? null : h.ctx.model.table(parsed.ast.table);
    if (table === null || !hasColumns(table, parsed.ast.spec)) return REF;
  }
  // "A1" is A1 in every cell a rule is drawn at: the text has no place it was written for.
  const value = h.evWith(parsed.ast, { ...h.ctx, dr: 0, dc: 0 });
  // A name can parse well and still come to a value that is not a reference, so the result is
  // tested as well as the kind of node.
  return isRef(value) ? value : REF;
};
