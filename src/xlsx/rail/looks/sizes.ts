/** Rows given a height or fitted, columns fitted to their text, and rows and columns hidden and shown. */
import { functionsThat } from '../../formula/functions/index.ts';
import { halfUp } from '../../read/digits.ts';
import { storedOf } from '../../read/geometry.ts';
import { colName, MAX_COL, MAX_ROW } from '../../read/view.ts';
import { colsProblem } from '../../write/columns.ts';
import { areaRef } from '../areas.ts';
import { framed, standardDigit } from '../frame.ts';
import { sheetInfo } from '../identity.ts';
import { namesRead } from '../namereaders.ts';
import { recalculation } from '../recalc.ts';
import { colNow, rowNow } from '../rowsnow.ts';
import { allFormulas, whereOf } from '../sheetsindex.ts';
import { drop, nextId, put, refused } from '../state.ts';
import type {
  Accepted,
  ColsEntry,
  RailResult,
  Refusal,
  RowsEntry,
  SheetKey,
  StyleNeed,
  WidthEntry,
} from '../types/entries.ts';
import type { LockedAct } from '../types/questions.ts';
import type { RailState } from '../types/state.ts';
import { columnPixels } from './colfit.ts';
import { defaultWidthOf, sheetFormatProblem } from './formatchecks.ts';
import { hasUnfitted } from './rowfit.ts';
import { colNeed, rowNeed } from './styled.ts';
import { fittedEntry } from './widths.ts';

/** In points. */
export const MAX_ROW_HEIGHT = 409;

export type LineAxis = 'row' | 'col';
const WORDS = { row: 'rows', col: 'columns' } as const;

export type LinesAsked = {
  /** They are hidden or shown. */
  readonly showing?: boolean;
  /** What the sheet's lock is asked; null asks it nothing. */
  readonly asks?: LockedAct | null;
};

/** Why rows or columns cannot be changed, or null. */
export function linesProblem(
  rail: RailState,
  sheet: SheetKey,
  lo: number,
  hi: number,
  axis: LineAxis,
  { showing = false, asks = WORDS[axis] }: LinesAsked = {},
): string | null {
  const problem = sheetFormatProblem(rail, sheet, asks);
  if (problem) return problem;
  const words = WORDS[axis];
  const last = axis === 'row' ? MAX_ROW : MAX_COL;
  if (!Number.isInteger(lo) || !Number.isInteger(hi) || lo < 1 || hi < lo || hi > last) {
    return `Those are not ${words} on this sheet.`;
  }
  if (axis === 'col') {
    const written = colsProblem(framed(rail, sheetInfo(rail, sheet)?.part as string));
    return written ? "This sheet's columns are written in a way this app does not change yet." : null;
  }
  return showing ? hiddenReader(rail) : null;
}

const SUBTOTALS = [...functionsThat(({ subtotals }) => subtotals)];
const LEAVES_OUT = new RegExp(`(?<![\\p{L}\\p{N}_.])(${SUBTOTALS.join('|')})\\s*\\(`, 'giu');

/** A formula that can leave hidden rows out and stands in no cell, so that it cannot be worked out again. */
export function hiddenReader(rail: RailState): string | null {
  const isRead = namesRead(rail);
  for (const formula of allFormulas(rail)) {
    const { where } = formula;
    // A table's formulas are patterns for cells that have their own.
    if (where.kind === 'table' || (where.kind === 'sheet' && where.ref !== null)) continue;
    const [name] = Array.from(formula.text.matchAll(LEAVES_OUT), match => match[1]!.toUpperCase()).sort();
    if (name === undefined || (where.kind === 'name' && !isRead(where.name))) continue;
    return `The formula in ${whereOf(rail, formula)} uses ${name}, which can leave hidden rows out, and it is not a cell's, so this app cannot work it out again. These rows are not hidden or shown here.`;
  }
  return null;
}

// ---- Rows -------------------------------------------------------------------------------------------------------------------

export type RowsChange = { readonly height: number } | { readonly fit: true } | { readonly hidden: boolean };

/** A height as Excel keeps it: in eighths of a point, written in whole twentieths. */
const storedHeight = (height: number): number => halfUp(halfUp(height * 8) * 2.5) / 20;

export function rowsChange(
  rail: RailState,
  sheet: SheetKey,
  top: number,
  bottom: number,
  change: RowsChange,
): RailResult {
  const hiding = 'hidden' in change;
  const problem = linesProblem(rail, sheet, top, bottom, 'row', { showing: hiding });
  if (problem) return refused(problem);
  const part = sheetInfo(rail, sheet)?.part as string;
  const said = rowsSaid(change);
  if (!said) return refused('A row is more than 0 and at most 409 points high.');
  let same = true;
  for (let row = top; row <= bottom && same; row++) {
    const now = rowNow(rail, part, row);
    if (said.height !== undefined) same = now.custom && now.height === said.height;
    else same = hiding ? now.hidden === change.hidden : !now.custom;
  }
  if (same && !(said.fit && hasUnfitted(rail, part, top, bottom))) return { ok: true, entry: null, removed: false };

  const ref = areaRef({ top, bottom, left: 1, right: MAX_COL });
  const entry: RowsEntry = { id: nextId(rail), kind: 'rows', sheet, part, ref, top, bottom, ...said };
  put(rail, entry);
  if (!hiding) return { ok: true, entry, removed: false };
  const worked = recalculation(rail);
  if (worked.ok) return { ok: true, entry, removed: false, recalculated: worked.count };
  drop(rail, `r:${entry.id}`);
  return refused(`${worked.why}. So the rows are left as they are.`);
}

