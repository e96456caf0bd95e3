/**
 * The list that a tool works on, by one rule for all of them: a table, what lies under sift buttons, or the filled cells
 * round the chosen one, each without its title and the totals that stand over or under it; and whether its first row is
 * headings, as Excel guesses it.
 */
import type { Alone, BlockInfo, RowsInfo } from '../../../bridge/types.ts';
import { lessTotalsRow } from '../../../xlsx/formula/tables.ts';
import type { TableRecord } from '../../../xlsx/formula/types.ts';
import { wholeKind } from '../../../xlsx/rail/areas.ts';
import {
  areaText,
  blockAround,
  covers,
  EVERY_CELL,
  holds,
  isOneCell,
  meets,
  oneCell,
} from '../../../xlsx/read/areas.ts';
import type { Area, CellPlace } from '../../../xlsx/read/types.ts';
import { colName, MAX_COL } from '../../../xlsx/read/view.ts';
import { tellOfList } from '../../../xlsx/tools/totalrows.ts';
import {
  type BlockCell,
  blockCells,
  editTextOf,
  firstFilledIn,
  formulasOf,
  jumpFrom,
  objectsShown,
  regionOf,
  siftsOf,
  withRowsUnder,
} from '../../sheets/index.ts';
import { keyAt, positionOf } from '../addresses.ts';
import { asUsed } from '../copies.ts';
import { railOf, refused } from '../steps.ts';
import type { Refusal, SessionState, SheetKey } from '../types.ts';
import { withBesideButtons } from './besidebuttons.ts';
import {
  dataFrom,
  guessHeadings,
  hasAmount,
  hasButtons,
  headsOf,
  isRecord,
  isTitle,
  kindOf,
  lessTitles,
  remarksIn,
  underTitle,
} from './headings.ts';
import { lessTotals } from './listtotals.ts';

/** Whole rows and columns chosen mean as far as the sheet is used. */
export function usedBlock(session: SessionState, key: SheetKey, area: Area): Area {
  const whole = wholeKind(area);
  if (whole === null) return area;
  const rows = whole === 'rows' ? area : asUsed(session, area, 'cols', key);
  return whole === 'cols' ? rows : asUsed(session, rows, 'rows', key);
}

// ---- The list round a cell ------------------------------------------------------------------------------------------------------

type ListBlock = {
  readonly area: Area;
  /** The table that it is all of, or all of under the headings. */
  readonly table: TableRecord | null;
  /** Rows chosen from under the headings of their list. */
  readonly isUnder?: boolean;
};

