/**
 * The rules the worksheet functions share: how numbers are gathered from a call's arguments, how a function of plain
 * values works over arrays, how a list is added up and how a number is rounded in decimal.
 */
import { fromNumber, pow10 } from '../../numbers/decimal.ts';
import { chargeList, spend } from '../budget.ts';
import { snapped } from '../coerce.ts';
import type {
  ArrayValue,
  ErrorValue,
  FormulaNode,
  FormulaValue,
  FunctionHelper,
  Missing,
  PlainValue,
  RefValue,
  SheetArea,
  SheetKey,
  TallRows,
  WorksheetFunction,
} from '../types.ts';
import {
  BLANK,
  isArray,
  isError,
  isLambda,
  isRef,
  MISSING,
  NA,
  num,
  oneCell,
  refValue,
  tallArray,
  tallOf,
  Unsupported,
} from '../values.ts';
import { type ColumnPart, keptColumn } from './columns.ts';

/** The longest text a cell holds, in UTF-16 code units. */
export const MAX_TEXT = 32767;

/** Refuses a text that no cell could hold, before it is built. */
export function fitsCell(length: number): void {
  if (length > MAX_TEXT) throw new Unsupported('a text longer than a cell holds');
}

// ---------------------------------------------------------------- cells

/** What finding the cells of an area takes, in steps, be there any or none. */
const WALK = 8;

// biome-ignore lint/suspicious/noConfusingVoidType: a visitor that never stops the walk answers nothing
type Visit<T> = (value: PlainValue, sheet: SheetKey, row: number, col: number) => T | null | undefined | void;

/** Visits the cells of a reference that hold something; the first answer that is something ends the walk. */
export function eachCell<T>(reference: RefValue, helper: FunctionHelper, visit: Visit<T>): T | null {
  for (const area of reference.areas) {
    const found = eachIn(area, keptColumn(helper.ctx.model, area, true), helper, visit);
    if (found !== null) return found;
  }
  return null;
}

function eachIn<T>(area: SheetArea, part: ColumnPart | null, helper: FunctionHelper, visit: Visit<T>): T | null {
  if (part !== null) {
    const { rows, values } = part.column;
    spendOn(part, helper);
    for (let i = 0; i < part.count; i++) {
      const found = visit(values[i]!, area.sheet, rows[i]!, area.left);
      if (found !== null && found !== undefined) return found;
    }
    return null;
  }
  let seen = 0;
  const found = helper.ctx.model.each(area.sheet, area, (row, col, value) => {
    seen++;
    return visit(value, area.sheet, row, col);
  });
  helper.spend(WALK + Math.ceil(seen / 8));
  return found;
}

const spendOn = ({ count }: ColumnPart, helper: FunctionHelper): void => helper.spend(Math.ceil(count / 16));

/** The one area of a reference of exactly one; null for everything else. */
export function oneArea(value: FormulaValue): SheetArea | null {
  return isRef(value) && value.areas.length === 1 ? value.areas[0]! : null;
}

// ---------------------------------------------------------------- gathering numbers

/** What text and TRUE or FALSE count for in cells and arrays. */
export type GatherRule = {
  /** `zero`: as 0. */
  readonly textInCells?: 'skip' | 'zero';
  /** `number`: as 1 or 0. */
  readonly boolInCells?: 'skip' | 'number';
};

/**
 * The numbers of a call as SUM sees them: from cells and arrays only what is a number, values written into the call as
 * numbers. The first error is the answer, and no argument after it is worked out.
 */
export function gather(
  args: readonly FormulaNode[],
  helper: FunctionHelper,
  rule: GatherRule = {},
): number[] | ErrorValue {
  const list: number[] = [];
  for (const node of args) {
    const wrong = gatherValue(helper.ev(node), helper, list, rule);
    if (wrong !== null) return wrong;
  }
  // A list is gathered to be gone through more than once.
  spend(list.length >> 2);
  return list;
}

/** Adds the numbers of one argument already worked out; an error it meets is the answer. */
export function gatherValue(
  value: FormulaValue,
  helper: FunctionHelper,
  list: number[],
  rule: GatherRule = {},
): ErrorValue | null {
  return eachNumber(value, helper, rule, n => {
    list.push(n);
  });
}

function numberIn(item: PlainValue, rule: GatherRule, visit: (n: number) => void): ErrorValue | null {
  if (typeof item === 'number') visit(item);
  else if (typeof item === 'string') {
    if (rule.textInCells === 'zero') visit(0);
  } else if (typeof item === 'boolean') {
    if (rule.boolInCells === 'number') visit(item ? 1 : 0);
  } else if (isError(item)) return item;
  return null;
}

