/**
 * Defined names: which texts Excel takes as one and what one made here may stand for, when two are the same and in which
 * order Excel keeps them; read from the workbook part, and written into it.
 */

import { type FormulaContext, fileFormula } from '../calc/typedformula.ts';
import { parse } from '../formula/parser.ts';
import { parseFormula, readsAsCell } from '../formula/references.ts';
import { compare, equal } from '../formula/textorder.ts';
import type { ScannedRef } from '../formula/types.ts';
import { orNull } from '../formula/unsupported.ts';
import type { Refusal } from '../numbers/refusal.ts';
import { firstNot } from '../read/ordered.ts';
import { speltAttr, wordsAttr } from '../read/spelling.ts';
import { attr, decodeText, findTag, findTags, flagAttr, numberAttr } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { closeOf, endOf, innerOf } from '../write/elements.ts';
import { applySplices, attrsMarkup, encodeFormula, opened, prefixOf, withColon } from '../write/splice.ts';
import type { Attribute, Splice } from '../write/types.ts';
import type { NameChange, NameElement, NamePlace } from './types.ts';

// ---- Which texts are names ----------------------------------------------------------------------------------------------

const MOST_CHARACTERS = 255;

/** Why a text cannot be a name, in one sentence, or null. */
export function nameProblem(name: string): string | null {
  if (name === '') return 'Give the name.';
  if (name.length > MOST_CHARACTERS) return 'A name is 255 characters at most.';
  if (/\s/.test(name)) return 'A name has no spaces in it. Join the words with _, like Sales_2026.';
  const odd = [...name].find(char => !/^[\p{L}0-9_.?\\]$/u.test(char));
  if (odd !== undefined) return `A name holds letters, digits and _ . ? \\ only — not ${odd}.`;
  if (!/^[\p{L}_\\]/u.test(name)) return 'A name begins with a letter, _ or \\.';
  if (/^(?:true|false)$/i.test(name)) return `${name} is TRUE or FALSE to a formula, so it cannot be a name.`;
  if (/^_xl/i.test(name)) return 'A name beginning _xl is one Excel keeps for itself.';
  if (/^print_(?:area|titles)$/i.test(name)) {
    return `${name} is the name kept for what a sheet prints. Set that in Paper instead.`;
  }
  if (/^\\.$/u.test(name)) return 'A backslash and one character cannot be a name. Make it longer.';
  const cell = readsAsCell(name);
  if (cell === 'a1') return `${name} is a cell, so it cannot be a name.`;
  if (cell === 'r1c1') {
    return `${name} reads as a cell the other way of writing cells (R1C1 is row 1, column 1), so it cannot be a name.`;
  }
  const unplaced = unplacedIn(name);
  return unplaced === undefined
    ? null
    : `A name with ${unplaced} in it is not built yet: where Excel puts it among the others was not asked.`;
}

/** The first character whose place among others is not known. */
const unplacedIn = (name: string): string | undefined =>
  [...name].find(char => orNull(() => compare(char, 'a')) === null);

// ---- What one stands for ----------------------------------------------------------------------------------------------------

type StandsFor = { readonly ok: true; readonly text: string } | Refusal;

/** What was typed for a name to stand for, "=" and all, as the file writes it. */
export function standsFor(typed: string, context: FormulaContext): StandsFor {
  const text = typed.trimEnd();
  if (!/^=\s*\S/.test(text)) {
    return { ok: false, why: 'What it stands for starts with =, like =Sheet1!$B$2 or =0.2.' };
  }
  const written = fileFormula(text, context);
  if (!written.ok) {
    const blocks = !parse(text.slice(1)).ok && parse(`(${text.slice(1)})`).ok;
    return blocks
      ? { ok: false, why: 'A name for more than one block of cells at once is not built yet. Give it one block.' }
      : written;
  }
  for (const ref of parseFormula(written.text).refs) {
    const why = ref.external ? null : refProblem(ref);
    if (why !== null) return { ok: false, why };
  }
  return { ok: true, text: written.text };
}

