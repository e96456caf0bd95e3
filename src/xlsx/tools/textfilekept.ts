/**
 * A sheet written back into the text file it was opened from. A line that nobody touched is written byte for byte, and in
 * one that was touched every field that says what it said: "007" stays "007". Only what changed is written as it shows.
 *
 * Lines are followed where rows and columns were put in or taken out, and rows that were sorted bring theirs along.
 */
import { fileValue } from '../read/cellvalue.ts';
import { cellsOf } from '../read/sheet.ts';
import { formatCodeOf } from '../read/styles.ts';
import type { CellRecord, Reader, ReaderSheet, RowEntry } from '../read/types.ts';
import { moveIndex, unmoveIndex } from '../write/refshift.ts';
import type { LineChange } from '../write/types.ts';
import {
  decodedAs,
  encodedAs,
  fieldText,
  kindOf,
  noteShortened,
  readerIn,
  type Shortened,
  sepInto,
  shownText,
  type TextKindKey,
  type TextMarks,
  type TextReading,
  UTF_8_MARK,
  UTF_16_MARK,
  type WrittenText,
} from './textfile.ts';
import { fieldOf, firstRowIn, newLine, readLine, type TextLine, writtenField } from './textfilelines.ts';

export type OpenedText = {
  /** The file's own bytes. */
  readonly disk: Uint8Array;
  readonly readAs: TextReading;
};

export type SheetSides = {
  readonly opened: SheetSide;
  readonly now: SheetSide;
  /** The rows and columns put in and taken out between the two, in order. */
  readonly changes: readonly LineChange[];
};

type SheetSide = { readonly reader: Reader; readonly sheet: ReaderSheet };

export function keptText(
  { disk, readAs }: OpenedText,
  kind: TextKindKey,
  sides: SheetSides,
  shortened: Shortened,
): WrittenText {
  const { kind: readKind, marks } = readAs;
  const [written, read] = [kindOf(kind), kindOf(readKind)];
  const same = written.code === read.code && written.mark === read.mark;
  const decoded = decodedAs(disk, readKind);
  const { sep } = marks;
  const from = firstRowIn(decoded, marks);
  // As the units they are, bytes that are no letters at all stay too.
  const raw = same && sep < '\u0080' ? unitsOf(disk, readKind) : null;
  const text = raw?.text ?? decoded;
  let lacks: string | null = null;
  const fresh = (words: string): string => {
    if (raw === null) return words;
    const written = encodedAs(words, kind);
    lacks ??= written.lacks;
    return raw.textOf(written.bytes);
  };
  const lines = new KeptLines(
    {
      text,
      from: from + (raw?.from ?? 0),
      sep,
      into: sepInto(kind, readAs),
      decimal: marks.decimal,
      writer: readerIn(sides.now.reader, marks),
      fresh,
      shortened,
    },
    sides,
  );
  const out = lines.written();
  if (raw !== null) return { bytes: raw.bytesOf(out), lacks };
  const whole = encodedAs(out, kind);
  if (!written.mark) return whole;
  const mark = written.code === 'utf-8' ? UTF_8_MARK : UTF_16_MARK;
  return { ...whole, bytes: new Uint8Array(Buffer.concat([mark, whole.bytes])) };
}

/** Text that stands for its bytes one to one. */
type Units = {
  readonly text: string;
  /** Where the letters begin, after the mark. */
  readonly from: number;
  readonly textOf: (bytes: Uint8Array) => string;
  readonly bytesOf: (text: string) => Uint8Array;
};

function unitsOf(disk: Uint8Array, kind: TextKindKey): Units {
  const { code, mark } = kindOf(kind);
  const wide = code === 'utf-16le';
  const encoding = wide ? 'utf16le' : 'latin1';
  const whole = wide ? disk.length & ~1 : disk.length;
  const textOf = (bytes: Uint8Array): string =>
    Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString(encoding);
  return {
    text: textOf(disk.subarray(0, whole)),
    from: mark ? (wide ? 1 : 3) : 0,
    textOf,
    bytesOf: text => new Uint8Array(Buffer.concat([Buffer.from(text, encoding), disk.subarray(whole)])),
  };
}

// ---- The lines ------------------------------------------------------------------------------------------------------------

type LinesOf = {
  readonly text: string;
  /** Where the first line begins. */
  readonly from: number;
  /** What separates its fields. */
  readonly sep: string;
  /** What separates those that are written. */
  readonly into: string;
  readonly decimal: TextMarks['decimal'];
  /** Shows what is typed anew as the file writes it. */
  readonly writer: Reader;
  /** What is typed anew, in the units of `text`. */
  readonly fresh: (words: string) => string;
  readonly shortened: Shortened;
};

