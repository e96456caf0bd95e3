/**
 * Makes src/xlsx/things/charts/glyphs.json: how wide each character of a chart's texts is, as a share of the font size.
 *
 * Calibri's twin Carlito has its very advances. Aptos Narrow and Aptos are streamed by Excel and not at hand: the first
 * takes Carlito's, held to the whole pixels that were measured of it on the screen, the second those of Liberation Sans
 * scaled to its digit. The script fails when a width that was given does not come out.
 *
 *   node scripts/run.js scripts/chartglyphs.ts
 */
import { writeFileSync } from 'node:fs';
import { GLYPHS } from '../src/xlsx/display/fit.ts';
import { installedFont } from './fontfile.ts';

const span = (from: number, to: number): readonly string[] =>
  Array.from({ length: to - from + 1 }, (_, at) => String.fromCodePoint(from + at));
const CHARACTERS = [...span(0x20, 0x7e), ...span(0xa0, 0xff), ...'–—‘’“”…€−'];
const DIGITS = '0123456789';

/** As wide as these, which every font has. */
const LIKE = new Map([
  ['\u00a0', ' '],
  ['\u00ad', '-'],
]);

/** Of a line in each of the three, as a share of the size. */
const LINE = 1.220703;

type Given = Readonly<Record<string, number>>;
const digits = (width: number): Given => Object.fromEntries(Array.from(DIGITS, digit => [digit, width]));

/** How wide a character of the font is; `plain` and `bold` were given for some. */
type Face = {
  readonly font: string;
  readonly files: readonly [plain: string, bold: string];
  readonly given: { readonly plain: Given; readonly bold: Given };
  readonly width: (char: string, advance: number, bold: boolean) => number;
};

/** Device pixels of an em at which Aptos Narrow was measured. */
const EM = (GLYPHS.size * GLYPHS.dpi) / 72;

/** A measured run of a character gains a pixel in 44. */
const wholePixels = (width: number): number => Math.round((width * 44) / 45);

function heldToPixels(char: string, advance: number, bold: boolean): number {
  const [widths, measured] = bold ? [GLYPHS.bold, GLYPHS.measured.bold] : [GLYPHS.glyphs, GLYPHS.measured.glyphs];
  if (!measured.includes(char)) return advance;
  const whole = wholePixels(widths.get(char)!);
  return Math.min((whole + 0.5) / EM, Math.max((whole - 0.5) / EM, advance));
}

const NARROW: Given = { ...digits(0.506836), ' ': 0.187012 };
const APTOS_DIGIT = 0.53418;
const LIBERATION = ['LiberationSans-Regular.ttf', 'LiberationSans-Bold.ttf'] as const;
const CARLITO = ['Carlito-Regular.ttf', 'Carlito-Bold.ttf'] as const;
const scale = APTOS_DIGIT / advanceOf(LIBERATION[0], '0');

const FACES: readonly Face[] = [
  {
    font: 'Aptos Narrow',
    files: CARLITO,
    given: { plain: NARROW, bold: NARROW },
    width: (char, advance, bold) => NARROW[char] ?? heldToPixels(char, advance, bold),
  },
  {
    font: 'Aptos',
    files: LIBERATION,
    given: { plain: digits(APTOS_DIGIT), bold: {} },
    width: (_, advance) => advance * scale,
  },
  {
    font: 'Calibri',
    files: CARLITO,
    given: { plain: { ...digits(0.506836), ' ': 0.226074 }, bold: {} },
    width: (_, advance) => advance,
  },
];

function advanceOf(file: string, char: string): number {
  const advance = installedFont(file).advance(char);
  if (advance === null) throw new Error(`chartglyphs: ${file} has no ${char}`);
  return advance;
}

const round6 = (value: number): number => Math.round(value * 1e6) / 1e6;

function widthsOf({ font, files, given, width }: Face, bold: boolean): Readonly<Record<string, number>> {
  const { advance } = installedFont(files[bold ? 1 : 0]);
  const widths = CHARACTERS.map(char => {
    const like = LIKE.get(char) ?? char;
    const own = advance(like);
    if (own === null) throw new Error(`chartglyphs: ${files[bold ? 1 : 0]} has no ${char}`);
    return [char, round6(width(like, own, bold))] as const;
  });
  const table = Object.fromEntries(widths);
  for (const [char, wanted] of Object.entries(bold ? given.bold : given.plain)) {
    const made = table[char];
    if (made === undefined || Math.abs(made - wanted) > 1e-6) {
      throw new Error(`chartglyphs: "${char}" of ${font} is ${made} wide, given ${wanted}`);
    }
  }
  return table;
}

const fonts = Object.fromEntries(
  FACES.map(face => [
    face.font,
    { source: 'computed', line: LINE, plain: widthsOf(face, false), bold: widthsOf(face, true) },
  ]),
);
writeFileSync(
  new URL('../src/xlsx/things/charts/glyphs.json', import.meta.url),
  `${JSON.stringify({ fonts }, null, 1)}\n`,
);