/** What the entry says; null for a height that no row can have. */
function rowsSaid(change: RowsChange): Pick<RowsEntry, 'height' | 'fit' | 'hidden'> | null {
  if ('height' in change) {
    const { height } = change;
    const stored = Number.isFinite(height) && height <= MAX_ROW_HEIGHT ? storedHeight(height) : 0;
    // What is kept as no height at all would hide the row.
    return stored > 0 ? { height: stored } : null;
  }
  if ('hidden' in change) return { hidden: change.hidden };
  if ('fit' in change && change.fit) return { fit: true };
  throw new Error('rail: rows are given a height, fitted, hidden or shown');
}

// ---- Columns ------------------------------------------------------------------------------------------------------------------

export function colsChange(
  rail: RailState,
  sheet: SheetKey,
  left: number,
  right: number,
  { hidden }: { readonly hidden: boolean },
): RailResult {
  const problem = linesProblem(rail, sheet, left, right, 'col', { showing: true });
  if (problem) return refused(problem);
  const part = sheetInfo(rail, sheet)?.part as string;
  let same = true;
  for (let col = left; col <= right && same; col++) same = colNow(rail, part, col).hidden === hidden;
  if (same) return { ok: true, entry: null, removed: false };
  const ref = areaRef({ top: 1, bottom: MAX_ROW, left, right });
  const entry: ColsEntry = { id: nextId(rail), kind: 'cols', sheet, part, ref, left, right, hidden };
  put(rail, entry);
  return { ok: true, entry, removed: false };
}

/** `likely`: Excel may come to a little less for one of them. */
type ColsFitted = (Accepted & { readonly likely: boolean }) | Refusal;

/** Fits columns to what they show. Of several, those that show nothing stay as they are. */
function colsFit(rail: RailState, sheet: SheetKey, left: number, right: number): ColsFitted {
  const problem = linesProblem(rail, sheet, left, left, 'col');
  if (problem) return refused(problem);
  const part = sheetInfo(rail, sheet)?.part as string;
  const { widest, apart } = columnPixels(rail, part, { top: 1, bottom: MAX_ROW, left, right });
  const seen = [...widest].filter(([col]) => !colNow(rail, part, col).hidden).sort(([a], [b]) => a - b);
  if (seen.length === 0) {
    const [hidden] = widest.keys();
    const [where, them] =
      left === right ? [`column ${colName(left)}`, 'it'] : [`columns ${colName(left)} to ${colName(right)}`, 'them'];
    if (hidden !== undefined) return refused(`Column ${colName(hidden)} is hidden. Show it first to change its width.`);
    return refused(
      apart === null
        ? `There is no text in ${where} to fit ${them} to.`
        : `${apart}'s text wraps or is turned, and no column is fitted to that. Drag the column's edge instead.`,
    );
  }
  const digit = standardDigit(rail);
  const usual = defaultWidthOf(rail, part);
  // Asked before the first is changed: there may be thousands, and each change has all of them read anew.
  const fitted = seen.flatMap(([col, { px }]) => {
    const width = storedOf(px, digit);
    // One that has the usual width as it is takes no width of its own.
    return width === (colNow(rail, part, col).width ?? usual) ? [] : { col, width };
  });
  let first: WidthEntry | null = null;
  for (const { col, width } of fitted) {
    const entry = fittedEntry(rail, sheet, col, width);
    put(rail, entry);
    first ??= entry;
  }
  const likely = seen.some(([, found]) => found.likely);
  return { ok: true, entry: first, removed: false, likely };
}

// ---- For copying whole lines -------------------------------------------------------------------------------------------------------

export type LineSize = {
  /** A row's height or a column's width of its own; null where it has none. */
  readonly size: number | null;
  /** The look that the whole line has of its own; null for none. */
  readonly need: StyleNeed | null;
};

export function lineNow(rail: RailState, sheet: SheetKey, axis: LineAxis, n: number): LineSize {
  const part = sheetInfo(rail, sheet)?.part ?? null;
  if (part === null) return { size: null, need: null };
  const state = rail.ask.styled(rail);
  if (axis === 'row') {
    const { custom, height } = rowNow(rail, part, n);
    return { size: custom ? height : null, need: rowNeed(rail, state, part, n) };
  }
  const { custom, width } = colNow(rail, part, n);
  const made = (state.cols.get(part) ?? []).some(({ first, last }) => first <= n && n <= last);
  const need = colNeed(rail, state, part, n);
  return { size: custom ? width : null, need: made || need.base !== 0 ? need : null };
}

export const sizesMembers = { rowsChange, colsChange, colsFit, lineNow };
