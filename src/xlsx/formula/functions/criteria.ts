/**
 * The criteria of COUNTIF, SUMIFS and their kin: how a criterion is read, which values it holds for, and the cells of a
 * block at which several hold at once.
 */
import { p15 } from '../coerce.ts';
import { compare, equal, wildMatch } from '../textorder.ts';
import type { ErrorValue, FormulaNode, FormulaValue, FunctionHelper, PlainValue, SheetArea } from '../types.ts';
import { BLANK, ERRORS, isBlank, isError, MISSING, notCells, Unsupported, VALUE } from '../values.ts';
import { type Column, keptColumn, placesOf, wordKey } from './columns.ts';
import { type LiftedValue, oneArea, takenEach } from './common.ts';

type Operator = '=' | '<>' | '<' | '>' | '<=' | '>=';

type Criterion = {
  readonly meets: (value: PlainValue) => boolean;
  /** What a cell must equal, where the criterion asks just that: such cells can be looked up. */
  readonly equals: number | string | null;
  /** It is longer than Excel takes one. */
  readonly isTooLong?: true;
};

/** Excel looks for no text of more letters, neither here nor in VLOOKUP, HLOOKUP and MATCH. */
export const LONGEST_SOUGHT = 255;

/** An area and what its cells must be. */
export type Pair = { readonly area: SheetArea; readonly criterion: Criterion };

/** A cell of the first pair's block: how far right of and below its first cell. */
export type Hit = { readonly down: number; readonly across: number };

/** Beyond so many cells a criterion that empty cells meet is not followed cell by cell. */
const MOST_EMPTY = 200_000;

const OPERATORS: readonly Operator[] = ['<=', '>=', '<>', '=', '<', '>'];

// ---------------------------------------------------------------- reading a criterion

export function criterionOf(value: LiftedValue, h: FunctionHelper): Criterion {
  if (value === MISSING || value === BLANK) return compared('=', 0, h);
  if (typeof value !== 'string') return compared('=', value as PlainValue, h);
  if (value.length > LONGEST_SOUGHT) return { ...fixed(() => false), isTooLong: true };
  const operator = OPERATORS.find(one => value.startsWith(one));
  const rest = value.slice(operator?.length ?? 0);
  if (rest !== '') return compared(operator ?? '=', operandOf(rest, h), h);
  switch (operator) {
    case undefined:
      return fixed(cell => isBlank(cell) || cell === '');
    case '=':
      return fixed(isBlank);
    case '<>':
      return fixed(cell => !isBlank(cell));
    default:
      return fixed(() => false);
  }
}

const fixed = (meets: (value: PlainValue) => boolean): Criterion => ({ meets, equals: null });

function operandOf(text: string, h: FunctionHelper): PlainValue {
  const n = h.textToNumber(text);
  if (typeof n === 'number') return n;
  const capitals = text.toUpperCase();
  if (capitals === 'TRUE') return true;
  if (capitals === 'FALSE') return false;
  return (text.startsWith('#') && ERRORS.find(error => error.code === capitals)) || text;
}

/** Compares a cell with the operand; null where the two have no answer, which only "<>" takes. */
type Comparison = (value: PlainValue) => number | null;

function compared(operator: Operator, operand: PlainValue, h: FunctionHelper): Criterion {
  const order = comparison(operator, operand, h);
  const equals =
    operator === '=' && (typeof operand === 'number' || (typeof operand === 'string' && !isPattern(operand)))
      ? operand
      : null;
  switch (operator) {
    case '=':
      return { meets: value => order(value) === 0, equals };
    case '<>':
      return { meets: value => order(value) !== 0, equals };
    case '<':
      return { meets: value => (order(value) ?? 0) < 0, equals };
    case '>':
      return { meets: value => (order(value) ?? 0) > 0, equals };
    case '<=':
      return { meets: value => (order(value) ?? 1) <= 0, equals };
    case '>=':
      return { meets: value => (order(value) ?? -1) >= 0, equals };
  }
}

