/**
 * Cells that a formula of the same block spills into. Copied or moved with it, as Excel copies and moves them, they hold
 * nothing of their own: where the formula goes, it fills its cells anew.
 */
import type { Area, CellPlace } from '../read/types.ts';
import { inArea } from './areas.ts';
import { asInFile, formulasOf } from './formularuns.ts';
import { cellOf } from './frame.ts';
import { partOfSheet } from './identity.ts';
import { cellKey } from './kinds.ts';
import { respilled, spillsNow } from './recalc.ts';
import { keptFor } from './state.ts';
import type { RailState, SheetKey } from './types.ts';

type Spill = CellPlace & { readonly area: Area };

/** The formulas that fill several cells as the file has them. */
const spillsOfFile: (rail: RailState, part: string) => readonly Spill[] = keptFor(['frame', 'sheets'], (rail, part) =>
  formulasOf(rail, part).flatMap(({ t, area, row, col }) => {
    const spills = t === 'array' && area !== null && (area.bottom > area.top || area.right > area.left);
    return spills && cellOf(rail, part, row, col).cell?.attrs.has('cm') ? [{ row, col, area }] : [];
  }),
);

/** Tells of each cell of a block whether it is one of those. */
export function spilledWithin(rail: RailState, sheet: SheetKey, block: Area): (cell: CellPlace) => boolean {
  const part = partOfSheet(rail, sheet);
  if (part === null) return () => false;
  const asBefore = (cell: CellPlace): boolean =>
    asInFile(rail, part, cell) && !respilled(rail).has(cellKey(sheet, cell.row, cell.col));
  const spills: readonly Spill[] = [
    ...spillsNow(rail).filter(one => one.sheet === sheet && inArea(one, block)),
    ...spillsOfFile(rail, part).filter(one => inArea(one, block) && asBefore(one)),
  ];
  const filled = new Set<string>();
  for (const { row, col, area } of spills) {
    for (let at = area.top; at <= Math.min(area.bottom, block.bottom); at++) {
      for (let on = area.left; on <= Math.min(area.right, block.right); on++) {
        if (at !== row || on !== col) filled.add(`${at}:${on}`);
      }
    }
  }
  return ({ row, col }) => filled.size > 0 && filled.has(`${row}:${col}`);
}
