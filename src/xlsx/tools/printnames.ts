/**
 * What a sheet prints, and what repeats on every page: two of the workbook's own names, local to the sheet. Blocks are
 * turned into their texts and back, also those that a person types.
 */
import { areaOf } from '../formula/references.ts';
import { colName, MAX_COL, MAX_ROW } from '../read/view.ts';
import { namesIn, withNames } from './names.ts';
import type { PrintArea, PrintTitles } from './types.ts';

export const PRINT_AREA = '_xlnm.Print_Area';
export const PRINT_TITLES = '_xlnm.Print_Titles';

// ---- Written ----------------------------------------------------------------------------------------------------------

/** A block as a person writes it: "B2", "A1:C5", "A:C", "1:5". */
export function areaWords(area: PrintArea, fixed = ''): string {
  const { top, left, bottom, right, kind } = area;
  const [first, last] = [`${fixed}${colName(left)}`, `${fixed}${colName(right)}`];
  if (kind === 'cols') return `${first}:${last}`;
  if (kind === 'rows') return `${fixed}${top}:${fixed}${bottom}`;
  const corner = `${first}${fixed}${top}`;
  return top === bottom && left === right ? corner : `${corner}:${last}${fixed}${bottom}`;
}

/** `sheet` is the sheet's name as a formula writes it. */
export const areasText = (sheet: string, areas: readonly PrintArea[]): string =>
  areas.map(area => `${sheet}!${areaWords(area, '$')}`).join(',');

/** Titles as whole columns and whole rows, the columns first as Excel writes them. */
export const titleAreas = ({ rows, cols }: PrintTitles): readonly PrintArea[] => [
  ...(cols ? [{ ...cols, top: 1, bottom: MAX_ROW, kind: 'cols' } as const] : []),
  ...(rows ? [{ ...rows, left: 1, right: MAX_COL, kind: 'rows' } as const] : []),
];

/** The workbook part with a sheet's own name holding a text, or without it for null. */
export function withPrintName(text: string, name: string, place: number, value: string | null): string {
  const own = namesIn(text).find(one => one.name === name && one.scope === place) ?? null;
  if (own === null && value === null) return text;
  const { comment, hidden } = own ?? { comment: null, hidden: false };
  const now = value === null ? null : { name, scope: place, text: value, comment, hidden };
  return withNames(text, [{ was: own, now }]);
}

// ---- Read ---------------------------------------------------------------------------------------------------------------

/** The references of a name's text, each with the sheet it names; null for a text that is more than references. */
export function refsIn(text: string): readonly (readonly [sheet: string, ref: string])[] | null {
  const found: (readonly [string, string])[] = [];
  let at = 0;
  while (at < text.length) {
    const piece = /'((?:[^']|'')*)'!([^,]*)|([^'!][^!]*)!([^,]*)/y;
    piece.lastIndex = at;
    const read = piece.exec(text);
    if (read === null) return null;
    const [whole, quoted, quotedRef, bare, bareRef] = read;
    found.push([quoted === undefined ? (bare ?? '') : quoted.replaceAll("''", "'"), quotedRef ?? bareRef ?? '']);
    at += whole.length;
    // A comma is followed by another reference.
    if (at < text.length && ++at === text.length) return null;
  }
  return found;
}

/** A block from its reference, its corners in order; null for anything that is no block of a sheet. */
export function areaOfRef(ref: string): PrintArea | null {
  const area = areaOf(ref);
  if (area === null) return null;
  const { kind, top, left, bottom, right } = area;
  return { top, left, bottom, right, ...((kind === 'cols' || kind === 'rows') && { kind }) };
}

/** What a sheet's two names say; `readable` is false where one says it in a way that is not changed here. */
export type PrintNames = {
  readonly area: readonly PrintArea[] | null;
  readonly titles: PrintTitles | null;
  readonly readable: boolean;
};

export const NO_PRINT_NAMES: PrintNames = { area: null, titles: null, readable: true };

/** The print names of the sheet that stands at a place among the workbook's, and is called so. */
export function printNames(workbook: string, place: number, isSheet: (name: string) => boolean): PrintNames {
  let { area, titles, readable } = NO_PRINT_NAMES;
  for (const { name, scope, text } of namesIn(workbook)) {
    if (scope !== place || (name !== PRINT_AREA && name !== PRINT_TITLES)) continue;
    const areas = areasIn(text, isSheet);
    if (name === PRINT_AREA && areas) area = areas.length > 0 ? areas : null;
    else if (name === PRINT_TITLES && areas) titles = titlesOf(areas);
    readable &&= areas !== null && (name === PRINT_AREA || titles !== null || areas.length === 0);
  }
  return { area, titles, readable };
}

/** What says which cells a sheet prints, where that is worked out: as many rows as a list has, say. Null for blocks. */
export const workedArea = (workbook: string, place: number): string | null =>
  namesIn(workbook).find(({ name, scope, text }) => scope === place && name === PRINT_AREA && refsWorked(text))?.text ??
  null;

const refsWorked = (text: string): boolean => refsIn(text)?.every(([, ref]) => areaOfRef(ref) !== null) !== true;

function areasIn(text: string, isSheet: (name: string) => boolean): readonly PrintArea[] | null {
  const refs = refsIn(text);
  if (refs === null || !refs.every(([sheet]) => isSheet(sheet))) return null;
  const areas = refs.map(([, ref]) => areaOfRef(ref));
  return areas.every(area => area !== null) ? areas : null;
}

/** Whole rows, whole columns, or one of each; null for anything else. */
function titlesOf(areas: readonly PrintArea[]): PrintTitles | null {
  const rows = areas.filter(({ kind }) => kind === 'rows');
  const cols = areas.filter(({ kind }) => kind === 'cols');
  if (areas.length === 0 || rows.length > 1 || cols.length > 1 || rows.length + cols.length < areas.length) return null;
  const [row, col] = [rows[0], cols[0]];
  return {
    rows: row ? { top: row.top, bottom: row.bottom } : null,
    cols: col ? { left: col.left, right: col.right } : null,
  };
}
