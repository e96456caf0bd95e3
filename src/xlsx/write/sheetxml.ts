/**
 * A worksheet's own elements, put in, changed and taken away where the file format says they go: those after the cell
 * table (a filter, joined cells, page set-up …), the sheet's properties, its format properties and its first view.
 *
 * Each change is one splice; everything around the element keeps its bytes. Only top-level elements are found: a sort
 * that a filter keeps inside itself is the filter's.
 */

import { findTag, readTag } from '../read/tags.ts';
import type { Region, TagRecord } from '../read/types.ts';
import { cellTableOf, closeOf, endOf } from './elements.ts';
import { relationshipId } from './namespaces.ts';
import { cellsStart } from './place.ts';
import { attributeSpans, attrsMarkup, opened, prefixOf, tagWithAttr, withColon } from './splice.ts';

/** The elements after the cell table, in the order of the file format. */
export const AFTER_DATA: readonly string[] = [
  'sheetCalcPr',
  'sheetProtection',
  'protectedRanges',
  'scenarios',
  'autoFilter',
  'sortState',
  'dataConsolidate',
  'customSheetViews',
  'mergeCells',
  'phoneticPr',
  'conditionalFormatting',
  'dataValidations',
  'hyperlinks',
  'printOptions',
  'pageMargins',
  'pageSetup',
  'headerFooter',
  'rowBreaks',
  'colBreaks',
  'customProperties',
  'cellWatches',
  'ignoredErrors',
  'smartTags',
  'drawing',
  'legacyDrawing',
  'legacyDrawingHF',
  'drawingHF',
  'picture',
  'oleObjects',
  'controls',
  'webPublishItems',
  'tableParts',
  'extLst',
];

const FORMAT_PR_ORDER: readonly string[] = [
  'baseColWidth',
  'defaultColWidth',
  'defaultRowHeight',
  'customHeight',
  'zeroHeight',
  'thickTop',
  'thickBottom',
  'outlineLevelRow',
  'outlineLevelCol',
];
const OUTLINE_PR_ORDER: readonly string[] = ['applyStyles', 'summaryBelow', 'summaryRight', 'showOutlineSymbols'];
const PAGE_SET_UP_PR_ORDER: readonly string[] = ['autoPageBreaks', 'fitToPage'];

/** An element that stands directly in the worksheet. */
export type TopElement = Region & {
  readonly local: string;
  readonly name: string;
};

/** Markup as text, or made with the prefix (without its colon) of the place it goes to. */
export type Markup = string | ((prefix: string) => string);

/** Attributes to set; null takes one away. */
type AttrChanges = ReadonlyMap<string, string | null>;

/** The elements after the cell table, in the order they stand. */
export function topLevel(text: string): TopElement[] {
  const table = cellTableOf(text);
  return table === null ? [] : topLevelFrom(text, table.close.end);
}

/** As `topLevel`, for a caller that knows where the cell table ends. */
export function topLevelFrom(text: string, from: number): TopElement[] {
  const found: TopElement[] = [];
  let i = text.indexOf('<', from);
  while (i >= 0 && text[i + 1] !== '/') {
    let end: number;
    if (text.startsWith('<!--', i)) {
      const close = text.indexOf('-->', i + 4);
      if (close < 0) break;
      end = close + 3;
    } else {
      const tag = readTag(text, i);
      if (!tag) break;
      end = endOf(text, tag);
      found.push({ local: tag.local, name: tag.name, start: tag.start, end, tag });
    }
    i = text.indexOf('<', end);
  }
  return found;
}

/** Whether what stands after a sheet's cells stands in the order of the file format, by which a new element finds its place. */
export function standsInOrder(text: string): boolean {
  const ranks = topLevel(text).map(({ local }) => AFTER_DATA.indexOf(local));
  const known = ranks.filter(rank => rank >= 0);
  return known.every((rank, at) => at === 0 || rank >= known[at - 1]!);
}

/** The first such element's text, or null. */
export function elementText(text: string, local: string): string | null {
  const found = topLevel(text).find(one => one.local === local);
  return found ? text.slice(found.start, found.end) : null;
}

