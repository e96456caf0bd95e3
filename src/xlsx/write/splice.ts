/**
 * How a part changes: a list of splices into the text as it was given, applied in one pass, every other character
 * copied. Beside it stand the small text rules that every writer shares: where an attribute's value lies, how text,
 * attributes and numbers are spelt in a part, and the orders in which Excel writes what the file format leaves open.
 */

import { applySplices as splicedInOrder } from '../read/parts.ts';
import { readable, speltAttr, speltContent } from '../read/spelling.ts';
import { readTag } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import type { Attribute, Splice } from './types.ts';

/**
 * Replaces the spans of `splices` in `text`. Splices at one place come out in the order they were gathered. `what`
 * names the kind of splice in the error thrown when two overlap.
 */
export function applySplices(text: string, splices: readonly Splice[], what: string): string {
  return spliced(text, splices, `edit: two ${what} splices overlap — refusing to write`);
}

/** Replaces the spans of `splices`. `overlap` is the whole sentence thrown when two overlap. */
export const spliced = (text: string, splices: readonly Splice[], overlap: string): string =>
  splicedInOrder(
    text,
    splices.toSorted((a, b) => a.at - b.at || a.end - b.end),
    overlap,
  );

// ---- Attributes in place ----

/** Where an attribute lies in its start tag. */
type AttributeSpan = {
  readonly name: string;
  /** The white space before its name. */
  readonly space: number;
  /** Its value, without the quotes. */
  readonly from: number;
  readonly to: number;
  /** Just past its closing quote. */
  readonly end: number;
};

const QUOTE = 0x22;
const APOSTROPHE = 0x27;
const EQUALS = 0x3d;

const isBlank = (code: number): boolean => code === 0x20 || (code >= 9 && code <= 13) || code === 0xa0;
/** Anything but white space, "/", ">", "=" and the quotes. */
const isName = (code: number): boolean =>
  code > 0x20 && code !== 0x2f && code !== 0x3e && code !== EQUALS && code !== QUOTE && code !== APOSTROPHE;

/** Every attribute of the start tag that begins at `at`. Quoted values are stepped over whole, never searched. */
export function attributeSpans(text: string, at: number, end: number): AttributeSpan[] {
  const spans: AttributeSpan[] = [];
  let i = at + afterName(text, at);
  while (i < end) {
    const space = i;
    while (isBlank(text.charCodeAt(i))) i++;
    const start = i;
    while (isName(text.charCodeAt(i))) i++;
    if (i === start) break;
    const name = text.slice(start, i);
    while (isBlank(text.charCodeAt(i))) i++;
    if (text.charCodeAt(i) !== EQUALS) break;
    i++;
    while (isBlank(text.charCodeAt(i))) i++;
    const quote = text.charCodeAt(i);
    if (quote !== QUOTE && quote !== APOSTROPHE) break;
    const to = text.indexOf(quote === QUOTE ? '"' : "'", i + 1);
    if (to < 0 || to >= end) break;
    spans.push({ name, space, from: i + 1, to, end: to + 1 });
    i = to + 1;
  }
  return spans;
}

function attributeSpan(text: string, at: number, end: number, name: string): AttributeSpan | null {
  return attributeSpans(text, at, end).find(span => span.name === name) ?? null;
}

/** The positions of an attribute's value in the start tag between `at` and `end`, or null when it has none. */
export function attrValueSpan(
  text: string,
  at: number,
  end: number,
  name: string,
): readonly [from: number, to: number] | null {
  const span = attributeSpan(text, at, end, name);
  return span === null ? null : [span.from, span.to];
}

/** The splice that gives an attribute of a tag another value; none where the tag has not that attribute. */
export function attrSplice(text: string, tag: TagRecord, name: string, value: string): readonly Splice[] {
  const span = attrValueSpan(text, tag.start, tag.end, name);
  return span === null ? [] : [{ at: span[0], end: span[1], insert: valueAt(text, span[0], value) }];
}

