/**
 * The small text tools and fixed names that the comparisons share. They find and cut; none of them writes markup, and
 * none is used by the writers, so that a writer's mistake is not repeated here.
 */
import { firstHolding } from '../read/ordered.ts';
import { colName, parseRef } from '../read/sheet.ts';
import { attr, decodeText, findTag, findTags, findTagsAmong, numberAttr, readTag, textEnd } from '../read/tags.ts';
import type { Area, ScannedSheet, TagRecord } from '../read/types.ts';
import { MAX_COL } from '../read/view.ts';

export const TYPES = '[Content_Types].xml';
export const APP = 'docProps/app.xml';
export const CORE = 'docProps/core.xml';

/** The relationship types that name a worksheet, in the two dialects of the format. */
export const WORKSHEET_RELS: ReadonlySet<string> = new Set([
  'http://schemas.openxmlformats.org/officeDocument/2006/relationships/worksheet',
  'http://purl.oclc.org/ooxml/officeDocument/relationships/worksheet',
]);
export const WORKSHEET_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml';
export const CHART_TYPE = 'application/vnd.openxmlformats-officedocument.drawingml.chart+xml';
export const NEWER_CHART_TYPE = 'application/vnd.ms-office.chartex+xml';
/** The drawings of sheets and of charts. */
export const DRAWING_TYPES: ReadonlySet<string | null> = new Set([
  'application/vnd.openxmlformats-officedocument.drawing+xml',
  'application/vnd.openxmlformats-officedocument.drawingml.chartshapes+xml',
]);
export const TABLE_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.table+xml';
export const PIVOT_CACHE_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.pivotCacheDefinition+xml';
/** What names sheets, and columns of tables, beside the workbook part and the sheets. */
export const NAMING: ReadonlySet<string | null> = new Set([
  ...[CHART_TYPE, NEWER_CHART_TYPE, TABLE_TYPE, PIVOT_CACHE_TYPE],
  ...DRAWING_TYPES,
]);

/** The elements of a chart that hold one: `sqref` has all cells of a series of which some are filtered out. */
export const CHART_FORMULAS = ['f', 'sqref'];

/** The elements of a sheet that hold a formula: cells', and those of rules and dropdowns. */
export const SHEET_FORMULAS: ReadonlySet<string> = new Set(['f', 'formula', 'formula1', 'formula2']);

/** A stretch of a text with the element that stands there. */
export type Found = { readonly start: number; readonly end: number; readonly text: string };

export type Span = readonly [start: number, end: number];

// ---- Elements ---------------------------------------------------------------------------------------------------------

/** Just past the element that a start tag opens; the end of the text when it is never closed. */
export function endOf(text: string, tag: TagRecord): number {
  return contentEnd(text, tag)[1];
}

/** Where an element's content ends, and where the element does. */
function contentEnd(text: string, tag: TagRecord): Span {
  if (tag.empty) return [tag.end, tag.end];
  // Each element of the same name inside it takes one close tag for itself.
  let from = tag.end;
  let at = nextClose(text, tag.name, from);
  for (let inside = opened(text, tag, from, at); inside > 0 && at < text.length; ) {
    from = at + 1;
    at = nextClose(text, tag.name, from);
    inside += opened(text, tag, from, at) - 1;
  }
  const close = text.indexOf('>', at);
  return [at, close < 0 ? text.length : close + 1];
}

const opened = (text: string, { name, local }: TagRecord, from: number, to: number): number =>
  text.slice(from, to).includes(`<${name}`)
    ? findTags(text, local, from, to).filter(tag => tag.name === name && !tag.empty).length
    : 0;

function nextClose(text: string, name: string, from: number): number {
  const mark = `</${name}`;
  for (let at = text.indexOf(mark, from); at >= 0; at = text.indexOf(mark, at + 1)) {
    if (/[\s>]/.test(text[at + mark.length] ?? '')) return at;
  }
  return text.length;
}

