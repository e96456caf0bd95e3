/**
 * One sheet's cells as the questions about it need them: rows read once, its formulas, its values for the calculator and
 * the index of the keyboard's jumps. All of it is made when first asked for and kept up from then on: after a change only
 * the rows that read differently are read again.
 */
import { CellGrid } from '../../xlsx/calc/grid.ts';
import { putRow, putValues } from '../../xlsx/calc/scan.ts';
import type { LiveValues, StoredOptions, StoredValue } from '../../xlsx/calc/types.ts';
import { columnAt, firstColumnFrom, firstRowFrom } from '../../xlsx/read/ordered.ts';
import { eachCellOf, isPlainFilled } from '../../xlsx/read/plaincells.ts';
import { cellsOf, cellsOfColumn } from '../../xlsx/read/sheet.ts';
import type {
  Area,
  CellRecord,
  PackageRichState,
  Reader,
  ReaderSheet,
  RichError,
  RowEntry,
} from '../../xlsx/read/types.ts';
import { MAX_COL, MAX_ROW } from '../../xlsx/read/view.ts';
import { rulesOf } from '../../xlsx/tools/entryrules.ts';
import { type IgnoredErrors, ignoredErrorsOf } from '../../xlsx/tools/ignorederrors.ts';
import { readSheetLock } from '../../xlsx/tools/locks.ts';
import { type HiddenLines, type JumpIndex, refill, rowIndex } from '../../xlsx/tools/moves.ts';
import type { EntryRule, SheetLock } from '../../xlsx/tools/types.ts';
import { alike } from '../../xlsx/write/sheet.ts';
import { SheetFormulas } from './formulas.ts';
import type { PreparedView } from './types.ts';

/** Cells kept as read: a screen of a wide sheet and the blocks around it. */
const MOST_CELLS = 30_000;
/** A block of more rows is gone through without keeping them. */
const FEW_ROWS = 1000;

/** Where more rows changed, what is filled is found again once somebody asks: all at once that is read far sooner. */
const MANY_ROWS = 5000;

const NO_CELLS: readonly CellRecord[] = [];

export class SheetCells {
  #sheet: ReaderSheet;
  #formulas: SheetFormulas;
  /** By row number. */
  readonly #memo = new Map<number, readonly CellRecord[]>();
  #kept = 0;
  #lock: SheetLock | null = null;
  #entryRules: readonly EntryRule[] | null = null;
  #ignored: readonly IgnoredErrors[] | null = null;
  #jumps: JumpIndex | null = null;
  /** The rows marked hidden, kept with the jumps. */
  readonly #hidden = new Set<number>();
  #values: LiveValues | null = null;
  /** Counts the changes of values, and by column the last one there. */
  #changes = 0;
  #since = 0;
  readonly #stamps = new Map<number, number>();
  readonly #options: StoredOptions;
  readonly #readRich: Reader['rich'];
  /** The values of errors kept as rich ones; null until a cell names one. */
  #rich: PackageRichState | null = null;

  constructor(sheet: ReaderSheet, { strings, rich }: Pick<Reader, 'strings' | 'rich'>, date1904: boolean) {
    this.#sheet = sheet;
    this.#readRich = rich;
    this.#options = { strings: strings.text, richOf: vm => (this.#rich ??= rich()).byVm.get(vm), date1904 };
    this.#formulas = new SheetFormulas(this);
  }

  get sheet(): ReaderSheet {
    return this.#sheet;
  }

  get formulas(): SheetFormulas {
    return this.#formulas;
  }

