/**
 * What the check of row and column changes reads with: a text held against another in which some places may say something
 * else, most of them lists of cells that moved.
 *
 * A text is compared from its first character to its last. Only what stands at a named place is read for its meaning, so
 * that nothing can change unseen between two things that are looked at.
 */
import { areaAt } from '../formula/references.ts';
import { parseRange } from '../read/sheet.ts';
import { decodeAttribute, decodeText, findTagsAmong } from '../read/tags.ts';
import type { Area, TagRecord } from '../read/types.ts';
import type { SheetLines } from './shiftmoves.ts';
import { attributeSpan, refOfArea, type Span } from './text.ts';

// ---- Texts ------------------------------------------------------------------------------------------------------------

/** A stretch of the opened text in whose place the changes may have written something else. */
export type Place = {
  readonly start: number;
  readonly end: number;
  /** Whether what stands there now, decoded, is right; null for a stretch that goes. */
  readonly right: ((now: string) => boolean) | null;
  /** What is wrong when it is not. */
  readonly says: string | ((now: string) => string);
};

/** A stretch that goes with the changes. */
export const gone = ({ start, end }: { readonly start: number; readonly end: number }): Place => ({
  start,
  end,
  right: null,
  says: '',
});

/**
 * What is wrong with a text that should be the opened one but for some places: what each wrong place says, and `changed`
 * where anything else differs.
 */
export function differences(
  was: string,
  now: string,
  places: readonly Place[],
  changed: string,
  [from, to]: Span = [0, was.length],
  [fromNow, toNow]: Span = [0, now.length],
): string[] {
  const problems: string[] = [];
  let at = from;
  let atNow = fromNow;
  for (const { start, end, right, says } of [...places].sort((a, b) => a.start - b.start)) {
    if (!now.startsWith(was.slice(at, start), atNow)) return [...problems, changed];
    atNow += start - at;
    at = end;
    if (right === null) continue;
    // A value ends at its quote, an element's text at the close tag.
    const quoted = was[end] !== '<';
    const stop = now.indexOf(quoted ? (was[end] as string) : '</', atNow);
    if (stop < 0 || stop > toNow) return [...problems, changed];
    const held = now.slice(atNow, stop);
    const value = quoted ? decodeAttribute(held) : decodeText(held);
    if (!right(value)) problems.push(typeof says === 'string' ? says : says(value));
    atNow = stop;
  }
  const rest = to - at === toNow - atNow && now.startsWith(was.slice(at, to), atNow);
  return rest ? problems : [...problems, changed];
}

/** The place of an attribute's value; none where the tag has no such attribute. */
export function valuePlace(
  text: string,
  tag: TagRecord,
  name: string,
  right: (now: string, was: string) => boolean,
  says: Place['says'],
): Place[] {
  const was = tag.attrs.get(name);
  const span = was === undefined ? null : attributeSpan(text, tag, name);
  if (was === undefined || span === null) return [];
  const end = span[1] - 1;
  const start = text.indexOf(text[end] as string, span[0]) + 1;
  return [{ start, end, right: now => right(now, was), says }];
}

/** Whether each attribute of a tag is written once: an XML reader refuses a second, and a map of them hides it. */
export const writtenOnce = (text: string, tag: TagRecord): boolean =>
  [...text.slice(tag.start, tag.end).matchAll(/\s[^\s=/>"']+\s*=\s*(?:"[^"]*"|'[^']*')/g)].length === tag.attrs.size;

/** Whether two sets of attributes say the same, in whatever order, some names left out. */
export function sameAttrs(
  was: ReadonlyMap<string, string>,
  now: ReadonlyMap<string, string>,
  except: readonly string[] = [],
): boolean {
  const left = (attrs: ReadonlyMap<string, string>): number =>
    attrs.size - except.filter(name => attrs.has(name)).length;
  return left(was) === left(now) && [...was].every(([name, value]) => except.includes(name) || now.get(name) === value);
}

type FormulaElement = { readonly attrs: ReadonlyMap<string, string>; readonly formula: string };

/**
 * Whether a formula's element keeps the white space around its text, which Excel drops where it is not asked to keep it: as
 * the element did, or, where a cell has the text now that it shared before, because it says so.
 */
export function keepsSpace(was: FormulaElement, now: FormulaElement): boolean {
  const [asked, asks] = [was.attrs.get('xml:space'), now.attrs.get('xml:space')];
  if (asks !== undefined) return asks === 'preserve' || asks === asked;
  return asked === undefined && (was.formula !== '' || !/^\s|\s$/.test(now.formula));
}

// ---- Lists of cells ---------------------------------------------------------------------------------------------------

/** The cells an address names: a cell, a block, or whole columns or rows; null for anything else. */
export function areaIn(ref: string | null): Area | null {
  if (ref === null) return null;
  const block = parseRange(ref);
  if (block !== null) return block;
  const lines = areaAt(ref);
  if (lines === null || lines.len !== ref.length || (lines.kind !== 'cols' && lines.kind !== 'rows')) return null;
  const { top, left, bottom, right } = lines;
  return { top, left, bottom, right };
}

/** The areas of a list of cells; what cannot be read is left out. */
export const areasIn = (list: string): Area[] => list.split(/\s+/).flatMap(piece => areaIn(piece) ?? []);

/**
 * Whether a list of cells names exactly these areas, in the spelling of this format. Where nothing moved it may have that
 * of the file.
 */
export function saysAreas(now: string, was: string, wanted: readonly Area[]): boolean {
  const text = wanted.map(refOfArea).join(' ');
  return now === text || (now === was && text === areasIn(was).map(refOfArea).join(' '));
}

/** Whether an address names the block it did, where the changes put it. One that cannot be read stands as it was. */
export function movedRef(now: string, was: string, lines: SheetLines): boolean {
  const area = areaIn(was);
  if (area === null) return now === was;
  const to = lines.area(area);
  return to !== null && saysAreas(now, was, [to]);
}

/** The places of the blocks that some elements name in an attribute, each to be where the changes put it. */
export const refPlaces = (text: string, locals: ReadonlySet<string>, lines: SheetLines, says: string): Place[] =>
  findTagsAmong(text, locals).flatMap(tag =>
    valuePlace(text, tag, 'ref', (now, was) => movedRef(now, was, lines), says),
  );