/** What lies under the sheet's own sift buttons, with the rows written under it since. */
function siftedList({ prep }: SessionState, index: number): Area | null {
  const sift = siftsOf(prep, index).find(({ target }) => target === null);
  return sift ? withRowsUnder(prep, index, sift.area) : null;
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

/**
 * The filled cells round one. What touches them and is a list of its own is none of theirs, nor is the empty row under them
 * that a cell was chosen in.
 */
function filledRound(session: SessionState, index: number, cell: Area, others: readonly Area[]): Area {
  for (let room = EVERY_CELL; ; ) {
    const found = regionOf(session.prep, index, cell, room);
    const other = others.find(one => meets(one, found));
    if (other === undefined) {
      const isUnder = found.top < cell.top && firstFilledIn(session.prep, index, { ...found, top: cell.top }) === null;
      return isUnder ? { ...found, bottom: cell.top - 1 } : found;
    }
    room = roomBeside(session, index, cell, room, other);
  }
}

/** The list that a cell stands in, with the totals round it. */
function listRound(session: SessionState, index: number, { row, col }: CellPlace): ListBlock {
  const objects = objectsShown(session.prep);
  const table = objects.tableAt(index, row, col);
  if (table) return { area: table.area, table };
  const sifted = siftedList(session, index);
  if (sifted && holds(sifted, row, col)) return { area: sifted, table: null };
  const others = [...objects.tablesOn(index).map(({ area }) => area), ...(sifted ? [sifted] : [])];
  const cell = oneCell(row, col);
  return { area: filledRound(session, index, cell, others), table: null };
}

/** What is sorted and sifted of the list round a cell. Of chosen cells the first row may be a record like any other. */
const withoutTotals = (session: SessionState, index: number, { area, table }: ListBlock): ListBlock => ({
  area: table ? lessTotalsRow(table) : lessTitles(session, index, lessTotals(session, index, area)),
  table,
});

/** The list under sift buttons with the columns written beside these since, where a cell stands in it. */
function besideRound(session: SessionState, index: number, { row, col }: CellPlace): ListBlock | null {
  const sifted = siftedList(session, index);
  if (sifted === null || row < sifted.top || row > sifted.bottom) return null;
  const { area } = withBesideButtons(session, index, sifted);
  return holds(area, row, col) ? { area, table: null } : null;
}

/** The list that a tool reads every column of. */
export function wholeBlock(session: SessionState, index: number, chosen: Area): ListBlock {
  const list = isOneCell(chosen) ? besideRound(session, index, { row: chosen.top, col: chosen.left }) : null;
  return list ? withoutTotals(session, index, list) : listBlock(session, index, chosen);
}

/** The list round a cell with the totals over and under it, for the tool that puts totals in and takes them away. */
export function totalledBlock(session: SessionState, index: number, chosen: Area): ListBlock {
  if (!isOneCell(chosen)) return { area: usedBlock(session, keyAt(session, index)!, chosen), table: null };
  const cell = { row: chosen.top, col: chosen.left };
  const { area, table } = besideRound(session, index, cell) ?? listRound(session, index, cell);
  return { area: table ? area : { ...area, top: underTitle(session, index, area) }, table };
}

/** The block that a list tool works on: one cell stands for its list, and several for themselves. */
export function listBlock(session: SessionState, index: number, chosen: Area): ListBlock {
  const { top: row, left: col } = chosen;
  if (isOneCell(chosen)) return withoutTotals(session, index, listRound(session, index, { row, col }));
  const table = objectsShown(session.prep).tableAt(index, row, col);
  const area = usedBlock(session, keyAt(session, index)!, chosen);
  const { left, right, top, bottom } = table?.area ?? area;
  const whole =
    table !== null && area.left === left && area.right === right && area.bottom >= bottom - table.totalsRows;
  const from = whole && (area.top === top || (table.headerRows > 0 && area.top === top + 1));
  return from && area.bottom <= bottom
    ? { area: { ...area, bottom: lessTotalsRow(table).bottom }, table }
    : { area: lessTotals(session, index, area), table: null };
}

// ---- What moves whole rows ------------------------------------------------------------------------------------------------------

/** A question of the person's, asked before anything changes. The answer goes with the call, to the journal. */
export type Question = {
  readonly ok: false;
  readonly ask: 'alone' | 'text-numbers' | 'replace';
  readonly why: string;
  /** What may be one list or several: the same answer holds for all of it. */
  readonly list?: string;
};

/**
 * The lists that a block runs through, two at most. What is one row high has nothing to put in order, and neither a title of
 * several lines nor the totals under a list, each an empty row away from it, are a list of their own.
 */
function listsUnder(session: SessionState, index: number, block: Area): readonly ListBlock[] {
  const lists: ListBlock[] = [];
  for (let { top } = block; top <= block.bottom && lists.length < 2; ) {
    const place = firstFilledIn(session.prep, index, { ...block, top });
    if (place === null) break;
    const list = listRound(session, index, place);
    const { area } = list;
    const over = lists.at(-1);
    if (over && isTitle(session, index, over.area) && area.right > area.left) lists.pop();
    const isTotals = over?.area.bottom === area.top - 2 && dataFrom(session, index, over.area) !== null;
    if (area.bottom > area.top && !isTotals) lists.push(list);
    top = area.bottom + 1;
  }
  return lists;
}

/**
 * The block for a tool that reads cells and writes beside them: whole columns stand for the rows of the one list in them, which
 * may begin far down and end far above whatever else the sheet holds.
 */
export function readBlock(session: SessionState, index: number, chosen: Area): ListBlock {
  const block = wholeBlock(session, index, chosen);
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

/** So many records tell whether a block holds more than formulas of its own rows. */
const RECORDS_READ = 20;

/**
 * What stands in the very rows of a list, an empty column away and under other headings: it may be the rest of the records.
 * Formulas alone work out their row anew wherever it goes, and a table of the list's totals has no rows in common with it.
 */
function apartFrom(session: SessionState, index: number, list: Area, whole: Area, col: number): Area | null {
  const { top, bottom } = list;
  if (col < 1 || col > MAX_COL || bottom < top + 2) return null;
  const { area, table } = listRound(session, index, { row: top, col });
  if (table || area.top !== top || area.bottom !== bottom || meets(area, list)) return null;
  const heads = [list, area].flatMap(one => headsOf(session, index, one) ?? null);
  if (heads.includes(null) || new Set(heads).size < heads.length) return null;
  const records = { ...area, top: top + 1, bottom: Math.min(bottom, top + RECORDS_READ) };
  const filled = [...blockCells(session.prep, index, records).values()].filter(cell => kindOf(cell) !== 'blank');
  const formulas = formulasOf(session.prep, index, records);
  const sheet = session.prep.book.sheets[index]?.name ?? '';
  return filled.length > formulas.length && !tellOfList(formulas, whole, sheet) ? area : null;
}

/** A list with all that stands so at its left and right. */
function withApart(session: SessionState, index: number, { area, table }: ListBlock): ListBlock {
  if (table) return { area, table };
  if (hasButtons(session, index, area)) {
    const beside = withBesideButtons(session, index, area);
    return { area: beside.wouldPart ? beside.area : area, table };
  }
  let whole = area;
  for (const [side, away] of [
    ['left', -2],
    ['right', 2],
  ] as const) {
    for (let one: Area | null = area; one; one = apartFrom(session, index, one, whole, one[side] + away)) {
      whole = blockAround(whole, one);
    }
  }
  return { area: whole, table };
}

/** A chosen block without the title and the headings over the last line of these, which is at `top`. */
function lessHeads(session: SessionState, index: number, area: Area, list: Area, top: number): Area {
  if (area.top >= top || area.bottom <= top) return area;
  const over = { ...area, bottom: list.top - 1 };
  const filled = new Set([...blockCells(session.prep, index, over).keys()].map(place => Number.parseInt(place, 10)));
  return filled.size === remarksIn(session, index, over).size ? { ...area, top } : area;
}

/**
 * The block for a tool that moves rows. Cells chosen in a table stand for the table; those that are part of another list would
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
  if (block.table) return as(block);
  if (isOneCell(chosen)) {
    const cell = { row: chosen.top, col: chosen.left };
    const round = listRound(session, index, cell);
    const beside = hasButtons(session, index, round.area) ? null : besideRound(session, index, cell);
    const wide = beside ?? withApart(session, index, round);
    if (alone || covers(round.area, wide.area)) return as(block);
    if (alone === false) return as(withoutTotals(session, index, wide));
    const why = `${areaText(round.area)} may be part of the list ${areaText(wide.area)}. Changed alone, these cells would no longer stand beside what belongs to them.`;
    return { ok: false, ask: 'alone', why, list: areaText(wide.area) };
  }
  const { area } = block;
  const isColumns = wholeKind(chosen) === 'cols';
  const lists = listsUnder(session, index, area);
  const reach = (list: ListBlock): Area =>
    hasButtons(session, index, list.area) ? withApart(session, index, list).area : list.area;
  const parted = lists.find(list => list.table === null && isPart(session, index, area, reach(list)));
  const [list] = lists;
  if (!list) return as(block);
  if (lists.length > 1) {
    return isColumns || parted
      ? refused(`${areaText(area)} runs through more than one list. Choose a cell of the one that is meant.`)
      : as(block);
  }
  if (list.table) return isColumns || covers(list.area, area) ? as(withoutTotals(session, index, list)) : as(block);
  const whole = withoutTotals(session, index, parted ? withApart(session, index, list) : list);
  const { top, bottom } = whole.area;
  const own = isColumns ? { ...area, top, bottom } : lessHeads(session, index, area, list.area, top);
  if (!parted || alone) return as({ area: own, table: null, isUnder: own.top > top });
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
  if (objectsShown(session.prep).tableAt(positionOf(session, key), area.top, area.left)) {
    return `Row ${row} is a total of other rows in this table, and would be put among them. Empty it first.`;
  }
  return own
    ? `Row ${row} is a total of rows in this list. Take the totals away first.`
    : `Row ${row} is a total of other rows in ${areaText(area)}, which would no longer be those it is for. Choose the rows of one group, without their total.`;
}

// ---- Headings -------------------------------------------------------------------------------------------------------------------

/** Whether the block's first row stays at the top: a table's heading row and one with sift buttons do whatever the guess says. */
export function hasHeadings(session: SessionState, index: number, { area, table, isUnder }: ListBlock): boolean {
  if (table) return table.headerRows > 0 && area.top === table.area.top;
  if (isUnder && isRecord(session, index, area)) return false;
  return hasButtons(session, index, area) || guessHeadings(session, index, area);
}

/** As `hasHeadings`, for a tool that adds up what stands under them: a row with an amount, however it looks, is counted. */
export const hasHeadsOverAmounts = (session: SessionState, index: number, block: ListBlock): boolean =>
  hasHeadings(session, index, block) && !beginsWithAmount(session, index, block);

/** Whether the first row has an amount, and nothing but its look could say that it is headings. */
export const beginsWithAmount = (session: SessionState, index: number, { area, table }: ListBlock): boolean =>
  table === null && !hasButtons(session, index, area) && hasAmount(session, index, area);

// ---- What the windows are told ----------------------------------------------------------------------------------------------------

const MOST_COLUMNS = 200;

/** The cell as the editor would show a formula, else as it shows; a text as it is. */
export function cellText({ prep }: SessionState, index: number, place: CellPlace, cell?: BlockCell): string {
  const typed = editTextOf(prep, index, place);
  if (typed.startsWith('=') && cell?.value.v !== typed) return typed;
  return cell?.value.kind === 's' ? cell.value.v : (cell?.shown ?? '');
}

function blockInfo(session: SessionState, key: SheetKey, chosen: Area): BlockInfo | Refusal {
  const index = positionOf(session, key);
  return infoOf(session, index, listBlock(session, index, chosen));
}

/** What the window of a tool that moves rows is told. */
function rowsInfo(
  session: SessionState,
  key: SheetKey,
  chosen: Area,
  { alone }: Alone = {},
): RowsInfo | Question | Refusal {
  const index = positionOf(session, key);
  const block = rowsBlock(session, index, chosen, alone);
  if (!block.ok) return block;
  // A person may sort by what was worked out beside the buttons since, and it goes where its records go.
  const isRound = isOneCell(chosen) && !alone && block.table === null && hasButtons(session, index, block.area);
  const { area } = isRound ? withBesideButtons(session, index, block.area) : block;
  return { ...infoOf(session, index, { ...block, area }), ...(alone ? { alone } : {}) };
}

export function infoOf(session: SessionState, index: number, block: ListBlock): BlockInfo {
  const { area } = block;
  const { top, left, right } = area;
  const last = Math.min(right, left + MOST_COLUMNS - 1);
  const heads = blockCells(session.prep, index, { top, left, bottom: top, right: last });
  return {
    ok: true,
    ...area,
    block: areaText(area),
    headings: hasHeadings(session, index, block),
    columns: Array.from({ length: last - left + 1 }, (_, at) => {
      const col = left + at;
      return { col, letter: colName(col), heading: heads.get(`${top}:${col}`)?.shown ?? '' };
    }),
  };
}

/**
 * The last row that a block is filled down to which holds something under it already: where the column beside it ends, and
 * never over the totals of their list. Null where nothing stands beside.
 */
function fillsTo(session: SessionState, key: SheetKey, area: Area): number | null {
  const index = positionOf(session, key);
  const { bottom, left, right } = area;
  const isFilled = (row: number, col: number): boolean =>
    col >= 1 && firstFilledIn(session.prep, index, oneCell(row, col)) !== null;
  const beside = [left - 1, right + 1].find(col => isFilled(bottom, col) && isFilled(bottom + 1, col));
  const end = beside === undefined ? null : jumpFrom(session.prep, index, bottom, beside, 'down');
  const list = listBlock(session, index, oneCell(bottom, left)).area;
  const last = Math.min(end?.row ?? bottom, list.bottom);
  return last > bottom ? last : null;
}

export const blockMembers = { fillsTo, blockInfo, rowsInfo };
