/**
 * Makes the tables of how wide text is: src/xlsx/display/glyphs.json with each character's advance as a share of the em,
 * and src/xlsx/read/digits.json with the digits that column widths count in.
 *
 * Most fonts have a free twin cut to the very same measures. Aptos Narrow has none, and Excel streams it; its advances
 * stand below. They are stated in PDF files that Excel wrote, but for some that the columns it fitted show.
 *
 * On the screen Excel lays characters out in whole pixels. How it rounds was found from the columns it fitted in real
 * workbooks. The script fails when a width that was measured in Excel does not come out.
 *
 *   node scripts/run.js scripts/glyphs.ts
 */
import { writeFileSync } from 'node:fs';
import { installedFont } from './fontfile.ts';

const span = (from: number, to: number): readonly string[] =>
  Array.from({ length: to - from + 1 }, (_, at) => String.fromCodePoint(from + at));

const DIGITS = '0123456789';
const ASCII = span(0x20, 0x7e);
const SIGNS = [...span(0xa0, 0xbf), ...'×÷–—‘’‚“”„†‡•…‰‹›€™−≤≥≠'];

/** The letters of Latin-1 and Latin Extended-A, which write the languages of Europe beside English; Greek, Cyrillic. */
const LATIN = span(0xc0, 0x17f).filter(char => /\p{L}/u.test(char));
const OTHERS = [...span(0x386, 0x3ce), ...span(0x400, 0x45f), 'Ґ', 'ґ'].filter(char => /\p{L}/u.test(char));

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
  ['\u00a0', ' '],
  ['\u00ad', '-'],
]);

const plainOf = (char: string): string => LIKE.get(char) ?? char.normalize('NFD').charAt(0);

/** Characters by their width, each a text: a table is so a few lines. */
type ByWidth = Readonly<Record<number, string>>;

type Look = 'plain' | 'bold';

type Face = {
  readonly source: 'computed' | 'stated';
  /** The units of an em in which the widths are. */
  readonly em: number;
  readonly plain: ByWidth;
  readonly bold: ByWidth;
  /** From so many pixels of the em on, Excel's widths are the rounded ones. Nobody knows where it is missing. */
  readonly rounded?: Readonly<Record<Look, number>>;
  /** By the pixels of the em, what plain text has in place of the rounded width. */
  readonly fitted?: Readonly<Record<number, ByWidth>>;
};

// ---- Aptos Narrow ---------------------------------------------------------------------------------------------------

/** In thousandths of the em. `%`, `@` and `#` are held to columns at 150% only, and those of the last line are guessed. */
const APTOS_PLAIN: ByWidth = {
  ...{ 187: ' ', 192: "'", 224: 'ij', 243: 'Il', 260: '.,:;', 271: '[]', 278: 'f', 296: 't', 304: '()', 305: 'J' },
  ...{ 306: '-', 309: 'r', 313: '/', 326: '!', 339: '"', 399: 'z', 406: 'x', 414: 'vy', 416: '_', 436: 'T', 443: 's' },
  ...{ 448: 'k', 450: 'g', 455: '?', 457: 'L', 470: 'Z', 480: 'Fc', 485: 'e', 487: 'a', 493: 'Y', 505: 'Xo', 509: 'E' },
  ...{
    510: 'u',
    514: 'bdpq',
    519: 'S',
    522: 'K',
    529: 'P',
    531: 'V',
    534: 'A',
    553: 'B',
    555: 'R',
    588: '&',
    621: 'U',
  },
  ...{ 627: 'D', 633: 'C', 645: 'N', 646: 'GH', 656: 'w', 667: 'OQ', 722: 'M', 773: '%', 784: 'm', 813: 'W', 830: '@' },
  507: `${DIGITS}$€£¥+hn#*<=>^~`,
};

