/**
 * How one kind of value becomes another, as Excel does it: TRUE + 1 is 2, "3" * 2 is 6 but "three" * 2 is #VALUE!, an
 * empty cell is 0 to arithmetic and "" to joining text, and in a comparison every number comes before every text and
 * every text before TRUE and FALSE.
 *
 * A wrong kind becomes an error value, never an exception; `Unsupported` is raised only where Excel's answer is not
 * known. Nothing here knows the evaluator or the worksheet functions, which both build on it.
 */
import { fromNumber } from '../numbers/decimal.ts';
import { general } from '../numbers/drawnumber.ts';
import { EN_US } from '../numbers/numfmt.ts';
import type { Locale } from '../numbers/types.ts';
import { interpret } from '../numbers/typing.ts';
import { isOneCell } from '../read/areas.ts';
import { chargeList, readText, spend } from './budget.ts';
import { keptColumn } from './functions/columns.ts';
import { compare as compareText, equal as textEqual } from './textorder.ts';
import type {
  ArrayValue,
  Blank,
  CalcModel,
  CoercionContext,
  ErrorValue,
  FormulaValue,
  PlainValue,
  RefValue,
  SheetArea,
} from './types.ts';
import { array, BLANK, isError, oneCell, tallArray, Unsupported, VALUE } from './values.ts';

export { compareText, textEqual };

// ---------------------------------------------------------------- one value

/** A value as one plain value. Of several cells an ordinary formula takes the one in its own row or column. */
export function scalar(value: FormulaValue, context: CoercionContext): PlainValue {
  if (typeof value !== 'object') return value;
  switch (value.kind) {
    case 'ref':
      return intersect(value, context);
    case 'array':
      return (value.tall?.head[0] ?? value.tall?.last ?? value.rows[0]!)[0]!;
    case 'missing':
      return BLANK;
    case 'lambda':
      throw new Unsupported('a LAMBDA used where a value is wanted, which this app does not work out yet');
    default:
      return value;
  }
}

function intersect(reference: RefValue, context: CoercionContext): PlainValue {
  const { areas } = reference;
  const { model } = context;
  if (areas.length !== 1) return VALUE;
  if (model === undefined) throw new Error('coerce: a reference needs a model to be read through');
  const { sheet, top, left, bottom, right } = areas[0]!;
  const row = top === bottom ? top : (context.row ?? 0);
  const col = left === right ? left : (context.col ?? 0);
  if (row < top || row > bottom || col < left || col > right) return VALUE;
  return model.cell(sheet, row, col);
}

export function toNumber(value: FormulaValue, context: CoercionContext): number | ErrorValue {
  if (typeof value === 'number') return value;
  const one = scalar(value, context);
  switch (typeof one) {
    case 'number':
      return one;
    case 'boolean':
      return one ? 1 : 0;
    case 'string':
      if (context.transition)
        throw new Unsupported(
          'text as a number, which its sheet takes in an older way ("Transition formula evaluation" in Excel\'s options)',
        );
      return textToNumber(one, context);
    default:
      return one.kind === 'blank' ? 0 : one;
  }
}

export function toText(value: FormulaValue, context: CoercionContext): string | ErrorValue {
  const one = scalar(value, context);
  switch (typeof one) {
    case 'string':
      return one;
    case 'number':
      return numberText(one, context.locale);
    case 'boolean':
      return one ? 'TRUE' : 'FALSE';
    default:
      return one.kind === 'blank' ? '' : one;
  }
}

/** Digits in a text are not read as numbers here: "1" is #VALUE!. */
export function toBool(value: FormulaValue, context: CoercionContext): boolean | ErrorValue {
  const one = scalar(value, context);
  switch (typeof one) {
    case 'boolean':
      return one;
    case 'number':
      return one !== 0;
    case 'string':
      return /^true$/i.test(one) ? true : /^false$/i.test(one) ? false : VALUE;
    default:
      return one.kind === 'blank' ? false : one;
  }
}

// ---------------------------------------------------------------- text and numbers

const GENERAL = { numFmtId: 0, code: 'General' };
/** What it takes to find out whether a text is a number, a date or neither, in steps. */
const READ_AS_NUMBER = 10;
const PLAIN_DIGITS = /^\d{1,15}$/;
const SIGN_AND_SPACES = /^(\s*[+-])\s+(?=\S)/;

