/** The values, names and shares written at the points of a chart. */
import type { Canvas, Place } from './canvas.ts';
import { within } from './scale.ts';
import { lineOf, widthOf } from './text.ts';
import type { ChartText, PlotTools, PointLabel } from './types.ts';

/** Writes a label at its own place, or as far from there as somebody moved it, and always within the chart. */
export function writeLabel(
  canvas: Canvas,
  [x, y]: Place,
  words: string,
  { text, moved }: Pick<PointLabel, 'text' | 'moved'>,
  anchor: ChartText['anchor'],
  { area, ink }: Pick<PlotTools, 'area' | 'ink'>,
): void {
  const [w, h] = [widthOf(words, text), lineOf(text)];
  const before = anchor === 'start' ? 0 : anchor === 'end' ? w : w / 2;
  const at: Place = [
    within(x + (moved?.x ?? 0) * area.w, before, Math.max(before, area.w - w + before)),
    within(y + (moved?.y ?? 0) * area.h, h / 2, Math.max(h / 2, area.h - h / 2)),
  ];
  canvas.words(at, words, text, text.color ?? ink, { anchor });
}
