/**
 * Rows in which nothing stands but what formulas fill them with. There may be a million of them: each is read by itself,
 * held to the answers, and let go. One that is not plainly right is left to who can say what is wrong with it.
 */
import { cellsOf } from '../read/sheet.ts';
import type { ColumnEntry, RowEntry } from '../read/types.ts';
import { resultOf } from './cells.ts';
import { cellRef, spanAt } from './text.ts';
import type { SheetWants } from './types.ts';

/** Whether a row that was put in holds every answer that goes into it, as its columns look, and nothing else. */
export function spiltRow(
  now: string,
  columns: readonly ColumnEntry[],
  { spilled }: Pick<SheetWants, 'spilled'>,
): (row: RowEntry) => boolean {
  const columnAt = spanAt(columns);
  const styleOf = (col: number): number => columnAt(col)?.style ?? 0;
  return row => {
    if (now.slice(row.tag, row.start) !== `<row r="${row.r}">`) return false;
    const cells = cellsOf(now, row);
    let [last, end] = [0, row.start];
    for (const { ref, col, explicit, attrs, s, t, v, f, is, start, end: past } of cells) {
      const answer = spilled.get(ref);
      const plain = explicit && ref === cellRef(row.r, col) && attrs.size === 0 && f === null && is === null;
      if (!plain || answer === undefined || start !== end || col <= last || s !== styleOf(col)) return false;
      if (!resultOf(answer)({ t, v, vm: null, twice: false })) return false;
      [last, end] = [col, past];
    }
    return end === row.end && cells.length === spilled.inRow(row.r);
  };
}
