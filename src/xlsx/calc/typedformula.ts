/**
 * A formula as a person types it, turned into the text a workbook file stores, and back.
 *
 * Excel's formula bar takes names in any case, a sheet spelt as one likes, LET and LAMBDA names bare, a spill as C1#.
 * A file keeps function names in capitals, those newer than Excel 2007 with a prefix, LET and LAMBDA names with
 * prefixes of their own, numbers spelt one way. What cannot be turned exactly as Excel would is refused.
 */
import { EXCEL_NAMES, fileName } from '../formula/excelnames.ts';
import { FACTS } from '../formula/functions/index.ts';
import { parse, walk } from '../formula/parser.ts';
import {
  areaAt,
  bracketAt,
  errorAt,
  functionName,
  isSpace,
  isTrueOrFalse,
  MAX_NESTING,
  numberAt,
  prefixAt,
  readsAsCell,
  runEnd,
  skipSpaces,
  stringEnd,
} from '../formula/references.ts';
import type { FormulaNode, SheetSpan } from '../formula/types.ts';
import { fitsMarkup } from '../numbers/markup.ts';
import { MAX_NUMBER, MIN_NUMBER } from '../numbers/typing.ts';
import { isAmong } from './arrayrule.ts';
import { RUN_OF_CELLS, runMisplaced, typedPrefix } from './typedsheets.ts';
import { type FormulaCell, type TypedTables, typedColumns } from './typedtables.ts';
import {
  joinsBefore,
  maybeCells,
  NO_SIGN_BEFORE,
  NOT_JOINED,
  NOT_TO_CELLS,
  namedAlone,
  noBrackets,
  noNames,
  noSheet,
  noSign,
  SIDE_BY_SIDE,
  sheetAfter,
  wordsEnd,
  worksOnCells,
  wrongMarks,
} from './typedwords.ts';

export type FormulaContext = {
  readonly sheets: readonly {
    readonly name: string;
    /** Its name when the workbook was opened, or the one it was given when added: what formula text is written with. */
    readonly opened: string;
  }[];
  /** From a defined name in lower case to its own spelling. */
  readonly names?: ReadonlyMap<string, string> | undefined;
  readonly tables?: TypedTables | undefined;
  /** Where it goes, if that is a cell: there alone may it name tables, and runs of sheets. */
  readonly cell?: FormulaCell | undefined;
};

/** `kind` tells a text that is no formula at all from a formula that is refused for what it says. */
type FileFormula =
  | { readonly ok: true; readonly text: string }
  | {
      readonly ok: false;
      readonly why: string;
      readonly kind: 'unreadable' | 'refused';
      /** Before which character of what was typed the fault lies, where that is known. */
      readonly at?: number;
    };

// ---------------------------------------------------------------- typed text to file text

/** A longer or deeper text is no formula to Excel, which takes it out of a workbook and leaves it text in a text file. */
const MOST_CHARACTERS = 8192;
const MOST_IN_TEXT = 255;
const MOST_CALLS = 64;

/** Why a typed formula is refused; never leaves this module. */
class Slip extends Error {
  readonly kind: 'unreadable' | 'refused';
  /** Where in what was typed. */
  at: number | undefined;

  constructor(why: string, kind: 'unreadable' | 'refused' = 'refused', at?: number) {
    super(why);
    this.kind = kind;
    this.at = at;
  }
}

/** One bracket open while the text is read. */
type Bracket = {
  readonly kind: 'LET' | 'LAMBDA' | 'call' | 'bracket';
  /** The function called, in capitals; "" for a bracket of its own. */
  readonly fn: string;
  /** The argument being read, from 0. */
  arg: number;
  /** The names given so far: from lower case to the spelling first given. */
  readonly given: Map<string, string>;
  /** One of them may be left out. */
  optional: boolean;
  /** The argument being read gave a name. */
  gave: boolean;
};

