/**
 * Makes src/xlsx/display/tablestyles.json: the looks of Excel's 60 table styles.
 *
 * The styles come in families of seven, the first in black and grey, the others in one accent of the theme each. Two
 * styles were measured; they stand at the end, and the script fails when its families do not give them back.
 */
import { deepEqual } from 'node:assert/strict';
import { writeFileSync } from 'node:fs';

type Colour = { readonly theme: number; readonly tint?: number };
type Line = { readonly style: string; readonly color: Colour };
type Side = 'left' | 'right' | 'top' | 'bottom' | 'vertical' | 'horizontal';
type Part = {
  readonly font?: { readonly bold?: true; readonly color?: Colour };
  readonly fill?: Colour;
  readonly lines?: { readonly [side in Side]?: Line };
};
type Style = Readonly<Record<string, Part>>;

const WHITE: Colour = { theme: 0 };
const BLACK: Colour = { theme: 1 };

// The tints of the theme's palette, as Excel writes them.
const LIGHTER_80 = 0.7999816888943144;
const LIGHTER_60 = 0.5999938962981048;
const LIGHTER_40 = 0.3999755851924192;
const LIGHTER_45 = 0.4499954222235786;
const LIGHTER_25 = 0.249977111117893;
const LIGHTER_15 = 0.1499984740745262;
const DARKER_15 = -0.1499984740745262;
const DARKER_25 = -0.249977111117893;
const DARKER_35 = -0.3499862666707358;
const DARKER_50 = -0.499984740745262;

const tinted = ({ theme }: Colour, tint: number): Colour => ({ theme, tint });

function lines(style: string, color: Colour, ...sides: readonly Side[]): { readonly [side in Side]?: Line } {
  return Object.fromEntries(sides.map(side => [side, { style, color }]));
}

const OUTSIDE: readonly Side[] = ['left', 'top', 'bottom', 'right'];

/** What a family makes of its colour: black for the first of its styles, then the six accents. */
type Tones = {
  readonly accent: Colour;
  readonly isBlack: boolean;
  /** Text in the style's own colour. */
  readonly ink: Colour;
  /** The light band, and the one that shows on it. */
  readonly pale: Colour;
  readonly paler: Colour;
  readonly edge: Colour;
};

function tonesOf(place: number): Tones {
  const isBlack = place === 0;
  const accent = isBlack ? BLACK : { theme: 3 + place };
  return {
    accent,
    isBlack,
    ink: isBlack ? BLACK : tinted(accent, DARKER_25),
    paler: isBlack ? tinted(WHITE, DARKER_15) : tinted(accent, LIGHTER_80),
    pale: isBlack ? tinted(WHITE, DARKER_35) : tinted(accent, LIGHTER_60),
    edge: isBlack ? BLACK : tinted(accent, LIGHTER_40),
  };
}

const bold = (color: Colour): Part => ({ font: { bold: true, color } });
const bands = (fill: Colour): Style => ({ firstRowStripe: { fill }, firstColumnStripe: { fill } });
const edgeColumns = (part: Part): Style => ({ firstColumn: part, lastColumn: part });

type Family = (tones: Tones) => Style;

/** Lines above, below and under the header; text in the accent. */
const light1: Family = ({ accent, ink, paler }) => ({
  wholeTable: { font: { color: ink }, lines: lines('thin', accent, 'top', 'bottom') },
  headerRow: { ...bold(ink), lines: lines('thin', accent, 'bottom') },
  totalRow: { ...bold(ink), lines: lines('thin', accent, 'top') },
  ...edgeColumns(bold(ink)),
  ...bands(paler),
});

