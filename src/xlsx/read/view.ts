/**
 * How a sheet is seen: cell references as a view writes them, the zooms Excel takes, the size of its headings at each,
 * a `sheetView` read back, and a tab's colour read and written as Excel does.
 */
import { halfUp } from './digits.ts';
import headingsTable from './headings.json' with { type: 'json' };
import { findTag, findTags, readTag } from './tags.ts';
import type { CellPlace, Pane, SavedView, Selection, TabColour, TagRecord } from './types.ts';

export const ZOOM_MIN = 10;
export const ZOOM_MAX = 400;
export const MAX_ROW = 1_048_576;
export const MAX_COL = 16_384;

/** The order in which a `sheetView` holds its attributes. */
export const SHEET_VIEW_ORDER: readonly string[] = [
  'windowProtection',
  'showFormulas',
  'showGridLines',
  'showRowColHeaders',
  'showZeros',
  'rightToLeft',
  'tabSelected',
  'showRuler',
  'showOutlineSymbols',
  'defaultGridColor',
  'showWhiteSpace',
  'view',
  'topLeftCell',
  'colorId',
  'zoomScale',
  'zoomScaleNormal',
  'zoomScaleSheetLayoutView',
  'zoomScalePageLayoutView',
  'workbookViewId',
];

/** Per zoom from 10 on: the row-number column at three digits, each further digit, the letter row; at 144 dpi. */
const HEADINGS = headingsTable;

// ---- References -----------------------------------------------------------------------------------------------------

/** A column's letters; '' for 0 or less. */
export function colName(n: number): string {
  let name = '';
  for (let rest = n; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    name = String.fromCharCode(65 + ((rest - 1) % 26)) + name;
  }
  return name;
}

/** XFD is 16,384; case does not count. */
export function colNumber(letters: string): number {
  let n = 0;
  for (let i = 0; i < letters.length; i++) n = n * 26 + (letters.charCodeAt(i) & 31 || 0);
  return n;
}

/** "B3". */
export const cellRef = (row: number, col: number): string => `${colName(col)}${row}`;

export const placeRef = ({ row, col }: CellPlace): string => cellRef(row, col);

/** One cell's place from a reference with or without "$"; no bounds are checked. */
export function cellOf(ref: string | null): CellPlace | null {
  const found = /^\$?([A-Za-z]{1,3})\$?(\d+)$/.exec(ref ?? '');
  if (found === null) return null;
  return { row: Number(found[2]), col: colNumber(found[1] as string) };
}

// ---- Zoom -----------------------------------------------------------------------------------------------------------

/** What a `sheetView` says for a zoom; null takes the attribute away. */
export const zoomAttrs = (zoom: number): { readonly zoomScale: string | null; readonly zoomScaleNormal: string } => ({
  zoomScale: zoom === 100 ? null : String(zoom),
  zoomScaleNormal: String(zoom),
});

/** The headings' size in pixels of a screen, for row numbers of so many digits. */
export function headings(zoom: number, digits: number, dpi = 144): { readonly w: number; readonly h: number } {
  const at = Math.min(ZOOM_MAX, Math.max(ZOOM_MIN, Math.round(zoom)));
  const [wide, digit, high] = HEADINGS.zooms[at - ZOOM_MIN] as [number, number, number];
  const width = wide + digit * Math.max(0, digits - 3);
  if (dpi === HEADINGS.dpi) return { w: width, h: high };
  const scale = dpi / HEADINGS.dpi;
  return { w: halfUp(width * scale), h: halfUp(high * scale) };
}

/** A row's or column's size at a zoom, in whole device pixels. Each line is rounded by itself. */
export const zoomed = (px: number, zoom: number): number => halfUp((px * zoom) / 100);

// ---- A view read back -----------------------------------------------------------------------------------------------

const numberOr = <T>(text: string | undefined, fallback: T): number | T => {
  const value = text === undefined || text.trim() === '' ? Number.NaN : Number(text);
  return Number.isFinite(value) ? value : fallback;
};

const unless = (text: string | undefined, usual: string): string | null =>
  text === undefined || text === usual ? null : text;

