/**
 * Sift buttons put on a block or taken away, and what each column keeps in sight. One entry holds the whole sift of a
 * sheet, or of a table, as it now stands; which rows meet it is worked out by whoever asks for it, from the cells as they
 * show.
 */
import { lessTotalsRow } from '../../formula/tables.ts';
import { offset } from '../../read/areas.ts';
import { findTag } from '../../read/tags.ts';
import type { Area } from '../../read/types.ts';
import { keepsBack, sortNoteXml } from '../../tools/sift.ts';
import type { SiftColumn } from '../../tools/types.ts';
import { movedRefs } from '../../write/shiftparts.ts';
import { prefixOf } from '../../write/splice.ts';
import { areaRef, covers, sameArea } from '../areas.ts';
import { sheetOfCellsProblem } from '../checks.ts';
import { framed } from '../frame.ts';
import { partOfSheet, sheetInfo } from '../identity.ts';
import { keyOfEntry } from '../kinds.ts';
import { SORTS } from '../lines/placedbeside.ts';
import { linesProblem } from '../looks/sizes.ts';
import { objectsNow } from '../objects.ts';
import { recalculation } from '../recalc.ts';
import { rowsNow } from '../rowsnow.ts';
import { nextId, original, put, refused, restore } from '../state.ts';
import type { Accepted, Refusal, SheetKey, SiftEntry } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import type { BlockWent } from './carried.ts';
import { type SiftState, shownPieces, siftNow } from './siftedrows.ts';
import { noteInSift } from './siftswritten.ts';

type SiftWanted = {
  /** The table's part; null for the sheet's own sift. */
  readonly target?: string | null;
  /** Heading row first. */
  readonly area: Area;
  /** Every column's sift, settled. */
  readonly columns?: readonly SiftColumn[];
  /** The rows that do not meet it. */
  readonly hidden?: ReadonlySet<number>;
  /** The buttons are taken away. */
  readonly off?: boolean;
};

type Sifted = Accepted & { readonly hidden: number };

const UNKNOWN =
  'A column of this sift keeps something this app cannot work out yet (dates of a period, icons). Change it in Excel.';

/** The most letters of a text that a sift can name. */
const MOST_LETTERS = 255;

/** The texts that a column's sift names. */
const textsOf = (column: SiftColumn): readonly string[] =>
  column.kind === 'values' ? column.values : column.kind === 'custom' ? column.conditions.map(({ val }) => val) : [];

function columnsProblem(columns: readonly SiftColumn[]): string | null {
  if (columns.some(({ kind }) => kind === 'unknown')) return UNKNOWN;
  const long = columns
    .filter(({ unchanged }) => !unchanged)
    .flatMap(textsOf)
    .find(text => text.length > MOST_LETTERS);
  if (long === undefined) return null;
  return `A sift names texts of at most 255 characters, and "${long.slice(0, 40)}…" is longer. Sift by a word in it instead.`;
}

/** Why a block cannot have sift buttons, or null. */
function siftProblem(
  rail: RailState,
  sheet: SheetKey,
  { target, area, off }: Required<Pick<SiftWanted, 'target' | 'area' | 'off'>>,
  isThere: boolean,
): string | null {
  const problem = sheetOfCellsProblem(rail, sheet, 'it has no sift buttons');
  if (problem) return problem;
  const met = target !== null || off ? null : objectsNow(rail).tableMet(sheet, area);
  if (met) {
    return `Those cells hold a table (${areaRef(met.area)}), which has sift buttons of its own. Choose one cell of the table, or cells beside it.`;
  }
  if (target !== null) {
    if (!isThere) return 'That table is not in this workbook.';
    if (!original(rail, target).roundTrips) {
      return 'That table is stored in a way this app cannot write back exactly as it was, so its buttons are left as they are.';
    }
  }
  if (area.bottom <= area.top) return 'Sift buttons need a heading row and at least one row under it.';
  return linesProblem(rail, sheet, area.top + 1, area.bottom, 'row', { showing: true, asks: null });
}