/** Refuses a list with an empty cell's value in it: nobody knows whether Excel takes that for 0 or for nothing. */
export function refuseEmpty(): never {
  throw new Unsupported(
    'a list with empty cells in it, which Excel may take for 0 or for nothing: a condition such as B2:B9<>"" leaves them out',
  );
}

/** `empty` is told of each such value. */
function eachNumber(
  value: FormulaValue,
  helper: FunctionHelper,
  rule: GatherRule,
  visit: (n: number) => void,
  empty: () => void = refuseEmpty,
): ErrorValue | null {
  const take = (item: PlainValue): ErrorValue | null => numberIn(item, rule, visit);
  if (isRef(value)) return eachCell(value, helper, take);
  if (isArray(value)) {
    return eachItem(value, item => {
      if (item === BLANK) empty();
      return take(item);
    });
  }
  if (isError(value)) return value;
  if (isLambda(value)) return null;
  const n = helper.toNumber(value);
  if (typeof n !== 'number') return n;
  visit(n);
  return null;
}

/** The worksheet function of the numbers gathered. */
export const gathered =
  (f: (list: readonly number[]) => number | ErrorValue, rule?: GatherRule): WorksheetFunction =>
  (args, h) => {
    const list = gather(args, h, rule);
    return Array.isArray(list) ? finished(f(list)) : list;
  };

/** What is known of a call's numbers without listing them. */
export type Totals = {
  readonly count: number;
  /** Added up as SUM does. */
  readonly sum: number;
  readonly least: number;
  readonly greatest: number;
  /** How many empty cells' values came in lists: Excel may take them for 0 or for nothing. */
  readonly empty: number;
};

/** Numbers added up so far, one after another. */
class Adding {
  count = 0;
  before = 0;
  last = 0;
  least = Number.POSITIVE_INFINITY;
  greatest = Number.NEGATIVE_INFINITY;

  add(n: number): void {
    this.count++;
    this.before += this.last;
    this.last = n;
    if (n < this.least) this.least = n;
    if (n > this.greatest) this.greatest = n;
  }
}

/** A column's first cells added up. */
type Added = { readonly adding: Adding; upTo: number };

const PLAIN_RULE: GatherRule = {};

/** As `gather`, for functions that need no list: a long column is added up as it is walked. */
export function totals(
  args: readonly FormulaNode[],
  helper: FunctionHelper,
  rule: GatherRule = PLAIN_RULE,
): Totals | ErrorValue {
  let adding = new Adding();
  let empty = 0;
  for (const node of args) {
    const value = helper.ev(node);
    const area = rule === PLAIN_RULE && node === args[0] ? oneArea(value) : null;
    const part = area && keptColumn(helper.ctx.model, area, true);
    const visit = (n: number): void => adding.add(n);
    if (part) {
      const added = addedUp(part, helper);
      if ('kind' in added) return added;
      adding = args.length === 1 ? added : Object.assign(adding, added);
      continue;
    }
    const wrong = area
      ? eachIn(area, null, helper, item => numberIn(item, rule, visit))
      : eachNumber(value, helper, rule, visit, () => void empty++);
    if (wrong !== null) return wrong;
  }
  const { count, before, last, least, greatest } = adding;
  return { count, sum: snapped(before, last, before + last), least, greatest, empty };
}

/** The first cells of a kept column added up. Running totals ask for ever more of them, and go on from the last. */
function addedUp(part: ColumnPart, helper: FunctionHelper): Adding | ErrorValue {
  const { column, count } = part;
  spendOn(part, helper);
  const known = column.kept.get('added') as Added | undefined;
  const added = known !== undefined && known.upTo <= count ? known : { adding: new Adding(), upTo: 0 };
  column.kept.set('added', added);
  for (; added.upTo < count; added.upTo++) {
    const value = column.values[added.upTo]!;
    if (typeof value === 'number') added.adding.add(value);
    // The next question meets it again.
    else if (isError(value)) return value;
  }
  return added.adding;
}

/** So many values are gone through in the time of a step. */
const WALKED = 16;