/** Stated, found from columns, and guessed. */
const APTOS_BOLD: readonly ByWidth[] = [
  {
    ...{ 181: ' ', 251: 'i', 267: '.', 319: 't', 333: 'J', 336: 'r', 459: 's', 461: 'g', 499: 'a', 506: 'e' },
    ...{ 507: DIGITS, 517: 'o', 525: 'n', 553: 'A', 569: 'R', 633: 'D', 646: 'N' },
  },
  {
    ...{ 279: '[]', 296: 'Il', 299: '-', 300: 'f', 312: '()', 415: 'z', 416: '_', 433: 'vxy', 448: 'T', 463: '?' },
    ...{ 464: 'k', 469: 'L', 482: 'Z', 492: 'F', 496: 'c', 505: 'Y', 515: '$', 523: 'Eh', 526: 'u', 530: 'bdpq' },
    ...{ 531: 'S', 534: 'K', 541: 'P', 543: 'V', 565: 'B', 596: '&', 633: 'U', 638: 'C', 658: 'H', 659: 'G' },
    ...{ 679: 'OQ', 734: 'M', 768: '%', 806: 'm' },
  },
  {
    ...{ 200: "'", 251: 'j', 267: ',:;', 334: '!', 345: '/', 347: '"', 507: '#*+<=>^~', 515: '€£¥', 517: 'X' },
    ...{ 672: 'w', 825: 'W', 850: '@' },
  },
];

/** What was measured in Excel at 150%, where an em of 11 points has 22 pixels. */
const MEASURED_EM = 22;
const MEASURED: Readonly<Record<Look, ByWidth>> = {
  plain: { 4: " '", 5: 'iljI', 6: '.,:;', 7: '-()/!rt', 11: `${DIGITS}$+#E`, 17: '%m', 18: '@W' },
  bold: { 8: '/', 12: 'b' },
};

/** Whole texts in the plain look: two measured, the others from columns that Excel fitted to them. */
const MEASURED_TEXTS: readonly (readonly [text: string, px: number])[] = [
  ['Monthly totals for every region and product', 373],
  ['Unbreakableword', 156],
  ['Discount_Applied - Vlookup', 241],
  ['Discount_Applied - Xlookup', 240],
  ['Annual Interest Rate', 179],
  // Its column was fitted to 267 pixels, which nothing explains.
  ['SAT Personal Tutoring Session', 264],
];

// ---- The faces ------------------------------------------------------------------------------------------------------

const spread = (widths: ByWidth): readonly (readonly [char: string, width: number])[] =>
  Object.entries(widths).flatMap(([width, chars]) => Array.from(chars, char => [char, Number(width)] as const));

const grouped = (chars: readonly string[], widthOf: (char: string) => number | null): ByWidth => {
  const groups = Map.groupBy(chars, widthOf);
  return Object.fromEntries(
    [...groups].flatMap(([width, alike]) => (width === null ? [] : [[width, alike.join('')] as const])),
  );
};

const TWIN_EM = 2048;

function twinWidth(file: string): (char: string) => number | null {
  const { advance } = installedFont(file);
  return char => {
    // The font files have no space of their own that holds words together.
    const share = advance(char === '\u00a0' ? ' ' : char);
    return share === null ? null : Math.round(share * TWIN_EM);
  };
}

/** `digit` is for a twin whose usual digits are not those of its model. */
function twin(family: string, digit?: number): Face {
  const look = (file: string): ByWidth => {
    const widthOf = twinWidth(file);
    return grouped([...ASCII, ...SIGNS, ...LATIN, ...OTHERS], char =>
      digit !== undefined && DIGITS.includes(char) ? digit : widthOf(char),
    );
  };
  return { source: 'computed', em: TWIN_EM, plain: look(`${family}-Regular.ttf`), bold: look(`${family}-Bold.ttf`) };
}

/** A letter with a mark is as wide as its plain letter; one that has no plain letter takes Carlito's width. */
function narrow(given: ReadonlyMap<string, number>, carlito: string): ByWidth {
  const inCarlito = twinWidth(carlito);
  return grouped([...ASCII, '\u00a0', '\u00ad', ...'€£¥', ...LATIN], char => {
    const own = given.get(char) ?? given.get(plainOf(char));
    const lent = LATIN.includes(char) ? inCarlito(char) : null;
    return own ?? (lent === null ? null : Math.round((lent / TWIN_EM) * 1000));
  });
}