type Reading = {
  readonly text: string;
  readonly context: FormulaContext;
  readonly out: string[];
  /** Where in the text each of these pieces began. */
  readonly starts: number[];
  /** Words that are no names, with where the first stands. */
  readonly unknown: string[];
  unknownAt: number;
  /** The innermost last. */
  readonly brackets: Bracket[];
  /** Nothing but spaces since the bracket or comma that began the argument. */
  fresh: boolean;
};

export function fileFormula(typed: string, context: FormulaContext): FileFormula {
  try {
    const reading = read(typed, context);
    const text = reading.out.join('') + ')'.repeat(reading.brackets.length);
    const parsed = parse(text);
    if (!parsed.ok) {
      const at = placeTyped(reading, parsed.at);
      const where = at < typed.length ? ` at character ${at + 1}` : '';
      // Excel has a space between two blocks of cells alone.
      const isBeside = /["\d]/.test(text[parsed.at] ?? '') && isSpace(text.charCodeAt(parsed.at - 1));
      const why = isBeside ? SIDE_BY_SIDE : `This formula cannot be read: ${parsed.what}${where}.`;
      throw new Slip(why, 'unreadable', at);
    }
    const slip = slipIn(parsed.ast);
    if (slip !== null) throw new Slip(slip, 'unreadable');
    if (runMisplaced(parsed.ast)) throw new Slip(RUN_OF_CELLS);
    return { ok: true, text };
  } catch (error) {
    if (!(error instanceof Slip)) throw error;
    const { message, kind, at } = error;
    const why = wrongMarks(typed, context.sheets) ?? otherMarks(typed) ?? message;
    return { ok: false, why, kind, ...(at === undefined ? {} : { at }) };
  }
}

/**
 * Functions that Excel certainly takes in the place of cells. Of others whose record says that they answer some, as IFERROR's,
 * nobody knows. A name that is called may come to cells too.
 */
const GIVES_CELLS: ReadonlySet<string> = new Set(
  'ANCHORARRAY CHOOSE IF IFS INDEX INDIRECT LET OFFSET SINGLE SWITCH XLOOKUP'.split(' '),
);

function mayBeCells(node: FormulaNode): boolean {
  switch (node.t) {
    case 'fn':
      return GIVES_CELLS.has(node.name) || !EXCEL_NAMES.has(node.name);
    case 'err':
      return node.v === '#REF!';
    default:
      return ['ref', 'name', 'struct', 'param', 'call', 'range', 'isect', 'union', 'missing'].includes(node.t);
  }
}

/** Nothing else can be called, as LAMBDA(x,x+1)(5) is. */
function mayBeLambda(node: FormulaNode): boolean {
  if (node.t !== 'fn') return ['call', 'name', 'param'].includes(node.t);
  return /^(?:LAMBDA|LET)$/.test(node.name) || FACTS.get(node.name)?.chooses === true || !EXCEL_NAMES.has(node.name);
}

/** What is said of the first value that stands where only cells or a LAMBDA can; Excel takes such a formula out of the file. */
function slipIn(tree: FormulaNode): string | null {
  let slip: string | null = null;
  const held = (nodes: readonly FormulaNode[], why: string): void => {
    const other = nodes.find(node => !mayBeCells(node));
    if (other === undefined) return;
    slip ??= other.t === 'fn' && FACTS.get(other.name)?.cells !== undefined ? maybeCells(other.name) : why;
  };
  walk(tree, node => {
    if (node.t === 'range') held([node.a, node.b], NOT_TO_CELLS);
    else if (node.t === 'isect') held([node.a, node.b], SIDE_BY_SIDE);
    else if (node.t === 'union') held(node.items, NOT_JOINED);
    else if (node.t === 'call' && !mayBeLambda(node.fn)) slip ??= NO_SIGN_BEFORE;
    else if (node.t === 'fn') {
      const places = FACTS.get(node.name)?.inCells;
      if (places)
        held(
          node.args.filter((_, i) => isAmong(i + 1, places)),
          worksOnCells(node.name),
        );
    }
  });
  return slip;
}

/** Many computers write decimals with a comma, and part arguments with semicolons: what is said of a formula typed so. */
function otherMarks(typed: string): string | null {
  const bare = typed.replace(/"[^"]*"|'[^']*'|\{[^}]*\}/g, '');
  // Inside a bracket a comma parts arguments, whoever typed it.
  let outside = bare;
  for (let before = ''; before !== outside; ) {
    before = outside;
    outside = outside.replace(/\([^()]*\)/g, '');
  }
  const isOther = bare.includes(';') || /\d,\d/.test(outside);
  return isOther ? 'Here a comma parts what a function works on, and a point marks decimals: =SUM(A1,2.5).' : null;
}

/** The character typed, "=" among them, from which one of the file's text was made. */
function placeTyped({ text, out, starts }: Reading, at: number): number {
  let from = 0;
  for (const [i, piece] of out.entries()) {
    if (at < from + piece.length) return 1 + Math.min(starts[i]! + at - from, (starts[i + 1] ?? text.length) - 1);
    from += piece.length;
  }
  return 1 + text.length;
}

function read(typed: string, context: FormulaContext): Reading {
  if (!typed.startsWith('=')) throw new Slip('A formula starts with "=".');
  // A file would read a carriage return back as a line feed.
  const text = typed.slice(1).replace(/\r\n?/g, '\n');
  if (text.trim() === '') {
    throw new Slip('There is nothing after the "=". Type what it should work out, or press Escape.', 'unreadable');
  }
  if (typed.length > MOST_CHARACTERS)
    throw new Slip('A formula can be at most 8,192 characters long — Excel would not take this one.', 'unreadable');
  if (!fitsMarkup(text)) {
    const why =
      'This formula holds a character that no workbook can keep in a formula. CHAR or UNICHAR can stand for it.';
    throw new Slip(why, 'unreadable');
  }
  const [out, starts, unknown]: [string[], number[], string[]] = [[], [], []];
  const reading: Reading = { text, context, out, starts, unknown, unknownAt: 0, brackets: [], fresh: false };
  let at = 0;
  try {
    while (at < text.length) {
      const end = next(reading, at);
      // A comma takes away the spaces before it.
      while (starts.length < out.length) starts.push(at);
      starts.length = out.length;
      starts[out.length - 1] = at;
      at = end;
    }
  } catch (error) {
    if (!(error instanceof Slip)) throw error;
    error.at ??= at + 1;
    if (unknown.length === 0) throw error;
  }
  if (unknown.length > 0) throw new Slip(noNames(unknown), 'refused', reading.unknownAt + 1);
  return reading;
}

/** Reads what stands at an offset and answers where it ends. */
function next(reading: Reading, at: number): number {
  const { text, out, brackets } = reading;
  const char = text[at]!;
  if (isSpace(text.charCodeAt(at))) {
    out.push(char);
    return at + 1;
  }
  const { fresh } = reading;
  reading.fresh = false;
  const bracket = brackets.at(-1);
  switch (char) {
    case '"': {
      const end = stringEnd(text, at);
      if (end < 0)
        throw new Slip(
          'A piece of text in this formula is missing its closing quotation mark.',
          'unreadable',
          text.length + 1,
        );
      measured(text.slice(at, end));
      out.push(text.slice(at, end));
      return end;
    }
    case '{':
      return list(reading, at);
    case '#': {
      const length = errorAt(text, at);
      if (length === 0) throw new Slip(`"${text.slice(at, at + 8)}" is not an error value Excel knows.`);
      out.push(text.slice(at, at + length).toUpperCase());
      return at + length;
    }
    case '(':
      out.push(char);
      open(reading, 'bracket', '');
      return at + 1;
    case ')':
      if (brackets.pop() === undefined) throw new Slip('This formula closes a bracket it never opened.', 'unreadable');
      out.push(char);
      return at + 1;
    case '[':
      if (fresh && bracket?.kind === 'LAMBDA') return optionalName(reading, bracket, at);
      if (namesBook(text, at)) throw new Slip(OTHER_BOOK);
      return columns(reading, null, at);
    case ',':
      comma(reading, bracket);
      return at + 1;
    case ':':
      // A1 : A3 is one block.
      takeSpaces(out);
      out.push(char);
      return skipSpaces(text, at + 1);
    case '@':
      throw new Slip('The @ sign (one value of a range) is not built into typed formulas yet.');
    default:
      if ('+-*/^&=<>%'.includes(char)) {
        out.push(char);
        return at + 1;
      }
  }
  return ownName(reading, bracket, fresh, at) ?? operand(reading, at);
}

const TABLE_COLUMNS = "A table's columns named in brackets are not built in here yet. Name their cells instead.";
const OTHER_BOOK = 'This formula refers to another workbook, which this app does not reach.';

/** Whether a bracket holds a workbook's name as a person types it: "[Prices.xlsx]Sheet1!". */
function namesBook(text: string, at: number): boolean {
  const length = bracketAt(text, at);
  return length > 0 && text[runEnd(text, at + length)] === '!';
}

/** A table's cells, from the bracket at an offset on. */
function columns({ text, out, context }: Reading, table: string | null, at: number): number {
  const { cell, tables = new Map() } = context;
  if (cell === undefined) throw new Slip(TABLE_COLUMNS);
  const length = bracketAt(text, at);
  if (length < 0) throw new Slip('A table\'s column is missing its closing "]".', 'unreadable');
  const written = typedColumns(table, text.slice(at, at + length), tables, cell);
  if (!written.ok) throw new Slip(written.why);
  out.push(written.found);
  return at + length;
}

function open(reading: Reading, kind: Bracket['kind'], fn: string): void {
  const { brackets, out } = reading;
  if (brackets.length === MAX_NESTING) {
    // The parser would say so of the whole text.
    const at = out.join('').length;
    throw new Slip(
      `This formula cannot be read: more brackets than this app reads inside each other at character ${at}.`,
      'unreadable',
    );
  }
  if (kind !== 'bracket' && brackets.filter(bracket => bracket.kind !== 'bracket').length === MOST_CALLS)
    throw new Slip(
      'A formula can have at most 64 functions inside each other — Excel would not take this one.',
      'unreadable',
    );
  brackets.push({ kind, fn, arg: 0, given: new Map(), optional: false, gave: false });
  reading.fresh = true;
}

/** Refuses a piece of text, its quotation marks around it, that is longer than a formula holds. */
function measured(quoted: string): void {
  if (quoted.length - 2 > MOST_IN_TEXT && quoted.slice(1, -1).replaceAll('""', '"').length > MOST_IN_TEXT) {
    throw new Slip(
      'A piece of text in a formula can be at most 255 characters long. Put it in a cell, or join it from shorter pieces with &.',
      'unreadable',
    );
  }
}

/** A list of values in braces: its words and errors in capitals, the rest as typed. */
function list(reading: Reading, at: number): number {
  const { text, out } = reading;
  let end = at + 1;
  while (text[end] !== '}') {
    end = text[end] === '"' ? stringEnd(text, end) : end + 1;
    if (end < 0 || end >= text.length)
      throw new Slip('A list of values in braces is missing its closing "}".', 'unreadable');
  }
  out.push(
    text
      .slice(at, end + 1)
      .replace(/"(?:[^"]|"")*"|#[a-z/0!?]+|(?<![\p{L}\p{N}_.])(?:true|false)(?![\p{L}\p{N}_.])/giu, found => {
        if (found[0] !== '"') return found.toUpperCase();
        measured(found);
        return found;
      }),
  );
  return end + 1;
}

