import type { CellPlace } from '../src/xlsx/read/types.ts';

/** The columns filled in each row, ascending, as the keyboard's jumps take them. */
export function filledByRow(filled: Iterable<CellPlace>): Map<number, readonly number[]> {
  const byRow = new Map<number, readonly number[]>();
  for (const { row, col } of filled)
    byRow.set(
      row,
      [...(byRow.get(row) ?? []), col].sort((a, b) => a - b),
    );
  return byRow;
}