function comparison(operator: Operator, operand: PlainValue, h: FunctionHelper): Comparison {
  const equality = operator === '=' || operator === '<>';
  if (typeof operand === 'number') {
    return value => {
      if (typeof value === 'number') return same15(value, operand) ? 0 : value - operand;
      if (!equality || typeof value !== 'string') return null;
      const n = numberIn(value, h);
      return n !== null && same15(n, operand) ? 0 : null;
    };
  }
  if (typeof operand === 'boolean')
    return value => (typeof value === 'boolean' ? Number(value) - Number(operand) : null);
  if (isError(operand)) return value => (isError(value) && value.code === operand.code ? 0 : null);
  if (typeof operand !== 'string') return () => null;
  if (!equality) return value => (typeof value === 'string' ? compare(value, operand) : null);
  const matches = isPattern(operand) ? wildMatch : (text: string, value: string) => equal(value, text);
  return value => (typeof value === 'string' ? (matches(operand, value) ? 0 : 1) : null);
}

const isPattern = (text: string): boolean => /[*?~]/.test(text);

/** Equal, or equal to fifteen significant digits. */
function same15(a: number, b: number): boolean {
  if (a === b) return true;
  // Numbers further apart than this cannot have the same fifteen digits; the digits are slow to write.
  if (Math.abs(a - b) > 2e-14 * Math.abs(b)) return false;
  return p15(a) === p15(b);
}

/** The number a text reads as, or null. Without a digit there is none. */
function numberIn(text: string, h: FunctionHelper): number | null {
  if (!/\d/.test(text)) return null;
  const n = h.textToNumber(text);
  return typeof n === 'number' ? n : null;
}

// ---------------------------------------------------------------- the cells that meet them

/** A call's areas and criteria, worked out in order; a criterion may be a list to be taken value by value. */
export type AskedPair = {
  readonly area: SheetArea;
  readonly asked: FormulaValue;
  readonly criterion: Criterion | null;
};

export function askedPairs(nodes: readonly FormulaNode[], h: FunctionHelper): AskedPair[] | ErrorValue {
  const pairs: AskedPair[] = [];
  for (let i = 0; i < nodes.length; i += 2) {
    const value = h.ev(nodes[i]!);
    const area = oneArea(value);
    if (area === null) return notCells(value);
    pairs.push(askedPair(area, nodes[i + 1]!, h));
  }
  return pairs;
}

export function askedPair(area: SheetArea, node: FormulaNode, h: FunctionHelper): AskedPair {
  const asked = h.ev(node);
  const criterion = takenEach(asked, h) ? null : criterionOf(asked === MISSING ? MISSING : h.scalar(asked), h);
  return { area, asked, criterion };
}

const heightOf = (area: SheetArea): number => area.bottom - area.top + 1;
const widthOf = (area: SheetArea): number => area.right - area.left + 1;

export function sameShape(a: SheetArea, b: SheetArea): boolean {
  return heightOf(a) === heightOf(b) && widthOf(a) === widthOf(b);
}

const FILLED = fixed(value => value !== BLANK);

/** Pairs to find what counts of a target: where empty cells meet them all over a long block, only what the target holds does. */
export function pairsFor(target: SheetArea, pairs: readonly Pair[]): readonly Pair[] {
  const isLong = heightOf(target) * widthOf(target) > MOST_EMPTY;
  const isMet = isLong && pairs.every(({ criterion }) => criterion.meets(BLANK));
  return isMet ? [...pairs, { area: target, criterion: FILLED }] : pairs;
}

/** Where the cells of a long column are that equal something, by what they equal and how many cells were asked. */
type Met = Map<number | string, { readonly count: number; readonly hits: readonly Hit[] }>;

/**
 * Where every criterion holds, row by row; #VALUE! for areas of different shapes. Thousands of formulas beside a list each
 * count what equals their own row's cell, most of them the same few values: for these the very same answer comes again.
 */
export function hitsOf(pairs: readonly Pair[], h: FunctionHelper): readonly Hit[] | ErrorValue {
  if (pairs.some(({ criterion }) => criterion.isTooLong)) return VALUE;
  const [{ area, criterion }] = pairs as readonly [Pair];
  const part = pairs.length === 1 && criterion.equals !== null ? keptColumn(h.ctx.model, area) : null;
  if (part === null || criterion.equals === null) return hitsAmong(pairs, h);
  const { column, count } = part;
  const met = (column.kept.get('criteria: met') as Met | undefined) ?? (new Map() as Met);
  const known = met.get(criterion.equals);
  h.spend(1);
  if (known?.count === count) return known.hits;
  const hits = hitsAmong(pairs, h);
  if (Array.isArray(hits)) {
    met.set(criterion.equals, { count, hits });
    column.kept.set('criteria: met', met);
  }
  return hits;
}

