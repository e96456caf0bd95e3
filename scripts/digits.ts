/**
 * Makes src/xlsx/read/digits.json: the widest digit of the fonts that workbooks have as their standard font, and the
 * per cent sign where it is known, as shares of the em. Most come from free fonts cut to the same measures, the others from the widths that Excel stored in
 * real workbooks or from the fonts' published measures.
 *
 *   node scripts/digits.ts
 */
import { writeFileSync } from 'node:fs';
import { GLYPHS } from '../src/xlsx/display/fit.ts';
import { installedFont } from './fontfile.ts';

const TWINS = [
  ['Calibri', 'Carlito-Regular.ttf'],
  ['Calibri Light', 'Carlito-Regular.ttf'],
  ['Arial', 'LiberationSans-Regular.ttf'],
  ['Helvetica', 'LiberationSans-Regular.ttf'],
  ['Arial Narrow', 'LiberationSansNarrow-Regular.ttf'],
  ['Times New Roman', 'LiberationSerif-Regular.ttf'],
  ['Courier New', 'LiberationMono-Regular.ttf'],
  ['Courier', 'LiberationMono-Regular.ttf'],
] as const;

const PUBLISHED = [
  ['Cambria', 1135],
  ['Segoe UI', 1104],
  ['Tahoma', 1118],
  ['Verdana', 1302],
  ['Consolas', 1126],
] as const;

const widest = (file: string): number => {
  const { advance } = installedFont(file);
  return Math.max(...Array.from('0123456789', digit => advance(digit) ?? 0));
};

const signOf = (file: string): number => installedFont(file).advance('%') ?? 0;

const em = (GLYPHS.size * GLYPHS.dpi) / 72;
const fonts = [
  [GLYPHS.font, GLYPHS.glyphs.get('0')! / em, 'measured', GLYPHS.glyphs.get('%')! / em],
  ...TWINS.map(([name, file]) => [name, widest(file), 'computed', signOf(file)]),
  ...PUBLISHED.map(([name, units]) => [name, units / 2048, 'published']),
] as const;

const share = (width: number | string): number => Math.round(Number(width) * 1e5) / 1e5;
const lines = fonts.map(([name, digit, source, percent]) => {
  const sign = percent === undefined ? '' : ` "percent": ${share(percent)},`;
  return `    ${JSON.stringify(name)}: { "digit": ${share(digit)},${sign} "source": "${source}" }`;
});
writeFileSync(
  new URL('../src/xlsx/read/digits.json', import.meta.url),
  `{\n  "fonts": {\n${lines.join(',\n')}\n  }\n}\n`,
);
