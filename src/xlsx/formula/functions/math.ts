/**
 * Sums, rounding, whole-number arithmetic, powers, logarithms and trigonometry.
 *
 * Excel keeps all of a number's digits, so the way of working is part of each function: the order a sum or a product is
 * taken in, whether a quotient is first taken to fifteen digits, and which elementary functions work as an x87 does
 * (`excelmath`) and which are the plain double ones.
 */
import { p15 } from '../coerce.ts';
import { asin, atan, cos, exp, LN10, ln, lnFixed, ONE, sin, tan, toDouble } from '../excelmath.ts';
import { power } from '../power.ts';
import type {
  ArrayValue,
  DefineFunction,
  ErrorValue,
  FormulaValue,
  FunctionHelper,
  PlainValue,
  SheetArea,
  WorksheetFunction,
} from '../types.ts';
import { DIV0, isError, isRef, NA, NUM, num, tallOf, Unsupported, VALUE } from '../values.ts';
import {
  eachCell,
  finished,
  gather,
  nearest,
  ofNumbers,
  oneArea,
  plainSum,
  roundDecimal,
  sumOf,
  totals,
  whole,
} from './common.ts';
import { average, populationVar, sampleVar } from './stats.ts';

/** SIN, COS and TAN of a number this large have no answer. */
const TRIG_LIMIT = 2 ** 27;

const CHANGES = 'whose answer changes every time Excel calculates';

