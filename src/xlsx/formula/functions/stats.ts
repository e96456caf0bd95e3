/**
 * Summaries of lists: averages, extremes, variances, ranks and percentiles, counts, and the functions that count or add
 * the cells that meet criteria.
 *
 * A list is added up in one of two ways, and which one is part of a function's answer: as SUM does it (`sumOf`), or
 * plainly (`plainSum`).
 */
import { MAX_COL, MAX_ROW } from '../../read/view.ts';
import type {
  DefineFunction,
  ErrorValue,
  FormulaNode,
  FormulaValue,
  FunctionHelper,
  PlainValue,
  SheetArea,
  WorksheetFunction,
} from '../types.ts';
import { DIV0, isArray, isBlank, isError, isRef, MISSING, NA, NUM, num, Unsupported, VALUE } from '../values.ts';
import { countUpTo, keptColumn } from './columns.ts';
import {
  eachCell,
  eachItem,
  finished,
  type GatherRule,
  gather,
  gatherValue,
  liftedValues,
  oneArea,
  plainSum,
  sumOf,
  type Totals,
  takenEach,
  totals,
  whole,
} from './common.ts';
import { type AskedPair, askedPair, askedPairs, criterionOf, hitsOf, sameShape } from './criteria.ts';

type ListAnswer = (list: readonly number[]) => number | ErrorValue;

export function stats(def: DefineFunction): void {
  const summary = (names: readonly string[], f: ListAnswer, rule?: GatherRule) => {
    for (const name of names)
      def(name, 1, 255, (args, h) => {
        const list = gather(args, h, rule);
        return Array.isArray(list) ? finished(f(list)) : list;
      });
  };
  // The functions ending in A count text in cells as 0, TRUE as 1 and FALSE as 0.
  const everything: GatherRule = { textInCells: 'zero', boolInCells: 'number' };
  const some = (f: ListAnswer, least = 1, otherwise: number | ErrorValue = DIV0): ListAnswer => {
    return list => (list.length < least ? otherwise : f(list));
  };
  const root = (f: (list: readonly number[]) => number) => (list: readonly number[]) => Math.sqrt(f(list));

  const total = (name: string, f: (all: Totals) => number | ErrorValue) => {
    for (const [own, rule] of [
      [name, {}],
      [`${name}A`, everything],
    ] as const)
      def(own, 1, 255, (args, h) => {
        const all = totals(args, h, rule);
        return 'kind' in all ? all : finished(f(all));
      });
  };
  total('AVERAGE', ({ sum, count }) => (count === 0 ? DIV0 : sum / count));
  total('MAX', ({ greatest, count }) => (count === 0 ? 0 : greatest));
  total('MIN', ({ least, count }) => (count === 0 ? 0 : least));
  summary(['MEDIAN'], some(median, 1, NUM));
  summary(['VAR', 'VAR.S'], some(sampleVar, 2));
  summary(['VARP', 'VAR.P'], some(populationVar));
  summary(['STDEV', 'STDEV.S'], some(root(sampleVar), 2));
  summary(['STDEVP', 'STDEV.P'], some(root(populationVar)));
  summary(['VARA'], some(sampleVar, 2), everything);
  summary(['VARPA'], some(populationVar), everything);
  summary(['STDEVA'], some(root(sampleVar), 2), everything);
  summary(['STDEVPA'], some(root(populationVar)), everything);
  summary(
    ['DEVSQ'],
    some(
      list => {
        const mean = plainMean(list);
        return plainSum(list.map(n => (n - mean) * (n - mean)));
      },
      1,
      NUM,
    ),
  );
  summary(
    ['AVEDEV'],
    some(
      list => {
        const mean = plainMean(list);
        return plainMean(list.map(n => Math.abs(n - mean)));
      },
      1,
      NUM,
    ),
  );
  summary(
    ['HARMEAN'],
    some(list => (list.some(n => n <= 0) ? NUM : list.length / plainSum(list.map(n => 1 / n))), 1, NA),
  );
  def('GEOMEAN', 1, 255, () => NA, {
    unsupported: "whose last digits this app has not yet matched to Excel's",
  });
  def('MODE', 1, 255, mode);
  def('MODE.SNGL', 1, 255, mode);

  def(
    'LARGE',
    2,
    2,
    ofListAnd((ordered, k) => atPosition(ordered, Math.ceil(k))),
  );
  def(
    'SMALL',
    2,
    2,
    ofListAnd((ordered, k) => atPosition(ordered, Math.ceil(ordered.length + 1 - k))),
  );
  def('RANK', 2, 3, rank(false));
  def('RANK.EQ', 2, 3, rank(false));
  def('RANK.AVG', 2, 3, rank(true));
  def('PERCENTILE', 2, 2, ofListAnd(inclusive));
  def('PERCENTILE.INC', 2, 2, ofListAnd(inclusive));
  def('PERCENTILE.EXC', 2, 2, ofListAnd(exclusive));
  def('QUARTILE', 2, 2, quartile(0, 4, inclusive));
  def('QUARTILE.INC', 2, 2, quartile(0, 4, inclusive));
  def('QUARTILE.EXC', 2, 2, quartile(1, 3, exclusive));

  def('COUNT', 1, 255, countNumbers);
  def('COUNTA', 1, 255, countFilled);
  def('COUNTBLANK', 1, 1, countBlank);
  def('COUNTIF', 2, 2, countIfs);
  def('COUNTIFS', 2, 254, countIfs);
  def('SUMIF', 2, 3, overOneCriterion(plainSum));
  def('AVERAGEIF', 2, 3, overOneCriterion(some(plainMean)));
  def('SUMIFS', 3, 255, overCriteria(plainSum));
  def('AVERAGEIFS', 3, 255, overCriteria(some(plainMean)));
  def('MAXIFS', 3, 255, overCriteria(some(largest, 1, 0)));
  def('MINIFS', 3, 255, overCriteria(some(smallest, 1, 0)));
}

