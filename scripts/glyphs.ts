/**
 * Makes src/xlsx/display/glyphs.json: how wide Excel lays out each character of its default font.
 *
 * Excel streams that font, so its file is not at hand. What was measured stands below: the widths of 35 characters, the
 * whole widths of some texts, and columns that Excel itself fitted. Every other character takes the width of the same
 * character in Carlito, whose proportions come closest, moved by whole pixels until every measured text comes out. The
 * script fails when one of them does not.
 *
 * A letter with a mark is as wide as its plain letter, or as much wider as it is in Carlito (ľ beside l). A letter that
 * has no plain one (æ, ß) takes Carlito's width.
 *
 * Calibri is another matter: Carlito has its very widths, and the columns that Excel fitted in real workbooks show how it
 * rounds them. From 18 pixels on the rounding needs no exceptions, so 11 points at 150% and 200% follow it too; at 12 and
 * 14 points on a screen of 100% only bold headings were there to hold it to.
 */
import { writeFileSync } from 'node:fs';
import { type FontFile, installedFont } from './fontfile.ts';

const CHARACTERS = [
  ...'0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz',
  ...` .,:;-+%$()/#*?_@[]!^&'~{}<>=£€¥`,
];

/** The letters of Latin-1 and Latin Extended-A, which write the languages of Europe beside English. */
const LETTERS = Array.from({ length: 0x180 - 0xc0 }, (_, at) => String.fromCodePoint(0xc0 + at)).filter(char =>
  /\p{L}/u.test(char),
);

/** Letters shaped like a plain one though Unicode does not make them of it and a mark. */
const LIKE = new Map([
  ['Ø', 'O'],
  ['ø', 'o'],
  ['Ð', 'D'],
  ['Đ', 'D'],
  ['đ', 'd'],
  ['Ħ', 'H'],
  ['ħ', 'h'],
  ['ı', 'i'],
  ['Ł', 'L'],
  ['ł', 'l'],
  ['Ŧ', 'T'],
  ['ŧ', 't'],
  ['ŋ', 'n'],
  ['þ', 'p'],
]);

/** Device pixels of a character's em: 11 points at 144 dots per inch. */
const EM = 22;

/** Whole pixels to the width measured over a long run of one character. */
const STEPS = new Map([
  [4, 4.08182],
  [5, 5.10909],
  [6, 6.13182],
  [7, 7.15455],
  [8, 8.17727],
  [11, 11.24883],
  [12, 12.2732],
  [17, 17.38806],
  [18, 18.408],
]);

/** The whole pixels of the characters measured in the plain look. */
const PLAIN = new Map<string, number>();
for (const [chars, whole] of [
  [" '", 4],
  ['iljI', 5],
  ['.,:;', 6],
  ['-()/!rt', 7],
  ['0123456789$+#E', 11],
  ['%m', 17],
  ['@W', 18],
] as const) {
  for (const char of chars) PLAIN.set(char, whole);
}

/** "Most small letters" were measured as wide as a digit: these, by their shapes and the measured texts. */
const MOST_SMALL = 'abdeghnopqu';

const BOLD = new Map([
  ['/', 8],
  ['b', 12],
]);

/** Whole widths of texts in the plain look: two measured, the others from columns Excel fitted to them. */
const TEXTS: readonly (readonly [text: string, whole: number])[] = [
  ['Monthly totals for every region and product', 373],
  ['Unbreakableword', 156],
  ['Discount_Applied - Vlookup', 241],
  ['Discount_Applied - Xlookup', 240],
  ['Annual Interest Rate', 179],
  ['SAT Personal Tutoring Session', 267],
];

/** The italic digits are wider by this much, and so is everything else. */
const SLANTED = 11.25253 / 11.24883;

/** A run of characters gains one pixel in 44. */
const widthOf = (whole: number): number => STEPS.get(whole) ?? round5((whole * 45) / 44 - 0.0015);
const round5 = (value: number): number => Math.round(value * 1e5) / 1e5;

const wholeOf = (text: string, widths: ReadonlyMap<string, number>): number =>
  Array.from(text).reduce((sum, char) => sum + (widths.get(char) ?? Number.NaN), 0);

function advanceIn(font: FontFile, char: string): number {
  const advance = font.advance(char);
  if (advance === null) throw new Error(`glyphs: the font has no ${char}`);
  return advance * EM;
}

/** Whole pixels nearest to the likely widths among those that give every measured text. */
function settled(likely: ReadonlyMap<string, number>): Map<string, number> {
  const widths = new Map(PLAIN);
  for (const char of MOST_SMALL) widths.set(char, 11);
  for (const [char, width] of likely) if (!widths.has(char)) widths.set(char, Math.round(width));
  const free = CHARACTERS.filter(
    char => !PLAIN.has(char) && !MOST_SMALL.includes(char) && TEXTS.some(([text]) => text.includes(char)),
  );
  const cost = (): number =>
    free.reduce((sum, char) => sum + (widths.get(char)! - likely.get(char)!) ** 2, 0) +
    100 * TEXTS.reduce((sum, [text, whole]) => sum + Math.abs(wholeOf(text, widths) - whole), 0);
  const moves: [string, number][][] = free.flatMap(char => [[[char, 1]], [[char, -1]]] as [string, number][][]);
  const tried = [...moves, ...moves.flatMap((one, at) => moves.slice(at + 1).map(other => [...one, ...other]))];
  const apply = (move: readonly [string, number][], sign: number): void => {
    for (const [char, by] of move) widths.set(char, widths.get(char)! + sign * by);
  };
  for (let best = cost(); ; ) {
    const before = best;
    for (const move of tried) {
      apply(move, 1);
      const now = cost();
      if (now < best - 1e-9) best = now;
      else apply(move, -1);
    }
    if (best === before) return widths;
  }
}

