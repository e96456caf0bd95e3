/**
 * The workbook that a text file opens as: each field what typing it would make of it, in a blank workbook of one sheet.
 * A formula that reads no cell is written with its answer. Any other is handed back, to be typed on the rail, which works
 * it out.
 *
 * A file may have a million lines. So its cells are written as they are read, and nothing is kept of them but the bytes.
 */

import { fileFormula } from '../calc/typedformula.ts';
import { blankParts, packed, type TextPart } from '../files/blank.ts';
import { counted } from '../numbers/drawnumber.ts';
import { type Refusal, refused } from '../numbers/refusal.ts';
import type { MoneyCodes, PlainCellValue } from '../numbers/types.ts';
import { MAX_TEXT } from '../numbers/typing.ts';
import { scanSheet } from '../read/sheet.ts';
import type { CellPlace } from '../read/types.ts';
import { colName } from '../read/view.ts';
import { cellMarkup } from '../write/cell.ts';
import { replaySheet } from '../write/sheet.ts';
import { attrsMarkup, escapeText } from '../write/splice.ts';
import { replayStyles } from '../write/styles.ts';
import type { StyleNeed, TypedFormula } from '../write/types.ts';
import type { TextMarks } from './textfile.ts';
import { type FieldCell, type FieldContext, fieldValue, figureSigns } from './textfilefields.ts';
import { eachLine, fieldOf } from './textfilelines.ts';

export type TextFormula = CellPlace & {
  readonly ref: string;
  /** With its "=". */
  readonly text: string;
  /** The field as it stands in the file. */
  readonly field: string;
};

/** A formula that reads no cell, with its answer and the number format that it brings, or why there is none. */
export type FormulaAlone =
  { readonly value: TypedFormula; readonly numFmtId: number | null } | { readonly why: string };

type WorkbookOptions = {
  /** The sheet's name. */
  readonly name: string;
  /** How this computer's people type, and the day. */
  readonly ctx: Pick<FieldContext, 'locale' | 'today'>;
  /** The code this computer's money gives the built-in formats 5 to 8. */
  readonly codeFor?: MoneyCodes | undefined;
  /** Works out a formula, as a file writes it, that reads no cell; null for any other. */
  readonly alone?: ((text: string) => FormulaAlone | null) | undefined;
  /** What the new workbook is stamped with. */
  readonly now?: Date | undefined;
  readonly id?: (() => string) | undefined;
};

type TextWorkbook = {
  readonly ok: true;
  readonly bytes: Uint8Array;
  /** The text of the sheet's part, which is large. */
  readonly texts: ReadonlyMap<string, string>;
  /** To be typed on the rail; none of them is in the bytes. */
  readonly formulas: readonly TextFormula[];
  /** What Excel would read in another way, each as "A1 holds …"; the first few of them. */
  readonly unlike: readonly string[];
  /** How many there are of those. */
  readonly unlikeCount: number;
};

/** The first number that a workbook's own formats take. */
const OWN_FORMATS = 164;
const MONEY: ReadonlySet<number | null> = new Set([5, 6, 7, 8]);
/** Excel cuts a line this long in two. */
const LONG_LINE = 32_000;

/** So many formulas are handed back, and letters in them: each is typed, and the person waits. */
const MOST_FORMULAS = 100_000;
const MOST_LETTERS = 3_000_000;

const MOST_KNOWN = 5_000;
const OPEN = '<c r="';
/** Letters that are a byte each. */
const PLAIN = /^[\x20-\x7e]*$/;

/** Said of a formula that stays the text it is. */
export const leftText = ({ ref, text }: Pick<TextFormula, 'ref' | 'text'>, why: string): string =>
  `${ref} holds the formula ${text}, which this app cannot work out as Excel would (${why})`;

