/**
 * A sheet's text with formulas written into it as if it had been opened so, and its scan. What stands for as long as a list
 * that was filled down is written into the text once, and every later change goes over it as over the file's own cells.
 */
import { blockAround, oneCell } from '../read/areas.ts';
import { applySplices } from '../read/parts.ts';
import { rowLike } from '../read/rows.ts';
import { colName } from '../read/sheet.ts';
import type { Area, RowEntry, ScannedSheet, Splice } from '../read/types.ts';
import { cellRef } from '../read/view.ts';
import { cellMarkup, isBareFormula } from './cell.ts';
import { dimensionSplice, rowAt } from './place.ts';
import { type ColumnFormula, columnFormula } from './plainrefs.ts';
import { translateFormula } from './refshift.ts';
import { editedRow, withSpans } from './sheet.ts';
import { hasMarks, knowMarks } from './shiftcells.ts';
import { numberText } from './splice.ts';
import { isWide, TextWriter } from './textwriter.ts';
import type { ReplayEdit, TypedFormula } from './types.ts';

/** A formula that cells of one column share: as the one on a row has it. */
export type FormulaBelow = { readonly value: TypedFormula; readonly row: number };

/**
 * Formulas with what they come to, in the order of their cells: as columns, since there may be hundreds of thousands, of which
 * the engine would have to keep each.
 */
export type SettledFormulas = {
  readonly length: number;
  readonly rows: Uint32Array;
  readonly cols: Uint16Array;
  /** The cells' formats. */
  readonly formats: Uint32Array;
  /** The very same for all cells that share it. */
  readonly formulas: readonly FormulaBelow[];
  readonly resultAt: (at: number) => NonNullable<TypedFormula['result']>;
};

type SettledCells = {
  readonly text: string;
  readonly scan: ScannedSheet;
  /** Those that could not be written so: in rows that the text has not, or that have nothing in them. */
  readonly left: ReadonlySet<number>;
};

/** Null for a sheet that is not written as Excel does. */
export function settledCells(text: string, scan: ScannedSheet, formulas: SettledFormulas): SettledCells | null {
  if (scan.prefix !== '' || hasMarks(text, scan)) return null;
  const { length, rows, cols } = formulas;
  const left = new Set<number>();
  /** The block that holds all that is put in. */
  let box: Area | null = null;
  const changes: RowChange[] = [];
  for (let from = 0, to = 0; from < length; from = to) {
    const number = rows[from]!;
    while (to < length && rows[to] === number) to++;
    const { row, index } = rowAt(scan, number);
    if (row === null || row.empty) {
      for (let at = from; at < to; at++) left.add(at);
    } else if (isAfterAll(text, row, cols[from]!)) {
      const inRow = { top: number, left: cols[from]!, bottom: number, right: cols[to - 1]! };
      box = box === null ? inRow : blockAround(box, inRow);
      changes.push({ index, from, to, splices: null });
    } else {
      const edits = Array.from({ length: to - from }, (_, at) => editOf(formulas, from + at));
      const { splices, added } = editedRow(text, row, edits);
      for (const { col } of added) box = box === null ? oneCell(number, col) : blockAround(box, oneCell(number, col));
      changes.push({ index, from, to, splices });
    }
  }
  const { data } = scan;
  const dimension = box && dimensionSplice(text, scan, box);
  const before = applySplices(text.slice(0, data.start), dimension ? [dimension] : []);
  const written = (wide: boolean): Pick<SettledCells, 'text' | 'scan'> | null => {
    const out = new TextWriter({ text, scan, before, more: length * CELL_SIZE }, wide);
    const rows = rowsInto(out, text, scan, formulas, changes);
    out.copyTo(data.end);
    const end = out.length;
    out.put(text.slice(data.end));
    if (out.lost) return null;
    const now = { ...scan, dimension: dimension?.insert ?? scan.dimension, rows, data: { start: before.length, end } };
    return { text: out.finish(), scan: now };
  };
  const now = (written(isWide(text, scan)) ?? written(true))!;
  knowMarks(now.scan, false);
  return { ...now, left };
}

/** A row that gets formulas, by its place among the scanned ones. */
type RowChange = {
  readonly index: number;
  /** Those that it gets. */
  readonly from: number;
  readonly to: number;
  /** What changes in it; null where they all come after its own cells. */
  readonly splices: readonly Splice[] | null;
};

const editOf = (all: SettledFormulas, at: number): ReplayEdit => {
  return { row: all.rows[at]!, col: all.cols[at]!, s: all.formats[at]!, value: typedAt(all, at) };
};

function typedAt({ rows, formulas, resultAt }: SettledFormulas, at: number): TypedFormula {
  const { value, row } = formulas[at]!;
  return { ...value, text: translateFormula(value.text, rows[at]! - row, 0).text, result: resultAt(at) };
}

