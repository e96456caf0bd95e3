/**
 * The rows of a list that total the others: under it, with what follows from them, and over it. Formulas tell by what they
 * read. A total that was typed, as lists from elsewhere have it, tells by its sum.
 */
import type { Area } from '../../../xlsx/read/types.ts';
import { closingRow, totalsAmong } from '../../../xlsx/tools/totalrows.ts';
import { blockCells, eachHeld, formulasOf } from '../../sheets/index.ts';
import type { SessionState } from '../types.ts';
import { kindOf, linesOf, lookOf, remarksIn } from './headings.ts';

/** Fewer figures may come to the one under them by chance. */
const LEAST_ADDED = 3;

/**
 * Whether the last row of a block is the sum of those above in each column that has a figure there. It looks unlike the
 * records, or is empty where they hold something: else it may well be one.
 */
function isTypedTotal(session: SessionState, index: number, area: Area): boolean {
  const { bottom, left } = area;
  if (bottom - area.top < LEAST_ADDED) return false;
  const [before = [], above = [], last = []] = linesOf(session, index, { ...area, top: bottom - 2 });
  const isApart = last.every((cell, at) => kindOf(cell) === 'blank' || lookOf(cell) !== lookOf(above[at]));
  const isShort = last.some(
    (cell, at) => kindOf(cell) === 'blank' && kindOf(above[at]) !== 'blank' && kindOf(before[at]) !== 'blank',
  );
  const sums = new Map<number, number>(
    last.flatMap((cell, at) => (kindOf(cell) === 'n' ? [[left + at, 0] as const] : [])),
  );
  if (sums.size === 0 || !(isApart || isShort)) return false;
  let added = 0;
  eachHeld(session.prep, index, { ...area, bottom: bottom - 1 }, (_, col, __, value) => {
    const sum = sums.get(col);
    if (sum === undefined || typeof value === 'string') return;
    sums.set(col, sum + (value ?? Number.NaN));
    if (value !== 0) added++;
  });
  const isSum = ([col, sum]: readonly [number, number]): boolean =>
    Math.abs(sum - Number(last[col - left]?.value.v)) < 0.005;
  return added >= LEAST_ADDED * sums.size && [...sums].every(isSum);
}

/** The rows that a total and what follows from it may take under a list. */
const MOST_CLOSING = 12;

/** A block without the rows over and under it that total the others. */
export function lessTotals(session: SessionState, index: number, area: Area): Area {
  const { prep } = session;
  let { top, bottom } = area;
  const name = prep.book.sheets[index]?.name ?? '';
  const totalsIn = (row: number, beside: number): number => {
    const rows = { ...area, top: Math.min(row, beside), bottom: Math.max(row, beside) };
    return totalsAmong(formulasOf(prep, index, rows), { ...area, top, bottom }, name).filter(one => one.row === row)
      .length;
  };
  const last = { ...area, top: Math.max(top + 1, bottom - MOST_CLOSING + 1) };
  const formulas = [...formulasOf(prep, index, last)];
  if (formulas.length > 0)
    bottom = (closingRow(formulas, remarksIn(session, index, last), area, name) ?? bottom + 1) - 1;
  while (bottom > top && totalsIn(bottom, bottom - 1) > 0) bottom--;
  if (bottom === area.bottom && isTypedTotal(session, index, area)) bottom--;
  // A total may stand among the headings too.
  const isOver = (row: number): boolean => {
    const totals = totalsIn(row, row + 1);
    if (totals === 0) return false;
    const cells = [...blockCells(prep, index, { ...area, top: row, bottom: row }).values()];
    return totals * 2 >= cells.filter(cell => kindOf(cell) !== 'blank').length;
  };
  while (top < bottom && isOver(top)) top++;
  return top < bottom ? { ...area, top, bottom } : area;
}
