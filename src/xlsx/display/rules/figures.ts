/**
 * What a colour rule must know of its whole range before any of its cells can be drawn: thresholds, averages, counts and
 * the values of its points. Gathered from the cells that hold something, once for a rule.
 */
import { p15 } from '../../formula/coerce.ts';
import type { PlainValue } from '../../formula/types.ts';
import { isBlank, isError, Unsupported } from '../../formula/values.ts';
import { resolveColor } from '../../read/looks.ts';
import { numberIn } from '../../read/tags.ts';
import { MAX_COL } from '../../read/view.ts';
import type { ColourRule, RuleContext, ScalePoint } from '../types.ts';

/** One rule's figures; those its kind does not ask for are null. */
export type RuleFigures = {
  /** Some cell of the range holds an error. */
  readonly hasError: boolean;
  /** The last number that is still among the highest, or the lowest. */
  readonly threshold: number | null;
  readonly mean: number | null;
  /** The deviation of the whole population. */
  readonly sd: number | null;
  /** How many cells hold each value, by `keyOf`. */
  readonly counts: ReadonlyMap<string, number> | null;
  /** A data bar's low and high end, an icon set's cuts and a colour scale's points; null for one without a value. */
  readonly points: readonly (number | null)[];
  /** A colour scale's colours, null for one that cannot be resolved. */
  readonly colors: readonly (string | null)[];
};

const KINDS: ReadonlySet<string | null> = new Set([
  'top10',
  'aboveAverage',
  'duplicateValues',
  'uniqueValues',
  'colorScale',
  'dataBar',
  'iconSet',
]);

/** By what two values count as the same: letters without regard to case, numbers to 15 digits, kinds never mixed. */
export function keyOf(value: PlainValue): string {
  if (typeof value === 'number') return `n${p15(value)}`;
  if (typeof value === 'string') return `s${value.toLowerCase()}`;
  if (typeof value === 'boolean') return `b${value}`;
  return isError(value) ? `e${value.code}` : '';
}

/** How many cells may still be read; shared by all rules of a sheet. */
export type StatsRoom = { left: number };

/** Null for a kind that needs no figures, for a range with a value that cannot be read exactly, and once there is no room. */
export function statsOf(rule: ColourRule, context: RuleContext, room: StatsRoom): RuleFigures | null {
  if (!KINDS.has(rule.type) || room.left < 0) return null;
  const counted = rule.type === 'duplicateValues' || rule.type === 'uniqueValues';
  const counts = new Map<string, number>();
  const numbers: number[] = [];
  let hasError = false;
  try {
    // A cell in two blocks of the rule is one cell.
    const seen = rule.areas.length > 1 ? new Set<number>() : null;
    const isNew = (cell: number): boolean => seen === null || seen.size < seen.add(cell).size;
    for (const area of rule.areas) {
      context.model.each(context.sheet, area, (row, col, value) => {
        room.left--;
        if (isBlank(value) || !isNew(row * MAX_COL + col)) return;
        if (typeof value === 'number') numbers.push(value);
        else if (isError(value)) hasError = true;
        if (counted) counts.set(keyOf(value), (counts.get(keyOf(value)) ?? 0) + 1);
      });
    }
  } catch (error) {
    if (error instanceof Unsupported) return null;
    throw error;
  }
  const mean = rule.type === 'aboveAverage' ? meanOf(numbers) : null;
  const ordered = !counted && rule.type !== 'aboveAverage';
  const sorted = ordered ? Array.from(Float64Array.from(numbers).sort()) : [];
  const points = pointsOf(rule).map(point => pointValue(point, sorted, rule, context));
  return {
    hasError,
    threshold: rule.type === 'top10' ? thresholdOf(rule, sorted) : null,
    mean,
    sd: mean === null || numbers.length < 2 || rule.stdDev === null ? null : deviationOf(numbers, mean),
    counts: counted ? counts : null,
    // The colours of a scale keep their order whatever the order of its points.
    points: rule.type === 'colorScale' && points.every(isValue) ? points.sort((a, b) => a - b) : points,
    colors: (rule.type === 'colorScale' ? (rule.scale?.colors ?? []) : []).map(color => resolveColor(color, context)),
  };
}

const isValue = (value: number | null): value is number => value !== null;

const sumOf = (numbers: readonly number[]): number => numbers.reduce((sum, one) => sum + one, 0);

const meanOf = (numbers: readonly number[]): number | null =>
  numbers.length === 0 ? null : sumOf(numbers) / numbers.length;

const deviationOf = (numbers: readonly number[], mean: number): number =>
  Math.sqrt(sumOf(numbers.map(one => (one - mean) ** 2)) / numbers.length);

function thresholdOf({ rank, percent, bottom }: ColourRule, sorted: readonly number[]): number | null {
  const n = sorted.length;
  if (n === 0 || rank === null) return null;
  const k = Math.min(n, Math.max(1, Math.floor(percent ? (n * rank) / 100 : rank)));
  return sorted[bottom ? k - 1 : n - k]!;
}

function pointsOf(rule: ColourRule): readonly ScalePoint[] {
  if (rule.type === 'colorScale') return rule.scale?.points ?? [];
  if (rule.type === 'dataBar') return rule.bar?.points ?? [];
  return rule.type === 'iconSet' ? (rule.icons?.points ?? []) : [];
}

function pointValue(
  { type, val }: ScalePoint,
  sorted: readonly number[],
  { anchor }: ColourRule,
  { evaluateRule }: RuleContext,
): number | null {
  if (type === 'num') return numberIn(val);
  if (type === 'formula') {
    const value = evaluateRule(val ?? '', anchor.row, anchor.col, anchor);
    return typeof value === 'number' ? value : null;
  }
  const min = sorted[0];
  const max = sorted.at(-1);
  if (min === undefined || max === undefined) return null;
  const share = val === null ? 0 : numberIn(val);
  switch (type) {
    case 'min':
      return min;
    case 'max':
      return max;
    case 'autoMin':
      return Math.min(0, min);
    case 'autoMax':
      return Math.max(0, max);
    case 'percent':
      return share === null ? null : min + ((max - min) * share) / 100;
    case 'percentile':
      return share === null ? null : percentile(sorted, share / 100);
    default:
      return null;
  }
}

/** As PERCENTILE.INC works it out, which has no answer outside 0 to 1. */
function percentile(sorted: readonly number[], share: number): number | null {
  if (share < 0 || share > 1) return null;
  const position = (sorted.length - 1) * share;
  const at = Math.floor(position);
  const value = sorted[at]!;
  return value + (position - at) * ((sorted[at + 1] ?? value) - value);
}
