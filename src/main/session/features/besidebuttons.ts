/**
 * What was written right beside a list under sift buttons. The buttons do not reach over it, and it may belong to the records
 * all the same: a column added once the buttons were on, or remarks.
 */
import { blockAround } from '../../../xlsx/read/areas.ts';
import type { Area } from '../../../xlsx/read/types.ts';
import { MAX_COL } from '../../../xlsx/read/view.ts';
import { type FormulaAt, tellOfList } from '../../../xlsx/tools/totalrows.ts';
import { firstFilledIn, formulasOf, objectsShown, regionOf } from '../../sheets/index.ts';
import type { SessionState } from '../types.ts';
import { headsOf } from './headings.ts';
import { lessTotals } from './listtotals.ts';

type Beside = {
  /** The list with the columns that may belong to it. */
  readonly area: Area;
  /** Some of what they hold would stand beside other records once these change places. */
  readonly wouldPart: boolean;
};

/** Whether a column goes on under a list by more than a total: then it is part of another. */
const goesOn = ({ prep }: SessionState, index: number, { bottom, left, right }: Area): boolean =>
  [bottom + 1, bottom + 2].every(row => firstFilledIn(prep, index, { top: row, bottom: row, left, right }) !== null);

/** Whether remarks stand right of a list: one column of what was typed there, without a heading. */
function hasRemarks({ prep }: SessionState, index: number, { top, bottom, right }: Area): boolean {
  const beside = { top, bottom, left: right + 1, right: right + 1 };
  const first = right < MAX_COL ? firstFilledIn(prep, index, beside) : null;
  if (first === null || first.row === top || formulasOf(prep, index, beside).length > 0) return false;
  return regionOf(prep, index, beside, { ...beside, right: MAX_COL }).right === right + 1;
}

/**
 * A list with the columns beside its buttons that have headings unlike its own, and with remarks at its right. A table of the
 * list's totals is none of them.
 */
export function withBesideButtons(session: SessionState, index: number, list: Area): Beside {
  const { prep } = session;
  const { top } = list;
  const { bottom } = lessTotals(session, index, list);
  const objects = objectsShown(prep);
  const heads = new Set(headsOf(session, index, list));
  const loose: FormulaAt[] = [];
  let [area, wouldPart] = [list, false];
  for (const [side, step] of [
    ['left', -1],
    ['right', 1],
  ] as const) {
    for (let col = list[side] + step; col >= 1 && col <= MAX_COL; col += step) {
      const column = { ...list, left: col, right: col };
      const [head] = headsOf(session, index, column) ?? [];
      if (head === undefined || heads.has(head) || objects.tableAt(index, top, col)) break;
      if (goesOn(session, index, column)) break;
      heads.add(head);
      area = blockAround(area, column);
      const records = { ...column, top: top + 1, bottom };
      if (firstFilledIn(prep, index, records) === null) continue;
      const formulas = formulasOf(prep, index, records);
      // One in every row works its record out anew wherever that goes. An empty row without one may get a record.
      if (formulas.length === bottom - top) continue;
      loose.push(...formulas);
      wouldPart = true;
    }
  }
  if (tellOfList(loose, list, prep.book.sheets[index]?.name ?? '')) return { area: list, wouldPart: false };
  return hasRemarks(session, index, area)
    ? { area: { ...area, right: area.right + 1 }, wouldPart: true }
    : { area, wouldPart };
}
