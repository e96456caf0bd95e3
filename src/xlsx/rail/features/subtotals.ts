/**
 * Totals put in for each group of a list, and taken away again: a change of rows put in or deleted at many places at once,
 * with the labels, formulas, looks and levels that go with them. Its leader is kept after them, since they move what stands
 * before them.
 *
 * Totals are known by their SUBTOTAL alone. So those made here are taken away, or replaced, as the file's own are, whatever
 * was changed since; the change that made them is then kept in the one that took them away.
 */
import { agreed } from '../../formula/textorder.ts';
import { cellsOf } from '../../read/sheet.ts';
import type { Area } from '../../read/types.ts';
import type { LineState } from '../../tools/outline.ts';
import {
  FUNCTIONS,
  type GroupKey,
  groupsOf,
  type ListRow,
  plan,
  type SubtotalPlan,
  type TotalRow,
} from '../../tools/subtotals.ts';
import { rowAt } from '../../write/place.ts';
import { areaRef, oneCell } from '../areas.ts';
import { CellChecks } from '../cells/cellchecks.ts';
import { Members } from '../cells/led.ts';
import { needOf } from '../contents.ts';
import { framed, scanOf } from '../frame.ts';
import { partOfSheet, sheetInfo } from '../identity.ts';
import { keyOfEntry } from '../kinds.ts';
import { shiftApply, shiftCheck } from '../lines/lines.ts';
import { stylesProblem } from '../looks/formatchecks.ts';
import { recalculation } from '../recalc.ts';
import { rowNow } from '../rowsnow.ts';
import { drop, inOrder, madeWhole, nextId, put, refused } from '../state.ts';
import type { EntryKey, EntryValue, RailEntry, Refusal, SheetKey, SubtotalsEntry } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { counted } from '../words.ts';
import { linesOutline, runsOf, runsProblem, totalsSides } from './outline.ts';
import {
  foldsGroupOf,
  rowsAt,
  subtotalsHere,
  subtotalsProblem,
  totalBetween,
  totalRows,
  totalsProblem,
} from './totalled.ts';

export type SubtotalsAsked = {
  /** The column grouped by, and those totalled. */
  readonly by: number;
  readonly cols: readonly number[];
  /** A key of `FUNCTIONS`. */
  readonly fn: string;
  readonly replace: boolean;
  readonly below: boolean;
  readonly pageBreaks: boolean;
  /** What the column grouped by shows in each row. */
  readonly keys: ReadonlyMap<number, GroupKey>;
};

type Made = { readonly ok: true; readonly entry: SubtotalsEntry; readonly area: Area; readonly recalculated: number };
export type Totalled = Made & { readonly groups: number };
export type TotalsRemoved = Made & { readonly removed: number };

function askedProblem(list: Area, { by, cols, fn, pageBreaks }: SubtotalsAsked): string | null {
  if (pageBreaks) {
    return 'Page breaks between groups are not put in with the totals. Untick them, and put the breaks in by hand afterwards (Paper).';
  }
  if (!FUNCTIONS.has(fn)) return 'That is not a way of totalling.';
  if (cols.length === 0) return 'Choose at least one column to total.';
  if (cols.some(col => !(col >= list.left && col <= list.right))) return 'The columns to total must be in the list.';
  return cols.includes(by)
    ? 'The column grouped by cannot be totalled as well: Excel puts the labels in a new column for that, which is not built yet.'
    : null;
}

/** Why new totals cannot go inside those that are there, or into rows grouped by hand; else how deep the rows are. */
function levelOf(
  rail: RailState,
  part: string,
  data: readonly ListRow[],
  list: Area,
  nested: boolean,
): number | string {
  const { at } = linesOutline(rail, part, 'row');
  const levels = new Set(data.map(({ row }) => at(row).level));
  if (!nested) {
    return [...levels].some(level => level > 0)
      ? 'Rows of this list are in groups already. Unbundle them first, then put the totals in.'
      : 0;
  }
  if (levels.size > 1) {
    return 'The rows of this list are not all at one level of its groups, and how Excel totals inside those was not measured.';
  }
  if (data.some(({ key }) => key.kind === 'blank')) {
    return 'A row of this list has nothing in the column grouped by, and how Excel totals around those inside totals there was not measured.';
  }
  for (let row = list.top + 1; row <= list.bottom; row++) {
    const { hidden, collapsed } = at(row);
    if (hidden || collapsed) return 'Some groups of this list are closed. Open them first, then put the totals in.';
  }
  return [...levels][0] ?? 0;
}

