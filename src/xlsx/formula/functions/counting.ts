/** Cells counted, and those that meet criteria counted, added up or compared. */
import { MAX_COL, MAX_ROW } from '../../read/view.ts';
import * as words from '../callwords.ts';
import type {
  ErrorValue,
  FormulaValue,
  FunctionDefinition,
  FunctionFamily,
  FunctionHelper,
  PlainValue,
  SheetArea,
  WorksheetFunction,
} from '../types.ts';
import { isArray, isBlank, isError, isRef, MISSING, notCells, Unsupported, VALUE } from '../values.ts';
import { eachCell, eachItem, finished, liftedValues, oneArea, plainSum, refuseEmpty } from './common.ts';
import {
  type AskedPair,
  askedPair,
  askedPairs,
  countOf,
  criterionOf,
  type Hit,
  hitsOf,
  pairsFor,
  sameShape,
} from './criteria.ts';
import { type ListAnswer, plainMean, some } from './stats.ts';

/**
 * Folded pair by pair, as spreading a whole column into Math.max could pass the limit on
 * arguments. There is no start value, so an empty list would throw; `some` stands in front of both
 * for that, and MAXIFS without a hit answers 0.
 */
const largest = (list: readonly number[]): number => list.reduce((a, b) => Math.max(a, b));
const smallest = (list: readonly number[]): number => list.reduce((a, b) => Math.min(a, b));

/**
 * A function and not a plain object, because countNumbers, countIfs and the others are constants
 * set further down: they are read when this is called, which must be after the module has loaded.
 */
export const counting = (): FunctionFamily => ({
  COUNT: {
    args: 'value, …',
    does: 'Counts the cells that hold numbers.',
    phrase: 'how many numbers are in {all}',
    word: 'a count',
    totals: true,
    fn: countNumbers,
  },
  COUNTA: {
    args: 'value, …',
    does: 'Counts the cells that hold anything.',
    phrase: 'how many are not empty in {all}',
    word: 'a count',
    totals: true,
    fn: countFilled,
  },
  COUNTBLANK: {
    args: 'range',
    does: 'Counts the cells that are empty.',
    phrase: 'how many are empty in {1}',
    word: 'a count',
    inCells: 'all',
    totals: true,
    fn: countBlank,
  },
  COUNTIF: {
    args: 'range, condition',
    does: 'Counts the cells that meet a condition, such as ">100" or "Rent".',
    phrase: 'how many cells of {1} are {c2}',
    word: 'a count',
    one: [2],
    inCells: [1],
    totals: true,
    fn: countIfs,
  },
  COUNTIFS: {
    args: 'range, condition, …2',
    most: 254,
    does: 'Counts the places where every range meets its condition.',
    phrase: 'the number of rows where {pairs:1}',
    word: 'a count',
    // Arguments are numbered from 1, so ranges are odd and conditions even.
    one: argument => argument % 2 === 0,
    inCells: argument => argument % 2 === 1,
    totals: true,
    fn: countIfs,
  },
  SUMIF: {
    ...overOneCriterion(plainSum),
    args: 'range, condition, [cells to add]',
    does: 'Adds up where a condition is met, such as ">100" or "Rent".',
    said: words.ofMatching('the total of'),
    word: 'a total',
  },
  AVERAGEIF: {
    ...overOneCriterion(some(plainMean)),
    args: 'range, condition, [cells to average]',
    does: 'The average of the cells where a condition is met.',
    said: words.ofMatching('the average of'),
    word: 'an average',
  },
  SUMIFS: {
    ...overCriteria(plainSum),
    args: 'cells to add, range, condition, …2',
    does: 'Adds up the cells where every range meets its condition.',
    phrase: 'the total of {1} where {pairs:2}',
    word: 'a total',
  },
  AVERAGEIFS: {
    ...overCriteria(some(plainMean)),
    args: 'cells to average, range, condition, …2',
    does: 'The average of the cells where every range meets its condition.',
    phrase: 'the average of {1} where {pairs:2}',
    word: 'an average',
  },
  MAXIFS: {
    ...overCriteria(some(largest, 1, 0)),
    args: 'cells, range, condition, …2',
    does: 'The largest number where every range meets its condition.',
    phrase: 'the largest of {1} where {pairs:2}',
    word: 'a largest value',
  },
  MINIFS: {
    ...overCriteria(some(smallest, 1, 0)),
    args: 'cells, range, condition, …2',
    does: 'The smallest number where every range meets its condition.',
    phrase: 'the smallest of {1} where {pairs:2}',
    word: 'a smallest value',
  },
});

// ---------------------------------------------------------------- counting

