/** The cells that a view of a sheet names, its own or a custom one, once lines were inserted and deleted. */
import { parseRef } from '../read/sheet.ts';
import { attr, numberAttr, readTag } from '../read/tags.ts';
import type { Area, CellPlace, TagRecord } from '../read/types.ts';
import { areaAfter, cellFollowed, type SheetLines } from './shiftmoves.ts';
import { areasIn, type Place, sameAttrs, saysAreas, valuePlace, writtenOnce } from './shiftread.ts';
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

/**
 * What is selected moves with its cells; once they are all gone, the active cell is. That stays in the block it was in, or
 * comes to the first, at the cell nearest to where it went. Both are A1 where a selection does not say.
 */
export function selectionPlaces(tag: TagRecord, lines: SheetLines): Place[] {
  const said = ['activeCell', 'activeCellId', 'sqref'];
  let active: CellPlace | null = parseRef(attr(tag, 'activeCell') ?? 'A1');
  if (active === null || !said.some(name => tag.attrs.has(name))) return [];
  const sqref = attr(tag, 'sqref') ?? 'A1';
  let areas: readonly Area[] = areasIn(sqref);
  let own = areas[numberAttr(tag, 'activeCellId') ?? 0];
  for (const change of lines.changes) {
    const moved = areas.map(area => [area, areaAfter(area, change)] as const);
    const { row, col } = cellFollowed(active, change);
    const left = moved.flatMap(([, area]) => area ?? []);
    areas = left.length > 0 ? left : [cellArea({ row, col })];
    const { top, bottom, left: first, right } = (own = moved.find(([area]) => area === own)?.[1] ?? areas[0]!);
    active = { row: Math.min(Math.max(row, top), bottom), col: Math.min(Math.max(col, first), right) };
  }
  const { row, col } = active;
  const right = (now: string): boolean => {
    const written = `<${tag.name}${now}>`;
    const is = readTag(written, 0);
    return (
      is !== null &&
      writtenOnce(written, is) &&
      sameAttrs(tag.attrs, is.attrs, said) &&
      (attr(is, 'activeCell') ?? 'A1') === cellRef(row, col) &&
      saysAreas(attr(is, 'sqref') ?? 'A1', sqref, areas) &&
      (numberAttr(is, 'activeCellId') ?? 0) === areas.indexOf(own!)
    );
  };
  const start = tag.start + tag.name.length + 1;
  return [{ start, end: tag.end - 1, right, says: 'its selection is not where the change puts it' }];
}
