/** How wide and high a line of a chart's text is, in points. */
import { advancesIn } from '../../display/advances.ts';
import type { ChartTextLook } from './types.ts';

/** The height of a line in the fonts that charts usually have, as a share of the size. */
const LINE = 1.220703;

type Measured = Pick<ChartTextLook, 'size' | 'font' | 'bold'>;

export function widthOf(text: string, { size, font, bold }: Measured): number {
  const advance = advancesIn({ name: font, bold });
  let width = 0;
  for (const char of text) width += advance(char);
  return width * size;
}

export const lineOf = ({ size }: Pick<ChartTextLook, 'size'>): number => LINE * size;

/** As much of a text as there is room for. */
export function shortened(text: string, look: Measured, room: number): string {
  let left = room - widthOf('…', look);
  let end = 0;
  for (const char of text) {
    left -= widthOf(char, look);
    if (left < 0) break;
    end += char.length;
  }
  return `${text.slice(0, end).trimEnd()}…`;
}
