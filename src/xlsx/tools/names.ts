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
import { speltAttr, wordsAttr } from '../read/spelling.ts';
import { attr, decodeText, findTag, findTags, flagAttr, numberAttr } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { closeOf, endOf, innerOf } from '../write/elements.ts';
import { attrsMarkup, encodeFormula, opened, prefixOf, withColon } from '../write/splice.ts';
import type { Attribute } from '../write/types.ts';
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
  const unplaced = [...name].find(char => orNull(() => compare(char, 'a')) === null);
  return unplaced === undefined
    ? null
    : `A name with ${unplaced} in it is not built yet: where Excel puts it among the others was not asked.`;
}

// ---- What one stands for ----------------------------------------------------------------------------------------------------

type StandsFor = { readonly ok: true; readonly text: string } | { readonly ok: false; readonly why: string };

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

/** The workbook part's text with names changed, one after the other: renamed and taken away first, then made. */
export const withNames = (text: string, changes: readonly NameChange[]): string => changes.reduce(withName, text);

function withName(text: string, { was, now }: NameChange): string {
  const prefix = prefixOf(findTag(text, 'workbook')?.name ?? '');
  const own = was && elementOf(text, was);
  if (was && !own) throw new Error(`names: there is no name ${was.name} to change`);
  const tag = own && findTag(text, 'definedName', own.start);
  const others = [...(tag?.attrs ?? [])].filter(([name]) => !KNOWN.includes(name));
  const stays = now && own && now.name === own.name && now.scope === own.scope && now.hidden === own.hidden;
  if (stays) return text.slice(0, own.start) + nameXml(prefix, now, others) + text.slice(own.end);
  const left = own ? text.slice(0, own.start) + text.slice(own.end) : text;
  return now ? withNew(left, now, nameXml(prefix, now, others), prefix) : withoutEmptyList(left);
}

/** A name of the file by its own spelling; another program may have left one that is the same to Excel. */
function elementOf(text: string, { name, scope }: NamePlace): NameElement | null {
  const there = namesIn(text).filter(one => one.scope === scope);
  return there.find(one => one.name === name) ?? there.find(one => sameName(one.name, name)) ?? null;
}

/** What has to stand before the list of names, where there is none yet. */
const BEFORE_NAMES: readonly string[] = ['sheets', 'functionGroups', 'externalReferences'];

function withNew(text: string, name: Written, markup: string, prefix: string): string {
  const list = findTag(text, 'definedNames');
  if (list?.empty) {
    const tag = opened(text.slice(list.start, list.end));
    return `${text.slice(0, list.start)}${tag}${markup}</${list.name}>${text.slice(list.end)}`;
  }
  if (list) {
    // One that another program wrote, and whose place is not known, is passed by.
    const before = namesIn(text).findLast(one => (orNull(() => compareNames(one, name)) ?? 1) < 0);
    const at = before?.end ?? list.end;
    return text.slice(0, at) + markup + text.slice(at);
  }
  const last = BEFORE_NAMES.flatMap((local): TagRecord | [] => findTag(text, local) ?? []).at(-1);
  if (last === undefined) throw new Error('names: a workbook with no sheets');
  const at = endOf(text, last);
  const element = `${withColon(prefix)}definedNames`;
  return `${text.slice(0, at)}<${element}>${markup}</${element}>${text.slice(at)}`;
}

/** The file format has no empty list. */
function withoutEmptyList(text: string): string {
  const list = findTag(text, 'definedNames');
  return list && namesIn(text).length === 0 ? text.slice(0, list.start) + text.slice(endOf(text, list)) : text;
}
