/** How the page writes sheets, columns and blocks. */

import { cellRef, colName, colOf } from '../../bridge/cellref.ts';
import type { Area } from '../../bridge/types.ts';

/** Corner to corner, both always written. */
export const blockRefOf = ({ top, left, bottom, right }: Area): string =>
  `${cellRef(top, left)}:${cellRef(bottom, right)}`;

/** The cells of a reference as `blockRefOf` and the main process write it; null for anything else. */
export function areaOf(ref: string): Area | null {
  const corners = /^([A-Z]{1,3})(\d+)(?::([A-Z]{1,3})(\d+))?$/.exec(ref);
  if (corners === null) return null;
  const [, from, top, to = from, bottom = top] = corners;
  return { top: Number(top), left: colOf(from!), bottom: Number(bottom), right: colOf(to!) };
}

/** "row 5", "rows 5 to 7", "column C", "columns C to D". */
export function linesWords(axis: 'row' | 'col', at: number, count: number): string {
  const name = axis === 'row' ? String : colName;
  const noun = axis === 'row' ? 'row' : 'column';
  return count === 1 ? `${noun} ${name(at)}` : `${noun}s ${name(at)} to ${name(at + count - 1)}`;
}

export const plural = (count: number, one: string, more = `${one}s`): string => `${count} ${count === 1 ? one : more}`;
