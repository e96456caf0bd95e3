/**
 * CSV, tab-separated and Unicode text files, both ways, as Excel reads and writes them.
 *
 * Opening: a file's bytes are decoded, split into fields, and each field becomes what typing it would make of it, in a
 * blank workbook of one sheet. A formula is never written here: it is handed back, to be typed on the rail, which works
 * it out or refuses it. Saving: the values of a sheet as they are shown. What Excel would read in a way this app does not
 * copy ends in a sentence. Lengths and places count UTF-16 units.
 */
import { fileFormula } from '../calc/typedformula.ts';
import { blankParts, packed, type TextPart } from '../files/blank.ts';
import { counted } from '../numbers/drawnumber.ts';
import type { MoneyCodes, PlainCellValue, Today, TypingLocale } from '../numbers/types.ts';
import { interpret, MAX_TEXT, REFUSE_SIGN_FORMULA } from '../numbers/typing.ts';
import { cellsOf, scanSheet } from '../read/sheet.ts';
import type { Reader } from '../read/types.ts';
import { cellRef, MAX_COL, MAX_ROW } from '../read/view.ts';
import { replaySheet } from '../write/sheet.ts';
import { escapeAttr, escapeText } from '../write/splice.ts';
import { replayStyles } from '../write/styles.ts';
import type { StyleNeed } from '../write/types.ts';

export type TextKindKey = 'csv8' | 'csv' | 'tab' | 'utf16' | 'csv8bare' | 'tab8bare';

type Code = 'utf-8' | 'windows-1252' | 'utf-16le';

export type TextKind = {
  /** Excel's number for the kind; null for one that Excel does not write. */
  readonly format: number | null;
  /** What a copy of the kind is offered under. */
  readonly ext: string;
  readonly sep: ',' | '\t';
  readonly code: Code;
  /** It begins with the mark of its code. */
  readonly mark: boolean;
  /** As a picker lists it. */
  readonly label: string;
  /** As a sentence names it. */
  readonly words: string;
};

const kind = (
  format: number | null,
  ext: string,
  sep: TextKind['sep'],
  code: Code,
  mark: boolean,
  label: string,
  words: string,
): TextKind => ({ format, ext, sep, code, mark, label, words });

/** The last two are UTF-8 without a mark, which only the person can tell: Excel would read them as Windows letters. */
export const KINDS: ReadonlyMap<string, TextKind> = new Map<TextKindKey, TextKind>([
  ['csv8', kind(62, '.csv', ',', 'utf-8', true, '.csv (CSV, UTF-8)', 'CSV (UTF-8)')],
  ['csv', kind(6, '.csv', ',', 'windows-1252', false, '.csv (CSV, Windows letters)', 'CSV (Windows letters)')],
  ['tab', kind(-4158, '.txt', '\t', 'windows-1252', false, '.txt (Text, tabs between)', 'text with tabs between')],
  ['utf16', kind(42, '.txt', '\t', 'utf-16le', true, '.txt (Unicode text)', 'Unicode text')],
  ['csv8bare', kind(null, '.csv', ',', 'utf-8', false, '.csv (CSV, UTF-8)', 'CSV (UTF-8)')],
  [
    'tab8bare',
    kind(null, '.txt', '\t', 'utf-8', false, '.txt (Text, tabs between, UTF-8)', 'text with tabs between (UTF-8)'),
  ],
]);

/** The extensions opened as text, and their kind where no mark says otherwise. */
export const TEXT_EXTENSIONS: ReadonlyMap<string, TextKindKey> = new Map([
  ['.csv', 'csv'],
  ['.txt', 'tab'],
  ['.tsv', 'tab'],
]);

export type TextRefusal = { readonly ok: false; readonly why: string };

const refused = (why: string): TextRefusal => ({ ok: false, why });
// ---- Bytes to text ------------------------------------------------------------------------------------------------------

export type DecodedText = { readonly ok: true; readonly text: string; readonly kind: TextKindKey };

const decoded = (bytes: Uint8Array, code: Code): string =>
  new TextDecoder(code, { ignoreBOM: true }).decode(code === 'utf-16le' ? bytes.subarray(0, bytes.length & ~1) : bytes);

