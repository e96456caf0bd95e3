/**
 * The six designs. Each has a look for every role a cell can have. The sheet's own typeface is Calibri in all of them, for
 * which columns are sized and pages laid out; a design's typeface is for its banner and headings, whose rows have a height
 * of their own.
 */
import type { Role, Tone } from './types.ts';

/**
 * The colour is RRGGBB without a number sign, as it is for fills and fonts.
 */
export type Line = { readonly style: 'hair' | 'thin' | 'medium' | 'thick'; readonly colour: string };

/**
 * Every part may be absent. That lets `looksOf` build a look by spreading in smaller ones, and an
 * empty one adds nothing.
 */
export type Look = {
  /**
   * `bold` is either true or left out, never false, so a look that is not bold must not have the
   * key.
   */
  readonly font?: { readonly name?: string; readonly size?: number; readonly bold?: true; readonly colour?: string };
  readonly fill?: string;
  readonly top?: Line;
  readonly bottom?: Line;
  readonly left?: Line;
  readonly right?: Line;
};

/**
 * One finished design. `index.ts` makes a workbook of every kind from it, and copies all of it
 * except `looks` into the catalogue.
 */
export type Design = {
  /**
   * Becomes part of each file's name, `<kind>--<id>.xlsx`, and that name is also a key in the map
   * of workbooks. Two designs with the same id would leave just one file.
   */
  readonly id: string;
  readonly name: string;
  readonly what: string;
  /**
   * The typeface that `looksOf` gives to the title and the column headings. The other roles name
   * no typeface.
   */
  readonly heading: string;
  /**
   * These two colours do have a number sign, unlike those of the looks. They go into the catalogue
   * as they stand.
   */
  readonly swatch: { readonly accent: string; readonly band: string };
  /**
   * Must have an entry for each role, so a role added to `types.ts` does not type-check until
   * `looksOf` gives it a look.
   */
  readonly looks: { readonly [Each in Role]: Look };
};

/** The same in every design: what is late is red wherever it stands. */
export const TONES: { readonly [Each in Tone]: { readonly colour: string; readonly fill: string | null } } = {
  good: { colour: '14532D', fill: 'DCF5E3' },
  warn: { colour: '713F12', fill: 'FDF0C8' },
  bad: { colour: '991B1B', fill: 'FDE2E1' },
  other: { colour: '1E3A8A', fill: 'DBE7FB' },
  quiet: { colour: '5B6270', fill: null },
};

/** What makes a design; all other looks follow from it. Colours are RRGGBB. */
type Palette = {
  /** The banner's three stripes and the words on the first two. */
  readonly banner: readonly [string, string, string];
  /** A stripe down its left side. */
  readonly margin?: string;
  /**
   * The first is for the title and the second for the how-to line beneath it. The third stripe has
   * no words and so no colour here.
   */
  readonly onBanner: readonly [string, string];
  /**
   * Used for the title alone. Column headings are size 11 in every design.
   */
  readonly titleSize: number;
  readonly boldTitle?: true;
  /** Words in the design's colour on white. */
  readonly ink: string;
  /**
   * The line runs below the headings, and above them too when the design is framed.
   */
  readonly head: { readonly fill: string; readonly colour: string; readonly line: Line };
  /** Behind totals and what is worked out. */
  readonly tint: string;
  /**
   * Colour of the thin lines: under ordinary and worked cells, above an outcome, and down the
   * sides when framed.
   */
  readonly rule: string;
  /**
   * Drawn whole under the last line of a list and under an outcome. A field to fill in takes just
   * its colour, with a medium line: Harbour's total is thin, yet its fields are underlined in
   * medium 0D9488.
   */
  readonly total: Line;
  /**
   * For the figure that matters most in a sheet, in place of the tint and ink that the other
   * figures get.
   */
  readonly main: { readonly fill: string; readonly colour: string };
  /**
   * Puts lines down both sides of the cells of a table, one above its headings and one below its
   * totals.
   */
  readonly framed?: true;
};

/**
 * Derives the look of every role from one palette, so that a design is changed in its palette and
 * not role by role. Where a palette has no `margin`, each margin cell takes the colour of its own
 * stripe and the banner looks unbroken. Velvet has one, so its three margin cells are all C2185B
 * and form a single stripe beside the plum.
 */
function looksOf(heading: string, palette: Palette): Design['looks'] {
  const { banner, margin, onBanner, titleSize, boldTitle, ink, head, tint, rule, total, main, framed } = palette;
  // The thin line shared by the body of a table, so its cells and its sides have the same colour.
  const fine: Line = { style: 'thin', colour: rule };
  // Empty when the design is not framed, so spreading it below sets no key. It holds left and
  // right only and cannot override a top or bottom line.
  const sides: Look = framed ? { left: fine, right: fine } : {};
  // Small grey print for labels, notes and the like, the same in all designs. It is separate from
  // the `quiet` tone in `TONES`, which has its own grey.
  const quiet = { size: 9, colour: '595F69' };
  /** Keeps named cells that stand side by side apart. */
  const apart: Line = { style: 'thick', colour: 'FFFFFF' };
  // The `as const` keeps the type at `true`. Without it the value would widen to `boolean`, which
  // the font of a `Look` does not accept.
  const bold = boldTitle ? { bold: true as const } : {};
  return {
    title: { fill: banner[0], font: { name: heading, size: titleSize, colour: onBanner[0], ...bold } },
    how: { fill: banner[1], font: { colour: onBanner[1] } },
    edge: { fill: banner[2] },
    'title-margin': { fill: margin ?? banner[0] },
    'how-margin': { fill: margin ?? banner[1] },
    'edge-margin': { fill: margin ?? banner[2] },
    label: { font: quiet },
    field: {
      font: { colour: '1F2937' },
      bottom: { style: 'medium', colour: total.colour },
      fill: 'FFFFFF',
      right: apart,
    },
    figure: { font: { size: 13, bold: true, colour: ink }, fill: tint, right: apart },
    main: { font: { size: 13, bold: true, colour: main.colour }, fill: main.fill },
    party: { font: { bold: true, colour: ink } },
    address: { font: { colour: '1F2937' } },
    head: {
      fill: head.fill,
      font: { name: heading, colour: head.colour, size: 11 },
      bottom: head.line,
      ...(framed ? { top: head.line, ...sides } : {}),
    },
    over: { font: quiet },
    cell: { bottom: fine, ...sides },
    worked: { bottom: fine, ...sides, fill: tint },
    close: { bottom: total, ...sides },
    total: { font: { bold: true, colour: ink }, fill: tint, ...sides, ...(framed ? { bottom: total } : {}) },
    outcome: { font: { bold: true, colour: ink }, top: fine, bottom: total, ...sides },
    note: { font: quiet },
    sign: { font: quiet, top: { style: 'thin', colour: '6B7280' } },
  };
}

