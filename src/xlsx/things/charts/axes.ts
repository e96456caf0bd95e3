/** The gridlines, axes, ticks and labels of a plot. */
import type { Canvas, Place } from './canvas.ts';
import { lineColour } from './looks.ts';
import { BELOW, BESIDE, crossingOn, type Plot, type Valued } from './plot.ts';
import { lineOf } from './text.ts';
import type { AxisScale, ChartAxis } from './types.ts';

const TICK = 3;
/** Ticks and gridlines of categories stand no closer. */
const CLOSEST = 1.5;

/** The edges between slots, along the axis. */
function edgesOf({ inner, onSide, slots, onTicks, slot }: Plot): readonly number[] {
  const from = onSide ? inner.y : inner.x;
  const each = Math.max(1, Math.ceil(CLOSEST / slot));
  const edges: number[] = [];
  for (let i = 0; i <= slots.count - (onTicks ? 1 : 0); i += each) edges.push(from + i * slot);
  return edges;
}

/** Where a scale's ticks lie on the horizontal axis of a scatter chart. */
const acrossAt = ({ inner }: Plot, { min, max }: AxisScale, value: number): number =>
  inner.x + (max === min ? 0.5 : (value - min) / (max - min)) * inner.w;

const ends = ({ inner, onSide }: Plot): readonly [low: number, high: number, left: number, right: number] =>
  onSide
    ? [inner.x, inner.x + inner.w, inner.y, inner.y + inner.h]
    : [inner.y + inner.h, inner.y, inner.x, inner.x + inner.w];

export function drawGridlines(canvas: Canvas, plot: Plot): void {
  const { value, across, category, grey, up, place } = plot;
  const [low, high, left, right] = ends(plot);
  const colourOf = ({ gridlines }: ChartAxis): string | null =>
    gridlines === null || gridlines.line === 'none' ? null : (lineColour(gridlines) ?? grey);
  const level = colourOf(value.axis);
  if (level !== null) {
    for (const tick of value.ticks) {
      const at = up(value.scale, tick);
      canvas.line(place(left, at), place(right, at), level);
    }
  }
  const upright = colourOf(category.axis);
  if (upright === null) return;
  const edges = across === null ? edgesOf(plot) : across.ticks.map(tick => acrossAt(plot, across.scale, tick));
  for (const edge of edges) canvas.line(place(edge, low), place(edge, high), upright);
}

const isTicked = ({ tick }: ChartAxis): boolean => tick === 'out' || tick === 'cross';

export function drawAxes(canvas: Canvas, plot: Plot): void {
  drawCategoryAxis(canvas, plot);
  drawValueAxis(canvas, plot, plot.value, false);
  if (plot.second !== null) drawValueAxis(canvas, plot, plot.second, true);
}

function drawCategoryAxis(canvas: Canvas, plot: Plot): void {
  const { category, across, value, onSide, grey, ink, up, place, centre, turned, inside } = plot;
  const { axis, look, labels } = category;
  const crossing = up(value.scale, crossingOn(axis, value.scale));
  const [low, , left, right] = ends(plot);
  const out = onSide ? -TICK : TICK;
  if (!axis.deleted && axis.line !== 'none') {
    const colour = lineColour(axis) ?? grey;
    canvas.line(place(left, crossing), place(right, crossing), colour);
    if (isTicked(axis)) {
      const edges = across === null ? edgesOf(plot) : across.ticks.map(tick => acrossAt(plot, across.scale, tick));
      for (const edge of edges) canvas.line(place(edge, crossing), place(edge, crossing + out), colour);
    }
  }

  const colour = look.color ?? ink;
  const line = lineOf(look);
  const from = across === null && inside ? crossing : low;
  const written = (s: string, at: number): void => {
    if (s === '') return;
    if (onSide) canvas.words([from - BESIDE * look.size, at], s, look, colour, { anchor: 'end' });
    else if (turned) {
      // Its last letter ends under its own slot.
      const x = at + (line * Math.SQRT1_2) / 2;
      canvas.words([x, from + BELOW * look.size], s, look, colour, { anchor: 'end', base: 'hanging', rot: -45 });
    } else canvas.words([at, from + BELOW * look.size + line / 2], s, look, colour, { anchor: 'middle' });
  };
  for (const [i, label] of labels.entries()) {
    written(label, across === null ? centre(i) : acrossAt(plot, across.scale, across.ticks[i]!));
  }
}

/** The second stands on the other side of the plot. */
function drawValueAxis(canvas: Canvas, plot: Plot, valued: Valued, isSecond: boolean): void {
  const { across, onSide, grey, ink, up, place, model } = plot;
  const { axis, look, labels, ticks, scale } = valued;
  const [low, high, left, right] = ends(plot);
  const edge = onSide ? (isSecond ? left : right) : isSecond ? right : left;
  const away = (onSide ? 1 : -1) * (isSecond ? -1 : 1);
  const at = across !== null && !isSecond ? acrossAt(plot, across.scale, crossingOn(axis, across.scale)) : edge;
  const line = lineColour(axis) ?? (model.modern ? null : grey);
  if (!axis.deleted && axis.line !== 'none' && line !== null) {
    canvas.line(place(at, low), place(at, high), line);
    if (isTicked(axis)) {
      for (const tick of ticks) {
        const height = up(scale, tick);
        canvas.line(place(at, height), place(at + away * TICK, height), line);
      }
    }
  }
  const colour = look.color ?? ink;
  const apart = onSide ? BELOW * look.size + lineOf(look) / 2 : BESIDE * look.size;
  for (const [i, label] of labels.entries()) {
    const where: Place = place(edge + away * apart, up(scale, ticks[i]!));
    canvas.words(where, label, look, colour, { anchor: onSide ? 'middle' : isSecond ? 'start' : 'end' });
  }
}