export function math(def: DefineFunction): void {
  /** A function of one number; an argument left out is 0. */
  const one = (name: string, f: (n: number) => number | ErrorValue) =>
    def(name, 1, 1, (args, h) => ofNumbers(args, h, [0], n => finished(f(n!))));
  /** A function of several numbers, with what stands for a place left out. */
  const several = (
    name: string,
    min: number,
    defaults: readonly (number | undefined)[],
    f: (a: number, b: number, c: number) => number | ErrorValue,
  ) => def(name, min, defaults.length, (args, h) => ofNumbers(args, h, defaults, (a, b, c) => finished(f(a!, b!, c!))));
  /** A function of the numbers SUM would see. */
  const gathered = (name: string, f: (list: readonly number[]) => number | ErrorValue) =>
    def(name, 1, 255, (args, h) => {
      const list = gather(args, h);
      return Array.isArray(list) ? finished(f(list)) : list;
    });

  def('SUM', 1, 255, (args, h) => {
    const all = totals(args, h);
    return 'kind' in all ? all : num(all.sum);
  });
  def('PRODUCT', 1, 255, (args, h) => {
    const list = gather(
      args.filter(node => node.t !== 'missing'),
      h,
    );
    return Array.isArray(list) ? num(productOf(list)) : list;
  });
  gathered('SUMSQ', list => plainSum(list.map(n => n * n)));
  def('SUMPRODUCT', 1, 255, sumProduct);
  def(
    'SUMX2MY2',
    2,
    2,
    pairedSum((u, v) => u * u - v * v),
  );
  def(
    'SUMX2PY2',
    2,
    2,
    pairedSum((u, v) => u * u + v * v),
  );
  def(
    'SUMXMY2',
    2,
    2,
    pairedSum((u, v) => (u - v) * (u - v)),
  );
  def('SUBTOTAL', 2, 255, subtotal);

  several('ROUND', 2, [0, 0], (n, places) => roundDecimal(n, whole(places)));
  several('ROUNDDOWN', 2, [0, 0], (n, places) => roundDecimal(n, whole(places), 'none'));
  several('TRUNC', 1, [0, 0], (n, places) => roundDecimal(n, whole(places), 'none'));
  several('ROUNDUP', 2, [0, 0], (n, places) => roundUp(n, whole(places)));
  one('INT', n => (Number.isInteger(n) ? n : Math.floor(p15(n))));
  one('EVEN', n => Math.sign(n) * 2 * Math.ceil(Math.abs(n) / 2));
  one('ODD', n => {
    const up = Math.ceil(Math.abs(n));
    return (n < 0 ? -1 : 1) * (up % 2 === 0 ? up + 1 : up);
  });
  several('MROUND', 2, [0, 0], (n, multiple) => {
    if (multiple === 0) return 0;
    return Math.sign(n) * Math.sign(multiple) < 0 ? NUM : nearest(p15(n / multiple)) * multiple;
  });
  several('CEILING', 2, [0, 0], (n, step) => (step === 0 ? 0 : toMultiple(n, step, Math.ceil)));
  several('FLOOR', 2, [0, 0], (n, step) => {
    if (step === 0) return n === 0 ? 0 : DIV0;
    return toMultiple(n, step, Math.floor);
  });
  several('CEILING.MATH', 1, [0, 1, 0], (n, step, mode) =>
    toSize(n, step, n >= 0 || mode === 0 ? Math.ceil : Math.floor),
  );
  several('FLOOR.MATH', 1, [0, 1, 0], (n, step, mode) =>
    toSize(n, step, n >= 0 || mode === 0 ? Math.floor : Math.ceil),
  );
  several('CEILING.PRECISE', 1, [0, 1], (n, step) => toSize(n, step, Math.ceil));
  several('ISO.CEILING', 1, [0, 1], (n, step) => toSize(n, step, Math.ceil));
  several('FLOOR.PRECISE', 1, [0, 1], (n, step) => toSize(n, step, Math.floor));

  one('ABS', Math.abs);
  one('SIGN', Math.sign);
  several('MOD', 2, [0, 0], remainder);
  several('QUOTIENT', 2, [0, 0], (n, by) => (by === 0 ? DIV0 : Math.trunc(n / by)));
  gathered('GCD', list => {
    if (list.some(n => n < 0)) return NUM;
    return list.reduce((found, n) => commonDivisor(found, whole(n)), 0);
  });
  gathered('LCM', commonMultiple);
  one('FACT', n => {
    if (n < 0) return NUM;
    const k = whole(n);
    return k > 170 ? NUM : fallingProduct(k, 1);
  });
  one('FACTDOUBLE', n => {
    const k = whole(n);
    return k < -1 || k > 300 ? NUM : fallingProduct(k, 2);
  });
  several('COMBIN', 2, [0, 0], (n, k) => choices(whole(n), whole(k)));
  several('PERMUT', 2, [0, 0], (a, b) => {
    const n = whole(a);
    const k = whole(b);
    return n < 0 || k < 0 || k > n ? NUM : risingProduct(n - k, k);
  });
  several('PERMUTATIONA', 2, [0, 0], (a, b) => {
    const n = whole(a);
    const k = whole(b);
    if (n < 0 || k < 0) return NUM;
    if (n === 0 && k === 0) throw new Unsupported('PERMUTATIONA(0,0), which Excel was not asked about');
    return power(n, k);
  });

  several('POWER', 2, [0, 0], power);
  one('SQRT', n => (n < 0 ? NUM : Math.sqrt(n)));
  one('EXP', exp);
  one('LN', n => (n <= 0 ? NUM : ln(n)));
  one('LOG10', n => (n <= 0 ? NUM : log10(n)));
  // No base is not the base 10: LOG(1000) is 3 and LOG(1000,10) a hair less.
  several('LOG', 1, [0, Number.NaN], (n, base) => {
    if (n <= 0 || base <= 0) return NUM;
    if (Number.isNaN(base)) return log10(n);
    return base === 1 ? DIV0 : ln(n) / ln(base);
  });
  def('PI', 0, 0, () => Math.PI);

  const angle = (f: (n: number) => number) => (n: number) => (Math.abs(n) >= TRIG_LIMIT ? NUM : f(n));
  one('SIN', angle(sin));
  one('COS', angle(cos));
  one('TAN', angle(tan));
  one('ASIN', n => (Math.abs(n) > 1 ? NUM : asin(n)));
  one('ACOS', n => (Math.abs(n) > 1 ? NUM : Math.PI / 2 - asin(n)));
  one('ATAN', atan);
  several('ATAN2', 2, [0, 0], (x, y) => {
    if (x === 0) return y === 0 ? DIV0 : y > 0 ? Math.PI / 2 : -Math.PI / 2;
    const slope = atan(y / x);
    return x > 0 ? slope : y >= 0 ? slope + Math.PI : slope - Math.PI;
  });
  one('RADIANS', n => n * (Math.PI / 180));
  one('DEGREES', n => n * (180 / Math.PI));
  one('SINH', n => (Math.abs(n) < 22 ? Math.sinh(n) : (Math.sign(n) * exp(Math.abs(n))) / 2));
  one('COSH', n => (exp(n) + exp(-n)) / 2);
  one('TANH', hyperbolicTangent);
  one('ASINH', n => {
    const a = Math.abs(n) + Math.sqrt(n * n + 1);
    return Number.isFinite(a) ? Math.sign(n) * ln(a) : NUM;
  });
  one('ACOSH', n => {
    if (n < 1) return NUM;
    const a = n + Math.sqrt(n * n - 1);
    return Number.isFinite(a) ? ln(a) : NUM;
  });
  one('ATANH', inverseTangent);

  const never = () => NA;
  def('RAND', 0, 255, never, { unsupported: CHANGES });
  def('RANDBETWEEN', 0, 255, never, { unsupported: CHANGES });
  def('RANDARRAY', 0, 255, never, { unsupported: CHANGES });
}