/** `ext` is the file's extension in lower case, with its point. */
export function decode(bytes: Uint8Array, ext: string): DecodedText | TextRefusal {
  const named = TEXT_EXTENSIONS.get(ext) ?? 'csv';
  const [a, b, c] = bytes;
  if (a === 0xfe && b === 0xff) {
    return refused(
      "This file's letters are in UTF-16 with the big end first, which Excel does not read as letters either. Save it as UTF-8 in the program that made it, and open it again.",
    );
  }
  if (a === 0xff && b === 0xfe) return { ok: true, text: decoded(bytes.subarray(2), 'utf-16le'), kind: 'utf16' };
  if (a === 0xef && b === 0xbb && c === 0xbf) {
    if (named === 'tab') {
      return refused(
        "This text file's letters are UTF-8 with a mark saying so, which this app does not open yet as Excel would. Name it .csv, or save it without the mark.",
      );
    }
    return { ok: true, text: decoded(bytes.subarray(3), 'utf-8'), kind: 'csv8' };
  }
  return { ok: true, text: decoded(bytes, 'windows-1252'), kind: named };
}

/** Whether bytes without a mark are UTF-8 with letters past ASCII. */
export function looksUtf8(bytes: Uint8Array): boolean {
  if (!bytes.some(byte => byte >= 0x80)) return false;
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    return true;
  } catch {
    return false;
  }
}

// ---- Text to fields -----------------------------------------------------------------------------------------------------

/** A line this long is cut in two by Excel. */
const MAX_LINE = 32_000;

export type ParsedText = { readonly ok: true; readonly rows: readonly (readonly string[])[]; readonly sep: string };

const CR = 13;
const LF = 10;
const QUOTE = 34;