export function workbookFrom(
  text: string,
  marks: TextMarks,
  { name, ctx: typing, codeFor = () => null, alone = () => null, now, id }: WorkbookOptions,
): TextWorkbook | Refusal {
  const parts = namedParts(blankParts(now, id), name);
  if (parts === null) return refused("This app's blank workbook is not as it should be, so nothing has been opened.");
  const textOf = (part: string): string => parts.find(one => one.name === part)?.text ?? '';
  const ctx = contextOf(marks, typing);
  const hasPoint = marks.decimal === '.';
  const looks = new Looks(textOf(STYLES), codeFor);
  const cells = new Cells(text.length);
  const formulas: TextFormula[] = [];
  const unlike: string[] = [];
  let unlikeCount = 0;
  let letters = 0;
  const note = (phrase: string): void => {
    if (++unlikeCount === 1) unlike.push(phrase);
  };
  const context = { sheets: [{ name, opened: name }] };
  const columns: string[] = [];
  /** What follows the address of cells with fields lately met: days, amounts and names come again and again. */
  const known = new Map<string, Uint8Array>();
  /** What the cells of each column begin with. */
  const begins: Uint8Array[] = [];

  /** A cell's markup, '' for none; a refusal for what no cell can hold. */
  const markupOf = (field: string, row: number, col: number): string | Refusal => {
    const ref = `${(columns[col] ??= colName(col))}${row}`;
    const found = fieldValue(field, ctx);
    if (found === null) return '';
    if ('tooLong' in found) return refused(`${ref} holds ${found.tooLong}, so this file is not opened.`);
    if ('formula' in found) {
      const written = fileFormula(found.formula, context);
      if (!written.ok) return cellMarkup(ref, 0, { kind: 's', v: field });
      const own = alone(written.text);
      if (own && 'why' in own) {
        note(leftText({ ref, text: found.formula }, own.why));
        return cellMarkup(ref, 0, { kind: 's', v: field });
      }
      if (own) {
        const { numFmtId, value } = own;
        return cellMarkup(ref, looks.indexFor({ numFmtId, numFmtCode: null, wrap: false }), value);
      }
      letters += found.formula.length;
      if (formulas.length === MOST_FORMULAS || letters > MOST_LETTERS) {
        note(`${ref} holds a formula after more than this app works out of a text file`);
        return cellMarkup(ref, 0, { kind: 's', v: field });
      }
      formulas.push({ row, col, ref, text: found.formula, field });
      return '';
    }
    if (MONEY.has(found.numFmtId) && codeFor(found.numFmtId as number) === null) {
      note(`${ref} holds an amount with a currency sign, which cannot be written for this computer's currency setting`);
      return cellMarkup(ref, 0, { kind: 's', v: field });
    }
    if (found.unlike !== undefined) note(`${ref} holds ${found.unlike}`);
    return cellMarkup(ref, looks.indexFor(found), found as PlainCellValue);
  };

  const beginOf = (place: number): Uint8Array => (begins[place] ??= lettersOf(OPEN + colName(place + 1)));
  let right = 1;
  let bottom = 1;
  // Money may be written with letters before the number.
  const hasLetters = /[A-Za-z]/.test(ctx.locale.currency ?? '');
  const problem = eachLine(text, marks, (line, row) => {
    const { ends } = line;
    let from = line.start;
    for (let place = 0; place < ends.length; place++) {
      const to = ends[place] as number;
      const kind = from === to ? EMPTY : to - from > MAX_TEXT ? ANY : plainKind(text, from, to, hasPoint);
      if (kind === NUMBER || (kind === WORDS && !hasLetters)) {
        cells.plain(row, beginOf(place), text, from, to, kind);
        if (place >= right) right = place + 1;
      } else if (kind !== EMPTY) {
        const field = fieldOf(text, line, place);
        const rest = known.get(field);
        const told = unlikeCount;
        const cell = rest !== undefined || field === '' ? '' : markupOf(field, row, place + 1);
        if (typeof cell !== 'string') return cell;
        if (rest !== undefined) cells.again(row, beginOf(place), rest);
        else if (cell !== '') {
          cells.put(row, cell);
          // What is told of a field is told of each.
          if (unlikeCount === told && PLAIN.test(cell)) {
            if (known.size >= MOST_KNOWN) known.clear();
            known.set(field, lettersOf(cell.slice(cell.indexOf('"', OPEN.length))));
          }
        }
        if ((rest !== undefined || cell !== '') && place >= right) right = place + 1;
      }
      from = to + 1;
    }
    if (line.end - line.start >= LONG_LINE) note(`Line ${counted(row)} is so long that Excel would cut it in two`);
    if (cells.endRow()) bottom = row;
    return null;
  });
  if (problem !== null) return problem;

  const encoder = new TextEncoder();
  const [before, after] = aroundCells(textOf(CELLS), bottom, right);
  const sheet = cells.between(encoder.encode(before), encoder.encode(after));
  const bytes = packed(
    parts.map(part => (part.name === STYLES ? { ...part, text: looks.styles() } : part)),
    new Map([[CELLS, sheet]]),
  );
  const texts = new Map([[CELLS, sheet.toString(cells.plainLetters ? 'latin1' : 'utf8')]]);
  return { ok: true, bytes, texts, formulas, unlike, unlikeCount };
}

