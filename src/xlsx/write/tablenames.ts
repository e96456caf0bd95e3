/** Formulas rewritten where they name tables: of a copied sheet they mean its own. */
import { EXCEL_NAMES } from '../formula/excelnames.ts';
import {
  areaAt,
  bracketAt,
  functionName,
  numberAt,
  otherBookAt,
  prefixAt,
  runEnd,
  stringEnd,
} from '../formula/references.ts';
import { formulaElements } from './formulaelements.ts';
import { encodeFormula, spliced } from './splice.ts';
import type { Splice } from './types.ts';

/** A table's name in capitals, to its new one. */
export type TableNames = ReadonlyMap<string, string>;

const BANG = 33;
const CALLED = 40;
const BRACKET = 91;

/**
 * A formula with the tables that it names renamed; the very text where it names none of them. Defined names are found in the
 * same way, and may also be `called`, as a function is.
 */
export function renameTables(text: string, names: TableNames, { called = false } = {}): string {
  if (names.size === 0) return text;
  let now = '';
  let kept = 0;
  for (let at = 0; at < text.length; ) {
    const char = text[at];
    if (char === '"') {
      const end = stringEnd(text, at);
      if (end < 0) return text;
      at = end;
      continue;
    }
    if (char === '[' && !otherBookAt(text, at)) {
      const length = bracketAt(text, at);
      if (length < 0) return text;
      at += length;
      continue;
    }
    const prefix = prefixAt(text, at);
    if (prefix === null) return text;
    if (prefix.used > 0) {
      // What follows is a sheet's own, which no table is.
      at = Math.max(at + prefix.used, runEnd(text, at + prefix.used));
      continue;
    }
    const plain = areaAt(text, at)?.len ?? numberAt(text, at);
    if (plain > 0) {
      at += plain;
      continue;
    }
    const end = runEnd(text, at);
    const word = text.slice(at, end);
    const name = end === at ? undefined : names.get(word.toUpperCase());
    const after = text.charCodeAt(end);
    const isFunction = after === CALLED && (!called || EXCEL_NAMES.has(functionName(word)));
    if (name !== undefined && !isFunction && after !== BANG) {
      now += text.slice(kept, at) + name;
      kept = end;
    }
    at = Math.max(end, at + 1);
    // Columns are often called by a year, and "[2024]" alone would be another workbook.
    if (end === at && after === BRACKET) at += Math.max(0, bracketAt(text, at));
  }
  return kept === 0 ? text : now + text.slice(kept);
}

/** Renames tables in all formulas that a part's elements hold. */
export function renameTablesIn(text: string, locals: ReadonlySet<string>, names: TableNames): string {
  if (names.size === 0) return text;
  const splices: Splice[] = [];
  for (const formula of formulaElements(text, locals)) {
    const now = renameTables(formula.text, names);
    if (now !== formula.text) splices.push({ at: formula.from, end: formula.to, insert: encodeFormula(now) });
  }
  return spliced(text, splices, 'tablenames: two formulas overlap');
}
