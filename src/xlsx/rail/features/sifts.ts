/**
 * Sift buttons put on a block or taken away, and what each column keeps in sight. One entry holds the whole sift of a
 * sheet, or of a table, as it now stands; which rows meet it is worked out by whoever asks for it, from the cells as they
 * show.
 */
import { lessTotalsRow } from '../../formula/tables.ts';
import type { Area } from '../../read/types.ts';
import { keepsBack } from '../../tools/sift.ts';
import type { SiftColumn } from '../../tools/types.ts';
import { areaRef, sameArea } from '../areas.ts';
import { sheetOfCellsProblem } from '../checks.ts';
import { sheetInfo } from '../identity.ts';
import { keyOfEntry } from '../kinds.ts';
import { linesProblem } from '../looks/sizes.ts';
import { objectsNow } from '../objects.ts';
import { recalculation } from '../recalc.ts';
import { rowsNow } from '../rowsnow.ts';
import { nextId, original, put, refused, restore } from '../state.ts';
import type { Accepted, Refusal, SheetKey, SiftEntry } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { type SiftState, shownPieces, siftNow } from './siftedrows.ts';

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

export const siftsMembers = (rail: RailState) => ({
  sift: (sheet: SheetKey, wanted: SiftWanted) => sift(rail, sheet, wanted),
  siftNow: (part: string, target: string | null) => siftNow(rail, part, target),
  objectsNow: () => objectsNow(rail),
  shownPieces: (sheet: SheetKey, area: Area) => shownPieces(rail, sheet, area),
});
