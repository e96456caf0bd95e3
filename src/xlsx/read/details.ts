/**
 * A workbook's details (title, author, company …): read, and written into their parts exactly as Excel writes them, so
 * that nothing else there changes. Who saved last and when is shown and never written.
 */
import type { Today } from '../numbers/types.ts';
import { byName } from './lists.ts';
import { partText } from './parts.ts';
import { speltDetail, unescapeX } from './spelling.ts';
import { findTag, findTags, localName } from './tags.ts';
import type { BookDetails, DetailKey, PackageView, TagRecord } from './types.ts';
import { type PartSource, readRels, relatedPart } from './workbook.ts';

export const CORE = 'docProps/core.xml';
export const APP = 'docProps/app.xml';

/** The two parts that keep details, by Excel's names for them. */
export type DetailPart = typeof CORE | typeof APP;

const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006';

/** What the package says of each part, and the part with nothing in it, as a workbook without one gets it. */
export const DETAIL_PARTS: {
  readonly [part in DetailPart]: { readonly relation: string; readonly type: string; readonly blank: string };
} = {
  [CORE]: {
    relation: `${PACKAGE}/relationships/metadata/core-properties`,
    type: 'application/vnd.openxmlformats-package.core-properties+xml',
    blank: `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:dcterms="http://purl.org/dc/terms/" xmlns:dcmitype="http://purl.org/dc/dcmitype/" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"></cp:coreProperties>`,
  },
  [APP]: {
    relation: `${OFFICE}/relationships/extended-properties`,
    type: 'application/vnd.openxmlformats-officedocument.extended-properties+xml',
    blank: `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n<Properties xmlns="${OFFICE}/extended-properties" xmlns:vt="${OFFICE}/docPropsVTypes"></Properties>`,
  },
};

/** How the relationship to each part ends, also in the strict edition of the file format. */
const ENDS: { readonly [part in DetailPart]: readonly string[] } = {
  [CORE]: ['/metadata/core-properties'],
  [APP]: ['/extended-properties', '/extendedProperties'],
};

/** Where a package keeps a part of its details: some programs name it otherwise. Excel's name where it has none. */
export function detailPart(pkg: PartSource, part: DetailPart): string {
  const rels = readRels(pkg, '');
  return ENDS[part].map(end => relatedPart(pkg, rels, end)).find(found => found !== null) ?? part;
}

type Field = {
  readonly part: DetailPart;
  /** Its element, prefix included. */
  readonly element: string;
  readonly words: string;
};

const field = (part: DetailPart, element: string, words: string): Field => ({ part, element, words });

export const FIELDS: { readonly [key in DetailKey]: Field } = {
  title: field(CORE, 'dc:title', 'Title'),
  subject: field(CORE, 'dc:subject', 'Subject'),
  author: field(CORE, 'dc:creator', 'Author'),
  tags: field(CORE, 'cp:keywords', 'Tags'),
  category: field(CORE, 'cp:category', 'Category'),
  comments: field(CORE, 'dc:description', 'Comments'),
  status: field(CORE, 'cp:contentStatus', 'Status'),
  manager: field(APP, 'Manager', 'Manager'),
  company: field(APP, 'Company', 'Company'),
};

/** Excel's order of each part's elements, among which a new one goes. */
const ORDER: { readonly [part in DetailPart]: readonly string[] } = {
  [CORE]: [
    'dc:title',
    'dc:subject',
    'dc:creator',
    'cp:keywords',
    'dc:description',
    'cp:lastModifiedBy',
    'cp:lastPrinted',
    'dcterms:created',
    'dcterms:modified',
    'cp:category',
    'cp:contentStatus',
  ],
  [APP]: [
    'Application',
    'DocSecurity',
    'ScaleCrop',
    'HeadingPairs',
    'TitlesOfParts',
    'Manager',
    'Company',
    'LinksUpToDate',
    'SharedDoc',
    'HyperlinkBase',
    'HyperlinksChanged',
    'AppVersion',
  ],
};

const ROOT: { readonly [part in DetailPart]: string } = { [CORE]: 'coreProperties', [APP]: 'Properties' };