/** The place of an attribute in a start tag, with the white space before it. */
export function attributeSpan(text: string, tag: TagRecord, name: string): readonly [number, number] | null {
  const written = text.slice(tag.start, tag.end);
  for (const found of written.matchAll(/\s+([^\s=/>"']+)\s*=\s*(?:"[^"]*"|'[^']*')/g)) {
    if (found[1] === name) return [tag.start + found.index, tag.start + found.index + found[0].length];
  }
  return null;
}

/** Just past the cell table; the end of the text for a sheet without one. */
export function cellsEnd(text: string, table: TagRecord | null, { data }: Pick<ScannedSheet, 'data'>): number {
  if (table === null) return text.length;
  return table.empty ? table.end : text.indexOf('>', data.end) + 1 || text.length;
}

/** The text between an element's tags. */
export const innerOf = (text: string, tag: TagRecord): string => text.slice(tag.end, contentEnd(text, tag)[0]);

/** Every element of a local name that begins in [from, to), whole. */
export const elementsOf = (text: string, local: string, from = 0, to = text.length): Found[] =>
  findTags(text, local, from, to).map(tag => foundAt(text, tag));

export function foundAt(text: string, tag: TagRecord): Found {
  const end = endOf(text, tag);
  return { start: tag.start, end, text: text.slice(tag.start, end) };
}

/** The elements that stand directly in [from, to), in order. */
export function childrenIn(text: string, from: number, to: number): (Found & { readonly tag: TagRecord })[] {
  const found: (Found & { readonly tag: TagRecord })[] = [];
  for (let at = text.indexOf('<', from); at >= 0 && at < to; ) {
    const tag = readTag(text, at);
    if (tag === null) {
      const past = text.startsWith('<!--', at) ? text.indexOf('-->', at) : at;
      if (past < 0) break;
      at = text.indexOf('<', past + 1);
      continue;
    }
    const child = { ...foundAt(text, tag), tag };
    found.push(child);
    at = text.indexOf('<', child.end);
  }
  return found;
}

/** The text without some spans. A span inside another goes with it. */
export function cutOut(text: string, spans: readonly Span[]): string {
  if (spans.length === 0) return text;
  const kept: string[] = [];
  let at = 0;
  for (const [start, end] of [...spans].sort((a, b) => a[0] - b[0])) {
    if (start > at) kept.push(text.slice(at, start));
    at = Math.max(at, end);
  }
  return kept.join('') + text.slice(at);
}

/** The text without the elements that some start tags open. */
export const withoutTags = (text: string, tags: readonly TagRecord[]): string =>
  cutOut(
    text,
    tags.map(tag => [tag.start, endOf(text, tag)]),
  );

/** The text without every element of a local name. */
export const without = (text: string, local: string, keep: (tag: TagRecord) => boolean = () => false): string =>
  withoutTags(
    text,
    findTags(text, local).filter(tag => !keep(tag)),
  );

/** A text in two: what stands in some places of it, and all the rest. */
export type Parted = { readonly said: readonly string[]; readonly rest: string };

export const parted = (text: string, places: readonly Found[]): Parted => ({
  said: places.map(place => place.text),
  rest: cutOut(text, places.map(spanOf)),
});

export const spanOf = ({ start, end }: Found): Span => [start, end];

/** The text with one attribute left out of every start tag of these local names, however it is written. */
export const withoutAttribute = (text: string, locals: Iterable<string>, name: string): string =>
  cutOut(
    text,
    findTagsAmong(text, new Set(locals))
      .map(tag => attributeSpan(text, tag, name))
      .filter(span => span !== null),
  );

/** The workbook part without the lock on its sheets. */
export const sansBookLock = (text: string): string => without(text, 'workbookProtection');

/** Whether a sheet's first view says that it is the selected tab. */
export const tabSelected = (text: string): boolean =>
  /^(?:1|true)$/.test(attr(findTag(text, 'sheetView'), 'tabSelected') ?? '');

/** Finds the run of columns that holds one; the first, where two do. */
export function spanAt<Run extends { readonly min: number; readonly max: number }>(
  runs: readonly Run[],
): (col: number) => Run | null {
  const holds = firstHolding(runs, MAX_COL);
  return col => holds[col] ?? null;
}

// ---- Formulas ---------------------------------------------------------------------------------------------------------

/** Each element of these names that holds nothing but text: where its text lies, and the text decoded. */
export function formulaTexts(text: string, locals: Iterable<string>, from = 0, to = text.length): Found[] {
  const found: Found[] = [];
  for (const tag of findTagsAmong(text, new Set(locals), from, to)) {
    if (tag.empty) continue;
    const end = textEnd(text, tag.end);
    if (end < 0 || nextClose(text.slice(end, end + tag.name.length + 3), tag.name, 0) !== 0) continue;
    found.push({ start: tag.end, end, text: decodeText(text.slice(tag.end, end)) });
  }
  return found;
}

/** The cells whose texts the shapes of a drawing show, each with the whole attribute that names one. */
export const linkTexts = (text: string): Found[] =>
  findTags(text, 'sp').flatMap(shape => {
    const span = attributeSpan(text, shape, 'textlink');
    return span === null ? [] : [{ start: span[0], end: span[1], text: attr(shape, 'textlink') ?? '' }];
  });

/** One cell of the calculation chain. Its sheet is its own, or that of the entry before; null before the first named. */
export type ChainEntry = Found & { readonly sheet: number | null; readonly ref: string };

export function chainEntries(text: string): ChainEntry[] {
  let sheet: number | null = null;
  return findTags(text, 'c').map(tag => {
    sheet = numberAttr(tag, 'i') ?? sheet;
    return { ...foundAt(text, tag), sheet, ref: attr(tag, 'r') ?? '' };
  });
}

// ---- References -------------------------------------------------------------------------------------------------------

export const cellRef = (row: number, col: number): string => `${colName(col)}${row}`;

/** An area as the Name Box has it: B2 for one cell, B2:C3 otherwise. */
export function refOfArea({ top, left, bottom, right }: Area): string {
  const first = cellRef(top, left);
  return top === bottom && left === right ? first : `${first}:${cellRef(bottom, right)}`;
}

/** A reference in capitals as its row and column. */
export function refParts(ref: string): readonly [row: number, col: number] {
  const place = parseRef(ref);
  return [place?.row ?? 0, place?.col ?? 0];
}
