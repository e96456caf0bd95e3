/**
 * Makes src/xlsx/display/heights.json: how far text rises above its line and falls below it, for every font the program
 * offers: in device pixels at 144 dots per inch, and what the same rule needs for screens of another scale.
 *
 * A handful of pairs was measured; they stand below. Together with the row heights that Excel stored in real workbooks
 * they show one rule: text rises as many pixels as its em has, whatever the font, and falls one pixel more than the
 * font's own descent. The descents are those of free fonts cut to the same measures. The script fails when a measured
 * pair does not come out.
 *
 *   node scripts/heights.ts [FOLDER]
 *
 * With a folder of workbooks it also says how far the table is from the heights that Excel stored there.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type FaceFacts, type Pair, pairAt } from '../src/xlsx/display/risefall.ts';
import { readWorkbook } from '../src/xlsx/read/reader.ts';
import { cellsOf } from '../src/xlsx/read/sheet.ts';
import { attr, findTag, readTag } from '../src/xlsx/read/tags.ts';
import type { FontFacts, OpenedBook, ReaderSheet, RowEntry } from '../src/xlsx/read/types.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';
import { installedFont } from './fontfile.ts';

const DPI = 144;
const SIZES = [...Array.from({ length: 31 }, (_, at) => at + 6), 48, 72, 10.5];
const LOOKS = ['plain', 'bold', 'italic', 'bolditalic'] as const;
const VARIANTS = [...LOOKS, 'super', 'sub', ...LOOKS.slice(1).flatMap(look => [`${look}-super`, `${look}-sub`])];

const MEASURED: readonly (readonly [font: string, size: number, pairs: Record<string, Pair>])[] = [
  ['Aptos Narrow', 11, { plain: [22, 7], super: [26, 7], sub: [24, 9] }],
  ['Aptos Narrow', 10.5, { plain: [21, 7], super: [24, 7], sub: [23, 9] }],
  ['Aptos Narrow', 6, { plain: [12, 4], super: [14, 4], sub: [13, 5] }],
  ['Aptos Narrow', 72, { plain: [145, 42], super: [169, 42], sub: [158, 55] }],
  ['Calibri', 12, { plain: [24, 7], super: [28, 7], sub: [26, 9] }],
  ['Arial', 11, { plain: [22, 6], bold: [22, 6], italic: [22, 7], super: [27, 6], sub: [24, 8] }],
];

type Face = FaceFacts & {
  /** Whether Windows carries the font; the Aptos family is streamed. */
  readonly installed: boolean;
  /** By the screen's dots per inch, the size in points from which stored rows are higher than the rule has them. */
  readonly higherFrom?: { readonly [dpi: number]: number };
};

const like = (file: string): Pick<Face, 'descent' | 'lineGap'> => installedFont(file);

/** Fitted to the measured pairs and to the stored heights of rows in three fonts of the family. */
const aptos: Face = {
  installed: false,
  descent: 0.287,
  lineGap: 0,
  lower: { plain: -0.32, bold: -0.32, italic: -0.32, bolditalic: -0.32 },
};
const calibri: Face = { installed: true, ...like('Carlito-Regular.ttf') };

const FACES: readonly (readonly [name: string, face: Face])[] = [
  ['Aptos Narrow', aptos],
  ['Aptos Display', aptos],
  ['Aptos Serif', aptos],
  ['Calibri', calibri],
  ['Calibri Light', calibri],
  // Caladea has Cambria's widths but lines of its own; the descent is Cambria's, 455 of 2048 units.
  ['Cambria', { installed: true, ...like('Caladea-Regular.ttf'), descent: 455 / 2048, lineGap: 0 }],
  [
    'Arial',
    {
      installed: true,
      ...like('LiberationSans-Regular.ttf'),
      lower: { bold: 0.44, italic: 0.9, bolditalic: 0.44 },
      higherFrom: { 96: 16, 120: 24 },
    },
  ],
  ['Arial Narrow', { installed: true, ...like('LiberationSansNarrow-Regular.ttf') }],
  ['Times New Roman', { installed: true, ...like('LiberationSerif-Regular.ttf'), lower: { plain: 0.25 } }],
  ['Courier New', { installed: true, ...like('LiberationMono-Regular.ttf') }],
  // No free font has their measures; the descents are their makers' own, in 2048ths of the em. Segoe UI is not among them:
  // its letters rise above the em, and every stored row in it is higher than the rule has it.
  ['Georgia', { installed: true, descent: 449 / 2048, lineGap: 0 }],
  ['Verdana', { installed: true, descent: 430 / 2048, lineGap: 0 }],
  ['Tahoma', { installed: true, descent: 423 / 2048, lineGap: 0 }],
  ['Trebuchet MS', { installed: true, descent: 455 / 2048, lineGap: 0 }],
];

for (const [name, size, pairs] of MEASURED) {
  const face = new Map(FACES).get(name)!;
  for (const [variant, measured] of Object.entries(pairs)) {
    const pair = pairAt(face, variant, (size * DPI) / 72);
    if (String(pair) !== String(measured)) {
      throw new Error(`heights: ${name} ${size} ${variant} comes to ${pair}, measured ${measured}`);
    }
  }
}

/** Excel writes some of the numbers with all seventeen digits. */
const LONG_DESCENTS = new Map([
  [11, '0.55000000000000004'],
  [22, '1.1000000000000001'],
  [23, '1.1499999999999999'],
  [41, '2.0499999999999998'],
  [44, '2.2000000000000002'],
  [46, '2.2999999999999998'],
  [49, '2.4500000000000002'],
  [51, '2.5499999999999998'],
]);
const descents: [string, string][] = [];
for (let fall = 3; fall <= 61; fall++) {
  if (fall !== 43 && fall !== 47) descents.push([String(fall), LONG_DESCENTS.get(fall) ?? String((fall * 5) / 100)]);
}

