/** Columns and bars with depth: their fronts stand as flat ones do, and all else lies behind them, to the right and above. */
import { blend } from '../../read/looks.ts';
import type { Shades } from '../../read/types.ts';
import { type Canvas, type Place, pathThrough } from './canvas.ts';
import { isStacked } from './plot.ts';
import { within } from './scale.ts';
import type { Box, ChartEffects, GroupNow } from './types.ts';

/** How far the back of the plot lies from its front, and which shares of that a bar's front and back stand at. */
export type Depth = {
  readonly across: number;
  readonly up: number;
  readonly from: number;
  readonly to: number;
};

const sine = (degrees: number): number => Math.sin((within(degrees, 0, 90) / 180) * Math.PI);

/** The widths of a bar that a slot has. */
export const barsIn = (group: GroupNow): number => {
  const { length } = group.series;
  const overlap = within(group.overlap, -100, 100);
  return (isStacked(group) ? 1 : length - ((length - 1) * overlap) / 100) + within(group.gapWidth, 0, 500) / 100;
};

/** Null for what has no depth; a bar is as deep as it is wide. */
export function depthOf(group: GroupNow, { w, h }: Box, slots: number, onSide: boolean): Depth | null {
  if (group.kind !== 'bar' || group.depth === null) return null;
  const { tilt, turn, gap } = group.depth;
  const [across, up, deep] = [sine(turn), sine(tilt), 1 + gap];
  const wide = onSide ? h / (slots * barsIn(group) + deep * up) : w / (slots * barsIn(group) + deep * across);
  const front = gap / 2 / deep;
  return { across: wide * deep * across, up: Math.min(h / 2, wide * deep * up), from: front, to: 1 - front };
}

/** The front of a plot that leaves its back the room it needs. */
export const frontOf = ({ x, y, w, h }: Box, { across, up }: Depth): Box => ({
  x,
  y: y + up,
  w: w - across,
  h: h - up,
});

export const behind = ([x, y]: Place, { across, up }: Depth, share = 1): Place => [x + across * share, y - up * share];

/** How much of its colour the top of a bar has, and its side. */
const LIT = { top: 0.75, side: 0.62 };

/** The top and the side of a bar, whose front is drawn after them. */
export function drawBack(canvas: Canvas, { x, y, w, h }: Box, fill: string, shades: Shades | undefined, depth: Depth) {
  const dark = (colour: string, lit: number): string => blend(colour.slice(0, 7), '#000000', lit) + colour.slice(7);
  const face = (from: Place, to: Place, colour: string, effects: ChartEffects = {}): void => {
    const back = [to, from].map(place => behind(place, depth, depth.to - depth.from));
    canvas.path(pathThrough([from, to, ...back], true), colour, undefined, effects);
  };
  // A front that runs from colour to colour goes on over its edges.
  const goesUp = typeof shades?.to === 'number' && shades.to > 180;
  const above = shades?.stops.at(goesUp ? -1 : 0)?.[1] ?? fill;
  const run = shades && { ...shades, stops: shades.stops.map(([at, one]) => [at, dark(one, LIT.side)] as const) };
  face([x, y], [x + w, y], dark(above, LIT.top));
  face([x + w, y], [x + w, y + h], dark(fill, LIT.side), run && { shades: run });
}
