/** Columns, and bars on their side. */
import type { Canvas } from './canvas.ts';
import { ownColour, pointColour } from './colours.ts';
import { lineColour, lineWidth } from './looks.ts';
import { within } from './scale.ts';
import { lineOf } from './text.ts';
import type { AxisScale, GroupNow, PointBox } from './types.ts';
import { crossingOn, type Plot, valueLabels } from './xy.ts';

/** How far a value stands from its bar. */
const APART = 2.5;

/** `number` is that of the group's first series in the chart. */
export function drawBars(
  canvas: Canvas,
  plot: Plot,
  group: GroupNow,
  scale: AxisScale,
  number: number,
  alone: boolean,
): void {
  const { series } = group;
  const { inner, onSide, slots, slot, model, context, ink, format, up, labels } = plot;
  const points: PointBox[] = [];
  plot.points.push(() => points);
  const { axis } = plot.category;
  const isShare = group.grouping === 'percentStacked';
  const stacked = isShare || group.grouping === 'stacked';
  const overlap = stacked ? 100 : within(group.overlap, -100, 100);
  const gap = within(group.gapWidth, 0, 500);
  const width = slot / ((stacked ? 1 : series.length - ((series.length - 1) * overlap) / 100) + gap / 100);
  const crossing = crossingOn(axis, scale);
  const wholes = isShare ? wholesOf(group) : [];
  /** How far each slot is piled up, and down. */
  const above: number[] = [];
  const below: number[] = [];

  for (const [j, one] of series.entries()) {
    const offset = stacked ? 0 : j * width * (1 - overlap / 100);
    const pen = { stroke: lineColour(one), sw: lineWidth(one, 0.75) };
    const said = valueLabels(one, group, model);
    for (const [i, value] of one.nums.entries()) {
      if (value === null) continue;
      let [from, to] = [crossing, value];
      if (stacked) {
        const pile = value < 0 ? below : above;
        from = pile[i] ?? 0;
        to = from + (isShare ? (wholes[i] ? value / wholes[i]! : 0) : value);
        pile[i] = to;
      }
      const k = slots.slotOf(i);
      const lead = (width * gap) / 200 + offset;
      const start = onSide
        ? axis.reversed
          ? inner.y + k * slot + lead
          : inner.y + inner.h - k * slot - lead - width
        : inner.x + (axis.reversed ? slots.count - 1 - k : k) * slot + lead;
      const [a, b] = [from, to].map(end => up(scale, within(end, scale.min, scale.max))) as [number, number];
      const [low, length] = [Math.min(a, b), Math.abs(a - b)];
      const box = onSide ? { x: low, y: start, w: length, h: width } : { x: start, y: low, w: width, h: length };
      const fill = ownColour(one, i) ?? (group.varyColors && alone ? pointColour(one, i, context.theme) : one.colour);
      canvas.rect(box, one.fill === 'none' && ownColour(one, i) === null ? null : fill, pen);
      points.push({ series: number + j, i, box, fill });
      if (said === null) continue;
      const words = format(value, said.format);
      const colour = said.text.color ?? ink;
      const [x, y] = [box.x + box.w / 2, box.y + box.h / 2];
      if (stacked) labels.words([x, y], words, said.text, colour, { anchor: 'middle' });
      else if (onSide) labels.words([box.x + box.w + APART, y], words, said.text, colour, { anchor: 'start' });
      else labels.words([x, box.y - APART - lineOf(said.text) / 2], words, said.text, colour, { anchor: 'middle' });
    }
  }
}

/** What the values of each point come to, whatever their signs. */
export function wholesOf({ series }: GroupNow): readonly number[] {
  const wholes: number[] = [];
  for (const { nums } of series) {
    for (const [i, value] of nums.entries()) wholes[i] = (wholes[i] ?? 0) + Math.abs(value ?? 0);
  }
  return wholes;
}
