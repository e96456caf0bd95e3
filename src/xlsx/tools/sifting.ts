/**
 * Which rows a sift keeps in sight, as Excel's own AutoFilter was seen to: a row shows when it meets every column's sift.
 * The heading row never hides; only the rows under it come here.
 */
import { compare, strictly, strictMatch } from '../formula/textorder.ts';
import type { PlainCellValue, Today } from '../numbers/types.ts';
import type { SiftColumn, SiftCondition, SiftDate } from './types.ts';

/** A cell as a sift reads it. */
export type SiftCell = {
  readonly value: PlainCellValue;
  /** The text it shows, in full. */
  readonly shown: string;
  /** The day of a number shown as a date. */
  readonly date: Today | null;
  /** The colours it is drawn in, as FFRRGGBB. */
  readonly fill: string | null;
  readonly font: string | null;
};

/** The colour that a format of the stylesheet holds. */
type ColourOf = (dxfId: number | null) => string | null;

const EMPTY: SiftCell = { value: { kind: 'blank', v: null }, shown: '', date: null, fill: null, font: null };

export const isEmpty = ({ value }: SiftCell): boolean => value.kind === 'blank' || value.v === '';

// ---- What a sift needs from its column ------------------------------------------------------------------------------

/** The column with the last number kept, or the average, worked out from its cells. */
export function settle(column: SiftColumn, cells: Iterable<SiftCell>): SiftColumn {
  if (column.kind !== 'top' && column.kind !== 'average') return column;
  const numbers = [...cells].flatMap(cell => (cell.value.kind === 'n' ? cell.value.v : []));
  if (column.kind === 'average') {
    const sum = numbers.reduce((all, number) => all + number, 0);
    return { ...column, val: numbers.length === 0 ? 0 : sum / numbers.length };
  }
  if (numbers.length === 0) return { ...column, filterVal: null };
  const { top, percent, val } = column;
  const kept = percent
    ? Math.max(1, Math.floor((numbers.length * val) / 100))
    : Math.max(1, Math.min(val, numbers.length));
  numbers.sort((a, b) => (top ? b - a : a - b));
  return { ...column, filterVal: numbers[kept - 1] ?? null };
}

// ---- Whether a cell meets a column's sift ---------------------------------------------------------------------------

const PLAIN_NUMBER = /^\s*[+-]?(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?\s*$/;
const ESCAPED = /~([*?~])/g;

type Meets = (cell: SiftCell) => boolean;

function conditionTest({ op, val }: SiftCondition): Meets {
  const number = PLAIN_NUMBER.test(val) ? Number(val) : null;
  if (op === 'equal' || op === 'notEqual') {
    const wanted = op === 'equal';
    if (val === ' ') return cell => isEmpty(cell) === wanted;
    const wild = /[*?]/.test(val.replace(ESCAPED, ''));
    const text = strictly(val.replace(ESCAPED, '$1'));
    const hit: Meets = wild
      ? ({ shown }) => strictMatch(val, shown)
      : ({ value, shown }) => (number !== null && value.kind === 'n' ? value.v === number : strictly(shown) === text);
    return cell => (!isEmpty(cell) && hit(cell)) === wanted;
  }
  const order = (cell: SiftCell): number | null => {
    const { value, shown } = cell;
    if (isEmpty(cell)) return null;
    if (number !== null) return value.kind === 'n' ? value.v - number : null;
    return value.kind === 's' || value.kind === 'b' ? compare(shown, val) : null;
  };
  const holds: { readonly [o in typeof op]: (by: number) => boolean } = {
    greaterThan: by => by > 0,
    greaterThanOrEqual: by => by >= 0,
    lessThan: by => by < 0,
    lessThanOrEqual: by => by <= 0,
  };
  return cell => {
    const by = order(cell);
    return by !== null && holds[op](by);
  };
}

/** Whether one of the dates picked takes in a day. */
const coversDay = ({ year, month, day, group }: SiftDate, { y, m, d }: Today): boolean =>
  year === y && (group === 'year' || (month === m && (group === 'month' || day === d)));

function valuesTest({ values, blank, dates }: Extract<SiftColumn, { readonly kind: 'values' }>): Meets {
  const picked = new Set(values.map(strictly));
  const days = Map.groupBy(dates, ({ year }) => year);
  return cell => {
    const { date, shown } = cell;
    if (isEmpty(cell)) return blank;
    if (date && days.get(date.y)?.some(one => coversDay(one, date))) return true;
    return picked.has(strictly(shown));
  };
}

/** What a settled column asks of each of its cells. */
function columnTest(column: SiftColumn, colours: ColourOf): Meets {
  switch (column.kind) {
    case 'none':
      return () => true;
    case 'values':
      return valuesTest(column);
    case 'custom': {
      const tests = column.conditions.map(conditionTest);
      return column.and ? cell => tests.every(test => test(cell)) : cell => tests.some(test => test(cell));
    }
    case 'top': {
      const { top, filterVal: last } = column;
      return ({ value }) => value.kind === 'n' && last !== null && (top ? value.v >= last : value.v <= last);
    }
    case 'average': {
      const { above, val } = column;
      return ({ value }) => value.kind === 'n' && val !== null && (above ? value.v > val : value.v < val);
    }
    case 'colour': {
      const wanted = (column.rgb ?? colours(column.dxfId))?.toUpperCase() ?? null;
      return ({ font, fill }) => wanted !== null && (column.font ? font : fill)?.toUpperCase() === wanted;
    }
    case 'unknown':
      throw new Error('sifting: a column that this app cannot work out');
  }
}

/** A settled column with its cells, by row. */
type SiftedCells = { readonly column: SiftColumn; readonly cells: ReadonlyMap<number, SiftCell> };

/** The rows that a settled sift hides, of those from `first` to `last`. A cell that a row lacks is an empty one. */
export function hiddenRows(
  first: number,
  last: number,
  columns: readonly SiftedCells[],
  colours: ColourOf,
): ReadonlySet<number> {
  const tests = columns.map(({ column, cells }) => ({ cells, meets: columnTest(column, colours) }));
  const hidden = new Set<number>();
  for (let row = first; row <= last; row++) {
    if (!tests.every(({ cells, meets }) => meets(cells.get(row) ?? EMPTY))) hidden.add(row);
  }
  return hidden;
}
