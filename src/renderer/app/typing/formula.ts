/**
 * A formula while it is typed: its text and a place in it, and no workbook behind it. Text between double quotes is never a
 * reference, and a name before "(" is a function, never a cell: LOG10( is not the cell LOG10.
 */

import { cellRef, colName, colOf } from '../../../bridge/cellref.ts';
import type { Area } from '../../../bridge/types.ts';
import { MAX_COL, MAX_ROW } from '../state.ts';
import type { PointedBlock } from '../types.ts';

/** The references' colours, in the order they are handed out. */
export const COLOURS = [
  '#2563eb',
  '#dc2626',
  '#7c3aed',
  '#15803d',
  '#c2410c',
  '#db2777',
  '#0e7490',
  '#854d0e',
] as const;

const WORD = /[A-Za-z0-9_.$\u00a1-\uffff]/;
/** After these a value comes next. */
const BEFORE_VALUE = '=(,+-*/^&<>:{;';

const isWord = (char: string | undefined): boolean => char !== undefined && WORD.test(char);
/** At the number pad a formula begins with its sign. */
export const isFormula = (text: unknown): text is string => typeof text === 'string' && /^[-+=]/.test(text);

// --- Strings -------------------------------------------------------------------------------------------------------

type StringSpan = readonly [start: number, end: number, closed: boolean];

/** The string that opens at a double quote; two quotes in a row stand for one inside it. */
function stringAt(text: string, start: number): StringSpan {
  for (let at = start + 1; ; at += 2) {
    at = text.indexOf('"', at);
    if (at < 0) return [start, text.length, false];
    if (text[at + 1] !== '"') return [start, at + 1, true];
  }
}

export function insideString(text: string, at: number): boolean {
  for (let open = text.indexOf('"'); open >= 0 && open < at; ) {
    const [, end, closed] = stringAt(text, open);
    if (!closed || end > at) return true;
    open = text.indexOf('"', end);
  }
  return false;
}

// --- References ----------------------------------------------------------------------------------------------------

export type TypedRef = Area & {
  readonly start: number;
  readonly end: number;
  readonly text: string;
  /** Without its quotes; null when none is written. */
  readonly sheet: string | null;
  readonly whole: 'cols' | 'rows' | null;
  /** The same cells have the same key, however they are written. */
  readonly key: string;
};

const NAME_START = 'A-Za-z_\\u00a1-\\uffff';
const SHEET = `(?:'(?:[^']|'')+'|[${NAME_START}][${NAME_START}0-9.]*)!`;
const CELL = '\\$?[A-Za-z]{1,3}\\$?\\d{1,7}';
const COLUMN = '\\$?[A-Za-z]{1,3}';
const ROW = '\\$?\\d{1,7}';
const REFERENCE = new RegExp(`(${SHEET})?(${CELL}(?::${CELL})?|${COLUMN}:${COLUMN}|${ROW}:${ROW})`, 'y');
const ERROR_VALUE = /#(?:[A-Za-z0-9/]+[!?]?)?/y;
const QUOTED = /'(?:[^']|'')*'?/y;
const NAME = /[A-Za-z0-9_.$!\u00a1-\uffff]*/y;

const endOf = (pattern: RegExp, text: string, at: number): number => {
  pattern.lastIndex = at;
  return pattern.test(text) ? pattern.lastIndex : at;
};

type End = { readonly col: number; readonly row: number; readonly colFixed: boolean; readonly rowFixed: boolean };

function endRead(text: string): End {
  const [, colSign, letters, rowSign, digits] = /^(\$?)([A-Za-z]{0,3})(\$?)(\d*)$/.exec(text)!;
  // A row alone has its sign where a column's would be.
  const colFixed = colSign === '$' && letters !== '';
  const rowFixed = rowSign === '$' || (colSign === '$' && letters === '');
  // A row written as 0 is none of the sheet's; a row not written is 0.
  const row = digits === '' ? 0 : Number(digits) || -1;
  return { col: colOf(letters!), row, colFixed, rowFixed };
}

