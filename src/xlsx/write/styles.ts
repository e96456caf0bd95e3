/**
 * The stylesheet with the cell formats that the standing changes need. A need comes to a format that the stylesheet
 * already has with exactly the same meaning, or to one put at the end of the list; fonts, fills, borders and styles
 * likewise. Nothing that is there is ever edited, so every index keeps its meaning.
 */

import { counted } from '../numbers/drawnumber.ts';
import { findTag, findTags, readTag } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { cellMarkup } from './cell.ts';
import { closeOf, endOf } from './elements.ts';
import { familyOf } from './fontfamilies.ts';
import {
  attrsMarkup,
  attrValueSpan,
  escapeAttr,
  FONT_ORDER,
  numberText,
  opened,
  placeInOrder,
  prefixOf,
  signature,
  solidFill,
  spliced,
  withColon,
  xfMarkup,
} from './splice.ts';
import type {
  AlignChange,
  Attribute,
  BorderChange,
  FontChange,
  Splice,
  StyleNeed,
  StylesOptions,
  StylesReplay,
  SummaryLayout,
} from './types.ts';

export { signature, solidFill, xfMarkup };

/** How many cell formats a workbook may have; Excel repairs one with more, and its cells lose their looks. */
const MAX_FORMATS = 65_490;

/** The stylesheet cannot take a format that the changes need. The message is a sentence for the person who made them. */
export class FormatRefused extends Error {}

const FULL = `This workbook has as many different cell formats as Excel allows (${counted(MAX_FORMATS)}), so no cell can be given another. Nothing has been changed.`;

/**
 * The new stylesheet, and the cell format each need came to. `codeFor` gives the code to write for a number format id
 * that the stylesheet lacks, or null for one that Excel knows by itself.
 */
export function replayStyles(
  text: string,
  needs: readonly StyleNeed[],
  codeFor: (id: number) => string | null | undefined,
  { tick = null, withTick }: StylesOptions = {},
): StylesReplay {
  if (needs.length === 0) return { text, indexOf: need => need.base };
  const read = stylesheetOf(text);
  const { formats } = read;
  const sheet = openSheet(read);
  const { prefix, fonts, fills, borders } = sheet;

  const codes = new Set(read.codes);
  const newFormats: string[] = [];
  const newMarks = new Map<string, number>();
  const newCodes: string[] = [];
  const resolved = new Map<string, number>();

  for (const need of needs) {
    const key = keyOf(need);
    if (resolved.has(key)) continue;
    const base = formats.items[need.base] ?? formats.items[0]!;
    const attrs = new Map(base.tag.attrs);
    const inner = changedFormat(need, attrs, base.inner);
    const mark = signature(attrs, inner);
    if (mark === signature(base.tag.attrs, base.inner)) {
      resolved.set(key, need.base);
      continue;
    }
    let index = read.marks.get(mark) ?? newMarks.get(mark);
    if (index === undefined) {
      index = formats.items.length + newFormats.length;
      if (index >= MAX_FORMATS) throw new FormatRefused(FULL);
      newMarks.set(mark, index);
      newFormats.push(xfMarkup(base.tag.name, attrs, inner));
      addCode(Number(attrs.get('numFmtId') ?? 0));
    }
    resolved.set(key, index);
  }

  const splices = [
    ...listSplices(text, formats.tag, formats.close, formats.items.length, newFormats),
    ...sheet.splices(),
    ...codeSplices(text, newCodes, prefix),
  ];
  return {
    text: spliced(text, splices, 'edit: two stylesheet splices overlap — refusing to write'),
    indexOf: need => resolved.get(keyOf(need)) ?? need.base,
  };

  /** Writes a need into a copy of its base's attributes and answers the inner markup. */
  function changedFormat(need: StyleNeed, attrs: Map<string, string>, baseInner: string): string {
    let inner = baseInner;
    const idOf = (name: string) => Number(attrs.get(name) ?? 0) || 0;
    if (isGiven(need.numFmtId)) {
      attrs.set('numFmtId', String(need.numFmtId));
      attrs.set('applyNumberFormat', '1');
    }
    if (need.quotePrefix === true) attrs.set('quotePrefix', '1');
    if (need.quotePrefix === false) attrs.delete('quotePrefix');
    if (need.cellStyle === 'Hyperlink') {
      const style = sheet.hyperlink();
      attrs.set('fontId', String(style.fontId));
      attrs.set('xfId', String(style.xfId));
      attrs.delete('applyFont');
    }
    if (hasMember(need.font)) {
      if (!fonts) throw new Error('edit: this stylesheet has no fonts to add to');
      const id = fonts.variant(idOf('fontId'), font => fontVariant(font, need.font!, prefix));
      if (id !== idOf('fontId')) {
        attrs.set('fontId', String(id));
        attrs.set('applyFont', '1');
      }
    }
    if (isGiven(need.fill)) {
      if (!fills) throw new Error('edit: this stylesheet has no fills to add to');
      const id = need.fill === 'none' ? 0 : fills.placeOf(solidFill(need.fill, prefix));
      if (id !== idOf('fillId')) {
        attrs.set('fillId', String(id));
        attrs.set('applyFill', '1');
      }
    }
    if (hasMember(need.border) || need.applyBorder) {
      if (!borders) throw new Error('edit: this stylesheet has no borders to add to');
      const id = borders.variant(idOf('borderId'), border =>
        hasMember(need.border) ? borderVariant(border, need.border!, prefix) : border,
      );
      attrs.set('borderId', String(id));
      attrs.set('applyBorder', '1');
    }
    if (hasMember(need.align)) {
      inner = alignedInner(inner, need.align!, prefix);
      attrs.set('applyAlignment', '1');
    }
    if (isGiven(need.locked) || isGiven(need.hidden)) {
      inner = protectedInner(inner, need, prefix);
      attrs.set('applyProtection', '1');
    }
    if (need.tick) {
      if (tick === null || !withTick) throw new Error('edit: a tick box with no complement to write it with');
      inner = withTick(inner, tick, prefix);
    }
    return inner;
  }

  function addCode(id: number): void {
    if (codes.has(id)) return;
    const code = codeFor(id);
    if (!isGiven(code)) return;
    codes.add(id);
    newCodes.push(`<${withColon(prefix)}numFmt numFmtId="${id}" formatCode="${escapeAttr(code)}"/>`);
  }
}