// ---------------------------------------------------------------- averages and variances

/** SUM's sum divided by the count. */
export function average(list: readonly number[]): number {
  return sumOf(list) / list.length;
}

const plainMean = (list: readonly number[]): number => plainSum(list) / list.length;
const largest = (list: readonly number[]): number => list.reduce((a, b) => Math.max(a, b));
const smallest = (list: readonly number[]): number => list.reduce((a, b) => Math.min(a, b));

function median(list: readonly number[]): number {
  // As a percentile: halfway from one middle number to the other, which may differ in the last digit from their mean.
  const ordered = Float64Array.from(list).sort();
  return between(ordered, (ordered.length - 1) / 2);
}

/** How much of the sum of squares the variance must be for Excel to take the shortcut, and to take the mean first. */
const SHORTCUT_FROM = 0.010003196143157853;
const MEAN_FIRST_UNDER = 0.009995943204868154;

export function sampleVar(list: readonly number[]): number {
  return variance(list, true);
}

export function populationVar(list: readonly number[]): number {
  return variance(list, false);
}

/** Excel works a variance out in one pass (the shortcut), or mean first where the numbers lie close together. */
function variance(list: readonly number[], sample: boolean): number {
  const n = list.length;
  let s = 0;
  let q = 0;
  for (const x of list) {
    s += x;
    q += x * x;
  }
  const shortcut = sample ? (q - (s * s) / n) / (n - 1) : (n * q - s * s) / (n * n);
  const share = q === 0 ? 1 : Math.abs(n * q - s * s) / (n * q);
  // An overflow leaves no share to compare; the shortcut holds then too.
  if (!(share < SHORTCUT_FROM)) return shortcut;
  const mean = s / n;
  let squares = 0;
  for (const x of list) squares += (x - mean) * (x - mean);
  const meanFirst = squares / (sample ? n - 1 : n);
  if (share <= MEAN_FIRST_UNDER || meanFirst === shortcut) return meanFirst;
  throw new Unsupported(
    "a variance of numbers this close together, whose last digits this app has not yet matched to Excel's",
  );
}

/** MODE takes only what is a number, also among values written into the call. */
const mode: WorksheetFunction = (args, h) => {
  const list: number[] = [];
  const take = (value: PlainValue): ErrorValue | null => {
    if (typeof value === 'number') list.push(value);
    return isError(value) ? value : null;
  };
  for (const node of args) {
    const value = h.ev(node);
    if (value === MISSING) return VALUE;
    let wrong: ErrorValue | null = null;
    if (isRef(value)) wrong = value.areas.length > 1 ? VALUE : eachCell(value, h, take);
    else if (isArray(value)) wrong = eachItem(value, take);
    else if (typeof value === 'number' || isError(value)) wrong = take(value);
    if (wrong !== null) return wrong;
  }
  return pickMode(list);
};

/** The number met most often, among equals the one met first. */
export function pickMode(list: readonly number[]): number | ErrorValue {
  // A map keeps its keys in the order they were first met.
  const counts = new Map<number, number>();
  for (const n of list) counts.set(n, (counts.get(n) ?? 0) + 1);
  let most = 1;
  let found: number | ErrorValue = NA;
  for (const [n, count] of counts) {
    if (count > most) {
      most = count;
      found = n;
    }
  }
  return found;
}

