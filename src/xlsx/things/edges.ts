/**
 * Where things lie on a sheet. The screen, the writer and the check of a save all measure by the same lines, so that a
 * thing is where it was dropped to the pixel, whatever the screen's scale and the workbook's font.
 */
import { lastWhere } from '../read/ordered.ts';
import { EMU_PER_PX } from '../read/shapes.ts';
import type { Starts } from '../read/starts.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';
import type { Corner, ThingAnchor, ThingPlace } from './types.ts';

export const EMU_PER_PT = 12_700;

/** The left edge of a column and the top edge of a row, counted from 1, in whole EMU from the sheet's corner. */
export type Edges = { readonly col: (col: number) => number; readonly row: (row: number) => number };

export const edgesOf = ({ col, row }: Starts): Edges => ({
  col: at => Math.round(col(at) * EMU_PER_PX),
  row: at => Math.round(row(at) * EMU_PER_PX),
});

/** The corner at a place. On an edge it is in the cell that begins there; hidden ones have no room for it. */
export function markerAt(x: number, y: number, { col, row }: Edges): Corner {
  const column = lastWhere(1, MAX_COL, at => col(at) <= x);
  const line = lastWhere(1, MAX_ROW, at => row(at) <= y);
  return { col: column - 1, colOff: x - col(column), row: line - 1, rowOff: y - row(line) };
}

/** A corner's own place. It never leaves its cell, so that one in a hidden row or column lies where that one begins. */
export const placeOfCorner = (corner: Corner, { col, row }: Edges): ThingPlace['off'] => ({
  x: Math.min(col(corner.col + 1) + corner.colOff, col(corner.col + 2)),
  y: Math.min(row(corner.row + 1) + corner.rowOff, row(corner.row + 2)),
});

/** Where a thing is: one with a size keeps it, whatever becomes of the cells under it. */
export function placeOf(anchor: ThingAnchor, edges: Edges): ThingPlace {
  const { from } = anchor;
  const off = placeOfCorner(from, edges);
  if ('size' in anchor) {
    const { cx, cy } = anchor.size;
    return { from, to: markerAt(off.x + cx, off.y + cy, edges), off, ext: { cx, cy } };
  }
  const end = placeOfCorner(anchor.to, edges);
  return { from, to: anchor.to, off, ext: { cx: Math.max(0, end.x - off.x), cy: Math.max(0, end.y - off.y) } };
}
