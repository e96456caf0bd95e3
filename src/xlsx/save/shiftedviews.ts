/** The cells that a view of a sheet names, its own or a custom one, once lines were inserted and deleted. */
import { parseRef } from '../read/sheet.ts';
import { attr } from '../read/tags.ts';
import type { Area, CellPlace, TagRecord } from '../read/types.ts';
import { areaAfter, cellFollowed, type SheetLines } from './shiftmoves.ts';
import { areasIn, type Place, saysAreas, valuePlace } from './shiftread.ts';
import { cellRef } from './text.ts';

export const A1: Area = { top: 1, left: 1, bottom: 1, right: 1 };

const cellArea = ({ row, col }: CellPlace): Area => ({ top: row, left: col, bottom: row, right: col });

/** A cell that a view names, through every change; null for what is no cell. */
function followed(ref: string | null, { changes }: SheetLines): CellPlace | null {
  const cell = parseRef(ref);
  return cell && changes.reduce((now, change) => cellFollowed(now, change), cell as CellPlace);
}

export function cellPlaces(text: string, tag: TagRecord, name: string, lines: SheetLines, says: string): Place[] {
  const to = followed(attr(tag, name), lines);
  return valuePlace(text, tag, name, (now, was) => now === (to === null ? was : cellRef(to.row, to.col)), says);
}

/** What is selected moves with its cells; once they are all gone, the active cell is. */
export function selectionPlaces(text: string, tag: TagRecord, lines: SheetLines): Place[] {
  const says = 'its selection is not where the change puts it';
  let active = parseRef(attr(tag, 'activeCell')) as CellPlace | null;
  let areas: readonly Area[] = areasIn(attr(tag, 'sqref') ?? '');
  for (const change of lines.changes) {
    active = active && cellFollowed(active, change);
    const left = areas.flatMap(area => areaAfter(area, change) ?? []);
    areas = left.length > 0 ? left : [active ? cellArea(active) : A1];
  }
  return [
    ...cellPlaces(text, tag, 'activeCell', lines, says),
    ...valuePlace(text, tag, 'sqref', (now, was) => saysAreas(now, was, areas), says),
  ];
}
