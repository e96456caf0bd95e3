/** What new notes and comments ask of the computer: who signs them, and where their boxes go on this screen. */
import { sumBefore } from '../../xlsx/read/ordered.ts';
import type { LayoutFacts } from '../../xlsx/read/types.ts';
import { MAX_COL, MAX_ROW } from '../../xlsx/read/view.ts';
import { boxOf, type Edges } from '../../xlsx/tools/noteboxes.ts';
import type { NoteBox } from '../../xlsx/tools/types.ts';
import { linesOn } from '../sheets/index.ts';
import { BOX_SCALE, cellAt, positionOf } from './steps.ts';
import type { SessionState, SheetKey } from './types.ts';

/** Who signs what is written here; null where the computer does not say. */
export function authorOf({ options: { userName } }: SessionState): string | null {
  return (typeof userName === 'function' ? userName() : userName) || null;
}

/** A cell of a sheet; null for anything else, also past its last row and column. */
export function cellOn(ref: unknown): { readonly row: number; readonly col: number; readonly ref: string } | null {
  const cell = cellAt(ref);
  const isThere = cell !== null && cell.row >= 1 && cell.row <= MAX_ROW && cell.col >= 1 && cell.col <= MAX_COL;
  return isThere ? { ...cell, ref: String(ref).toUpperCase() } : null;
}

const POINTS = 0.75;

/** Where lines begin, in points: most have the usual size, and the others are listed in their order. */
function edges(
  usual: number,
  others: readonly (readonly [first: number, last: number, px: number])[],
): (line: number) => number {
  const sum = sumBefore(others.map(([min, max, px]) => ({ min, max, value: px - usual })));
  return line => ((line - 1) * usual + sum(line)) * POINTS;
}

export function edgesOf({ cols, rows, defaultColPx, defaultRowPx, zeroHeight, formulas }: LayoutFacts): Edges {
  // Formulas are drawn in columns twice as wide; the file keeps their own width.
  const own = (px: number): number => (formulas ? px / 2 : px);
  return {
    colLeft: edges(
      own(defaultColPx),
      cols.map(([first, last, px]) => [first, last, own(px)]),
    ),
    rowTop: edges(
      zeroHeight ? 0 : defaultRowPx,
      rows.map(([row, px]) => [row, row, px]),
    ),
  };
}

/** Places the boxes of new notes on a sheet; each is null where it could not be worked out. */
export function boxesOn(session: SessionState, key: SheetKey): (row: number, col: number) => NoteBox | null {
  const { prep, options } = session;
  const layout = linesOn(prep, positionOf(session, key), options.dpr ?? 1);
  const lines = layout && edgesOf(layout);
  return (row, col) => lines && boxOf(lines, row, col, BOX_SCALE);
}