// ---------------------------------------------------------------- positions in a list

/** The numbers of an argument already worked out, ascending. Those of a long column are kept with it. */
function orderedNumbers(value: FormulaValue, h: FunctionHelper): Float64Array | ErrorValue {
  const area = oneArea(value);
  const part = area === null ? null : keptColumn(h.ctx.model, area);
  const known = part?.column.kept.get('stats: in order') as KeptOrder | undefined;
  if (part !== null && known?.count === part.count) return known.answer;
  const list: number[] = [];
  const answer = gatherValue(value, h, list) ?? Float64Array.from(list).sort();
  part?.column.kept.set('stats: in order', { count: part.count, answer } satisfies KeptOrder);
  return answer;
}

type KeptOrder = { readonly count: number; readonly answer: Float64Array | ErrorValue };

type OfOrdered = (ordered: Float64Array, k: number) => number | ErrorValue;

/** A function of a list and a number. A list of numbers, in an array formula, is answered number by number. */
function ofListAnd(f: OfOrdered): WorksheetFunction {
  return ([source, which], h) => {
    const ordered = orderedNumbers(h.ev(source!), h);
    if (!(ordered instanceof Float64Array)) return ordered;
    return liftedValues([h.ev(which!)], h, ([value]) => {
      const k = h.toNumber(value!);
      return isError(k) ? k : finished(f(ordered, k));
    });
  };
}

/** The number at a position counted from the largest, of an ascending list. */
function atPosition(ordered: Float64Array, position: number): number | ErrorValue {
  return position < 1 || position > ordered.length ? NUM : ordered[ordered.length - position]!;
}

function inclusive(ordered: Float64Array, k: number): number | ErrorValue {
  return ordered.length === 0 || k < 0 || k > 1 ? NUM : between(ordered, (ordered.length - 1) * k);
}

function exclusive(ordered: Float64Array, k: number): number | ErrorValue {
  if (ordered.length === 0 || k <= 0 || k >= 1) return NUM;
  const place = (ordered.length + 1) * k - 1;
  return place < 0 || place > ordered.length - 1 ? NUM : between(ordered, place);
}

function between(ordered: Float64Array, place: number): number {
  const low = Math.floor(place);
  const value = ordered[low]!;
  return low + 1 < ordered.length ? value + (place - low) * (ordered[low + 1]! - value) : value;
}

/** The quart is looked at before the list is. */
function quartile(from: number, to: number, percentile: OfOrdered): WorksheetFunction {
  return ([source, which], h) => {
    let ordered: Float64Array | ErrorValue | null = null;
    return liftedValues([h.ev(which!)], h, ([value]) => {
      const n = h.toNumber(value!);
      if (isError(n)) return n;
      const quart = whole(n);
      if (quart < from || quart > to) return NUM;
      ordered ??= orderedNumbers(h.ev(source!), h);
      return ordered instanceof Float64Array ? finished(percentile(ordered, quart / 4)) : ordered;
    });
  };
}

function rank(averaged: boolean): WorksheetFunction {
  return ([which, source, direction], h) => {
    const asked = h.ev(which!);
    const number = takenEach(asked, h) ? null : h.toNumber(asked);
    if (number !== null && isError(number)) return number;
    const list = h.ev(source!);
    if (!isRef(list)) return VALUE;
    const ordered = orderedNumbers(list, h);
    if (!(ordered instanceof Float64Array)) return ordered;
    const order = direction === undefined ? 0 : h.ev(direction);
    return liftedValues([number ?? asked, order], h, ([value, from]) => {
      const n = h.toNumber(value!);
      if (isError(n)) return n;
      const up = h.toNumber(from!);
      if (isError(up)) return up;
      const through = countUpTo(ordered, n);
      const below = countBelow(ordered, n);
      const same = through - below;
      if (same === 0) return NA;
      const before = up === 0 ? ordered.length - through : below;
      return num(averaged ? before + (same + 1) / 2 : before + 1);
    });
  };
}

/** How many of the ascending numbers are less than `limit`. */
function countBelow(ascending: Float64Array, limit: number): number {
  let low = 0;
  let high = ascending.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (ascending[middle]! < limit) low = middle + 1;
    else high = middle;
  }
  return low;
}

// ---------------------------------------------------------------- counting