const CELL = '<c r="';
/** What most cells with a formula take. */
const CELL_SIZE = 80;

/** Whether a row has no cell in a column or after it, which is told without reading it. */
function isAfterAll(text: string, row: RowEntry, col: number): boolean {
  const last = text.lastIndexOf('<c', row.end - 1);
  return last < row.start || (text.startsWith(CELL, last) && columnAt(text, last + CELL.length) < col);
}

/** The column that an address names. */
function columnAt(text: string, at: number): number {
  let col = 0;
  for (let code = text.charCodeAt(at); code > 0x40; code = text.charCodeAt(++at)) col = col * 26 + code - 0x40;
  return col;
}

/** Writes the rows, and answers where they are then. */
function rowsInto(
  out: TextWriter,
  text: string,
  scan: ScannedSheet,
  formulas: SettledFormulas,
  changes: readonly RowChange[],
): readonly RowEntry[] {
  const put = formulaWriter(out, formulas);
  const hinted = hintsOver(text);
  let next = 0;
  return scan.rows.map((row, index): RowEntry => {
    const change = changes[next]?.index === index ? changes[next++] : undefined;
    if (change === undefined) {
      const by = out.length - out.cursor;
      return by === 0 ? row : rowLike(row, row.r, row.tag + by, row.start + by, row.end + by);
    }
    out.copyTo(row.tag);
    const tag = out.length;
    const inRow = change.splices ?? hinted(row, formulas.cols[change.from]!, formulas.cols[change.to - 1]!);
    const inTag = inRow.filter(({ at }) => at < row.start);
    for (const splice of inTag) splicedInto(out, splice);
    out.copyTo(row.start);
    const start = out.length;
    for (const splice of inRow.slice(inTag.length)) splicedInto(out, splice);
    out.copyTo(row.end);
    if (change.splices === null) for (let at = change.from; at < change.to; at++) put(at);
    return rowLike(row, row.r, tag, start, out.length);
  });
}

function splicedInto(out: TextWriter, { at, end, insert }: Splice): void {
  out.copyTo(at);
  out.put(insert);
  out.skipTo(end);
}

/** Rows' hints take in the columns that they get. What follows the rows' numbers is read once for all that say the same. */
function hintsOver(text: string): (row: RowEntry, left: number, right: number) => readonly Splice[] {
  const known = new Map<string, string>();
  let over: readonly [left: number, right: number] = [0, 0];
  return (row, left, right) => {
    const tag = text.slice(row.tag, row.start);
    const at = tag.indexOf('spans');
    if (at < 0) return NOTHING;
    if (over[0] !== left || over[1] !== right) {
      known.clear();
      over = [left, right];
    }
    const hint = tag.slice(at);
    const now = known.get(hint) ?? withSpans(tag, left, right).slice(at);
    known.set(hint, now);
    return now === hint ? NOTHING : [{ at: row.tag + at, end: row.start, insert: now }];
  };
}

const NOTHING: readonly Splice[] = [];

/** A formula as it is written into the cells of a column one after another. */
type Written = {
  readonly of: FormulaBelow;
  readonly letters: string;
  /** Null for one that says more than its text, or is not plain. */
  readonly plainly: ColumnFormula | null;
};

function writtenDown(of: FormulaBelow, col: number): Written {
  return { of, letters: colName(col), plainly: isBareFormula(of.value) ? columnFormula(of.value.text, of.row) : null };
}

/** Writes cells new. By the hundred thousand, most come to a number and say nothing else: those are written as they are read. */
function formulaWriter(out: TextWriter, all: SettledFormulas): (at: number) => void {
  const { rows, cols, formats, formulas, resultAt } = all;
  const columns = new Map<number, Written>();
  return at => {
    const [row, col, s, formula] = [rows[at]!, cols[at]!, formats[at]!, formulas[at]!];
    const known = columns.get(col);
    const written = known?.of === formula ? known : writtenDown(formula, col);
    if (written !== known) columns.set(col, written);
    const { plainly, letters } = written;
    const result = resultAt(at);
    if (
      plainly === null ||
      row < plainly.first ||
      row > plainly.last ||
      result.kind !== 'n' ||
      result.rich ||
      result.ca
    ) {
      out.put(cellMarkup(cellRef(row, col), s, typedAt(all, at)));
      return;
    }
    out.put(CELL);
    out.put(letters);
    out.putNumber(row);
    out.put(s === 0 ? '"><f>' : `" s="${s}"><f>`);
    for (let i = 0; i < plainly.rows.length; i++) {
      out.put(plainly.pieces[i]!);
      out.putNumber(row + plainly.rows[i]!);
    }
    out.put(plainly.pieces.at(-1)!);
    out.put('</f><v>');
    out.put(numberText(result.v));
    out.put('</v></c>');
  };
}