/** Takes the spaces off the end of what is written; each is a piece of its own. */
function takeSpaces(out: string[]): string {
  let from = out.length;
  while (from > 0 && out[from - 1]!.length === 1 && isSpace(out[from - 1]!.charCodeAt(0))) from--;
  return out.splice(from).join('');
}

function comma(reading: Reading, bracket: Bracket | undefined): void {
  const { out } = reading;
  takeSpaces(out);
  out.push(',');
  reading.fresh = true;
  if (bracket === undefined) return;
  if (!bracket.gave && bracket.kind === 'LET' && bracket.arg % 2 === 0) {
    throw new Slip(
      'A LET takes a name, then its value, in turn, and what it works out last — Excel would not take this formula.',
    );
  }
  if (!bracket.gave && bracket.kind === 'LAMBDA') {
    throw new Slip(
      'A LAMBDA takes its names first, each on its own, and what it works out last — Excel would not take this formula.',
    );
  }
  bracket.arg++;
  bracket.gave = false;
}

// ---------------------------------------------------------------- LET and LAMBDA names

/** "[y]" where a LAMBDA's next name may stand: one it may be left. */
function optionalName(reading: Reading, bracket: Bracket, at: number): number {
  const { text, out } = reading;
  const end = runEnd(text, at + 1);
  if (end === at + 1 || text[end] !== ']' || text[skipSpaces(text, end + 1)] !== ',') {
    throw new Slip("A LAMBDA's [name] is one name in brackets, then the next of its names, or what it works out.");
  }
  const name = text.slice(at + 1, end);
  give(bracket, name, true);
  out.push(`_xlop.${name}`);
  return end + 1;
}