function isGiven<T>(value: T | null | undefined): value is T {
  return value !== null && value !== undefined;
}

function hasMember(change: object | null | undefined): boolean {
  return isGiven(change) && Object.values(change).some(value => value !== undefined);
}

/** Needs with one key come to one format. */
function keyOf(need: StyleNeed): string {
  const sorted = (change: object | null | undefined) =>
    Object.entries(change ?? {})
      .filter(([, value]) => value !== undefined)
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([name, value]) => [name, value?.style === undefined ? value : [value.style, value.color]]);
  return JSON.stringify([
    need.base,
    need.numFmtId ?? null,
    need.quotePrefix ?? null,
    sorted(need.font),
    need.fill ?? null,
    sorted(need.align),
    sorted(need.border),
    need.applyBorder ?? false,
    need.cellStyle ?? null,
    need.tick ?? false,
    need.locked ?? null,
    need.hidden ?? null,
  ]);
}

// ---- The stylesheet's lists ----

export type StyleItem = { readonly start: number; readonly end: number; readonly text: string };

export type StyleList = {
  readonly tag: TagRecord;
  /** The offset of the list's end tag. */
  readonly close: number;
  readonly items: readonly StyleItem[];
};

/** The first list of that name with its items as written; null when it is missing, closes on itself or never closes. */
export function listOf(text: string, local: string, item: string): StyleList | null {
  const tag = findTag(text, local);
  const close = tag && !tag.empty ? closeOf(text, tag) : null;
  if (!tag || !close) return null;
  const items = findTags(text, item, tag.end, close.at).map(found => {
    const end = endOf(text, found);
    return { start: found.start, end, text: text.slice(found.start, end) };
  });
  return { tag, close: close.at, items };
}

export type FormatItem = {
  readonly start: number;
  readonly end: number;
  readonly tag: TagRecord;
  /** "" for a format that closes on itself. */
  readonly inner: string;
};

