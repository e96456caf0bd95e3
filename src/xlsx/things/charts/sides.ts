/**
 * Where an axis stands, and on which side of it its labels are. Shares count from the left or the bottom of the plot; -1 is
 * the way to the left or down.
 */
import { crossingOn, type Footing, type Plot, shareOn, type Valued } from './plot.ts';
import { within } from './scale.ts';
import type { Slots } from './slots.ts';
import type { ChartAxis } from './types.ts';

type Way = -1 | 1;

export type Side = {
  readonly line: number;
  /** The way its ticks point. */
  readonly out: Way;
  readonly labels: { readonly from: number; readonly way: Way };
};

/** `begins` is the end of the plot at which the axis that it crosses has its beginning. */
function sideOf({ labelsAt }: ChartAxis, line: number, begins: 0 | 1, atEdges: boolean): Side {
  const toBegin = begins === 0 ? -1 : 1;
  const away = toBegin === 1 ? -1 : 1;
  // At the far end, where one stands that all values lie below, it turns away from them.
  const out = line === 1 - begins ? away : toBegin;
  const end = labelsAt === 'low' || labelsAt === 'high' ? labelsAt : out === toBegin ? 'low' : 'high';
  if (!atEdges && end !== labelsAt) return { line, out, labels: { from: line, way: out } };
  return { line, out, labels: end === 'low' ? { from: begins, way: toBegin } : { from: 1 - begins, way: away } };
}

/** Of the axis along which the categories stand, or a scatter chart's horizontal one, whose labels stay at the edge. */
const categorySide = (axis: ChartAxis, value: Valued, isScatter: boolean): Side =>
  sideOf(axis, shareOn(value, crossingOn(axis, value.scale)), value.axis.reversed ? 1 : 0, isScatter);

type Along = { readonly slots: Slots; readonly onTicks: boolean; readonly across: Valued | null };

/** Of a value axis, which crosses the axis of the categories. */
function valueSide(axis: ChartAxis, category: ChartAxis, { slots, onTicks, across }: Along): Side {
  const begins = category.reversed ? 1 : 0;
  if (across !== null) return sideOf(axis, shareOn(across, crossingOn(axis, across.scale)), begins, true);
  // It can cross at a category by its number, before that one or on it.
  const nth = slots.dates === null && axis.crosses !== 'max' ? (axis.crossesAt ?? 1) - 1 : 0;
  const share = axis.crosses === 'max' ? 1 : within(nth / Math.max(1, slots.count - (onTicks ? 1 : 0)), 0, 1);
  return sideOf(axis, begins === 1 ? 1 - share : share, begins, false);
}

/** The same axis on the other side of the plot. */
const opposite = ({ line, out, labels: { from, way } }: Side): Side => ({
  line: 1 - line,
  out: out === 1 ? -1 : 1,
  labels: { from: 1 - from, way: way === 1 ? -1 : 1 },
});

/** Where each axis stands. Two that would be written over each other stand on two sides. */
export function sidesOf(
  main: Footing,
  second: Footing | null,
  along: Pick<Plot, 'slots' | 'onTicks' | 'across'>,
): Plot['sides'] {
  const value = valueSide(main.value.axis, main.category, along);
  const other = second && valueSide(second.value.axis, second.category, along);
  const isOver = other?.labels.from === value.labels.from && other.labels.way === value.labels.way;
  return {
    category: categorySide(main.category, main.value, along.across !== null),
    value,
    second: other && isOver && main.value.labels.length > 0 ? opposite(other) : other,
  };
}
