/** Labels that would lie over one another are nothing but a smear. */
import { lineOf } from './text.ts';
import type { ChartItem, ChartText } from './types.ts';

/** Lines of text have some air above and below their letters; turned ones need all of it. */
const AIR = { turned: 0.999, level: 0.75 };

/**
 * The same drawing with as many of the labels along its axes as can be read: of the turned ones, and of those listed beside
 * the plot, which all end at the same place.
 */
export function readable(items: readonly ChartItem[]): readonly ChartItem[] {
  let last: ChartText | null = null;
  return items.filter(item => {
    if (item.t !== 'text' || (item.anchor !== 'end' && item.rot === undefined)) return true;
    const [along, air] = item.rot === undefined ? ([item.y, AIR.level] as const) : [item.x * Math.SQRT1_2, AIR.turned];
    const before =
      last === null || last.rot !== item.rot ? null : last.rot === undefined ? last.y : last.x * Math.SQRT1_2;
    const apart = before === null || Math.abs(along - before) >= lineOf(item) * air;
    if (apart) last = item;
    return apart;
  });
}
