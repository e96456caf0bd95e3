/**
 * Columns, bars, lines, areas and points: the room their axes' labels take, the scales, and all that stands inside.
 * "Along" is the way the categories run, "up" that of the values; for bars on their side the two change places.
 */
import { drawAxes, drawGridlines } from './axes.ts';
import { drawBars } from './bars.ts';
import { type Canvas, canvasOn, shareOfArea } from './canvas.ts';
import { drawLines } from './lines.ts';
import { BELOW, BESIDE, crossingOn, isStacked, type Laid, type Plot, type Valued, xOf } from './plot.ts';
import { autoScale, shareOf, ticksOf, within } from './scale.ts';
import { type Slots, slotsOf } from './slots.ts';
import { lineOf, widthOf } from './text.ts';
import type {
  AxisScale,
  Box,
  ChartAxis,
  ChartItem,
  ChartModel,
  ChartTextLook,
  GroupNow,
  PlotDrawn,
  PlotTools,
} from './types.ts';

const BAND = { beside: 4.57, below: 4.527 };
const SLANT = Math.SQRT1_2;

export function drawXY(groups: readonly GroupNow[], outer: Box, canvas: Canvas, tools: PlotTools): PlotDrawn {
  const { model } = tools;
  const first = groups[0]!;
  const onSide = first.kind === 'bar' && first.dir === 'bar';
  const isScatter = first.kind === 'scatter';
  const all = groups.flatMap(({ series }) => series);
  const count = all.reduce((most, { nums, cats }) => Math.max(most, nums.length, isScatter ? 0 : cats.length), 1);

  const [categoryId, valueId] = first.axIds;
  const others = groups.filter(({ axIds }) => axIds[1] !== valueId);
  const categoryAxis = axisOf(model, categoryId, isScatter ? 'val' : 'cat');
  const length = onSide ? outer.w : outer.h;
  const valued = (some: readonly GroupNow[], id: string | undefined, isFirst: boolean): Valued =>
    valuedAxis(some, axisOf(model, id, 'val'), count, { length, onSide, isFirst }, tools);
  const value = valued(
    groups.filter(({ axIds }) => axIds[1] === valueId),
    valueId,
    true,
  );
  const second = others.length === 0 ? null : valued(others, others[0]!.axIds[1], false);

  const across = isScatter ? acrossAxis(first, categoryAxis, count, outer.w, tools) : null;
  const slots = slotsOf(categoryAxis, all[0], count, tools);
  const shown = isScatter || !showsLabels(categoryAxis) ? [] : slots.labels;
  const category = across ?? {
    axis: categoryAxis,
    look: categoryAxis.text,
    labels: shown,
    widest: widestOf(shown, categoryAxis.text),
  };
  const hasBars = groups.some(({ kind }) => kind === 'bar');
  const midway = categoryAxis.between === 'midCat' || value.axis.between === 'midCat';
  const onTicks = !onSide && !isScatter && (first.kind === 'area' || (midway && !hasBars));
  const inside =
    !isScatter && crossingOn(categoryAxis, value.scale) > value.scale.min && categoryAxis.labelsAt !== 'low';

  const axes = { value, second, category, inside, onSide, isScatter, onTicks };
  const { inner, turned } = innerBox(outer, axes, slots, tools);
  const [from, extent] = onSide ? [inner.y, inner.h] : [inner.x, inner.w];
  const slot = extent / (onTicks ? Math.max(1, slots.count - 1) : slots.count);
  const centre = (at: number): number => {
    if (onSide) return categoryAxis.reversed ? from + (at + 0.5) * slot : from + extent - (at + 0.5) * slot;
    const place = categoryAxis.reversed ? slots.count - 1 - at : at;
    if (onTicks) return slots.count === 1 ? from + extent / 2 : from + place * slot;
    return from + (place + 0.5) * slot;
  };
  const up = (scale: AxisScale, at: number): number => {
    // What lies far outside is cut; it only has to stay a number.
    const share = within(shareOf(scale, at), -FAR, FAR);
    return onSide ? inner.x + share * inner.w : inner.y + inner.h - share * inner.h;
  };

  const labels: ChartItem[] = [];
  const points: Plot['points'] = [];
  const plot: Plot = {
    ...tools,
    inner,
    onSide,
    across,
    category,
    value,
    second,
    slots,
    onTicks,
    slot,
    turned,
    inside,
    centre,
    up,
    place: (along, height) => (onSide ? [height, along] : [along, height]),
    points,
    labels: canvasOn(labels),
  };
  drawGridlines(canvas, plot);
  let number = 0;
  for (const group of groups) {
    const scale = second !== null && others.includes(group) ? second.scale : value.scale;
    if (group.kind === 'bar') drawBars(canvas, plot, group, scale, number, all.length === 1);
    else drawLines(canvas, plot, group, scale, number);
    number += group.series.length;
  }
  drawAxes(canvas, plot);
  const each = Math.ceil(labels.length / MOST_LABELS);
  for (const [i, label] of labels.entries()) if (i % each === 0) canvas.items.push(label);
  const x = across?.scale ?? slots.dates;
  return {
    ok: true,
    inner,
    scale: value.scale,
    x,
    points: () => points.flatMap(made => made()),
  };
}

