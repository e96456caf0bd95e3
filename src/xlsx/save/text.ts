/**
 * The small text tools and fixed names that the comparisons share. They find and cut; none of them writes markup, and
 * none is used by the writers, so that a writer's mistake is not repeated here.
 */
import { firstHolding } from '../read/ordered.ts';
import { colName, parseRef } from '../read/sheet.ts';
import { attr, decodeText, findTag, findTags, findTagsAmong, numberAttr, readTag } from '../read/tags.ts';
import type { Area, TagRecord } from '../read/types.ts';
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
export const TABLE_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.table+xml';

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

/** The text without every element of a local name. */
export const without = (text: string, local: string, keep: (tag: TagRecord) => boolean = () => false): string =>
  cutOut(
    text,
    findTags(text, local)
      .filter(tag => !keep(tag))
      .map(tag => [tag.start, endOf(text, tag)]),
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
    const end = text.indexOf('<', tag.end);
    if (end < 0 || nextClose(text.slice(end, end + tag.name.length + 3), tag.name, 0) !== 0) continue;
    found.push({ start: tag.end, end, text: decodeText(text.slice(tag.end, end)) });
  }
  return found;
}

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

// ---- Well-formedness --------------------------------------------------------------------------------------------------

const REFERENCE = /&(?:amp|lt|gt|quot|apos|#\d+|#x[\da-fA-F]+);/y;

const GT = 0x3e;
const SLASH = 0x2f;
const QUOTE = 0x22;
const EQUALS = 0x3d;
const SPACE = 0x20;

const isWord = (code: number): boolean =>
  (code >= 0x61 && code <= 0x7a) || (code >= 0x30 && code <= 0x3a) || (code >= 0x41 && code <= 0x5a);

/**
 * Just past a start tag written in the plain way (attributes in double quotes, one space before each); −1 for any other,
 * which `readTag` then reads. Nearly every tag of a sheet is plain, and a sheet has millions.
 */
function plainTagEnd(text: string, from: number): number {
  let at = from;
  for (;;) {
    let code = text.charCodeAt(at);
    if (code === GT) return at + 1;
    if (code === SLASH) return text.charCodeAt(at + 1) === GT ? at + 2 : -1;
    if (code !== SPACE) return -1;
    const name = ++at;
    while (isWord((code = text.charCodeAt(at)))) at++;
    if (at === name || code !== EQUALS || text.charCodeAt(at + 1) !== QUOTE) return -1;
    at = text.indexOf('"', at + 2) + 1;
    if (at === 0) return -1;
  }
}

/** Why a part would not open: the first place where its tags do not nest or an "&" stands bare; null when all is well. */
export function nestingProblem(text: string): string | null {
  // The open elements, as where each name starts and how long it is: no text is made for any of a sheet's tags.
  const starts: number[] = [];
  const lengths: number[] = [];
  const nameAt = (n: number): string => text.substr(starts[n] ?? 0, lengths[n] ?? 0);
  let amp = text.indexOf('&');
  let at = 0;
  for (;;) {
    const tag = text.indexOf('<', at);
    if (tag < 0) break;
    while (amp >= 0 && amp < tag) {
      if (amp >= at) {
        REFERENCE.lastIndex = amp;
        if (!REFERENCE.test(text)) return `a bare "&" at character ${amp}`;
      }
      amp = text.indexOf('&', amp + 1);
    }
    const code = text.charCodeAt(tag + 1);
    if (code === SLASH) {
      const end = text.indexOf('>', tag);
      if (end < 0) return 'a closing tag that never ends';
      const last = starts.length - 1;
      const length = lengths[last] ?? -1;
      const start = starts[last] ?? 0;
      let same = end - tag - 2 === length;
      for (let i = 0; same && i < length; i++) same = text.charCodeAt(start + i) === text.charCodeAt(tag + 2 + i);
      if (!same) {
        const closed = text.slice(tag + 2, end).trim();
        const open = last < 0 ? 'nothing' : nameAt(last);
        if (last < 0 || closed !== open) return `</${closed}> closes <${open}>`;
      }
      starts.pop();
      lengths.pop();
      at = end + 1;
      continue;
    }
    if (code === 0x21 || code === 0x3f) {
      const skipped = SKIPPED.find(([open]) => text.startsWith(open, tag));
      if (skipped !== undefined) {
        const [open, close, words] = skipped;
        const end = text.indexOf(close, tag + open.length);
        if (end < 0) return `${words} that never ends`;
        at = end + close.length;
        continue;
      }
    }
    let name = tag + 1;
    while (isWord(text.charCodeAt(name))) name++;
    let end = name === tag + 1 ? -1 : plainTagEnd(text, name);
    if (end < 0) {
      const read = readTag(text, tag);
      if (read === null) return `a tag that cannot be read at character ${tag}`;
      name = tag + 1 + read.name.length;
      end = read.end;
    }
    if (text.charCodeAt(end - 2) !== SLASH) {
      starts.push(tag + 1);
      lengths.push(name - tag - 1);
    }
    at = end;
  }
  return starts.length === 0 ? null : `<${nameAt(starts.length - 1)}> is never closed`;
}

const SKIPPED: readonly (readonly [open: string, close: string, words: string])[] = [
  ['<!--', '-->', 'a comment'],
  ['<![CDATA[', ']]>', 'a CDATA section'],
  ['<?', '?>', 'a processing instruction'],
];

/** A prefix that an element or attribute carries and that the part nowhere binds; null for none. */
export function undeclaredPrefix(text: string): string | null {
  const bound = new Set(['xml', 'xmlns']);
  for (const [, prefix] of text.matchAll(/\sxmlns:([^\s=]+)\s*=/g)) bound.add(prefix as string);
  for (let at = text.indexOf(':'); at >= 0; at = text.indexOf(':', at + 1)) {
    let from = at;
    while (isWord(text.charCodeAt(from - 1))) from--;
    const prefix = text.slice(from, at);
    if (from === at || bound.has(prefix)) continue;
    // Most colons stand in values and texts.
    const tag = readTag(text, text.lastIndexOf('<', at));
    const mark = `${prefix}:`;
    if (tag !== null && at < tag.end && [tag.name, ...tag.attrs.keys()].some(name => name.startsWith(mark))) {
      return prefix;
    }
  }
  return null;
}