/** What Excel's prefixes stand for. */
const NAMESPACES: ReadonlyMap<string, string> = new Map([
  ['cp', `${PACKAGE}/metadata/core-properties`],
  ['dc', 'http://purl.org/dc/elements/1.1/'],
  ['dcterms', 'http://purl.org/dc/terms/'],
]);

/** The longest detail written, in UTF-16 units. */
const MAX_LENGTH = 2000;

// ---- A detail's text ------------------------------------------------------------------------------------------------

/** Quotes stay as they are, control characters become escapes, and a line ends in CR LF. */
export const encode = (value: string): string =>
  speltDetail(value).replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/\n/g, '\r\n');

const character = (written: string, code: number): string => (code <= 0x10ffff ? String.fromCodePoint(code) : written);

/** What `encode` was given; "&" is undone last, so that an escaped entity stays the text it stands for. */
export const decode = (raw: string): string =>
  unescapeX(raw.replace(/\r\n?/g, '\n'))
    .replace(/&lt;/g, '<')
    .replace(/&gt;/g, '>')
    .replace(/&quot;/g, '"')
    .replace(/&apos;/g, "'")
    .replace(/&#x([\da-fA-F]+);/g, (written, hex) => character(written, Number.parseInt(hex, 16)))
    .replace(/&#(\d+);/g, (written, digits) => character(written, Number(digits)))
    .replace(/&amp;/g, '&');

// ---- Reading --------------------------------------------------------------------------------------------------------

type Found = {
  readonly start: number;
  readonly end: number;
  /** Where its content lies; null for an element that closes itself. */
  readonly inner: readonly [from: number, to: number] | null;
};

/** Excel's name of an element as a part has it: others bind other prefixes, or none. Null where its root has none for it. */
function nameIn(root: TagRecord, element: string): string | null {
  const local = localName(element);
  // The elements of the other part are all of its root's own namespace.
  if (local === element) return root.name.slice(0, -root.local.length) + local;
  const uri = NAMESPACES.get(element.slice(0, -local.length - 1));
  const bound = [...root.attrs].find(([name, value]) => value === uri && /^xmlns(?::|$)/.test(name))?.[0];
  return bound === undefined ? null : bound === 'xmlns' ? local : `${bound.slice(6)}:${local}`;
}

/**
 * A part whose root takes any detail: it is open, and binds what the elements are called by. Scripts bind that on each element
 * instead, and some programs write a root with nothing in it.
 */
export function rootOpened(text: string, part: DetailPart): string {
  const root = findTag(text, ROOT[part]);
  if (root === null) return text;
  const bound = new Set([...root.attrs].flatMap(([name, value]) => (/^xmlns(?::|$)/.test(name) ? value : [])));
  const missing = [...(part === CORE ? NAMESPACES : [])].filter(
    ([prefix, uri]) => !bound.has(uri) && !root.attrs.has(`xmlns:${prefix}`),
  );
  if (missing.length === 0 && !root.empty) return text;
  const start = text.slice(root.start, root.end).replace(/\s*\/?>$/, '');
  const bindings = missing.map(([prefix, uri]) => ` xmlns:${prefix}="${uri}"`).join('');
  const end = root.empty ? `</${root.name}>` : '';
  return `${text.slice(0, root.start)}${start}${bindings}>${end}${text.slice(root.end)}`;
}

const rootOf = (text: string): TagRecord | null => findTag(text, ROOT[CORE]) ?? findTag(text, ROOT[APP]);

/** The first element that Excel names so. One that is never closed counts as missing. */
function elementOf(text: string, element: string): Found | null {
  const root = rootOf(text);
  const name = (root && nameIn(root, element)) ?? element;
  const tag = findTags(text, localName(element)).find(candidate => candidate.name === name);
  return tag === undefined ? null : foundAt(text, tag);
}

function foundAt(text: string, tag: TagRecord): Found | null {
  if (tag.empty) return { start: tag.start, end: tag.end, inner: null };
  const close = `</${tag.name}>`;
  const end = text.indexOf(close, tag.end);
  return end < 0 ? null : { start: tag.start, end: end + close.length, inner: [tag.end, end] };
}

function detailIn(text: string | null, name: string): string {
  const inner = text === null ? null : (elementOf(text, name)?.inner ?? null);
  return inner === null ? '' : decode((text as string).slice(inner[0], inner[1]));
}

/** The day on which the workbook says it was last saved; null where it does not say. */
export function savedOn(pkg: PackageView): Today | null {
  const saved = detailIn(partText(pkg, detailPart(pkg, CORE)), 'dcterms:modified');
  const [, y, m, d] = /^(\d{4})-(\d\d)-(\d\d)/.exec(saved) ?? [];
  return y === undefined ? null : { y: Number(y), m: Number(m), d: Number(d) };
}

export function readDetails(coreText: string | null, appText: string | null): BookDetails {
  const read = (key: DetailKey): string =>
    detailIn(FIELDS[key].part === CORE ? coreText : appText, FIELDS[key].element);
  return {
    ...byName(Object.keys(FIELDS) as DetailKey[], read),
    savedBy: detailIn(coreText, 'cp:lastModifiedBy'),
    made: detailIn(coreText, 'dcterms:created'),
    saved: detailIn(coreText, 'dcterms:modified'),
  };
}

// ---- Whether they may be changed ------------------------------------------------------------------------------------

const isKey = (key: string): key is DetailKey => Object.hasOwn(FIELDS, key);

/** Why this value cannot be written as Excel would write it, or null. */
export function valueProblem(key: string, value: unknown): string | null {
  if (!isKey(key)) return "That is not one of a workbook's details.";
  const { words } = FIELDS[key];
  if (typeof value !== 'string') return `${words} is written as text.`;
  if (value.length > MAX_LENGTH) return `${words} can be at most 2,000 letters long here.`;
  if (/_x[\da-fA-F]{4}_/.test(value)) {
    return `${words} holds "_x" and four letters and "_", which Excel would write in a way this app does not copy yet.`;
  }
  return null;
}

/** Why the named details cannot be changed in these parts, or null. A part that the workbook lacks is made for them. */
export function partsProblem(
  coreText: string | null,
  appText: string | null,
  fields: readonly DetailKey[],
): string | null {
  const cannot = (given: string | null, part: DetailPart): boolean => {
    const own = fields.filter(key => FIELDS[key].part === part);
    if (given === null || own.length === 0) return false;
    const text = rootOpened(given, part);
    const root = findTag(text, ROOT[part]);
    if (!root || !foundAt(text, root)?.inner) return true;
    return own.some(key => {
      const name = nameIn(root, FIELDS[key].element);
      return name === null || findTags(text, localName(name)).some(tag => tag.name !== name);
    });
  };
  if (cannot(coreText, CORE)) return DETAILS_KEPT;
  return cannot(appText, APP)
    ? "This workbook's manager and company are written in a way this app does not change yet."
    : null;
}

export const DETAILS_KEPT = "This workbook's details are written in a way this app does not change yet.";

// ---- Writing --------------------------------------------------------------------------------------------------------

/** A part's text with the changed details written in; the very text when nothing changes. */
export function withDetails(text: string, part: DetailPart, changes: ReadonlyMap<DetailKey, string>): string {
  const before = rootOpened(text, part);
  let changed = before;
  for (const [key, value] of changes) {
    if (FIELDS[key].part === part) changed = withDetail(changed, part, FIELDS[key].element, value);
  }
  return changed === before ? text : changed;
}

function withDetail(text: string, part: DetailPart, name: string, value: string): string {
  const root = rootOf(text);
  const own = root && nameIn(root, name);
  if (own === null) throw new Error(`details: ${part} has no name for ${name}`);
  const written = `<${own}>${encode(value)}</${own}>`;
  const found = elementOf(text, name);
  if (found !== null) {
    if (found.inner === null && value === '') return text;
    return text.slice(0, found.start) + written + text.slice(found.end);
  }
  if (value === '') return text;
  const at = placeFor(text, part, name);
  return text.slice(0, at) + written + text.slice(at);
}

/** Just before the first element that follows it in Excel's order, else before the end of the root. */
function placeFor(text: string, part: DetailPart, name: string): number {
  const order = ORDER[part];
  for (const next of order.slice(order.indexOf(name) + 1)) {
    const found = elementOf(text, next);
    if (found !== null) return found.start;
  }
  const end = text.lastIndexOf(`</${rootOf(text)?.name}>`);
  if (end < 0) throw new Error(`details: ${part} has no place for ${name}`);
  return end;
}