const line = (key: string, value: unknown): string => `${JSON.stringify(key)}: ${JSON.stringify(value)}`;
const fonts = FACES.map(([name, face]) => {
  const sizes = SIZES.map(size =>
    line(
      String(size),
      VARIANTS.map(variant => pairAt(face, variant, (size * DPI) / 72)),
    ),
  );
  const measured = Object.fromEntries(
    MEASURED.filter(([font]) => font === name).map(([, size, pairs]) => [size, Object.keys(pairs)]),
  );
  const { installed: _, ...rule } = face;
  return `    ${JSON.stringify(name)}: {
      "installed": ${face.installed},
      "source": "computed",
      ${line('measured', measured)},
      ${line('face', rule)},
      "sizes": {\n${sizes.map(size => `        ${size}`).join(',\n')}\n      }\n    }`;
});
const text = `{
  "dpi": ${DPI},
  "excel": "16.0",
  ${line('variants', VARIANTS)},
  "sheetFont": ["Aptos Narrow", 11],
  ${line('descents', Object.fromEntries(descents))},
  "fonts": {\n${fonts.join(',\n')}\n  }\n}\n`;
writeFileSync(new URL('../src/xlsx/display/heights.json', import.meta.url), text);

// ---- The second witness -------------------------------------------------------------------------------------------

const folder = process.argv[2];
if (folder !== undefined) compareWith(folder);

function compareWith(place: string): void {
  const off = new Map<string, Map<number, number>>();
  for (const name of readdirSync(place).filter(each => /\.xls[xm]$/.test(each))) {
    const book = openWorkbook(new Uint8Array(readFileSync(join(place, name))));
    if (book.ok) compareBook(book, off);
  }
  for (const [font, counts] of [...off].sort(([a], [b]) => (a < b ? -1 : 1))) {
    const all = [...counts.values()].reduce((sum, count) => sum + count, 0);
    const sorted = [...counts].sort((a, b) => b[1] - a[1]).map(([pixels, count]) => `${count} × ${pixels}`);
    console.log(`${font.padEnd(24)} ${String(all).padStart(6)} rows, pixels off: ${sorted.join(', ')}`);
  }
}

/** Counts, for each font that is alone the largest of a row, by how many pixels the stored height is another. */
function compareBook(book: OpenedBook, off: Map<string, Map<number, number>>): void {
  const reader = readWorkbook(book);
  const { styles } = reader;
  const fontOf = (s: number): FontFacts | undefined => styles.fonts[(styles.xfs[s] ?? styles.xfs[0])!.fontId];
  const faces = new Map(FACES);
  for (const info of book.sheets) {
    const sheet = info.type === 'worksheet' ? reader.sheet(info.index) : null;
    if (sheet === null) continue;
    const dpi = dpiOf(sheet);
    if (dpi === null) continue;
    for (const row of sheet.rows) {
      if (row.height === null || row.customHeight || row.hidden || !isPlain(sheet, row)) continue;
      const fonts = [0, row.style ?? 0, ...cellsOf(sheet.text, row).map(cell => cell.s)].map(fontOf);
      const pairs = fonts.map(font => {
        const face = faces.get(font?.name ?? '');
        if (!face || !font?.size || font.vertAlign) return null;
        const look = font.bold && font.italic ? 'bolditalic' : font.bold ? 'bold' : font.italic ? 'italic' : 'plain';
        return pairAt(face, look, Math.round((font.size * dpi) / 72));
      });
      if (pairs.some(pair => pair === null)) continue;
      const known = pairs as Pair[];
      const height = Math.max(...known.map(([rise]) => rise)) + Math.max(...known.map(([, fall]) => fall));
      const largest = fonts.reduce((a, b) => ((b?.size ?? 0) > (a?.size ?? 0) ? b : a));
      const key = `${largest?.name} ${largest?.size}`;
      const counts = off.get(key) ?? new Map<number, number>();
      off.set(key, counts);
      const by = Math.round((row.height * dpi) / 72) - height;
      counts.set(by, (counts.get(by) ?? 0) + 1);
    }
  }

  /** No line of text that wraps or is turned, and no heavy line along the row. */
  function isPlain(sheet: ReaderSheet, row: RowEntry): boolean {
    const tag = readTag(sheet.text, row.tag);
    if (attr(tag, 'thickBot') !== null || attr(tag, 'thickTop') !== null) return false;
    return cellsOf(sheet.text, row).every(cell => {
      const xf = styles.xfs[cell.s] ?? styles.xfs[0]!;
      const border = styles.borders[xf.borderId];
      const heavy = [border?.top, border?.bottom].some(side => /medium|thick|double|slant/i.test(side?.style ?? ''));
      return !heavy && !xf.alignment?.rotation && !(xf.alignment?.wrap && cell.v !== null);
    });
  }
}

/** The dots per inch of the screen a sheet was last laid out on: the one at which all its heights are whole pixels. */
function dpiOf(sheet: ReaderSheet): number | null {
  const standard = attr(findTag(sheet.text, 'sheetFormatPr'), 'defaultRowHeight');
  const heights = sheet.rows.flatMap(row => (row.height === null || row.customHeight ? [] : [row.height]));
  if (standard !== null) heights.push(Number(standard));
  const whole = (dpi: number): boolean =>
    heights.every(height => Math.abs((height * dpi) / 72 - Math.round((height * dpi) / 72)) < 0.02);
  return heights.length === 0 ? null : ([96, 120, 144].find(whole) ?? null);
}