/** The sheet with an element after its cells written, replaced where it stands, or taken away for null. */
export function withElement(text: string, local: string, markup: Markup | null): string {
  const table = cellTableOf(text);
  if (table === null) throw new Error('sheetxml: a sheet without <sheetData>');
  const made = markup === null ? null : madeWith(markup, prefixOf(table.tag.name));
  const elements = topLevelFrom(text, table.close.end);
  const own = elements.find(one => one.local === local);
  if (own) return replaced(text, own.start, own.end, made ?? '');
  if (made === null) return text;
  const rank = AFTER_DATA.indexOf(local);
  if (rank < 0) throw new Error(`sheetxml: ${local} is not a worksheet element after its cells`);
  const before = elements.findLast(one => {
    const other = AFTER_DATA.indexOf(one.local);
    return other >= 0 && other < rank;
  });
  const at = before?.end ?? table.close.end;
  return replaced(text, at, at, made);
}

/** The sheet with an element after its cells that names a relationship: its drawing, say. */
export function withRelated(text: string, local: string, id: string): string {
  const attributes = attrsMarkup(relationshipId([findTag(text, 'worksheet')], id));
  return withElement(text, local, prefix => `<${withColon(prefix)}${local}${attributes}/>`);
}

// ---- The sheet's properties ----

/** The sheet with one attribute of its `sheetPr` set, or taken away for null. */
export function withSheetPr(text: string, name: string, value: string | null): string {
  const { root, sheetPr } = propertiesOf(text);
  if (!sheetPr) {
    if (value === null) return text;
    return replaced(
      text,
      root.end,
      root.end,
      `<${withColon(prefixOf(root.name))}sheetPr ${name}="${prValue(value)}"/>`,
    );
  }
  const own = attributeSpans(text, sheetPr.start, sheetPr.end).find(span => span.name === name);
  if (value === null) {
    if (!own) return text;
    if (sheetPr.empty && sheetPr.attrs.size === 1) return replaced(text, sheetPr.start, sheetPr.end, '');
    return replaced(text, own.space, own.end, '');
  }
  const at = sheetPr.start + 1 + sheetPr.name.length;
  return replaced(text, own?.space ?? at, own?.end ?? at, ` ${name}="${prValue(value)}"`);
}

/** A `sheetPr` attribute's value: ">" stays as it is there. */
function prValue(value: string): string {
  return value.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;');
}

/** Where group summaries go: "summaryBelow" or "summaryRight", written as "0". */
export function withOutlinePr(text: string, name: string, value: string | null): string {
  return withPropertyChild(text, 'outlinePr', OUTLINE_PR_ORDER, name, value, (sheetPr, close) => {
    const colour = findTag(text, 'tabColor', sheetPr.end, close);
    return colour ? endOf(text, colour) : sheetPr.end;
  });
}

/** Printing to fit: "fitToPage", written as "1". */
export function withPageSetUpPr(text: string, name: string, value: string | null): string {
  return withPropertyChild(text, 'pageSetUpPr', PAGE_SET_UP_PR_ORDER, name, value, (_, close) => close);
}

/** The sheet with its tab colour, or without one for null or "". */
export function withTabColor(text: string, markup: Markup | null): string {
  const { root, sheetPr } = propertiesOf(text);
  const made = markup === null ? '' : madeWith(markup, prefixOf((sheetPr ?? root).name));
  if (!sheetPr || sheetPr.empty) return made === '' ? text : withFirstProperty(text, root, sheetPr, made);
  const close = closeOf(text, sheetPr)?.at ?? text.length;
  const colour = findTag(text, 'tabColor', sheetPr.end, close);
  if (colour) {
    const end = endOf(text, colour);
    return made === '' ? withoutProperty(text, sheetPr, colour.start, end) : replaced(text, colour.start, end, made);
  }
  return made === '' ? text : replaced(text, sheetPr.end, sheetPr.end, made);
}

