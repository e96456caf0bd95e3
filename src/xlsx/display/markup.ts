/** The few ways in which what is drawn over cells is read out of a part's text. */
import { closeOf, decodeText, findTag } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';

/** Where an element's content lies. */
export type Stretch = { readonly start: number; readonly end: number };

/** The content of an element whose close tag stands before `to`; null for an empty or unclosed one. */
export function contentOf(text: string, tag: TagRecord | null, to: number): Stretch | null {
  if (tag === null || tag.empty) return null;
  const end = closeOf(text, tag.name, tag.end, to);
  return end < to ? { start: tag.end, end } : null;
}

/** The decoded text of the first element of a local name; null when there is none with content. */
export function textIn(text: string, local: string, { start, end }: Stretch): string | null {
  const content = contentOf(text, findTag(text, local, start, end), end);
  return content === null ? null : decodeText(text.slice(content.start, content.end));
}

/**
 * Where a sheet's text goes on after its cells. What is read here stands there, and the cells of a large sheet are most
 * of its text.
 */
export const pastCells = (text: string): number => Math.max(0, text.lastIndexOf('sheetData>'));
