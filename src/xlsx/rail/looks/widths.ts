/** A column's width in whole characters (Excel's Column Width box). */
import { storedOf, storedWidth } from '../../read/geometry.ts';
import { colName, MAX_COL } from '../../read/view.ts';
import { colsProblem } from '../../write/columns.ts';
import { base, scanOf, standardDigit, standardFont } from '../frame.ts';
import { sheetInfo } from '../identity.ts';
import { colNow, fileCol } from '../rowsnow.ts';
import { entryAt, nextId, put, putAway, refuse } from '../state.ts';
import type { RailResult, RailState, SheetKey, WidthEntry } from '../types.ts';
import { sheetFormatProblem } from './formatchecks.ts';

/** Why a column's width cannot be set, or null. */
function checkWidth(rail: RailState, sheet: SheetKey, col: number, chars: number): string | null {
  const problem = sheetFormatProblem(rail, sheet, 'columns');
  if (problem) return problem;
  if (!Number.isInteger(col) || col < 1 || col > MAX_COL) return 'That is not a column on this sheet.';
  if (!Number.isInteger(chars) || chars < 1 || chars > 255) {
    return 'A column is from 1 to 255 characters wide, in whole characters.';
  }
  const part = sheetInfo(rail, sheet)?.part as string;
  return (
    colsProblem(base(rail, part)) ??
    (colNow(rail, part, col).hidden ? `Column ${colName(col)} is hidden. Show it first to change its width.` : null)
  );
}

function width(rail: RailState, sheet: SheetKey, col: number, chars: number): RailResult {
  const problem = checkWidth(rail, sheet, col, chars);
  if (problem) return refuse(problem);
  const part = sheetInfo(rail, sheet)?.part as string;
  const stored = storedWidth(chars, standardFont(rail), rail.dpr) as number;
  const was = fileCol(scanOf(rail, part), col).width;
  const taken = copiesLeft(rail, sheet, col);
  const before = entryAt(rail, 'width', `w:${sheet}:${col}`);
  if (stored === was && !taken.copies) {
    const back = before && putAway(rail, before);
    // It may have taken another width from the column beside it.
    if (colNow(rail, part, col).width === stored) return { ok: true, entry: back, removed: back !== null };
    if (before) put(rail, before);
  }
  const ref = colName(col);
  const own = { kind: 'width', sheet, part, ref, col, chars, width: stored, was } as const;
  const entry: WidthEntry = { ...own, ...taken, id: nextId(rail) };
  put(rail, entry);
  return { ok: true, entry, removed: false };
}

/** A column as wide as what it holds needs: the file says that nobody gave it the width. */
export function fittedEntry(rail: RailState, sheet: SheetKey, col: number, stored: number): WidthEntry {
  const part = sheetInfo(rail, sheet)?.part as string;
  const was = fileCol(scanOf(rail, part), col).width;
  const own = {
    kind: 'width',
    sheet,
    part,
    ref: colName(col),
    col,
    chars: null,
    width: stored,
    was,
    fit: true,
  } as const;
  return { ...own, ...copiesLeft(rail, sheet, col), id: nextId(rail) };
}

/** Makes a column as wide as a value needs that was put into it, in device pixels. */
function widen(rail: RailState, sheet: SheetKey, col: number, px: number): void {
  put(rail, fittedEntry(rail, sheet, col, storedOf(px, standardDigit(rail))));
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

export const widthsMembers = (rail: RailState) => ({
  width: (sheet: SheetKey, col: number, chars: number) => width(rail, sheet, col, chars),
  widen: (sheet: SheetKey, col: number, px: number) => widen(rail, sheet, col, px),
  checkWidth: (sheet: SheetKey, col: number, chars: number) => checkWidth(rail, sheet, col, chars),
});