// ---------------------------------------------------------------- rounding

function roundUp(n: number, places: number): number {
  const cut = roundDecimal(n, places, 'none');
  if (cut === p15(n)) return cut;
  // One unit of the last place in plain doubles, the odd last digit included: ROUNDUP(2.675,2) is 2.6799999999999997.
  const unit = Number(`1e${-Math.max(places, -400)}`);
  return n < 0 ? cut - unit : cut + unit;
}

/** CEILING and FLOOR as they were before they had a mode: the step's sign counts. */
function toMultiple(n: number, step: number, cut: (n: number) => number): number | ErrorValue {
  return n > 0 && step < 0 ? NUM : cut(p15(n / step)) * step;
}

/** The later kin of CEILING and FLOOR: only the step's size counts. */
function toSize(n: number, step: number, cut: (n: number) => number): number {
  const size = Math.abs(step);
  return size === 0 ? 0 : cut(p15(n / size)) * size;
}

// ---------------------------------------------------------------- whole numbers

function remainder(n: number, by: number): number | ErrorValue {
  if (by === 0) return DIV0;
  const times = Math.abs(n / by);
  if (times >= 2 ** 41) return NUM;
  if (times > 2 ** 40 + 0.5)
    throw new Unsupported('MOD of a number this many times its divisor, where Excel may give up');
  const rest = n % by;
  if (rest === 0 || rest < 0 === by < 0) return rest;
  if (Math.abs(rest) < Math.abs(by) * 2 ** -48)
    throw new Unsupported('MOD of a number a hair from a multiple of its divisor');
  return rest + by;
}

function commonDivisor(a: number, b: number): number {
  while (b !== 0) [a, b] = [b, a % b];
  return a;
}

function commonMultiple(list: readonly number[]): number | ErrorValue {
  let found = 1;
  for (const n of list) {
    if (n < 0) return NUM;
    const k = whole(n);
    if (k === 0) return 0;
    if (Number.isFinite(found)) found = (found / commonDivisor(found, k)) * k;
  }
  return found;
}

function productOf(list: readonly number[]): number {
  if (list.length === 0) return 0;
  return list.reduce((product, n) => product * n, 1);
}

/** k × (k − step) × … from the top down; the other way round the last digits differ. */
function fallingProduct(k: number, step: number): number {
  let product = 1;
  for (let i = k; i > 1; i -= step) product *= i;
  return product;
}

