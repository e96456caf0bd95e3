/**
 * Which rows repeat an earlier one, as Excel's Remove Duplicates has it: every compared column holds the same in both. The
 * first of them stays.
 */
import { equal, equalKey } from '../formula/textorder.ts';
import { Unsupported } from '../formula/unsupported.ts';
import type { PlainCellValue } from '../numbers/types.ts';

/** A compared cell; numbers are the same only when they also show the same. */
export type ComparedCell = { readonly value: PlainCellValue; readonly shown: string };

/** Two cells are the same exactly when their keys are. TRUE and FALSE are their words. */
function cellKey(cell: ComparedCell | undefined): string {
  const value = cell?.value;
  if (!value || value.kind === 'blank' || value.v === '') return 'blank';
  switch (value.kind) {
    case 'n':
      return `n:${value.v}:${cell.shown}`;
    case 'e':
      return `e:${value.v}`;
    case 'b':
      return `t:${equalKey(value.v ? 'TRUE' : 'FALSE')}`;
    case 's':
      return `t:${equalKey(value.v)}`;
  }
}

/** So many pairs of texts without a key are compared. */
const MOST_PAIRS = 1_000_000;

/**
 * The places of the rows that stay. Some texts have no key, because nobody knows where a character of theirs stands in Excel's
 * order; two of them can still be told apart, or be the very same. Only rows that agree in all else are asked for that.
 */
export function keptRows(rows: readonly (readonly (ComparedCell | undefined)[])[]): readonly number[] {
  const unkeyed = new Map<number, Unsupported>();
  const keys = rows.map(row =>
    row.map((cell, col) => {
      try {
        return cellKey(cell);
      } catch (fault) {
        if (!(fault instanceof Unsupported)) throw fault;
        unkeyed.set(col, fault);
        return 't:';
      }
    }),
  );
  const alike = new Map<string, number[]>();
  let pairs = 0;

  /** Whether two rows that agree in all else have the same texts in the columns without keys; or why nobody knows. */
  const sameTexts = (at: number, other: number): boolean | Unsupported => {
    let unsure: Unsupported | null = null;
    for (const [col, fault] of unkeyed) {
      if (++pairs > MOST_PAIRS) throw fault;
      const [a, b] = [rows[at]?.[col], rows[other]?.[col]].map(cell => String(cell?.value.v ?? ''));
      try {
        if (!equal(a!, b!)) return false;
      } catch (reason) {
        if (!(reason instanceof Unsupported)) throw reason;
        unsure = reason;
      }
    }
    return unsure ?? true;
  };

  return rows.flatMap((_, at) => {
    const key = keys[at]!.map((one, col) => (unkeyed.has(col) && one.startsWith('t:') ? 't:' : one)).join('\u0001');
    const others = alike.get(key);
    if (others === undefined) {
      alike.set(key, [at]);
      return [at];
    }
    if (unkeyed.size === 0) return [];
    const answers = others.map(other => sameTexts(at, other));
    if (answers.includes(true)) return [];
    const unsure = answers.find(answer => answer instanceof Unsupported);
    if (unsure) throw unsure;
    others.push(at);
    return [at];
  });
}
