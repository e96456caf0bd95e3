/**
 * Where the keyboard's jumps land, as Excel's do: Ctrl+arrow, Ctrl+A's first choice and Ctrl+End.
 *
 * A cell is filled when it holds a value or a formula, be it one that shows nothing; a format alone does not fill it. The
 * index is made once for a sheet and told which cells of a row are filled when that row changes.
 */
import { EVERY_CELL } from '../read/areas.ts';
import { firstFrom, firstNot } from '../read/ordered.ts';
import { cellsOf, parseRef } from '../read/sheet.ts';
import type { Area, CellPlace, RowEntry, ScannedSheet } from '../read/types.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';

export type Direction = 'up' | 'down' | 'left' | 'right';

/**
 * Asked of every line passed over, so a sheet whose unnamed rows are all hidden needs no list of them. Where `size` is 0, none
 * is hidden.
 */
export type HiddenLines = { readonly size: number; readonly has: (line: number) => boolean };

export type JumpIndex = {
  /** A row's filled columns and a column's filled rows, ascending. */
  readonly byRow: Map<number, readonly number[]>;
  readonly byCol: Map<number, number[]>;
  readonly hiddenRows: HiddenLines;
  readonly hiddenCols: HiddenLines;
  /** By the rows and by the columns they cover. */
  readonly mergesByRow: LineAreas;
  readonly mergesByCol: LineAreas;
};

/** `byRow` has each row's filled columns, ascending. */
export function rowIndex(
  byRow: Map<number, readonly number[]>,
  hiddenRows: HiddenLines,
  hiddenCols: HiddenLines,
  merges: readonly Area[],
): JumpIndex {
  const lists: (number[] | undefined)[] = [];
  for (const [row, cols] of byRow) for (const col of cols) (lists[col] ??= []).push(row);
  const byCol = new Map<number, number[]>();
  lists.forEach((rows, col) => {
    if (rows !== undefined) byCol.set(col, rows);
  });
  for (const rows of byCol.values()) ascending(rows);
  return {
    byRow,
    byCol,
    hiddenRows,
    hiddenCols,
    mergesByRow: new LineAreas(merges, ({ top, bottom }) => [top, bottom]),
    mergesByCol: new LineAreas(merges, ({ left, right }) => [left, right]),
  };
}

/** Takes in what a row holds now; `cols` ascend. */
export function refill({ byRow, byCol }: JumpIndex, row: number, cols: readonly number[]): void {
  const before = byRow.get(row) ?? NONE;
  for (const col of before) {
    if (holdsBetween(cols, col, col)) continue;
    const rows = listAt(byCol, col);
    rows.splice(firstFrom(rows, row), 1);
  }
  for (const col of cols) {
    if (holdsBetween(before, col, col)) continue;
    const rows = listAt(byCol, col);
    rows.splice(firstFrom(rows, row), 0, row);
  }
  if (cols.length > 0) byRow.set(row, cols);
  else byRow.delete(row);
}

export const isFilled = ({ byRow }: JumpIndex, row: number, col: number): boolean =>
  holdsBetween(byRow.get(row) ?? NONE, col, col);

/** Where Ctrl+arrow lands. `passed` is told how many lines were gone through one by one, for whoever may ask very often. */
export function jump(
  index: JumpIndex,
  row: number,
  col: number,
  direction: Direction,
  passed: (lines: number) => void = () => {},
): CellPlace {
  const upright = direction === 'up' || direction === 'down';
  const step = direction === 'down' || direction === 'right' ? 1 : -1;
  const land = (line: number): CellPlace => {
    passed(asked);
    return upright ? { row: line, col } : { row, col: line };
  };
  const from = upright ? row : col;
  const edge = step < 0 ? 1 : upright ? MAX_ROW : MAX_COL;
  const hidden = upright ? index.hiddenRows : index.hiddenCols;
  const filled = (upright ? index.byCol.get(col) : index.byRow.get(row)) ?? NONE;
  let asked = 0;
  const isHidden = (line: number): boolean => {
    asked++;
    return hidden.has(line);
  };

  /** The nearest line from one on that way that shows; null past the edge. */
  const shownFrom = (line: number): number | null => {
    for (let at = line; (edge - at) * step >= 0; at += step) if (!isHidden(at)) return at;
    return null;
  };
  /** Places in the list of filled lines, going that way. */
  const isInList = (at: number): boolean => at >= 0 && at < filled.length;
  const past = step > 0 ? firstFrom(filled, from + 1) : firstFrom(filled, from) - 1;

  const end = hidden.size === 0 ? runEnd(filled, from, step) : from;
  if (end !== from) return land(end);
  let next = shownFrom(from + step);
  if (next === null) return land(from);
  if (holdsBetween(filled, from, from)) {
    let last = from;
    for (let at = past; next !== null && isInList(at); at += step) {
      if (isHidden(filled[at]!)) continue;
      if (filled[at] !== next) break;
      last = next;
      next = shownFrom(last + step);
    }
    if (last !== from) return land(last);
  }
  for (let at = past; isInList(at); at += step) if (!isHidden(filled[at]!)) return land(filled[at]!);
  let last = edge;
  while (last !== from && isHidden(last)) last -= step;
  return land(last);
}