/**
 * Gives the heading typeface to the design and to its looks at once, so the two cannot differ. The
 * pair of swatch colours is accent first, band second; both are plain strings, so swapping them
 * would go unnoticed by the type check.
 */
const design = (
  id: string,
  name: string,
  what: string,
  heading: string,
  [accent, band]: readonly [string, string],
  palette: Palette,
): Design => ({ id, name, what, heading, swatch: { accent, band }, looks: looksOf(heading, palette) });

/**
 * The order here is the order in the catalogue. One more entry adds a workbook to every kind, and
 * the files of an entry taken out are removed the next time the templates are made.
 */
export const DESIGNS: readonly Design[] = [
  design('harbour', 'Harbour', 'A navy banner with a teal edge', 'Segoe UI', ['#0D9488', '#0B2545'], {
    banner: ['0B2545', '0B2545', '0D9488'],
    onBanner: ['FFFFFF', 'CFE3EA'],
    titleSize: 20,
    ink: '0B2545',
    head: { fill: 'DDEBEC', colour: '0B2545', line: { style: 'medium', colour: '0D9488' } },
    tint: 'F2F7F8',
    rule: 'D5DEE5',
    total: { style: 'thin', colour: '0D9488' },
    main: { fill: '0B2545', colour: 'FFFFFF' },
  }),
  design('ember', 'Ember', 'Charcoal and orange, set in Bahnschrift', 'Bahnschrift', ['#E8590C', '#1F2933'], {
    banner: ['1F2933', '1F2933', 'E8590C'],
    onBanner: ['FFFFFF', 'F9C9AD'],
    titleSize: 21,
    ink: '9A3706',
    head: { fill: '323F4B', colour: 'FFFFFF', line: { style: 'medium', colour: 'E8590C' } },
    tint: 'FDF4EE',
    rule: 'DFE3E8',
    total: { style: 'thin', colour: 'E8590C' },
    main: { fill: 'FBD9C5', colour: '1F2933' },
  }),
  design('orchard', 'Orchard', 'Forest green and gold, framed in Georgia', 'Georgia', ['#B08D57', '#1B4332'], {
    banner: ['1B4332', '1B4332', 'B08D57'],
    onBanner: ['F6EFE0', 'D9C7A3'],
    titleSize: 20,
    ink: '1B4332',
    head: { fill: 'F3ECDD', colour: '1B4332', line: { style: 'thin', colour: 'B08D57' } },
    tint: 'FAF7F0',
    rule: 'DCCFB4',
    total: { style: 'thin', colour: 'B08D57' },
    main: { fill: '1B4332', colour: 'F6EFE0' },
    framed: true,
  }),
  design('velvet', 'Velvet', 'Plum with a raspberry stripe', 'Constantia', ['#C2185B', '#4A1942'], {
    banner: ['4A1942', '4A1942', '4A1942'],
    margin: 'C2185B',
    onBanner: ['FFFFFF', 'F0CFE0'],
    titleSize: 21,
    ink: '4A1942',
    head: { fill: 'F6E3EC', colour: '4A1942', line: { style: 'medium', colour: 'C2185B' } },
    tint: 'FCF5F8',
    rule: 'E8D8E2',
    total: { style: 'thin', colour: 'C2185B' },
    main: { fill: '4A1942', colour: 'FFFFFF' },
  }),
  design('studio', 'Studio', 'Black and yellow, big and bold', 'Franklin Gothic Medium', ['#F5C518', '#111111'], {
    banner: ['111111', '111111', 'F5C518'],
    onBanner: ['F5C518', 'FFFFFF'],
    titleSize: 26,
    boldTitle: true,
    ink: '111111',
    head: { fill: 'F5C518', colour: '111111', line: { style: 'medium', colour: '111111' } },
    tint: 'FEF9E3',
    rule: 'D9D9D9',
    total: { style: 'medium', colour: '111111' },
    main: { fill: '111111', colour: 'F5C518' },
  }),
  design('skyline', 'Skyline', 'Royal blue fading to sky', 'Calibri', ['#2563EB', '#1E3A8A'], {
    banner: ['1E3A8A', '2563EB', '93C5FD'],
    onBanner: ['FFFFFF', 'FFFFFF'],
    titleSize: 22,
    boldTitle: true,
    ink: '1E3A8A',
    head: { fill: 'DBEAFE', colour: '1E3A8A', line: { style: 'medium', colour: '2563EB' } },
    tint: 'F1F7FF',
    rule: 'D3DFF0',
    total: { style: 'thin', colour: '2563EB' },
    main: { fill: '1E3A8A', colour: 'FFFFFF' },
  }),
];