const FAR = 1e6;
/** Of more values than this nobody could read one. */
const MOST_LABELS = 2000;

// ---- Axes -----------------------------------------------------------------------------------------------------------

/** Stands in for an axis that the chart names and does not hold. */
function axisOf(model: ChartModel, id: string | undefined, kind: 'cat' | 'val'): ChartAxis {
  const known = id === undefined ? undefined : model.axes.get(id);
  return (
    known ?? {
      kind,
      deleted: false,
      reversed: false,
      min: null,
      max: null,
      majorUnit: null,
      format: { code: 'General', linked: true },
      gridlines: kind === 'val' ? { fill: null, line: null } : null,
      tick: model.modern ? 'none' : 'out',
      labelsAt: 'nextTo',
      crosses: 'autoZero',
      crossesAt: null,
      between: 'between',
      baseUnit: 'days',
      fill: null,
      line: null,
      text: model.text,
    }
  );
}

const showsLabels = ({ deleted, labelsAt }: ChartAxis): boolean => !deleted && labelsAt !== 'none';

const widestOf = (labels: readonly string[], look: ChartTextLook): number =>
  labels.reduce((most, label) => Math.max(most, widthOf(label, look)), 0);

type Along = { readonly length: number; readonly onSide: boolean; readonly isFirst: boolean };

function valuedAxis(
  groups: readonly GroupNow[],
  axis: ChartAxis,
  count: number,
  { length, onSide, isFirst }: Along,
  { format }: PlotTools,
): Valued {
  const [low, high] = rangeOf(groups, count);
  const group = groups[0];
  const isShare = group?.grouping === 'percentStacked';
  const whole = isShare && isFirst;
  const scale = autoScale(low, high, length, axis.text, onSide, {
    min: axis.min ?? (whole ? (low < 0 ? -1 : 0) : null),
    max: axis.max ?? (whole ? (high > 0 ? 1 : 0) : null),
    major: axis.majorUnit,
  });
  const ticks = ticksOf(scale);
  const code = axis.format.linked ? (isShare ? '0%' : (group?.series[0]?.val?.format ?? null)) : axis.format.code;
  const labels = showsLabels(axis) ? ticks.map(tick => format(tick, code)) : [];
  return { axis, look: axis.text, labels, widest: widestOf(labels, axis.text), scale, ticks };
}