function blockRead(cells: string): (Area & Pick<TypedRef, 'whole'>) | null {
  const [a, b = a] = cells.split(':').map(endRead) as [End, End?];
  const whole = a.row === 0 && b.row === 0 ? 'cols' : a.col === 0 && b.col === 0 ? 'rows' : null;
  const [top, bottom] = whole === 'cols' ? [1, MAX_ROW] : [Math.min(a.row, b.row), Math.max(a.row, b.row)];
  const [left, right] = whole === 'rows' ? [1, MAX_COL] : [Math.min(a.col, b.col), Math.max(a.col, b.col)];
  return top < 1 || left < 1 || bottom > MAX_ROW || right > MAX_COL ? null : { top, left, bottom, right, whole };
}

function refFrom(start: number, text: string, prefix: string | undefined, cells: string): TypedRef | null {
  const block = blockRead(cells);
  if (block === null) return null;
  const name = prefix?.slice(0, -1) ?? null;
  const sheet = name?.startsWith("'") ? name.slice(1, -1).replaceAll("''", "'") : name;
  const { top, left, bottom, right } = block;
  const key = `${(sheet ?? '').toLowerCase()}!${top}:${left}:${bottom}:${right}`;
  return { start, end: start + text.length, text, sheet, key, ...block };
}

/** Every reference in a formula, in order. */
export function refsIn(text: unknown): TypedRef[] {
  const found: TypedRef[] = [];
  if (!isFormula(text)) return found;
  for (let at = 1; at < text.length; ) {
    const char = text[at]!;
    if (char === '"') {
      at = stringAt(text, at)[1];
    } else if (char === '[') {
      // A table's column, or another workbook: the name that touches it is none of this workbook's sheets.
      const close = text.indexOf(']', at);
      at = close < 0 ? text.length : endOf(NAME, text, close + 1);
    } else if (char === '#') {
      at = endOf(ERROR_VALUE, text, at);
    } else if ((char !== "'" && !isWord(char)) || isWord(text[at - 1])) {
      at += 1;
    } else {
      REFERENCE.lastIndex = at;
      const match = REFERENCE.exec(text);
      const next = match && text[at + match[0].length];
      const stands = match !== null && !isWord(next ?? undefined) && !(next && "(!'".includes(next));
      const ref = stands ? refFrom(at, match[0], match[1], match[2]!) : null;
      if (ref) found.push(ref);
      at = ref ? ref.end : endOf(char === "'" ? QUOTED : NAME, text, at);
    }
  }
  return found;
}

/** References by the colour each has: the same cells share one, in the order they first appear. */
export function colouredRefs(text: string): readonly (TypedRef & { readonly colour: string })[] {
  const colours = new Map<string, string>();
  return refsIn(text).map(ref => {
    if (!colours.has(ref.key)) colours.set(ref.key, COLOURS[colours.size % COLOURS.length]!);
    return { ...ref, colour: colours.get(ref.key)! };
  });
}

// --- What the caret is at ------------------------------------------------------------------------------------------

/** The last character before a place that is no space. */
const before = (text: string, at: number): string => text.slice(0, at).trimEnd().at(-1) ?? '';

/** The name that ends at a place, as far as one stands there. */
function nameBefore(text: string, at: number): string {
  let start = at;
  while (start > 1 && /[A-Za-z0-9_.]/.test(text[start - 1]!)) start -= 1;
  return text.slice(start, at);
}

/** Whether a click on a cell may put its reference in at the caret. */
export function pointable(text: unknown, at: number): boolean {
  if (!isFormula(text) || at < 1 || insideString(text, at)) return false;
  const next = text[at];
  return BEFORE_VALUE.includes(before(text, at)) && !isWord(next) && next !== '"' && next !== "'";
}

/** The function's name being typed that ends at the caret. */
export function wordAt(text: unknown, at: number): { readonly start: number; readonly word: string } | null {
  if (!isFormula(text) || at < 1 || isWord(text[at]) || insideString(text, at)) return null;
  const word = nameBefore(text, at);
  const start = at - word.length;
  const last = before(text, start);
  return /^[A-Za-z_]/.test(word) && last !== ':' && BEFORE_VALUE.includes(last) ? { start, word } : null;
}

type Bracket = { readonly name: string | null; readonly open: number; readonly braces: number; arg: number };

