/**
 * A row's cells gone through without a record of each, for questions about very many: their stored values, which of them
 * are filled, what they add up to. It reads only what is written exactly as Excel writes plain cells; anything else sends
 * the whole row to `cellsOf`.
 */
import type { RowEntry } from './types.ts';

/** A cell as its row's text has it. */
export type PlainCell = {
  col: number;
  /** The index of its format. */
  s: number;
  /** As written, "n" where the cell names none. */
  type: string;
  formula: boolean;
  /** It names a record of the workbook's metadata. */
  marked: boolean;
  /** Where the text of its value lies; `from` is -1 for a cell without a value. */
  from: number;
  to: number;
};

/** The cell holds something: a formula, a text of its own or a value that is not empty. */
export const isPlainFilled = ({ type, formula, from, to }: PlainCell): boolean =>
  formula || to > from || (type === 'inlineStr' && from >= 0);

const QUOTE = 0x22;
const LT = 0x3c;
const GT = 0x3e;
const SLASH = 0x2f;
const SPACE = 0x20;
const F = 0x66;

const isDigit = (code: number): boolean => code >= 0x30 && code <= 0x39;

export const newPlainCell = (): PlainCell => ({
  col: 0,
  s: 0,
  type: 'n',
  formula: false,
  marked: false,
  from: -1,
  to: -1,
});

/**
 * Visits a row's cells, handing out the same record each time. False for a row that has to be read whole; some of its
 * cells were visited then, each as `cellsOf` reads it too. `source` is the text that the row's offsets count in.
 */
export function plainCells(source: string, row: RowEntry, visit: (cell: PlainCell) => void): boolean {
  if (row.empty) return true;
  const cell = newPlainCell();
  let at = row.start;
  while (at < row.end) {
    at = readCell(source, at, cell);
    if (at < 0) return false;
    visit(cell);
  }
  return at === row.end;
}

/** Reads the cell that begins at `at` and answers where it ends; -1 for one not written plainly. */
function readCell(source: string, start: number, cell: PlainCell): number {
  let at = readPlainTag(source, start, '<c', cell);
  cell.formula = false;
  cell.from = cell.to = -1;
  if (at < 0) return -1;
  if (source.charCodeAt(at) === SLASH) return source.charCodeAt(at + 1) === GT ? at + 2 : -1;
  if (source.charCodeAt(at++) !== GT) return -1;
  if (cell.type === 'inlineStr') return readText(source, at, cell);
  if (source.charCodeAt(at + 1) === F) {
    cell.formula = true;
    at = pastFormula(source, at);
    if (at < 0) return -1;
  }
  if (source.charCodeAt(at + 1) === SLASH) return source.startsWith('</c>', at) ? at + 4 : -1;
  if (source.charCodeAt(at + 2) === SLASH) {
    cell.from = cell.to = at;
    return source.startsWith('<v/></c>', at) ? at + 8 : -1;
  }
  return readValue(source, at, '<v', '</v></c>', cell);
}

/** What follows a cell's name. */
export const ADDRESS = ' r="';

/** Reads a cell's address, format and type, and answers where its attributes end; `open` is how the tag begins. */
export function readPlainTag(source: string, start: number, open: string, cell: PlainCell): number {
  const letters = start + open.length + ADDRESS.length;
  if (!source.startsWith(open, start) || !source.startsWith(ADDRESS, start + open.length)) return -1;
  let at = letters;
  let code = source.charCodeAt(at);
  for (cell.col = 0; code >= 0x41 && code <= 0x5a; code = source.charCodeAt(++at)) {
    cell.col = cell.col * 26 + code - 0x40;
  }
  const digits = at;
  if (at === letters || at > letters + 3) return -1;
  while (isDigit(code)) code = source.charCodeAt(++at);
  if (at === digits || code !== QUOTE) return -1;
  at++;
  cell.s = 0;
  cell.type = 'n';
  cell.marked = false;
  return source.charCodeAt(at) === SPACE ? readAttributes(source, at, cell) : at;
}

function readAttributes(source: string, start: number, cell: PlainCell): number {
  let at = start;
  if (source.startsWith(' s="', at)) {
    for (at += 4; isDigit(source.charCodeAt(at)); at++) cell.s = cell.s * 10 + source.charCodeAt(at) - 0x30;
    if (source.charCodeAt(at++) !== QUOTE) return -1;
  }
  if (source.startsWith(' t="', at)) {
    const type = TYPES.find(one => source.startsWith(one, at + 4) && source.charCodeAt(at + 4 + one.length) === QUOTE);
    if (type === undefined) return -1;
    cell.type = type;
    at += 5 + type.length;
  }
  if (source.startsWith(' cm="', at)) {
    cell.marked = true;
    for (at += 5; isDigit(source.charCodeAt(at)); at++);
    if (source.charCodeAt(at++) !== QUOTE) return -1;
  }
  return at;
}

const TYPES: readonly string[] = ['s', 'str', 'b', 'e', 'n', 'inlineStr'];

/** The text of a cell that keeps it itself, where it is one run without formatting. */
const readText = (source: string, at: number, cell: PlainCell): number =>
  source.startsWith('<is>', at) ? readValue(source, at + 4, '<t', '</t></is></c>', cell) : -1;

/** What an element may say besides its name: that blanks at the ends of its text count. */
const SPACED = ' xml:space="preserve">';

/** Takes an element's text for the cell's value, and answers where the cell ends. */
function readValue(source: string, start: number, open: string, close: string, cell: PlainCell): number {
  if (!source.startsWith(open, start)) return -1;
  const tag = start + open.length;
  const from = source.charCodeAt(tag) === GT ? tag + 1 : source.startsWith(SPACED, tag) ? tag + SPACED.length : -1;
  const to = from < 0 ? -1 : source.indexOf('<', from);
  if (to < 0 || !source.startsWith(close, to)) return -1;
  cell.from = from;
  cell.to = to;
  return to + close.length;
}

/** Where a formula element without markup inside it ends; -1 for any other. */
function pastFormula(source: string, from: number): number {
  const tag = source.indexOf('>', from);
  const next = source.indexOf('<', from + 1);
  // An attribute may hold a ">": no plain one has more than letters, digits and marks of a reference.
  if (source.charCodeAt(from) !== LT || tag < 0 || (next >= 0 && next < tag)) return -1;
  if (tag > from + 2 && !PLAIN_FORMULA.test(source.slice(from + 2, tag))) return -1;
  if (source.charCodeAt(tag - 1) === SLASH) return tag + 1;
  return source.startsWith('</f>', next) ? next + 4 : -1;
}

/** What a formula's tag says after its name, as Excel writes it. */
export const PLAIN_FORMULA = /^(?: \w+="[\w:]*")*\/?$/;
