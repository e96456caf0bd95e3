/** A sheet's links as its part and its relationships keep them. */
import { parseRange } from '../read/sheet.ts';
import { attr, findTags, numberIn } from '../read/tags.ts';
import type { Area, PackageView, SheetLink } from '../read/types.ts';
import { readRels } from '../read/workbook.ts';
import { elementText } from '../write/sheetxml.ts';
import type { LinkTarget } from './types.ts';

/** Each `hyperlink` in the file's order, with its own markup. */
export function linksIn(sheetText: string): readonly (SheetLink & { readonly text: string })[] {
  const list = elementText(sheetText, 'hyperlinks');
  if (list === null) return [];
  return findTags(list, 'hyperlink').map(tag => ({
    ref: attr(tag, 'ref') ?? '',
    rid: attr(tag, 'r:id'),
    location: attr(tag, 'location'),
    tooltip: attr(tag, 'tooltip'),
    display: attr(tag, 'display'),
    text: list.slice(tag.start, tag.end),
  }));
}

/** The same with each address in place of its relationship. */
export function linksOfSheet(
  pkg: PackageView,
  sheetPart: string,
  sheetText: string,
): readonly (LinkTarget & { readonly ref: string })[] {
  const rels = readRels(pkg, sheetPart);
  return linksIn(sheetText).map(({ ref, rid, location, tooltip, display }) => {
    const rel = rid === null ? undefined : rels.get(rid);
    return { ref, target: rel?.external ? rel.target : null, location, tooltip, display };
  });
}

/** The blocks that a reference names: a file's link may name several, parted by spaces. */
export const areasNamed = (ref: string): readonly Area[] =>
  ref.split(/\s+/).flatMap(piece => {
    const area = parseRange(piece);
    return area ? [area] : [];
  });

/** The number after the highest "rId…" of a relationships text. */
export function nextRid(relsText: string): number {
  const numbers = findTags(relsText, 'Relationship').map(tag =>
    numberIn(/^rId(\d+)$/.exec(attr(tag, 'Id') ?? '')?.[1]),
  );
  return numbers.reduce<number>((most, one) => Math.max(most, one ?? 0), 0) + 1;
}