/** (below + 1) × … × (below + count), from the bottom up. */
function risingProduct(below: number, count: number): number {
  let product = 1;
  // Past the largest double nothing changes any more, however long the run.
  for (let i = 1; i <= count && Number.isFinite(product); i++) product *= below + i;
  return product;
}

function choices(n: number, k: number): number | ErrorValue {
  if (n < 0 || k < 0 || k > n || n >= 2 ** 31 - 1) return NUM;
  const fewer = Math.min(k, n - k);
  if (fewer === 0) return 1;
  if (fewer === 1) return n;
  if (fewer === 2) return Number((BigInt(n) * BigInt(n - 1)) / 2n);
  throw new Unsupported("COMBIN choosing more than two, whose last digits this app has not yet matched to Excel's");
}

/** The double nearest the logarithm. The runtime's own is off by a bit in one of twenty-five; its arctangent too. */
const log10 = (n: number): number => toDouble((lnFixed(n) * ONE) / LN10);

// ---------------------------------------------------------------- hyperbolic functions

function hyperbolicTangent(n: number): number {
  if (n !== 0 && Math.abs(n) < 0.1)
    throw new Unsupported("TANH of a number this small, whose last digits this app has not yet matched to Excel's");
  const up = Math.sinh(n);
  const down = Math.cosh(n);
  return Number.isFinite(up) && Number.isFinite(down) ? up / down : Math.sign(n);
}

function inverseTangent(n: number): number | ErrorValue {
  const size = Math.abs(n);
  if (size >= 1) return NUM;
  if (size <= 1e-8) return n;
  if (size < 0.1)
    throw new Unsupported("ATANH of a number this small, whose last digits this app has not yet matched to Excel's");
  return 0.5 * ln((1 + n) / (1 - n));
}

// ---------------------------------------------------------------- sums over lists

const sumProduct: WorksheetFunction = (args, h) => {
  const values: FormulaValue[] = [];
  for (const node of args) {
    const value = h.evArray(node);
    if (isError(value)) return value;
    values.push(value);
  }
  const areas = values.map(oneArea);
  if (areas.every(area => area !== null)) return sumProductOfCells(areas, h);
  return sumProductOfLists(
    values.map(value => h.toArray(value)),
    h,
  );
};

function sumProductOfLists(lists: readonly ArrayValue[], h: FunctionHelper): PlainValue {
  const talls = lists.map(tallOf);
  const { height, last } = talls[0]!;
  if (talls.some(tall => tall.height !== height || tall.last.length !== last.length)) return VALUE;
  // Past what every list says row by row, one row repeats: where it adds nothing, once is enough.
  const listed = Math.max(...talls.map(tall => tall.head.length));
  let sum = 0;
  for (let i = 0; i < height; i++) {
    h.spend(last.length);
    let added = false;
    for (let j = 0; j < last.length; j++) {
      let product = 1;
      for (const tall of talls) {
        const value = (tall.head[i] ?? tall.last)[j]!;
        if (isError(value)) return value;
        product *= typeof value === 'number' ? value : 0;
      }
      sum += product;
      if (product !== 0) added = true;
    }
    if (i >= listed && !added) break;
  }
  return num(sum);
}

