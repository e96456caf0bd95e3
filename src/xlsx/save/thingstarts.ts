/** The lines of a sheet as it was written: what the things on it have to be placed by. */
import { standardFont } from '../rail/frame.ts';
import type { RailState } from '../rail/types/state.ts';
import { sheetLayout } from '../read/geometry.ts';
import { scanSheet } from '../read/sheet.ts';
import { lineStarts, type Starts } from '../read/starts.ts';

/** With the height of a usual row. */
export function startsIn(rail: RailState, sheet: string): readonly [starts: Starts, usualRow: number] {
  const layout = sheetLayout(scanSheet(sheet), { dpr: rail.dpr, font: standardFont(rail) });
  return [lineStarts(layout), layout.defaultRowPx];
}
