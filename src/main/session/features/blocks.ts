/**
 * The block that a tool works on: what is chosen, or the filled cells round one; and whether its first row is headings, as
 * Excel guesses it.
 */
import type { BlockInfo } from '../../../bridge/types.ts';
import { wholeKind } from '../../../xlsx/rail/areas.ts';
import type { LockedAct } from '../../../xlsx/rail/types.ts';
import { areaText } from '../../../xlsx/read/areas.ts';
import { parseRange } from '../../../xlsx/read/sheet.ts';
import type { Area, CellPlace } from '../../../xlsx/read/types.ts';
import { cellRef, colName } from '../../../xlsx/read/view.ts';
import { type BlockCell, blockCells, editTextOf, regionAround, type SheetTable, tableAt } from '../../sheets/index.ts';
import { asUsed } from '../copies.ts';
import { keyAt, NO_SHEET, NOT_A_BLOCK, railOf } from '../steps.ts';
import type { Refusal, SessionState } from '../types.ts';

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

type ListBlock = {
  readonly area: Area;
  /** The table that it is all of, or all of under the headings. */
  readonly table: SheetTable | null;
};

/** The block a list tool works on: one cell stands for its table, or else for the filled cells round it. */
export function listBlock(session: SessionState, index: number, chosen: Area): ListBlock {
  const { prep } = session;
  const table = tableAt(prep, index, chosen.top, chosen.left);
  if (isOneCell(chosen)) {
    const area = table ? listOf(table) : regionAround(prep, index, chosen.top, chosen.left);
    return { area, table };
  }
  const area = usedBlock(session, index, chosen);
  const { left, right, top, bottom } = table?.area ?? area;
  const whole = table !== null && area.left === left && area.right === right && area.bottom >= bottom - table.totals;
  const from = whole && (area.top === top || (table.header && area.top === top + 1));
  return from && area.bottom <= bottom
    ? { area: { ...area, bottom: listOf(table).bottom }, table }
    : { area, table: null };
}

// ---- Headings -------------------------------------------------------------------------------------------------------------------

const kindOf = (cell: BlockCell | undefined): string =>
  !cell || cell.value.kind === 'blank' || cell.value.v === '' ? 'blank' : cell.value.kind;

/** A font colour that says black is one that says nothing. */
const lookOf = (cell: BlockCell | undefined): string => cell?.look.replaceAll('"#000000"', 'null') ?? '';

function allCapitals(cells: readonly (BlockCell | undefined)[]): boolean {
  const texts = cells.flatMap(cell => (kindOf(cell) === 's' ? String(cell?.value.v) : []));
  return texts.length > 0 && texts.every(text => text === text.toUpperCase() && text !== text.toLowerCase());
}

/** Whether a block's first row is headings. */
function guessHeadings({ prep }: SessionState, index: number, area: Area): boolean {
  const { top, left, right, bottom } = area;
  if (top === bottom) return false;
  const cells = blockCells(prep, index, { ...area, bottom: top + 1 });
  const columns = Array.from({ length: right - left + 1 }, (_, at) => left + at);
  const rowOf = (row: number) => columns.map(col => cells.get(`${row}:${col}`));
  const [first, second] = [rowOf(top), rowOf(top + 1)];
  const differs = first.some((cell, at) => {
    const below = second[at];
    const [kind, under] = [kindOf(cell), kindOf(below)];
    return (kind !== 'blank' && under !== 'blank' && kind !== under) || lookOf(cell) !== lookOf(below);
  });
  return differs || (allCapitals(first) && !allCapitals(second));
}

/** Whether the block's first row stays at the top: a table's heading row is one whatever the guess says. */
export const hasHeadings = (session: SessionState, index: number, { area, table }: ListBlock): boolean =>
  table ? table.header && area.top === table.area.top : guessHeadings(session, index, area);

// ---- What the windows are told ----------------------------------------------------------------------------------------------------

const MOST_COLUMNS = 200;
const MOST_TEXTS = 10;

/** The cell as the editor would show a formula, else as it shows; a text as it is. */
export function cellText({ prep }: SessionState, index: number, { row, col }: CellPlace, cell?: BlockCell): string {
  const typed = editTextOf(prep, index, cellRef(row, col));
  if (typed.startsWith('=') && cell?.value.v !== typed) return typed;
  return cell?.value.kind === 's' ? cell.value.v : (cell?.shown ?? '');
}

export function blockInfo(session: SessionState, index: number, range: string): BlockInfo | Refusal {
  const chosen = parseRange(range);
  if (chosen === null) return NOT_A_BLOCK;
  if (keyAt(session, index) === null) return NO_SHEET;
  const block = listBlock(session, index, chosen);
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
});