const shown = (text: string | undefined, missing: boolean): boolean =>
  text === undefined ? missing : text !== '0' && text !== 'false';

/** A `pane` in the form in which equal panes are equal records. */
export const paneOf = ({ attrs }: TagRecord): Pane => ({
  xSplit: numberOr(attrs.get('xSplit'), null),
  ySplit: numberOr(attrs.get('ySplit'), null),
  topLeftCell: attrs.get('topLeftCell') ?? null,
  activePane: unless(attrs.get('activePane'), 'topLeft'),
  state: unless(attrs.get('state'), 'split'),
});

export const selectionOf = ({ attrs }: TagRecord): Selection => ({
  pane: unless(attrs.get('pane'), 'topLeft'),
  activeCell: unless(attrs.get('activeCell'), 'A1'),
  sqref: unless(attrs.get('sqref'), 'A1'),
});

/** Reads the text of one `sheetView` element. */
export function readView(text: string): SavedView {
  const tag = readTag(text, text.indexOf('<'));
  const attrs: ReadonlyMap<string, string> = tag?.attrs ?? new Map();
  const filled = tag !== null && !tag.empty;
  const pane = filled ? findTag(text, 'pane', tag.end) : null;
  return {
    zoom: numberOr(attrs.get('zoomScale'), 100) || 100,
    zoomNormal: numberOr(attrs.get('zoomScaleNormal'), null),
    gridlines: shown(attrs.get('showGridLines'), true),
    formulas: shown(attrs.get('showFormulas'), false),
    headings: shown(attrs.get('showRowColHeaders'), true),
    topLeft: attrs.get('topLeftCell') || null,
    view: attrs.get('view') || 'normal',
    pane: pane === null ? null : paneOf(pane),
    selections: filled ? findTags(text, 'selection', tag.end).map(selectionOf) : [],
  };
}

// ---- A tab's colour -------------------------------------------------------------------------------------------------

const TINT_STEPS = 32_767;

/** A tint as Excel keeps it: a whole number of 1/32,767ths. */
export function storedTint(tint: number): number {
  const steps = tint * TINT_STEPS;
  const nearest = Math.round(steps);
  const whole = Math.abs(steps - nearest) <= 1e-6 ? nearest : Math.trunc(steps);
  return Math.min(TINT_STEPS, Math.max(-TINT_STEPS, whole)) / TINT_STEPS;
}

const bare = (digits: string): string => (digits.includes('.') ? digits.replace(/\.?0+$/, '') : digits);

/** A fraction as Excel writes one in seventeen significant figures. */
export function fullFigures(value: number): string {
  if (value === 0) return '0';
  if (Math.abs(value) >= 0.1) return bare(value.toPrecision(17));
  const [mantissa, exponent] = value.toExponential(16).split('e') as [string, string];
  return `${bare(mantissa)}E${exponent.replace('+', '')}`;
}

export const tintText = (tint: number): string => fullFigures(storedTint(tint));

const lastSix = (hex: string): string => hex.replace(/^#/, '').slice(-6).toUpperCase();

/** An empty `tabColor` element, or '' for no colour. A legacy index is only read. */
export function tabColorXml(colour: TabColour | null, prefix: string): string {
  if (colour === null) return '';
  const name = prefix === '' ? 'tabColor' : `${prefix}:tabColor`;
  if ('rgb' in colour) return `<${name} rgb="FF${lastSix(colour.rgb)}"/>`;
  if (!('theme' in colour)) throw new Error('view: a tab colour of the legacy palette is never written');
  const tint = tintText(colour.tint);
  return `<${name} theme="${colour.theme}"${tint === '0' ? '' : ` tint="${tint}"`}/>`;
}

/** A tab's colour from the attributes of its `tabColor`. */
export function readTabColor(attrs: ReadonlyMap<string, string> | null): TabColour | null {
  const rgb = attrs?.get('rgb');
  if (rgb) return { rgb: lastSix(rgb) };
  const theme = numberOr(attrs?.get('theme'), null);
  if (theme !== null) return { theme, tint: numberOr(attrs?.get('tint'), 0) };
  const indexed = numberOr(attrs?.get('indexed'), null);
  return indexed === null ? null : { indexed };
}
