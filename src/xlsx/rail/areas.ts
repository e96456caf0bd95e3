/** Blocks of cells as a person chooses them: single cells, blocks, whole columns, whole rows, the whole sheet. */
import { areaText, covers, holds, meets, oneCell, sameArea } from '../read/areas.ts';
import type { Area, CellPlace } from '../read/types.ts';
import { cellRef, colName, MAX_COL, MAX_ROW } from '../read/view.ts';
import type { Block } from './types/entries.ts';

export { cellRef, covers, MAX_COL, MAX_ROW, meets, oneCell, sameArea };

/** The block with its corners in order, or null when it does not lie on a sheet. */
export function blockOf(area: Area | null | undefined): Area | null {
  if (!area) return null;
  const top = Math.min(area.top, area.bottom);
  const bottom = Math.max(area.top, area.bottom);
  const left = Math.min(area.left, area.right);
  const right = Math.max(area.left, area.right);
  const lies = [top, left, bottom, right].every(Number.isInteger);
  return lies && top >= 1 && left >= 1 && bottom <= MAX_ROW && right <= MAX_COL ? { top, left, bottom, right } : null;
}

/** Whether a block is whole columns, whole rows or the whole sheet; null for any other. */
export function wholeKind({ top, left, bottom, right }: Area): NonNullable<Block['kind']> | null {
  const allRows = top === 1 && bottom === MAX_ROW;
  const allCols = left === 1 && right === MAX_COL;
  if (allRows && allCols) return 'sheet';
  if (allRows) return 'cols';
  return allCols ? 'rows' : null;
}

/** A block as Excel's Name Box writes it: "B2", "B2:C3", "C:E", "3:5". */
export function areaRef(area: Area): string {
  const { top, left, bottom, right } = area;
  const kind = wholeKind(area);
  if (kind === 'cols') return `${colName(left)}:${colName(right)}`;
  if (kind !== null) return `${top}:${bottom}`;
  return areaText(area);
}

export const inArea = ({ row, col }: CellPlace, area: Area): boolean => holds(area, row, col);

export const cellsIn = ({ top, left, bottom, right }: Area): number => (bottom - top + 1) * (right - left + 1);

/** The cells of a block round another one, as up to four blocks. */
export const beyond = ({ top, left, bottom, right }: Area, inner: Area): readonly Area[] =>
  [
    { top, left, bottom: inner.top - 1, right },
    { top: inner.bottom + 1, left, bottom, right },
    { top: inner.top, left, bottom: inner.bottom, right: inner.left - 1 },
    { top: inner.top, left: inner.right + 1, bottom: inner.bottom, right },
  ].filter(area => area.top <= area.bottom && area.left <= area.right);

/** Visits every cell, row by row. Whole columns and sheets are never walked so, and whole rows only where they are few. */
export function eachCellOf(area: Area, visit: (row: number, col: number) => void): void {
  if (wholeKind(area) && cellsIn(area) >= MAX_ROW) throw new Error('rail: a million cells are not walked one by one');
  for (let row = area.top; row <= area.bottom; row++) {
    for (let col = area.left; col <= area.right; col++) visit(row, col);
  }
}