// ---- Putting them in ---------------------------------------------------------------------------------------------------------------

/** A refusal on the way: everything is put back. It never leaves this file. */
class NoTotals extends Error {}

function whole<T extends { readonly ok: true }>(rail: RailState, change: () => T): T | Refusal {
  try {
    return madeWhole(rail, change);
  } catch (fault) {
    if (fault instanceof NoTotals) return refused(fault.message);
    throw fault;
  }
}

/** Every total is a place at which rows go in, and each is held against all the others: more would take minutes. */
const MOST_GROUPS = 3000;

const notHere = (why: string): string => `This list cannot be totalled here: ${why}.`;

const insist = (problem: string | null): void => {
  if (problem !== null) throw new NoTotals(problem);
};

export function subtotals(rail: RailState, sheet: SheetKey, asked: Area, wanted: SubtotalsAsked): Totalled | Refusal {
  const { by, fn, replace, below } = wanted;
  const cols = [...new Set(wanted.cols)].sort((a, b) => a - b);
  const early =
    subtotalsProblem(rail, sheet, asked, by) ?? askedProblem(asked, { ...wanted, cols }) ?? stylesProblem(rail);
  if (early) return refused(early);
  const part = sheetInfo(rail, sheet)?.part as string;
  const there = totalRows(rail, sheet, asked);
  const nested = there.size > 0 && !replace;
  const before = totalsSides(rail, part).below;
  if (nested && below !== before) {
    return refused(
      `The totals there have their summaries ${before ? 'below' : 'above'} their groups. Put new ones the same way, or replace them.`,
    );
  }
  const shown: ListRow[] = [];
  for (let row = asked.top + 1; row <= asked.bottom; row++) {
    const total = there.has(row);
    if (!total || nested) shown.push({ row, total, key: wanted.keys.get(row) ?? { kind: 'blank' } });
  }
  // Asked before any row goes: a sentence names the rows by the numbers that a person sees.
  const groups = groupsOf(shown, agreed);
  if ('why' in groups) return refused(notHere(groups.why));
  if (groups.length > MOST_GROUPS) {
    return refused(
      `That is ${counted(groups.length)} groups. This app totals up to ${counted(MOST_GROUPS)} at a time. Sort the list by the column grouped by first, or choose another.`,
    );
  }
  return whole(rail, () => {
    const id = nextId(rail);
    const taken = there.size > 0 && replace ? takeTotals(rail, sheet, asked, there, id) : null;
    const list = taken?.list ?? asked;
    const rows = shown.map((row, at) => ({ ...row, row: asked.top + 1 + at }));
    const data = rows.filter(({ total }) => !total);
    const level = levelOf(rail, part, data, list, nested);
    if (typeof level === 'string') throw new NoTotals(level);
    const planned = plan({ bottom: list.bottom, rows, cols, fn, below, nested, level, same: agreed });
    if ('why' in planned) throw new NoTotals(notHere(planned.why));
    const heights = below ? null : rowsBelow(rail, part, planned);

    const inserts = planned.inserts.map(({ at, count }) => rowsAt(at, count, true));
    insist(shiftCheck(rail, sheet, inserts));
    shiftApply(rail, sheet, inserts, { group: id });
    const made = { ...list, bottom: list.bottom + planned.totals.length };
    fill(rail, sheet, made, by, planned, heights, id);
    setLevels(rail, sheet, made, planned.levels, id);

    const said = totalsSides(rail, part).below === below ? {} : { summaryBelow: below };
    const how = { how: 'add', by, fn, cols, below, replace, ...said } as const;
    const entry = leaderOf(rail, sheet, part, asked, { ...how, id, made, gone: taken?.gone });
    const recalculated = settled(rail, 'So no totals are put in.');
    return { ok: true, entry, groups: planned.groups, area: made, recalculated };
  });
}