function refProblem({ kind, sheet, abs }: ScannedRef): string | null {
  if (sheet === null) return 'Name the sheet too, like =Sheet1!$B$2.';
  if (abs.top && abs.bottom && abs.left && abs.right) return null;
  if (kind === 'cols') return 'A name stands for fixed columns here, written with $, like =Sheet1!$A:$A.';
  if (kind === 'rows') return 'A name stands for fixed rows here, written with $, like =Sheet1!$1:$1.';
  return 'A name stands for fixed cells here, written with $, like =Sheet1!$B$2. One whose cells move with where it is used is not built yet.';
}

// ---- One name, and the order ------------------------------------------------------------------------------------------------

/** Whether two names are one: capitals aside, and "æ" as "ae". */
export const sameName = (a: string, b: string): boolean => a === b || equal(a, b);

/** A name as it is shown: Excel marks those that it keeps for itself. */
export const shownName = (name: string): string => name.replace(/^_xlnm\./, '');

/**
 * The order in which Excel keeps names. Of one name, those of sheets come first, in the order of their tabs. Throws
 * `Unsupported` for characters whose place is not known.
 */
export function compareNames(a: NamePlace, b: NamePlace): number {
  const byName = compare(shownName(a.name), shownName(b.name));
  if (byName !== 0 || a.scope === b.scope) return byName;
  if (a.scope < 0) return 1;
  return b.scope < 0 ? -1 : a.scope - b.scope;
}

// ---- Read -------------------------------------------------------------------------------------------------------------------

const KNOWN: readonly string[] = ['name', 'comment', 'localSheetId', 'hidden', 'xml:space'];

/** The texts last read: each step of a change asks for the names of the same one or two. */
let recent: readonly { readonly text: string; readonly names: readonly NameElement[] }[] = [];

/** Every `definedName`, in the file's order. */
export function namesIn(text: string): readonly NameElement[] {
  const known = recent.find(one => one.text === text);
  if (known) return known.names;
  const names = namesRead(text);
  recent = [{ text, names }, ...recent.slice(0, 1)];
  return names;
}

function namesRead(text: string): readonly NameElement[] {
  const list = findTag(text, 'definedNames');
  if (!list || list.empty) return [];
  return findTags(text, 'definedName', list.end, closeOf(text, list)?.at ?? text.length).map(tag => ({
    name: attr(tag, 'name') ?? '',
    scope: numberAttr(tag, 'localSheetId') ?? -1,
    text: decodeText(innerOf(text, tag)),
    comment: wordsAttr(tag, 'comment'),
    hidden: flagAttr(tag, 'hidden'),
    start: tag.start,
    end: endOf(text, tag),
  }));
}

// ---- Written ----------------------------------------------------------------------------------------------------------------

type Written = NonNullable<NameChange['now']>;

/** A `definedName`. `others` are attributes that this app does not know, which stay on a name of the file. */
function nameXml(
  prefix: string,
  { name, scope, text, comment, hidden }: Written,
  others: readonly Attribute[] = [],
): string {
  const attributes: Attribute[] = [['name', name]];
  if (comment) attributes.push(['comment', speltAttr(comment)]);
  if (scope >= 0) attributes.push(['localSheetId', String(scope)]);
  if (hidden) attributes.push(['hidden', '1']);
  attributes.push(...others);
  if (/^\s|\s$/.test(text)) attributes.push(['xml:space', 'preserve']);
  const element = `${withColon(prefix)}definedName`;
  return `<${element}${attrsMarkup(attributes)}>${encodeFormula(text)}</${element}>`;
}

/** A name on its way into the list. */
type MadeName = { readonly now: Written; readonly markup: string };

const keyOf = ({ name, scope }: NamePlace): string => `${scope}:${name}`;

/**
 * The workbook part's text with names changed, one after the other: renamed and taken away first, then made. A sheet with
 * thousands of names of its own brings as many with each copy, so the list is read and written once for all of them.
 */
