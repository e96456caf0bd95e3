/**
 * Runs of formulas that Excel keeps as one: the first cell has the text, the others only name it. None of them changes by
 * itself, but a change of a whole block may write every one of them anew, each with a text of its own.
 */
import type { FormulaRecord } from '../../formula/types.ts';
import type { Area } from '../../read/types.ts';
import { inArea } from '../areas.ts';
import { contentAt, formulasOf, sharedFormulas } from '../contents.ts';
import { sheetInfo } from '../identity.ts';
import { keptFor } from '../state.ts';
import type { RailState, SheetKey } from '../types.ts';
import type { PasteItem } from './paste.ts';

const runsOf: (rail: RailState, part: string) => readonly (readonly FormulaRecord[])[] = keptFor(
  ['frame', 'sheets'],
  (rail, part) => {
    const shared = formulasOf(rail, part).filter(({ t }) => t === 'shared');
    return [...Map.groupBy(shared, ({ si }) => si).values()];
  },
);

/** The runs' cells that lie in a block with all of their run. */
export const wholeRuns = (rail: RailState, part: string, area: Area): readonly (readonly FormulaRecord[])[] =>
  runsOf(rail, part).filter(cells => cells.every(cell => inArea(cell, area)));

/** The first cell in a block of a run that lies in it only in part. */
export const cutRun = (rail: RailState, part: string, area: Area): FormulaRecord | null =>
  runsOf(rail, part)
    .filter(cells => !cells.every(cell => inArea(cell, area)))
    .flatMap(cells => cells.find(cell => inArea(cell, area)) ?? [])[0] ?? null;

/** Items for a block, with those of each run that is touched written out whole. */
export function withRuns(
  rail: RailState,
  sheet: SheetKey,
  area: Area,
  items: (PasteItem | null)[][],
): (PasteItem | null)[][] {
  const part = sheetInfo(rail, sheet)?.part as string;
  const shared = sharedFormulas(rail, part);
  for (const cells of wholeRuns(rail, part, area)) {
    const itemOf = ({ row, col }: FormulaRecord) => items[row - area.top]?.[col - area.left] ?? null;
    if (cells.every(cell => itemOf(cell) === null)) continue;
    for (const cell of cells) {
      if (itemOf(cell) !== null) continue;
      const held = contentAt(rail, sheet, cell.row, cell.col, shared);
      if (held.why === undefined) items[cell.row - area.top]![cell.col - area.left] = { value: held.value };
    }
  }
  return items;
}

export const runsMembers = (rail: RailState) => ({
  withRuns: (sheet: SheetKey, area: Area, items: (PasteItem | null)[][]) => withRuns(rail, sheet, area, items),
});