function leaderOf(
  rail: RailState,
  sheet: SheetKey,
  part: string,
  area: Area,
  {
    gone,
    ...more
  }: Pick<SubtotalsEntry, 'id' | 'how' | 'made'> &
    Partial<SubtotalsEntry> & { readonly gone: SubtotalsEntry['gone'] | undefined },
): SubtotalsEntry {
  const entry: SubtotalsEntry = {
    kind: 'subtotals',
    sheet,
    part,
    area,
    ref: areaRef(area),
    ...more,
    ...(gone && gone.size > 0 ? { gone } : {}),
  };
  put(rail, entry);
  return entry;
}

/** What stands must work out. */
function settled(rail: RailState, left: string): number {
  const worked = recalculation(rail);
  if (!worked.ok) throw new NoTotals(`${worked.why}. ${left}`);
  return worked.count;
}

/**
 * Rows put in take their look and height from the row above, a total over its group those of the row below: the heights that
 * it is to be given, by the row before which it goes in.
 */
function rowsBelow(rail: RailState, part: string, { inserts }: SubtotalPlan): ReadonlyMap<number, number> {
  const heights = new Map<number, number>();
  const scan = scanOf(rail, part);
  const notBuilt = "and a total put in between them above its group takes the lower one's, which is not built yet.";
  for (const { at } of inserts) {
    const styleOf = (row: number): number | null => (row < 1 ? null : (rowAt(scan, row).row?.style ?? null));
    if (styleOf(at - 1) !== styleOf(at)) {
      throw new NoTotals(`Rows ${at - 1} and ${at} have formats of their own that differ, ${notBuilt}`);
    }
    const [upper, lower] = [at > 1 ? rowNow(rail, part, at - 1) : null, rowNow(rail, part, at)];
    if (upper?.custom && !lower.custom) {
      throw new NoTotals(`Row ${at - 1} has a height of its own and row ${at} does not, ${notBuilt}`);
    }
    if (lower.custom && lower.height !== null && !(upper?.custom && upper.height === lower.height)) {
      heights.set(at, lower.height);
    }
  }
  return heights;
}

/** The labels and formulas of the total rows; over their groups also the heights and looks of the rows below them. */
function fill(
  rail: RailState,
  sheet: SheetKey,
  list: Area,
  by: number,
  { totals }: SubtotalPlan,
  heights: ReadonlyMap<number, number> | null,
  group: number,
): void {
  const part = partOfSheet(rail, sheet) as string;
  const common = { sheet, part, group } as const;
  const members = new Members(rail, group);
  const checks = new CellChecks(rail, sheet, list);
  const type = (row: number, col: number, copied: EntryValue): void => {
    const made = checks.entry(row, col, { copied });
    if (!made.ok) throw new NoTotals(made.why);
    members.value(made, null);
  };
  if (heights) looksFromBelow(rail, sheet, list, totals, members);
  for (const { row, at, label, formulas } of totals) {
    const height = heights?.get(at);
    if (height !== undefined) {
      put(rail, { ...common, id: nextId(rail), kind: 'rows', top: row, bottom: row, ref: `${row}:${row}`, height });
    }
    type(row, by, { kind: 's', v: label });
    for (const { col, text } of formulas) type(row, col, { kind: 'f', text });
  }
  insist(checks.reached());
  members.put();
  for (const { row } of totals) {
    const area = oneCell(row, by);
    put(rail, { ...common, id: nextId(rail), kind: 'format', area, ref: areaRef(area), attr: 'bold', to: true });
  }
}

function looksFromBelow(
  rail: RailState,
  sheet: SheetKey,
  list: Area,
  totals: readonly TotalRow[],
  members: Members,
): void {
  const part = partOfSheet(rail, sheet) as string;
  const [text, scan] = [framed(rail, part), scanOf(rail, part)];
  const lastCell = (row: number): number => {
    const found = rowAt(scan, row).row;
    return found ? (cellsOf(text, found).at(-1)?.col ?? 0) : 0;
  };
  const made = new Set(totals.map(({ row }) => row));
  for (const { row } of totals) {
    let below = row + 1;
    while (made.has(below)) below++;
    const last = Math.max(list.right, lastCell(row), lastCell(below));
    for (let col = 1; col <= last; col++) {
      const need = needOf(rail, sheet, below, col);
      if (need !== needOf(rail, sheet, row, col)) members.need(sheet, part, row, col, need);
    }
  }
}