export function parse(text: string, textKind: TextKindKey): ParsedText | TextRefusal {
  const usual = kindOf(textKind).sep;
  const first = usual === ',' ? /^sep=([^\r\n"])(?:\r\n|\r|\n|$)/.exec(text) : null;
  const sep = first?.[1] ?? usual;
  const mark = sep.charCodeAt(0);
  const rows: string[][] = [];

  /** Where the plain text from a place on ends: at a separator, a line's end or the text's. */
  const plainEnd = (from: number): number => {
    let at = from;
    for (; at < text.length; at++) {
      const code = text.charCodeAt(at);
      if (code === mark || code === CR || code === LF) break;
    }
    return at;
  };

  let at = first?.[0].length ?? 0;
  do {
    const start = at;
    const row: string[] = [];
    for (;;) {
      let field = '';
      if (text.charCodeAt(at) === QUOTE) {
        const close = quoteEnd(text, at + 1);
        field = text.slice(at + 1, close).replaceAll('""', '"');
        at = Math.min(close + 1, text.length);
      }
      const end = plainEnd(at);
      row.push(field + text.slice(at, end));
      at = end;
      if (row.length > MAX_COL) {
        return refused(
          `Line ${counted(rows.length + 1)} has more than 16,384 fields — more columns than a sheet holds.`,
        );
      }
      if (at >= text.length || text.charCodeAt(at) !== mark) break;
      at++;
    }
    if (at - start >= MAX_LINE) {
      return refused(
        `Line ${counted(rows.length + 1)} is ${counted(at - start)} letters long. Excel cuts a line that long in two, and this app does not copy that.`,
      );
    }
    rows.push(row);
    if (rows.length > MAX_ROW) {
      return refused('This file has more than 1,048,576 lines — more rows than a sheet holds.');
    }
    if (at < text.length) at += text.charCodeAt(at) === CR && text.charCodeAt(at + 1) === LF ? 2 : 1;
  } while (at < text.length);
  return { ok: true, rows, sep };
}

/** The place of the quote that closes a field, two standing for one; the text's end for one never closed. */
function quoteEnd(text: string, from: number): number {
  for (let at = text.indexOf('"', from); at >= 0; at = text.indexOf('"', at + 2)) {
    if (text.charCodeAt(at + 1) !== QUOTE) return at;
  }
  return text.length;
}

function kindOf(key: string): TextKind {
  const found = KINDS.get(key);
  if (found === undefined) throw new Error(`textfile: there is no text kind "${key}"`);
  return found;
}

// ---- What a field becomes -----------------------------------------------------------------------------------------------

export type FieldContext = { readonly locale: Partial<TypingLocale>; readonly today: Today };

export type FieldFormula = {
  /** With its "=". */
  readonly formula: string;
  /** What the field is where that cannot be read as a formula. */
  readonly orText: string;
};

export type FieldCell = PlainCellValue & {
  readonly numFmtId: number | null;
  readonly numFmtCode: string | null;
  readonly wrap: boolean;
};

export type FieldRefusal = { readonly refused: string };

/** The errors Excel keeps as rich values, and #GETTING_DATA, which it keeps as another error. */
const RICH_ERRORS: ReadonlySet<string> = new Set([
  '#spill!',
  '#calc!',
  '#blocked!',
  '#connect!',
  '#field!',
  '#unknown!',
  '#getting_data',
]);

const GENERAL = { numFmtId: 0, code: 'General' };

/** Null for no cell. */
export function fieldValue(field: string, ctx: FieldContext): FieldFormula | FieldCell | FieldRefusal | null {
  if (field === '') return null;
  if (field.length > MAX_TEXT) return { refused: 'a field longer than a cell can hold' };
  if (field.startsWith('=') && field.length > 1) return { formula: field.trimEnd(), orText: field };
  const wrap = /[\r\n]/.test(field);
  const text: FieldCell = { kind: 's', v: field, numFmtId: null, numFmtCode: null, wrap };
  if (field.startsWith("'")) return text;
  if (field.length <= 13 && RICH_ERRORS.has(field.toLowerCase())) {
    return { refused: `${field}, an error Excel keeps in a way this app does not write` };
  }
  const { locale, today } = ctx;
  const typed = interpret(field, GENERAL, { locale, today, date1904: false, csv: true });
  if (typed.refused === undefined) {
    // A file may hold a million fields: no record more than needed for each.
    const { kind: is, v, numFmtId, numFmtCode = null } = typed;
    return { kind: is, v, numFmtId, numFmtCode, wrap } as FieldCell;
  }
  if (typed.refused !== REFUSE_SIGN_FORMULA) return { refused: typed.refused };
  const formula = signFormula(field);
  return formula === null ? text : { formula, orText: field };
}

/** The formula Excel makes of a field led by +, - or @; null for text. */
export function signFormula(field: string): string | null {
  if (field.startsWith('@')) return /^@[\p{L}_][\p{L}\p{N}_.]*\(/u.test(field) ? `=${field.slice(1)}` : null;
  let formula = '=';
  let quoted = false;
  /** The last character that is not white space; a sign may follow these. */
  let before = '';
  for (let at = 0; at < field.length; at++) {
    const char = field.charAt(at);
    if (char === '"') quoted = !quoted;
    const signPlace = before === '' || '-+*/^&=<>(,'.includes(before);
    const dropped = !quoted && char === '+' && signPlace && /^[\d.]/.test(field.slice(at + 1));
    if (!dropped) formula += char;
    if (!/\s/.test(char)) before = char;
  }
  return formula;
}

// ---- The workbook ---------------------------------------------------------------------------------------------------------

export type TextFormula = {
  readonly row: number;
  readonly col: number;
  readonly ref: string;
  /** With its "=". */
  readonly text: string;
};

export type WorkbookOptions = {
  /** The sheet's name. */
  readonly name: string;
  readonly ctx: FieldContext;
  /** The code this computer's money gives the built-in formats 5 to 8. */
  readonly codeFor?: MoneyCodes | undefined;
  /** What the new workbook is stamped with. */
  readonly now?: Date | undefined;
  readonly id?: (() => string) | undefined;
};

export type TextWorkbook = {
  readonly ok: true;
  readonly bytes: Uint8Array;
  /** To be typed on the rail; none of them is in the bytes. */
  readonly formulas: readonly TextFormula[];
};

/** The first number that a workbook's own formats take. */
const OWN_FORMATS = 164;
const MONEY: ReadonlySet<number | null> = new Set([5, 6, 7, 8]);

export function workbookFrom(
  rows: readonly (readonly string[])[],
  { name, ctx, codeFor = () => null, now, id }: WorkbookOptions,
): TextWorkbook | TextRefusal {
  const parts = namedParts(blankParts(now, id), name);
  if (parts === null) return refused("This app's blank workbook is not as it should be, so nothing has been opened.");

  const formulas: TextFormula[] = [];
  /** Until the formats are known, `s` is the place of the cell's need in `needs`. */
  const edits: { row: number; col: number; value: PlainCellValue; s: number }[] = [];
  const needs: StyleNeed[] = [];
  const places = new Map<number, number>();
  const needFor = (format: number | null, wrap: boolean): number => {
    const key = 2 * (format ?? -1) + Number(wrap);
    let place = places.get(key);
    if (place === undefined) {
      place = needs.push({ base: 0, numFmtId: format, align: wrap ? { wrap } : null }) - 1;
      places.set(key, place);
    }
    return place;
  };
  /** The workbook's own format codes and their numbers. */
  const codes = new Map<string, number>();
  const formatOf = ({ numFmtId, numFmtCode }: FieldCell): number | null => {
    if (numFmtCode === null) return numFmtId;
    const known = codes.get(numFmtCode) ?? OWN_FORMATS + codes.size;
    codes.set(numFmtCode, known);
    return known;
  };

  for (let row = 1; row <= rows.length; row++) {
    const fields = rows[row - 1] as readonly string[];
    for (let col = 1; col <= fields.length; col++) {
      const found = fieldValue(fields[col - 1] as string, ctx);
      if (found === null) continue;
      if ('refused' in found) {
        const phrase = found.refused.replace(/\.$/, '');
        return refused(
          `${cellRef(row, col)} holds ${phrase}, so this file is not opened — Excel would read it in a way this app does not copy yet.`,
        );
      }
      if ('formula' in found) {
        const read = fileFormula(found.formula, { sheets: [{ name, opened: name }] });
        if (read.ok || read.kind === 'refused') {
          formulas.push({ row, col, ref: cellRef(row, col), text: found.formula });
        } else edits.push({ row, col, value: { kind: 's', v: found.orText }, s: needFor(null, false) });
        continue;
      }
      if (MONEY.has(found.numFmtId) && codeFor(found.numFmtId as number) === null) {
        return refused(
          `${cellRef(row, col)} holds an amount with a currency sign, which cannot be written for this computer's currency setting yet, so this file is not opened.`,
        );
      }
      edits.push({ row, col, value: found, s: needFor(formatOf(found), found.wrap) });
    }
  }

  const own = new Map(Array.from(codes, ([code, number]) => [number, code]));
  const bytes = packed(
    withParts(parts, (styles, sheet) => {
      const replayed = replayStyles(styles, needs, number => own.get(number) ?? codeFor(number));
      const formats = needs.map(need => replayed.indexOf(need));
      for (const edit of edits) edit.s = formats[edit.s] as number;
      return [replayed.text, replaySheet(sheet, scanSheet(sheet), edits)];
    }),
  );
  return { ok: true, bytes, formulas };
}

const SHEET = '<sheet name="Sheet1" ';
const TITLE = '<vt:lpstr>Sheet1</vt:lpstr></vt:vector></TitlesOfParts>';

/** The blank workbook with its one sheet named; null where the name does not stand where it is looked for. */
function namedParts(parts: readonly TextPart[], name: string): readonly TextPart[] | null {
  let found = false;
  const named = parts.map(part => {
    const { text } = part;
    if (part.name === 'xl/workbook.xml') {
      found = text.includes(SHEET);
      return { ...part, text: text.replace(SHEET, () => `<sheet name="${escapeAttr(name)}" `) };
    }
    if (part.name !== 'docProps/app.xml') return part;
    return { ...part, text: text.replace(TITLE, () => TITLE.replace('Sheet1', () => escapeText(name))) };
  });
  return found ? named : null;
}

const STYLES = 'xl/styles.xml';
const CELLS = 'xl/worksheets/sheet1.xml';

function withParts(
  parts: readonly TextPart[],
  change: (styles: string, sheet: string) => readonly [styles: string, sheet: string],
): readonly TextPart[] {
  const textOf = (name: string): string => parts.find(part => part.name === name)?.text ?? '';
  const [styles, sheet] = change(textOf(STYLES), textOf(CELLS));
  return parts.map(part =>
    part.name === STYLES ? { ...part, text: styles } : part.name === CELLS ? { ...part, text: sheet } : part,
  );
}

/** The sheet's name from the file's, less its extension. */
export function sheetNameFor(stem: string): string {
  const cut = stem
    .slice(0, 31)
    .replace(/[\uD800-\uDBFF]$/, '')
    .toWellFormed();
  // A file's name may hold what a sheet's may not.
  return (
    cut
      .replaceAll('[', '(')
      .replaceAll(']', ')')
      .replace(/[\\/?*:\u0000-\u001f\u007f\ufffe\uffff]/g, '_') || 'Sheet1'
  );
}

// ---- Saving -----------------------------------------------------------------------------------------------------------------

/** The kind a file is saved back as: Excel takes a single line without a comma for text with tabs between. */
export function savedKind(textKind: TextKindKey, text: string): TextKindKey {
  return textKind === 'csv' && !/[\r\n,]/.test(text.replace(/(?:\r\n|\r|\n)$/, '')) ? 'tab' : textKind;
}

/** What stands for a value that its format cannot show at all. */
const NOT_SHOWN = '#'.repeat(255);

/** A sheet's used block as the texts its cells show, null for one that shows nothing. */
export function sheetLines(reader: Reader, index: number): readonly (readonly (string | null)[])[] {
  const sheet = reader.sheet(index);
  const rows = (sheet?.rows ?? []).flatMap(row => {
    const cells = sheet === null || row.empty ? [] : cellsOf(sheet.text, row);
    return cells.length === 0 ? [] : [{ row: row.r, cells }];
  });
  const [first] = rows;
  if (sheet === null || first === undefined) return [[null]];
  let left = MAX_COL;
  let right = 1;
  for (const { cells } of rows) {
    for (const { col } of cells) {
      left = Math.min(left, col);
      right = Math.max(right, col);
    }
  }
  const width = right - left + 1;
  const lines: (string | null)[][] = [];
  for (const { row, cells } of rows) {
    while (first.row + lines.length < row) lines.push(new Array<null>(width).fill(null));
    const line = new Array<string | null>(width).fill(null);
    for (const cell of cells) {
      const shown = reader.display(sheet, cell);
      if (shown !== null) line[cell.col - left] = shown.hashes ? NOT_SHOWN : shown.text;
    }
    lines.push(line);
  }
  return lines;
}

export const needsQuotes = (text: string): boolean => /[",\t\r\n]/.test(text);

export function textBytes(lines: readonly (readonly (string | null)[])[], textKind: string): Uint8Array {
  const { sep, code, mark } = kindOf(textKind);
  const field = (text: string | null): string =>
    text === null ? '' : needsQuotes(text) ? `"${text.replaceAll('"', '""')}"` : text;
  const text = lines.map(line => `${line.map(field).join(sep)}\r\n`).join('');
  if (code === 'windows-1252') return windows1252(text);
  const marked = mark ? `\uFEFF${text}` : text;
  return code === 'utf-8' ? new TextEncoder().encode(marked) : new Uint8Array(Buffer.from(marked, 'utf16le'));
}

/** The bytes from 0x80 on by the characters they stand for. */
const HIGH_BYTES: ReadonlyMap<number, number> = new Map(
  Array.from({ length: 128 }, (_, at) => [
    new TextDecoder('windows-1252').decode(Uint8Array.of(at + 0x80)).charCodeAt(0),
    at + 0x80,
  ]),
);

/** One byte for each UTF-16 unit, "?" for one the code page lacks. */
export function windows1252(text: string): Uint8Array {
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    bytes[at] = unit < 0x80 ? unit : (HIGH_BYTES.get(unit) ?? 0x3f);
  }
  return bytes;
}
