/** Rows of a worksheet renumbered with their cells: the way that nearly every row put in or taken out goes. */
import { rowLike } from '../read/rows.ts';
import { readTag } from '../read/tags.ts';
import type { RowEntry } from '../read/types.ts';
import { type MovedCells, type MovingCells, RowMaker, rowEnd } from './madelines.ts';
import { hasMarks } from './shiftcells.ts';
import { isWide, TextWriter } from './textwriter.ts';

/** Null for a sheet whose rows or cells are written otherwise than Excel does. */
export function rowsMoved(cells: MovingCells): MovedCells | null {
  const { text, scan } = cells;
  if (scan.prefix !== '' || hasMarks(text, scan)) return null;
  // The first run has a writer only as wide as the sheet's own text asks for. If that one loses
  // something, its output is thrown away and both text and records are made again from the start.
  const moved = movedBy(new TextWriter(cells, isWide(text, scan)), cells);
  // A rewritten formula has as signs what the file may have written as their numbers.
  return moved === 'lost' ? (movedBy(new TextWriter(cells, true), cells) as MovedCells) : moved;
}

/**
 * Loss is asked about first, so a run that lost something is repeated even where it answered no
 * rows.
 */
function movedBy(out: TextWriter, cells: MovingCells): MovedCells | 'lost' | null {
  const rows = rowsInto(out, cells);
  if (out.lost) return 'lost';
  return rows && { text: out.finish(), rows };
}

/**
 * Rows, runs of new rows and formula splices are walked side by side, and their indexes only go
 * forward, so all three have to come in rising order. Unchanged text is copied late, in one piece
 * up to the next place that differs.
 */
function rowsInto(out: TextWriter, cells: MovingCells): readonly RowEntry[] | null {
  const { text, scan, moves, formulas } = cells;
  const { data } = scan;
  const maker = new RowMaker(cells);
  const { made } = moves.rows;
  const rows: RowEntry[] = [];
  let nextMade = 0;
  let nextFormula = 0;
  const makeBefore = (line: number): void => {
    for (let run = made[nextMade]; run !== undefined && run.at < line; run = made[++nextMade]) {
      for (const [i, markup] of maker.rowsOf(run).entries()) rows.push(rowFrom(markup, run.at + i, out));
    }
  };
  for (const row of scan.rows) {
    const r = moves.rows.line(row.r);
    const end = rowEnd(text, row);
    if (r === 0) {
      out.copyTo(row.tag);
      out.skipTo(end);
      continue;
    }
    // What stands before this row has to be out first, or the new rows would land ahead of it.
    if (made[nextMade] !== undefined && made[nextMade]!.at < r) {
      out.copyTo(row.tag);
      makeBefore(r);
    }
    if (!row.explicit) return null;
    // How far text not yet copied will move: after a removed row of 40 characters this is -40, and
    // a tag at 500 comes to stand at 460.
    const shifts = out.length - out.cursor;
    let last = formulas[nextFormula];
    // Such a row needs a record only; its text goes along with the next copy.
    if (r === row.r && (last === undefined || last.at >= end)) {
      rows.push(shifts === 0 ? row : rowLike(row, r, row.tag + shifts, row.start + shifts, row.end + shifts));
      continue;
    }
    out.copyTo(row.tag);
    const tag = out.length;
    if (r !== row.r && !out.numberRow(row, r)) return null;
    out.copyTo(row.start);
    const start = out.length;
    for (; last !== undefined && last.at < end; last = formulas[++nextFormula]) {
      if (!out.copyCells(last.at, row.r, r)) return null;
      out.put(last.insert);
      out.skipTo(last.end);
    }
    if (!out.copyCells(row.end, row.r, r)) return null;
    rows.push(rowLike(row, r, tag, start, out.length));
    out.copyTo(end);
  }
  // New rows behind the last one are still waiting here, as no row came that would have called for
  // them.
  out.copyTo(scan.rows.length === 0 ? data.start : rowEnd(text, scan.rows.at(-1)!));
  makeBefore(Number.POSITIVE_INFINITY);
  out.copyTo(data.end);
  out.put(cells.after);
  return rows;
}

/** Writes a new row and answers its record. */
function rowFrom(markup: string, r: number, out: TextWriter): RowEntry {
  const tag = out.length;
  out.put(markup);
  const read = readTag(markup, 0)!;
  const number = (name: string): number | null => (read.attrs.has(name) ? Number(read.attrs.get(name)) : null);
  const on = (name: string): boolean => ['1', 'true'].includes(read.attrs.get(name) ?? '');
  const said = {
    empty: read.empty,
    explicit: true,
    height: number('ht'),
    customHeight: on('customHeight'),
    hidden: on('hidden'),
    style: on('customFormat') ? (number('s') ?? 0) : null,
    outlineLevel: number('outlineLevel') ?? 0,
    collapsed: on('collapsed'),
    own: null,
  };
  // Offsets in the markup count from 0, so the row's own place is added. For `<row r="3"></row>`
  // start and end are both 11 behind it.
  return rowLike(said, r, tag, tag + read.end, tag + (read.empty ? read.end : markup.lastIndexOf('</')));
}
