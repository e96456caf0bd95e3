/** What stands on cells besides what they hold and how they look. Cells that are moved leave it behind, so they stay. */
import { partText } from '../../read/parts.ts';
import { parseRef } from '../../read/sheet.ts';
import { attr, decodeText, findTag, findTags, findTagsAmong } from '../../read/tags.ts';
import type { Area, CellPlace, PackageView } from '../../read/types.ts';
import { readRels } from '../../read/workbook.ts';
import { areasNamed } from '../../tools/links.ts';
import { areasOfItem } from '../../tools/ruleitems.ts';
import type { TablePlace } from '../../tools/types.ts';
import { innerOf } from '../../write/elements.ts';
import { afterCells, areasOf } from '../../write/shiftaround.ts';
import { areaRef, covers, meets, oneCell } from '../areas.ts';
import { coloursNow, rulesNow } from '../features/entryrules.ts';
import { paperNow } from '../features/paper.ts';
import { siftNow, tablesOn } from '../features/siftedrows.ts';
import { threadsNow } from '../features/threads.ts';
import { base, frame, scanOf } from '../frame.ts';
import { partOfSheet } from '../identity.ts';
import { entryAt, inOrder } from '../state.ts';
import type { SheetKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';

const COLOURS = 'a rule that colours cells';
const SPARKLINE = 'a sparkline';

type Beside = { readonly area: Area; readonly has: string };

/** The blocks that rules for colours, and sparklines, stand on: in an attribute, or in the extension in an element. */
function drawnOver(rail: RailState, part: string): Beside[] {
  const text = base(rail, part);
  const from = afterCells(text, scanOf(rail, part).rows.at(-1)?.end);
  const found: Beside[] = [];
  let has = '';
  const add = (sqref: string): void => {
    for (const area of areasOf(sqref)) found.push({ area, has });
  };
  for (const item of coloursNow(rail, part)) {
    for (const area of areasOfItem(item)) found.push({ area, has: COLOURS });
  }
  for (const tag of findTagsAmong(text, DRAWN, from)) {
    if (tag.local === 'sqref') {
      if (has !== '' && !tag.empty) add(decodeText(innerOf(text, tag)));
      continue;
    }
    has = tag.local === 'sparkline' ? SPARKLINE : '';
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
  part: string,
  areas: readonly Area[],
  from: Area | null,
): string | null {
  const inWay = (area: Area): boolean => areas.some(one => meets(one, area));
  const joined = rail.ask.mergesNow(rail, part).find(one => inWay(one) && !(from && covers(from, one)));
  if (joined) return `${areaRef(joined)} is a merged area, which this would part. Separate its cells first.`;
  const stays = from && staysBehind(rail, part, from);
  if (stays) return stays;
  const link = rail.ask
    .linksNow(rail, part)
    .flatMap(({ ref }) => areasNamed(ref))
    .find(inWay);
  if (link) return `${areaRef(link)} has a link. Moving cells with one is not built yet.`;
  const drawn = drawnOver(rail, part);
  const over = (wanted: string): Beside | undefined => drawn.find(({ area, has }) => has === wanted && inWay(area));
  const rules = rulesNow(rail, part).flatMap(rule => rule.areas.map(area => ({ area, has: RULE })));
  const ruled = over(COLOURS) ?? rules.find(({ area }) => inWay(area)) ?? over(SPARKLINE);
  if (ruled) return `${areaRef(ruled.area)} has ${ruled.has}. Moving cells with one is not built yet.`;
  return relatedProblem(rail, frame(rail).view.pkg, sheet, part, inWay) ?? talkProblem(rail, sheet, part, inWay);
}

const RULE = 'a rule on what may be typed';

/** Sift buttons and a print area go with their cells in Excel: here they are on the sheet, and would not. */
function staysBehind(rail: RailState, part: string, from: Area): string | null {
  const sift = siftNow(rail, part, null);
  if (sift && !sift.off && covers(from, sift.area)) {
    return `${areaRef(sift.area)} has sift buttons, which would stay behind. Take them off first, then move the list.`;
  }
  const printed = paperNow(rail, part).area?.find(area => covers(from, area));
  return printed ? `${areaRef(printed)} is what prints, and would not go along. Clear the print area first.` : null;
}

function relatedProblem(
  rail: RailState,
  pkg: PackageView,
  sheet: SheetKey,
  part: string,
  inWay: (area: Area) => boolean,
): string | null {
  const talked = new Set(threadsNow(rail, sheet).map(({ ref }) => ref));
  for (const { type, target, external } of readRels(pkg, part).values()) {
    if (external || !pkg.has(target)) continue;
    if (type.endsWith('/table')) {
      const table = tablesOn(rail, part).find(one => one.part === target);
      const [area] = table
        ? edgesOf(table).filter(inWay)
        : areasOf(attr(findTag(partText(pkg, target), 'table'), 'ref') ?? '').filter(inWay);
      if (area) return `${areaRef(table?.area ?? area)} is a table. Moving its headings or totals is not built yet.`;
    } else if (type.endsWith('/comments')) {
      for (const tag of findTags(partText(pkg, target), 'comment')) {
        const ref = attr(tag, 'ref') ?? '';
        const place = parseRef(ref);
        // One that was taken away or changed here is told of by its entry, a comment by itself.
        const changed = entryAt(rail, 'note', `nt:${sheet}:${ref}`) ?? entryAt(rail, 'thread', `tc:${sheet}:${ref}`);
        if (place && !changed && !talked.has(ref) && inWay(oneCell(place.row, place.col))) return noteOn(ref);
      }
    }
  }
  return null;
}

/** The rows of a table that it keeps itself, besides those that anything can be typed into. */
const edgesOf = ({ area, header, totals }: TablePlace): readonly Area[] => [
  ...(header ? [{ ...area, bottom: area.top }] : []),
  ...(totals > 0 ? [{ ...area, top: area.bottom - totals + 1 }] : []),
];

const noteOn = (ref: string): string => `${ref} has a note. Moving cells with notes is not built yet.`;

/** Notes made here, and comments. */
function talkProblem(rail: RailState, sheet: SheetKey, part: string, inWay: (area: Area) => boolean): string | null {
  const isInWay = ({ row, col }: CellPlace): boolean => inWay(oneCell(row, col));
  const note = inOrder(rail, 'note').find(entry => entry.part === part && entry.now !== null && isInWay(entry));
  if (note) return noteOn(note.ref);
  const thread = threadsNow(rail, sheet).find(isInWay);
  return thread ? `${thread.ref} has a comment. Moving cells with comments is not built yet.` : null;
}

export const besideMembers = (rail: RailState) => ({
  besideCells: (sheet: SheetKey, areas: readonly Area[]) => {
    const part = partOfSheet(rail, sheet);
    return part === null ? null : besideCells(rail, sheet, part, areas, null);
  },
});