function sift(
  rail: RailState,
  sheet: SheetKey,
  { target = null, area: asked, columns = [], hidden = new Set(), off = false }: SiftWanted,
): Sifted | Refusal {
  const part = sheetInfo(rail, sheet)?.part ?? '';
  const table = objectsNow(rail).tables.find(one => one.sheet === sheet && one.part === target);
  const area = table ? { ...asked, bottom: Math.min(asked.bottom, lessTotalsRow(table).bottom) } : asked;
  const problem = siftProblem(rail, sheet, { target, area, off }, table !== undefined) ?? columnsProblem(columns);
  if (problem) return refused(problem);

  const now = siftNow(rail, part, target);
  const stays = now !== null && !now.off && sameArea(now.area, area);
  const kept = off ? [] : columns;
  const decides = keepsBack({ area, columns: kept }) || (now !== null && !now.off && keepsBack(now));
  const rowsHidden = shownBefore(rail, part, now);
  if (decides) for (let row = area.top + 1; row <= area.bottom; row++) rowsHidden.set(row, !off && hidden.has(row));
  const entry: SiftEntry = {
    id: nextId(rail),
    kind: 'sift',
    sheet,
    part,
    ref: areaRef(area),
    target,
    area,
    ...(table && table.totalsRows > 0 ? { totals: true } : {}),
    off,
    columns: kept,
    head: stays ? now.head : null,
    sortState: stays ? now.sortState : null,
    rowsHidden,
    had: now !== null && now.entry === null,
    named: target === null ? namedBy(now, off ? null : area) : null,
  };
  const before = put(rail, entry);
  const worked = recalculation(rail);
  if (!worked.ok) {
    restore(rail, keyOfEntry(entry), before);
    return refused(`${worked.why}. So nothing is sifted.`);
  }
  return { ok: true, entry, hidden: hidden.size, recalculated: worked.count };
}

/** The rows that the sift standing until now let show again, which the file or an earlier change hides. */
function shownBefore(rail: RailState, part: string, now: SiftState | null): Map<number, boolean> {
  const rows = new Map<number, boolean>();
  if (!now?.entry) return rows;
  const changed = rowsNow(rail, part);
  for (const [row, hidden] of now.entry.rowsHidden) {
    if (!hidden && changed.get(row)?.hidden === false) rows.set(row, false);
  }
  return rows;
}

/** Excel keeps its own name for a sift when the buttons go. */
const namedBy = (now: SiftState | null, area: Area | null): Area | null =>
  area ?? (now?.off ? (now.entry?.named ?? null) : (now?.area ?? null));

// ---- Going along with its list ------------------------------------------------------------------------------------------------

/** The sheet's own sift, where all of it lies in a block. */
function siftWithin(rail: RailState, sheet: SheetKey, block: Area): SiftState | null {
  const sift = siftNow(rail, partOfSheet(rail, sheet) ?? '', null);
  return sift && !sift.off && covers(block, sift.area) ? sift : null;
}

/** Why the sift buttons of a list that is cut cannot go along, or null. */
export function siftStays(rail: RailState, { source, target, from }: BlockWent): string | null {
  const sift = siftWithin(rail, source, from);
  if (sift === null) return null;
  const ref = areaRef(sift.area);
  if (source !== target) {
    return `${ref} has sift buttons, which would not go along to another sheet. Take them off first, then move the list.`;
  }
  if (keepsBack(sift)) return `${ref} is sifted. Clear the sift first, then move the list.`;
  return rail.ask.lockStops(rail, source, 'sift-buttons', null);
}

/** Has them go along, as a member of the change that an id leads. */
export function moveSift(rail: RailState, { source: sheet, from, landed }: BlockWent, group: number): void {
  const now = siftWithin(rail, sheet, from);
  if (now === null) return;
  const part = partOfSheet(rail, sheet)!;
  const there = (area: Area): Area => offset(area, landed.top - from.top, landed.left - from.left);
  const area = there(now.area);
  const { columns, head } = now;
  const note = noteInSift(rail, part);
  const prefix = prefixOf(findTag(framed(rail, part), 'worksheet')?.name ?? '');
  const sorted = note ? sortNoteXml(note, prefix) : now.sortState;
  const sortState = sorted && movedRefs(sorted, SORTS, there);
  const rowsHidden = shownBefore(rail, part, now);
  const own = { sheet, part, ref: areaRef(area), target: null, off: false, had: false } as const;
  put(rail, { ...own, id: nextId(rail), kind: 'sift', area, columns, head, sortState, rowsHidden, named: area, group });
}

export const siftsMembers = { sift, siftWithin, siftNow, objectsNow, shownPieces };
