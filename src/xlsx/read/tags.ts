/**
 * Finds elements in markup that somebody else wrote and says where each start tag lies and what its attributes say.
 *
 * Nothing here builds a tree or writes markup. Quotes are respected, since a value may hold an unescaped `>`. Elements
 * are asked for by local name, whatever prefix the file binds; attributes by their name as written, so that `r:id`
 * stays apart from `id`.
 */
import type { Region, TagRecord } from './types.ts';

const LT = 0x3c;
const GT = 0x3e;
const SLASH = 0x2f;
const EQUALS = 0x3d;
const QUOTE = 0x22;
const APOSTROPHE = 0x27;

/** What an element's or attribute's name may hold. A name with any other character makes its tag unreadable. */
const NAME_CHAR = new Uint8Array(128);
for (const char of 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_.:-')
  NAME_CHAR[char.charCodeAt(0)] = 1;

const isName = (code: number): boolean => code < 128 && NAME_CHAR[code] === 1;
const isSpace = (code: number): boolean =>
  code === 0x20 || (code >= 9 && code <= 13) || (code >= 0xa0 && /\s/.test(String.fromCharCode(code)));

// ---- Decoding -------------------------------------------------------------------------------------------------------

const ENTITIES = new Map([
  ['lt', '<'],
  ['gt', '>'],
  ['amp', '&'],
  ['quot', '"'],
  ['apos', "'"],
]);

/** From so many letters on a text is decoded far faster one entity after another. */
const LONG = 1_000;

/** The five entities and numeric references, decoded once. What is none of them stays as written. */
export function decodeEntities(text: string): string {
  if (!text.includes('&')) return text;
  if (text.length > LONG && !text.includes('&#')) {
    // The ampersand comes last: what it begins then was written so.
    let plain = text;
    for (const [name, sign] of ENTITIES) if (name !== 'amp') plain = plain.replaceAll(`&${name};`, sign);
    return plain.replaceAll('&amp;', '&');
  }
  return text.replace(/&(?:#(\d+)|#x([\da-fA-F]+)|([a-z]+));/g, (written, decimal, hex, name) => {
    if (name !== undefined) return ENTITIES.get(name) ?? written;
    const code = decimal === undefined ? Number.parseInt(hex, 16) : Number(decimal);
    return code <= 0x10ffff ? String.fromCodePoint(code) : written;
  });
}

export const withLineFeeds = (raw: string): string => (raw.includes('\r') ? raw.replace(/\r\n?/g, '\n') : raw);

/** Element content as an XML processor sees it: a literal line end is a line feed, a written `&#13;` stays a CR. */
export const decodeText = (raw: string): string =>
  raw.includes('<![CDATA[')
    ? withLineFeeds(raw)
        .split(/(<!\[CDATA\[[\s\S]*?\]\]>)/)
        .map((piece, at) => (at % 2 === 1 ? piece.slice(9, -3) : decodeEntities(piece)))
        .join('')
    : decodeEntities(withLineFeeds(raw));

/** An attribute's value as an XML processor sees it: literal tabs and line ends are spaces, references survive. */
export const decodeAttribute = (raw: string): string =>
  decodeEntities(/[\t\r\n]/.test(raw) ? withLineFeeds(raw).replace(/[\t\n]/g, ' ') : raw);

/** Where the text that begins at a place ends, CDATA included: at the next tag, or at -1. */
export function textEnd(text: string, from: number): number {
  let at = text.indexOf('<', from);
  while (at >= 0 && text.startsWith('<![CDATA[', at)) {
    const close = text.indexOf(']]>', at);
    at = close < 0 ? -1 : text.indexOf('<', close);
  }
  return at;
}

// ---- One tag --------------------------------------------------------------------------------------------------------

export function localName(name: string): string {
  const colon = name.indexOf(':');
  return colon < 0 ? name : name.slice(colon + 1);
}

/** Where the name that starts at `at` ends, or `at` when no name starts there. */
function nameEnd(text: string, at: number): number {
  let end = at;
  while (isName(text.charCodeAt(end))) end++;
  return end;
}

/**
 * Walks from the end of a tag's name to just past its `>`, collecting the attributes when somebody wants them. Answers
 * −1 for a tag that does not read.
 */
function tagEnd(text: string, from: number, attrs: Map<string, string> | null): number {
  let at = from;
  for (;;) {
    let code = text.charCodeAt(at);
    while (isSpace(code)) code = text.charCodeAt(++at);
    if (code === GT) return at + 1;
    if (code === SLASH && text.charCodeAt(at + 1) === GT) return at + 2;

    const end = nameEnd(text, at);
    if (end === at) return -1;
    let value = end;
    while (isSpace(text.charCodeAt(value))) value++;
    if (text.charCodeAt(value) !== EQUALS) return -1;
    do value++;
    while (isSpace(text.charCodeAt(value)));
    const quote = text.charCodeAt(value);
    if (quote !== QUOTE && quote !== APOSTROPHE) return -1;
    const close = text.indexOf(quote === QUOTE ? '"' : "'", value + 1);
    if (close < 0) return -1;
    if (attrs !== null) attrs.set(text.slice(at, end), decodeAttribute(text.slice(value + 1, close)));
    at = close + 1;
  }
}

/** The start tag or empty-element tag at an offset, or null when there is none that reads. */
export function readTag(text: string, at: number): TagRecord | null {
  if (text.charCodeAt(at) !== LT) return null;
  const named = nameEnd(text, at + 1);
  if (named === at + 1) return null;
  const attrs = new Map<string, string>();
  const end = tagEnd(text, named, attrs);
  if (end < 0) return null;
  const name = text.slice(at + 1, named);
  return { name, local: localName(name), attrs, start: at, end, empty: text.charCodeAt(end - 2) === SLASH };
}

/** The tag of a part's outermost element. What programs write before it, as who they are, is passed over. */
export function rootTag(text: string): TagRecord | null {
  for (let at = text.indexOf('<'); at >= 0; at = text.indexOf('<', at + 1)) {
    const tag = readTag(text, at);
    if (tag !== null) return tag;
    if (text.startsWith('<!--', at)) at = text.indexOf('-->', at);
    if (at < 0) break;
  }
  return null;
}

// ---- Finding --------------------------------------------------------------------------------------------------------

/** Whether the name that lies in [from, to) has this local name. Nothing is cut out of the text: most tags are not wanted. */
function isLocal(text: string, from: number, to: number, local: string): boolean {
  const start = to - local.length;
  if (start < from || text.charCodeAt(start) !== local.charCodeAt(0) || !text.startsWith(local, start)) return false;
  return start === from || text.indexOf(':', from) === start - 1;
}

/** Whether a tag is asked for whose name lies in [from, to). */
type Wanted = (from: number, to: number) => boolean;

/** The first tag that is wanted and begins in [from, to). */
function nextTag(text: string, wanted: Wanted, from: number, to: number): TagRecord | null {
  let at = text.indexOf('<', from);
  while (at >= 0 && at < to) {
    const named = nameEnd(text, at + 1);
    if (named === at + 1) {
      const past = text.startsWith('<!--', at)
        ? pastMark(text, '-->', at + 4)
        : text.startsWith('<![CDATA[', at)
          ? pastMark(text, ']]>', at + 9)
          : at + 1;
      if (past < 0) return null;
      at = text.indexOf('<', past);
      continue;
    }
    let end = -1;
    if (wanted(at + 1, named)) {
      const tag = readTag(text, at);
      if (tag !== null) return tag;
    } else {
      end = tagEnd(text, named, null);
    }
    at = text.indexOf('<', end < 0 ? at + 1 : end);
  }
  return null;
}

const pastMark = (text: string, mark: string, from: number): number => {
  const at = text.indexOf(mark, from);
  return at < 0 ? -1 : at + mark.length;
};

/** Every tag of a local name that begins in [from, to), in document order; none inside comments and CDATA. */
export function findTags(text: string, local: string, from = 0, to = text.length): TagRecord[] {
  if (isAbsent(text, local, from, to)) return [];
  return tagsThat(text, (start, end) => isLocal(text, start, end, local), from, to);
}

export const findTag = (text: string, local: string, from = 0, to = text.length): TagRecord | null =>
  isAbsent(text, local, from, to) ? null : nextTag(text, (start, end) => isLocal(text, start, end, local), from, to);

/** A short stretch mostly lacks what is asked for, and tells so sooner by its letters than by its tags. */
const SHORT = 10_000;
/** The last tag that begins in a stretch may have its name past it. */
const LONGEST_NAME = 64;

const isAbsent = (text: string, local: string, from: number, to: number): boolean =>
  to - from < SHORT && !text.slice(from, to + LONGEST_NAME).includes(local);

const among = (text: string, locals: ReadonlySet<string>): Wanted => {
  const names = [...locals];
  return (start, end) => names.some(local => isLocal(text, start, end, local));
};

/** Every tag of any of these local names, in document order: one walk where several kinds are asked for. */
export const findTagsAmong = (text: string, locals: ReadonlySet<string>, from = 0, to = text.length): TagRecord[] =>
  tagsThat(text, among(text, locals), from, to);

/** As `findTagsAmong`, one after another, for lists so long that holding all their tags would cost more than reading them. */
export function* eachTagAmong(
  text: string,
  locals: ReadonlySet<string>,
  from = 0,
  to = text.length,
): Generator<TagRecord, undefined, undefined> {
  const wanted = among(text, locals);
  for (let tag = nextTag(text, wanted, from, to); tag !== null; tag = nextTag(text, wanted, tag.end, to)) yield tag;
}

/** As `findTagsAmong`, with how many of other names there are: of those, tens of thousands may stand there, and none is read. */
export function findAndCount<Name extends string>(
  text: string,
  locals: ReadonlySet<string>,
  counted: readonly Name[],
  from = 0,
): { readonly tags: TagRecord[]; readonly counts: Record<Name, number> } {
  const others = among(text, locals);
  const counts = Object.fromEntries(counted.map(name => [name, 0])) as Record<Name, number>;
  const wanted: Wanted = (start, end) => {
    for (const name of counted) {
      if (!isLocal(text, start, end, name)) continue;
      counts[name]++;
      return false;
    }
    return others(start, end);
  };
  return { tags: tagsThat(text, wanted, from, text.length), counts };
}

function tagsThat(text: string, wanted: Wanted, from: number, to: number): TagRecord[] {
  const found: TagRecord[] = [];
  for (let tag = nextTag(text, wanted, from, to); tag !== null; tag = nextTag(text, wanted, tag.end, to))
    found.push(tag);
  return found;
}

/** Where a text first stands in [from, to), or −1; nothing past `to` is searched. */
function indexWithin(text: string, mark: string, from: number, to: number): number {
  if (to >= text.length) return text.indexOf(mark, from);
  const at = text.slice(from, to).indexOf(mark);
  return at < 0 ? -1 : from + at;
}

/** Where the first close tag of exactly this name begins in [from, to), or `to` when there is none. */
export function closeOf(text: string, name: string, from: number, to = text.length): number {
  const mark = `</${name}`;
  for (let at = indexWithin(text, mark, from, to); at >= 0; at = indexWithin(text, mark, at + mark.length, to)) {
    const next = text.charCodeAt(at + mark.length);
    if (next === GT || isSpace(next)) return at;
  }
  return to;
}

/** The first element of a local name that begins in [from, to), with its content. */
export function region(text: string, local: string, from = 0, to = text.length): Region | null {
  const tag = findTag(text, local, from, to);
  return tag === null ? null : regionOf(text, tag, to);
}

/** Every element of a local name that begins in [from, to), each with its content. */
export function elements(text: string, local: string, from = 0, to = text.length): Region[] {
  // Elements before one close tag share it, so that a text full of unclosed ones is not searched again for each.
  let name = '';
  let close = -1;
  return findTags(text, local, from, to).map(tag => {
    if (tag.empty) return { tag, start: tag.end, end: tag.end };
    if (tag.name !== name || close < tag.end) {
      name = tag.name;
      close = closeOf(text, name, tag.end, Math.max(tag.end, to));
    }
    return { tag, start: tag.end, end: close };
  });
}

/**
 * The items of a list: elements of a local name, none of them inside another. Whoever reads each item's content so reads
 * no stretch twice, whatever a damaged file left unclosed.
 */
export function items(
  text: string,
  local: string,
  from = 0,
  to = text.length,
  most = Number.POSITIVE_INFINITY,
): Region[] {
  const found: Region[] = [];
  for (let tag = findTag(text, local, from, to); tag !== null && found.length < most; ) {
    const item = regionOf(text, tag, to);
    found.push(item);
    tag = findTag(text, local, item.end, to);
  }
  return found;
}

/** The elements that stand in [from, to) itself, none of those inside them; what is inside is not even walked over. */
export function children(text: string, from = 0, to = text.length): Region[] {
  const found: Region[] = [];
  for (let at = text.indexOf('<', from); at >= 0 && at < to; ) {
    const tag = readTag(text, at);
    let past = at + 1;
    if (tag !== null) {
      const child = regionOf(text, tag, to);
      found.push(child);
      past = child.end;
    } else if (text.startsWith('<!--', at)) past = pastMark(text, '-->', at + 4);
    else if (text.startsWith('<![CDATA[', at)) past = pastMark(text, ']]>', at + 9);
    if (past < 0) break;
    at = text.indexOf('<', past);
  }
  return found;
}

/** A tag's element: its content ends at its first close tag, or at `to` when there is none. */
export const regionOf = (text: string, tag: TagRecord, to = text.length): Region => ({
  tag,
  start: tag.end,
  end: tag.empty ? tag.end : closeOf(text, tag.name, tag.end, Math.max(tag.end, to)),
});

// ---- Attributes -----------------------------------------------------------------------------------------------------

/** The value of the attribute written exactly so, prefix included. */
export const attr = (tag: TagRecord | null, name: string): string | null => tag?.attrs.get(name) ?? null;

/** The value of the first attribute of a local name that carries a prefix, whichever: a relationship id, say. */
export function prefixedAttr(tag: TagRecord, local: string): string | null {
  for (const [name, value] of tag.attrs) if (name.endsWith(`:${local}`)) return value;
  return null;
}

/** An attribute or text as a number; null when it is missing, empty or none. */
export function numberIn(text: string | null | undefined): number | null {
  if (text === null || text === undefined || text.trim() === '') return null;
  const value = Number(text);
  return Number.isFinite(value) ? value : null;
}

export const numberAttr = (tag: TagRecord | null, name: string): number | null => numberIn(attr(tag, name));

/** True only for "1" and "true". */
export const flagAttr = (tag: TagRecord | null, name: string): boolean => isTrue(attr(tag, name));

export const isTrue = (value: string | null): boolean => value === '1' || value === 'true';

/** False only for "0" and "false"; a missing flag is on. */
export const isOn = (value: string | null): boolean => value !== '0' && value !== 'false';