const countNumbers: WorksheetFunction = (args, h) => {
  let count = 0;
  const take = (value: PlainValue): null => {
    if (typeof value === 'number') count++;
    return null;
  };
  for (const node of args) {
    const value = h.ev(node);
    if (isRef(value)) eachCell(value, h, take);
    else if (isArray(value)) eachItem(value, take);
    else if (value === MISSING || typeof value === 'number' || typeof value === 'boolean') count++;
    else if (typeof value === 'string' && !isError(h.textToNumber(value))) count++;
  }
  return count;
};

const countFilled: WorksheetFunction = (args, h) => {
  let count = 0;
  const take = (value: PlainValue): null => {
    if (!isBlank(value)) count++;
    return null;
  };
  for (const node of args) {
    const value = h.ev(node);
    if (isRef(value)) eachCell(value, h, take);
    else if (isArray(value)) eachItem(value, take);
    else if (!isBlank(value)) count++;
  }
  return count;
};

const countBlank: WorksheetFunction = ([node], h) => {
  const value = h.ev(node!);
  const area = oneArea(value);
  if (area === null || !isRef(value)) return VALUE;
  let filled = 0;
  eachCell(value, h, cell => {
    if (cell !== '') filled++;
  });
  return (area.bottom - area.top + 1) * (area.right - area.left + 1) - filled;
};

// ---------------------------------------------------------------- criteria

/** Answers for a call's criteria, or value by value where one of them is a list in an array formula. */
function forCriteria(
  pairs: readonly AskedPair[],
  h: FunctionHelper,
  f: (pairs: readonly { area: SheetArea; criterion: NonNullable<AskedPair['criterion']> }[]) => number | ErrorValue,
): FormulaValue {
  if (pairs.every(pair => pair.criterion !== null))
    return f(pairs.map(({ area, criterion }) => ({ area, criterion: criterion! })));
  return liftedValues(
    pairs.map(pair => pair.asked),
    h,
    values => f(pairs.map(({ area, criterion }, i) => ({ area, criterion: criterion ?? criterionOf(values[i]!, h) }))),
  );
}

const countIfs: WorksheetFunction = (args, h) => {
  if (args.length % 2 === 1) return VALUE;
  const pairs = askedPairs(args, h);
  if (!Array.isArray(pairs)) return pairs;
  return forCriteria(pairs, h, list => {
    const hits = hitsOf(list, h);
    return Array.isArray(hits) ? hits.length : hits;
  });
};

/** The numbers of a block at the places where the criteria hold. */
function numbersAt(target: SheetArea, pairs: Parameters<typeof hitsOf>[0], h: FunctionHelper): number[] | ErrorValue {
  const hits = hitsOf(pairs, h);
  if (!Array.isArray(hits)) return hits;
  if (!sameShape(target, pairs[0]!.area)) return VALUE;
  const list: number[] = [];
  for (const { down, across } of hits) {
    const value = h.ctx.model.cell(target.sheet, target.top + down, target.left + across);
    if (isError(value)) return value;
    if (typeof value === 'number') list.push(value);
  }
  return list;
}

/** SUMIF and AVERAGEIF: of a block to add up only the first cell counts. */
function overOneCriterion(f: ListAnswer): WorksheetFunction {
  return ([range, criterion, block], h) => {
    const area = oneArea(h.ev(range!));
    if (area === null) return VALUE;
    let target: SheetArea = area;
    const given = block === undefined ? MISSING : h.ev(block);
    if (given !== MISSING) {
      const start = oneArea(given);
      if (start === null) return VALUE;
      target = {
        sheet: start.sheet,
        top: start.top,
        left: start.left,
        bottom: start.top + area.bottom - area.top,
        right: start.left + area.right - area.left,
      };
      if (target.bottom > MAX_ROW || target.right > MAX_COL)
        throw new Unsupported("a range to add up that runs past the sheet's last row or column");
    }
    return forCriteria([askedPair(area, criterion!, h)], h, pairs => {
      const list = numbersAt(target, pairs, h);
      return Array.isArray(list) ? finished(f(list)) : list;
    });
  };
}

function overCriteria(f: ListAnswer): WorksheetFunction {
  return (args: readonly FormulaNode[], h) => {
    if (args.length % 2 === 0) return VALUE;
    const target = oneArea(h.ev(args[0]!));
    if (target === null) return VALUE;
    const pairs = askedPairs(args.slice(1), h);
    if (!Array.isArray(pairs)) return pairs;
    return forCriteria(pairs, h, list => {
      const numbers = numbersAt(target, list, h);
      return Array.isArray(numbers) ? finished(f(numbers)) : numbers;
    });
  };
}