function withPropertyChild(
  text: string,
  local: string,
  order: readonly string[],
  name: string,
  value: string | null,
  placeIn: (sheetPr: TagRecord, close: number) => number,
): string {
  const { root, sheetPr } = propertiesOf(text);
  const child = () => `<${withColon(prefixOf((sheetPr ?? root).name))}${local}${attrsMarkup([[name, value!]])}/>`;
  if (!sheetPr || sheetPr.empty) return value === null ? text : withFirstProperty(text, root, sheetPr, child());
  const close = closeOf(text, sheetPr)?.at ?? text.length;
  const own = findTag(text, local, sheetPr.end, close);
  if (!own) {
    if (value === null) return text;
    const at = placeIn(sheetPr, close);
    return replaced(text, at, at, child());
  }
  const tag = text.slice(own.start, own.end);
  const now = tagWith(tag, new Map([[name, value]]), order);
  if (now === tag) return text;
  if (own.empty && readTag(now, 0)?.attrs.size === 0) return withoutProperty(text, sheetPr, own.start, own.end);
  return replaced(text, own.start, own.end, now);
}

/** The root, and the `sheetPr` that stands between it and the cells. */
function propertiesOf(text: string): { readonly root: TagRecord; readonly sheetPr: TagRecord | null } {
  const root = findTag(text, 'worksheet');
  if (!root) throw new Error('sheetxml: no <worksheet>');
  return { root, sheetPr: findTag(text, 'sheetPr', root.end, cellsStart(text)) ?? null };
}

/** Puts the only child into a `sheetPr` that is not there yet, or that closes on itself. */
function withFirstProperty(text: string, root: TagRecord, sheetPr: TagRecord | null, child: string): string {
  if (sheetPr) {
    const tag = opened(text.slice(sheetPr.start, sheetPr.end));
    return replaced(text, sheetPr.start, sheetPr.end, `${tag}${child}</${sheetPr.name}>`);
  }
  const name = `${withColon(prefixOf(root.name))}sheetPr`;
  return replaced(text, root.end, root.end, `<${name}>${child}</${name}>`);
}

/** Takes a child out of an open `sheetPr`; one left holding nothing goes too, or closes on itself when it says more. */
function withoutProperty(text: string, sheetPr: TagRecord, start: number, end: number): string {
  const close = closeOf(text, sheetPr) ?? { at: text.length, end: text.length };
  const left = text.slice(sheetPr.end, start) + text.slice(end, close.at);
  if (left.trim() !== '') return replaced(text, start, end, '');
  const tag = sheetPr.attrs.size === 0 ? '' : `${text.slice(sheetPr.start, sheetPr.end - 1)}/>`;
  return replaced(text, sheetPr.start, close.end, tag);
}

// ---- Format properties and the view ----

/** The sheet with attributes of its `sheetFormatPr` set; null when it has none. */
export function withFormatPr(text: string, changes: AttrChanges): string | null {
  const own = findTag(text, 'sheetFormatPr', 0, cellsStart(text));
  if (!own) return null;
  const tag = text.slice(own.start, own.end);
  let now = tag;
  for (const [name, value] of changes) {
    // What nobody changes keeps its bytes, white space included.
    now = tagWithAttr(now, name, value, FORMAT_PR_ORDER.slice(0, FORMAT_PR_ORDER.indexOf(name)).reverse());
  }
  return now === tag ? text : replaced(text, own.start, own.end, now);
}

/** The sheet with a `sheetFormatPr`, which a file may leave out: one made here says the rows' usual height, as it must. */
export function withStandardHeight(text: string, height: number): string {
  const cells = cellsStart(text);
  if (findTag(text, 'sheetFormatPr', 0, cells)) return text;
  const prefix = withColon(prefixOf(findTag(text, 'worksheet')?.name ?? ''));
  const at = findTag(text, 'cols', 0, cells)?.start ?? cells;
  return replaced(text, at, at, `<${prefix}sheetFormatPr defaultRowHeight="${height}"/>`);
}

