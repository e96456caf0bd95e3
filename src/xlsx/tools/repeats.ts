/**
 * Which rows repeat an earlier one, as Excel's Remove Duplicates has it: every compared column holds the same in both. The
 * first of them stays.
 */
import { equal, equalKey } from '../formula/textorder.ts';
import type { PlainCellValue } from '../numbers/types.ts';

/** A compared cell; numbers are the same only when they also show the same. */
export type ComparedCell = { readonly value: PlainCellValue; readonly shown: string };

/** What two cells that are the same share. TRUE and FALSE are their words. */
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

const textIn = (cell: ComparedCell | undefined): string | null => (cell?.value.kind === 's' ? cell.value.v : null);

/**
 * The places of the rows that stay. Texts that share their key may still differ, for all that is known of a character; only
 * rows that agree in everything else come to be asked that, and then nobody can say whether one repeats the other.
 */
export function rowsStaying(rows: readonly (readonly (ComparedCell | undefined)[])[]): readonly number[] {
  const firsts = new Map<string, number>();
  return rows.flatMap((row, at) => {
    const key = row.map(cellKey).join('\u0001');
    const first = firsts.get(key);
    if (first === undefined) {
      firsts.set(key, at);
      return [at];
    }
    for (const [col, cell] of row.entries()) {
      const [text, other] = [textIn(cell), textIn(rows[first]![col])];
      // It refuses what it cannot tell.
      if (text !== null && other !== null) equal(text, other);
    }
    return [];
  });
}