export function withNames(text: string, changes: readonly NameChange[]): string {
  if (changes.length === 0) return text;
  const prefix = prefixOf(findTag(text, 'workbook')?.name ?? '');
  const names = namesIn(text);
  // Of two written alike, the first is meant.
  const left = new Map(names.toReversed().map(one => [keyOf(one), one] as const));
  const made = new Map<string, MadeName>();
  const splices: Splice[] = [];
  for (const { was, now } of changes) {
    const own = was && elementOf(left, was);
    if (was && !own && !made.delete(keyOf(was))) throw new Error(`names: there is no name ${was.name} to change`);
    const tag = own && findTag(text, 'definedName', own.start);
    const others = [...(tag?.attrs ?? [])].filter(([name]) => !KNOWN.includes(name));
    const markup = now ? nameXml(prefix, now, others) : '';
    const stays = now && own && now.name === own.name && now.scope === own.scope && now.hidden === own.hidden;
    if (own) {
      left.delete(keyOf(own));
      splices.push({ at: own.start, end: own.end, insert: stays ? markup : '' });
    }
    if (now && !stays) made.set(keyOf(now), { now, markup });
  }
  const isEmpty = made.size === 0 && splices.length === names.length && splices.every(({ insert }) => insert === '');
  return isEmpty ? withoutList(text) : withMade(text, splices, [...made.values()], prefix);
}

/** A name of the file by its own spelling; another program may have left one that is the same to Excel. */
const elementOf = (left: ReadonlyMap<string, NameElement>, place: NamePlace): NameElement | null =>
  left.get(keyOf(place)) ??
  [...left.values()].findLast(one => one.scope === place.scope && sameName(one.name, place.name)) ??
  null;

/** What has to stand before the list of names, where there is none yet. */
const BEFORE_NAMES: readonly string[] = ['sheets', 'functionGroups', 'externalReferences'];

function withMade(text: string, changed: readonly Splice[], made: readonly MadeName[], prefix: string): string {
  if (made.length === 0) return applySplices(text, changed, 'name');
  const sorted = made.toSorted((a, b) => orderOf(a.now, b.now) ?? 0);
  const list = findTag(text, 'definedNames');
  if (list && !list.empty) {
    const gone = new Set(changed.flatMap(({ at, insert }) => (insert === '' ? at : [])));
    const staying = namesIn(text).filter(({ start }) => !gone.has(start));
    const placeOf = placesAmong(staying, list.end);
    const put = sorted.map(({ now, markup }): Splice => ({ at: placeOf(now), end: placeOf(now), insert: markup }));
    return applySplices(text, [...changed, ...put], 'name');
  }
  const markup = sorted.map(one => one.markup).join('');
  if (list) {
    const tag = opened(text.slice(list.start, list.end));
    return `${text.slice(0, list.start)}${tag}${markup}</${list.name}>${text.slice(list.end)}`;
  }
  const last = BEFORE_NAMES.flatMap((local): TagRecord | [] => findTag(text, local) ?? []).at(-1);
  if (last === undefined) throw new Error('names: a workbook with no sheets');
  const at = endOf(text, last);
  const element = `${withColon(prefix)}definedNames`;
  return `${text.slice(0, at)}<${element}>${markup}</${element}>${text.slice(at)}`;
}

/** Null where the place of one of them is not known. */
const orderOf = (a: NamePlace, b: NamePlace): number | null => orNull(() => compareNames(a, b));

/**
 * Where a new name goes in the text: behind the last that comes before it. Another program may have left the list in any
 * order, so each is asked of by the least name from there on. One whose place is not known is passed by.
 */
function placesAmong(names: readonly NameElement[], start: number): (name: NamePlace) => number {
  const leastFrom: (NameElement | null)[] = [];
  let least: NameElement | null = null;
  for (let at = names.length - 1; at >= 0; at--) {
    const one = names[at]!;
    if (unplacedIn(one.name) === undefined && (least === null || (orderOf(one, least) ?? 1) < 0)) least = one;
    leastFrom[at] = least;
  }
  const isBefore = (one: NameElement | null, name: NamePlace): boolean => one !== null && (orderOf(one, name) ?? 1) < 0;
  return name => names[firstNot(names.length, at => isBefore(leastFrom[at]!, name)) - 1]?.end ?? start;
}

/** The file format has no empty list. */
function withoutList(text: string): string {
  const list = findTag(text, 'definedNames');
  return list ? text.slice(0, list.start) + text.slice(endOf(text, list)) : text;
}
