/** The names that a workbook's macros know its sheets and itself by: each has a module of that name. */
import { partText } from '../../xlsx/read/parts.ts';
import { attr, findTag, readTag } from '../../xlsx/read/tags.ts';
import type { ReadableBook } from '../../xlsx/read/types.ts';

/** What a sheet says of itself stands at its head. */
const HEAD = 4096;

/** Null for a sheet that names none, and for one added here, which has no code yet. */
export function codeNameOf({ sheets, pkg }: Pick<ReadableBook, 'sheets' | 'pkg'>, index: number): string | null {
  const { part = null, key } = sheets[index] ?? {};
  if (part === null || typeof key !== 'number') return null;
  const head = new TextDecoder().decode(pkg.read(part).subarray(0, HEAD));
  const at = head.search(/<(?:[\w.-]+:)?sheetPr[\s/>]/);
  return (at < 0 ? null : readTag(head, at)?.attrs.get('codeName')) || null;
}

export const bookCodeName = ({ pkg, workbookPart }: Pick<ReadableBook, 'pkg' | 'workbookPart'>): string | null =>
  attr(findTag(partText(pkg, workbookPart), 'workbookPr'), 'codeName') || null;
