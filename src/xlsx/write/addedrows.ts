/**
 * A sheet's text with rows put in that hold nothing but values, as if it had been opened so, and its scan. What was pasted
 * below a list, or into an empty sheet, is written into the text once, and every later change goes over it as over the file's
 * own rows.
 */
import { blockAround, oneCell } from '../read/areas.ts';
import { applySplices } from '../read/parts.ts';
import { bareRow, rowLike, rowsInTurn } from '../read/rows.ts';
import { colName } from '../read/sheet.ts';
import type { Area, RowEntry, ScannedSheet } from '../read/types.ts';
import { cellMarkup } from './cell.ts';
import { dimensionSplice, rowAt } from './place.ts';
import { withTable } from './sheet.ts';
import { hasMarks, knowMarks } from './shiftcells.ts';
import { numberText } from './splice.ts';
import { isWide, TextRead, TextWriter } from './textwriter.ts';
import type { CellValue } from './types.ts';

/** Cells in their order, all of them in rows that the text has not: as columns, since there may be hundreds of thousands. */
export type AddedCells = {
  readonly length: number;
  readonly rows: Uint32Array;
  readonly cols: Uint16Array;
  /** The cells' formats. */
  readonly formats: Uint32Array;
  /** Null for another value than a number. */
  readonly numberAt: (at: number) => number | null;
  readonly valueAt: (at: number) => CellValue;
  /** Rows that stand in another text with the same cells, but for where they are: those are copied. */
  readonly before: RowsBefore | null;
};

type RowsBefore = {
  readonly text: string;
  readonly scan: ScannedSheet;
  readonly wide: boolean;
  /** The row there that has just the cells from one place up to another; 0 for none. */
  readonly rowOf: (from: number, to: number) => number;
};

type WithRows = {
  readonly text: string;
  readonly scan: ScannedSheet;
  /** The block that the cells lie in. */
  readonly box: Area;
  /** Some of its signs take two bytes. */
  readonly wide: boolean;
};

/** Null for a sheet that is not written as Excel does. */
export function withRows(opened: string, scanned: ScannedSheet, cells: AddedCells): WithRows | null {
  if (scanned.prefix !== '' || hasMarks(opened, scanned)) return null;
  const { text, scan } = withTable(opened, scanned);
  const { length, rows, cols } = cells;
  let box = oneCell(rows[0]!, cols[0]!);
  for (let at = 1; at < length; at++) {
    if (cols[at]! < box.left || cols[at]! > box.right) box = blockAround(box, oneCell(rows[at]!, cols[at]!));
  }
  box = { ...box, bottom: rows[length - 1]! };
  const { data } = scan;
  const dimension = dimensionSplice(text, scan, box);
  const before = applySplices(text.slice(0, data.start), dimension ? [dimension] : []);
  const written = (wide: boolean): WithRows | null => {
    const out = new TextWriter({ text, scan, before, more: length * CELL_SIZE }, wide);
    const all = rowsInto(out, scan, cells, wide);
    out.copyTo(data.end);
    const end = out.length;
    out.put(text.slice(data.end));
    if (out.lost) return null;
    const now = {
      ...scan,
      dimension: dimension?.insert ?? scan.dimension,
      rows: all,
      data: { start: before.length, end },
    };
    return { text: out.finish(), scan: now, box, wide };
  };
  const now = (written(cells.before?.wide || isWide(text, scan)) ?? written(true))!;
  knowMarks(now.scan, false);
  return now;
}

const CELL = '<c r="';
/** What most cells take. */
const CELL_SIZE = 60;

/** Writes the rows, and answers where they are then. */
function rowsInto(out: TextWriter, scan: ScannedSheet, cells: AddedCells, wide: boolean): readonly RowEntry[] {
  const { length, rows, before } = cells;
  const put = cellWriter(out, cells);
  const source = before && before.wide === wide ? new TextRead(before.text, before.scan.data.end, wide) : null;
  const isCopied = (from: number, to: number): boolean => {
    const row = source === null ? 0 : before!.rowOf(from, to);
    return row > 0 && out.copyRowOf(source!, rowAt(before!.scan, row).row!, rows[from]!);
  };
  const all: RowEntry[] = [];
  const make = rowsInTurn();
  const bare = bareRow(null);
  let next = 0;
  const addUpTo = (last: number): void => {
    while (next < length && rows[next]! < last) {
      const row = rows[next]!;
      const tag = out.length;
      out.put('<row r="');
      out.putNumber(row);
      out.put('">');
      const start = out.length;
      const first = next;
      while (next < length && rows[next] === row) next++;
      if (!isCopied(first, next)) for (let at = first; at < next; at++) put(at);
      all.push(make(row, tag, start, out.length, bare));
      out.put('</row>');
    }
  };
  for (const row of scan.rows) {
    if (next < length && rows[next]! < row.r) {
      out.copyTo(row.tag);
      addUpTo(row.r);
    }
    const by = out.length - out.cursor;
    all.push(by === 0 ? row : rowLike(row, row.r, row.tag + by, row.start + by, row.end + by));
  }
  out.copyTo(scan.data.end);
  addUpTo(Number.POSITIVE_INFINITY);
  return all;
}

/** Letters that stand in a part as they are, with no blank round them: nearly every text is of such. */
const AS_IT_IS = /^[!-%'-;=?-^`-~](?:[ -%'-;=?-^`-~]*[!-%'-;=?-^`-~])?$/;

type Format = { readonly number: string; readonly text: string; readonly textEnd: string };

/** What stands round a number and a text in cells of a format, past their addresses. */
function formatWritten(s: number): Format {
  const [number] = cellMarkup('', s, { kind: 'n', v: 0 }).slice(CELL.length).split('0</v></c>');
  const [text, textEnd] = cellMarkup('', s, { kind: 's', v: '~' }).slice(CELL.length).split('~');
  return { number: number!, text: text!, textEnd: textEnd! };
}

/** Writes cells new. By the hundred thousand, most hold a number or a plain text: those are written as they are read. */
function cellWriter(out: TextWriter, { rows, cols, formats, numberAt, valueAt }: AddedCells): (at: number) => void {
  const letters: string[] = [];
  const written: Format[] = [];
  return at => {
    const [col, s, v] = [cols[at]!, formats[at]!, numberAt(at)];
    out.put(CELL);
    out.put((letters[col] ??= colName(col)));
    out.putNumber(rows[at]!);
    const format = (written[s] ??= formatWritten(s));
    if (v !== null) {
      out.put(format.number);
      out.put(numberText(v));
      out.put('</v></c>');
      return;
    }
    const value = valueAt(at);
    if (value.kind === 's' && AS_IT_IS.test(value.v)) {
      out.put(format.text);
      out.put(value.v);
      out.put(format.textEnd);
    } else out.put(cellMarkup('', s, value).slice(CELL.length));
  };
}