/** A value escaped for the place it goes to, whichever quotes stand round it there. */
export function valueAt(text: string, from: number, value: string): string {
  const escaped = attrValue(value);
  return text[from - 1] === "'" ? escaped.replaceAll("'", '&apos;') : escaped;
}

/**
 * A start tag's text with one attribute set, or taken away for null. A value is changed in place; a new attribute goes
 * just after the first of `after` that the tag has, else before the tag's end.
 */
export function tagWithAttr(tag: string, name: string, value: string | null, after: readonly string[]): string {
  const spans = attributeSpans(tag, 0, tag.length);
  const own = spans.find(span => span.name === name);
  if (own !== undefined) {
    if (value === null) return tag.slice(0, own.space) + tag.slice(own.end);
    return tag.slice(0, own.from) + valueAt(tag, own.from, value) + tag.slice(own.to);
  }
  if (value === null) return tag;
  let place = tagClose(tag);
  for (const before of after) {
    const span = spans.find(one => one.name === before);
    if (span !== undefined) {
      place = span.end;
      break;
    }
  }
  return tagWithNew(tag, place, name, value);
}

/** A start tag's text with a new attribute put at a place between two others. */
export function tagWithNew(tag: string, place: number, name: string, value: string): string {
  return `${tag.slice(0, place)} ${name}="${attrValue(value)}"${tag.slice(place)}`;
}

/** How many characters a start tag's "<" and name take. */
export function afterName(text: string, at = 0): number {
  let i = at + 1;
  while (isName(text.charCodeAt(i))) i++;
  return i - at;
}

/**
 * Where a start tag's last attribute ends: a new one goes there, and a space that some programs write before "/>" stays
 * where it is, so that the tag comes back when the new one is taken out.
 */
export function tagClose(tag: string): number {
  return tag.slice(0, tag.endsWith('/>') ? -2 : -1).trimEnd().length;
}

/** A start tag that closed on itself, left open: its "/>" and the white space before it become ">". */
export function opened(tag: string): string {
  return tag.endsWith('/>') ? `${tag.slice(0, -2).trimEnd()}>` : tag;
}

// ---- Text as a part holds it ----

/** Any text as the content of an element, which `unescapeX` reads back as it was. */
export const escapeText = (s: string): string => marked(speltContent(s));

/** Any text as the value of an attribute. In a list of attributes it stands as `speltAttr` has it. */
export const escapeAttr = (s: string): string => attrValue(speltAttr(s));

/**
 * A formula, or a name that formulas know, as the content of an element. Nothing in it is spelt otherwise, and quotes stay
 * as they are.
 */
export const encodeFormula = (s: string): string => marked(readable(s));

const marked = (s: string): string => (/[&<>]/.test(s) ? s.replace(/[&<>]/g, ch => UNITS.get(ch)!) : s);

const UNITS = new Map([
  ['&', '&amp;'],
  ['<', '&lt;'],
  ['>', '&gt;'],
  ['"', '&quot;'],
  ['\t', '&#9;'],
  ['\n', '&#10;'],
  ['\r', '&#13;'],
]);