/** The whole pixels of the letters with marks, from those of the plain letters in the same look. */
function withLetters(plain: ReadonlyMap<string, number>, font: FontFile): Map<string, number> {
  const widths = new Map(plain);
  for (const letter of LETTERS) {
    const like = LIKE.get(letter) ?? letter.normalize('NFD').charAt(0);
    const base = plain.get(like);
    const width = advanceIn(font, letter);
    widths.set(letter, Math.round(base === undefined ? width : base + width - advanceIn(font, like)));
  }
  return widths;
}

const regular = installedFont('Carlito-Regular.ttf');
const heavy = installedFont('Carlito-Bold.ttf');
const plain = settled(new Map(CHARACTERS.map(char => [char, advanceIn(regular, char)])));
const bold = new Map(
  CHARACTERS.map(char => {
    // As much wider or narrower than the plain character as in Carlito, and the little more that both measured ones have.
    const width = widthOf(plain.get(char)!) + advanceIn(heavy, char) - advanceIn(regular, char) + 0.1;
    return [char, Math.round(width)];
  }),
);

for (const [text, whole] of TEXTS) {
  const now = wholeOf(text, plain);
  if (now !== whole) throw new Error(`glyphs: "${text}" is ${now} pixels wide, measured ${whole}`);
}
for (const [given, widths] of [
  [PLAIN, plain],
  [BOLD, bold],
] as const) {
  for (const [char, whole] of given) {
    if (widths.get(char) !== whole) throw new Error(`glyphs: ${char} is ${widths.get(char)} wide, measured ${whole}`);
  }
}

/** The signs that Carlito answers for beside those that were measured in the default font. */
const SIGNS = [...`"\\|\`\u00A0–—‘’“”…•°·×÷«»§©®™±¿¡ªº²³¼½¾¢`];

/** Where Calibri's letters, fitted to 15 pixels, are not as wide as drawn. */
const FITTED_15 = new Map([
  ['e', 8],
  ['i', 4],
  ['l', 4],
  ['M', 12],
  ['U', 9],
]);

const half = (value: number): number => Math.floor(value + 0.5);

/** A character of Calibri in whole pixels: rounded to a 64th of a pixel first, which turns some of them upwards. */
function calibriWidth(font: FontFile, char: string, em: number): number {
  if (em === 15 && font === regular) {
    if (/[0-9$£€]/.test(char)) return 7;
    const fitted = FITTED_15.get(LIKE.get(char) ?? char.normalize('NFD').charAt(0));
    if (fitted !== undefined) return fitted;
  }
  // The font file has no space of its own that holds words together.
  const drawn = char === '\u00A0' ? ' ' : char;
  return half(half((advanceIn(font, drawn) / EM) * em * 64) / 64);
}

/** All characters of one width in one text, by that width: each table is so a few lines. */
function byWidth(font: FontFile, em: number): Record<string, string> {
  const groups = Map.groupBy([...CHARACTERS, ...SIGNS, ...LETTERS], char => calibriWidth(font, char, em));
  return Object.fromEntries([...groups].map(([width, chars]) => [width, chars.join('')]));
}

const tableOf = (widths: ReadonlyMap<string, number>, slant = 1): Record<string, number> =>
  Object.fromEntries([...CHARACTERS, ...LETTERS].map(char => [char, round5(widthOf(widths.get(char)!) * slant)]));

const allPlain = withLetters(plain, regular);
const allBold = withLetters(bold, heavy);

const table = {
  font: 'Aptos Narrow',
  size: 11,
  dpi: 144,
  excel: '16.0',
  source: 'computed',
  measured: {
    glyphs: [...PLAIN.keys()].join(''),
    bold: [...BOLD.keys()].join(''),
    italic: '0123456789',
    bolditalic: '',
  },
  padding: 6.799,
  paddings: { bold: 6.722, italic: 14.81, bolditalic: 14.747 },
  glyphs: tableOf(allPlain),
  bold: tableOf(allBold),
  italic: tableOf(allPlain, SLANTED),
  bolditalic: tableOf(allBold, SLANTED),
  whole: {
    Calibri: Object.fromEntries([
      ...[15, 18, 22, 29].map(em => [em, { plain: byWidth(regular, em), bold: byWidth(heavy, em) }]),
      ...[16, 19].map(em => [em, { bold: byWidth(heavy, em) }]),
    ]),
  },
};
writeFileSync(new URL('../src/xlsx/display/glyphs.json', import.meta.url), `${JSON.stringify(table, null, 1)}\n`);
