/**
 * A row's cells gone through without a record of each, for those who need the stored values of very many. It reads only
 * what is written exactly as Excel writes plain cells; anything else sends the whole row to `cellsOf`.
 */
import type { RowEntry } from './types.ts';

const QUOTE = 0x22;
const GT = 0x3e;

/** A value with blanks at an end. */
const SPACED = '<v xml:space="preserve">';

const isDigit = (code: number): boolean => code >= 0x30 && code <= 0x39;

/** A cell's column, its type as written ("n" where it names none) and where its value's text lies. */
export type PlainVisit = (col: number, type: string, from: number, to: number) => void;

/**
 * Visits the cells that hold a value. False for a row that has to be read whole; some of its cells were visited then, each
 * as `cellsOf` reads it too. `source` is the text that the row's offsets count in.
 */
export function plainCells(source: string, row: RowEntry, visit: PlainVisit): boolean {
  if (row.empty) return true;
  let at = row.start;
  while (at < row.end) {
    if (!source.startsWith('<c r="', at)) return false;
    at += 6;
    const letters = at;
    let col = 0;
    let code = source.charCodeAt(at);
    for (; code >= 0x41 && code <= 0x5a; code = source.charCodeAt(++at)) col = col * 26 + code - 0x40;
    const digits = at;
    if (at === letters || at > letters + 3) return false;
    while (isDigit(code)) code = source.charCodeAt(++at);
    if (at === digits || code !== QUOTE) return false;
    at++;
    if (source.startsWith(' s="', at)) {
      for (at += 4; isDigit(source.charCodeAt(at)); at++);
      if (source.charCodeAt(at++) !== QUOTE) return false;
    }
    let type = 'n';
    if (source.startsWith(' t="', at)) {
      const close = source.indexOf('"', at + 4);
      type = source.slice(at + 4, close);
      if (!TYPES.has(type)) return false;
      at = close + 1;
    }
    if (source.startsWith(' cm="', at)) {
      for (at += 5; isDigit(source.charCodeAt(at)); at++);
      if (source.charCodeAt(at++) !== QUOTE) return false;
    }
    if (source.startsWith('/>', at)) {
      at += 2;
      continue;
    }
    if (source.charCodeAt(at) !== GT) return false;
    const counted = source.startsWith('<f', at + 1);
    at = counted ? pastFormula(source, at + 1) : at + 1;
    if (at < 0) return false;
    // A formula without its result is no empty cell.
    if (counted && type === 'n' && /^<v(?:\/>|><)/.test(source.slice(at, at + 4))) return false;
    if (source.startsWith('<v/></c>', at)) {
      visit(col, type, at, at);
      at += 8;
      continue;
    }
    const value = source.startsWith('<v>', at) ? at + 3 : source.startsWith(SPACED, at) ? at + SPACED.length : -1;
    const close = value < 0 ? -1 : source.indexOf('<', value);
    if (close < 0 || !source.startsWith('</v></c>', close)) return false;
    visit(col, type, value, close);
    at = close + 8;
  }
  return at === row.end;
}

const TYPES: ReadonlySet<string> = new Set(['n', 's', 'b', 'str', 'e']);

/** Where a formula element without markup inside it ends; -1 for any other. */
function pastFormula(source: string, from: number): number {
  const tag = source.indexOf('>', from);
  const next = source.indexOf('<', from + 1);
  // An attribute may hold a ">": no plain one has more than letters, digits and marks of a reference.
  if (tag < 0 || (next >= 0 && next < tag)) return -1;
  if (tag > from + 2 && !PLAIN_TAG.test(source.slice(from + 2, tag))) return -1;
  if (source.charCodeAt(tag - 1) === 0x2f) return tag + 1;
  return source.startsWith('</f>', next) ? next + 4 : -1;
}

const PLAIN_TAG = /^(?: \w+="[\w:]*")*\/?$/;
