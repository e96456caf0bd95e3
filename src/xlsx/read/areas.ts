/** Blocks of cells: how they lie to each other, and how they are written. */
import type { Area, CellPlace } from './types.ts';
import { cellRef, colName, MAX_COL, MAX_ROW } from './view.ts';

export const EVERY_CELL: Area = { top: 1, left: 1, bottom: MAX_ROW, right: MAX_COL };

export const holds = ({ top, left, bottom, right }: Area, row: number, col: number): boolean =>
  row >= top && row <= bottom && col >= left && col <= right;

export const meets = (a: Area, b: Area): boolean =>
  a.top <= b.bottom && b.top <= a.bottom && a.left <= b.right && b.left <= a.right;

export const covers = (outer: Area, inner: Area): boolean =>
  outer.top <= inner.top && outer.left <= inner.left && outer.bottom >= inner.bottom && outer.right >= inner.right;

export const sameArea = (a: Area, b: Area): boolean => covers(a, b) && covers(b, a);

/** The order in which a sheet's cells are written: row by row. */
export const byPlace = (a: CellPlace, b: CellPlace): number => a.row - b.row || a.col - b.col;

/** What two blocks that meet have in common. */
export const common = (a: Area, b: Area): Area => ({
  top: Math.max(a.top, b.top),
  left: Math.max(a.left, b.left),
  bottom: Math.min(a.bottom, b.bottom),
  right: Math.min(a.right, b.right),
});

/** A block so many rows and columns on. */
export const offset = <A extends Area>(area: A, dr: number, dc: number): A => ({
  ...area,
  top: area.top + dr,
  bottom: area.bottom + dr,
  left: area.left + dc,
  right: area.right + dc,
});

/** The smallest block that holds both. */
export const blockAround = (a: Area, b: Area): Area => ({
  top: Math.min(a.top, b.top),
  left: Math.min(a.left, b.left),
  bottom: Math.max(a.bottom, b.bottom),
  right: Math.max(a.right, b.right),
});

/** The first cell of the smallest block that holds all of these: a colour rule's formulas are written as it reads them. */
export function cornerOf(areas: readonly Area[]): CellPlace {
  const { top, left } = areas.reduce(blockAround);
  return { row: top, col: left };
}

/** On each sheet, the smallest block that holds all of those there. */
export function blocksAround<Sheet, Block extends Area & { readonly sheet: Sheet }>(
  blocks: readonly Block[],
): (Area & Pick<Block, 'sheet'>)[] {
  const found = new Map<Sheet, Area & Pick<Block, 'sheet'>>();
  for (const block of blocks) {
    const { sheet } = block;
    found.set(sheet, { sheet, ...blockAround(found.get(sheet) ?? block, block) });
  }
  return [...found.values()];
}

export const oneCell = (row: number, col: number): Area => ({ top: row, left: col, bottom: row, right: col });

export const isOneCell = ({ top, left, bottom, right }: Area): boolean => top === bottom && left === right;

export const severalCells = (area: Area | null): area is Area => area !== null && !isOneCell(area);

/** "B2:C3", and "B2:B2" for one cell. */
export const bothCorners = ({ top, left, bottom, right }: Area): string =>
  `${cellRef(top, left)}:${cellRef(bottom, right)}`;

/** A block by both its corners, which stay wherever it is read from: "$B$2:$C$3". */
export const fixedCorners = (area: Area): string => bothCorners(area).replace(/([A-Z]+)(\d+)/g, '$$$1$$$2');

/** "$B$2" for one cell, "$B$2:$C$3" for several. */
export function fixedText(area: Area): string {
  const first = `$${colName(area.left)}$${area.top}`;
  return isOneCell(area) ? first : `${first}:$${colName(area.right)}$${area.bottom}`;
}

/** "B2" for one cell, "B2:C3" for several; whole rows and columns too are written by their corners. */
export function areaText(area: Area): string {
  const first = cellRef(area.top, area.left);
  return severalCells(area) ? `${first}:${cellRef(area.bottom, area.right)}` : first;
}