/** A name given here or in a bracket around; null when the word is neither. */
function ownName(reading: Reading, bracket: Bracket | undefined, fresh: boolean, at: number): number | null {
  const { text, out, brackets } = reading;
  const end = runEnd(text, at);
  if (end === at) return null;
  const name = text.slice(at, end);
  const after = text[skipSpaces(text, end)];
  const gives = bracket?.kind === 'LAMBDA' || (bracket?.kind === 'LET' && bracket.arg % 2 === 0);
  if (fresh && after === ',' && gives) {
    give(bracket, name, false);
    out.push(`_xlpm.${name}`);
    return end;
  }
  if (after === '!' || after === ':') return null;
  // In LAMBDA(row,ROW(row)) the call is Excel's own function.
  if (EXCEL_NAMES.has(functionName(name)) && bracketOf(reading, name, end) >= 0) return null;
  const key = name.toLowerCase();
  for (let i = brackets.length - 1; i >= 0; i--) {
    const given = brackets[i]!.given.get(key);
    if (given === undefined) continue;
    out.push(`_xlpm.${given}`);
    return end;
  }
  return null;
}

function give(bracket: Bracket, name: string, optional: boolean): void {
  const key = name.toLowerCase();
  if (name.includes('.')) {
    throw new Slip(
      `"${name}" has a full stop in it, which LET and LAMBDA do not take in a name — Excel would not take the formula.`,
    );
  }
  // "r" and "c" are whole lines in R1C1, and taken all the same.
  if (readsAsCell(name) !== null && /\d/.test(name)) {
    throw new Slip(`"${name}" reads as a cell, which LET and LAMBDA do not take as a name. Call it _${name}, say.`);
  }
  if (bracket.given.has(key))
    throw new Slip(`"${name}" is given twice in one ${bracket.kind} — Excel would not take the formula.`);
  if (!optional && bracket.optional) {
    throw new Slip(
      "A LAMBDA's names in [brackets], which it may be left, come after those it must be given — Excel would not take the formula.",
    );
  }
  bracket.given.set(key, name);
  bracket.optional ||= optional;
  bracket.gave = true;
}

