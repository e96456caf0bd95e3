/** Where rows and columns begin, as the grid lays them out. */
import { sumBefore } from './ordered.ts';
import type { LayoutFacts } from './types.ts';

/** The lines of a sheet, as `sheetLayout` gives them. */
type Lines = Pick<LayoutFacts, 'cols' | 'rows' | 'defaultColPx' | 'defaultRowPx' | 'zeroHeight' | 'formulas'>;

/** In CSS pixels from the sheet's corner, for columns and rows counted from 1. */
export type Starts = { readonly col: (col: number) => number; readonly row: (row: number) => number };

/** Most lines have the usual size, and the others are listed in their order. */
function startsOf(
  usual: number,
  others: readonly (readonly [first: number, last: number, px: number])[],
): (line: number) => number {
  const sum = sumBefore(others.map(([min, max, px]) => ({ min, max, value: px - usual })));
  return line => (line - 1) * usual + sum(line);
}

export function lineStarts({ cols, rows, defaultColPx, defaultRowPx, zeroHeight, formulas }: Lines): Starts {
  // Formulas are drawn in columns twice as wide; the file keeps their own width.
  const own = (px: number): number => (formulas ? px / 2 : px);
  return {
    col: startsOf(
      own(defaultColPx),
      cols.map(([first, last, px]) => [first, last, own(px)]),
    ),
    row: startsOf(
      zeroHeight ? 0 : defaultRowPx,
      rows.map(([row, px]) => [row, row, px]),
    ),
  };
}

/** The starts with some rows of other heights. */
export function withRowHeights(starts: Starts, heights: Iterable<readonly [row: number, px: number]>): Starts {
  const changes = Array.from(heights, ([row, px]) => {
    return { min: row, max: row, value: px - (starts.row(row + 1) - starts.row(row)) };
  });
  if (changes.length === 0) return starts;
  const sum = sumBefore(changes.sort((a, b) => a.min - b.min));
  return { col: starts.col, row: row => starts.row(row) + sum(row) };
}