/** An attribute's value as a file has it, to stand in double quotes. */
const attrValue = (s: string): string => readable(s).replace(/[&<>"\t\n\r]/g, ch => UNITS.get(ch)!);

/** Whether the element holding this text must ask for its white space to be kept. */
export function preserves(s: string): boolean {
  return /^\s|\s$|[\t\n\r]/.test(s);
}

/** The shortest decimal that reads back as the same double. */
export function numberText(n: number): string {
  if (!Number.isFinite(n)) throw new Error(`edit: ${n} is no number a part can hold`);
  return n === 0 ? '0' : String(n).replace('e', 'E');
}

/** An element holding a value's text; `name` carries the prefix of the element it replaces. */
export function valueTag(v: string, name = 'v'): string {
  if (v === '') return `<${name}/>`;
  return `<${name}${/^[ \t\n\r]|[ \t\n\r]$/.test(v) ? ' xml:space="preserve"' : ''}>${v}</${name}>`;
}

// ---- Cells, rows and areas ----

const OWN_TO_A_VALUE = new Set(['r', 's', 't', 'cm', 'vm']);

/** What a rewritten cell carries over from the cell it replaces: all that does not describe the old value. */
export function attrsCarried(cell: { readonly attrs: ReadonlyMap<string, string> } | null | undefined): Attribute[] {
  return cell ? [...cell.attrs].filter(([name]) => !OWN_TO_A_VALUE.has(name)) : [];
}

/** Whether a row's start tag says nothing but its number, so that the row may go once it holds no cells. */
export function plainRow(tag: string): boolean {
  const read = readTag(tag, 0);
  if (read === null) return false;
  return [...read.attrs.keys()].every(name => name === 'r' || name === 'spans' || /(?:^|:)dyDescent$/.test(name));
}

// ---- The orders Excel writes in ----

/** A row's attributes; one that is not named here ranks after all of them. */
export const ROW_ORDER: readonly string[] = [
  'r',
  'spans',
  's',
  'customFormat',
  'ht',
  'hidden',
  'customHeight',
  'outlineLevel',
  'collapsed',
  'thickTop',
  'thickBot',
  'ph',
];

/** A column element's attributes; one that is not named here is stepped over. */
export const COL_ORDER: readonly string[] = [
  'min',
  'max',
  'width',
  'style',
  'hidden',
  'bestFit',
  'customWidth',
  'phonetic',
  'outlineLevel',
  'collapsed',
];

/** A font's settings, by local name; one that is not named here is stepped over. */
export const FONT_ORDER: readonly string[] = [
  'b',
  'i',
  'strike',
  'condense',
  'extend',
  'outline',
  'shadow',
  'u',
  'vertAlign',
  'sz',
  'color',
  'name',
  'family',
  'charset',
  'scheme',
];

/** Where a new item goes among those present: before the first that the order places after it, else last. */
export function placeInOrder(present: readonly string[], name: string, order: readonly string[]): number {
  const rank = order.indexOf(name);
  if (rank < 0) return present.length;
  const next = present.findIndex(one => order.indexOf(one) > rank);
  return next < 0 ? present.length : next;
}

// ---- The stylesheet's small builders ----

/** What a cell format means: two with one signature are the same format, however their attributes are written. */
export function signature(attrs: Iterable<Attribute>, inner: string): string {
  const pairs = [...attrs].sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0));
  return `${pairs.map(([name, value]) => `${name}=${value}`).join('|')}#${inner}`;
}

/** An element written out from its attributes and its inner markup. */
export function xfMarkup(name: string, attrs: Iterable<Attribute>, inner: string): string {
  const start = `<${name}${attrsMarkup(attrs)}`;
  return inner === '' ? `${start}/>` : `${start}>${inner}</${name}>`;
}

/** Attributes as they follow an element's name: each after one space, in double quotes. */
export function attrsMarkup(attrs: Iterable<Attribute>): string {
  let markup = '';
  for (const [name, value] of attrs) markup += ` ${name}="${attrValue(value)}"`;
  return markup;
}

/** A fill of one RRGGBB colour, as Excel writes one picked from its palette; `prefix` with no colon. */
export function solidFill(color: string, prefix: string): string {
  const p = withColon(prefix);
  return (
    `<${p}fill><${p}patternFill patternType="solid"><${p}fgColor rgb="FF${color}"/>` +
    `<${p}bgColor indexed="64"/></${p}patternFill></${p}fill>`
  );
}

/** A namespace prefix as it stands before a name: "" for none, else with its colon. */
export function withColon(prefix: string): string {
  return prefix === '' ? '' : `${prefix}:`;
}

/** The prefix a qualified name is written with, without its colon; "" for none. */
export function prefixOf(name: string): string {
  const colon = name.indexOf(':');
  return colon < 0 ? '' : name.slice(0, colon);
}