function setLevels(
  rail: RailState,
  sheet: SheetKey,
  list: Area,
  levels: ReadonlyMap<number, number>,
  group: number,
): void {
  const { at } = linesOutline(rail, partOfSheet(rail, sheet) as string, 'row');
  const lines = new Map(Array.from(levels, ([row, level]) => [row, { ...at(row), level }]));
  putLines(rail, sheet, list, 'subtotals', lines, group);
}

function putLines(
  rail: RailState,
  sheet: SheetKey,
  area: Area,
  how: 'subtotals' | 'clear',
  lines: ReadonlyMap<number, LineState>,
  group: number,
): void {
  const part = partOfSheet(rail, sheet) as string;
  const runs = runsOf(linesOutline(rail, part, 'row'), lines);
  if (runs.length === 0) return;
  insist(runsProblem(rail, 'row', runs));
  const id = nextId(rail);
  put(rail, { id, kind: 'outline', sheet, part, axis: 'row', how, runs, area, ref: areaRef(area), group });
}

// ---- Taking them away ----------------------------------------------------------------------------------------------------------------

type Taken = {
  /** Without the rows that went. */
  readonly list: Area;
  /** The changes that had put the totals in here, and those that folded their groups. */
  readonly gone: ReadonlyMap<EntryKey, RailEntry>;
};

/** Deletes the rows that hold a total, as a member of a change; every other row of the list shows and is in no group. */
function takeTotals(rail: RailState, sheet: SheetKey, asked: Area, rows: ReadonlySet<number>, group: number): Taken {
  const part = partOfSheet(rail, sheet) as string;
  const deleted = Array.from(rows, row => rowsAt(row, 1, false));
  insist(shiftCheck(rail, sheet, deleted));
  const here = subtotalsHere(rail, sheet, asked);
  const folds = inOrder(rail, 'outline').filter(entry => here.some(totals => foldsGroupOf(totals, entry)));
  const gone = new Map<EntryKey, RailEntry>([...here, ...folds].map(entry => [keyOfEntry(entry), entry]));
  for (const key of gone.keys()) drop(rail, key);
  shiftApply(rail, sheet, deleted, { group });
  const list = { ...asked, bottom: asked.bottom - rows.size };
  const { at, grouped, marked } = linesOutline(rail, part, 'row');
  const lines = new Map<number, LineState>();
  const inside = (row: number): boolean => row > list.top && row <= list.bottom;
  for (const row of grouped) if (inside(row)) lines.set(row, { level: 0, hidden: false, collapsed: false });
  // Over their groups, the headings are the summary of them all.
  for (const row of marked) {
    if (inside(row) || row === list.top) lines.set(row, { ...(lines.get(row) ?? at(row)), collapsed: false });
  }
  putLines(rail, sheet, list, 'clear', lines, group);
  return { list, gone };
}

export function removeSubtotals(rail: RailState, sheet: SheetKey, asked: Area): TotalsRemoved | Refusal {
  const problem = subtotalsProblem(rail, sheet, asked);
  if (problem) return refused(problem);
  const part = sheetInfo(rail, sheet)?.part as string;
  const rows = totalRows(rail, sheet, asked);
  if (rows.size === 0) return refused('There are no totals in this list to take away.');
  return whole(rail, () => {
    const id = nextId(rail);
    const { list, gone } = takeTotals(rail, sheet, asked, rows, id);
    const entry = leaderOf(rail, sheet, part, asked, { id, how: 'remove', made: list, gone });
    const recalculated = settled(rail, 'So the totals are left as they are.');
    return { ok: true, entry, area: list, removed: rows.size, recalculated };
  });
}

export const subtotalsMembers = { subtotals, removeSubtotals, subtotalsHere, totalRows, totalBetween, totalsProblem };
