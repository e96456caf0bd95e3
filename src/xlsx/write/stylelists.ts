/**
 * A stylesheet's lists: its cell formats, fonts, fills, borders and styles, each only ever added to. What a text has is read
 * once; what a replay adds is kept apart from it.
 */
import { counted } from '../numbers/drawnumber.ts';
import { MOST_LISTED } from '../read/styles.ts';
import { findTag, findTags, readTag } from '../read/tags.ts';
import type { Region, TagRecord } from '../read/types.ts';
import { closeOf, endOf } from './elements.ts';
import { ChangeRefused } from './refused.ts';
import { attrSplice, prefixOf, signature, withColon, xfMarkup } from './splice.ts';
import { fontVariant } from './styleparts.ts';
import type { Splice } from './types.ts';

export const NO_LIST =
  'This workbook lacks a part of its list of formats, so no cell can be given another here. Excel may repair it: open the workbook there, save it, and open it here again.';

/** What is added past the last that is read would not be there to whoever opens the workbook here. */
const fullList = (list: string): string =>
  `This workbook lists as many ${LISTED.get(list) ?? 'styles'} as this app reads (${counted(MOST_LISTED)}), so no cell can be given a new one. Nothing has been changed.`;

const LISTED: ReadonlyMap<string, string> = new Map([
  ['fonts', 'fonts'],
  ['fills', 'fills'],
  ['borders', 'borders'],
]);

type StyleItem = { readonly start: number; readonly end: number; readonly text: string };

type StyleList = {
  readonly tag: TagRecord;
  /** The offset of the list's end tag. */
  readonly close: number;
  readonly items: readonly StyleItem[];
};

/** The first list of that name with its items as written; null when it is missing, closes on itself or never closes. */
function listOf(text: string, local: string, item: string): StyleList | null {
  const tag = findTag(text, local);
  const close = tag && !tag.empty ? closeOf(text, tag) : null;
  if (!tag || !close) return null;
  const items = findTags(text, item, tag.end, close.at).map(found => {
    const end = endOf(text, found);
    return { start: found.start, end, text: text.slice(found.start, end) };
  });
  return { tag, close: close.at, items };
}

type FormatItem = Region & {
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
  readonly styles: KnownItems | null;
};

type KnownItems = StyleList & {
  /** The place of the first item with each text. */
  readonly places: ReadonlyMap<string, number>;
  /** The places past its end that formats name. */
  readonly missing: ReadonlySet<number>;
};

/** The stylesheet of the last replay: the open workbook's, until another is opened. */
let lastRead: Stylesheet | null = null;

export function stylesheetOf(text: string): Stylesheet {
  if (lastRead?.text === text) return lastRead;
  const formats = cellXfsOf(text);
  if (!formats) throw new ChangeRefused(NO_LIST);
  lastRead = {
    text,
    formats,
    marks: firstPlaces(formats.items.map(({ tag, inner }) => signature(tag.attrs, inner))),
    codes: findTags(text, 'numFmt').map(tag => Number(tag.attrs.get('numFmtId'))),
    fonts: knownItems(text, 'fonts', 'font', 'fontId'),
    fills: knownItems(text, 'fills', 'fill', 'fillId'),
    borders: knownItems(text, 'borders', 'border', 'borderId'),
    styleFormats: knownItems(text, 'cellStyleXfs', 'xf', 'xfId'),
    styles: knownItems(text, 'cellStyles', 'cellStyle'),
  };
  return lastRead;
}

/** `name` is what formats name its items by. */
function knownItems(text: string, local: string, item: string, name?: string): KnownItems | null {
  const list = listOf(text, local, item);
  if (list === null || list.items.length === 0) return null;
  const named = name === undefined ? [] : findTags(text, 'xf').map(({ attrs }) => Number(attrs.get(name) ?? 0));
  const missing = new Set(named.filter(place => place >= list.items.length));
  return { ...list, places: firstPlaces(list.items.map(one => one.text)), missing };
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
    const known = this.list.places.get(text) ?? this.#newPlaces.get(text);
    if (known !== undefined) return known;
    const place = this.put(text);
    this.#newPlaces.set(text, place);
    return place;
  }

  /** Puts an item at the end, past those that formats name though there are none: they go on as the first. */
  put(text: string): number {
    while (this.list.missing.has(this.length)) this.added.push(this.at(0)!);
    if (this.length >= MOST_LISTED) throw new ChangeRefused(fullList(this.list.tag.local));
    return this.added.push(text) + this.list.items.length - 1;
  }

  /** The place of an item changed: its own where the change changes nothing. */
  variant(index: number, change: (text: string) => string): number {
    const own = this.at(index);
    const old = own ?? this.at(0) ?? '';
    const now = change(old);
    return own !== null && now === old ? index : this.placeOf(now);
  }
}