function hitsAmong(pairs: readonly Pair[], h: FunctionHelper): Hit[] | ErrorValue {
  const first = pairs[0]!.area;
  if (!pairs.every(({ area }) => sameShape(area, first))) return VALUE;
  const { model } = h.ctx;
  const hits: Hit[] = [];

  const leader = pairs.findIndex(({ criterion }) => !criterion.meets(BLANK));
  if (leader < 0) {
    const height = heightOf(first);
    const width = widthOf(first);
    if (height * width > MOST_EMPTY)
      throw new Unsupported('a criterion that matches empty cells across a very large range');
    h.spend(height * width);
    const readers = pairs.map(({ area }) => inOrder(area, h));
    for (let down = 0; down < height; down++) {
      for (let across = 0; across < width; across++) {
        if (pairs.every(({ criterion }, i) => criterion.meets(readers[i]!(down, across)))) hits.push({ down, across });
      }
    }
    return hits;
  }

  // Only cells that hold something can meet the leading criterion.
  const { area: led, criterion: leading } = pairs[leader]!;
  const visit = (down: number, across: number, value: PlainValue): void => {
    const holds = pairs.every(({ area, criterion }, i) =>
      criterion.meets(i === leader ? value : model.cell(area.sheet, area.top + down, area.left + across)),
    );
    if (holds) hits.push({ down, across });
  };
  eachFilled(led, leading.equals, h, visit);
  return hits;
}

/** How many hits there are. Where empty cells meet every criterion, it is all places but those of filled cells that do not. */
export function countOf(pairs: readonly Pair[], h: FunctionHelper): number | ErrorValue {
  const first = pairs[0]!.area;
  if (!pairs.every(({ area, criterion }) => criterion.meets(BLANK) && sameShape(area, first))) {
    const hits = hitsOf(pairs, h);
    return 'kind' in hits ? hits : hits.length;
  }
  const width = widthOf(first);
  const failing = new Set<number>();
  for (const { area, criterion } of pairs) {
    eachFilled(area, null, h, (down, across, value) => {
      if (!criterion.meets(value)) failing.add(down * width + across);
    });
  }
  return heightOf(first) * width - failing.size;
}

/** Visits the cells of an area that hold something, or with `equals` those that may equal it. */
function eachFilled(
  area: SheetArea,
  equals: number | string | null,
  h: FunctionHelper,
  visit: (down: number, across: number, value: PlainValue) => void,
): void {
  const { model } = h.ctx;
  const part = keptColumn(model, area);
  if (part === null) {
    let seen = 0;
    model.each(area.sheet, area, (row, col, value) => {
      seen++;
      visit(row - area.top, col - area.left, value);
    });
    h.spend(seen);
    return;
  }
  const { column, count } = part;
  const places = equals === null ? null : lookUp(column, equals, h);
  h.spend(places === null ? count : places.length);
  for (let i = 0; i < (places?.length ?? count); i++) {
    const place = places === null ? i : places[i]!;
    if (place >= count) break;
    visit(column.rows[place]! - area.top, 0, column.values[place]!);
  }
}

/** Reads an area's cells, asked for row by row. */
function inOrder(area: SheetArea, h: FunctionHelper): (down: number, across: number) => PlainValue {
  const part = keptColumn(h.ctx.model, area);
  if (part === null) return (down, across) => h.ctx.model.cell(area.sheet, area.top + down, area.left + across);
  const { column } = part;
  let at = 0;
  return down => {
    const row = area.top + down;
    while (at < column.rows.length && column.rows[at]! < row) at++;
    return column.rows[at] === row ? column.values[at]! : BLANK;
  };
}

// ---------------------------------------------------------------- cells by what they equal

/**
 * The places that may equal the operand, in order; null when the column is to be walked. Numbers stand under their
 * fifteen digits.
 */
function lookUp(column: Column, operand: number | string, h: FunctionHelper): readonly number[] | null {
  const places =
    typeof operand === 'number'
      ? placesOf(column, 'criteria: numbers', value => numberKey(value, h), operand)
      : placesOf(column, 'criteria: texts', value => (typeof value === 'string' ? wordKey(value) : null), operand);
  if (places === null) return null;
  const { found, always } = places;
  return always.length === 0 ? found : [...found, ...always].sort((a, b) => a - b);
}

function numberKey(value: PlainValue, h: FunctionHelper): number | null {
  const n = typeof value === 'string' ? numberIn(value, h) : value;
  return typeof n === 'number' ? p15(n) : null;
}