  /** Takes in the sheet as the reader has it now. */
  follow(sheet: ReaderSheet): void {
    const before = this.#sheet;
    const sameRich = this.#rich === null || this.#rich === this.#readRich();
    if (before === sheet && sameRich) return;
    this.#sheet = sheet;
    const changed = sameRich && before.text === sheet.text ? changedRows(before.rows, sheet.rows) : null;
    if (changed === null) {
      this.#rich = null;
      this.#memo.clear();
      this.#kept = 0;
      this.#formulas = new SheetFormulas(this);
      this.#lock = null;
      this.#entryRules = null;
      this.#ignored = null;
      this.#jumps = null;
      this.#values = null;
      this.#stamps.clear();
      this.#changes++;
      this.#since = this.#changes;
      return;
    }
    if (before.around !== sheet.around) this.#followAround(before);
    for (const row of changed) this.#memo.delete(row);
    this.#formulas.follow();
    if (changed.length > MANY_ROWS) this.#jumps = null;
    if (this.#jumps === null && this.#values === null) return;
    for (const row of changed) {
      if (this.#jumps !== null) {
        refill(this.#jumps, row, filledIn(this.row(row)));
        mark(this.#hidden, row, this.entry(row)?.hidden === true);
      }
      if (this.#values !== null) {
        const { values, rich } = this.#values;
        const old = valuesIn(values, row);
        values.clearRow(row);
        rich.clearRow(row);
        putValues({ values, rich }, this.row(row), sheet.text, this.#options);
        const now = valuesIn(values, row);
        for (const col of new Set([...old.keys(), ...now.keys()])) {
          if (old.get(col) !== now.get(col)) this.#stamps.set(col, ++this.#changes);
        }
      }
    }
  }

  /** What stands around the cells changed: what was read from it goes, the cells stay. */
  #followAround(before: ReaderSheet): void {
    const { merges, cols, format } = this.#sheet;
    this.#lock = null;
    this.#entryRules = null;
    const sameMerges = alike(before.merges, merges);
    if (!sameMerges || !alike([before.cols, before.format], [cols, format])) this.#jumps = null;
    if (sameMerges || this.#values === null) return;
    this.#values = { ...this.#values, merges };
  }

  /** Stays the same for as long as the values in these columns do, once `values` was asked for. */
  stampOf(areas: Iterable<Area>): number {
    let stamp = this.#since;
    for (const { left, right } of areas) {
      for (const [col, change] of this.#stamps) if (col >= left && col <= right) stamp = Math.max(stamp, change);
    }
    return stamp;
  }

  entry(row: number): RowEntry | null {
    const at = this.#sheet.rowIndex.get(row);
    return at === undefined ? null : (this.#sheet.rows[at] as RowEntry);
  }

  /** A sheet may hide every row that its file does not list. */
  hides(row: number): boolean {
    return this.entry(row)?.hidden ?? this.#sheet.format.zeroHeight;
  }

  /** A row's cells in the order of their columns. */
  row(row: number): readonly CellRecord[] {
    const entry = this.entry(row);
    return entry === null ? NO_CELLS : this.cellsIn(entry);
  }

  cellsIn(entry: RowEntry): readonly CellRecord[] {
    let cells = this.#memo.get(entry.r);
    if (cells === undefined) {
      cells = ordered(cellsOf(this.#sheet.text, entry));
      if (this.#kept > MOST_CELLS) {
        this.#memo.clear();
        this.#kept = 0;
      }
      this.#kept += cells.length;
      this.#memo.set(entry.r, cells);
    }
    return cells;
  }

  at(row: number, col: number): CellRecord | null {
    return cellIn(this.row(row), col);
  }

  /** One of very many cells that lie all over the sheet: their rows are not read for it. */
  oneOfMany(row: number, col: number): CellRecord | null {
    const entry = this.entry(row);
    if (entry === null) return null;
    return cellIn(this.#memo.get(row) ?? cellsOfColumn(this.#sheet.text, entry, col), col);
  }

  /** The rows of the sheet numbered from `first` to `last`, in order. */
  *entries(first: number, last: number): Generator<RowEntry> {
    const { rows } = this.#sheet;
    for (let at = firstRowFrom(rows, first); at < rows.length; at++) {
      const entry = rows[at] as RowEntry;
      if (entry.r > last) return;
      yield entry;
    }
  }

  /** Every cell of a block that the file has, row by row. Rows outside the memo are read and let go. */
  *block({ top, left, bottom, right }: Area): Generator<CellRecord> {
    const few = bottom - top < FEW_ROWS;
    for (const entry of this.entries(top, bottom)) {
      if (entry.empty) continue;
      const { text } = this.#sheet;
      const read = () => (left === right ? cellsOfColumn(text, entry, left) : cellsOf(text, entry));
      const cells = few ? this.cellsIn(entry) : (this.#memo.get(entry.r) ?? read());
      for (const cell of cells) if (cell.col >= left && cell.col <= right) yield cell;
    }
  }

  /** The format a value typed at a place starts from: the cell's own, else its row's, else its column's. */
  formatAt(row: number, col: number): number {
    const cells = this.row(row);
    const cell = cellIn(cells, col);
    if (cells.some(one => !one.explicit)) return 0;
    return cell === null ? (this.entry(row)?.style ?? this.columnFormat(col)) : cell.s;
  }

  columnFormat(col: number): number {
    return columnAt(this.#sheet.cols, col)?.style ?? 0;
  }

  get lock(): SheetLock {
    return (this.#lock ??= readSheetLock(this.#sheet.around));
  }

  get entryRules(): readonly EntryRule[] {
    const { around, counts } = this.#sheet;
    return (this.#entryRules ??= counts.dataValidation === 0 ? [] : rulesOf(around));
  }

  /** The warnings that a person waved away. */
  get ignored(): readonly IgnoredErrors[] {
    return (this.#ignored ??= ignoredErrorsOf(this.#sheet.around));
  }

  get jumps(): JumpIndex {
    if (this.#jumps === null) {
      const { rows, cols, merges, text, format } = this.#sheet;
      this.#hidden.clear();
      const byRow = new Map<number, readonly number[]>();
      let last: readonly number[] = [];
      for (const entry of rows) {
        if (entry.hidden) this.#hidden.add(entry.r);
        const found: number[] = [];
        eachCellOf(
          text,
          entry,
          cell => isPlainFilled(cell) && found.push(cell.col),
          cell => isFilled(cell) && found.push(cell.col),
        );
        const filled = isAscending(found) ? found : found.toSorted((a, b) => a - b);
        if (filled.length === 0) continue;
        // Row after row fills the same columns: one list serves them all.
        if (filled.length !== last.length || filled.some((col, at) => col !== last[at])) last = filled;
        byRow.set(entry.r, last);
      }
      const noCols = cols.filter(one => one.hidden);
      const hiddenCols: HiddenLines = { size: noCols.length, has: col => columnAt(noCols, col) !== undefined };
      const unnamed: HiddenLines = { size: MAX_ROW, has: row => this.hides(row) };
      this.#jumps = rowIndex(byRow, format.zeroHeight ? unnamed : this.#hidden, hiddenCols, merges);
    }
    return this.#jumps;
  }

  /** The sheet's values as a calculator takes them. */
  get values(): LiveValues {
    if (this.#values === null) {
      const { rows, merges, text } = this.#sheet;
      const grids = { values: new CellGrid<StoredValue>(), rich: new CellGrid<RichError | null>() };
      for (const entry of rows) putRow(grids, entry, text, this.#options);
      this.#values = { ...grids, hidden: { has: row => this.hides(row) }, merges };
    }
    return this.#values;
  }
}

const valuesIn = (values: CellGrid<StoredValue>, row: number): ReadonlyMap<number, StoredValue> => {
  const found = new Map<number, StoredValue>();
  values.each({ top: row, left: 1, bottom: row, right: MAX_COL }, (_, col, value) => {
    found.set(col, value);
  });
  return found;
};

/** A sheet's cells, brought up to what the reader has now; null for a tab position without a readable worksheet. */
export function cellsAt({ book, reader, cells }: PreparedView, index: number): SheetCells | null {
  const sheet = reader.sheet(index);
  const part = sheet?.info.part ?? null;
  if (sheet === null || part === null) return null;
  const known = cells.get(part);
  known?.follow(sheet);
  // The cells outlive the view they are first asked through, and hold on to no more of it than this.
  const found = known ?? new SheetCells(sheet, reader, book.date1904);
  if (known === undefined) cells.set(part, found);
  return found;
}

/** The cell holds something: a formula, a text of its own or a value that is not empty. */
export const isFilled = (cell: CellRecord): boolean =>
  cell.f !== null || cell.is !== null || (cell.v !== null && cell.v !== '');

function mark(lines: Set<number>, line: number, marked: boolean): void {
  if (marked) lines.add(line);
  else lines.delete(line);
}

const filledIn = (cells: readonly CellRecord[]): readonly number[] => cells.filter(isFilled).map(cell => cell.col);

const isAscending = (list: readonly number[]): boolean => list.every((one, at) => at === 0 || one > list[at - 1]!);

export function cellIn(cells: readonly CellRecord[], col: number): CellRecord | null {
  const found = cells[firstColumnFrom(cells, col)];
  return found?.col === col ? found : null;
}

const ordered = (cells: readonly CellRecord[]): readonly CellRecord[] =>
  cells.some((cell, at) => at > 0 && cell.col < (cells[at - 1] as CellRecord).col)
    ? cells.toSorted((a, b) => a.col - b.col)
    : cells;

/**
 * The numbers of the rows that read differently in two scans over the same text; rows no change touched are the very same
 * records. Null where rows stand out of order.
 */
function changedRows(before: readonly RowEntry[], now: readonly RowEntry[]): readonly number[] | null {
  let first = 0;
  while (first < before.length && first < now.length && isSame(before[first]!, now[first]!)) first++;
  let [a, b] = [before.length, now.length];
  while (a > first && b > first && isSame(before[a - 1]!, now[b - 1]!)) {
    a--;
    b--;
  }
  const changed: number[] = [];
  for (let [i, j] = [first, first]; i < a || j < b; ) {
    const old = i < a ? before[i]!.r : Number.POSITIVE_INFINITY;
    const next = j < b ? now[j]!.r : Number.POSITIVE_INFINITY;
    const row = Math.min(old, next);
    if (changed.length > 0 && row <= changed.at(-1)!) return null;
    if (old !== next || !isSame(before[i]!, now[j]!)) changed.push(row);
    if (old === row) i++;
    if (next === row) j++;
  }
  return changed;
}

/** A row that was read again from the same text as before is the same, too. */
const isSame = (a: RowEntry, b: RowEntry): boolean =>
  a === b || (a.own !== null && a.own === b.own && a.tag === b.tag && a.r === b.r);
