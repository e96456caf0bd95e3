/** Whether a part would open at all: its tags nest and say nothing twice, no "&" stands bare, and every prefix is bound. */
import { readTag, rootTag } from './tags.ts';
import type { TagRecord } from './types.ts';

const REFERENCE = /&(?:amp|lt|gt|quot|apos|#\d+|#x[\da-fA-F]+);/y;

const LT = 0x3c;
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

const ATTRIBUTE = /([^\s=]+)\s*=\s*(?:"[^"]*"|'[^']*')/g;

/** Whether what a tag says of itself says something twice. */
export function saysTwice(attributes: string): boolean {
  // Nearly every tag says three things at most.
  const names: string[] = [];
  for (const [, name] of attributes.matchAll(ATTRIBUTE)) {
    if (names.includes(name!)) return true;
    names.push(name!);
  }
  return false;
}

/** Whether a tag of a part says something twice: no reader of XML opens it. */
export function hasTwice(text: string): boolean {
  // Tags are mostly alike, and most cells say nothing but where they stand.
  const known = new Set<string>();
  for (const [, attributes] of text.matchAll(/<[^\s<>/!?]+\s([^<>=]*=[^<>=]*=[^<>]*)/g)) {
    if (known.has(attributes!)) continue;
    if (saysTwice(attributes!)) return true;
    if (known.size < MOST_KNOWN) known.add(attributes!);
  }
  return false;
}

const MOST_KNOWN = 10_000;

/** A prefix that an element or attribute carries where nothing around it binds it; null for none. */
export function undeclaredPrefix(text: string): string | null {
  const root = rootTag(text);
  if (root === null) return null;
  const bound = new Set(['xml', 'xmlns', ...boundBy(root)]);
  /** The first tag inside the root that binds a prefix. */
  let binding = -1;
  for (let at = text.indexOf(':', root.start); at >= 0; at = text.indexOf(':', at + 1)) {
    let from = at;
    while (isWord(text.charCodeAt(from - 1))) from--;
    // Most colons stand in values and texts; a name follows "<" or a blank.
    const before = text.charCodeAt(from - 1);
    if (from === at || !(before === LT || before <= SPACE)) continue;
    const prefix = text.slice(from, at);
    if (binding < 0 && prefix === 'xmlns' && at > root.end) binding = text.lastIndexOf('<', at);
    if (bound.has(prefix)) continue;
    const tag = readTag(text, text.lastIndexOf('<', at));
    if (tag === null || at >= tag.end || !prefixesIn(tag).includes(prefix)) continue;
    if (binding < 0 && boundBy(tag).length > 0) binding = tag.start;
    // What the root leaves to others to bind stands in small lists, as a rule: only from there each tag is looked at.
    return binding < 0 ? prefix : undeclaredFrom(text, binding, bound);
  }
  return null;
}

const boundBy = ({ attrs }: TagRecord): readonly string[] =>
  [...attrs.keys()].flatMap(name => (name.startsWith('xmlns:') ? name.slice(6) : []));

const prefixesIn = ({ name, attrs }: TagRecord): readonly string[] =>
  [name, ...attrs.keys()].flatMap(one => (one.includes(':') ? one.slice(0, one.indexOf(':')) : []));

/** As `undeclaredPrefix`, from a tag on before which only the root bound prefixes. */
function undeclaredFrom(text: string, from: number, root: ReadonlySet<string>): string | null {
  const scopes: { readonly depth: number; readonly prefixes: readonly string[] }[] = [];
  /** How many of the open elements bind each prefix. */
  const inner = new Map<string, number>();
  const count = (prefixes: readonly string[] = [], by: 1 | -1): void => {
    for (const prefix of prefixes) inner.set(prefix, (inner.get(prefix) ?? 0) + by);
  };
  const isBound = (prefix: string): boolean => root.has(prefix) || (inner.get(prefix) ?? 0) > 0;
  let depth = 0;
  let colon = -1;
  for (let at = from, next = from; at >= 0; at = text.indexOf('<', next)) {
    next = at + 1;
    if (text.charCodeAt(next) === SLASH) {
      depth--;
      if (scopes.at(-1)?.depth === depth) count(scopes.pop()?.prefixes, -1);
      continue;
    }
    const skipped = SKIPPED.find(([open]) => text.startsWith(open, at));
    if (skipped !== undefined) {
      next = text.indexOf(skipped[1], at + skipped[0].length);
      if (next < 0) break;
      continue;
    }
    while (isWord(text.charCodeAt(next))) next++;
    const plain = plainTagEnd(text, next);
    if (colon < at) colon = text.indexOf(':', at);
    const tag = plain < 0 || (colon >= 0 && colon < plain) ? readTag(text, at) : null;
    const end = tag?.end ?? plain;
    if (end < 0) continue;
    const prefixes = tag === null ? [] : boundBy(tag);
    count(prefixes, 1);
    const unbound = tag && prefixesIn(tag).find(prefix => !isBound(prefix));
    if (unbound) return unbound;
    if (text.charCodeAt(end - 2) === SLASH) count(prefixes, -1);
    else {
      if (prefixes.length > 0) scopes.push({ depth, prefixes });
      depth++;
    }
    next = end;
  }
  return null;
}
