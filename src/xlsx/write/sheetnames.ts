/**
 * A sheet's name: whether it is taken, whether two names name one sheet, and formulas rewritten when sheets are renamed, or the
 * columns of tables.
 *
 * A rename replaces sheet prefixes and columns in brackets and nothing else, all of them at once against the names as they
 * stood, so that two sheets can swap their names.
 */

import { parseFormula } from '../formula/references.ts';
import { writtenPrefix } from '../formula/sheetprefix.ts';
import { columnsRenamed } from '../formula/structured.ts';
import { decodeText, textEnd } from '../read/tags.ts';
import { applySplices, encodeFormula } from './splice.ts';
import type { PartRename, RenameMap, Splice } from './types.ts';

export { bareName, writtenName } from '../formula/sheetprefix.ts';

/** Excel matches sheet names whatever their case. */
export function sameName(a: unknown, b: unknown): boolean {
  return String(a).toUpperCase() === String(b).toUpperCase();
}

/** In letters. */
export const LONGEST_NAME = 31;

/** Why a sheet cannot have this name, in one sentence, or null when it can. */
export function sheetNameProblem(wanted: string | null | undefined, others: readonly string[] = []): string | null {
  const name = String(wanted ?? '');
  if (name === '') return 'A sheet needs a name.';
  if (name.length > LONGEST_NAME) {
    return `That name is ${name.length} characters. A sheet's name is at most ${LONGEST_NAME}.`;
  }
  if (/[:\\/?*[\]]/.test(name)) {
    return "A sheet's name cannot have any of these in it:  :  \\  /  ?  *  [  ]";
  }
  if (/[\u0000-\u001f\u007f]/.test(name)) return "A sheet's name cannot have a line break or a tab in it.";
  // Half a character, or one that markup cannot hold: the workbook could not be opened again.
  if (/[\ufffe\uffff]/.test(name) || !name.isWellFormed()) {
    return "A sheet's name cannot have a character in it that no workbook can hold.";
  }
  if (name.startsWith("'") || name.endsWith("'")) {
    return "A sheet's name cannot begin or end with an apostrophe.";
  }
  if (sameName(name, 'History')) return '"History" is a name Excel keeps for itself. Choose another.';
  const clash = others.find(other => sameName(other, name));
  return clash === undefined ? null : `There is already a sheet called "${clash}".`;
}

/** Whether a text may name a sheet. Between quotation marks an apostrophe is written twice. */
export function mentions(text: string, name: string): boolean {
  const upper = text.toUpperCase();
  const wanted = name.toUpperCase();
  return upper.includes(wanted) || (wanted.includes("'") && upper.includes(wanted.replaceAll("'", "''")));
}

/** Under what a column of a table is renamed. */
export const columnKey = (table: string, column: string): string => `${table}[${column}]`.toUpperCase();

/** A formula with its prefixes and its tables' columns renamed; `bad` when it cannot be read. */
export function renameInFormula(
  text: string,
  map: RenameMap,
): { readonly text: string; readonly changed: boolean; readonly bad: boolean } {
  const scan = parseFormula(text);
  if (scan.bad) return { text, changed: false, bad: true };
  const renamed = (name: string) => map.get(name.toUpperCase());
  const splices: Splice[] = [];
  for (const { sheet, external, at, used } of scan.prefixes) {
    if (external || sheet === null) continue;
    const from = renamed(sheet.from);
    const to = sheet.to === null ? undefined : renamed(sheet.to);
    if (from === undefined && to === undefined) continue;
    splices.push({ at, end: at + used, insert: `${writtenPrefix(from ?? sheet.from, to ?? sheet.to)}!` });
  }
  for (const { table, spec, at } of scan.tables) {
    if (table === null) continue;
    const insert = columnsRenamed(spec, column => map.get(columnKey(table, column)));
    if (insert !== spec) splices.push({ at, end: at + spec.length, insert });
  }
  if (splices.length === 0) return { text, changed: false, bad: false };
  return { text: applySplices(text, splices, 'name'), changed: true, bad: false };
}

/**
 * Every formula of a part with its prefixes renamed; the formulas are the content of the elements named, whatever their
 * prefix. From the first formula on that cannot be read and may name a renamed sheet, nothing more is renamed, and the
 * caller refuses the change.
 */
export function renameInElements(text: string, locals: Iterable<string>, map: RenameMap): PartRename {
  const { splices, bad } = renameSplices(text, locals, map);
  return { text: applySplices(text, splices, 'name'), changed: splices.length, bad };
}

/** The spans that `renameInElements` changes. */
export function renameSplices(
  text: string,
  locals: Iterable<string>,
  map: RenameMap,
): { readonly splices: readonly Splice[]; readonly bad: string | null } {
  const splices: Splice[] = [];
  if (map.size === 0) return { splices, bad: null };
  const names = [...map.keys()].filter(key => !key.includes('['));
  // Within the brackets of its table some signs have an apostrophe before them.
  const columns = [...map.keys()].flatMap(key => {
    const at = key.indexOf('[');
    return at < 0 ? [] : [[key.slice(0, at), key.slice(at + 1, -1).replaceAll("'", '')] as const];
  });
  /** Formulas with brackets: a table's say the same in every row. */
  const known = new Map<string, ReturnType<typeof renameInFormula>>();
  let past = 0;
  for (const { 0: tag, 1: name, index } of text.matchAll(formulaTags(locals))) {
    const at = index + tag.length;
    // What CDATA holds may look like one.
    const end = index < past ? -1 : textEnd(text, at);
    if (end <= at || !text.startsWith(`</${name}`, end)) continue;
    past = end;
    const formula = decodeFormula(text.slice(at, end));
    const mentions = (): boolean => {
      const capitals = formula.toUpperCase();
      const isCalled = ([table, column]: readonly [string, string]): boolean =>
        capitals.includes(table) && capitals.replaceAll("'", '').includes(column);
      return names.some(one => capitals.includes(one)) || (formula.includes('[') && columns.some(isCalled));
    };
    const had = known.get(formula);
    if (had === undefined && !(names.length > 0 && formula.includes('!')) && !mentions()) continue;
    const answer = had ?? renameInFormula(formula, map);
    if (formula.includes('[')) known.set(formula, answer);
    if (answer.changed) {
      splices.push({ at, end, insert: encodeFormula(answer.text) });
    }
    if (answer.bad && mentions()) return { splices, bad: formula };
  }
  return { splices, bad: null };
}

/** The start tags of elements of these local names; a ">" inside an attribute's value does not end one. */
function formulaTags(locals: Iterable<string>): RegExp {
  const name = `(?:[A-Za-z_][\\w.-]*:)?(?:${[...locals].join('|')})`;
  return new RegExp(`<(${name})(?:\\s+[^\\s=<>"'/]+\\s*=\\s*(?:"[^"]*"|'[^']*'))*\\s*>`, 'g');
}

/** A formula as its element holds it, decoded. */
export function decodeFormula(raw: string): string {
  return decodeText(raw);
}