/** Fields read by the marks of their file; its dates too, where they are not as this computer writes them. */
function contextOf(marks: TextMarks, { locale, today }: WorkbookOptions['ctx']): FieldContext {
  const { dates } = marks;
  const order = dates?.startsWith('M') ? 'mdy' : 'dmy';
  return { locale: dates === null ? locale : { ...locale, order, points: true }, today, figures: figureSigns(marks) };
}

// ---- Plain fields ---------------------------------------------------------------------------------------------------------

const EMPTY = 0;
const NUMBER = 1;
const WORDS = 2;
const ANY = 3;

/** What names of months begin with: a field that does may be a date. */
const MONTHS: ReadonlySet<string> = new Set('jan feb mar apr may jun jul aug sep oct nov dec'.split(' '));

const BEGINS_MONTH = 'jfmasondJFMASOND';

const isDigit = (code: number): boolean => code >= 0x30 && code <= 0x39;
const isLetter = (code: number): boolean => (code | 0x20) >= 0x61 && (code | 0x20) <= 0x7a;

/**
 * Most fields are a number written as a workbook writes it, or words that no rule of typing reads as anything else. They are
 * told by their letters alone and copied as they stand; `ANY` sends a field through the rules.
 */
function plainKind(text: string, from: number, to: number, hasPoint: boolean): number {
  const first = text.charCodeAt(from);
  return isLetter(first) ? wordsKind(text, from, to) : numberKind(text, from, to, hasPoint);
}

function wordsKind(text: string, from: number, to: number): number {
  if (text.charCodeAt(to - 1) === 0x20) return ANY;
  for (let at = from; at < to; at++) {
    const code = text.charCodeAt(at);
    if (!isLetter(code) && !isDigit(code) && code !== 0x20) return ANY;
  }
  // "true" and "false" are no words, and have these lengths.
  if (to - from === 4 || to - from === 5)
    return /^(?:true|false)$/i.test(text.slice(from, to)) ? ANY : monthless(text, from);
  return monthless(text, from);
}

const monthless = (text: string, from: number): number =>
  BEGINS_MONTH.includes(text.charAt(from)) && MONTHS.has(text.slice(from, from + 3).toLowerCase()) ? ANY : WORDS;

function numberKind(text: string, start: number, to: number, hasPoint: boolean): number {
  const from = text.charCodeAt(start) === 0x2d ? start + 1 : start;
  let at = from;
  while (at < to && isDigit(text.charCodeAt(at))) at++;
  const digits = at - from;
  const first = text.charCodeAt(from);
  if (digits === 0 || digits > 9 || (digits > 1 && first === 0x30)) return ANY;
  if (at === to) return first === 0x30 && from > start ? ANY : NUMBER;
  if (!hasPoint || text.charCodeAt(at) !== 0x2e) return ANY;
  const point = at++;
  while (at < to && isDigit(text.charCodeAt(at))) at++;
  // A last 0 is not written, and none or very small ones are spelt in another way.
  return at === to && at - point > 1 && at - point <= 6 && text.charCodeAt(to - 1) !== 0x30 ? NUMBER : ANY;
}

