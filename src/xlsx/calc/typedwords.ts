/**
 * What is said of words in a typed formula that stand for nothing: text without its quotation marks, a sheet's name
 * without its own, a function without its brackets, a name that the workbook does not have.
 */
import { FACTS, FUNCTION_HELP, FUNCTIONS } from '../formula/functions/index.ts';
import { areaAt, skipSpaces } from '../formula/references.ts';

/** Words side by side, as in New York, up to what joins two conditions; none that is called or names a sheet. */
const MORE_WORDS = /(?: +(?!(?:and|or|xor)\b)[\p{L}\p{N}_][\p{L}\p{N}\p{M}_.]*(?![\p{L}\p{N}\p{M}_.]| *[(!:[]))+/iuy;

/** Where the words end that go on from one. */
export function wordsEnd(text: string, at: number): number {
  MORE_WORDS.lastIndex = at;
  return MORE_WORDS.test(text) ? MORE_WORDS.lastIndex : at;
}

const SHOWN = 40;
const quoted = (words: string): string => `"${words.length > SHOWN ? `${words.slice(0, SHOWN)}…` : words}"`;

/** Of words that are no names. */
export function noNames(words: readonly string[]): string {
  const each = [...new Set(words)].slice(0, 4).map(quoted);
  const named = each.length === 1 ? each[0] : `${each.slice(0, -1).join(', ')} or ${each.at(-1)}`;
  return `There is no name ${named} in this workbook. Write text in quotation marks, and figures by their cells, like B2.`;
}

/**
 * Of a function that ends at a place without brackets: where it takes nothing in them, is all that was typed, or stands
 * right before what it is to work on. Null elsewhere, for Price and Days are words of many workbooks.
 */
export function noBrackets(fn: string, text: string, end: number): string | null {
  const next = skipSpaces(text, end);
  const alone = text.trim().length === fn.length;
  const lacks = alone || /["\d]/.test(text[next] ?? '') || areaAt(text, next) !== null;
  if (!lacks && FUNCTIONS.get(fn)?.min !== 0) return null;
  const { args = '…' } = FUNCTION_HELP.find(({ name }) => name === fn) ?? {};
  return `${fn} is written with brackets: ${fn}(${args}).`;
}

/** Of a function named as an argument, from 0, of one that takes a LAMBDA; null in every other. */
export function namedAlone(fn: string, within: string, arg: number): string | null {
  const gives = FACTS.get(within)?.gives;
  if (gives === undefined) return null;
  const names = [...'xyzuvwabcdefg'].slice(0, gives === 'lists' ? arg : gives).join(',');
  return `${fn} named on its own, for MAP and the like to use, is not built yet. Write it as a LAMBDA: LAMBDA(${names},${fn}(${names})).`;
}

/** Of AND and its kin between two conditions, as one says them; null for any other word. */
export function joinsBefore(word: string): string | null {
  const fn = word.toUpperCase();
  return /^(?:AND|OR|XOR)$/.test(fn) ? `${fn} stands in front of what it joins: ${fn}(A1=1,A2=2).` : null;
}

export const noSheet = (name: string): string => `There is no sheet called "${name}" in this workbook.`;

/** The name of several words that stands before a "!" without quotation marks; null without one. */
export function sheetAfter(text: string, at: number): string | null {
  SHEET_OF_WORDS.lastIndex = at;
  return SHEET_OF_WORDS.exec(text)?.[0] ?? null;
}

const SHEET_OF_WORDS = /[\p{L}\p{N}\p{M}_.]+(?: +[\p{L}\p{N}\p{M}_.]+)+(?=!)/uy;

/** Of a word between two figures, where Excel wants a sign. */
export const noSign = (word: string): string => `In the place of ${quoted(word)} belongs a sign: + - * / or &.`;

/** Of a value right before a bracket, as one multiplies by hand. */
export const NO_SIGN_BEFORE = 'A sign is missing in front of a bracket, such as * in A1*(B1+1).';

export const SIDE_BY_SIDE =
  'Two things stand side by side with no sign between them, such as + or & — Excel would not take this formula.';

/** Of ":" beside something that is no cells. */
export const NOT_TO_CELLS =
  'On both sides of ":" there have to be cells, as in A1:B5 — Excel would not take this formula.';

export const NOT_JOINED = 'Commas in brackets join cells alone, as in (A1,B5) — Excel would not take this formula.';

/** Of a value given to a function that works on cells alone. */
export const worksOnCells = (fn: string): string =>
  `${fn} works on cells, such as A1:A9, not on values that are typed or worked out. Put those into cells first.`;

/** Of a function in such a place whose answer may be cells in Excel. */
export const maybeCells = (fn: string): string =>
  `What ${fn} answers is not taken as cells here. Put it into cells first, and name those.`;

type Sheets = readonly { readonly name: string }[];

/** Of marks that Excel never takes, wherever they stand in a formula that is refused; null without any. */
export function wrongMarks(typed: string, sheets: Sheets): string | null {
  // Without texts and the sheets named as Excel wants them, each as long as it was.
  const bare = typed.toLowerCase().replace(/"[^"]*"|'(?:[^']|'')*'!/g, found => ' '.repeat(found.length));
  for (const { name } of sheets) {
    const at = bare.indexOf(`${name.toLowerCase()}!`);
    if (at < 0 || /^[\p{L}_][\p{L}\p{N}_.]*$/u.test(name) || /[\p{L}\p{N}_.]/u.test(bare[at - 1] ?? '')) continue;
    const [cell] = /^\$?[A-Z]{1,3}\$?\d+/i.exec(typed.slice(at + name.length + 1)) ?? ['A1'];
    return `In a formula the name of this sheet goes in quotation marks: '${name.replaceAll("'", "''")}'!${cell.toUpperCase()}.`;
  }
  const [, marked] = /'([^']+)'/.exec(bare) ?? [];
  const sheet = sheets.find(({ name }) => name.toLowerCase() === marked);
  if (sheet) return `Between a sheet's name and its cell stands a "!": '${sheet.name}'!B2.`;
  if (marked !== undefined || /[“”„‟«»]/.test(bare))
    return 'Text stands between straight double quotation marks: "yes".';
  return /[=!][=<>]/.test(bare.slice(1)) ? 'Values are compared with =, <>, <, >, <= or >=.' : null;
}