/** A filled header over a framed table; lines in place of filled bands. */
const light8: Family = ({ accent }) => ({
  wholeTable: { font: { color: BLACK }, lines: lines('thin', accent, ...OUTSIDE) },
  headerRow: { ...bold(WHITE), fill: accent },
  totalRow: { ...bold(BLACK), lines: lines('double', accent, 'top') },
  ...edgeColumns(bold(BLACK)),
  firstRowStripe: { lines: lines('thin', accent, 'top') },
  secondRowStripe: { lines: lines('thin', accent, 'top') },
  firstColumnStripe: { lines: lines('thin', accent, 'left') },
  secondColumnStripe: { lines: lines('thin', accent, 'left') },
});

/** A full grid. */
const light15: Family = ({ accent, paler }) => ({
  wholeTable: { font: { color: BLACK }, lines: lines('thin', accent, ...OUTSIDE, 'vertical', 'horizontal') },
  headerRow: { ...bold(BLACK), lines: lines('medium', accent, 'bottom') },
  totalRow: { ...bold(BLACK), lines: lines('double', accent, 'top') },
  ...edgeColumns(bold(BLACK)),
  ...bands(paler),
});

/** A filled header, a line under every row. */
const medium1: Family = ({ accent, paler, edge }) => ({
  wholeTable: { font: { color: BLACK }, lines: lines('thin', edge, ...OUTSIDE, 'horizontal') },
  headerRow: { ...bold(WHITE), fill: accent },
  totalRow: { ...bold(BLACK), lines: lines('double', accent, 'top') },
  ...edgeColumns(bold(BLACK)),
  ...bands(paler),
});

/** Filled all over, white lines between the cells. */
const medium8: Family = ({ accent, pale, paler }) => ({
  wholeTable: { font: { color: BLACK }, fill: paler, lines: lines('thin', WHITE, 'vertical', 'horizontal') },
  headerRow: { ...bold(WHITE), fill: accent, lines: lines('thick', WHITE, 'bottom') },
  totalRow: { ...bold(WHITE), fill: accent, lines: lines('thick', WHITE, 'top') },
  ...edgeColumns({ ...bold(WHITE), fill: accent }),
  ...bands(pale),
});

/** Black lines above and below, grey bands whatever the accent. */
const medium15: Family = ({ accent }) => ({
  wholeTable: { font: { color: BLACK }, lines: lines('medium', BLACK, 'top', 'bottom') },
  headerRow: { ...bold(WHITE), fill: accent, lines: lines('medium', BLACK, 'bottom') },
  // No font of its own: the totals of a filled first or last column stay white on the accent.
  totalRow: { lines: lines('double', BLACK, 'top') },
  ...edgeColumns({ ...bold(WHITE), fill: accent }),
  ...bands(tinted(WHITE, DARKER_15)),
});

/** Filled all over, with a full grid. */
const medium22: Family = ({ accent, pale, paler, edge }) => ({
  wholeTable: {
    font: { color: BLACK },
    fill: paler,
    lines: lines('thin', edge, ...OUTSIDE, 'vertical', 'horizontal'),
  },
  headerRow: bold(BLACK),
  totalRow: { ...bold(BLACK), lines: lines('medium', accent, 'top') },
  ...edgeColumns(bold(BLACK)),
  ...bands(pale),
});

/** White on the accent, under a black header. */
const dark1: Family = ({ accent, isBlack }) => {
  const [body, band, total] = isBlack ? [LIGHTER_45, LIGHTER_25, LIGHTER_15] : [null, DARKER_25, DARKER_50];
  const deeper: Part = { ...bold(WHITE), fill: tinted(accent, band) };
  return {
    wholeTable: { font: { color: WHITE }, fill: body === null ? accent : tinted(accent, body) },
    headerRow: { ...bold(WHITE), fill: BLACK, lines: lines('medium', WHITE, 'bottom') },
    totalRow: { ...bold(WHITE), fill: tinted(accent, total), lines: lines('medium', WHITE, 'top') },
    firstColumn: { ...deeper, lines: lines('medium', WHITE, 'right') },
    lastColumn: { ...deeper, lines: lines('medium', WHITE, 'left') },
    ...bands(tinted(accent, band)),
  };
};