/** Text as typing reads it into a cell formatted General; what typing would keep as anything but a number is #VALUE!. */
export function textToNumber(text: string, context: CoercionContext): number | ErrorValue {
  if (PLAIN_DIGITS.test(text)) return Number(text);
  spend(READ_AS_NUMBER + (text.length >> 4));
  const { today } = context;
  if (today === undefined || today === null)
    throw new Error('coerce: text is read as a number on a day, and none is given');
  const read = (typed: string): number | null => {
    const answer = interpret(typed, GENERAL, {
      locale: context.typing,
      today,
      date1904: context.date1904 ?? false,
      coerce: true,
    });
    return answer.kind === 'n' ? answer.v : null;
  };
  const value = read(text) ?? (SIGN_AND_SPACES.test(text) ? read(text.replace(SIGN_AND_SPACES, '$1')) : null);
  if (value !== null) return value;
  if (mayBeDateTime(text)) throw new Unsupported('a date and time written in a way this app does not read yet');
  return VALUE;
}

/** More than any date with a time takes, its day and month written out. */
const LONGEST_DATE = 60;
/** "09:00-17:00", "2:1 / 3:0": no date in it. */
const ONLY_TIMES = /^\s*\d+:\d+(?::\d+)?(?:\s*[-/]\s*\d+:\d+(?::\d+)?)+\s*$/;

/** A text with a time and something of a date: Excel reads some of them, and which is not settled. */
export function mayBeDateTime(text: string): boolean {
  if (text.length > LONGEST_DATE || !/\d:\d/.test(text) || ONLY_TIMES.test(text)) return false;
  return /[/-]|jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec/i.test(text);
}

/** The room General has when a formula writes a number as text, not counting a minus sign. */
const ROOM = 20;

export function numberText(n: number, locale: Locale | null | undefined = EN_US): string {
  if (n === 0) return '0';
  if (Number.isInteger(n) && Math.abs(n) < 1e15) return String(n);
  spend(2);
  const text = general(fromNumber(n), locale ?? EN_US, n < 0 ? ROOM + 1 : ROOM);
  if (text === null) throw new Error(`coerce: ${n} does not fit as text`);
  return text;
}

/** A number to fifteen significant digits, an exact half away from zero: how Excel sees it when it compares. */
export function p15(n: number): number {
  if (!Number.isFinite(n) || (Number.isInteger(n) && Math.abs(n) < 1e15)) return n;
  return Number(n.toExponential(14));
}

/** `p15(a) === p15(b)`, most pairs told apart without writing either out. */
function sameFifteen(a: number, b: number): boolean {
  if (a === b) return true;
  return Math.abs(a - b) <= Math.max(Math.abs(a), Math.abs(b)) * 1e-13 && p15(a) === p15(b);
}

// ---------------------------------------------------------------- comparing

const RANK = { number: 0, string: 1, boolean: 2 };

/** An empty value takes the other side's kind. */
function filled(value: number | string | boolean | Blank, other: number | string | boolean): number | string | boolean {
  if (typeof value !== 'object') return value;
  return typeof other === 'number' ? 0 : typeof other === 'string' ? '' : false;
}

/** -1, 0 or 1, or the first error. With `equality` only 0 or not 0 is asked, which texts answer more often. */
export function compare(
  left: FormulaValue,
  right: FormulaValue,
  context: CoercionContext,
  equality = false,
): -1 | 0 | 1 | ErrorValue {
  const first = scalar(left, context);
  const second = scalar(right, context);
  if (isError(first)) return first;
  if (isError(second)) return second;
  if (typeof first === 'object' && typeof second === 'object') return 0;
  const a = filled(first, second as number | string | boolean);
  const b = filled(second, a);
  if (typeof a === 'number' && typeof b === 'number') return sameFifteen(a, b) ? 0 : a < b ? -1 : 1;
  if (typeof a === 'string' && typeof b === 'string') {
    readText(a.length < b.length ? a : b);
    return equality ? (textEqual(a, b) ? 0 : 1) : compareText(a, b);
  }
  if (typeof a === 'boolean' && typeof b === 'boolean') return a === b ? 0 : a ? 1 : -1;
  return RANK[typeof a as keyof typeof RANK] < RANK[typeof b as keyof typeof RANK] ? -1 : 1;
}

