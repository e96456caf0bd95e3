/**
 * A workbook that says the same in other words, as programs other than Excel write it: it has to take the same changes.
 * Each way of writing is tried on its own, and all of them together.
 */
import { newArchive } from '../src/hearthkit/package.ts';
import { declaring, encodePart, textOf } from '../src/xlsx/read/parts.ts';
import { findTags, items } from '../src/xlsx/read/tags.ts';
import { colNumber } from '../src/xlsx/read/view.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';

const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const TYPES = '[Content_Types].xml';

type Texts = Map<string, string>;

const isSheet = (part: string): boolean => /^xl\/worksheets\/[^/]+\.xml$/.test(part);
/** Parts whose elements hold either elements or text. Between the runs of a drawing's text a space is a word's. */
const isPlain = (part: string): boolean =>
  isSheet(part) ||
  part === TYPES ||
  part.endsWith('.rels') ||
  /^xl\/(?:workbook|styles|tables\/[^/]+)\.xml$/.test(part);

function rewritten(texts: Texts, wanted: (part: string) => boolean, now: (text: string, part: string) => string): void {
  for (const [part, text] of texts) if (wanted(part)) texts.set(part, now(text, part));
}

/** An element that holds nothing at all stays so: a line break would be its text. */
const indented = (text: string): string =>
  text.replace(/(<[^<>]*>)(?=<)/g, (tag, _, at: number) => {
    const holdsNothing = !/^<[/?!]|\/>$/.test(tag) && text.startsWith('</', at + tag.length);
    return holdsNothing ? tag : `${tag}\n  `;
  });

/** The relationships' prefix bound where it is used, and nowhere else. */
function boundLate(text: string): string {
  const binding = new RegExp(`\\s+xmlns:r=(["'])${RELATIONSHIPS}\\1`);
  const bare = text.replace(binding, '');
  return bare === text
    ? text
    : bare.replace(/<[^<>]*\sr:[^<>]*>/g, tag => tag.replace(/(?=\s*\/?>$)/, ` xmlns:r="${RELATIONSHIPS}"`));
}

const singleQuoted = (text: string): string =>
  text.replace(/<[^<>!?/][^<>]*>/g, tag => tag.replace(/="([^"']*)"/g, "='$1'"));

/** Every other element that holds nothing written as two tags, as some programs write all of them. */
function inTwoTags(text: string): string {
  let count = 0;
  return text.replace(/<([\w:.]+)(\s[^<>]*?)?\s*\/>/g, (tag, name, attributes = '') =>
    count++ % 2 === 0 ? tag : `<${name}${attributes}></${name}>`,
  );
}

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';

/** Every element of the format's own by a prefix. */
const prefixed = (text: string): string =>
  text
    .replace(/<(\/?)(?=[A-Za-z]\w*[\s/>])/g, '<$1x:')
    .replace(new RegExp(` xmlns=(["'])${MAIN}\\1`), ` xmlns:x=$1${MAIN}$1`);

/** Some cells as a program puts them into a workbook of Excel's: each declares the prefix that it has. */
function putIn(text: string): string {
  let count = 0;
  return text.replace(/<c(?=\s)[^<>]*[^/<>]>.*?<\/c>/gs, cell =>
    count++ % 3 === 0
      ? cell.replace(/<(\/?)(?=[A-Za-z]\w*[\s/>])/g, '<$1q:').replace('<q:c', `<q:c xmlns:q="${MAIN}"`)
      : cell,
  );
}

/** What is not so is said to be "false" or "0" where Excel says nothing. */
const saidOutright = (text: string): string =>
  text
    .replace(/<row (?![^<>]*customHeight)/g, '<row customHeight="0" ')
    .replace(/<row (?![^<>]*hidden)/g, '<row hidden="false" ')
    .replace(/<col (?![^<>]*customWidth)/g, '<col customWidth="false" ');

/** Attributes that say yes or no, of sheets, tables, the stylesheet and the workbook part. */
const FLAGS = new RegExp(
  ' (hidden|custom(?:Height|Width|Format|View)|bestFit|collapsed|filterMode|fitToPage|summary(?:Below|Right)|' +
    'show[A-Z]\\w*|tabSelected|apply[A-Z]\\w*|wrapText|shrinkToFit|quotePrefix|rightToLeft|pivotButton|locked|' +
    'totalsRowShown|hiddenButton|descending|allowBlank|stopIfTrue|percent|blank|and|gridLines|headings|' +
    'lockStructure|date1904|fullCalcOnLoad|ca|aca|dt2D|dtr|man)="([01])"',
  'g',
);

const inWords = (text: string): string =>
  text.replace(/<[^<>]*>/g, tag => tag.replace(FLAGS, (_, name, on) => ` ${name}="${on === '1'}"`));

/** Each text in its cell, and none shared. */
function textsInCells(texts: Texts): void {
  const shared = texts.get('xl/sharedStrings.xml');
  if (shared === undefined) return;
  const each = items(shared, 'si').map(({ start, end }) => shared.slice(start, end));
  rewritten(texts, isSheet, text =>
    text.replace(
      /(<c [^<>]*)t="s"([^<>]*>)<v>(\d+)<\/v>/g,
      (_, before, after, index) => `${before}t="inlineStr"${after}<is>${each[Number(index)] ?? ''}</is>`,
    ),
  );
}

/** A soft line break, as texts from slides and mail have it, at the end of long texts, which no formula compares with. */
function withControls(texts: Texts): void {
  rewritten(
    texts,
    part => part === 'xl/sharedStrings.xml',
    text => text.replace(/>[^<>]{40,}(?=<\/t>)/g, words => `${words}_x000B_`),
  );
}

/** Every part's type by its own name, those of relationships included. */
function typesByName(texts: Texts): void {
  const types = texts.get(TYPES)!;
  const rels = findTags(types, 'Default').find(tag => tag.attrs.get('Extension') === 'rels');
  if (rels === undefined) return;
  const named = [...texts.keys()]
    .filter(part => part.endsWith('.rels'))
    .map(part => `<Override PartName="/${part}" ContentType="${rels.attrs.get('ContentType')}"/>`);
  const without = types.slice(0, rels.start) + types.slice(rels.end);
  texts.set(TYPES, without.replace(/(?=<\/Types>)/, named.join('')));
}

/** Relationships that lead from the package's root. */
function ledFromRoot(texts: Texts): void {
  const link = /(<Relationship (?![^<>]*External)[^<>]*Target=")([^"#]*)(?=")/g;
  for (const [part, text] of texts) {
    if (!part.endsWith('.rels')) continue;
    const folder = new URL(`file:///${part.replace(/_rels\/[^/]*$/, '')}`);
    texts.set(
      part,
      text.replace(link, (_, before, target) => before + decodeURI(new URL(target, folder).pathname)),
    );
  }
}

/** What only helps whoever reads is left out. */
const withoutHelp = (text: string): string => text.replace(/<dimension [^<>]*\/>/, '').replace(/ spans="[^"]*"/g, '');

/** Most rows and cells say where they stand only where it is not right after the one before. */
function withoutPlaces(text: string): string {
  let [row, col] = [0, 0];
  return text.replace(/<(?:row r="(\d+)"|c r="([A-Z]+)\d+")/g, (tag, number, letters) => {
    const follows = letters === undefined ? Number(number) === row + 1 : colNumber(letters) === col + 1;
    if (letters === undefined) [row, col] = [Number(number), 0];
    else col = colNumber(letters);
    return follows && (row + col) % 4 !== 0 ? tag.slice(0, tag.indexOf(' ')) : tag;
  });
}

const absoluteSifts = (text: string): string =>
  text.replace(/<autoFilter [^<>]*\bref="[^"]*"/g, tag => tag.replace(/([A-Z]+)(\d+)(?=[:"])/g, '$$$1$$$2'));