/** A header in one accent over a table in another. */
const dark8 = (head: Colour, { pale, paler }: Tones): Style => ({
  wholeTable: { font: { color: BLACK }, fill: paler },
  headerRow: { font: { color: WHITE }, fill: head },
  totalRow: { ...bold(BLACK), lines: lines('double', BLACK, 'top') },
  ...edgeColumns(bold(BLACK)),
  ...bands(pale),
});

const sevenOf = (kind: string, first: number, family: Family): [string, Style][] =>
  Array.from({ length: 7 }, (_, place) => [`TableStyle${kind}${first + place}`, family(tonesOf(place))]);

const styles = new Map<string, Style>([
  ...sevenOf('Light', 1, light1),
  ...sevenOf('Light', 8, light8),
  ...sevenOf('Light', 15, light15),
  ...sevenOf('Medium', 1, medium1),
  ...sevenOf('Medium', 8, medium8),
  ...sevenOf('Medium', 15, medium15),
  ...sevenOf('Medium', 22, medium22),
  ...sevenOf('Dark', 1, dark1),
  ['TableStyleDark8', dark8(BLACK, tonesOf(0))],
  ['TableStyleDark9', dark8({ theme: 5 }, tonesOf(1))],
  ['TableStyleDark10', dark8({ theme: 7 }, tonesOf(3))],
  ['TableStyleDark11', dark8({ theme: 9 }, tonesOf(5))],
]);

// ---- What was measured ----------------------------------------------------------------------------------------------

const line = (style: string, color: Colour): Line => ({ style, color });
const soft = line('thin', { theme: 4, tint: 0.3999755851924192 });
const MEASURED: Readonly<Record<string, Style>> = {
  TableStyleMedium2: {
    wholeTable: {
      font: { color: BLACK },
      lines: { left: soft, top: soft, bottom: soft, right: soft, horizontal: soft },
    },
    headerRow: { font: { bold: true, color: WHITE }, fill: { theme: 4 } },
    totalRow: { font: { bold: true, color: BLACK }, lines: { top: line('double', { theme: 4 }) } },
    firstColumn: { font: { bold: true, color: BLACK } },
    lastColumn: { font: { bold: true, color: BLACK } },
    firstRowStripe: { fill: { theme: 4, tint: 0.7999816888943144 } },
    firstColumnStripe: { fill: { theme: 4, tint: 0.7999816888943144 } },
  },
  TableStyleLight1: {
    wholeTable: { font: { color: BLACK }, lines: { top: line('thin', BLACK), bottom: line('thin', BLACK) } },
    headerRow: { font: { bold: true, color: BLACK }, lines: { bottom: line('thin', BLACK) } },
    totalRow: { font: { bold: true, color: BLACK }, lines: { top: line('thin', BLACK) } },
    firstColumn: { font: { bold: true, color: BLACK } },
    lastColumn: { font: { bold: true, color: BLACK } },
    firstRowStripe: { fill: { theme: 0, tint: -0.1499984740745262 } },
    firstColumnStripe: { fill: { theme: 0, tint: -0.1499984740745262 } },
  },
};
for (const [name, measured] of Object.entries(MEASURED)) deepEqual(styles.get(name), measured, name);
deepEqual(styles.size, 60);

const written = Array.from(styles, ([name, style]) => {
  const parts = Object.entries(style).map(
    ([part, look]) => `      ${JSON.stringify(part)}: ${JSON.stringify({ ...look, stripe: 1 })}`,
  );
  return `    ${JSON.stringify(name)}: {\n${parts.join(',\n')}\n    }`;
});
const text = `{
  "source": "computed",
  "measured": ${JSON.stringify(Object.keys(MEASURED))},
  "styles": {\n${written.join(',\n')}\n  }\n}\n`;
writeFileSync(new URL('../src/xlsx/display/tablestyles.json', import.meta.url), text);