/** With the marked letters of those named. */
const marked = (widths: ByWidth): ByWidth =>
  Object.fromEntries(
    Object.entries(widths).map(([width, chars]) => [
      width,
      chars + LATIN.filter(char => chars.includes(plainOf(char))).join(''),
    ]),
  );

const FACES: Readonly<Record<string, Face>> = {
  'Aptos Narrow': {
    source: 'stated',
    em: 1000,
    plain: narrow(new Map(spread(APTOS_PLAIN)), 'Carlito-Regular.ttf'),
    bold: narrow(new Map(APTOS_BOLD.flatMap(spread)), 'Carlito-Bold.ttf'),
    rounded: { plain: 18, bold: 15 },
    fitted: { 15: marked({ 4: 'ij', 6: 'L', 7: `${DIGITS}$€£¥ES`, 8: 'Ca', 9: 'G' }) },
  },
  Calibri: {
    ...twin('Carlito'),
    rounded: { plain: 18, bold: 15 },
    fitted: { 15: marked({ 4: 'il', 7: `${DIGITS}$£€`, 8: 'e', 9: 'U', 12: 'M' }) },
  },
  Arial: twin('LiberationSans'),
  'Arial Narrow': twin('LiberationSansNarrow'),
  'Times New Roman': twin('LiberationSerif'),
  'Courier New': twin('LiberationMono'),
  Cambria: twin('Caladea', 1135),
};

// ---- Held to what was measured --------------------------------------------------------------------------------------

const half = (value: number): number => Math.floor(value + 0.5);

const aptos = FACES['Aptos Narrow']!;
for (const look of ['plain', 'bold'] as const) {
  const widths = new Map(spread(aptos[look]));
  const px = (text: string): number =>
    Array.from(text).reduce((sum, char) => sum + half(half((widths.get(char)! / aptos.em) * MEASURED_EM * 64) / 64), 0);
  const texts = look === 'plain' ? MEASURED_TEXTS : [];
  for (const [text, measured] of [...spread(MEASURED[look]), ...texts]) {
    if (px(text) !== measured) throw new Error(`glyphs: "${text}" is ${px(text)} pixels wide, measured ${measured}`);
  }
}

// ---- Digits ---------------------------------------------------------------------------------------------------------

/** Fonts whose digits alone are known: from their published measures, in units of an em of 2048. */
const PUBLISHED = { Aptos: 1094, 'Segoe UI': 1104, Tahoma: 1118, Verdana: 1302, Consolas: 1126 };

/** Other names of the same digits. */
const SAME = { 'Calibri Light': 'Calibri', Helvetica: 'Arial', Courier: 'Courier New' };

const digitsOf = ({ em, plain }: Face): number =>
  Math.max(...spread(plain).flatMap(([char, width]) => (DIGITS.includes(char) ? [width / em] : [])));

const share = (width: number): number => Math.round(width * 1e5) / 1e5;

const digits = {
  ...Object.fromEntries(
    Object.entries(FACES).map(([name, face]) => [name, { digit: share(digitsOf(face)), source: face.source }]),
  ),
  ...Object.fromEntries(
    Object.entries(SAME).map(([name, like]) => [name, { digit: share(digitsOf(FACES[like]!)), source: 'computed' }]),
  ),
  ...Object.fromEntries(
    Object.entries(PUBLISHED).map(([name, units]) => [name, { digit: share(units / 2048), source: 'published' }]),
  ),
};

const write = (file: string, table: object): void =>
  writeFileSync(new URL(`../src/xlsx/${file}`, import.meta.url), `${JSON.stringify(table, null, 1)}\n`);

write('display/glyphs.json', { fonts: FACES });
write('read/digits.json', { fonts: digits });