/** The lowest and highest value of groups on one axis. */
function rangeOf(groups: readonly GroupNow[], count: number): readonly [number, number] {
  let [low, high] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  const take = (value: number): void => {
    low = Math.min(low, value);
    high = Math.max(high, value);
  };
  for (const group of groups) {
    if (!isStacked(group)) {
      for (const { nums } of group.series) for (const value of nums) if (value !== null) take(value);
      continue;
    }
    for (let i = 0; i < count; i++) {
      let [below, above] = [0, 0];
      for (const { nums } of group.series) {
        const value = nums[i] ?? 0;
        if (value < 0) below += value;
        else above += value;
      }
      const whole = group.grouping === 'percentStacked' ? above - below || 1 : 1;
      take(below / whole);
      take(above / whole);
    }
  }
  return low > high ? [0, 1] : [low, high];
}

/** The horizontal axis of a scatter chart. */
function acrossAxis(group: GroupNow, axis: ChartAxis, count: number, length: number, { format }: PlotTools): Valued {
  let [low, high] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const series of group.series) {
    for (let i = 0; i < series.nums.length; i++) {
      const x = xOf(series, i);
      low = Math.min(low, x);
      high = Math.max(high, x);
    }
  }
  const { min, max, majorUnit: major } = axis;
  const ends = low > high ? ([1, count] as const) : ([low, high] as const);
  const scale = autoScale(...ends, length, axis.text, true, { min, max, major });
  const ticks = ticksOf(scale);
  const code = axis.format.linked ? (group.series[0]?.cat?.format ?? null) : axis.format.code;
  const labels = showsLabels(axis) ? ticks.map(tick => format(tick, code)) : [];
  return { axis, look: axis.text, labels, widest: widestOf(labels, axis.text), scale, ticks };
}

// ---- Room for labels ------------------------------------------------------------------------------------------------

type Axes = Pick<Plot, 'value' | 'second' | 'category' | 'inside' | 'onSide' | 'onTicks'> & {
  readonly isScatter: boolean;
};

function innerBox(
  outer: Box,
  { value, second, category, inside, onSide, isScatter, onTicks }: Axes,
  slots: Slots,
  { model, area }: PlotTools,
): { readonly inner: Box; readonly turned: boolean } {
  const beside = ({ labels, widest, look }: Laid): number =>
    labels.length === 0 ? 0 : Math.max(0, widest + BESIDE * look.size - BAND.beside);
  const [side, under] = onSide ? [category, value] : [value, category];
  const left = onSide && inside ? 0 : beside(side);
  let right = second === null || onSide ? 0 : beside(second);
  const last = under.labels.at(-1);
  if (last !== undefined && (onSide || isScatter || onTicks)) right = Math.max(right, widthOf(last, under.look) / 2);
  const w = Math.max(4, outer.w - left - right);

  const upright = !onSide && !isScatter;
  const turned = upright && isCrowded(category, w / (onTicks ? Math.max(1, slots.count - 1) : slots.count));
  const line = lineOf(under.look);
  const below = (height: number, look: ChartTextLook): number => Math.max(0, height + BELOW * look.size - BAND.below);
  const thin = model.modern || onSide ? 0 : 0.1;
  const bottom =
    under.labels.length === 0 || (upright && inside)
      ? thin
      : below(turned ? (under.widest + line) * SLANT : line, under.look);
  const top = second !== null && onSide && second.labels.length > 0 ? below(lineOf(second.look), second.look) : thin;
  const h = Math.max(4, outer.h - top - bottom);

  if (model.plotLayout?.inner) return { inner: shareOfArea(model.plotLayout, area), turned };
  // Labels longer than the plot's room leave it the last of it.
  const x = Math.min(outer.x + left, outer.x + outer.w - w);
  const y = Math.min(outer.y + top, outer.y + outer.h - h);
  return { inner: { x, y, w, h }, turned };
}

/** Two neighbours would touch: all labels are turned. */
function isCrowded({ labels, look }: Laid, slot: number): boolean {
  let before: number | null = null;
  for (const label of labels) {
    const width = widthOf(label, look);
    if (before !== null && (before + width) / 2 + 0.5 * look.size > slot) return true;
    before = width;
  }
  return false;
}