const countNumbers: WorksheetFunction = (args, h) => {
  let count = 0;
  // Among cells and list items just true numbers count; text that reads as a number does not, nor
  // do booleans.
  const take = (value: PlainValue): null => {
    if (typeof value === 'number') count++;
    return null;
  };
  // Values written straight into the call are taken more freely than cells:
  // COUNT("3","x",TRUE,#N/A) is 2, for "3" and TRUE. An argument left out counts too, and an error
  // is passed over instead of returned.
  for (const node of args) {
    const value = h.ev(node);
    if (isRef(value)) eachCell(value, h, take);
    else if (isArray(value)) eachItem(value, item => (isBlank(item) ? refuseEmpty() : take(item)));
    else if (value === MISSING || typeof value === 'number' || typeof value === 'boolean') count++;
    else if (typeof value === 'string' && !isError(h.textToNumber(value))) count++;
  }
  return count;
};

/**
 * Anything that is not blank counts, errors and empty text included. A cell with empty text is
 * therefore counted here and by countBlank as well, so the two need not add up to the size of the
 * range.
 */
const countFilled: WorksheetFunction = (args, h) => {
  let count = 0;
  const take = (value: PlainValue): null => {
    if (!isBlank(value)) count++;
    return null;
  };
  for (const node of args) {
    const value = h.ev(node);
    if (isRef(value)) eachCell(value, h, take);
    else if (isArray(value)) eachItem(value, item => (isBlank(item) ? refuseEmpty() : take(item)));
    else if (!isBlank(value)) count++;
  }
  return count;
};

const countBlank: WorksheetFunction = ([node], h) => {
  const value = h.ev(node!);
  const area = oneArea(value);
  // The size of one block is needed below, so a plain value or a reference of several areas ends
  // here with an error.
  if (area === null || !isRef(value)) return notCells(value);
  let filled = 0;
  eachCell(value, h, cell => {
    if (cell !== '') filled++;
  });
  // Empty cells are not visited but found by subtraction: A1:A9 with four cells holding more than
  // empty text gives 9 - 4 = 5, and a whole column costs no more than its filled cells.
  return (area.bottom - area.top + 1) * (area.right - area.left + 1) - filled;
};

// ---------------------------------------------------------------- criteria

/** Answers for a call's criteria, or value by value where one of them is a list in an array formula. */
function forCriteria(
  pairs: readonly AskedPair[],
  h: FunctionHelper,
  f: (pairs: readonly { area: SheetArea; criterion: NonNullable<AskedPair['criterion']> }[]) => number | ErrorValue,
): FormulaValue {
  // A null criterion marks a list to be taken value by value. Without one, f runs once.
  if (pairs.every(pair => pair.criterion !== null))
    return f(pairs.map(({ area, criterion }) => ({ area, criterion: criterion! })));
  // `values` runs parallel to `pairs`, so index i joins a list item to its area. Criteria already
  // read are used again for each item; with {3,5} f runs for 3 and then for 5.
  return liftedValues(
    pairs.map(pair => pair.asked),
    h,
    values => f(pairs.map(({ area, criterion }, i) => ({ area, criterion: criterion ?? criterionOf(values[i]!, h) }))),
  );
}

const countIfs: WorksheetFunction = (args, h) => {
  // An odd number of arguments leaves a range without its condition.
  if (args.length % 2 === 1) return VALUE;
  const pairs = askedPairs(args, h);
  if (!Array.isArray(pairs)) return pairs;
  return forCriteria(pairs, h, list => countOf(list, h));
};

/** What functions made of a column's numbers at the places of some hits, for as long as the column reads the same. */
type AnswersAt = { readonly stamp: number; readonly answers: Map<ListAnswer, ReturnType<ListAnswer>> };
/**
 * Keyed by the hit list itself, which works because hitsOf hands back the very same array while a
 * column is kept. Copying that array on the way would make each lookup miss. Being weak, the map
 * lets the answers go together with the list.
 */
const answersAt = new WeakMap<readonly Hit[], Map<string, AnswersAt>>();

