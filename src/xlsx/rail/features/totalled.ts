/** The totals that stand in a list, and whether it can have any: what is asked before some are put in or taken away. */
import type { Area } from '../../read/types.ts';
import { keepsBack } from '../../tools/sift.ts';
import { isTotal } from '../../tools/subtotals.ts';
import { type FormulaAt, totalsAmong } from '../../tools/totalrows.ts';
import { areaRef, inArea, meets } from '../areas.ts';
import { sheetOfCellsProblem } from '../checks.ts';
import { contentAt } from '../contents.ts';
import { formulasOf, runOf } from '../formularuns.ts';
import { partOfSheet, sheetInfo, targetOf } from '../identity.ts';
import { shiftCheck } from '../lines/lines.ts';
import { stylesProblem } from '../looks/formatchecks.ts';
import { objectsNow } from '../objects.ts';
import { formulasTyped, standing } from '../state.ts';
import type { LineChange, RailEntry, SheetKey, SubtotalsEntry } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { noRowHeight } from './outline.ts';
import { siftNow } from './siftedrows.ts';

// ---- The totals there ---------------------------------------------------------------------------------------------------------

/** The rows of a list, under its headings, that hold a total. */
export function totalRows(rail: RailState, sheet: SheetKey, list: Area): ReadonlySet<number> {
  const part = partOfSheet(rail, sheet);
  const rows = new Set<number>();
  if (part === null) return rows;
  const data = { ...list, top: list.top + 1 };
  for (const { value, row, col, part: on } of formulasTyped(rail)) {
    if (on === part && isTotal(value.text) && inArea({ row, col }, data)) rows.add(row);
  }
  for (const formula of formulasOf(rail, part)) {
    const { row, col, text } = formula;
    if (rows.has(row) || !inArea({ row, col }, data)) continue;
    if (!isTotal(text || runOf(rail, part, formula)?.first.text)) continue;
    // Something else may have been typed there since.
    const held = contentAt(rail, sheet, row, col);
    if (held.why === undefined && held.value.kind === 'f' && isTotal(held.value.text)) rows.add(row);
  }
  return rows;
}

/** The first row of a block that totals other rows of it, and whether as the totals do that are put in here; null for none. */
export function totalBetween(
  rail: RailState,
  sheet: SheetKey,
  block: Area,
): { readonly row: number; readonly own: boolean } | null {
  const part = partOfSheet(rail, sheet);
  if (part === null) return null;
  const formulas: FormulaAt[] = [];
  // Of a run down a column none is a total, and of one along a row its first tells for all.
  for (const { row, col, text, t, area } of formulasOf(rail, part)) {
    if (text === '' || !inArea({ row, col }, block) || (t === 'shared' && area && area.bottom > area.top)) continue;
    formulas.push({ row, col, text });
  }
  for (const { value, row, col, part: on } of formulasTyped(rail)) {
    if (on === part && inArea({ row, col }, block)) formulas.push({ row, col, text: value.text });
  }
  const [first] = totalsAmong(formulas, block, targetOf(rail, sheet).name)
    .filter(({ row, col, text }) => {
      // Something else may have been typed there since.
      const held = contentAt(rail, sheet, row, col);
      return held.why === undefined && held.value.kind === 'f' && held.value.text === text;
    })
    .sort((a, b) => a.row - b.row);
  return first ? { row: first.row, own: isTotal(first.text) } : null;
}

/** The changes that put totals into a list here, the newest first. */
export const subtotalsHere = (rail: RailState, sheet: SheetKey, block: Area): readonly SubtotalsEntry[] =>
  standing(rail, 'subtotals')
    .filter(one => one.sheet === sheet && one.group === undefined && one.how === 'add' && meets(one.made, block))
    .reverse();

/** Whether a change folded or opened groups that totals put in here: with these it says nothing any more. */
export const foldsGroupOf = ({ id, part, made }: SubtotalsEntry, entry: RailEntry): boolean =>
  entry.kind === 'outline' &&
  entry.id > id &&
  entry.part === part &&
  entry.group === undefined &&
  entry.axis === 'row' &&
  ['close', 'open', 'levels'].includes(entry.how) &&
  entry.area.top >= made.top &&
  entry.area.bottom <= made.bottom;

// ---- Whether it can be done ------------------------------------------------------------------------------------------------------

/** Why a list cannot have totals put in or taken away, or null. */
export function subtotalsProblem(
  rail: RailState,
  sheet: SheetKey,
  list: Area,
  by: number | null = null,
): string | null {
  const problem =
    sheetOfCellsProblem(rail, sheet, 'it has no list to total') ?? rail.ask.lockStops(rail, sheet, 'subtotals', null);
  if (problem) return problem;
  const part = sheetInfo(rail, sheet)?.part as string;
  const height = noRowHeight(rail, part, 'Total it');
  if (height) return height;
  if (list.bottom <= list.top) return 'A list needs a row of headings and rows under it.';
  if (by !== null && !(by >= list.left && by <= list.right)) return 'The column to group by must be in the list.';
  const table = objectsNow(rail).tableMet(sheet, list);
  if (table) {
    return `This list is part of the table "${table.displayName}", and Excel does not total a table's groups. Make it a plain block of cells in Excel first.`;
  }
  const joined = rail.ask.mergesNow(rail, part).find(area => meets(area, list));
  if (joined) return `${areaRef(joined)} is a merged area. Totalling a list with one is not built yet.`;
  const sift = siftNow(rail, part, null);
  return sift && !sift.off && meets(sift.area, list) && keepsBack(sift)
    ? 'This list is sifted. Clear what is sifted first, then total it.'
    : null;
}

export const rowsAt = (at: number, count: number, insert: boolean): LineChange => ({ axis: 'row', at, count, insert });

/** Why a list cannot be totalled, or no rows put into it: what a person is told before choosing how to total it. */
export const totalsProblem = (rail: RailState, sheet: SheetKey, list: Area): string | null =>
  subtotalsProblem(rail, sheet, list) ??
  stylesProblem(rail) ??
  shiftCheck(rail, sheet, [rowsAt(list.bottom + 1, 1, true), rowsAt(list.top + 1, 1, true)]);