// ---------------------------------------------------------------- references, numbers, functions and names

function operand(reading: Reading, at: number): number {
  const { text, out, context } = reading;
  const prefix = prefixAt(text, at);
  if (prefix === null || (prefix.used > 0 && prefix.sheet === null && !prefix.external))
    throw new Slip('This formula names a sheet in a way this app cannot read.');
  // No sheet has a bracket in its name.
  if (prefix.external || prefix.sheet?.from.includes('[')) throw new Slip(OTHER_BOOK);
  const sheet = prefix.sheet === null ? '' : sheetPrefix(prefix.sheet, context);
  const from = at + prefix.used;

  const end = runEnd(text, from);
  const word = text.slice(from, end);
  const bracket = prefix.used === 0 ? bracketOf(reading, word, end) : -1;
  const joins = prefix.used === 0 && afterOperand(out) ? joinsBefore(word) : null;
  if (joins !== null) throw new Slip(joins);
  if (end > from && bracket >= 0) {
    if (readsAsCell(word) === 'a1' && !EXCEL_NAMES.has(functionName(word)) && !context.names?.has(word.toLowerCase()))
      throw new Slip(NO_SIGN_BEFORE);
    out.push(`${calledName(word, context)}(`);
    const name = bareName(word);
    open(reading, name === 'LET' || name === 'LAMBDA' ? name : 'call', name);
    return bracket + 1;
  }
  const lines = linesAt(text, from);
  if (lines !== null) {
    out.push(sheet + lines.cells);
    return lines.end;
  }
  const area = areaAt(text, from);
  if (area !== null) {
    const end = from + area.len;
    const cells = sheet + text.slice(from, end).toUpperCase();
    if (!area.spill) out.push(cells);
    else if (prefix.sheet?.to != null) throw new Slip(RUN_OF_CELLS);
    else if (area.kind === 'cell') out.push(`_xlfn.ANCHORARRAY(${spacesBefore(out)}${cells.slice(0, -1)})`);
    else throw new Slip('A spill (#) is named by one cell, the one its formula is in.');
    return end;
  }
  if (prefix.used === 0 && /[.\d]/.test(text[from]!)) return number(reading, from);

  if (prefix.sheet?.to != null) throw new Slip(RUN_OF_CELLS);
  if (end === from) throw new Slip(`This app cannot read "${text.slice(at, at + 12)}" in a formula.`);
  if (text[end] === '[') {
    if (prefix.used > 0)
      throw new Slip(`A table is named without its sheet: ${word}${text.slice(end, end + bracketAt(text, end))}.`);
    return columns(reading, word, end);
  }
  if (prefix.used === 0 && isTrueOrFalse(word)) {
    out.push(word.toUpperCase());
    return end;
  }
  const own = context.names?.get(word.toLowerCase());
  if (own !== undefined) {
    out.push(sheet + own);
    return end;
  }
  if (prefix.used > 0) throw new Slip(`There is no name "${word}" in this workbook — Excel would show #NAME? here.`);
  return noName(reading, from, end);
}