/** The cell formats; null when there are none, or the list or one of them lacks its end. */
export function cellXfsOf(
  text: string,
): { readonly tag: TagRecord; readonly close: number; readonly items: readonly FormatItem[] } | null {
  const list = findTag(text, 'cellXfs');
  const listClose = list && !list.empty ? closeOf(text, list) : null;
  if (!list || !listClose) return null;
  const items: FormatItem[] = [];
  for (const tag of findTags(text, 'xf', list.end, listClose.at)) {
    const close = closeOf(text, tag);
    if (!close || close.end > listClose.at) return null;
    items.push({ start: tag.start, end: close.end, tag, inner: text.slice(tag.end, close.at) });
  }
  return items.length === 0 ? null : { tag: list, close: listClose.at, items };
}

/** Each cell format's exact markup, in order; none without a stylesheet. */
export const xfTexts = (text: string | null): readonly string[] =>
  cellXfsOf(text ?? '')?.items.map(({ start, end }) => (text ?? '').slice(start, end)) ?? [];

/** What a stylesheet has, read once for all the replays that begin with its text. */
type Stylesheet = {
  readonly text: string;
  readonly formats: NonNullable<ReturnType<typeof cellXfsOf>>;
  /** The first cell format of each signature. */
  readonly marks: ReadonlyMap<string, number>;
  /** The ids of its number formats. */
  readonly codes: readonly number[];
  readonly fonts: KnownItems | null;
  readonly fills: KnownItems | null;
  readonly borders: KnownItems | null;
  readonly styleFormats: KnownItems | null;
};

/** A list, and the place of the first item with each text. */
type KnownItems = StyleList & { readonly places: ReadonlyMap<string, number> };

/** The stylesheet of the last replay: the open workbook's, until another is opened. */
let lastRead: Stylesheet | null = null;

function stylesheetOf(text: string): Stylesheet {
  if (lastRead?.text === text) return lastRead;
  const formats = cellXfsOf(text);
  if (!formats) throw new Error('edit: this stylesheet has no cell formats to add to');
  lastRead = {
    text,
    formats,
    marks: firstPlaces(formats.items.map(({ tag, inner }) => signature(tag.attrs, inner))),
    codes: findTags(text, 'numFmt').map(tag => Number(tag.attrs.get('numFmtId'))),
    fonts: knownItems(text, 'fonts', 'font'),
    fills: knownItems(text, 'fills', 'fill'),
    borders: knownItems(text, 'borders', 'border'),
    styleFormats: knownItems(text, 'cellStyleXfs', 'xf'),
  };
  return lastRead;
}

function knownItems(text: string, local: string, item: string): KnownItems | null {
  const list = listOf(text, local, item);
  return list === null || list.items.length === 0
    ? null
    : { ...list, places: firstPlaces(list.items.map(one => one.text)) };
}

function firstPlaces(texts: readonly string[]): ReadonlyMap<string, number> {
  const places = new Map<string, number>();
  for (const [place, text] of texts.entries()) if (!places.has(text)) places.set(text, place);
  return places;
}

/** A list that is only added to. */
class Items {
  readonly list: KnownItems;
  readonly #newPlaces = new Map<string, number>();
  readonly added: string[] = [];

  constructor(list: KnownItems) {
    this.list = list;
  }

  get length(): number {
    return this.list.items.length + this.added.length;
  }

  at(index: number): string | null {
    return this.list.items[index]?.text ?? this.added[index - this.list.items.length] ?? null;
  }

  /** The place of the first item with this very text, put at the end when there is none. */
  placeOf(text: string): number {
    const place = this.list.places.get(text) ?? this.#newPlaces.get(text) ?? this.length;
    if (place === this.length) {
      this.#newPlaces.set(text, place);
      this.added.push(text);
    }
    return place;
  }

  /** The place of an item changed: its own where the change changes nothing. */
  variant(index: number, change: (text: string) => string): number {
    const own = this.at(index);
    const old = own ?? this.at(0) ?? '';
    const now = change(old);
    return own !== null && now === old ? index : this.placeOf(now);
  }
}

type HyperlinkStyle = { readonly fontId: number; readonly xfId: number };

type OpenSheet = {
  readonly prefix: string;
  readonly fonts: Items | null;
  readonly fills: Items | null;
  readonly borders: Items | null;
  /** The Hyperlink cell style, made the first time it is asked for. */
  readonly hyperlink: () => HyperlinkStyle;
  readonly splices: () => Splice[];
};