/** The elements of an array row by row, until the visitor answers something. */
export function eachItem<T>(list: ArrayValue, visit: (value: PlainValue) => T | null): T | null {
  const { head, last, height } = tallOf(list);
  spend(Math.ceil((height * last.length) / WALKED));
  for (let i = 0; i < height; i++) {
    for (const value of i < head.length ? head[i]! : last) {
      const found = visit(value);
      if (found !== null) return found;
    }
  }
  return null;
}

/** Goes through two lists in pairs, place by place, where both hold a number; an error it meets is the answer. */
export function eachPair(
  first: FormulaNode,
  second: FormulaNode,
  helper: FunctionHelper,
  visit: (u: number, v: number) => void,
): ErrorValue | null {
  const left = helper.evArray(first);
  const right = helper.evArray(second);
  if (isError(left)) return left;
  if (isError(right)) return right;
  const a = helper.toArray(left).rows;
  const b = helper.toArray(right).rows;
  if (a.length * a[0]!.length !== b.length * b[0]!.length) return NA;
  if (a.length !== b.length) unasked('two lists of the same size but not the same shape');
  for (let i = 0; i < a.length; i++) {
    helper.spend(a[i]!.length);
    for (let j = 0; j < a[i]!.length; j++) {
      const u = a[i]![j]!;
      const v = b[i]![j]!;
      if (isError(u)) return u;
      if (isError(v)) return v;
      if (typeof u === 'number' && typeof v === 'number') visit(u, v);
    }
  }
  return null;
}

// ---------------------------------------------------------------- functions of plain values

/** One argument as a function of plain values sees it. */
export type LiftedValue = PlainValue | Missing;

/**
 * Works a function of plain values out: once, each argument brought to one value, or in an array formula given lists,
 * element by element. Every argument is worked out before `f` sees any.
 */
export function lifted(
  args: readonly FormulaNode[],
  helper: FunctionHelper,
  f: (values: readonly LiftedValue[]) => PlainValue,
): PlainValue | ArrayValue {
  return liftedValues(
    args.map(node => helper.ev(node)),
    helper,
    f,
  );
}

/** Whether an argument that takes one value is to be taken value by value: a list, in an array formula. */
export function takenEach(value: FormulaValue, helper: FunctionHelper): boolean {
  return helper.ctx.array && helper.isMany(value);
}

/**
 * An argument of N and T: in an array formula they take of a block of cells its first one alone, and only of a list every
 * value.
 */
export function firstOfBlock(node: FormulaNode, helper: FunctionHelper): FormulaValue {
  const value = helper.ev(node);
  if (!isRef(value) || !takenEach(value, helper)) return value;
  const area = value.areas[0]!;
  return refValue([{ ...area, bottom: area.top, right: area.left }]);
}

/** `lifted` for arguments already worked out: those of a call that take one value, beside others that take a list. */
export function liftedValues(
  values: readonly FormulaValue[],
  helper: FunctionHelper,
  f: (values: readonly LiftedValue[]) => PlainValue,
): PlainValue | ArrayValue {
  if (!values.some(value => takenEach(value, helper)))
    return f(values.map(value => (value === MISSING ? MISSING : helper.scalar(value))));

  const lists = values.map(value => (value === MISSING ? null : tallOf(helper.toArray(value))));
  let height = 1;
  let width = 1;
  for (const list of lists) {
    if (list === null) continue;
    height = Math.max(height, list.height);
    width = Math.max(width, list.last.length);
  }
  // Past what every list says row by row, their ends repeat and so does the answer.
  const even = lists.every(list => list === null || list.height === 1 || list.height === height);
  const listed = even ? Math.max(...lists.map(list => list?.head.length ?? 0)) : height;
  const answer: (readonly PlainValue[])[] = [];
  const sources: (readonly PlainValue[] | undefined | null)[] = lists.map(() => null);
  for (let i = 0; i < Math.min(height, listed + 1); i++) {
    let same = i > 0;
    for (let k = 0; k < lists.length; k++) {
      const list = lists[k]!;
      const row = list === null ? null : rowOf(list, i);
      if (row !== sources[k]) same = false;
      sources[k] = row;
    }
    // Rows that say the same are often one object: what they come to is worked out once.
    if (same) {
      answer.push(answer[i - 1]!);
      continue;
    }
    // A row of one value costs most as a row.
    spend(width === 1 ? 1 : 2 * width);
    chargeList(1, width);
    const at = (j: number): PlainValue =>
      f(
        sources.map(source => {
          if (source === null) return MISSING;
          return (source?.length === 1 ? source[0] : source?.[j]) ?? NA;
        }),
      );
    answer.push(width === 1 ? oneCell(at(0), answer[i - 1]) : Array.from({ length: width }, (_, j) => at(j)));
  }
  return tallArray({ head: answer, last: answer.at(-1)!, height });
}

