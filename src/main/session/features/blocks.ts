/**
 * The list that a tool works on, by one rule for all of them: a table, what lies under sift buttons, or the filled cells
 * round the chosen one, each without its title and the totals that stand over or under it; and whether its first row is
 * headings, as Excel guesses it.
 */
import type { Alone, BlockInfo, RowsInfo } from '../../../bridge/types.ts';
import { wholeKind } from '../../../xlsx/rail/areas.ts';
import type { LockedAct } from '../../../xlsx/rail/types.ts';
import { areaText, covers, EVERY_CELL, holds, meets } from '../../../xlsx/read/areas.ts';
import { parseRange } from '../../../xlsx/read/sheet.ts';
import type { Area, CellPlace } from '../../../xlsx/read/types.ts';
import { cellRef, colName, MAX_ROW } from '../../../xlsx/read/view.ts';
import { closingRow, totalledFrom, totalsAmong } from '../../../xlsx/tools/totalrows.ts';
import {
  type BlockCell,
  blockCells,
  editTextOf,
  firstFilledIn,
  formulasOf,
  regionOf,
  type SheetTable,
  siftsOf,
  tableAt,
  tablesOn,
} from '../../sheets/index.ts';
import { asUsed } from '../copies.ts';
import { keyAt, NO_SHEET, NOT_A_BLOCK, positionOf, railOf, refused } from '../steps.ts';
import type { Refusal, SessionState, SheetKey } from '../types.ts';

const isOneCell = ({ top, left, bottom, right }: Area): boolean => top === bottom && left === right;

/** A table as far as its totals: what of it is sorted and sifted. */
export const listOf = ({ area, totals }: SheetTable): Area => ({ ...area, bottom: area.bottom - totals });

/** Whole rows and columns chosen mean as far as the sheet is used. */
export function usedBlock(session: SessionState, index: number, area: Area): Area {
  const whole = wholeKind(area);
  const key = keyAt(session, index);
  if (whole === null || key === null) return area;
  const rows = whole === 'rows' ? area : asUsed(session, area, 'cols', key);
  return whole === 'cols' ? rows : asUsed(session, rows, 'rows', key);
}

/** Why a sheet's lock stops a tool, asked before anything else is. */
export function lockedFor(session: SessionState, index: number, act: LockedAct): string | null {
  const key = keyAt(session, index);
  return key === null ? null : railOf(session).lockStops(key, act, null);
}

// ---- The list round a cell ------------------------------------------------------------------------------------------------------

type ListBlock = {
  readonly area: Area;
  /** The table that it is all of, or all of under the headings. */
  readonly table: SheetTable | null;
};

/** What lies under the sheet's own sift buttons, with the rows written under it since. */
function siftedList({ prep }: SessionState, index: number): Area | null {
  const sift = siftsOf(prep, index).find(({ target }) => target === null);
  return sift ? regionOf(prep, index, sift.area, { ...sift.area, bottom: MAX_ROW }) : null;
}

/** Where a list round a cell may reach that touches another: above or under that one, or beside it. */
function roomBeside({ prep }: SessionState, index: number, cell: Area, room: Area, other: Area): Area {
  const { top, left, bottom, right } = room;
  const apart =
    cell.bottom < other.top
      ? { ...room, bottom: Math.min(bottom, other.top - 1) }
      : cell.top > other.bottom && { ...room, top: Math.max(top, other.bottom + 1) };
  const beside =
    cell.right < other.left
      ? { ...room, right: Math.min(right, other.left - 1) }
      : cell.left > other.right && { ...room, left: Math.max(left, other.right + 1) };
  if (!apart || !beside) return apart || beside || cell;
  // Rows that reach over the other's columns are a list above or under it.
  const wide = regionOf(prep, index, cell, apart);
  return wide.left <= other.right && wide.right >= other.left ? apart : beside;
}