/** SUMPRODUCT of cells as they stand: only places where every area holds something can add to the sum. */
function sumProductOfCells(areas: readonly SheetArea[], h: FunctionHelper): PlainValue {
  const first = areas[0]!;
  const height = first.bottom - first.top;
  const width = first.right - first.left;
  if (areas.some(area => area.bottom - area.top !== height || area.right - area.left !== width)) return VALUE;
  const at = (area: SheetArea, row: number, col: number) => (row - area.top) * 16384 + (col - area.left);
  // The products so far by place, areas in argument order; a place missing from one area drops out.
  let products = new Map<number, number>();
  let wrong: { readonly place: number; readonly value: ErrorValue } | null = null;
  areas.forEach((area, k) => {
    const next = new Map<number, number>();
    const overflowed = k < 2 ? [] : [...products].filter(([, product]) => !Number.isFinite(product));
    let seen = 0;
    h.ctx.model.each(area.sheet, area, (row, col, value) => {
      seen++;
      const place = at(area, row, col);
      if (typeof value === 'number') {
        const before = k === 0 ? 1 : products.get(place);
        if (before !== undefined) next.set(place, before * value);
      } else if (isError(value) && (wrong === null || place < wrong.place)) wrong = { place, value };
    });
    h.spend(seen);
    // An overflow times what counts as 0 is no number.
    for (const [place, product] of overflowed) if (!next.has(place)) next.set(place, product * 0);
    products = next;
  });
  if (wrong !== null) return (wrong as { value: ErrorValue }).value;
  let sum = 0;
  for (const product of products.values()) sum += product;
  return num(sum);
}

/** The sum of a term over the places where both lists hold a number. */
function pairedSum(term: (u: number, v: number) => number): WorksheetFunction {
  return ([x, y], h) => {
    const left = h.evArray(x!);
    const right = h.evArray(y!);
    if (isError(left)) return left;
    if (isError(right)) return right;
    const a = h.toArray(left).rows;
    const b = h.toArray(right).rows;
    if (a.length * a[0]!.length !== b.length * b[0]!.length) return NA;
    if (a.length !== b.length)
      throw new Unsupported('two lists of the same size but not the same shape, which Excel was not asked about');
    let sum = 0;
    for (let i = 0; i < a.length; i++) {
      h.spend(a[i]!.length);
      for (let j = 0; j < a[i]!.length; j++) {
        const u = a[i]![j]!;
        const v = b[i]![j]!;
        if (isError(u)) return u;
        if (isError(v)) return v;
        if (typeof u === 'number' && typeof v === 'number') sum += term(u, v);
      }
    }
    return num(sum);
  };
}

// ---------------------------------------------------------------- SUBTOTAL

const subtotal: WorksheetFunction = (args, h) => {
  const asked = h.num(args[0]!);
  if (isError(asked)) return asked;
  const code = whole(asked);
  const kind = code > 100 ? code - 100 : code;
  if (kind < 1 || kind > 11) return VALUE;
  const { model } = h.ctx;
  const list: number[] = [];
  let filled = 0;
  for (const node of args.slice(1)) {
    const value = h.ev(node);
    if (!isRef(value)) return VALUE;
    const wrong = eachCell(value, h, (cell, sheet, row, col) => {
      if (model.rowSifted(sheet, row) || (code > 100 && model.rowHidden(sheet, row))) return null;
      if (model.isSubtotal(sheet, row, col)) return null;
      // An error is counted, as COUNTA counts it.
      filled++;
      if (typeof cell === 'number') list.push(cell);
      else if (isError(cell) && kind !== 2 && kind !== 3) return cell;
      return null;
    });
    if (wrong !== null) return wrong;
  }
  return finished(kind === 3 ? filled : subtotalOf(kind, list));
};

function subtotalOf(kind: number, list: readonly number[]): number | ErrorValue {
  const n = list.length;
  switch (kind) {
    case 1:
      return n === 0 ? DIV0 : average(list);
    case 2:
      return n;
    case 4:
      return n === 0 ? 0 : list.reduce((a, b) => Math.max(a, b));
    case 5:
      return n === 0 ? 0 : list.reduce((a, b) => Math.min(a, b));
    case 6:
      return productOf(list);
    case 7:
      return n < 2 ? DIV0 : Math.sqrt(sampleVar(list));
    case 8:
      return n === 0 ? DIV0 : Math.sqrt(populationVar(list));
    case 10:
      return n < 2 ? DIV0 : sampleVar(list);
    case 11:
      return n === 0 ? DIV0 : populationVar(list);
    default:
      return sumOf(list);
  }
}
