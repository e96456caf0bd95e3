/** Labels that would lie over one another are nothing but a smear. */
import { lineOf } from './text.ts';
import type { ChartItem, ChartText } from './types.ts';

/** The same drawing with as many of the turned labels under its plot as stand apart by a line's height. */
export function readable(items: readonly ChartItem[]): readonly ChartItem[] {
  let last: ChartText | null = null;
  return items.filter(item => {
    if (item.t !== 'text' || item.rot === undefined) return true;
    const apart = last === null || Math.abs(item.x - last.x) * Math.SQRT1_2 >= lineOf(item) * CLOSE_ENOUGH;
    if (apart) last = item;
    return apart;
  });
}

/** Lines of text have some air above and below their letters. */
const CLOSE_ENOUGH = 0.999;
