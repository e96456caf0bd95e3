/**
 * Lists too long to be a person's. Whatever stands around a sheet's cells is gone through whole to show the sheet, to take
 * a typed value, to put a row in. A file of a few hundred kilobytes can list millions of it: that one is refused by its
 * numbers as it is opened, before anything is made of them. A sheet can be read without its rules, though: of those any
 * number is left alone, and the workbook is open to read only.
 *
 * Excel itself holds a sheet to 65,530 links and a little more entry rules. The other numbers are far above what copying
 * cells about has ever left in a file.
 */
import { OpcError } from '../../hearthkit/package.ts';
import { counted } from '../numbers/drawnumber.ts';
import { decodePart } from './parts.ts';

type Most = {
  readonly most: number;
  /** What there are too many of to open the workbook; null where it opens without them. */
  readonly words: string | null;
};

const RULES: Most = { most: 30_000, words: null };
const THINGS: Most = { most: 50_000, words: 'drawn things' };

/** By an element's local name: how many one part may hold. */
const MOST: ReadonlyMap<string, Most> = new Map([
  ['conditionalFormatting', RULES],
  ['cfRule', RULES],
  ['cfvo', { most: 150_000, words: null }],
  ['dataValidation', { most: 66_000, words: null }],
  ['hyperlink', { most: 66_000, words: 'links' }],
  ['mergeCell', { most: 200_000, words: 'joined areas' }],
  ['selection', { most: 10_000, words: 'choices of cells' }],
  ['sparkline', { most: 100_000, words: 'sparklines' }],
  ['comment', { most: 100_000, words: 'notes' }],
  ['threadedComment', { most: 100_000, words: 'comments' }],
  ['shape', { most: 100_000, words: 'drawn things' }],
  ['twoCellAnchor', THINGS],
  ['oneCellAnchor', THINGS],
  ['absoluteAnchor', THINGS],
  ['brk', { most: 66_000, words: 'page breaks' }],
  ['xf', { most: 200_000, words: 'cell formats' }],
  ['dxf', { most: 66_000, words: null }],
  ['numFmt', { most: 66_000, words: 'number formats' }],
  ['cellStyle', { most: 66_000, words: 'cell styles' }],
  ['tableColumn', { most: 16_384, words: 'columns of a table' }],
  ['definedName', { most: 100_000, words: 'names' }],
  ['Relationship', { most: 100_000, words: 'parts and addresses' }],
  ['Override', { most: 100_000, words: 'parts' }],
]);

/** Names by their length and first letter, so that hardly any other one is cut out to be looked up. */
const MAY_BE = new Uint8Array(32 * 128);
const markOf = (length: number, first: number): number => length * 128 + first;
for (const name of MOST.keys()) MAY_BE[markOf(name.length, name.charCodeAt(0))] = 1;

/** A shorter part has room for none of these lists. */
const LONG = 500_000;

const [LT, GT, SLASH, SPACE, COLON] = [0x3c, 0x3e, 0x2f, 0x20, 0x3a];

/** What is said of a workbook that opens without the rules of a sheet. */
export const RULES_LEFT_OUT =
  'A sheet of this workbook has more colour rules or entry rules than this app goes through, so the workbook is open to read only, and that sheet is shown without them.';

/**
 * Whether an entry lists more rules than are gone through. Throws the refusal of a workbook that lists too much of anything
 * else there. Cells, of which there may be any number, are passed over.
 */
export function crowdedWithRules(entry: string, content: Uint8Array): boolean {
  if (content.length < LONG || !/\.(?:xml|rels|vml)$/i.test(entry)) return false;
  const wide = (content[0] === 0xff && content[1] === 0xfe) || (content[0] === 0xfe && content[1] === 0xff);
  const bytes = wide
    ? Buffer.from(decodePart(content).text)
    : Buffer.from(content.buffer, content.byteOffset, content.byteLength);
  const cells = bytes.indexOf('sheetData');
  const past = cells < 0 ? -1 : pastCells(bytes, cells + 'sheetData'.length);
  const found = new Map<string, number>();
  const before = countTags(bytes, 0, past < 0 ? bytes.length : cells, found);
  return (past >= 0 && countTags(bytes, past, bytes.length, found)) || before;
}

const CLOSE = 'sheetData>';

/** Looked for by its last letters, as long as they stand nowhere else: its first is in every other tag. */
function pastCells(bytes: Buffer, from: number): number {
  const at = bytes.indexOf('Data>', from) + 'Data>'.length - CLOSE.length;
  return at >= from && bytes.toString('latin1', at, at + CLOSE.length) === CLOSE ? at : bytes.indexOf(CLOSE, from);
}

function countTags(bytes: Buffer, from: number, to: number, found: Map<string, number>): boolean {
  let rules = false;
  for (let at = from; at < to; at++) {
    if (bytes[at] !== LT) continue;
    let start = at + 1;
    let end = start;
    for (let code = bytes[end]!; code > SPACE && code !== GT && code !== SLASH; code = bytes[++end]!) {
      if (code === COLON) start = end + 1;
    }
    at = end;
    if (end - start >= 32 || MAY_BE[markOf(end - start, bytes[start]! & 127)] !== 1) continue;
    const name = bytes.toString('latin1', start, end);
    const list = MOST.get(name);
    if (list === undefined) continue;
    const count = (found.get(name) ?? 0) + 1;
    found.set(name, count);
    // Mostly the blocks of cells that a rule is for.
    const isLong = bytes.indexOf(GT, end) > end + LONG;
    if (count <= list.most && !isLong) continue;
    if (list.words !== null) tooMany(isLong ? LONG : list.most, isLong ? LETTERS : `${list.words} in one place`);
    rules = true;
  }
  return rules;
}

const LETTERS = 'letters for a single link or thing';

function tooMany(most: number, words: string): never {
  throw new OpcError(
    'CROWDED',
    `This workbook lists more than ${counted(most)} ${words}, which no usual workbook does, so it is not opened. The copy on disk has not been changed.`,
  );
}
