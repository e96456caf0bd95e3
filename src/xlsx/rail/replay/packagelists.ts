/**
 * The package's two lists that every new part must be in: the workbook's relationships, which name it, and the content
 * types, which say what it is. Always written on top of what the replay has made of them.
 */
import { findTag, findTags } from '../../read/tags.ts';
import { relsFor } from '../../read/workbook.ts';
import { closeOf } from '../../write/elements.ts';
import { attrsMarkup, prefixOf, withColon } from '../../write/splice.ts';
import { contentTypes, workbookRels } from '../../write/structure.ts';
import type { Attribute } from '../../write/types.ts';
import type { RailState, Replay } from '../types.ts';
import { CONTENT_TYPES, relativeTo } from './plan.ts';
import { madeOf, putText, removePart, textNow } from './replayparts.ts';

/** The text with an empty element added at the end of its root. */
function added(text: string, root: string, item: string, attrs: readonly Attribute[]): string {
  const tag = findTag(text, root);
  const close = tag && closeOf(text, tag);
  if (!tag || !close) throw new Error(`rail: a package list without its ${root}`);
  const markup = `<${withColon(prefixOf(tag.name))}${item}${attrsMarkup(attrs)}/>`;
  if (!tag.empty) return text.slice(0, close.at) + markup + text.slice(close.at);
  return `${text.slice(0, tag.end).replace(/\s*\/>$/, '>')}${markup}</${tag.name}>${text.slice(tag.end)}`;
}

/** The free relationship id after the highest: "rId7". */
function nextRelId(rels: string): string {
  const ids = findTags(rels, 'Relationship').map(tag => /^rId(\d+)$/.exec(tag.attrs.get('Id') ?? '')?.[1]);
  return `rId${Math.max(0, ...ids.map(id => Number(id ?? 0))) + 1}`;
}

/** Relates the workbook to a new part and answers the relationship's id. */
export function relateToBook(rail: RailState, replay: Replay, part: string, relType: string): string {
  const { workbookPart } = rail.book;
  const rels = relsFor(workbookPart);
  const before = textNow(rail, replay, rels);
  const { id, text } = madeOf(rail, `relation ${part}`, before, relType, () => {
    const id = nextRelId(before);
    const relationship: Attribute[] = [
      ['Id', id],
      ['Type', relType],
      ['Target', relativeTo(workbookPart, part)],
    ];
    return { id, text: added(before, 'Relationships', 'Relationship', relationship) };
  });
  putText(rail, replay, rels, text);
  return id;
}

/** Names a new part from the workbook and declares it. */
export function namePart(rail: RailState, replay: Replay, part: string, relType: string, contentType: string): void {
  relateToBook(rail, replay, part, relType);
  declarePart(rail, replay, part, contentType);
}

/** Says what a new part is, after all else that is declared. */
export function declarePart(rail: RailState, replay: Replay, part: string, contentType: string): void {
  const override: Attribute[] = [
    ['PartName', `/${part}`],
    ['ContentType', contentType],
  ];
  const before = textNow(rail, replay, CONTENT_TYPES);
  const text = madeOf(rail, `type ${part}`, before, contentType, () => added(before, 'Types', 'Override', override));
  putText(rail, replay, CONTENT_TYPES, text);
}

/** A part that the workbook names goes, with its relationship and its declaration. */
export function dropPart(rail: RailState, replay: Replay, part: string, rid: string): void {
  const rels = relsFor(rail.book.workbookPart);
  putText(rail, replay, rels, workbookRels(textNow(rail, replay, rels), [], [rid]));
  putText(rail, replay, CONTENT_TYPES, contentTypes(textNow(rail, replay, CONTENT_TYPES), [], [part]));
  removePart(rail, replay, part);
}