/** A single row stands for every row. */
function rowOf({ head, last, height }: TallRows, i: number): readonly PlainValue[] | undefined {
  return height === 1 ? (head[0] ?? last) : i < height ? (head[i] ?? last) : undefined;
}

/**
 * A function of numbers: each argument as a number, the first error the answer. A place left out, or beyond the
 * arguments given, takes its default, or 0 without one.
 */
export function ofNumbers(
  args: readonly FormulaNode[],
  helper: FunctionHelper,
  defaults: readonly (number | undefined)[],
  f: (...numbers: number[]) => number | ErrorValue,
): PlainValue | ArrayValue {
  return lifted(args, helper, values => {
    const numbers: number[] = [];
    for (let i = 0; i < Math.max(values.length, defaults.length); i++) {
      const value = values[i] ?? MISSING;
      const n = value === MISSING ? (defaults[i] ?? 0) : helper.toNumber(value);
      if (typeof n !== 'number') return n;
      numbers.push(n);
    }
    return f(...numbers);
  });
}

/** The worksheet function of one number; an argument left out is 0. */
export const oneNumber =
  (f: (n: number) => number | ErrorValue): WorksheetFunction =>
  (args, h) =>
    ofNumbers(args, h, [0], n => finished(f(n!)));

/** The worksheet function of a few numbers, with what stands for each when it is left out. */
export const fewNumbers =
  (
    defaults: readonly (number | undefined)[],
    f: (a: number, b: number, c: number) => number | ErrorValue,
  ): WorksheetFunction =>
  (args, h) =>
    ofNumbers(args, h, defaults, (a, b, c) => finished(f(a!, b!, c!)));

/** A lifted value as one a cell can hold. */
export function plain(value: LiftedValue | undefined): PlainValue {
  return value === undefined || value === MISSING ? BLANK : (value as PlainValue);
}

// ---------------------------------------------------------------- adding and rounding

/** Adds a list up as SUM does: the close-to-zero rule looks at the last addition only. */
export function sumOf(list: readonly number[]): number {
  if (list.length === 0) return 0;
  let sum = 0;
  for (let i = 0; i < list.length - 1; i++) sum += list[i]!;
  const last = list[list.length - 1]!;
  return snapped(sum, last, sum + last);
}

/** Adds a list up in plain doubles. */
export function plainSum(list: readonly number[]): number {
  let sum = 0;
  for (const n of list) sum += n;
  return sum;
}

/** A number cut toward zero. */
export function whole(n: number): number {
  return Math.trunc(n) + 0;
}

/** `half`: half away from zero; `up`: away from zero; `none`: toward zero. */
type Rounding = 'half' | 'up' | 'none';

/** Rounds a number's fifteen-digit decimal form to so many decimals (negative: tens, hundreds …). */
export function roundDecimal(n: number, places: number, mode: Rounding = 'half'): number {
  if (n === 0 || !Number.isFinite(n)) return n;
  const { neg, m, s } = fromNumber(n);
  const sign = neg ? '-' : '';
  if (s <= places) return Number(`${sign}${m}e${-s}`);
  const cut = s - places;
  let units: bigint;
  // Sixteen places and more reach past every digit there is: no power of ten is needed to know what is left.
  if (cut > 16) units = mode === 'up' ? 1n : 0n;
  else {
    const unit = pow10(cut);
    units = m / unit;
    const rest = m - units * unit;
    if (mode === 'half' ? 2n * rest >= unit : mode === 'up' && rest !== 0n) units++;
  }
  if (units === 0n) return 0;
  if (places < -400) return neg ? Number.NEGATIVE_INFINITY : Number.POSITIVE_INFINITY;
  return Number(`${sign}${units}e${-places}`);
}

/** The nearest whole number, a half going away from zero. */
export function nearest(n: number): number {
  const size = Math.abs(n);
  const low = Math.floor(size);
  return (n < 0 ? -1 : 1) * (size - low >= 0.5 ? low + 1 : low) + 0;
}

/** Ends a formula whose answer in Excel is not known. */
export function unasked(what: string): never {
  throw new Unsupported(`${what}, which Excel was not asked about`);
}

/** Finishes a number that may already be an error. */
export function finished(n: number | ErrorValue): number | ErrorValue {
  return typeof n === 'number' ? num(n) : n;
}