class KeptLines {
  readonly #text: string;
  readonly #from: number;
  readonly #readSep: string;
  readonly #sep: string;
  readonly #decimal: TextMarks['decimal'];
  readonly #writer: Reader;
  readonly #fresh: LinesOf['fresh'];
  readonly #shortened: Shortened;
  readonly #opened: SheetSide;
  readonly #now: SheetSide;
  readonly #rows: readonly LineChange[];
  readonly #cols: readonly LineChange[];
  /** Where each line begins, and the text's end. */
  readonly #starts: readonly number[];
  readonly #first = newLine();
  /** How many fields a line has that was put in: as many as the first has now. */
  readonly #width: number;

  constructor(
    { text, from, sep, into, decimal, writer, fresh, shortened }: LinesOf,
    { opened, now, changes }: SheetSides,
  ) {
    this.#text = text;
    this.#from = from;
    this.#readSep = sep;
    this.#sep = into;
    this.#decimal = decimal;
    this.#writer = writer;
    this.#fresh = fresh;
    this.#shortened = shortened;
    this.#opened = opened;
    this.#now = now;
    this.#rows = changes.filter(({ axis }) => axis === 'row');
    this.#cols = changes.filter(({ axis }) => axis === 'col');
    const starts = [from];
    const line = newLine();
    for (let at = from; at < text.length; starts.push(at)) {
      readLine(text, sep, at, line);
      at = line.next;
    }
    // An empty text is a line too.
    if (starts.length === 1) starts.push(text.length);
    this.#starts = starts;
    readLine(text, sep, from, this.#first);
    const headings = rowAt(now, 1);
    this.#width = Math.max(this.#reach(this.#first), (headings && this.#cells(now, headings).at(-1)?.col) ?? 0);
  }

  /** The whole text, what stands before the lines included. */
  written(): string {
    const text = this.#text;
    const starts = this.#starts;
    const pieces = [text.slice(0, this.#from)];
    const last = this.#lastRow();
    const { own, isSame } = this.#linesOfRows(last);
    const isWhole = (row: number): boolean => isSame[row] === 1 && this.#cols.length === 0;
    const lineEnd = text.slice(this.#first.end, this.#first.next) || '\r\n';
    /** Lines that follow each other as they did are taken over in one piece. */
    let run: { readonly from: number; to: number } | null = null;
    const endRun = (): void => {
      if (run !== null) pieces.push(text.slice(starts[run.from - 1], starts[run.to]));
      run = null;
    };
    for (let row = 1; row <= last; row++) {
      const line = own[row]!;
      // The file's last line may have no end, and nothing can follow it so.
      const follows = row < last && line === starts.length - 1 && !this.#endsWithLine();
      if (isWhole(row) && !follows) {
        if (run?.to === line - 1) run.to = line;
        else {
          endRun();
          run = { from: line, to: line };
        }
        continue;
      }
      endRun();
      pieces.push(
        isWhole(row) ? this.#closed(line) : this.#rewritten(rowAt(this.#now, row), line || null, isSame[row] === 1),
      );
      if (row < last || this.#endsWithLine()) pieces.push(lineEnd);
    }
    endRun();
    return pieces.join('');
  }

  /** A line without its end, the quote that nothing closes closed. */
  #closed(place: number): string {
    const line = newLine();
    readLine(this.#text, this.#readSep, this.#starts[place - 1] as number, line);
    return this.#text.slice(line.start, line.end) + (line.open ? '"' : '');
  }

  /** Whether the file's last line has an end, as an empty file's is to have. */
  #endsWithLine(): boolean {
    const text = this.#text;
    return text.length === this.#from || /[\r\n]$/.test(text.slice(-1));
  }

  /** The last row to write: the last that holds something, or an empty line of the file that nobody touched. */
  #lastRow(): number {
    const held = this.#now.sheet.rows.findLast(row => this.#cells(this.#now, row).length > 0)?.r ?? 0;
    const lines = this.#starts.length - 1;
    for (let line = lines; line > 0; line--) {
      const row = lineAfter(line, this.#rows);
      if (row === null) continue;
      if (row <= held) break;
      if (this.#holdsNothing(this.#opened, rowAt(this.#opened, line))) return row;
    }
    return Math.max(held, 1);
  }

  /** Whether a row holds what a line does, less the columns put in and taken out since. */
  #untouched(now: RowEntry | null, before: RowEntry | null): boolean {
    if (now === null || before === null)
      return this.#holdsNothing(this.#now, now) && this.#holdsNothing(this.#opened, before);
    const markup = markupOf(this.#now, now);
    const opened = markupOf(this.#opened, before);
    const cols = this.#cols;
    if (cols.length === 0 && (now.r === before.r ? markup === opened : markup === withRow(opened, now.r))) return true;
    const cells = this.#cells(this.#now, now).filter(({ col }) => lineBefore(col, cols) !== null);
    const had = this.#cells(this.#opened, before).filter(({ col }) => lineAfter(col, cols) !== null);
    return cells.length === had.length && cells.every((cell, at) => this.#saysSame(cell, had[at] as CellRecord));
  }

  #holdsNothing = (side: SheetSide, row: RowEntry | null): boolean =>
    row === null || this.#cells(side, row).length === 0;

  /** The cells of a row that hold something. */
  #cells({ sheet }: SheetSide, row: RowEntry): readonly CellRecord[] {
    return cellsOf(sheet.text, row).filter(({ f, v, is }) => f !== null || is !== null || (v !== null && v !== ''));
  }

  /** Whether a cell shows and holds what it did, in whatever look, where it stands in the same column. */
  #saysSame(now: CellRecord, before: CellRecord): boolean {
    return now.col === lineAfter(before.col, this.#cols) && this.#holdsSame(now, before);
  }

  #holdsSame(now: CellRecord, before: CellRecord): boolean {
    if (now.f !== before.f) return false;
    const [value, had] = [valueIn(this.#now, now), valueIn(this.#opened, before)];
    if (value.kind !== had.kind || value.v !== had.v) return false;
    return (
      codeOf(this.#now, now) === codeOf(this.#opened, before) || this.#shown(now) === shownIn(this.#opened, before)
    );
  }

  #shown = (cell: CellRecord): string => shownIn(this.#now, cell);

  // ---- Whose line is whose ------------------------------------------------------------------------------------------------

  /**
   * The line that each row has its fields from, 0 for none, and whether it holds all that the line does. Rows that were
   * sorted have theirs from elsewhere, also where a cell of them was changed as well: lines that differ in a number's
   * sixteenth figure alone hold the same number, and would otherwise lend it to each other.
   */
  #linesOfRows(last: number): { readonly own: Int32Array; readonly isSame: Uint8Array } {
    const own = new Int32Array(last + 1);
    const isSame = new Uint8Array(last + 1);
    const isTaken = new Uint8Array(this.#starts.length);
    const give = (row: number, line: number): void => {
      own[row] = line;
      isTaken[line] = 1;
    };
    const found = (row: number, line: number): void => {
      give(row, line);
      isSame[row] = 1;
    };
    let others: number[] = [];
    for (let row = 1; row <= last; row++) {
      const line = lineBefore(row, this.#rows) ?? 0;
      const isIn = line > 0 && line < this.#starts.length;
      if (isIn && this.#untouched(rowAt(this.#now, row), rowAt(this.#opened, line))) found(row, line);
      else others.push(row);
    }
    if (others.length === 0) return { own, isSame };

    const isFree = ({ r }: RowEntry): boolean => !isTaken[r] && lineAfter(r, this.#rows) !== null;
    const wholes = new Map<string, number[]>();
    for (const row of this.#opened.sheet.rows) {
      if (isFree(row)) listed(wholes, this.#sayingOf(this.#opened, row), row.r);
    }
    others = others.filter(row => {
      const now = rowAt(this.#now, row);
      const says = this.#sayingOf(this.#now, now);
      const line = says === '' || now === null || this.#hasFormula(now) ? undefined : wholes.get(says)?.shift();
      if (line !== undefined) found(row, line);
      return line === undefined;
    });

    const fields = new Map<string, number[]>();
    for (const row of this.#opened.sheet.rows) {
      if (isFree(row)) for (const field of this.#fieldsOf(this.#opened, row)) listed(fields, field, row.r);
    }
    for (const row of others) {
      const place = lineBefore(row, this.#rows) ?? 0;
      const inPlace = place < this.#starts.length ? place : 0;
      const shared = new Map<number, number>([[inPlace, 0]]);
      for (const field of this.#fieldsOf(this.#now, rowAt(this.#now, row))) {
        const lines = fields.get(field) ?? [];
        if (lines.length > MOST_ALIKE) continue;
        for (const line of lines) if (!isTaken[line]) shared.set(line, (shared.get(line) ?? 0) + 1);
      }
      const [line] = [...shared].reduce((best, one) => (one[1] > best[1] ? one : best));
      give(row, line);
    }
    return { own, isSame };
  }

  #hasFormula = (row: RowEntry): boolean => this.#cells(this.#now, row).some(({ f }) => f !== null);

  #sayingOf = (side: SheetSide, row: RowEntry | null): string => this.#fieldsOf(side, row).join('\n');

  /** What each cell of a row holds, with its column as it is now; less the columns that only one side has. */
  #fieldsOf(side: SheetSide, row: RowEntry | null): readonly string[] {
    if (row === null) return [];
    return this.#cells(side, row).flatMap(cell => {
      const isOpened = side === this.#opened;
      const col = isOpened ? lineAfter(cell.col, this.#cols) : lineBefore(cell.col, this.#cols) && cell.col;
      return col === null ? [] : [JSON.stringify([col, cell.f, valueIn(side, cell), codeOf(side, cell)])];
    });
  }

  // ---- A line written anew --------------------------------------------------------------------------------------------------

  /** `isSame`: but for columns put in and taken out, the row holds what its line does. */
  #rewritten(now: RowEntry | null, kept: number | null, isSame: boolean): string {
    const before = kept === null || isSame ? null : rowAt(this.#opened, kept);
    const isRead = now !== null && (!isSame || this.#cols.some(({ insert }) => insert));
    const cells = new Map(isRead ? this.#cells(this.#now, now).map(cell => [cell.col, cell]) : []);
    const had = new Map(before === null ? [] : this.#cells(this.#opened, before).map(cell => [cell.col, cell]));
    const line = newLine();
    if (kept !== null) readLine(this.#text, this.#readSep, this.#starts[kept - 1] as number, line);
    const least = kept === null ? this.#width : this.#reach(line);
    const count = Math.max(1, least, ...cells.keys());
    const fields: string[] = [];
    for (let col = 1; col <= count; col++) {
      const cell = cells.get(col) ?? null;
      const from = kept === null ? null : lineBefore(col, this.#cols);
      const place = from !== null && from <= line.ends.length ? from : null;
      const was = place === null ? null : (had.get(place) ?? null);
      const stays =
        place !== null && (isSame || (cell === null || was === null ? cell === was : this.#holdsSame(cell, was)));
      fields.push(stays ? this.#stays(line, place) : cell === null ? '' : this.#written(cell));
    }
    return fields.join(this.#sep);
  }

  /** The last column that a line's fields reach now. */
  #reach({ ends }: TextLine): number {
    let last: number | null = null;
    for (let col = ends.length; col > 0 && last === null; col--) last = lineAfter(col, this.#cols);
    return last ?? 0;
  }

  /** A field as its cell shows it. */
  #written(cell: CellRecord): string {
    const text = shownText(this.#writer, this.#now.sheet, cell) ?? '';
    noteShortened(this.#shortened, this.#now.reader, cell, text);
    return this.#fresh(fieldText(text, { sep: this.#sep, decimal: this.#decimal }));
  }

  /** A field as the file has it, where it can stand among others so. */
  #stays(line: TextLine, place: number): string {
    const isOpen = line.open && place === line.ends.length;
    if (this.#sep === this.#readSep) return writtenField(this.#text, line, place - 1) + (isOpen ? '"' : '');
    return fieldText(fieldOf(this.#text, line, place - 1), { sep: this.#sep, decimal: this.#decimal });
  }
}

/** A field that more lines have than this says little of which one a row came from. */
const MOST_ALIKE = 16;

function listed(lists: Map<string, number[]>, key: string, line: number): void {
  const list = lists.get(key);
  if (list === undefined) lists.set(key, [line]);
  else list.push(line);
}

/** Where a row or column stood before the changes; null for one put in since. */
function lineBefore(index: number, changes: readonly LineChange[]): number | null {
  let at = index;
  for (const change of changes.toReversed()) {
    if (change.insert && at >= change.at && at < change.at + change.count) return null;
    at = unmoveIndex(at, change);
  }
  return at;
}

/** Where a row or column stands after the changes; null for one that was taken out. */
export const lineAfter = (index: number, changes: readonly LineChange[]): number | null =>
  changes.reduce<number | null>((at, change) => (at === null ? null : moveIndex(at, change)), index);

function rowAt({ sheet }: SheetSide, row: number): RowEntry | null {
  const index = sheet.rowIndex.get(row);
  return index === undefined ? null : (sheet.rows[index] ?? null);
}

const markupOf = ({ sheet }: SheetSide, row: RowEntry): string => (row.own ?? sheet.text).slice(row.start, row.end);

/** A row's cells as they read in another row. */
const withRow = (markup: string, row: number): string => markup.replace(/(<c r="[A-Z]+)\d+"/g, `$1${row}"`);

export const valueIn = ({ reader, sheet }: SheetSide, cell: CellRecord) =>
  fileValue(reader, cell, cell.own ?? sheet.text);
const codeOf = ({ reader }: SheetSide, cell: CellRecord): string => formatCodeOf(reader.styles, cell.s, reader.locale);
export const shownIn = ({ reader, sheet }: SheetSide, cell: CellRecord): string => shownText(reader, sheet, cell) ?? '';