/** The filled cells round one. What touches them and is a list of its own is none of theirs. */
function filledRound(session: SessionState, index: number, cell: Area, others: readonly Area[]): Area {
  for (let room = EVERY_CELL; ; ) {
    const found = regionOf(session.prep, index, cell, room);
    const other = others.find(one => meets(one, found));
    if (other === undefined) return found;
    room = roomBeside(session, index, cell, room, other);
  }
}

/** The list that a cell stands in, with the totals round it. */
function listRound(session: SessionState, index: number, { row, col }: CellPlace): ListBlock {
  const { prep } = session;
  const table = tableAt(prep, index, row, col);
  if (table) return { area: table.area, table };
  const sifted = siftedList(session, index);
  if (sifted && holds(sifted, row, col)) return { area: sifted, table: null };
  const others = [...tablesOn(prep, index).map(({ area }) => area), ...(sifted ? [sifted] : [])];
  const cell = { top: row, left: col, bottom: row, right: col };
  return { area: filledRound(session, index, cell, others), table: null };
}

/** The rows that a total and what follows from it may take under a list. */
const MOST_CLOSING = 12;

/** The rows of a block in which nothing but one text stands. */
function remarksIn(prep: SessionState['prep'], index: number, block: Area): ReadonlySet<number> {
  const remarks = new Set<number>();
  if (block.left === block.right) return remarks;
  const kinds = new Map<number, string[]>();
  for (const [place, cell] of blockCells(prep, index, block)) {
    const kind = kindOf(cell);
    const row = Number.parseInt(place, 10);
    if (kind !== 'blank') kinds.set(row, [...(kinds.get(row) ?? []), kind]);
  }
  for (const [row, [first, second]] of kinds) if (first === 's' && second === undefined) remarks.add(row);
  return remarks;
}

