/**
 * The text and the rich runs of any string item: a shared string, an inline string, a note. The shared strings part is
 * only read; new text goes into cells as inline strings.
 */
import { MAX_TEXT } from '../numbers/typing.ts';
import { decodeWords } from './spelling.ts';
import { attr, closeOf, findTag, isTrue, items, numberAttr, readTag, regionOf } from './tags.ts';
import type { FileColour, Region, RichRun, SharedRuns, SharedStrings, TagRecord } from './types.ts';

/** The most signs that one letter is written with. */
const WIDEST = 16;

/**
 * The text of every `t` between two offsets; a phonetic guide is no part of what a cell shows. With `most` no more is read
 * than so many letters take, which may come to a few more.
 */
export function textIn(text: string, from: number, to: number, most = Number.POSITIVE_INFINITY): string {
  let joined = '';
  let at = text.indexOf('<', from);
  while (at >= 0 && at < to && joined.length < most) {
    const tag = readTag(text, at);
    if (tag === null) {
      at = text.indexOf('<', at + 1);
      continue;
    }
    let next = tag.end;
    if (!tag.empty && (tag.local === 't' || tag.local === 'rPh')) {
      const end = closeOf(text, tag.name, tag.end, to);
      const read = Math.min(end, tag.end + WIDEST * (most - joined.length));
      if (tag.local === 't') joined += decodeWords(text.slice(tag.end, read));
      next = end;
    }
    at = text.indexOf('<', next);
  }
  return joined;
}

/**
 * Other programs write texts longer than a cell, a note or a shape holds. Of those no more is shown: a page that is handed
 * millions of letters stands still.
 */
export const cutText = (text: string): string => (text.length > MAX_TEXT ? text.slice(0, MAX_TEXT) : text);

/** The runs between two offsets, each of at least a letter. */
export const runsIn = (text: string, from: number, to: number): RichRun[] =>
  items(text, 'r', from, to, MAX_TEXT)
    .filter(({ tag }) => !tag.empty)
    .map(run => runOf(text, run));

function runOf(text: string, { start, end }: Region): RichRun {
  const words = textIn(text, start, end);
  const properties = findTag(text, 'rPr', start, end);
  if (properties === null) return { text: words, inherits: true };
  if (properties.empty) return { text: words, inherits: false };
  const own = regionOf(text, properties, end);
  const child = (local: string): TagRecord | null => findTag(text, local, own.start, own.end);
  const underline = child('u');
  const raised = attr(child('vertAlign'), 'val');
  return {
    text: words,
    inherits: false,
    bold: isOnTag(child('b')),
    italic: isOnTag(child('i')),
    strike: isOnTag(child('strike')),
    underline: underline === null ? null : (attr(underline, 'val') ?? 'single'),
    size: numberAttr(child('sz'), 'val') || null,
    font: attr(child('rFont'), 'val'),
    color: colourOf(child('color'), false),
    ...(raised !== null && raised !== 'baseline' && { vertAlign: raised }),
  };
}

/** A font's switch: on when it is there and does not say otherwise. */
export const isOnTag = (tag: TagRecord | null): boolean => tag !== null && isTrue(attr(tag, 'val') ?? '1');

/** A colour element's attributes, only those present; null when it has none. */
export function colourOf(tag: TagRecord | null, withAuto = true): FileColour | null {
  if (tag === null) return null;
  const colour: { rgb?: string; theme?: number; indexed?: number; tint?: number; auto?: number } = {};
  const rgb = attr(tag, 'rgb');
  if (rgb !== null) colour.rgb = rgb;
  for (const name of ['theme', 'indexed', 'tint'] as const) {
    const value = numberAttr(tag, name);
    if (value !== null) colour[name] = value;
  }
  const auto = attr(tag, 'auto');
  if (withAuto && auto !== null) colour.auto = isTrue(auto) ? 1 : 0;
  return Object.keys(colour).length === 0 ? null : colour;
}

/**
 * The shared strings part gone through once, its items found under the prefix that its list carries. A workbook has a hundred
 * thousand of them and shows a few: each is made a text when somebody asks for it, and kept.
 */
export function readSharedStrings(text: string): SharedStrings {
  const list = findTag(text, 'sst');
  const prefix = list?.name.slice(0, -3) ?? '';
  const open = `<${prefix}si`;
  const close = `</${prefix}si>`;
  const plain = `${open}><${prefix}t>`;
  const plainClose = `</${prefix}t>${close}`;
  // Some programs write plain texts in stretches too.
  const look = new RegExp(`<${prefix}rPr[\\s/>]`);

  let places = new Uint32Array(1024);
  let count = 0;
  const rich = new Map<number, Region>();
  const stopOf = (tag: TagRecord): number => {
    const end = tag.empty ? tag.end : text.indexOf(close, tag.end);
    return end < 0 ? text.length : end;
  };

  for (let at = text.indexOf(open); at >= 0; at = text.indexOf(open, at)) {
    if (count === places.length) places = new Uint32Array(places.buffer.transfer(2 * places.byteLength));
    // By far the most items are one plain text with nothing around it.
    if (text.startsWith(plain, at)) {
      const end = text.indexOf('<', at + plain.length);
      if (text.startsWith(plainClose, end)) {
        places[count++] = at;
        at = end + plainClose.length;
        continue;
      }
    }
    const tag = /[\s/>]/.test(text.charAt(at + open.length)) ? readTag(text, at) : null;
    if (tag === null) {
      at += open.length;
      continue;
    }
    const stop = stopOf(tag);
    if (look.test(text.slice(tag.end, stop))) rich.set(count, { tag, start: tag.end, end: stop });
    places[count++] = at;
    at = stop;
  }

  const itemAt = (at: number): string => {
    if (text.startsWith(plain, at)) {
      const end = text.indexOf('<', at + plain.length);
      if (text.startsWith(plainClose, end)) return decodeWords(text.slice(at + plain.length, end));
    }
    const tag = readTag(text, at) as TagRecord;
    return textIn(text, tag.end, stopOf(tag));
  };
  const known = new Array<string | undefined>(count);
  return {
    count,
    text: index => {
      const at = index < count ? places[index] : undefined;
      return at === undefined ? undefined : (known[index] ??= itemAt(at));
    },
    runs: new Runs(text, rich),
  };
}

/** The formatting inside shared texts, read when somebody asks for that text: one may have thousands of stretches. */
class Runs implements SharedRuns {
  readonly #text: string;
  readonly #places: ReadonlyMap<number, Region>;
  readonly #known = new Map<number, readonly RichRun[]>();

  constructor(text: string, places: ReadonlyMap<number, Region>) {
    this.#text = text;
    this.#places = places;
  }

  get size(): number {
    return this.#places.size;
  }

  has(index: number): boolean {
    return this.#places.has(index);
  }

  get(index: number): readonly RichRun[] | undefined {
    const place = this.#places.get(index);
    if (place === undefined) return undefined;
    let runs = this.#known.get(index);
    if (runs === undefined) this.#known.set(index, (runs = runsIn(this.#text, place.start, place.end)));
    return runs;
  }

  markup(index: number): string | undefined {
    const place = this.#places.get(index);
    return place && this.#text.slice(place.start, place.end);
  }

  fonts(most: number): ReadonlySet<string> {
    const fonts = new Set<string>();
    for (const { start, end } of this.#places.values()) {
      for (let tag = findTag(this.#text, 'rFont', start, end); tag !== null && fonts.size < most; ) {
        const name = attr(tag, 'val');
        if (name) fonts.add(name);
        tag = findTag(this.#text, 'rFont', tag.end, end);
      }
    }
    return fonts;
  }
}
