/**
 * The package's two kinds of lists: what a part relates to, and what each part is. Members go in and out as the list is
 * written, be it with a prefix, closed in itself, or without what Excel always has in it; every other byte of it stays.
 */

import { highest } from '../read/lists.ts';
import { attr, findTag, findTags } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { entryName, extensionOf } from '../read/workbook.ts';
import { closeOf, endOf } from './elements.ts';
import { attrsMarkup, opened, prefixOf, spliced, withColon } from './splice.ts';
import type { Attribute, NewRelationship, Splice, TypesChange } from './types.ts';

type NewMember = {
  readonly name: string;
  readonly attributes: readonly Attribute[];
  /** Where it goes in an open list; after all others where nothing is said. */
  readonly at?: number | undefined;
};

function withMembers(text: string, root: string, gone: readonly TagRecord[], made: readonly NewMember[]): string {
  const list = findTag(text, root);
  const close = list && closeOf(text, list);
  if (!list || !close) throw new Error(`packagelists: a list without its <${root}>`);
  const prefix = withColon(prefixOf(list.name));
  const markup = ({ name, attributes }: NewMember): string => `<${prefix}${name}${attrsMarkup(attributes)}/>`;
  if (list.empty) {
    if (made.length === 0) return text;
    const tag = opened(text.slice(list.start, list.end));
    return `${text.slice(0, list.start)}${tag}${made.map(markup).join('')}</${list.name}>${text.slice(list.end)}`;
  }
  const splices: Splice[] = gone.map(tag => ({ at: tag.start, end: endOf(text, tag), insert: '' }));
  for (const member of made) {
    const at = member.at ?? close.at;
    splices.push({ at, end: at, insert: markup(member) });
  }
  return spliced(text, splices, `packagelists: two changes of <${root}> overlap`);
}

// ---- Relationships --------------------------------------------------------------------------------------------------

/** The text of a relationships part with nothing in it. */
export const NO_RELATIONSHIPS =
  '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n' +
  '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"></Relationships>';

const NONE: ReadonlySet<string> = new Set();

/** Relationships without those of some ids, and with others after the rest. */
export function withRelationships(
  text: string,
  made: readonly NewRelationship[],
  gone: ReadonlySet<string> = NONE,
): string {
  const went = gone.size === 0 ? [] : findTags(text, 'Relationship').filter(tag => gone.has(attr(tag, 'Id') ?? ''));
  const members = made.map(({ id, type, target, isExternal }): NewMember => {
    const attributes: Attribute[] = [
      ['Id', id],
      ['Type', type],
      ['Target', target],
    ];
    if (isExternal) attributes.push(['TargetMode', 'External']);
    return { name: 'Relationship', attributes };
  });
  return withMembers(text, 'Relationships', went, members);
}

/** The list of relationships with nothing in it. */
export const withoutMembers = (text: string): string =>
  withMembers(text, 'Relationships', findTags(text, 'Relationship'), []);

/** Null for a list of relationships that has none, whose part goes. */
export const unlessEmpty = (text: string): string | null => (findTag(text, 'Relationship') === null ? null : text);

/** The number after the highest "rId…" of a list of relationships, and after `lost`. */
export function nextRelationship(text: string, lost = 0): number {
  const numbers = findTags(text, 'Relationship').map(tag => Number(/^rId(\d+)$/.exec(attr(tag, 'Id') ?? '')?.[1] ?? 0));
  return numbers.reduce((most, one) => Math.max(most, one), lost) + 1;
}

/**
 * The highest "rId…" that a part names and its list has not. Some programs leave one behind that leads nowhere, as that of a
 * printer's settings: a new relationship of that name would become theirs.
 */
export function highestLost(part: string, list: string): number {
  const known = new Set(findTags(list, 'Relationship').map(tag => attr(tag, 'Id')));
  const named = Array.from(part.matchAll(/=["'](rId(\d{1,9}))["']/g));
  return highest(named.flatMap(([, id, number]) => (known.has(id!) ? [] : Number(number))));
}

// ---- Content types --------------------------------------------------------------------------------------------------

/** Whether a part is a list of relationships. */
export const isRelationships = (part: string): boolean => /(?:^|\/)_rels\/[^/]*\.rels$/i.test(part);

const RELS_TYPE = 'application/vnd.openxmlformats-package.relationships+xml';

/**
 * The text of `[Content_Types].xml` with a change made. A kind of file that is declared already stays as it is, and one is
 * never taken away: it stands for parts still to come. Where a file declares it as something else, the part is named itself.
 */
export function typesWith(text: string, { byExtension = [], overrides = [], gone = [] }: TypesChange): string {
  const declared = findTags(text, 'Default');
  const named = new Map(findTags(text, 'Override').map(tag => [partOf(tag), tag] as const));
  const members: NewMember[] = [];
  const own = [...overrides];

  const known = new Map(declared.map(tag => [(attr(tag, 'Extension') ?? '').toLowerCase(), attr(tag, 'ContentType')]));
  const fresh = new Map<string, string>();
  for (const { part, type } of byExtension) {
    const extension = extensionOf(part).toLowerCase();
    const is = known.get(extension) ?? fresh.get(extension);
    if (is === undefined) fresh.set(extension, type);
    else if (is?.toLowerCase() !== type.toLowerCase()) own.push({ part, type });
  }
  const last = declared.at(-1);
  // In their order: several that go in at one place come out as they were gathered.
  for (const [extension, type] of [...fresh].sort(([a], [b]) => (a < b ? -1 : 1))) {
    const next = declared.find(tag => (attr(tag, 'Extension') ?? '').toLowerCase() > extension);
    members.push({
      name: 'Default',
      attributes: [
        ['Extension', extension],
        ['ContentType', type],
      ],
      at: next?.start ?? (last ? endOf(text, last) : findTag(text, 'Types')?.end),
    });
  }

  const went = new Set(gone.map(part => part.toLowerCase()));
  // The document's own descriptions come last.
  const documents = [...named].find(([part]) => part.startsWith('docprops/'))?.[1].start;
  const placeOf = (before: string | null | undefined): number | undefined =>
    before === null ? undefined : (named.get(before?.toLowerCase() ?? '')?.start ?? documents);
  for (const [key, { part, type, before }] of new Map(own.map(one => [one.part.toLowerCase(), one]))) {
    const tag = named.get(key);
    if (tag && attr(tag, 'ContentType') === type) {
      went.delete(key);
      continue;
    }
    if (tag) went.add(key);
    members.push({
      name: 'Override',
      attributes: [
        ['PartName', `/${part}`],
        ['ContentType', type],
      ],
      at: tag?.start ?? placeOf(before),
    });
  }
  const cuts = [...named].flatMap(([part, tag]) => (went.has(part) ? [tag] : []));
  return withMembers(text, 'Types', cuts, members);
}

const partOf = (tag: TagRecord): string => entryName(attr(tag, 'PartName')).toLowerCase();

/** The content types saying what lists of relationships are: some files say it of each by its name, and of no new one. */
export const withRelationshipsTyped = (text: string, part: string): string =>
  typesWith(text, { byExtension: [{ part, type: RELS_TYPE }] });
