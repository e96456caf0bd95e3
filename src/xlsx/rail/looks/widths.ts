/** A column's width in characters (Excel's Column Width box). */
import { storedOf, storedWidth } from '../../read/geometry.ts';
import { colName, MAX_COL } from '../../read/view.ts';
import { colsProblem } from '../../write/columns.ts';
import { framed, scanOf, standardDigit, standardFont } from '../frame.ts';
import { sheetInfo } from '../identity.ts';
import { colNow, fileCol } from '../rowsnow.ts';
import { entryAt, nextId, put, putAway, refused } from '../state.ts';
import type { RailResult, Refusal, SheetKey, WidthEntry } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { sheetFormatProblem } from './formatchecks.ts';

/** Why a stretch of columns cannot be given a width, or null. */
function widthsProblem(rail: RailState, sheet: SheetKey, from: number, to: number, chars: number): string | null {
  const problem = sheetFormatProblem(rail, sheet, 'columns');
  if (problem) return problem;
  if (!Number.isInteger(from) || !Number.isInteger(to) || from < 1 || to < from || to > MAX_COL) {
    return 'That is not a column on this sheet.';
  }
  if (!(chars >= 1 && chars <= 255)) return 'A column is from 1 to 255 characters wide.';
  const part = sheetInfo(rail, sheet)?.part as string;
  const unwritable = colsProblem(framed(rail, part));
  if (unwritable) return unwritable;
  for (let col = from; col <= to; col++) {
    if (colNow(rail, part, col).hidden) return `Column ${colName(col)} is hidden. Show it first to change its width.`;
  }
  return null;
}

function width(rail: RailState, sheet: SheetKey, col: number, chars: number): RailResult {
  const problem = widthsProblem(rail, sheet, col, col, chars);
  return problem ? refused(problem) : given(rail, sheet, col, chars);
}

/** The same width for a stretch of columns: a change each, which the caller makes one of. */
function widths(
  rail: RailState,
  sheet: SheetKey,
  from: number,
  to: number,
  chars: number,
): { readonly ok: true } | Refusal {
  const problem = widthsProblem(rail, sheet, from, to, chars);
  if (problem) return refused(problem);
  for (let col = from; col <= to; col++) given(rail, sheet, col, chars);
  return { ok: true };
}

function given(rail: RailState, sheet: SheetKey, col: number, chars: number): RailResult {
  const part = sheetInfo(rail, sheet)?.part as string;
  const stored = storedWidth(chars, standardFont(rail), rail.dpr) as number;
  const taken = copiesLeft(rail, sheet, col);
  const before = entryAt(rail, 'width', `w:${sheet}:${col}`);
  if (stored === fileCol(scanOf(rail, part), col).width && !taken.copies) {
    const back = before && putAway(rail, before);
    // It may have taken another width from the column beside it.
    if (colNow(rail, part, col).width === stored) return { ok: true, entry: back, removed: back !== null };
    if (before) put(rail, before);
  }
  const ref = colName(col);
  const own = { kind: 'width', sheet, part, ref, col, chars, width: stored } as const;
  const entry: WidthEntry = { ...own, ...taken, id: nextId(rail) };
  put(rail, entry);
  return { ok: true, entry, removed: false };
}

/** A column as wide as what it holds needs: the file says that nobody gave it the width. */
export function fittedEntry(rail: RailState, sheet: SheetKey, col: number, stored: number): WidthEntry {
  const part = sheetInfo(rail, sheet)?.part as string;
  const own = { kind: 'width', sheet, part, ref: colName(col), col, chars: null, width: stored, fit: true } as const;
  return { ...own, ...copiesLeft(rail, sheet, col), id: nextId(rail) };
}

/** Makes a column as wide as a value needs that was put into it, in device pixels. */
export function widen(rail: RailState, sheet: SheetKey, col: number, px: number, group: number | null = null): void {
  const entry = fittedEntry(rail, sheet, col, storedOf(px, standardDigit(rail)));
  put(rail, group === null ? entry : { ...entry, group });
}

/** Columns inserted beside one keep the width they took from it when it is given another. */
export function copiesLeft(rail: RailState, sheet: SheetKey, col: number): Pick<WidthEntry, 'copies'> {
  const before = entryAt(rail, 'width', `w:${sheet}:${col}`);
  const copies = (before?.copies ?? []).flatMap(copy => {
    const columns = Array.from({ length: copy.right - copy.left + 1 }, (_, at) => copy.left + at);
    const without = columns.filter(one => !entryAt(rail, 'width', `w:${sheet}:${one}`));
    return without.map(one => ({ width: before?.width as number, ...copy, left: one, right: one }));
  });
  return copies.length > 0 ? { copies } : {};
}

export const widthsMembers = {
  width,
  widen,
  checkWidth: (rail: RailState, sheet: SheetKey, col: number, chars: number) =>
    widthsProblem(rail, sheet, col, col, chars),
  widths,
};
