/**
 * The workbook that a text file opens as: each field what typing it would make of it, in a blank workbook of one sheet.
 * A formula is never written here: it is handed back, to be typed on the rail, which works it out.
 *
 * A file may have a million lines. So its cells are written as they are read, and nothing is kept of them but the bytes.
 */
import { fileFormula } from '../calc/typedformula.ts';
import { blankParts, packed, type TextPart } from '../files/blank.ts';
import { counted } from '../numbers/drawnumber.ts';
import type { MoneyCodes, PlainCellValue } from '../numbers/types.ts';
import { isPlainNumber } from '../numbers/typing.ts';
import { scanSheet } from '../read/sheet.ts';
import { colName } from '../read/view.ts';
import { cellMarkup } from '../write/cell.ts';
import { replaySheet } from '../write/sheet.ts';
import { escapeAttr, escapeText, numberText } from '../write/splice.ts';
import { replayStyles } from '../write/styles.ts';
import type { StyleNeed } from '../write/types.ts';
import type { TextKindKey, TextRefusal } from './textfile.ts';
import { type FieldCell, type FieldContext, fieldValue } from './textfilefields.ts';
import { eachLine, fieldOf } from './textfilelines.ts';

export type TextFormula = {
  readonly row: number;
  readonly col: number;
  readonly ref: string;
  /** With its "=". */
  readonly text: string;
  /** The field as it stands in the file. */
  readonly field: string;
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

const refused = (why: string): TextRefusal => ({ ok: false, why });

export function workbookFrom(
  text: string,
  textKind: TextKindKey,
  { name, ctx, codeFor = () => null, now, id }: WorkbookOptions,
): TextWorkbook | TextRefusal {
  const parts = namedParts(blankParts(now, id), name);
  if (parts === null) return refused("This app's blank workbook is not as it should be, so nothing has been opened.");
  const textOf = (part: string): string => parts.find(one => one.name === part)?.text ?? '';
  const looks = new Looks(textOf(STYLES), codeFor);
  const cells = new Cells(text.length);
  const formulas: TextFormula[] = [];
  const unlike: string[] = [];
  let unlikeCount = 0;
  const note = (phrase: string): void => {
    if (++unlikeCount === 1) unlike.push(phrase);
  };
  const context = { sheets: [{ name, opened: name }] };
  const columns: string[] = [];

  /** A cell's markup, '' for none; a refusal for what no cell can hold. */
  const markupOf = (field: string, row: number, col: number): string | TextRefusal => {
    const ref = `${(columns[col] ??= colName(col))}${row}`;
    if (isPlainNumber(field)) return `<c r="${ref}"><v>${numberText(Number(field))}</v></c>`;
    if (isPlainText(field)) return `<c r="${ref}" t="inlineStr"><is><t>${field}</t></is></c>`;
    const found = fieldValue(field, ctx);
    if (found === null) return '';
    if ('refused' in found) return refused(`${ref} holds ${found.refused}, so this file is not opened.`);
    if ('formula' in found) {
      if (!fileFormula(found.formula, context).ok) return cellMarkup(ref, 0, { kind: 's', v: field });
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

  let right = 1;
  let bottom = 1;
  const problem = eachLine(text, textKind, (line, row) => {
    let markup = '';
    const { length } = line.ends;
    for (let place = 0; place < length; place++) {
      const field = fieldOf(text, line, place);
      if (field === '') continue;
      const cell = markupOf(field, row, place + 1);
      if (typeof cell !== 'string') return cell;
      if (cell === '') continue;
      markup += cell;
      if (place >= right) right = place + 1;
    }
    if (line.end - line.start >= LONG_LINE) note(`Line ${counted(row)} is so long that Excel would cut it in two`);
    if (markup !== '') {
      cells.put(`<row r="${row}">${markup}</row>`);
      bottom = row;
    }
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
  return { ok: true, bytes, formulas, unlike, unlikeCount };
}

/** Letters alone, longer than "false", are text whatever the settings, and stand in markup as they are. */
const isPlainText = (field: string): boolean => field.length > 5 && /^[A-Za-z][A-Za-z ]*[A-Za-z]$/.test(field);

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

  indexFor(cell: FieldCell): number {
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

  #formatOf({ numFmtId, numFmtCode }: FieldCell): number | null {
    if (numFmtCode === null) return numFmtId;
    const known = this.#codes.get(numFmtCode) ?? OWN_FORMATS + this.#codes.size;
    this.#codes.set(numFmtCode, known);
    return known;
  }
}

// ---- Bytes ----------------------------------------------------------------------------------------------------------------

/** Room before the cells for what stands there, which is known last. */
const HEAD_ROOM = 4096;

/** The rows' markup as bytes, in one piece that grows with what is left to read. */
class Cells {
  #bytes: Buffer;
  #at = HEAD_ROOM;

  constructor(letters: number) {
    // Memory that is never written to costs nothing.
    this.#bytes = Buffer.allocUnsafeSlow(HEAD_ROOM + 65_536 + 7 * letters);
  }

  put(markup: string): void {
    // No character takes more than three bytes a unit.
    if (this.#at + 3 * markup.length > this.#bytes.length) this.#grow(3 * markup.length);
    this.#at += this.#bytes.write(markup, this.#at);
  }

  #grow(by: number): void {
    const larger = Buffer.allocUnsafeSlow(this.#bytes.length + (this.#bytes.length >> 1) + by);
    this.#bytes.copy(larger, 0, 0, this.#at);
    this.#bytes = larger;
  }

  /** The whole part. */
  between(before: Uint8Array, after: Uint8Array): Uint8Array {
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
      return { ...part, text: text.replace(SHEET, () => `<sheet name="${escapeAttr(name)}" `) };
    }
    if (part.name !== 'docProps/app.xml') return part;
    return { ...part, text: text.replace(TITLE, () => TITLE.replace('Sheet1', () => escapeText(name))) };
  });
  return found ? named : null;
}