/** The sheet with a view of its own, which a file may leave out: Excel shows the sheet as it shows a new one. */
function withView(text: string): string {
  const cells = cellsStart(text);
  const views = findTag(text, 'sheetViews', 0, cells);
  if (views && findTag(text, 'sheetView', views.end, cells)) return text;
  const prefix = withColon(prefixOf(findTag(text, 'worksheet')?.name ?? ''));
  const made = `<${prefix}sheetViews><${prefix}sheetView workbookViewId="0"/></${prefix}sheetViews>`;
  if (views) return replaced(text, views.start, endOf(text, views), made);
  const next = findTag(text, 'sheetFormatPr', 0, cells) ?? findTag(text, 'cols', 0, cells);
  return replaced(text, next?.start ?? cells, next?.start ?? cells, made);
}

/**
 * The sheet with its first view changed: attributes in the caller's order and, when `inner` is given, new panes and
 * selections in place of the old ones, before whatever else the view holds.
 */
export function withSheetView(
  sheetText: string,
  changes: AttrChanges,
  inner: Markup | null | undefined,
  order: readonly string[],
): string {
  const text = withView(sheetText);
  const view = findTag(text, 'sheetView', 0, cellsStart(text))!;
  const tag = text.slice(view.start, view.end);
  const now = tagWith(tag, changes, order);
  if (inner === undefined || inner === null) return now === tag ? text : replaced(text, view.start, view.end, now);

  const close = closeOf(text, view) ?? { at: text.length, end: text.length };
  let rest = '';
  let i = view.end;
  while (i < close.at) {
    const child = nextTag(text, i, close.at);
    if (!child) break;
    const end = endOf(text, child);
    rest += text.slice(i, child.local === 'pane' || child.local === 'selection' ? child.start : end);
    i = end;
  }
  rest += text.slice(i, close.at);
  const content = madeWith(inner, prefixOf(view.name)) + rest;
  const whole = content === '' ? closedTag(now) : `${opened(now)}${content}</${view.name}>`;
  return replaced(text, view.start, close.end, whole);
}

/** The next element that begins before `to`; comments are stepped over. */
function nextTag(text: string, from: number, to: number): TagRecord | null {
  let i = text.indexOf('<', from);
  while (i >= 0 && i < to) {
    const tag = readTag(text, i);
    if (tag) return tag;
    const comment = text.startsWith('<!--', i) ? text.indexOf('-->', i + 4) : i;
    i = text.indexOf('<', Math.max(comment, i) + 1);
  }
  return null;
}

function closedTag(tag: string): string {
  return tag.endsWith('/>') ? tag : `${tag.slice(0, -1)}/>`;
}

// ---- Tags and text ----

/**
 * A start tag with attributes changed. A new one goes before the first that `order` ranks after it; one that the order
 * does not name ranks after all. A tag that stays as it was keeps its bytes.
 */
export function tagWith(tag: string, changes: AttrChanges, order: readonly string[]): string {
  const read = readTag(tag, 0);
  if (!read) throw new Error('sheetxml: a tag that does not read');
  const rank = (name: string) => {
    const at = order.indexOf(name);
    return at < 0 ? order.length : at;
  };
  const attrs: [name: string, value: string][] = [];
  for (const [name, value] of read.attrs) {
    const now = changes.has(name) ? changes.get(name)! : value;
    if (now !== null) attrs.push([name, now]);
  }
  for (const [name, value] of changes) {
    if (value === null || read.attrs.has(name)) continue;
    const next = attrs.findIndex(([other]) => rank(other) > rank(name));
    attrs.splice(next < 0 ? attrs.length : next, 0, [name, value]);
  }
  const old = [...read.attrs];
  const same = old.length === attrs.length && old.every(([n, v], i) => attrs[i]![0] === n && attrs[i]![1] === v);
  return same ? tag : `<${read.name}${attrsMarkup(attrs)}${read.empty ? '/>' : '>'}`;
}

function madeWith(markup: Markup, prefix: string): string {
  return typeof markup === 'function' ? markup(prefix) : markup;
}

function replaced(text: string, start: number, end: number, insert: string): string {
  return text.slice(0, start) + insert + text.slice(end);
}