/** How many binary places below its larger side what a sum leaves counts as nothing. */
const NOTHING_LEFT = 50;

/** The close-to-zero rule of a last addition or subtraction: where its sides all but take each other away, 0 is left. */
export function snapped(a: number, b: number, result: number): number {
  const size = Math.abs(result);
  const larger = Math.max(Math.abs(a), Math.abs(b));
  // Most sums are told apart without taking a number to pieces.
  if (size > larger * 2 ** (1 - NOTHING_LEFT) || size === 0 || !Number.isFinite(result)) return result;
  return binaryExponent(larger) - binaryExponent(size) >= NOTHING_LEFT ? 0 : result;
}

const PIECES = new DataView(new ArrayBuffer(8));

/** The power of two that a number begins with: 3 for 8 and for 15.9. */
function binaryExponent(n: number): number {
  PIECES.setFloat64(0, n);
  return ((PIECES.getUint16(0) >> 4) & 0x7ff) - 1023;
}

// ---------------------------------------------------------------- many values

/** More than one cell, row or column. */
export function isMany(value: FormulaValue): boolean {
  if (typeof value !== 'object') return false;
  if (value.kind === 'array') return value.tall !== undefined || value.rows.length > 1 || value.rows[0]!.length > 1;
  if (value.kind !== 'ref') return false;
  const area = value.areas[0]!;
  return value.areas.length > 1 || !isOneCell(area);
}

/** Up to so many cells are read one by one; a walk over what is filled costs more to set up. */
const FEW = 32;

/**
 * A value as rows of plain values. A large area reads only the cells that hold something, and the empty rows below them
 * are said once, so a whole column costs its filled cells.
 */
export function toArray(value: FormulaValue, context: CoercionContext): ArrayValue {
  if (typeof value === 'object') {
    if (value.kind === 'array') return value;
    if (value.kind === 'ref') return value.areas.length === 1 ? cellsOf(value, context) : array([[VALUE]]);
  }
  return array([[scalar(value, context)]]);
}

function cellsOf(reference: RefValue, context: CoercionContext): ArrayValue {
  const { model } = context;
  if (model === undefined) throw new Error('coerce: a reference needs a model to be read through');
  const area = reference.areas[0]!;
  const { sheet, top, left } = area;
  const height = area.bottom - top + 1;
  const width = area.right - left + 1;
  if (height * width <= FEW) {
    const rows: PlainValue[][] = [];
    for (let row = top; row <= area.bottom; row++) {
      const cells: PlainValue[] = [];
      for (let col = left; col <= area.right; col++) cells.push(model.cell(sheet, row, col));
      rows.push(cells);
    }
    return array(rows);
  }
  const column = width === 1 ? columnOf(area, model) : null;
  if (column !== null) return column;
  const empty: PlainValue[] = new Array<PlainValue>(width).fill(BLANK);
  spend(width >> 3);
  const head: PlainValue[][] = [];
  model.each(sheet, area, (row, col, value) => {
    while (head.length <= row - top) head.push(empty);
    let cells = head[row - top]!;
    if (cells === empty) {
      spend(width);
      chargeList(1, width);
      cells = head[row - top] = empty.slice();
    }
    cells[col - left] = value;
  });
  return tallArray({ head, last: empty, height });
}

/** The list last made of a column, as long as the column is kept. */
type KeptList = { readonly bottom: number; readonly list: ArrayValue };

const EMPTY_CELL: readonly PlainValue[] = [BLANK];

/** A long column as a list, made once for all the formulas that read it; null for one that is not kept. */
function columnOf(area: SheetArea, model: CalcModel): ArrayValue | null {
  const part = keptColumn(model, area, true);
  if (part === null) return null;
  const { top, bottom } = area;
  const { column, count } = part;
  const known = column.kept.get('as a list') as KeptList | undefined;
  if (known?.bottom === bottom) return known.list;
  chargeList(count, 1);
  const head: (readonly PlainValue[])[] = [];
  for (let i = 0; i < count; i++) {
    const place = column.rows[i]! - top;
    while (head.length < place) head.push(EMPTY_CELL);
    head.push(oneCell(column.values[i]!, head[place - 1]));
  }
  const list = tallArray({ head, last: EMPTY_CELL, height: bottom - top + 1 });
  column.kept.set('as a list', { bottom, list } satisfies KeptList);
  return list;
}