// ---- Looks ----------------------------------------------------------------------------------------------------------------

/** The cell formats that fields take, numbered as they are first met. */
class Looks {
  readonly #opened: string;
  readonly #codeFor: MoneyCodes;
  readonly #needs: StyleNeed[] = [];
  readonly #places = new Map<number, number>();
  /** The workbook's own format codes and their numbers. */
  readonly #codes = new Map<string, number>();

  constructor(opened: string, codeFor: MoneyCodes) {
    this.#opened = opened;
    this.#codeFor = codeFor;
  }

  indexFor(cell: Pick<FieldCell, 'numFmtId' | 'numFmtCode' | 'wrap'>): number {
    const format = this.#formatOf(cell);
    if (format === null && !cell.wrap) return 0;
    const key = 2 * (format ?? -1) + Number(cell.wrap);
    const known = this.#places.get(key);
    if (known !== undefined) return known;
    const need: StyleNeed = { base: 0, numFmtId: format, align: cell.wrap ? { wrap: true } : null };
    this.#needs.push(need);
    // Formats are added in the order of the needs, so those given out stay as they are.
    const index = this.#replayed().indexOf(need);
    this.#places.set(key, index);
    return index;
  }

  styles(): string {
    return this.#needs.length === 0 ? this.#opened : this.#replayed().text;
  }

  #replayed() {
    const own = new Map(Array.from(this.#codes, ([code, number]) => [number, code]));
    return replayStyles(this.#opened, this.#needs, number => own.get(number) ?? this.#codeFor(number));
  }

  #formatOf({ numFmtId, numFmtCode }: Pick<FieldCell, 'numFmtId' | 'numFmtCode'>): number | null {
    if (numFmtCode === null) return numFmtId;
    const known = this.#codes.get(numFmtCode) ?? OWN_FORMATS + this.#codes.size;
    this.#codes.set(numFmtCode, known);
    return known;
  }
}

// ---- Bytes ----------------------------------------------------------------------------------------------------------------

/** Room before the cells for what stands there, which is known last. */
const HEAD_ROOM = 4096;

/** The most that stands round a field in its cell, and round a row's cells. */
const AROUND = 96;

/** Plain letters as bytes. */
function lettersOf(text: string): Uint8Array {
  const letters = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at++) letters[at] = text.charCodeAt(at);
  return letters;
}

/** What stands round a plain field. */
const OF_NUMBER = ['"><v>', '</v></c>'].map(lettersOf) as [Uint8Array, Uint8Array];
const OF_WORDS = ['" t="inlineStr"><is><t>', '</t></is></c>'].map(lettersOf) as [Uint8Array, Uint8Array];

/** The rows' markup as bytes, in one piece that grows with what is left to read. */
class Cells {
  #bytes: Buffer;
  #at = HEAD_ROOM;
  #row = 0;
  #number = lettersOf('');
  /** Every byte is a letter of its own. */
  plainLetters = true;

  constructor(letters: number) {
    // Memory that is never written to costs nothing.
    this.#bytes = Buffer.allocUnsafeSlow(HEAD_ROOM + 65_536 + 7 * letters);
  }

  /** A cell that holds a stretch of the text as it stands. `column` is what its markup begins with, its column included. */
  plain(row: number, column: Uint8Array, text: string, from: number, to: number, kind: number): void {
    let at = this.#address(row, column, to - from);
    const bytes = this.#bytes;
    const [open, close] = kind === NUMBER ? OF_NUMBER : OF_WORDS;
    for (let next = 0; next < open.length; next++) bytes[at++] = open[next] as number;
    for (let next = from; next < to; next++) bytes[at++] = text.charCodeAt(next);
    for (let next = 0; next < close.length; next++) bytes[at++] = close[next] as number;
    this.#at = at;
  }

