/** What lists of relationships name. Some files name parts that are not there. */
import { findTags } from '../../read/tags.ts';
import { resolveTarget } from '../../read/workbook.ts';
import { isRelationships } from '../../write/packagelists.ts';
import { kept } from '../state.ts';
import type { RailState } from '../types.ts';

const RELS = /^(.*?)_rels\/([^/]*)\.rels$/;

/** The parts that the text of a list names. */
export const targetsIn = (text: string, part: string): readonly string[] => {
  const [, folder, name] = RELS.exec(part) ?? [];
  return findTags(text, 'Relationship').flatMap(tag =>
    tag.attrs.get('TargetMode') === 'External'
      ? []
      : (resolveTarget(`${folder}${name}`, tag.attrs.get('Target') ?? '') ?? []),
  );
};

/** What each list names, as opened. */
export const targetsOfFile = kept<ReadonlyMap<string, readonly string[]>>([], rail => {
  const lists = rail.book.pkg.names().filter(isRelationships);
  return new Map(lists.map(name => [name, targetsIn(textOfPart(rail, name), name)]));
});

const textOfPart = (rail: RailState, part: string): string => new TextDecoder().decode(rail.book.pkg.read(part));