export const WAYS = {
  controls: withControls,
  'texts in cells': textsInCells,
  // Before others put attributes in front of a row's number.
  'without places': texts => rewritten(texts, isSheet, withoutPlaces),
  'said outright': texts => rewritten(texts, isSheet, saidOutright),
  'true and false': texts => rewritten(texts, isPlain, inWords),
  'types by name': typesByName,
  'led from the root': ledFromRoot,
  'without help': texts => rewritten(texts, isSheet, withoutHelp),
  'bound late': texts => rewritten(texts, part => isSheet(part) || part === 'xl/workbook.xml', boundLate),
  indented: texts => rewritten(texts, isPlain, indented),
  spaced: texts => rewritten(texts, isPlain, text => text.replace(/(?<=["'\w])\/>/g, ' />')),
  'in two tags': texts => rewritten(texts, isPlain, inTwoTags),
  'absolute sifts': texts => rewritten(texts, isSheet, absoluteSifts),
  'single quotes': texts => rewritten(texts, isPlain, singleQuoted),
  'put in by a program': texts => rewritten(texts, isSheet, putIn),
  'as typed': texts => rewritten(texts, isSheet, text => text.replace(/<f>(?=[^<])/g, '$&=')),
  'under a prefix': texts =>
    rewritten(texts, part => part.startsWith('xl/') && isPlain(part) && !part.endsWith('.rels'), prefixed),
  'in UTF-16': texts => rewritten(texts, isPlain, text => declaring(text, 'utf-16le')),
} satisfies { readonly [way: string]: (texts: Texts) => void };

export type Way = keyof typeof WAYS;

/** The workbook written in these ways, one after another. */
export function inOtherWords(bytes: Uint8Array, ways: readonly Way[] = Object.keys(WAYS) as Way[]): Uint8Array {
  const book = openWorkbook(bytes);
  if (!book.ok) throw new Error(`otherwords: ${book.why}`);
  const { pkg } = book;
  const texts: Texts = new Map();
  for (const part of pkg.names()) if (/\.(?:xml|rels)$/.test(part)) texts.set(part, textOf(pkg.read(part)));
  for (const way of ways) WAYS[way](texts);
  const encodingOf = (text: string) => (declaring(text) === text ? 'utf-8' : 'utf-16le');
  return newArchive(
    pkg.names().map(name => {
      const text = texts.get(name);
      return { name, bytes: text === undefined ? pkg.read(name) : encodePart(text, encodingOf(text)) };
    }),
  );
}