function openSheet(read: Stylesheet): OpenSheet {
  const { text } = read;
  const prefix = prefixOf(findTag(text, 'styleSheet')?.name ?? '');
  const p = withColon(prefix);
  const added = (list: KnownItems | null) => list && new Items(list);
  const fonts = added(read.fonts);
  const fills = added(read.fills);
  const borders = added(read.borders);
  const styleFormats = added(read.styleFormats);
  const styles = listOf(text, 'cellStyles', 'cellStyle');
  const placed: Splice[] = [];
  let made: HyperlinkStyle | null = null;

  function makeHyperlink(): HyperlinkStyle {
    if (!styleFormats || !styles || !fonts) {
      throw new Error('edit: this stylesheet has no cell styles to add the Hyperlink style to');
    }
    const tags = findTags(text, 'cellStyle', styles.tag.end, styles.close);
    const own = tags.find(tag => tag.attrs.get('builtinId') === '8');
    if (own) {
      const xfId = Number(own.attrs.get('xfId') ?? 0) || 0;
      const format = styleFormats.at(xfId);
      if (format === null) throw new Error('edit: the Hyperlink style points at a style format that is not there');
      return { xfId, fontId: Number(readTag(format, 0)?.attrs.get('fontId') ?? 0) || 0 };
    }
    const fontId = fonts.variant(0, font => fontVariant(font, { underline: true, theme: 10 }, prefix));
    const first = readTag(styleFormats.at(0)!, 0)!;
    const attrs = new Map(first.attrs).set('fontId', String(fontId));
    for (const name of ['NumberFormat', 'Fill', 'Border', 'Alignment', 'Protection']) attrs.set(`apply${name}`, '0');
    // A style of its own, even where an unnamed one reads the same.
    const xfId = styleFormats.length;
    styleFormats.added.push(xfMarkup(first.name, attrs, ''));

    const next = tags.find(tag => (tag.attrs.get('name') ?? '').toLowerCase() > 'hyperlink');
    const at = next?.start ?? styles.close;
    placed.push({ at, end: at, insert: `<${p}cellStyle name="Hyperlink" xfId="${xfId}" builtinId="8"/>` });
    placed.push(...countSplice(text, styles.tag, tags.length + 1));
    return { fontId, xfId };
  }

  return {
    prefix,
    fonts,
    fills,
    borders,
    hyperlink: () => (made ??= makeHyperlink()),
    splices: () => [
      ...placed,
      ...[fonts, fills, borders, styleFormats].flatMap(one =>
        one === null ? [] : listSplices(text, one.list.tag, one.list.close, one.list.items.length, one.added),
      ),
    ],
  };
}

function listSplices(
  text: string,
  tag: TagRecord,
  close: number,
  had: number,
  added: readonly string[],
): readonly Splice[] {
  if (added.length === 0) return [];
  return [...countSplice(text, tag, had + added.length), { at: close, end: close, insert: added.join('') }];
}

/** A list's `count`, where it has one. */
function countSplice(text: string, tag: TagRecord, count: number): readonly Splice[] {
  const span = attrValueSpan(text, tag.start, tag.end, 'count');
  return span ? [{ at: span[0], end: span[1], insert: String(count) }] : [];
}

function codeSplices(text: string, codes: readonly string[], prefix: string): readonly Splice[] {
  if (codes.length === 0) return [];
  const list = findTag(text, 'numFmts');
  if (list && !list.empty) {
    const close = closeOf(text, list)?.at ?? list.end;
    return listSplices(text, list, close, findTags(text, 'numFmt', list.end, close).length, codes);
  }
  const name = `${withColon(prefix)}numFmts`;
  const insert = `<${name} count="${codes.length}">${codes.join('')}</${name}>`;
  if (list) return [{ at: list.start, end: list.end, insert }];
  const root = findTag(text, 'styleSheet');
  if (!root || root.empty) throw new Error('edit: this stylesheet has no root to add a number format to');
  return [{ at: root.end, end: root.end, insert }];
}

// ---- Fonts, borders, alignment and protection ----

/** An element's children by their text; a caller that changes none of them keeps the element as it was. */
type Child = { readonly local: string; readonly text: string };

