/** A sheet's links as its part and its relationships keep them: what Excel makes of one, read and written. */

import { areaText } from '../read/areas.ts';
import { parseRange } from '../read/sheet.ts';
import { speltAttr, wordsAttr } from '../read/spelling.ts';
import { attr, findTag, findTags, prefixedAttr, readTag } from '../read/tags.ts';
import type { Area, PackageView, SheetLink } from '../read/types.ts';
import { readRels } from '../read/workbook.ts';
import { cellTableOf, endOf } from '../write/elements.ts';
import { type Around, relationshipId, relationshipType } from '../write/namespaces.ts';
import { highestLost, nextRelationship, unlessEmpty, withRelationships } from '../write/packagelists.ts';
import { elementText, withElement } from '../write/sheetxml.ts';
import { attrsMarkup, opened, prefixOf, withColon } from '../write/splice.ts';
import type { Attribute, NewRelationship } from '../write/types.ts';
import type { LinkTarget } from './types.ts';

/** Whether a relationship is a link's. */
export const isLinkType = (type: string | null): boolean => type?.endsWith('/hyperlink') ?? false;

// ---- What Excel makes of one --------------------------------------------------------------------------------------------

export type LinkWanted = {
  /** One of the two; the other is empty. */
  readonly address: string;
  readonly place: string;
  /** The words to show, '' for none. */
  readonly words: string;
  /** What the first cell holds. */
  readonly cell: 'text' | 'empty' | 'number';
  /** It is on one cell. */
  readonly single: boolean;
};

type LinkSpec = Omit<LinkTarget, 'tooltip'> & {
  /** What the first cell is given; null leaves it as it is. */
  readonly words: string | null;
};

/** A percent sign that begins no spelt letter, and what no address may have as it is. */
const UNUSUAL = /%(?![\da-f]{2})|[\0-\x20"<>\\^`{|}\x7f]/gi;

/** An address as a relationship names it: with a letter in it that no address has, Excel refuses the file. */
const addressed = (address: string): string =>
  address.replace(UNUSUAL, sign => `%${sign.charCodeAt(0).toString(16).toUpperCase().padStart(2, '0')}`);

export function linkOf({ address, place, words, cell, single }: LinkWanted): LinkSpec {
  const [target = '', ...rest] = address.split('#');
  const within = place === '' ? rest.join('#') : place;
  const whole = place !== '' ? place : within === '' ? address : `${target} - ${within}`;
  const friendly = words === '' ? whole : words;
  const given = words === '' ? (cell === 'empty' ? friendly : null) : cell === 'number' ? null : words;
  return {
    target: place === '' ? addressed(target) : null,
    location: within === '' ? null : within,
    display: place !== '' || !single || given !== friendly ? friendly : null,
    words: given,
  };
}

// ---- Read ---------------------------------------------------------------------------------------------------------------

/** Each `hyperlink` in the file's order, with its own markup. */
export function linksIn(sheetText: string): readonly (SheetLink & { readonly text: string })[] {
  const list = elementText(sheetText, 'hyperlinks');
  if (list === null) return [];
  return findTags(list, 'hyperlink').map(tag => ({
    ref: attr(tag, 'ref') ?? '',
    rid: prefixedAttr(tag, 'id'),
    location: attr(tag, 'location'),
    tooltip: wordsAttr(tag, 'tooltip'),
    display: wordsAttr(tag, 'display'),
    text: list.slice(tag.start, endOf(list, tag)),
  }));
}

/** A sheet's links with each address in place of its relationship. */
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
export const areasNamed = (ref: string): readonly Area[] => ref.split(/\s+/).flatMap(piece => parseRange(piece) ?? []);

// ---- Written ------------------------------------------------------------------------------------------------------------

/** A reference as a link made here has it: other programs write a single cell as a block. */
export function linkRef(ref: string): string {
  const area = parseRange(ref);
  return area ? areaText(area) : ref;
}

type Written = LinkTarget & { readonly ref: string; readonly rid: string | null };

/** A `hyperlink`, its attributes in Excel's order. */
function hyperlinkXml({ ref, rid, location, tooltip, display }: Written, prefix: string, around: Around): string {
  const said = [
    ['location', location],
    ['tooltip', tooltip && speltAttr(tooltip)],
    ['display', display && speltAttr(display)],
  ] as const;
  const attributes: readonly Attribute[] = [
    ['ref', ref],
    ...(rid === null ? [] : relationshipId(around, rid)),
    ...said.flatMap(([name, value]): readonly Attribute[] => (value === null ? [] : [[name, value]])),
  ];
  return `<${withColon(prefix)}hyperlink${attrsMarkup(attributes)}/>`;
}

type LinkChanges = {
  /** By their references, in the order in which new ones stand; null for one taken away. */
  readonly links: ReadonlyMap<string, LinkTarget | null>;
  /** Those that were taken away before: they stand after the others. */
  readonly last: ReadonlySet<string>;
  /** An empty list of relationships, for a sheet that has none. */
  readonly shell: string;
};

/** A sheet's text and its relationships with links changed; null for relationships of which none is left. */
export function withLinks(
  sheetText: string,
  relsText: string | null,
  { links, last, shell }: LinkChanges,
): { readonly sheet: string; readonly rels: string | null } {
  const prefix = prefixOf(cellTableOf(sheetText)?.tag.name ?? '');
  const list = elementText(sheetText, 'hyperlinks') ?? '';
  const listTag = readTag(list, 0);
  const root = findTag(sheetText, 'worksheet');
  const around = [root, listTag];
  const type = relationshipType(root, 'hyperlink');
  let next = nextRelationship(relsText ?? '', highestLost(sheetText, relsText ?? ''));
  const made: NewRelationship[] = [];
  const left = new Set<string>();
  const used = new Set<string>();
  const written = new Set<string>();
  const markup = (ref: string, link: LinkTarget): string => {
    written.add(ref);
    const rid = link.target === null ? null : `rId${next++}`;
    if (rid !== null) made.push({ id: rid, type, target: link.target!, isExternal: true });
    return hyperlinkXml({ ...link, ref, rid }, prefix, around);
  };
  const kept = linksIn(sheetText).map(({ ref: own, rid, text }) => {
    const ref = linkRef(own);
    const link = links.get(ref);
    if (rid !== null) (link === undefined ? used : left).add(rid);
    if (link === undefined) return text;
    return link === null || last.has(ref) || written.has(ref) ? '' : markup(ref, link);
  });
  const added = [...links].map(([ref, link]) => (link === null || written.has(ref) ? '' : markup(ref, link)));
  const members = [...kept, ...added].join('');
  const element = `${withColon(prefix)}hyperlinks`;
  // What the list itself binds may be what its members carry.
  const start = listTag ? opened(list.slice(0, listTag.end)) : `<${element}>`;
  // Links of the file may share a relationship: it goes with the last of them.
  const gone = new Set([...left].filter(rid => !used.has(rid)));
  const sheet = withElement(sheetText, 'hyperlinks', members === '' ? null : `${start}${members}</${element}>`);
  const isSame = gone.size + made.length === 0;
  return { sheet, rels: isSame ? relsText : unlessEmpty(withRelationships(relsText ?? shell, made, gone)) };
}
