/**
 * The package's list of what its parts are, for parts made or taken away: each declaration stands where Excel keeps it,
 * and every other byte of the list stays.
 */
import { attr, findTag, findTags } from '../read/tags.ts';
import type { Splice } from '../read/types.ts';
import { closeOf, endOf } from '../write/elements.ts';
import { applySplices, attrsMarkup, prefixOf, withColon } from '../write/splice.ts';
import type { TypesChange } from './types.ts';

/**
 * The text of `[Content_Types].xml` with a change made. A kind of file that is declared already stays as it is, and one
 * is never taken away: it stands for parts still to come.
 */
export function typesWith(text: string, { defaults = [], overrides = [], gone = [] }: TypesChange): string {
  const list = findTag(text, 'Types');
  const close = list && closeOf(text, list);
  if (!list || !close || list.empty) throw new Error('contenttypes: a package with no content types');
  const prefix = withColon(prefixOf(list.name));
  const declared = findTags(text, 'Default', list.end, close.at);
  const parts = findTags(text, 'Override', list.end, close.at);
  const splices: Splice[] = [];

  const went = new Set(gone);
  for (const tag of parts) {
    if (went.has((attr(tag, 'PartName') ?? '').replace(/^\//, ''))) {
      splices.push({ at: tag.start, end: endOf(text, tag), insert: '' });
    }
  }

  const extensionOf = (tag: (typeof declared)[number]): string => (attr(tag, 'Extension') ?? '').toLowerCase();
  const known = new Set(declared.map(extensionOf));
  // In their order: several that go in at one place come out as they were gathered.
  for (const { ext, type } of defaults.toSorted((a, b) => (a.ext < b.ext ? -1 : a.ext > b.ext ? 1 : 0))) {
    if (known.has(ext)) continue;
    known.add(ext);
    const last = declared.at(-1);
    const at = declared.find(tag => extensionOf(tag) > ext)?.start ?? (last ? endOf(text, last) : list.end);
    const attributes = attrsMarkup([
      ['Extension', ext],
      ['ContentType', type],
    ]);
    splices.push({ at, end: at, insert: `<${prefix}Default${attributes}/>` });
  }

  if (overrides.length > 0) {
    // The document's own descriptions come last.
    const at = parts.find(tag => attr(tag, 'PartName')?.startsWith('/docProps/'))?.start ?? close.at;
    const made = overrides.map(({ part, type }) => {
      const attributes = attrsMarkup([
        ['PartName', `/${part}`],
        ['ContentType', type],
      ]);
      return `<${prefix}Override${attributes}/>`;
    });
    splices.push({ at, end: at, insert: made.join('') });
  }
  return applySplices(text, splices, 'content types');
}