function childrenOf(text: string, tag: TagRecord, complaint: string): Child[] {
  const close = closeOf(text, tag);
  if (!close) throw new Error(complaint);
  const children: Child[] = [];
  let i = text.indexOf('<', tag.end);
  while (i >= 0 && i < close.at) {
    if (text.startsWith('<!--', i)) {
      i = text.indexOf('<', text.indexOf('-->', i) + 3);
      continue;
    }
    const child = readTag(text, i);
    const end = child && closeOf(text, child)?.end;
    if (!child || !end) throw new Error(complaint);
    children.push({ local: child.local, text: text.slice(child.start, end) });
    i = text.indexOf('<', end);
  }
  return children;
}

/** A font with some of its settings changed; `theme` gives it a theme colour. */
export function fontVariant(
  fontText: string,
  change: FontChange & { readonly theme?: number },
  prefix: string,
): string {
  const tag = readTag(fontText, 0);
  if (!tag) throw new Error('edit: a font that cannot be read');
  const children = childrenOf(fontText, tag, 'edit: a font setting that cannot be read');
  const p = withColon(prefix);
  let changed = false;

  const set = (local: string, attrs: string | null) => {
    const at = children.findIndex(child => child.local === local);
    if (attrs === null) {
      if (at >= 0) children.splice(at, 1);
      changed ||= at >= 0;
      return;
    }
    const child = { local, text: `<${p}${local}${attrs}/>` };
    if (at >= 0) {
      changed ||= children[at]!.text !== child.text;
      children[at] = child;
      return;
    }
    const place = placeInOrder(
      children.map(one => one.local),
      local,
      FONT_ORDER,
    );
    children.splice(place, 0, child);
    changed = true;
  };
  const flag = (local: string, on: boolean | undefined) => {
    if (on !== undefined) set(local, on ? '' : null);
  };

  flag('b', change.bold);
  flag('i', change.italic);
  flag('u', change.underline);
  if (change.color !== undefined) set('color', ` rgb="FF${change.color}"`);
  if (change.theme !== undefined) set('color', ` theme="${change.theme}"`);
  flag('strike', change.strike);
  if (change.vertAlign !== undefined) {
    set('vertAlign', change.vertAlign === 'baseline' ? null : ` val="${escapeAttr(change.vertAlign)}"`);
  }
  if (change.size !== undefined) set('sz', ` val="${numberText(change.size)}"`);
  if (change.name !== undefined) {
    set('name', ` val="${escapeAttr(change.name)}"`);
    // A font named on its own is no longer the theme's.
    set('scheme', null);
    const family = familyOf(change.name);
    if (family !== null) set('family', ` val="${family}"`);
  }

  if (!changed) return fontText;
  const start = opened(fontText.slice(tag.start, tag.end));
  if (children.length === 0) return `${start.slice(0, -1)}/>`;
  return `${start}${children.map(child => child.text).join('')}</${tag.name}>`;
}

const BORDER_ORDER = ['start', 'end', 'left', 'right', 'top', 'bottom', 'diagonal', 'vertical', 'horizontal'];

/** A border with some of its sides written anew. It is always written whole, as Excel writes it. */
export function borderVariant(borderText: string, sides: BorderChange, prefix: string): string {
  const tag = readTag(borderText, 0);
  if (!tag) throw new Error('edit: a border that cannot be read');
  const children = childrenOf(borderText, tag, 'edit: a border side that cannot be read');
  const p = withColon(prefix);
  const written = new Map(children.map(child => [child.local, child.text]));
  for (const side of ['left', 'right', 'top', 'bottom'] as const) {
    const line = sides[side];
    if (line === undefined) continue;
    const color = line?.color ? `rgb="FF${line.color}"` : 'indexed="64"';
    const text = line ? `<${p}${side} style="${escapeAttr(line.style)}"><${p}color ${color}/></${p}${side}>` : null;
    written.set(side, text ?? `<${p}${side}/>`);
  }
  for (const side of ['left', 'right', 'top', 'bottom', 'diagonal']) {
    if (!written.has(side)) written.set(side, `<${p}${side}/>`);
  }
  const known = BORDER_ORDER.map(side => written.get(side) ?? '').join('');
  const others = children.filter(child => !BORDER_ORDER.includes(child.local)).map(child => child.text);
  return `${opened(borderText.slice(tag.start, tag.end))}${known}${others.join('')}</${tag.name}>`;
}