  /** A cell that says the same as one before it: `rest` is what follows its address. */
  again(row: number, column: Uint8Array, rest: Uint8Array): void {
    let at = this.#address(row, column, rest.length);
    const bytes = this.#bytes;
    for (let next = 0; next < rest.length; next++) bytes[at++] = rest[next] as number;
    this.#at = at;
  }

  /** Begins a cell with its address and sees to room for the rest, which goes where this answers. */
  #address(row: number, column: Uint8Array, room: number): number {
    this.#begin(row, room + AROUND);
    const bytes = this.#bytes;
    const number = this.#number;
    let at = this.#at;
    for (let next = 0; next < column.length; next++) bytes[at++] = column[next] as number;
    for (let next = 0; next < number.length; next++) bytes[at++] = number[next] as number;
    return at;
  }

  /** A cell's markup. */
  put(row: number, markup: string): void {
    // No character takes more than three bytes a unit.
    this.#begin(row, 3 * markup.length + AROUND);
    if (PLAIN.test(markup)) this.#ascii(markup);
    else {
      this.plainLetters = false;
      this.#at += this.#bytes.write(markup, this.#at);
    }
  }

  /** Ends the row where one was begun, and answers whether it was. */
  endRow(): boolean {
    if (this.#row === 0) return false;
    this.#ascii('</row>');
    this.#row = 0;
    return true;
  }

  #begin(row: number, room: number): void {
    if (this.#at + room > this.#bytes.length) this.#grow(room);
    if (this.#row === row) return;
    this.#row = row;
    const number = String(row);
    this.#number = lettersOf(number);
    this.#ascii('<row r="');
    this.#ascii(number);
    this.#ascii('">');
  }

  #ascii(text: string): void {
    const bytes = this.#bytes;
    let at = this.#at;
    for (let next = 0; next < text.length; next++) bytes[at++] = text.charCodeAt(next);
    this.#at = at;
  }

  #grow(by: number): void {
    const larger = Buffer.allocUnsafeSlow(this.#bytes.length + (this.#bytes.length >> 1) + by);
    this.#bytes.copy(larger, 0, 0, this.#at);
    this.#bytes = larger;
  }

  /** The whole part. */
  between(before: Uint8Array, after: Uint8Array): Buffer {
    if (before.length > HEAD_ROOM) throw new Error('textfilebook: a blank sheet begins with less than this');
    if (this.#at + after.length > this.#bytes.length) this.#grow(after.length);
    this.#bytes.set(before, HEAD_ROOM - before.length);
    this.#bytes.set(after, this.#at);
    return this.#bytes.subarray(HEAD_ROOM - before.length, this.#at + after.length);
  }
}

// ---- The parts ------------------------------------------------------------------------------------------------------------

const STYLES = 'xl/styles.xml';
const CELLS = 'xl/worksheets/sheet1.xml';

/** A blank sheet's text before and after its rows, where its last cell is this one. */
function aroundCells(blank: string, bottom: number, right: number): readonly [before: string, after: string] {
  const corners = [
    { row: 1, col: 1, s: 0, value: { kind: 'n', v: 1 } },
    { row: bottom, col: right, s: 0, value: { kind: 'n', v: 1 } },
  ] as const;
  const filled = replaySheet(blank, scanSheet(blank), bottom * right === 1 ? corners.slice(1) : corners);
  const { data } = scanSheet(filled);
  return [filled.slice(0, data.start), filled.slice(data.end)];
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
      return { ...part, text: text.replace(SHEET, () => `<sheet${attrsMarkup([['name', name]])} `) };
    }
    if (part.name !== 'docProps/app.xml') return part;
    return { ...part, text: text.replace(TITLE, () => TITLE.replace('Sheet1', () => escapeText(name))) };
  });
  return found ? named : null;
}
