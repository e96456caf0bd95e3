/** What stands on cells and does not go along with them when they are moved, so that they stay. */
import type { SheetKey, TableRecord } from '../../formula/types.ts';
import { addAll } from '../../read/lists.ts';
import { decodeText, findTagsAmong } from '../../read/tags.ts';
import type { Area } from '../../read/types.ts';
import { innerOf } from '../../write/elements.ts';
import { afterCells, areasOf } from '../../write/shiftaround.ts';
import { areaRef, covers, meets } from '../areas.ts';
import { paperNow } from '../features/paper.ts';
import { siftNow } from '../features/siftedrows.ts';
import { framed, scanOf } from '../frame.ts';
import { partOfSheet } from '../identity.ts';
import { objectsNow } from '../objects.ts';
import type { RailState } from '../types/state.ts';

/** The blocks that sparklines stand on. */
function sparklines(rail: RailState, part: string): readonly Area[] {
  const text = framed(rail, part);
  const from = afterCells(text, scanOf(rail, part).rows.at(-1)?.end);
  const found: Area[] = [];
  let isOne = false;
  for (const tag of findTagsAmong(text, DRAWN, from)) {
    if (tag.local !== 'sqref') isOne = tag.local === 'sparkline';
    else if (isOne && !tag.empty) addAll(found, areasOf(decodeText(innerOf(text, tag))));
  }
  return found;
}

const DRAWN: ReadonlySet<string> = new Set(['conditionalFormatting', 'dataValidation', 'sparkline', 'sqref']);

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
  const stays = from && staysBehind(rail, part, from);
  if (stays) return stays;
  const sparkline = sparklines(rail, part).find(inWay);
  if (sparkline) return `${areaRef(sparkline)} has a sparkline. Moving cells with one is not built yet.`;
  return tableProblem(rail, sheet, inWay);
}

/** Sift buttons and a print area go with their cells in Excel: here they are on the sheet, and would not. */
function staysBehind(rail: RailState, part: string, from: Area): string | null {
  const sift = siftNow(rail, part, null);
  if (sift && !sift.off && covers(from, sift.area)) {
    return `${areaRef(sift.area)} has sift buttons, which would stay behind. Take them off first, then move the list.`;
  }
  const printed = paperNow(rail, part).area?.find(area => covers(from, area));
  return printed ? `${areaRef(printed)} is what prints, and would not go along. Clear the print area first.` : null;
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
