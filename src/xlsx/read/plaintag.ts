/** A cell's start tag as Excel writes nearly every one, read into one record that is used again for the next. */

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

export const newPlainCell = (): PlainCell => ({
  col: 0,
  s: 0,
  type: 'n',
  formula: false,
  marked: false,
  from: -1,
  to: -1,
});

/** What a formula's tag says after its name, as Excel writes it. */
export const PLAIN_FORMULA = /^(?: \w+="[\w:]*")*\/?$/;

const QUOTE = 0x22;
const SPACE = 0x20;

const isDigit = (code: number): boolean => code >= 0x30 && code <= 0x39;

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
