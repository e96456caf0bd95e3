/** How wide and high a line of a chart's text is, in points. */
import table from './glyphs.json' with { type: 'json' };
import type { ChartTextLook } from './types.ts';

type Face = {
  readonly line: number;
  readonly plain: ReadonlyMap<string, number>;
  readonly bold: ReadonlyMap<string, number>;
};

const FACES: ReadonlyMap<string, Face> = new Map(
  Object.entries(table.fonts).map(([font, { line, plain, bold }]) => [
    font,
    { line, plain: new Map(Object.entries(plain)), bold: new Map(Object.entries(bold)) },
  ]),
);
/** Stands in for every font that is not in the table. */
const USUAL = FACES.get('Aptos Narrow')!;

type Measured = Pick<ChartTextLook, 'size' | 'font' | 'bold'>;

/** A character that is not in the table counts as a digit. */
export function widthOf(text: string, { size, font, bold }: Measured): number {
  const face = FACES.get(font) ?? USUAL;
  const widths = bold ? face.bold : face.plain;
  const digit = widths.get('0')!;
  let width = 0;
  for (const char of text) width += widths.get(char) ?? digit;
  return width * size;
}

export const lineOf = ({ size, font }: Pick<ChartTextLook, 'size' | 'font'>): number =>
  (FACES.get(font) ?? USUAL).line * size;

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
