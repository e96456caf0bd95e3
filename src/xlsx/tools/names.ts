/** Defined names as the workbook part keeps them. */
import { attr, decodeText, findTag, findTags, flagAttr, numberAttr } from '../read/tags.ts';
import { closeOf, endOf, innerOf } from '../write/elements.ts';
import type { NameElement } from './types.ts';

/** Every `definedName`, in the file's order. */
export function namesIn(text: string): readonly NameElement[] {
  const list = findTag(text, 'definedNames');
  if (!list || list.empty) return [];
  return findTags(text, 'definedName', list.end, closeOf(text, list)?.at ?? text.length).map(tag => ({
    name: attr(tag, 'name') ?? '',
    scope: numberAttr(tag, 'localSheetId') ?? -1,
    text: decodeText(innerOf(text, tag)),
    comment: attr(tag, 'comment'),
    hidden: flagAttr(tag, 'hidden'),
    start: tag.start,
    end: endOf(text, tag),
  }));
}
