/**
 * A workbook's details (title, author, company …): read, and written into their parts exactly as Excel writes them, so
 * that nothing else there changes. Who saved last and when is shown and never written.
 */
import type { Today } from '../numbers/types.ts';
import { partText } from './parts.ts';
import { speltDetail, unescapeX } from './spelling.ts';
import { findTags, localName } from './tags.ts';
import type { BookDetails, DetailKey, PackageView } from './types.ts';

export const CORE = 'docProps/core.xml';
export const APP = 'docProps/app.xml';

export type DetailPart = typeof CORE | typeof APP;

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

const ROOT: { readonly [part in DetailPart]: string } = { [CORE]: 'cp:coreProperties', [APP]: 'Properties' };

/** The bindings the core part's root must declare, as Excel writes them. */
const CORE_PREFIXES: readonly string[] = [
  'xmlns:cp="http://schemas.openxmlformats.org/package/2006/metadata/core-properties"',
  'xmlns:dc="http://purl.org/dc/elements/1.1/"',
  'xmlns:dcterms="http://purl.org/dc/terms/"',
];

/** The longest detail written, in UTF-16 units. */
const MAX_LENGTH = 2000;

// ---- A detail's text ------------------------------------------------------------------------------------------------

/** Quotes stay as they are, control characters become escapes, and a line ends in CR LF. */
export const encode = (value: string): string =>
  speltDetail(value).replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/\n/g, '\r\n');

const character = (written: string, code: number): string => (code <= 0x10ffff ? String.fromCodePoint(code) : written);

/** The other way round; "&" is undone last, so that an escaped entity stays the text it stands for. */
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

/** The first element of exactly this prefixed name. One that is never closed counts as missing. */
function elementOf(text: string, name: string): Found | null {
  const tag = findTags(text, localName(name)).find(candidate => candidate.name === name);
  if (tag === undefined) return null;
  if (tag.empty) return { start: tag.start, end: tag.end, inner: null };
  const close = `</${name}>`;
  const end = text.indexOf(close, tag.end);
  return end < 0 ? null : { start: tag.start, end: end + close.length, inner: [tag.end, end] };
}

function detailIn(text: string | null, name: string): string {
  const inner = text === null ? null : (elementOf(text, name)?.inner ?? null);
  return inner === null ? '' : decode((text as string).slice(inner[0], inner[1]));
}

/** The day on which the workbook says it was last saved; null where it does not say. */
export function savedOn(pkg: PackageView): Today | null {
  const saved = pkg.has(CORE) ? detailIn(partText(pkg, CORE), 'dcterms:modified') : '';
  const [, y, m, d] = /^(\d{4})-(\d\d)-(\d\d)/.exec(saved) ?? [];
  return y === undefined ? null : { y: Number(y), m: Number(m), d: Number(d) };
}

export function readDetails(coreText: string | null, appText: string | null): BookDetails {
  const read = (key: DetailKey): string =>
    detailIn(FIELDS[key].part === CORE ? coreText : appText, FIELDS[key].element);
  return {
    title: read('title'),
    subject: read('subject'),
    author: read('author'),
    tags: read('tags'),
    category: read('category'),
    comments: read('comments'),
    status: read('status'),
    manager: read('manager'),
    company: read('company'),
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

/** Why the named details cannot be changed in these parts, or null. */
export function partsProblem(
  coreText: string | null,
  appText: string | null,
  fields: readonly DetailKey[],
): string | null {
  if (fields.some(key => FIELDS[key].part === CORE)) {
    if (coreText === null) {
      return 'This workbook has no part for its details. Excel adds one when it saves it; this app does not yet.';
    }
    const root = rootTag(coreText, CORE);
    if (root === null || !CORE_PREFIXES.every(binding => root.includes(binding))) {
      return "This workbook's details are written in a way this app does not change yet.";
    }
  }
  if (fields.some(key => FIELDS[key].part === APP)) {
    if (appText === null) {
      return 'This workbook has no part for its manager and company. Excel adds one when it saves it; this app does not yet.';
    }
    if (rootTag(appText, APP) === null) {
      return "This workbook's manager and company are written in a way this app does not change yet.";
    }
  }
  return null;
}

/** The root's start tag as written, where the part has it under its usual name and closes it. */
function rootTag(text: string, part: DetailPart): string | null {
  const found = elementOf(text, ROOT[part]);
  return found === null || found.inner === null ? null : text.slice(found.start, found.inner[0]);
}

// ---- Writing --------------------------------------------------------------------------------------------------------

/** A part's text with the changed details written in; the very text when nothing changes. */
export function withDetails(text: string, part: DetailPart, changes: ReadonlyMap<DetailKey, string>): string {
  let changed = text;
  for (const [key, value] of changes) {
    if (FIELDS[key].part === part) changed = withDetail(changed, part, FIELDS[key].element, value);
  }
  return changed;
}

function withDetail(text: string, part: DetailPart, name: string, value: string): string {
  const written = `<${name}>${encode(value)}</${name}>`;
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
  const end = text.lastIndexOf(`</${ROOT[part]}>`);
  if (end < 0) throw new Error(`details: ${part} has no place for ${name}`);
  return end;
}