/** What a function makes of the numbers of a block at the places where the criteria hold. */
function answerAt(
  target: SheetArea,
  pairs: Parameters<typeof hitsOf>[0],
  f: ListAnswer,
  h: FunctionHelper,
): ReturnType<ListAnswer> | ErrorValue {
  // Over a long block, pairsFor may add the target's own filled cells as a condition; without it a
  // whole column under "<>a" would be refused.
  const hits = hitsOf(pairsFor(target, pairs), h);
  if ('kind' in hits) return hits;
  if (!sameShape(target, pairs[0]!.area)) return VALUE;
  const { sheet, top, left } = target;
  // hitsOf keeps lists for a single pair only, so with several pairs there would be nothing to
  // find again.
  const stamp = pairs.length === 1 && hits.length > FEW ? h.ctx.model.stamp?.(sheet, left) : undefined;
  // The stamp speaks for the column `left` alone, so a wider target cannot be kept under it.
  const isKept = stamp !== undefined && left === target.right;
  // The last row need not be in the key: the hits say how far down to read, so the same hits from
  // the same top cell mean the same cells.
  const key = `${sheet}:${left}:${top}`;
  const known = isKept ? answersAt.get(hits)?.get(key) : undefined;
  // Answers made under an older stamp are passed over. Undefined means not made yet, so a kept 0
  // still counts as an answer.
  const answer = known?.stamp === stamp ? known?.answers.get(f) : undefined;
  if (answer !== undefined) return answer;
  const numbers = numbersAt(target, hits, h);
  // An error in the cells is returned without being kept.
  if (!Array.isArray(numbers)) return numbers;
  const made = f(numbers);
  if (isKept) {
    const columns = answersAt.get(hits) ?? new Map<string, AnswersAt>();
    answersAt.set(hits, columns);
    // Under an unchanged stamp the map is shared, so SUMIF and AVERAGEIF over the same hits each
    // add their own answer; a new stamp starts an empty one and drops the old.
    const answers = known?.stamp === stamp && known ? known.answers : new Map<ListAnswer, ReturnType<ListAnswer>>();
    columns.set(key, { stamp, answers: answers.set(f, made) });
  }
  return made;
}

/** So few are added up as quickly as they are found. */
const FEW = 16;

/**
 * Reads the target at the offsets of the hits, in their order, which also settles the order of
 * adding. The first error at a hit ends it, while errors elsewhere do not matter: with #N/A in D2,
 * SUMIF(B1:B3,"x",D1:D3) is 1, but "y" gives #N/A. Text, booleans and empty cells are skipped.
 */
function numbersAt(target: SheetArea, hits: readonly Hit[], h: FunctionHelper): number[] | ErrorValue {
  const list: number[] = [];
  for (const { down, across } of hits) {
    const value = h.ctx.model.cell(target.sheet, target.top + down, target.left + across);
    if (isError(value)) return value;
    if (typeof value === 'number') list.push(value);
  }
  return list;
}

/** What a function is that makes one figure of the cells where criteria hold. */
type OverCriteria = Pick<FunctionDefinition, 'one' | 'inCells' | 'totals' | 'fn'>;

/** SUMIF and AVERAGEIF: of a block to add up only the first cell counts. */
function overOneCriterion(f: ListAnswer): OverCriteria {
  const fn: WorksheetFunction = ([range, criterion, block], h) => {
    const among = h.ev(range!);
    const area = oneArea(among);
    if (area === null) return notCells(among);
    let target: SheetArea = area;
    // With no third argument, or an empty one, the range tested is also the one added up.
    const given = block === undefined ? MISSING : h.ev(block);
    if (given !== MISSING) {
      const start = oneArea(given);
      if (start === null) return notCells(given);
      // Just the first cell of the block is used and the size comes from the range: for A1:A3 and
      // C5, bottom is 5 + 3 - 1 = 7, giving C5:C7.
      target = {
        sheet: start.sheet,
        top: start.top,
        left: start.left,
        bottom: start.top + area.bottom - area.top,
        right: start.left + area.right - area.left,
      };
      // A:A with C2 would end one row below the sheet, so it is refused instead of being cut
      // short.
      if (target.bottom > MAX_ROW || target.right > MAX_COL)
        throw new Unsupported("a range to add up that runs past the sheet's last row or column");
    }
    // The target is settled once, before the criterion is worked out; a list criterion then asks
    // answerAt again for each item.
    return forCriteria([askedPair(area, criterion!, h)], h, pairs => {
      const answer = answerAt(target, pairs, f, h);
      return isError(answer) ? answer : finished(answer);
    });
  };
  return { one: [2], inCells: [1, 3], totals: true, fn };
}

function overCriteria(f: ListAnswer): OverCriteria {
  const fn: WorksheetFunction = (args, h) => {
    // The cells to add come before the pairs, so a complete call has an odd number of arguments,
    // the reverse of countIfs.
    if (args.length % 2 === 0) return VALUE;
    const value = h.ev(args[0]!);
    const target = oneArea(value);
    if (target === null) return notCells(value);
    const pairs = askedPairs(args.slice(1), h);
    if (!Array.isArray(pairs)) return pairs;
    // Unlike SUMIF, the target keeps its own size, and answerAt gives #VALUE! when that differs
    // from the first range.
    return forCriteria(pairs, h, list => {
      const answer = answerAt(target, list, f, h);
      return isError(answer) ? answer : finished(answer);
    });
  };
  return {
    // The first argument shifts the pairs by one: conditions are 3, 5, 7 and ranges 2, 4, 6.
    one: argument => argument >= 3 && argument % 2 === 1,
    inCells: argument => argument === 1 || argument % 2 === 0,
    totals: true,
    fn,
  };
}
