/**
 * Makes src/xlsx/read/headings.json: how large Excel draws its row-number column and column-letter row at each zoom.
 *
 * Ten steps of the table were measured; they cover 48 of the 391 zooms. All their edges fit one rule: a step depends
 * only on the heading font's height in whole pixels, 22 at 100%. The other steps are worked out from the measured ones,
 * and the script fails unless it gives every measured step back.
 */
import { writeFileSync } from 'node:fs';

type Size = readonly [width: number, digit: number, height: number];

/** Zooms from and to, then the width at three digits, the width of each further digit, and the height. */
const MEASURED: readonly (readonly [from: number, to: number, size: Size])[] = [
  [10, 15, [13, 3, 7]],
  [16, 20, [16, 4, 8]],
  [48, 52, [27, 7, 14]],
  [53, 56, [23, 6, 16]],
  [75, 79, [34, 9, 23]],
  [98, 102, [40, 11, 29]],
  [125, 129, [51, 14, 37]],
  [148, 152, [62, 17, 43]],
  [198, 202, [79, 22, 57]],
  [398, 400, [160, 45, 115]],
];

const fontPixels = (zoom: number): number => Math.max(3, Math.round((22 * zoom) / 100));

const byPixels = new Map(MEASURED.map(([from, , size]) => [fontPixels(from), size]));

function sizeAt(pixels: number): Size {
  if (pixels < 12) {
    // Small fonts follow no rule that the measured steps show: between 4 and 11 pixels they are parted evenly.
    const known = byPixels.get(pixels);
    if (known !== undefined) return known;
    const low = byPixels.get(4) as Size;
    const high = byPixels.get(11) as Size;
    const between = (at: 0 | 1 | 2): number => Math.round(low[at] + ((high[at] - low[at]) * (pixels - 4)) / 7);
    return [between(0), between(1), between(2)];
  }
  const digit = Math.round(0.51 * pixels);
  return [3 * digit + 2 * Math.ceil(digit / 4) + 1, digit, Math.round(0.92 * pixels) + Math.round(0.39 * pixels)];
}

const zooms = Array.from({ length: 391 }, (_, at) => sizeAt(fontPixels(at + 10)));

for (const [from, to, size] of MEASURED) {
  for (let zoom = from; zoom <= to; zoom++) {
    if (String(zooms[zoom - 10]) !== String(size)) throw new Error(`headings: zoom ${zoom} is not as measured`);
  }
}

const steps = MEASURED.map(([from, to]) => `${from}-${to}`).join(', ');
const head = {
  font: 'Aptos Narrow',
  size: 11,
  dpi: 144,
  source: 'computed',
  measured: `Zooms ${steps} were measured; scripts/headings.ts works out all others from them.`,
};
const text = `${JSON.stringify(head, null, 2).slice(0, -2)},\n  "zooms": [\n${zooms.map(size => `    ${JSON.stringify(size)}`).join(',\n')}\n  ]\n}\n`;
writeFileSync(new URL('../src/xlsx/read/headings.json', import.meta.url), text);