const SPACED_LINES = /(\$?(?:[a-z]{1,3}|\d{1,7}))\s*:\s*(\$?(?:[a-z]{1,3}|\d{1,7}))(?![\p{L}\p{N}\p{M}_.?\\([])/iuy;

/** Whole columns or rows, which Excel also takes with spaces around their colon and writes without. */
function linesAt(text: string, from: number): { readonly cells: string; readonly end: number } | null {
  SPACED_LINES.lastIndex = from;
  const found = SPACED_LINES.exec(text);
  if (found === null) return null;
  const cells = `${found[1]}:${found[2]}`.toUpperCase();
  return areaAt(cells)?.len === cells.length ? { cells, end: from + found[0].length } : null;
}

/** Excel takes spaces between one of its functions and the bracket that calls it; where that stands, or -1. */
function bracketOf({ text, context }: Reading, word: string, end: number): number {
  const spaced = EXCEL_NAMES.has(functionName(word)) && !context.names?.has(word.toLowerCase());
  const at = spaced ? skipSpaces(text, end) : end;
  return text[at] === '(' ? at : -1;
}

/** A word that stands for nothing: it is refused by itself, or with the others of its kind at the end. */
function noName(reading: Reading, from: number, end: number): number {
  const { text, context, out, brackets, unknown } = reading;
  const word = text.slice(from, end);
  const table = context.tables?.get(word.toLowerCase());
  if (table !== undefined) {
    if (context.cell === undefined) {
      throw new Slip(`${word} is a table, and naming one is not built in here yet. Name its cells instead.`);
    }
    out.push(`${table.displayName}[]`);
    return end;
  }
  if (afterOperand(out)) throw new Slip(noSign(word));
  const sheet = sheetAfter(text, from);
  if (sheet !== null) throw new Slip(noSheet(sheet));
  const fn = functionName(word);
  const bracket = brackets.at(-1);
  const why = EXCEL_NAMES.has(fn)
    ? (namedAlone(fn, bracket?.fn ?? '', bracket?.arg ?? 0) ?? noBrackets(fn, text, end))
    : null;
  if (why !== null) throw new Slip(why);
  const last = wordsEnd(text, end);
  if (unknown.length === 0) reading.unknownAt = from;
  unknown.push(text.slice(from, last));
  out.push(text.slice(from, last));
  return last;
}

/** Whether what is written ends in something that a sign would have to follow. */
function afterOperand(out: readonly string[]): boolean {
  const last = out.findLast(piece => piece.trim() !== '') ?? '(';
  return !/[-+*/^&=<>,(]\s*$/.test(last);
}

/** The spaces before a spill, which Excel writes inside its brackets; those that may intersect two operands stay. */
function spacesBefore(out: string[]): string {
  const spaces = takeSpaces(out);
  if (!afterOperand(out)) return spaces;
  out.push(...spaces);
  return '';
}

function number(reading: Reading, at: number): number {
  const { text, out } = reading;
  const length = numberAt(text, at);
  if (length === 0) throw new Slip(`"${text.slice(at, at + 8)}" is not a number this app can read.`);
  const typed = text.slice(at, at + length);
  const value = Number(typed);
  const usual = value === 0 || (value >= 1e-9 && value < 1e15);
  const digits = typed.replace(/e.*|\./gi, '').replace(/^0+|0+$/g, '');
  if (!usual && (value < MIN_NUMBER || value > MAX_NUMBER || digits.length > 15)) {
    throw new Slip(`Excel would change the number ${typed}: it keeps fifteen digits, and none beyond 9.99E+307.`);
  }
  out.push(usual ? String(value) : String(value).toUpperCase());
  return at + length;
}

const bareName = (word: string): string => word.replace(/^(?:_xlfn\.|_xlws\.)+/i, '').toUpperCase();

/** A called function as the file writes it, a name of the same letters notwithstanding, or a LAMBDA's name as it is spelt. */
function calledName(word: string, context: FormulaContext): string {
  const name = bareName(word);
  if (name === 'ANCHORARRAY') throw new Slip('A spill is named by the cell its formula is in, and #: C1#, say.');
  const written = fileName(name);
  return EXCEL_NAMES.has(name) ? written : (context.names?.get(word.toLowerCase()) ?? name);
}

function sheetPrefix(sheet: SheetSpan, context: FormulaContext): string {
  const prefix = typedPrefix(sheet, context);
  if (!prefix.ok) throw new Slip(prefix.why);
  return prefix.found;
}

// ---------------------------------------------------------------- file text as the formula bar shows it

/** Either a piece that the bar leaves out or writes otherwise, or a spill's cell. */
const HIDDEN = new RegExp(
  '_xlfn\\.|_xlws\\.|_xlpm\\.|_xleta\\.' +
    // After a table's name: all of its rows.
    '|(?<=[\\p{L}\\p{N}_.])\\[\\]' +
    '|_xlop\\.([\\p{L}_\\\\][\\p{L}\\p{N}_.\\\\?]*)' +
    "|(?<![\\p{L}\\p{N}_\\\\])ANCHORARRAY\\((\\s*(?:'(?:[^']|'')*'!|[\\p{L}\\p{N}_.]+!)?\\$?[A-Z]{1,3}\\$?\\d+)\\)",
  'gu',
);

export function shownFormula(text: string): string {
  if (!text.includes('_xl') && !text.includes('ANCHORARRAY(') && !text.includes('[]')) return `=${text}`;
  // Every second piece is text in quotation marks.
  const shown = text.split(/("[^"]*"?)/).map((piece, at) =>
    at % 2 === 1
      ? piece
      : piece.replace(HIDDEN, (_, optional?: string, anchor?: string) => {
          if (optional !== undefined) return `[${optional}]`;
          return anchor === undefined ? '' : `${anchor}#`;
        }),
  );
  return `=${shown.join('')}`;
}
