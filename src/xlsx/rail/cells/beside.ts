/** What stands on cells and does not go along with them when they are moved, so that they stay. */
import type { SheetKey, TableRecord } from '../../formula/types.ts';
import { parseRange } from '../../read/sheet.ts';
import type { Area } from '../../read/types.ts';
import { areaRef, covers, meets } from '../areas.ts';
import { heldBySparklines, SPARKLINE_CELLS } from '../features/sparklines.ts';
import { partOfSheet } from '../identity.ts';
import { objectsNow } from '../objects.ts';
import type { RailState } from '../types/state.ts';

/** The joined cells that go along when a block moves. */
export const joinedWithin = (rail: RailState, part: string, block: Area): readonly Area[] =>
  rail.ask.mergesNow(rail, part).filter(one => covers(block, one));

/**
 * A sentence naming the first thing found in any of the blocks besides the cells themselves, or null. `from` is the block
 * that moves, where it is on this sheet.
 */
export function besideCells(
  rail: RailState,
  sheet: SheetKey,
  areas: readonly Area[],
  from: Area | null,
): string | null {
  const part = partOfSheet(rail, sheet) as string;
  const inWay = (area: Area): boolean => areas.some(one => meets(one, area));
  const joined = rail.ask.mergesNow(rail, part).find(one => inWay(one) && !(from && covers(from, one)));
  if (joined) return `${areaRef(joined)} is a merged area, which this would part. Separate its cells first.`;
  // On their own sheet they go along.
  const goes = (area: Area): boolean => areas.length > 1 && from !== null && covers(from, area);
  const sparkline = heldBySparklines(rail, part, SPARKLINE_CELLS)
    .flatMap(ref => parseRange(ref) ?? [])
    .find(area => inWay(area) && !goes(area));
  if (sparkline) {
    return from && covers(from, sparkline)
      ? `${areaRef(sparkline)} has a sparkline. Moving cells with one to another sheet is not built yet.`
      : `${areaRef(sparkline)} has a sparkline, which these cells would go over. Put them elsewhere.`;
  }
  return tableProblem(rail, sheet, inWay);
}

function tableProblem(rail: RailState, sheet: SheetKey, inWay: (area: Area) => boolean): string | null {
  const table = objectsNow(rail).tables.find(one => one.sheet === sheet && edgesOf(one).some(inWay));
  return table ? `${areaRef(table.area)} is a table. Moving its headings or totals is not built yet.` : null;
}

/** The rows of a table that it keeps itself, besides those that anything can be typed into. */
const edgesOf = ({ area, headerRows, totalsRows }: TableRecord<SheetKey>): readonly Area[] => [
  ...(headerRows > 0 ? [{ ...area, bottom: area.top }] : []),
  ...(totalsRows > 0 ? [{ ...area, top: area.bottom - totalsRows + 1 }] : []),
];
