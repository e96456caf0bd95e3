/**
 * Formulas that say the same in each row, though every one is written out: scripts and other programs write a filled column so,
 * by the hundred thousand. What is learnt of one of them holds for all.
 */
import type { CellPlace } from '../read/types.ts';
import { saysTheSame } from './plain.ts';

type Placed = CellPlace & { readonly text: string };
type Known<Learnt> = Placed & { readonly learnt: Learnt };

/** So many that differ are remembered of a column: totals may stand among its rows, or two formulas by turns. */
const MOST = 4;

export class FilledDown<Learnt> {
  /** By column, the one found last at the end. */
  readonly #columns = new Map<number, Known<Learnt>[]>();

  /** The formula of the column that this one says again, and what was learnt of it. */
  find(formula: Placed): Known<Learnt> | null {
    const known = this.#columns.get(formula.col);
    if (known === undefined) return null;
    for (let at = known.length - 1; at >= 0; at--) {
      const found = known[at]!;
      if (!saysTheSame(formula.text, formula, found.text, found)) continue;
      if (at < known.length - 1) known.push(...known.splice(at, 1));
      return found;
    }
    return null;
  }

  keep({ row, col, text }: Placed, learnt: Learnt): void {
    const known = this.#columns.get(col) ?? [];
    this.#columns.set(col, known);
    if (known.length === MOST) known.shift();
    known.push({ row, col, text, learnt });
  }
}
