/**
 * Names of other namespaces, as they have to be written at a place of somebody's part. A file may bind any prefix to a
 * namespace, on the root, on each element that carries one, or nowhere yet: whoever writes such a name asks here which it
 * is there, and takes along the declaration that the place lacks.
 */
import type { TagRecord } from '../read/types.ts';
import { RELS_NS } from '../read/workbook.ts';
import { tagWithAttr } from './splice.ts';
import type { Attribute } from './types.ts';

/** The start tags that an element stands in, or is to stand in, the outermost first. */
export type Around = readonly (TagRecord | null)[];

const STRICT = 'http://purl.oclc.org/ooxml/';
const STRICT_RELS_NS = `${STRICT}officeDocument/relationships`;
const COMPATIBILITY = 'http://schemas.openxmlformats.org/markup-compatibility/2006';

/** The prefix that names a namespace there; null where none does, or where another tag took it for something else. */
export function prefixAt(around: Around, uri: string): string | null {
  const taken = new Set<string>();
  for (const tag of around.toReversed()) {
    for (const [name, value] of tag?.attrs ?? []) {
      if (!name.startsWith('xmlns:')) continue;
      const prefix = name.slice(6);
      if (value === uri && !taken.has(prefix)) return prefix;
      taken.add(prefix);
    }
  }
  return null;
}

/** Whether a part is written in the strict edition of the file format, which has namespaces of its own. */
export const isStrict = (root: TagRecord | null): boolean =>
  [...(root?.attrs ?? [])].some(([name, value]) => name.startsWith('xmlns') && value.startsWith(STRICT));

/** The kind of a relationship of a part with such a root, by how its type ends: each edition has types of its own. */
export const relationshipType = (root: TagRecord | null, end: string): string =>
  `${isStrict(root) ? STRICT_RELS_NS : RELS_NS}/${end}`;

/** What names a relationship in an element that stands there: its id, after the prefix's declaration where that is missing. */
export function relationshipId(around: Around, id: string): readonly Attribute[] {
  const uri = isStrict(around[0] ?? null) ? STRICT_RELS_NS : RELS_NS;
  const prefix = prefixAt(around, uri);
  if (prefix !== null) return [[`${prefix}:id`, id]];
  return [
    ['xmlns:r', uri],
    ['r:id', id],
  ];
}

const ignoredBy = (root: TagRecord | null): readonly string[] =>
  (root?.attrs.get(`${prefixAt([root], COMPATIBILITY)}:Ignorable`) ?? '').split(/\s+/).filter(Boolean);

/** Whether a part says of a prefix that readers who do not know it may pass over it: without that they refuse what it names. */
export const isIgnorable = (root: TagRecord | null, prefix: string): boolean => ignoredBy(root).includes(prefix);

/** The part with a prefix that its root binds to a namespace and says so of. */
export function withIgnorable(text: string, root: TagRecord, prefix: string, uri: string): string {
  const isBound = root.attrs.has(`xmlns:${prefix}`);
  if (isBound && isIgnorable(root, prefix)) return text;
  const compatibility = prefixAt([root], COMPATIBILITY);
  let tag = text.slice(root.start, root.end);
  if (compatibility === null) tag = tagWithAttr(tag, 'xmlns:mc', COMPATIBILITY, []);
  tag = tagWithAttr(tag, `${compatibility ?? 'mc'}:Ignorable`, [...ignoredBy(root), prefix].join(' '), []);
  if (!isBound) tag = tagWithAttr(tag, `xmlns:${prefix}`, uri, []);
  return text.slice(0, root.start) + tag + text.slice(root.end);
}
