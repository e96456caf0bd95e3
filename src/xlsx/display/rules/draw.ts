/** What a data bar, an icon set and a colour scale draw for one number. */
import { resolveColor } from '../../read/looks.ts';
import type { FileColour } from '../../read/types.ts';
import type { BarDrawing, BarSettings, IconChoice, IconSettings } from '../types.ts';
import type { Colours } from './dxfs.ts';
import type { RuleFigures } from './figures.ts';

const PLAIN_BAR = '#638EC6';
const BELOW_NOUGHT = '#FF0000';

const within = (value: number, least: number, most: number): number => Math.min(most, Math.max(least, value));

/** The bar for a number between the values of the bar's ends. */
export function barFor(v: number, [lo, hi]: readonly [number, number], bar: BarSettings, colours: Colours): BarDrawing {
  const resolved = (colour: FileColour | null, fallback: string): string =>
    resolveColor(colour, { ...colours, fallback });
  const short = within(bar.minLength, 0, 100) / 100;
  const long = Math.max(short, Math.min(bar.maxLength, 100) / 100);
  const negative = v < 0;
  const fill = resolved(bar.color, PLAIN_BAR);
  const own = negative && bar.later;
  const outline =
    own && !bar.negativeBorderSame ? resolved(bar.negativeBorderColor, BELOW_NOUGHT) : resolved(bar.borderColor, fill);
  const look = {
    color: own && !bar.negativeSame ? resolved(bar.negativeColor, BELOW_NOUGHT) : fill,
    gradient: bar.gradient,
    border: bar.border ? outline : null,
    negative,
  };

  let [from, to, at, leftward] = [0, 0, null as number | null, false];
  const kind = bar.later ? bar.axis : 'none';
  if (kind === 'middle' || (kind === 'automatic' && lo < 0 && hi > 0)) {
    at = kind === 'middle' ? 0.5 : (0 - lo) / (hi - lo);
    const reach = kind === 'middle' ? Math.max(Math.abs(lo), Math.abs(hi)) : negative ? -lo : hi;
    const share = reach === 0 ? 0 : Math.min(1, Math.abs(v) / reach);
    const length = (negative ? at : 1 - at) * (short + share * (long - short));
    [from, to] = negative ? [at - length, at] : [at, at + length];
    leftward = negative;
  } else {
    const share = hi === lo ? 0.5 : within((v - lo) / (hi - lo), 0, 1);
    to = short + share * (long - short);
  }
  if (bar.direction === 'rightToLeft') {
    [from, to] = [1 - to, 1 - from];
    at = at === null ? null : 1 - at;
    leftward = !leftward;
  }
  const axis = at === null ? null : { at, color: resolved(bar.axisColor, '#000000') };
  return { ...look, axis, from, to, towards: leftward ? 'left' : 'right' };
}

/** The icon for a number; null where the set shows none. The last cut reached wins; the lowest icon needs none. */
export function iconFor(v: number, cuts: readonly number[], icons: IconSettings): IconChoice | null {
  let index = 0;
  for (let place = 1; place < cuts.length; place++) {
    const cut = cuts[place]!;
    if (icons.points[place]?.gte === false ? v > cut : v >= cut) index = place;
  }
  if (icons.reverse) index = Math.max(0, icons.points.length - 1 - index);
  const own = icons.custom?.[index];
  if (own === undefined) return { set: icons.set, index };
  return own.set === 'NoIcons' ? null : { set: own.set ?? icons.set, index: own.id };
}

/** The colour that a colour scale gives a number; null when the scale lacks a value or a colour. */
export function scaleColour(v: number, { points, colors }: Pick<RuleFigures, 'points' | 'colors'>): string | null {
  const values = points.filter(point => point !== null);
  const known = colors.filter(color => color !== null);
  if (points.length === 0 || values.length < points.length) return null;
  if (colors.length !== points.length || known.length < colors.length) return null;
  const [first, last] = [values[0]!, values.at(-1)!];
  // Asked first: where all points are one, every number gets the last colour.
  if (v >= last) return known.at(-1)!;
  if (v <= first) return known[0]!;
  const part = values.findIndex((_, place) => v <= values[place + 1]!);
  const at = (x: number): number => (x - first) / (last - first);
  const [low, high] = [at(values[part]!), at(values[part + 1]!)];
  const t = high === low ? 0 : (at(v) - low) / (high - low);
  return between(known[part]!, known[part + 1]!, t);
}

/** Each channel moves by whole steps, cut towards the lower colour. */
function between(low: string, high: string, t: number): string {
  const channel = (colour: string, place: number): number => Number.parseInt(colour.slice(place, place + 2), 16);
  const mixed = [1, 3, 5].map(place => {
    const from = channel(low, place);
    const value = within(from + Math.trunc((channel(high, place) - from) * t), 0, 255);
    return value.toString(16).padStart(2, '0');
  });
  return `#${mixed.join('').toUpperCase()}`;
}
