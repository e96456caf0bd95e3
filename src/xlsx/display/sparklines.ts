/**
 * Sparklines: tiny charts inside cells. A group has one look and one way of scaling; each of its lines draws the numbers
 * of a range in a cell of its own. Here they are read from the sheet's extensions and brought to shares of the cell's
 * height; the grid draws them.
 */

import { byName } from '../read/lists.ts';
import { parseRef } from '../read/sheet.ts';
import { colourOf } from '../read/strings.ts';
import { attr, findTag, findTags, flagAttr, items, numberAttr } from '../read/tags.ts';
import type { FileColour } from '../read/types.ts';
import { contentOf, pastCells, type Stretch, textIn } from './markup.ts';
import type { SparkColour, SparkDraw, SparkGroup, SparkLine } from './types.ts';

/** The colours of a group that names none. */
const DEFAULT: { readonly [name in SparkColour]: string } = {
  series: '#376092',
  negative: '#D00000',
  axis: '#000000',
  markers: '#D00000',
  first: '#D00000',
  last: '#D00000',
  high: '#D00000',
  low: '#D00000',
};

const NAMES = Object.keys(DEFAULT) as readonly SparkColour[];

/** What a group says by attributes of the same names. */
const FLAGS = ['markers', 'high', 'low', 'first', 'last', 'negative', 'rightToLeft', 'dateAxis'] as const;

// ---- Reading --------------------------------------------------------------------------------------------------------

export function readSparklines(text: string): readonly SparkGroup[] {
  return items(text, 'sparklineGroup', pastCells(text))
    .filter(({ tag, end }) => !tag.empty && end < text.length)
    .map(({ tag, start, end }) => ({
      type: attr(tag, 'type') ?? 'line',
      empty: attr(tag, 'displayEmptyCellsAs') ?? 'zero',
      hidden: flagAttr(tag, 'displayHidden'),
      axis: flagAttr(tag, 'displayXAxis'),
      ...byName(FLAGS, name => flagAttr(tag, name)),
      lineWeight: numberAttr(tag, 'lineWeight') ?? 0.75,
      minType: attr(tag, 'minAxisType') ?? 'individual',
      maxType: attr(tag, 'maxAxisType') ?? 'individual',
      min: numberAttr(tag, 'manualMin'),
      max: numberAttr(tag, 'manualMax'),
      colors: byName(NAMES, name =>
        colourOf(findTag(text, `color${name[0]!.toUpperCase()}${name.slice(1)}`, start, end)),
      ),
      lines: linesOf(text, { start, end }),
    }));
}

function linesOf(text: string, { start, end }: Stretch): readonly SparkLine[] {
  return findTags(text, 'sparkline', start, end).flatMap(tag => {
    const inside = contentOf(text, tag, end);
    if (inside === null) return [];
    const cell = parseRef(textIn(text, 'sqref', inside)?.trim() ?? null);
    return cell === null ? [] : { f: textIn(text, 'f', inside)?.trim() ?? '', row: cell.row, col: cell.col };
  });
}

// ---- Drawing --------------------------------------------------------------------------------------------------------

type Numbers = readonly (number | null)[];
type Range = readonly [lo: number, hi: number];

/** The lowest and highest of the numbers; null when there are none. */
function rangeOf(numbers: Numbers): Range | null {
  let [lo, hi] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const one of numbers) {
    if (one === null) continue;
    if (one < lo) lo = one;
    if (one > hi) hi = one;
  }
  return lo > hi ? null : [lo, hi];
}

const share = (value: number): number => Math.min(1, Math.max(0, value));

/**
 * What each sparkline cell draws, by "row:col". `valuesOf` gives the numbers a formula names, null for an empty cell, or
 * nothing when it names none; `colour` works a file's colour out.
 */
export function sparkCells(
  groups: readonly SparkGroup[],
  valuesOf: (f: string) => Numbers | null | undefined,
  colour: (colour: FileColour | null, fallback: string) => string,
): ReadonlyMap<string, SparkDraw> {
  const cells = new Map<string, SparkDraw>();
  for (const group of groups) {
    const lines = group.lines.map(line => ({ line, numbers: valuesOf(line.f) ?? [] }));
    const ranges = lines.flatMap(({ numbers }) => rangeOf(numbers) ?? []);
    const whole = rangeOf(ranges) ?? [0, 0];
    const colours = byName(NAMES, name => colour(group.colors[name], DEFAULT[name]));
    for (const { line, numbers } of lines) {
      const shown = group.empty === 'zero' ? numbers.map(one => one ?? 0) : numbers;
      const drawn = drawingOf(group, group.rightToLeft ? shown.toReversed() : shown, whole, colours);
      if (drawn !== null) cells.set(`${line.row}:${line.col}`, drawn);
    }
  }
  return cells;
}

function drawingOf(
  group: SparkGroup,
  numbers: Numbers,
  whole: Range,
  colours: { readonly [name in SparkColour]: string },
): SparkDraw | null {
  const own = rangeOf(numbers);
  if (own === null) return null;
  const [lo, hi] = scaleOf(group, own, whole);
  const up = (value: number): number => (value - lo) / (hi - lo);
  const isWinLoss = group.type === 'stacked';
  return {
    type: group.type,
    points: numbers.map(one => (one === null ? null : isWinLoss ? Math.sign(one) : up(one))),
    foot: group.type === 'column' ? share(up(0)) : null,
    joined: group.empty === 'span',
    marks: marksOf(group, numbers, own, colours),
    color: colours.series,
    negative: group.negative ? colours.negative : null,
    axis: group.axis && (isWinLoss || lo <= 0) ? { at: isWinLoss ? 0.5 : share(up(0)), color: colours.axis } : null,
    weight: group.lineWeight,
  };
}

/** The foot and the top of the scale. One number repeated is drawn from nought. */
function scaleOf({ minType, maxType, min, max }: SparkGroup, own: Range, whole: Range): Range {
  const lo = minType === 'custom' && min !== null ? min : minType === 'group' ? whole[0] : own[0];
  const hi = maxType === 'custom' && max !== null ? max : maxType === 'group' ? whole[1] : own[1];
  if (lo !== hi) return [lo, hi];
  if (lo > 0) return [0, hi];
  return lo < 0 ? [lo, 0] : [0, 1];
}

/** The colour of each point that stands out, by the first reason that applies. */
function marksOf(
  group: SparkGroup,
  numbers: Numbers,
  [lowest, highest]: Range,
  colours: { readonly [name in SparkColour]: string },
): readonly (string | null)[] {
  const first = numbers.findIndex(one => one !== null);
  const last = numbers.findLastIndex(one => one !== null);
  return numbers.map((one, place) => {
    if (one === null) return null;
    if (group.high && one === highest) return colours.high;
    if (group.low && one === lowest) return colours.low;
    if (group.first && place === first) return colours.first;
    if (group.last && place === last) return colours.last;
    if (group.negative && one < 0) return colours.negative;
    return group.type === 'line' && group.markers ? colours.markers : null;
  });
}
