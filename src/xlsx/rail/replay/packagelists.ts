/**
 * The package's two lists that every new part must be in: relationships, mostly the workbook's, which name it, and the content
 * types, which say what it is. Always written on top of what the replay has made of them.
 */
import { relsFor } from '../../read/workbook.ts';
import { nextRelationship, typesWith, withRelationships } from '../../write/packagelists.ts';
import type { RailState, Replay } from '../types/state.ts';
import { CONTENT_TYPES, relativeTo } from './plan.ts';
import { madeOf, putText, removePart, textNow } from './replayparts.ts';

/** Relates a part, or the package for '', to a new part and answers the relationship's id. */
export function relate(rail: RailState, replay: Replay, source: string, part: string, relType: string): string {
  const rels = relsFor(source);
  const before = textNow(rail, replay, rels);
  const { id, text } = madeOf(rail, `relation ${part}`, before, relType, () => {
    const id = `rId${nextRelationship(before)}`;
    return { id, text: withRelationships(before, [{ id, type: relType, target: relativeTo(source, part) }]) };
  });
  putText(rail, replay, rels, text);
  return id;
}

/** Relates the workbook to a new part and answers the relationship's id. */
export const relateToBook = (rail: RailState, replay: Replay, part: string, relType: string): string =>
  relate(rail, replay, rail.book.workbookPart, part, relType);

/** Names a new part from the workbook and declares it. */
export function namePart(rail: RailState, replay: Replay, part: string, relType: string, contentType: string): void {
  relateToBook(rail, replay, part, relType);
  declarePart(rail, replay, part, contentType);
}

/** Says what a new part is, after all else that is declared. */
export function declarePart(rail: RailState, replay: Replay, part: string, contentType: string): void {
  const before = textNow(rail, replay, CONTENT_TYPES);
  const text = madeOf(rail, `type ${part}`, before, contentType, () =>
    typesWith(before, { overrides: [{ part, type: contentType, before: null }] }),
  );
  putText(rail, replay, CONTENT_TYPES, text);
}

/** A part that the workbook names goes, with its relationship and its declaration. */
export function dropPart(rail: RailState, replay: Replay, part: string, rid: string): void {
  const rels = relsFor(rail.book.workbookPart);
  putText(rail, replay, rels, withRelationships(textNow(rail, replay, rels), [], new Set([rid])));
  putText(rail, replay, CONTENT_TYPES, typesWith(textNow(rail, replay, CONTENT_TYPES), { gone: [part] }));
  removePart(rail, replay, part);
}
