/**
 * Which rows repeat an earlier one, as Excel's Remove Duplicates has it: every compared column holds the same in both. The
 * first of them stays.
 */
import { equalKey } from '../formula/textorder.ts';
import type { PlainCellValue } from '../numbers/types.ts';

/** A compared cell; numbers are the same only when they also show the same. */
export type ComparedCell = { readonly value: PlainCellValue; readonly shown: string };

/** Two cells are the same exactly when their keys are. TRUE and FALSE are their words. */
export function cellKey(cell: ComparedCell | undefined): string {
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

/** The places of the rows that stay. */
export function keptRows(rows: readonly (readonly (ComparedCell | undefined)[])[]): readonly number[] {
  const seen = new Set<string>();
  return rows.flatMap((row, at) => {
    const key = row.map(cellKey).join('\u0001');
    if (seen.has(key)) return [];
    seen.add(key);
    return [at];
  });
}
