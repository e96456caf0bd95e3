import { joined } from '../read/parts.ts';
import { colName } from '../read/sheet.ts';
import { readTag } from '../read/tags.ts';
import type { RowEntry, Splice } from '../read/types.ts';
import { cellRef, colNumber } from '../read/view.ts';
import { closeOf } from './elements.ts';
import { columnStyle, type MovedCells, type MovingCells, madeLike, RowMaker, rowEnd, spansNow } from './madelines.ts';
import { rowsMoved } from './movedrows.ts';
import { CellFinder } from './shiftcells.ts';
import { attrValueSpan, valueAt } from './splice.ts';

export function movedCells(cells: MovingCells): MovedCells {
  const moved = cells.moves.cols.still ? rowsMoved(cells) : null;
  return moved ?? { text: joined([cells.before, ...linesMoved(cells), cells.after]), rows: null };
}

// ---- Rows and columns ----

/** The sheet's text in pieces, moved through rows and columns, however its rows and cells are written. */
function linesMoved(cells: MovingCells): readonly string[] {
  const { text, scan, moves, formulas } = cells;
  const out = new Rewriter(text, scan.data.start, formulas);
  const found = new CellFinder(text, scan);
  const maker = new RowMaker(cells);
  let next = 0;
  const makeBefore = (line: number, place: number): void => {
    const { made } = moves.rows;
    for (let run = made[next]; run !== undefined && run.at < line; run = made[++next]) {
      out.put(place, place, maker.rowsOf(run).join(''));
    }
  };
  for (const row of scan.rows) {
    const r = moves.rows.line(row.r);
    if (r === 0) {
      out.put(row.tag, rowEnd(text, row), '');
      continue;
    }
    makeBefore(r, row.tag);
    rowMoved(row, r, cells, found, out);
  }
  const last = scan.rows.at(-1);
  makeBefore(Number.POSITIVE_INFINITY, last === undefined ? scan.data.start : rowEnd(text, last));
  return out.finish(scan.data.end);
}

function rowMoved(
  row: RowEntry,
  r: number,
  { text, scan, moves }: MovingCells,
  found: CellFinder,
  out: Rewriter,
): void {
  const tag = readTag(text, row.tag);
  const number = tag && r !== row.r ? attrValueSpan(text, tag.start, tag.end, 'r') : null;
  const spans = tag && !moves.cols.still ? attrValueSpan(text, tag.start, tag.end, 'spans') : null;
  const edits = [
    ...(number ? [{ span: number, now: String(r) }] : []),
    ...(spans ? [{ span: spans, now: spansNow(text.slice(...spans), moves) }] : []),
  ].sort((a, b) => a.span[0] - b.span[0]);
  for (const { span, now } of edits) out.put(span[0], span[1], valueAt(text, span[0], now));
  if (moves.cols.still) {
    if (r === row.r) return;
    for (const { named, digits, quote } of found.in(row)) if (named) out.put(digits, quote, String(r));
    return;
  }
  for (const { start, named, letters, digits, quote } of found.in(row)) {
    if (!named) throw new Error('edit: no r to set');
    const col = colNumber(text.slice(letters, digits));
    const to = moves.cols.line(col);
    if (to === 0) out.put(start, cellEnd(text, start), '');
    else {
      if (to !== col) out.put(letters, digits, colName(to));
      if (r !== row.r) out.put(digits, quote, String(r));
    }
    const fresh = madeLike(moves.cols.made, col);
    if (fresh.length === 0) continue;
    const s = Number(readTag(text, start)?.attrs.get('s') ?? 0);
    if (s === 0 || s === (row.style ?? columnStyle(scan, col))) continue;
    const end = cellEnd(text, start);
    out.put(end, end, fresh.map(line => `<c r="${cellRef(r, line)}" s="${s}"/>`).join(''));
  }
}

function cellEnd(text: string, start: number): number {
  const tag = readTag(text, start)!;
  return closeOf(text, tag)?.end ?? tag.end;
}

/** How many pieces are joined at a time: a text of a million small ones costs more to clear away than to write. */
const PIECES = 4096;

/** Copies a text forwards with spans replaced. Formulas rewritten before are put in on the way. */
class Rewriter {
  readonly #chunks: string[] = [];
  readonly #text: string;
  readonly #formulas: readonly Splice[];
  #pieces: string[] = [];
  #cursor: number;
  #next = 0;

  constructor(text: string, from: number, formulas: readonly Splice[]) {
    this.#text = text;
    this.#cursor = from;
    this.#formulas = formulas;
  }

  put(at: number, end: number, insert: string): void {
    for (let own = this.#formulas[this.#next]; own && own.at < at; own = this.#formulas[++this.#next]) {
      this.#write(own.at, own.end, own.insert);
    }
    this.#write(at, end, insert);
  }

  finish(end: number): readonly string[] {
    this.put(end, end, '');
    return [...this.#chunks, this.#pieces.join('')];
  }

  #write(at: number, end: number, insert: string): void {
    this.#pieces.push(this.#text.slice(this.#cursor, at), insert);
    this.#cursor = end;
    if (this.#pieces.length < PIECES) return;
    this.#chunks.push(this.#pieces.join(''));
    this.#pieces = [];
  }
}
