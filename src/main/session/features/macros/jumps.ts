/**
 * Where Ctrl+arrow lands while a macro runs. The view knows the sheet as it was before the run; what the macro filled and
 * emptied since is laid over a copy of its own.
 */
import { firstFrom } from '../../../../xlsx/read/ordered.ts';
import type { Area, CellPlace } from '../../../../xlsx/read/types.ts';
import { type Direction, type JumpIndex, jump, refill } from '../../../../xlsx/tools/moves.ts';

export class Jumps {
  readonly #before: () => JumpIndex;
  /** A copy, once something was filled or emptied. */
  #now: JumpIndex | null = null;
  /** Cells filled (true) or emptied since the copy was last asked, by row and column. */
  readonly #since = new Map<number, Map<number, boolean>>();

  /** The sheet before the run is looked over when a jump is first asked for. */
  constructor(before: () => JumpIndex) {
    this.#before = before;
  }

  note(row: number, col: number, isFilled: boolean): void {
    const cols = this.#since.get(row) ?? new Map<number, boolean>();
    this.#since.set(row, cols.set(col, isFilled));
  }

  emptied({ top, left, bottom, right }: Area): void {
    const { byCol } = this.#index();
    for (const [col, rows] of byCol) {
      if (col < left || col > right) continue;
      for (let at = firstFrom(rows, top); at < rows.length && rows[at]! <= bottom; at++) {
        this.note(rows[at]!, col, false);
      }
    }
  }

  from({ row, col }: CellPlace, direction: Direction, passed: (lines: number) => void): CellPlace {
    return jump(this.#index(), row, col, direction, passed);
  }

  #index(): JumpIndex {
    if (this.#since.size === 0) return this.#now ?? this.#before();
    const now = (this.#now ??= copyOf(this.#before()));
    for (const [row, cols] of this.#since) {
      const filled = new Set(now.byRow.get(row));
      for (const [col, isFilled] of cols) {
        if (isFilled) filled.add(col);
        else filled.delete(col);
      }
      refill(
        now,
        row,
        [...filled].sort((a, b) => a - b),
      );
    }
    this.#since.clear();
    return now;
  }
}

const copyOf = (index: JumpIndex): JumpIndex => ({
  ...index,
  byRow: new Map(index.byRow),
  byCol: new Map(Array.from(index.byCol, ([col, rows]) => [col, [...rows]])),
});