/** The innermost named function whose brackets hold the caret, and which of its arguments. */
export function argAt(
  text: unknown,
  at: number,
): { readonly name: string; readonly arg: number; readonly open: number } | null {
  if (!isFormula(text)) return null;
  const open: Bracket[] = [];
  let braces = 0;
  for (let place = 1; place < at; place += 1) {
    const char = text[place];
    if (char === '"' || char === "'") {
      // A sheet's name may hold brackets and commas too.
      const end = char === '"' ? stringAt(text, place)[1] : endOf(QUOTED, text, place);
      if (end > at) break;
      place = end - 1;
    } else if (char === '{') {
      braces += 1;
    } else if (char === '}') {
      braces = Math.max(0, braces - 1);
    } else if (char === '(') {
      const word = nameBefore(text, place);
      open.push({ name: /^[A-Za-z_]/.test(word) ? word.toUpperCase() : null, open: place, braces, arg: 0 });
    } else if (char === ')') {
      open.pop();
    } else if (char === ',' && open.at(-1)?.braces === braces) {
      open.at(-1)!.arg += 1;
    }
  }
  const found = open.findLast(bracket => bracket.name !== null);
  return found ? { name: found.name!, arg: found.arg, open: found.open } : null;
}

// --- Writing -------------------------------------------------------------------------------------------------------

/** The next of a reference's four forms of dollar signs; whole lines have two. */
export function cycleRef(text: unknown, from: number, to = from) {
  const touched = (ref: TypedRef): boolean =>
    (ref.start <= from && ref.end >= from) || (from <= ref.start && to >= ref.end);
  const ref = refsIn(text).find(touched);
  if (!ref) return null;
  const cut = ref.text.lastIndexOf('!') + 1;
  const ends = ref.text.slice(cut).split(':').map(endRead);
  const { colFixed, rowFixed } = ends[0]!;
  const [col, row] =
    ref.whole === null
      ? colFixed && rowFixed
        ? [false, true]
        : rowFixed
          ? [true, false]
          : [!colFixed, !colFixed]
      : [!colFixed, !rowFixed];
  const written = ends.map(
    end => (end.col ? `${col ? '$' : ''}${colName(end.col)}` : '') + (end.row ? `${row ? '$' : ''}${end.row}` : ''),
  );
  const stands = ref.text.slice(0, cut) + written.join(':');
  return {
    text: (text as string).slice(0, ref.start) + stands + (text as string).slice(ref.end),
    from: ref.start,
    to: ref.end,
    with: stands,
    end: ref.start + stands.length,
  };
}

const PLAIN_NAME = new RegExp(`^[${NAME_START}][${NAME_START}0-9.]*$`);
/** Names that would read as a cell, as R1C1 or as a value. */
const READS_OTHERWISE = /^(?:[A-Z]{1,3}\d+|R\d*(?:C\d*)?|C\d*|TRUE|FALSE)$/i;

/** A sheet's name as a formula writes it before a reference, with its "!". */
export const sheetPrefix = (name: string): string =>
  PLAIN_NAME.test(name) && !READS_OTHERWISE.test(name) ? `${name}!` : `'${name.replaceAll("'", "''")}'!`;

/** A block as a reference without dollar signs: "B2", "B2:C5", "B:D", "3:5". */
export function refText(block: PointedBlock | { readonly top: number; readonly left: number }): string {
  if ('whole' in block && block.whole === 'cols') return `${colName(block.left)}:${colName(block.right)}`;
  if ('whole' in block && block.whole === 'rows') return `${block.top}:${block.bottom}`;
  const { top, left, bottom = top, right = left } = block as Area;
  const first = cellRef(top, left);
  return top === bottom && left === right ? first : `${first}:${cellRef(bottom, right)}`;
}

/** A function's arguments as the hint shows them, the one being typed marked. */
export function hintParts(args: string, arg: number): readonly { readonly text: string; readonly now: boolean }[] {
  if (args === '') return [];
  const parts = args.split(', ');
  const repeats = /^…(\d*)$/.exec(parts.at(-1)!);
  const named = repeats ? parts.length - 1 : parts.length;
  const repeat = repeats ? Number(repeats[1] || 1) : 0;
  const past = arg - named;
  const now = past < 0 ? arg : repeat > 0 ? named - repeat + (past % repeat) : -1;
  return parts.map((text, at) => ({ text: text.replace(/^…\d+$/, '…'), now: at === now }));
}