/** The last line that way of those filled one after another from a line on; the line itself where it is not filled. */
function runEnd(filled: readonly number[], from: number, step: number): number {
  const place = firstFrom(filled, from);
  if (filled[place] !== from) return from;
  // The list ascends, so a line and its place lie ever further apart, and equally far within a run.
  const apart = from - place;
  const end =
    step > 0
      ? firstNot(filled.length, at => filled[at]! - at <= apart) - 1
      : firstNot(filled.length, at => filled[at]! - at < apart);
  return filled[end]!;
}

/**
 * The block of filled cells round a cell, or round a block; it reaches no further than `within`. A merged area whose first
 * cell is filled counts as filled all over.
 */
export function region(index: JumpIndex, from: Area, within: Area = EVERY_CELL): Area {
  let { top, left, bottom, right } = from;
  const isMergeFilled = (area: Area): boolean => isFilled(index, area.top, area.left);
  const rowHolds = (line: number): boolean => {
    const [first, last] = [Math.max(left - 1, within.left), Math.min(right + 1, within.right)];
    return (
      line >= within.top &&
      line <= within.bottom &&
      (holdsBetween(index.byRow.get(line) ?? NONE, first, last) ||
        index.mergesByRow.some(line, area => area.left <= last && area.right >= first && isMergeFilled(area)))
    );
  };
  const colHolds = (line: number): boolean => {
    const [first, last] = [Math.max(top - 1, within.top), Math.min(bottom + 1, within.bottom)];
    return (
      line >= within.left &&
      line <= within.right &&
      (holdsBetween(index.byCol.get(line) ?? NONE, first, last) ||
        index.mergesByCol.some(line, area => area.top <= last && area.bottom >= first && isMergeFilled(area)))
    );
  };

  for (let size = -1; size !== bottom - top + right - left; ) {
    size = bottom - top + right - left;
    while (rowHolds(top - 1)) top--;
    while (rowHolds(bottom + 1)) bottom++;
    while (colHolds(left - 1)) left--;
    while (colHolds(right + 1)) right++;
  }
  return { top, left, bottom, right };
}

/** The highest filled cell of a block, the first of its row; null for none. */
export function firstFilled({ byCol }: JumpIndex, { top, left, bottom, right }: Area): CellPlace | null {
  let first: CellPlace | null = null;
  for (const [col, rows] of byCol) {
    if (col < left || col > right) continue;
    const row = rows[firstFrom(rows, top)];
    if (row === undefined || row > bottom) continue;
    if (first === null || row < first.row || (row === first.row && col < first.col)) first = { row, col };
  }
  return first;
}

/** Where Ctrl+End lands: the last row and the last column with a cell in the file, a format alone counting. */
export function lastCell(text: string, scan: Pick<ScannedSheet, 'rows'>): CellPlace {
  let last = { row: 1, col: 1 };
  for (const row of scan.rows) {
    const col = lastCol(text, row);
    if (col > 0) last = { row: Math.max(last.row, row.r), col: Math.max(last.col, col) };
  }
  return last;
}

/** A row's last column with a cell; 0 for none. A row's cells stand in order, so its last tag is enough to read. */
function lastCol(text: string, row: RowEntry): number {
  if (row.empty) return 0;
  // Rows without cells may be many: past its own beginning each would go through all that stands before it.
  const source = (row.own ?? text).slice(row.start, row.end);
  // Cells that another program wrote may stand beside those written here, and begin otherwise.
  const at = source.lastIndexOf('<c');
  const end = source.startsWith('<c r="', at) ? source.indexOf('"', at + 6) : -1;
  const place = end < 0 ? null : parseRef(source.slice(at + 6, end));
  return place?.col ?? cellsOf(text, row).reduce((most, cell) => Math.max(most, cell.col), 0);
}

// ---- Lists ------------------------------------------------------------------------------------------------------------

const NONE: readonly number[] = [];

function listAt<K, T>(lists: Map<K, T[]>, key: K): T[] {
  let list = lists.get(key);
  if (list === undefined) lists.set(key, (list = []));
  return list;
}

function ascending(list: number[]): void {
  if (list.some((one, at) => at > 0 && one < list[at - 1]!)) list.sort((a, b) => a - b);
}

function holdsBetween(list: readonly number[], first: number, last: number): boolean {
  const found = list[firstFrom(list, first)];
  return found !== undefined && found <= last;
}

/** Areas found by a line they cover; the few that cover very many lines are kept by themselves. */
class LineAreas {
  readonly #lines = new Map<number, Area[]>();
  readonly #long: Area[] = [];
  readonly #span: (area: Area) => readonly [first: number, last: number];

  constructor(areas: readonly Area[], span: (area: Area) => readonly [number, number]) {
    this.#span = span;
    for (const area of areas) {
      const [first, last] = span(area);
      if (last - first > 1000) this.#long.push(area);
      else for (let line = first; line <= last; line++) listAt(this.#lines, line).push(area);
    }
  }

  some(line: number, test: (area: Area) => boolean): boolean {
    const covers = (area: Area): boolean => {
      const [first, last] = this.#span(area);
      return first <= line && line <= last;
    };
    return this.#lines.get(line)?.some(test) === true || this.#long.some(area => covers(area) && test(area));
  }
}
