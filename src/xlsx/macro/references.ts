/** Blocks of cells as macros name them. */
import { areaOf } from '../formula/references.ts';
import { fixedText } from '../read/areas.ts';
import type { Area } from '../read/types.ts';
import { colName, MAX_COL, MAX_ROW } from '../read/view.ts';

/** The block between two corners, either way round; null when it leaves the sheet. */
export function box(row: number, col: number, otherRow = row, otherCol = col): Area | null {
  const [top, bottom] = [Math.min(row, otherRow), Math.max(row, otherRow)];
  const [left, right] = [Math.min(col, otherCol), Math.max(col, otherCol)];
  return top < 1 || left < 1 || bottom > MAX_ROW || right > MAX_COL ? null : { top, left, bottom, right };
}

/** A reference in words; null for what is none. */
export function areaNamed(text: string): Area | null {
  const area = areaOf(text.trim());
  return area && { top: area.top, left: area.left, bottom: area.bottom, right: area.right };
}

/** "$B$2:$C$3"; whole rows "$2:$3", whole columns "$B:$C". */
export function addressOf(area: Area): string {
  const { top, left, bottom, right } = area;
  if (left === 1 && right === MAX_COL) return `$${top}:$${bottom}`;
  if (top === 1 && bottom === MAX_ROW) return `$${colName(left)}:$${colName(right)}`;
  return fixedText(area);
}