/** The format of the cell style that every other begins as. */
const NORMAL = ['numFmtId', 'fontId', 'fillId', 'borderId'].map(name => [name, '0'] as const);

type HyperlinkStyle = { readonly fontId: number; readonly xfId: number };

export type OpenSheet = {
  readonly prefix: string;
  readonly fonts: Items | null;
  readonly fills: Items | null;
  readonly borders: Items | null;
  /** The Hyperlink cell style, made the first time it is asked for. */
  readonly hyperlink: () => HyperlinkStyle;
  readonly splices: () => Splice[];
};

export function openSheet(read: Stylesheet): OpenSheet {
  const { text } = read;
  const prefix = prefixOf(findTag(text, 'styleSheet')?.name ?? '');
  const p = withColon(prefix);
  const added = (list: KnownItems | null) => list && new Items(list);
  const fonts = added(read.fonts);
  const fills = added(read.fills);
  const borders = added(read.borders);
  const styleFormats = added(read.styleFormats);
  const { styles } = read;
  const placed: Splice[] = [];
  let made: HyperlinkStyle | null = null;

  function makeHyperlink(): HyperlinkStyle {
    if (!fonts) throw new ChangeRefused(NO_LIST);
    const tags = styles ? findTags(text, 'cellStyle', styles.tag.end, styles.close) : [];
    const own = tags.find(tag => tag.attrs.get('builtinId') === '8');
    if (own) {
      const xfId = Number(own.attrs.get('xfId') ?? 0) || 0;
      const format = styleFormats?.at(xfId) ?? null;
      if (format === null) throw new ChangeRefused(NO_LIST);
      return { xfId, fontId: Number(readTag(format, 0)?.attrs.get('fontId') ?? 0) || 0 };
    }
    const fontId = fonts.variant(0, font => fontVariant(font, { underline: true, theme: 10 }, prefix));
    const normal = styleFormats?.at(0) ?? xfMarkup(`${p}xf`, NORMAL, '');
    const first = readTag(normal, 0)!;
    const attrs = new Map(first.attrs).set('fontId', String(fontId));
    for (const name of ['NumberFormat', 'Fill', 'Border', 'Alignment', 'Protection']) attrs.set(`apply${name}`, '0');
    const format = xfMarkup(first.name, attrs, '');
    // A style of its own, even where an unnamed one reads the same.
    const xfId = styleFormats?.put(format) ?? 1;
    if (!styleFormats) placed.push(newList('cellStyleXfs', read.formats.tag.start, [normal, format]));

    const style = `<${p}cellStyle name="Hyperlink" xfId="${xfId}" builtinId="8"/>`;
    if (styles) {
      const next = tags.find(tag => (tag.attrs.get('name') ?? '').toLowerCase() > 'hyperlink');
      const at = next?.start ?? styles.close;
      placed.push({ at, end: at, insert: style }, ...attrSplice(text, styles.tag, 'count', String(tags.length + 1)));
    } else {
      const usual = `<${p}cellStyle name="Normal" xfId="0" builtinId="0"/>`;
      placed.push(newList('cellStyles', endOf(text, read.formats.tag), [style, usual]));
    }
    return { fontId, xfId };
  }

  /** A list that the stylesheet lacks, which many programs leave out, or has with nothing in it. */
  function newList(local: string, at: number, items: readonly string[]): Splice {
    const own = findTag(text, local);
    const close = own && closeOf(text, own);
    if (own && !close) throw new ChangeRefused(NO_LIST);
    const insert = `<${p}${local} count="${items.length}">${items.join('')}</${p}${local}>`;
    return { at: own?.start ?? at, end: close?.end ?? at, insert };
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

export function listSplices(
  text: string,
  tag: TagRecord,
  close: number,
  had: number,
  added: readonly string[],
): readonly Splice[] {
  if (added.length === 0) return [];
  return [
    ...attrSplice(text, tag, 'count', String(had + added.length)),
    { at: close, end: close, insert: added.join('') },
  ];
}

export function codeSplices(text: string, codes: readonly string[], prefix: string): readonly Splice[] {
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
  if (!root || root.empty) throw new ChangeRefused(NO_LIST);
  return [{ at: root.end, end: root.end, insert }];
}