/** A block without the rows over and under it that total the others. */
function lessTotals({ prep }: SessionState, index: number, area: Area): Area {
  let { top, bottom } = area;
  const name = prep.book.sheets[index]?.name ?? '';
  const totalsIn = (row: number, beside: number): number => {
    const rows = { ...area, top: Math.min(row, beside), bottom: Math.max(row, beside) };
    return totalsAmong(formulasOf(prep, index, rows), { ...area, top, bottom }, name).filter(one => one.row === row)
      .length;
  };
  const last = { ...area, top: Math.max(top + 1, bottom - MOST_CLOSING + 1) };
  const formulas = [...formulasOf(prep, index, last)];
  if (formulas.length > 0) bottom = (closingRow(formulas, remarksIn(prep, index, last), area, name) ?? bottom + 1) - 1;
  while (bottom > top && totalsIn(bottom, bottom - 1) > 0) bottom--;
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

/** The first row that the totals under a list count, where they tell. One empty row may part them from it. */
const dataFrom = (prep: SessionState['prep'], index: number, list: Area): number | null =>
  totalledFrom(
    formulasOf(prep, index, { ...list, top: list.bottom + 1, bottom: list.bottom + 2 }),
    list,
    prep.book.sheets[index]?.name ?? '',
  );

/** What stands over a list's records may take so many lines. */
const MOST_TITLES = 4;

/** The first row of a block under the title that touches its headings: lines of one text, or one joined across the columns. */
function underTitle(session: SessionState, index: number, area: Area): number {
  const { prep } = session;
  const { top, bottom, left, right } = area;
  if (left === right) return top;
  const first = { ...area, bottom: Math.min(bottom, top + MOST_TITLES) };
  const remarks = remarksIn(prep, index, first);
  const joins = prep.reader.sheet(index)?.merges ?? [];
  let row = top;
  while (row < first.bottom && remarks.has(row)) row++;
  if (row === top || row + 1 >= bottom) return top;
  const isJoined = joins.some(one => one.top === row - 1 && one.right > one.left && meets(one, area));
  const heads = [...blockCells(prep, index, { ...area, top: row, bottom: row }).values()];
  const areWords = heads.every(cell => ['s', 'blank', 'date'].includes(kindOf(cell))) || areYears(heads);
  return isJoined || (areWords && guessHeadings(session, index, { ...area, top: row })) ? row : top;
}

/** A list from the last line of its headings on. A record that the total under it forgets is none of these. */
function lessTitles(session: SessionState, index: number, area: Area): Area {
  const { prep } = session;
  if (hasButtons(session, index, area)) return area;
  const list = { ...area, top: underTitle(session, index, area) };
  const heads = { ...list, bottom: (dataFrom(prep, index, list) ?? list.top) - 1 };
  const areWords = (): boolean =>
    [...blockCells(prep, index, heads).values()].every(cell => ['s', 'blank'].includes(kindOf(cell)));
  const isHigh = heads.bottom > list.top && heads.bottom - list.top < MOST_TITLES;
  return isHigh && areWords() ? { ...list, top: heads.bottom } : list;
}

/** What is sorted and sifted of the list round a cell. Of chosen cells the first row may be a record like any other. */
const withoutTotals = (session: SessionState, index: number, { area, table }: ListBlock): ListBlock => ({
  area: table ? listOf(table) : lessTitles(session, index, lessTotals(session, index, area)),
  table,
});

/** The same with the totals over and under it, for the tool that puts totals in and takes them away. */
export function totalledBlock(session: SessionState, index: number, chosen: Area): ListBlock {
  if (!isOneCell(chosen)) return { area: usedBlock(session, index, chosen), table: null };
  const { area, table } = listRound(session, index, { row: chosen.top, col: chosen.left });
  return { area: table ? area : { ...area, top: underTitle(session, index, area) }, table };
}

/** The block that a list tool works on: one cell stands for its list, and several for themselves. */
export function listBlock(session: SessionState, index: number, chosen: Area): ListBlock {
  const { top: row, left: col } = chosen;
  if (isOneCell(chosen)) return withoutTotals(session, index, listRound(session, index, { row, col }));
  const table = tableAt(session.prep, index, row, col);
  const area = usedBlock(session, index, chosen);
  const { left, right, top, bottom } = table?.area ?? area;
  const whole = table !== null && area.left === left && area.right === right && area.bottom >= bottom - table.totals;
  const from = whole && (area.top === top || (table.header && area.top === top + 1));
  return from && area.bottom <= bottom
    ? { area: { ...area, bottom: listOf(table).bottom }, table }
    : { area: lessTotals(session, index, area), table: null };
}

// ---- What moves whole rows ------------------------------------------------------------------------------------------------------

/** A question of the person's, asked before anything changes. The answer goes with the call, to the journal and to Redo. */
export type Question = {
  readonly ok: false;
  readonly ask: 'alone' | 'text-numbers' | 'replace';
  readonly why: string;
};

/** The lists that a block runs through, two at most. What is one row high, as a title is, has nothing to put in order. */
function listsUnder(session: SessionState, index: number, block: Area): readonly ListBlock[] {
  const lists: ListBlock[] = [];
  for (let { top } = block; top <= block.bottom && lists.length < 2; ) {
    const place = firstFilledIn(session.prep, index, { ...block, top });
    if (place === null) break;
    const list = listRound(session, index, place);
    if (list.area.bottom > list.area.top) lists.push(list);
    top = list.area.bottom + 1;
  }
  return lists;
}

/**
 * The same for a tool that reads cells and writes beside them: whole columns stand for the rows of the one list in them, which
 * may begin far down and end far above whatever else the sheet holds.
 */
export function readBlock(session: SessionState, index: number, chosen: Area): ListBlock {
  const block = listBlock(session, index, chosen);
  if (wholeKind(chosen) !== 'cols' || block.table) return block;
  const [list, other] = listsUnder(session, index, block.area);
  if (!list || other) return block;
  const { area, table } = withoutTotals(session, index, list);
  return { area: { ...block.area, top: area.top, bottom: area.bottom }, table };
}

/** Whether filled cells of the same list touch a block at its left or right. */
function isPart({ prep }: SessionState, index: number, { top, bottom, left, right }: Area, list: Area): boolean {
  const rows = { ...list, top, bottom, left: Math.min(list.left, left), right: Math.max(list.right, right) };
  const wide = regionOf(prep, index, { top, bottom, left, right }, rows);
  return wide.left < left || wide.right > right;
}

/**
 * The same for a tool that moves rows. Cells chosen in a table stand for the table; those that are part of another list would
 * leave what belongs to them behind, so the person is asked.
 */
export function rowsBlock(
  session: SessionState,
  index: number,
  chosen: Area,
  alone?: boolean,
): ({ readonly ok: true } & ListBlock) | Question | Refusal {
  const as = (list: ListBlock) => ({ ok: true, ...list }) as const;
  const block = listBlock(session, index, chosen);
  if (isOneCell(chosen) || block.table) return as(block);
  const { area } = block;
  const isColumns = wholeKind(chosen) === 'cols';
  const lists = listsUnder(session, index, area);
  const parted = lists.find(list => list.table === null && isPart(session, index, area, list.area));
  const [list] = lists;
  if (!list || !(isColumns || parted || list.table)) return as(block);
  if (lists.length > 1) {
    return isColumns || parted
      ? refused(`${areaText(area)} runs through more than one list. Choose a cell of the one that is meant.`)
      : as(block);
  }
  if (list.table) return isColumns || covers(list.area, area) ? as(withoutTotals(session, index, list)) : as(block);
  const whole = withoutTotals(session, index, list);
  const own = isColumns ? { ...area, top: whole.area.top, bottom: whole.area.bottom } : area;
  if (!parted || alone) return as({ area: own, table: null });
  if (alone === false) return as(whole);
  return {
    ok: false,
    ask: 'alone',
    why: `${areaText(own)} is part of the list ${areaText(whole.area)}. Changed alone, these cells would no longer stand beside what belongs to them.`,
  };
}

/** Why the rows of a list cannot be moved for the totals between them, or null. */
export function totalsBetween(session: SessionState, key: SheetKey, area: Area): string | null {
  const total = railOf(session).totalBetween(key, area);
  if (total === null) return null;
  const { row, own } = total;
  if (tableAt(session.prep, positionOf(session, key), area.top, area.left)) {
    return `Row ${row} is a total of other rows in this table, and would be put among them. Empty it first.`;
  }
  return own
    ? `Row ${row} is a total of rows in this list. Take the totals away first.`
    : `Row ${row} is a total of other rows in ${areaText(area)}, which would no longer be those it is for. Choose the rows of one group, without their total.`;
}

// ---- Headings -------------------------------------------------------------------------------------------------------------------

const kindOf = (cell: BlockCell | undefined): string =>
  !cell || cell.value.kind === 'blank' || cell.value.v === '' ? 'blank' : cell.date ? 'date' : cell.value.kind;

/** A font colour that says black is one that says nothing. */
const lookOf = (cell: BlockCell | undefined): string => cell?.look.replaceAll('"#000000"', 'null') ?? '';

function allCapitals(cells: readonly (BlockCell | undefined)[]): boolean {
  const texts = cells.flatMap(cell => (kindOf(cell) === 's' ? String(cell?.value.v) : []));
  return texts.length > 0 && texts.every(text => text === text.toUpperCase() && text !== text.toLowerCase());
}

/** Whether all numbers of a row are years that follow each other. */
function areYears(cells: readonly (BlockCell | undefined)[]): boolean {
  const years = cells.flatMap(cell => (kindOf(cell) === 'n' ? Number(cell?.value.v) : []));
  const follows = (year: number, at: number): boolean => at === 0 || Math.abs(year - years[at - 1]!) === 1;
  return years.length > 1 && years.every((year, at) => year >= 1900 && year <= 2100 && follows(year, at));
}

/**
 * Whether a block's first row is headings. Excel goes by what they are and how they look; dates and years over amounts, and a
 * first row that the total under the list leaves out, tell it too.
 */
function guessHeadings({ prep }: SessionState, index: number, area: Area): boolean {
  const { top, left, right, bottom } = area;
  if (top === bottom) return false;
  const cells = blockCells(prep, index, { ...area, bottom: top + 1 });
  const columns = Array.from({ length: right - left + 1 }, (_, at) => left + at);
  const rowOf = (row: number) => columns.map(col => cells.get(`${row}:${col}`));
  const [first, second] = [rowOf(top), rowOf(top + 1)];
  const hasWords = first.some(cell => kindOf(cell) === 's');
  const differs = first.some((cell, at) => {
    const below = second[at];
    const [kind, under] = [kindOf(cell), kindOf(below)];
    // A figure over nothing at all is a gap in the figures, and so is nothing over a figure where no words stand beside it.
    if ((!below && kind === 'n') || (!cell && under === 'n' && !hasWords)) return false;
    return (kind !== 'blank' && under !== 'blank' && kind !== under) || lookOf(cell) !== lookOf(below);
  });
  if (differs || [allCapitals, areYears].some(tells => tells(first) && !tells(second))) return true;
  return dataFrom(prep, index, area) === top + 1;
}

/** Whether sift buttons stand on a block's first row. */
const hasButtons = ({ prep }: SessionState, index: number, area: Area): boolean =>
  siftsOf(prep, index).some(sift => sift.area.top === area.top && meets({ ...sift.area, bottom: area.top }, area));

/** Whether the block's first row stays at the top: a table's heading row and one with sift buttons do whatever the guess says. */
export function hasHeadings(session: SessionState, index: number, { area, table }: ListBlock): boolean {
  if (table) return table.header && area.top === table.area.top;
  return hasButtons(session, index, area) || guessHeadings(session, index, area);
}

// ---- What the windows are told ----------------------------------------------------------------------------------------------------

const MOST_COLUMNS = 200;
const MOST_TEXTS = 10;

/** The cell as the editor would show a formula, else as it shows; a text as it is. */
export function cellText({ prep }: SessionState, index: number, { row, col }: CellPlace, cell?: BlockCell): string {
  const typed = editTextOf(prep, index, cellRef(row, col));
  if (typed.startsWith('=') && cell?.value.v !== typed) return typed;
  return cell?.value.kind === 's' ? cell.value.v : (cell?.shown ?? '');
}

function blockInfo(session: SessionState, index: number, range: string): BlockInfo | Refusal {
  const chosen = parseRange(range);
  if (chosen === null) return NOT_A_BLOCK;
  if (keyAt(session, index) === null) return NO_SHEET;
  return infoOf(session, index, listBlock(session, index, chosen));
}

/** The same for the windows of tools that move rows. */
function rowsInfo(
  session: SessionState,
  index: number,
  range: string,
  { alone }: Alone = {},
): RowsInfo | Question | Refusal {
  const chosen = parseRange(range);
  if (chosen === null) return NOT_A_BLOCK;
  if (keyAt(session, index) === null) return NO_SHEET;
  const block = rowsBlock(session, index, chosen, alone);
  return block.ok ? { ...infoOf(session, index, block), ...(alone ? { alone } : {}) } : block;
}

export function infoOf(session: SessionState, index: number, block: ListBlock): BlockInfo {
  const { area } = block;
  const { top, left, bottom, right } = area;
  const last = Math.min(right, left + MOST_COLUMNS - 1);
  const heads = blockCells(session.prep, index, { top, left, bottom: top, right: last });
  const lastText = Math.min(bottom, top + MOST_TEXTS - 1);
  const first = blockCells(session.prep, index, { top, left, bottom: lastText, right: left });
  return {
    ok: true,
    ...area,
    block: areaText(area),
    headings: hasHeadings(session, index, block),
    columns: Array.from({ length: last - left + 1 }, (_, at) => {
      const col = left + at;
      return { col, letter: colName(col), heading: heads.get(`${top}:${col}`)?.shown ?? '' };
    }),
    texts: Array.from({ length: lastText - top + 1 }, (_, at) =>
      cellText(session, index, { row: top + at, col: left }, first.get(`${top + at}:${left}`)),
    ),
  };
}

export const blockMembers = (session: SessionState) => ({
  blockInfo: (index: number, range: string) => blockInfo(session, index, range),
  rowsInfo: (index: number, range: string, answered?: Alone) => rowsInfo(session, index, range, answered),
});