const ALIGN_ORDER = [
  'horizontal',
  'vertical',
  'textRotation',
  'wrapText',
  'indent',
  'relativeIndent',
  'justifyLastLine',
  'shrinkToFit',
  'readingOrder',
];

/** A cell format's inner markup with its alignment changed. */
export function alignedInner(inner: string, align: AlignChange, prefix: string): string {
  const own = findTag(inner, 'alignment');
  const attrs = new Map(own?.attrs);
  const set = (name: string, value: string | number | boolean | undefined, usual: string | number | boolean) => {
    if (value === undefined) return;
    if (value === usual) attrs.delete(name);
    else attrs.set(name, value === true ? '1' : String(value));
  };
  set('horizontal', align.horizontal, 'general');
  set('vertical', align.vertical, 'bottom');
  set('indent', align.indent, 0);
  set('shrinkToFit', align.shrink, false);
  set('wrapText', align.wrap, false);
  set('textRotation', align.rotation, 0);

  const rest = own ? inner.slice(0, own.start) + inner.slice(endOf(inner, own)) : inner;
  if (attrs.size === 0) return rest;
  const rank = (name: string) => {
    const at = ALIGN_ORDER.indexOf(name);
    return at < 0 ? ALIGN_ORDER.length : at;
  };
  const ordered = [...attrs].sort(([a], [b]) => rank(a) - rank(b));
  return `<${withColon(prefix)}alignment${attrsMarkup(ordered)}/>${rest}`;
}

/** A cell format's inner markup with its lock marks changed. A locked cell whose formula shows needs none. */
export function protectedInner(inner: string, need: Pick<StyleNeed, 'locked' | 'hidden'>, prefix: string): string {
  const own = findTag(inner, 'protection');
  const was = (name: string) => own?.attrs.get(name);
  const locked = need.locked ?? !(was('locked') === '0' || was('locked') === 'false');
  const hidden = need.hidden ?? (was('hidden') === '1' || was('hidden') === 'true');
  const rest = own ? inner.slice(0, own.start) + inner.slice(endOf(inner, own)) : inner;
  if (locked && !hidden) return rest;
  const marks = `${locked ? '' : ' locked="0"'}${hidden ? ' hidden="1"' : ''}`;
  const at = findTag(rest, 'extLst')?.start ?? rest.length;
  return `${rest.slice(0, at)}<${withColon(prefix)}protection${marks}/>${rest.slice(at)}`;
}

// ---- A summary table's sheet ----

/** A summary table's sheet, written whole from the blank sheet made for it. */
export function summarySheet(blank: string, { ref, cols, rows }: SummaryLayout): string {
  const columns = cols.map(({ col, width }) => {
    return `<col min="${col}" max="${col}" width="${numberText(width)}" bestFit="1" customWidth="1"/>`;
  });
  const lines = rows.map(({ r, spans, descent, cells }) => {
    const tag = `<row r="${r}" spans="${spans}"${descent ? attrsMarkup([descent]) : ''}>`;
    return `${tag}${cells.map(cell => cellMarkup(cell.ref, cell.s, cell.value)).join('')}</row>`;
  });
  return blank
    .replace(/<dimension ref="[^"]*"\/>/, () => `<dimension ref="${ref}"/>`)
    .replace('<sheetData/>', () => `<cols>${columns.join('')}</cols><sheetData>${lines.join('')}</sheetData>`);
}

const PLAIN_XF: readonly Attribute[] = ['numFmtId', 'fontId', 'fillId', 'borderId', 'xfId'].map(name => [name, '0']);

/** The cell formats that a summary table's cells are given, in the order they are added to a stylesheet. */
export const PIVOT_XFS = [
  { look: 'button', xf: xfMarkup('xf', [...PLAIN_XF, ['pivotButton', '1']], '') },
  { look: 'label', xf: xfMarkup('xf', [...PLAIN_XF, ['applyAlignment', '1']], '<alignment horizontal="left"/>') },
  {
    look: 'inner',
    xf: xfMarkup('xf', [...PLAIN_XF, ['applyAlignment', '1']], '<alignment horizontal="left" indent="1"/>'),
  },
  { look: 'number', xf: xfMarkup('xf', [...PLAIN_XF, ['applyNumberFormat', '1']], '') },
] as const;

/** One row of a summary table's records. */
export const pivotRecord = (items: readonly string[]): string => `<r>${items.join('')}</r>`;
