/**
 * Sift buttons, their menus, and what a column keeps in sight. Buttons and menus are read from the view; a change works out
 * the rows that meet it from the cells as they show, and hands the rail the whole sift.
 */

import type { SheetSift, SiftChoice, SiftMenuView } from '../../../bridge/types.ts';
import { lessTotalsRow } from '../../../xlsx/formula/tables.ts';
import { strictly } from '../../../xlsx/formula/textorder.ts';
import { Unsupported } from '../../../xlsx/formula/unsupported.ts';
import type { PlainCellValue } from '../../../xlsx/numbers/types.ts';
import type { SiftState } from '../../../xlsx/rail/features/siftedrows.ts';
import type { Rail } from '../../../xlsx/rail/index.ts';
import { areaText, holds, oneCell, sameArea } from '../../../xlsx/read/areas.ts';
import type { Area, CellPlace, PartsMap } from '../../../xlsx/read/types.ts';
import { OPERATORS } from '../../../xlsx/tools/sift.ts';
import { hiddenRows, isEmpty, type SiftCell, settle } from '../../../xlsx/tools/sifting.ts';
import { sortOrder } from '../../../xlsx/tools/sortorder.ts';
import type { SiftColumn } from '../../../xlsx/tools/types.ts';
import {
  type BlockCell,
  blockCells,
  colourOfDxf,
  dateTyped,
  drawnColumn,
  objectsShown,
  type PlacedSift,
  paintedCells,
  siftsOf,
} from '../../sheets/index.ts';
import { positionOf } from '../addresses.ts';
import { done, railOf, refused } from '../steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';
import { listBlock } from './blocks.ts';
import { readTyped } from './sorts.ts';

/**
 * One answer for a cell outside every sift and for one whose sift is off, shared by the menu and
 * the change.
 */
const NO_BUTTON = refused('There is no sift button here.');
const NO_HEADINGS = 'Sift buttons go on a block with a heading row and rows under it. Choose more than one row.';
/**
 * Used both as the refusal of a change and as the note in a menu, so a person reads the same words
 * before and after trying.
 */
const CANNOT = 'A column of this sift keeps something this app cannot work out yet. Change it in Excel.';

// ---- The cells of a sift ----------------------------------------------------------------------------------------------------

type ColumnRead = {
  /**
   * The position of the sheet, not its key. The column is the area under the heading, and the
   * cells are keyed by row number; a row without a cell may have no entry.
   */
  readonly index: number;
  readonly column: Area;
  readonly cells: ReadonlyMap<number, BlockCell>;
};

/**
 * The column that the last menu was made of, by the parts that it was read from: they are others after every change. What is
 * chosen there sifts by the same cells, and there may be half a million.
 */
const ofMenu = new WeakMap<PartsMap, ColumnRead>();

/** The cells of one column under the headings, by row; in the colours that show where those are asked for. */
function columnCells(
  session: SessionState,
  index: number,
  { top, left, bottom }: Area,
  colId: number,
  painted: boolean,
): ReadonlyMap<number, BlockCell> {
  // The heading row is left out by starting at top + 1. For a sift on A1:B7, column 1 is B2:B7.
  const { prep } = session;
  const column = { top: top + 1, left: left + colId, bottom, right: left + colId };
  // The menu reads its cells with their colours, so what it left here serves any choice, painted
  // or not. Sheet and area must both match, as one set of parts can be asked about many columns.
  const known = ofMenu.get(session.overlay.parts);
  if (known?.index === index && sameArea(known.column, column)) return known.cells;
  if (!painted) return drawnColumn(prep, index, column);
  // The keys start with the row number, and parsing stops at the first character that isn't a
  // digit, so the row is what is left.
  return new Map(Array.from(paintedCells(prep, index, column), ([key, cell]) => [Number.parseInt(key, 10), cell]));
}

const NO_CELLS: ReadonlyMap<number, SiftCell> = new Map();

type Worked = { readonly ok: true; readonly columns: readonly SiftColumn[]; readonly hidden: ReadonlySet<number> };

/** The sift with what it needs worked out, and the rows that do not meet it. Only the columns that sift are read. */
function worked(session: SessionState, index: number, area: Area, columns: readonly SiftColumn[]): Worked | Refusal {
  // A column read from a file names its colour through a format, so the colour has to be looked
  // up.
  const colours = (dxfId: number | null): string | null => colourOfDxf(session.prep, dxfId);
  // A column of kind "none" only hides its button. It is carried along so that it gets written
  // again, but it holds no row back.
  const sifting = columns.filter(({ kind }) => kind !== 'none');
  const colourless = sifting.some(one => one.kind === 'colour' && !one.rgb && colours(one.dxfId) === null);
  // The hidden rows come from all columns together, so a single one that can't be worked out
  // refuses the whole sift, before any cell is read.
  if (colourless || sifting.some(({ kind }) => kind === 'unknown')) return refused(CANNOT);
  const settled = columns.map(column => {
    if (column.kind === 'none') return { column, cells: NO_CELLS };
    const cells = columnCells(session, index, area, column.colId, column.kind === 'colour');
    // A column that nobody changed keeps what the file says of it. Its cells are read all the
    // same, because the rows still have to meet it.
    return { column: column.unchanged ? column : settle(column, cells.values()), cells };
  });
  // The rows run from under the heading to the last one of the sift: 2 to 7 for A1:B7.
  const hidden = hiddenRows(area.top + 1, area.bottom, settled, colours);
  return { ok: true, columns: settled.map(({ column }) => column), hidden };
}

// ---- Where a sift lies --------------------------------------------------------------------------------------------------------

/** A sheet's own sift reaches down over the records written right under it since, as in Excel; what totals them is none. */
function withNewRows(session: SessionState, index: number, area: Area): Area {
  // The block is looked for from the first heading cell, and only its bottom counts. The larger
  // bottom wins, so a sift to row 7 grows to 9 when two records follow, but doesn't shrink where
  // the list seems to end sooner.
  const list = listBlock(session, index, oneCell(area.top, area.left)).area;
  return { ...area, bottom: Math.max(area.bottom, list.bottom) };
}

/**
 * A target of null means the sheet's own sift, otherwise it is the part of a table. For a table,
 * area is the table's while now.area is the sift's; now is null where the table has no sift.
 */
type SiftAt = { readonly target: string | null; readonly now: SiftState | null; readonly area: Area };

/** The sift that a cell lies in: its table's, whatever that is, else the sheet's own where it is on. */
function siftAt(rail: Rail, key: SheetKey, { row, col }: CellPlace): SiftAt | null {
  const part = rail.sheetInfo(key)?.part ?? '';
  // The table comes first and is given even without a sift, so a cell in it never falls through to
  // the sheet's own. Callers therefore have to look at now and its off flag themselves.
  const table = rail.objectsNow().tableAt(key, row, col);
  if (table) return { target: table.part, now: rail.siftNow(part, table.part), area: table.area };
  const own = rail.siftNow(part, null);
  return own && !own.off && holds(own.area, row, col) ? { target: null, now: own, area: own.area } : null;
}

// ---- Changing one ---------------------------------------------------------------------------------------------------------------

type SiftAnswer = SessionAnswer<{ readonly sifted: true; readonly hidden: number }>;

/**
 * The common end of choosing and clearing. Callers have made sure that there is a sift and that it
 * is on, which is what the cast below relies on. The columns given are the whole sift, not an
 * addition to it.
 */
function applySift(
  session: SessionState,
  key: SheetKey,
  { target, now }: SiftAt,
  columns: readonly SiftColumn[],
): SiftAnswer {
  const index = positionOf(session, key);
  const own = now?.area as Area;
  // Only the sheet's own sift reaches down over new records. That of a table keeps the area it
  // has.
  const area = target === null ? withNewRows(session, index, own) : own;
  let found: Worked | Refusal;
  try {
    found = worked(session, index, area, columns);
  } catch (fault) {
    // Letters whose order isn't known, for one, end up here. The rail has been handed nothing yet,
    // so the refusal leaves the sheet as it was; any other fault goes on up.
    if (fault instanceof Unsupported) return refused(`This list cannot be sifted so yet: it means ${fault.message}.`);
    throw fault;
  }
  if (!found.ok) return found;
  const { columns: settled, hidden } = found;
  // The settled columns go along, not the ones passed in, so that what is written agrees with the
  // rows that are hidden.
  const answer = railOf(session).sift(key, { target, area, columns: settled, hidden });
  if (!answer.ok) return refused(answer.why);
  return done(session, { sifted: true as const, hidden: answer.hidden, relayout: true });
}

/**
 * One call that switches: a sift that is on goes off, otherwise one is put on. In a table the top
 * left chosen cell decides, and the rest of the choice doesn't count.
 */
function buttons(
  session: SessionState,
  key: SheetKey,
  chosen: Area,
): SessionAnswer<{ readonly buttons: boolean; readonly area?: string }> {
  const index = positionOf(session, key);
  const rail = railOf(session);
  const locked = rail.lockStops(key, 'sift-buttons', null);
  if (locked) return refused(locked);
  const part = rail.sheetInfo(key)?.part ?? '';
  // No columns are passed, as buttons alone hold no row back.
  const put = (target: string | null, area: Area, off: boolean, extra = {}) => {
    const answer = rail.sift(key, { target, area, off });
    return answer.ok ? done(session, { buttons: !off, relayout: true, ...extra }) : refused(answer.why);
  };
  const table = objectsShown(session.prep).tableAt(index, chosen.top, chosen.left);
  if (table?.headerRows === 0) return refused('This table shows no heading row, and sift buttons stand in one.');
  if (table) {
    const now = rail.siftNow(part, table.part);
    // The totals row is left out when buttons are put on, so totals can't be sifted away: a table
    // on A1:B7 with totals gets A1:B6. Taking them off uses the area that the sift has.
    return now && !now.off ? put(table.part, now.area, true) : put(table.part, lessTotalsRow(table), false);
  }
  const own = rail.siftNow(part, null);
  // A sheet has one sift of its own, so this comes before the chosen cells are looked at. New
  // buttons elsewhere need a second call.
  if (own && !own.off) return put(null, own.area, true);
  if (session.prep.book.sheets[index]?.type !== 'worksheet') return refused('This sheet has no cells to sift.');
  const { area } = listBlock(session, index, chosen);
  // A single row would be a heading with nothing under it to sift.
  if (area.top === area.bottom) return refused(NO_HEADINGS);
  // The area is told because it may be larger than what was chosen: B3 alone can become A1:B7.
  return put(null, area, false, { area: areaText(area) });
}

/**
 * The kinds a person can choose. "none" and "unknown" also occur in columns but aren't among them,
 * so they are refused as choices.
 */
const KINDS: ReadonlySet<string> = new Set(['values', 'custom', 'top', 'average', 'colour']);

/** Why what a column is to keep cannot be kept, or null. */
function choiceProblem(choice: SiftChoice): string | null {
  if (!KINDS.has(choice.kind)) return 'That is not a way of sifting.';
  if (choice.kind === 'custom') {
    // The type promises a list, but a choice can arrive in another shape, so this is checked
    // before the conditions are walked through. An empty list passes the operator check and is
    // caught by the count.
    const { conditions } = choice;
    const known =
      Array.isArray(conditions) && conditions.every(({ op }) => (OPERATORS as readonly string[]).includes(op));
    return known && (conditions.length === 1 || conditions.length === 2)
      ? null
      : 'A condition compares with one or two things.';
  }
  // Eight hexadecimal digits, such as FF00FF00. Small letters pass here and are made capitals when
  // the column is built.
  if (choice.kind === 'colour') return /^[\da-f]{8}$/i.test(choice.rgb) ? null : 'That is not a way of sifting.';
  if (choice.kind !== 'top') return null;
  const { percent, val } = choice;
  // Whole numbers only, so 10.5 is refused. The upper end is 100 for a share and 500 for a count.
  const inside = Number.isInteger(val) && val >= 1 && val <= (percent ? 100 : 500);
  return inside ? null : percent ? 'Keep between 1 and 100 per cent.' : 'Keep between 1 and 500 of them.';
}

/**
 * Expects a choice that choiceProblem has passed. The xml is null because the column is made here
 * and not read, and each value is forced to its type, since the choice may hold others at run
 * time.
 */
function columnOf(colId: number, choice: SiftChoice): SiftColumn {
  const made = { colId, xml: null } as const;
  switch (choice.kind) {
    case 'values': {
      const { values = [], dates = [], blank } = choice;
      return { ...made, kind: 'values', values: values.map(String), dates, blank: Boolean(blank) };
    }
    case 'custom': {
      const conditions = choice.conditions.map(({ op, val }) => ({
        op: op as (typeof OPERATORS)[number],
        val: String(val),
      }));
      return { ...made, kind: 'custom', and: Boolean(choice.and), conditions };
    }
    case 'top':
      // The boundary value is left null here, as for the average below, and the column goes
      // through settle with its cells before it is written.
      return {
        ...made,
        kind: 'top',
        top: Boolean(choice.top),
        percent: Boolean(choice.percent),
        val: choice.val,
        filterVal: null,
      };
    case 'average':
      return { ...made, kind: 'average', above: Boolean(choice.above), val: null };
    case 'colour':
      return { ...made, kind: 'colour', font: Boolean(choice.font), dxfId: null, rgb: choice.rgb.toUpperCase() };
  }
}

/**
 * A column with what its cells are compared with as the file keeps it: a date, an amount or a percentage typed for a column
 * of such is its number. A column of words is compared with what was typed.
 */
function asKept(session: SessionState, index: number, area: Area, column: SiftColumn): SiftColumn {
  // Only comparisons can hold something typed; the other kinds pass straight through.
  if (column.kind !== 'custom') return column;
  const conditions = column.conditions.map(condition => {
    const typed = readTyped(session, condition.val);
    const number = typed.why === undefined && typed.kind === 'n' ? typed.v : null;
    // Fifteen digits drop the noise of binary fractions, so 0.30000000000000004 becomes 0.3. Going
    // through Number again takes off the zeros that toPrecision adds, which makes 1000 plain
    // "1000".
    return number === null ? condition : { ...condition, val: String(Number(number.toPrecision(15))) };
  });
  // If no condition reads differently as a number, the column needn't be looked at, which saves
  // reading what may be a long one.
  if (conditions.every(({ val }, at) => val === column.conditions[at]?.val)) return column;
  // What the column mostly holds decides. "9/18/2018" becomes 43361 over dates, but "1/2" stays as
  // typed over codes, where a number would match nothing.
  const { kind } = valuesIn([...columnCells(session, index, area, column.colId, false).values()]);
  return kind === 'text' ? column : { ...column, conditions };
}

/**
 * The checks run from the sheet to the choice: lock, button, then what is asked for. A choice of
 * null lifts the sift from this column and leaves the others.
 */
function siftColumn(session: SessionState, key: SheetKey, cell: CellPlace, choice: SiftChoice | null): SiftAnswer {
  const rail = railOf(session);
  const locked = rail.lockStops(key, 'sift-use', null);
  if (locked) return refused(locked);
  const found = siftAt(rail, key, cell);
  if (!found?.now || found.now.off) return NO_BUTTON;
  const problem = choice && choiceProblem(choice);
  if (problem) return refused(problem);
  // Counted from the left edge of the sift, so column B is 0 in a sift on B1:C7.
  const colId = cell.col - found.now.area.left;
  // The column's earlier choice is dropped before the new one is added, so no column stands twice.
  const others = found.now.columns.filter(column => column.colId !== colId);
  const index = positionOf(session, key);
  const columns = choice ? [...others, asKept(session, index, found.area, columnOf(colId, choice))] : others;
  // The columns go on in the order of their numbers. Sorting in place is harmless, as both arrays
  // were made just above and the sift of the rail isn't touched.
  return applySift(
    session,
    key,
    found,
    columns.sort((a, b) => a.colId - b.colId),
  );
}

function siftClear(session: SessionState, key: SheetKey, cell: CellPlace): SiftAnswer {
  const rail = railOf(session);
  const locked = rail.lockStops(key, 'sift-use', null);
  if (locked) return refused(locked);
  const here = siftAt(rail, key, cell);
  const own = rail.siftNow(rail.sheetInfo(key)?.part ?? '', null);
  // A cell that lies in no sift clears the sheet's own, so a person needn't stand in the list. In
  // a table it is the table's sift or nothing.
  const found = here ?? (own && { target: null, now: own, area: own.area });
  if (!found?.now || found.now.off || sifted(found.now.columns).length === 0) return refused('Nothing here is sifted.');
  // A column whose button is hidden keeps it so.
  const hidden = found.now.columns.filter(({ kind }) => kind === 'none');
  // With only such columns left, nothing is read or compared. That is why clearing also works on a
  // sift that can't be worked out.
  return applySift(session, key, found, hidden);
}

// ---- The menu ---------------------------------------------------------------------------------------------------------------------

/** The sift of the view that a cell lies in. */
function shownSift({ prep }: SessionState, index: number, { row, col }: CellPlace): PlacedSift | null {
  // The same rule as in siftAt, read from the view: a cell in a table belongs to that table, and
  // without a sift there it has no button.
  const table = objectsShown(prep).tableAt(index, row, col);
  const all = siftsOf(prep, index);
  if (table) return all.find(({ target }) => target === table.part) ?? null;
  return all.find(({ target, area }) => target === null && holds(area, row, col)) ?? null;
}

/**
 * The value that an item is sorted by. It stays in this module and is taken off before the menu is
 * handed out.
 */
type Item = SiftMenuView['items'][number] & { readonly by: PlainCellValue };

/**
 * Black is the usual colour of text, so it isn't offered as one to sift by.
 */
const BLACK = 'FF000000';

/** What a column holds, each value once. */
function valuesIn(cells: readonly (BlockCell | undefined)[]) {
  // A map keeps the order in which values are met, so the first spelling is the one shown, and
  // inOrder can fall back on that order.
  const items = new Map<string, Item>();
  const fills = new Set<string>();
  const fonts = new Set<string>();
  const counts = { dates: 0, numbers: 0, text: 0 };
  let blanks = false;
  for (const cell of cells) {
    // Colours are gathered before the blank check, so an empty cell with a fill still offers it.
    if (cell?.fill) fills.add(cell.fill);
    if (cell?.font && cell.font !== BLACK) fonts.add(cell.font);
    if (!cell || isEmpty(cell)) {
      blanks = true;
      continue;
    }
    const { value, shown: text, date } = cell;
    // Every filled cell counts, repeats too, since this decides what the column mostly holds. What
    // is neither a date nor a number counts as text.
    counts[date ? 'dates' : value.kind === 'n' ? 'numbers' : 'text']++;
    // Dates are told apart by day, so two times on one day make one item. The prefix keeps a date
    // from meeting a text that reads the same.
    const key = date ? `d:${date.y}-${date.m}-${date.d}` : `t:${strictly(text)}`;
    if (items.has(key)) continue;
    // The time is cut off, so 43361.5 sorts as 43361 and the place of a day doesn't depend on
    // which time was met first.
    const by: PlainCellValue = date && value.kind === 'n' ? { kind: 'n', v: Math.floor(value.v) } : value;
    items.set(key, { text, ...(date ? { date } : {}), by });
  }
  const { dates, numbers, text } = counts;
  // On a tie dates win, then numbers: two dates and two numbers make "dates". A column with
  // nothing in it comes out as "numbers".
  const mostly = dates > 0 && dates >= numbers && dates >= text ? 'dates' : numbers >= text ? 'numbers' : 'text';
  return { items: inOrder([...items.values()]), blanks, fills: [...fills], fonts: [...fonts], kind: mostly } as const;
}

/** In the order of a sort; as they were met, where that cannot be worked out for their letters. */
function inOrder(items: readonly Item[]): SiftMenuView['items'] {
  // The order as met stands ready beforehand. If sorting fails on unknown letters it simply
  // remains, so the menu still opens.
  let order: readonly number[] = items.map((_, at) => at);
  try {
    order = sortOrder(
      items.map(({ by }) => [by]),
      [{ descending: false }],
    );
  } catch (fault) {
    if (!(fault instanceof Unsupported)) throw fault;
  }
  return order.map(at => {
    const { by: _, ...item } = items[at]!;
    return item;
  });
}

function currentOf({ prep }: SessionState, column: SiftColumn | undefined): SiftMenuView['current'] {
  if (!column || column.kind === 'none') return null;
  if (column.kind === 'colour') {
    // A colour that its format doesn't yield is reported as unknown, which siftMenu then turns
    // into the note on the other columns.
    const rgb = column.rgb ?? colourOfDxf(prep, column.dxfId);
    return rgb === null ? { kind: 'unknown' } : { kind: 'colour', font: column.font, rgb };
  }
  // The rest of the column is what the view takes as the choice; these three are for the writing
  // side.
  const { xml: _, colId: __, unchanged: ___, ...current } = column;
  return current;
}

/** The days that a column is compared with, as a person types them. */
function withDates({ prep }: SessionState, current: SiftMenuView['current']): SiftMenuView['current'] {
  if (current?.kind !== 'custom') return current;
  const conditions = current.conditions.map(({ op, val }) => {
    // Only plain numbers without a sign are tried as days, so 43361 can become 9/18/2018. Words,
    // and numbers that give no date, stay as they are kept.
    const number = /^\d+(?:\.\d+)?$/.test(val) ? Number(val) : null;
    return { op, val: (number === null ? null : dateTyped(prep, number)) ?? val };
  });
  return { ...current, conditions };
}

/**
 * The numbers of the columns that hold rows back. One that merely hides its button is left out, so
 * an empty list means that nothing is sifted.
 */
const sifted = (columns: readonly SiftColumn[]): readonly number[] =>
  columns.flatMap(({ kind, colId }) => (kind === 'none' ? [] : colId));

function siftMenu(session: SessionState, key: SheetKey, place: CellPlace): SiftMenuView | Refusal {
  const index = positionOf(session, key);
  const found = shownSift(session, index, place);
  if (found === null) return NO_BUTTON;
  const { target, columns } = found;
  // Grown just as applySift does it, so the menu lists the records that a choice would then be
  // tried on.
  const area = target === null ? withNewRows(session, index, found.area) : found.area;
  const colId = place.col - area.left;
  // Read with colours, both for the lists of fills and fonts and so that a colour chosen next can
  // use the same cells.
  const cells = columnCells(session, index, area, colId, true);
  // Has to be the same rectangle that columnCells works out, or the kept cells would never be
  // found again.
  const column = { top: area.top + 1, left: place.col, bottom: area.bottom, right: place.col };
  ofMenu.set(session.overlay.parts, { index, column, cells });
  // One entry for each row under the heading, so rows without a cell come out as undefined and are
  // counted as blanks. A sift on A1:B7 gives six.
  const rows = Array.from({ length: area.bottom - area.top }, (_, at) => cells.get(area.top + 1 + at));
  const heading = blockCells(session.prep, index, { ...area, bottom: area.top, left: place.col, right: place.col });
  // Only the other columns matter here. This column's own sift, even an unknown one, would be
  // replaced by the new choice.
  const others = columns.filter(column => column.colId !== colId);
  const unknown = others.some(column => currentOf(session, column)?.kind === 'unknown');
  const values = valuesIn(rows);
  const current = currentOf(
    session,
    columns.find(column => column.colId === colId),
  );
  // The days are put back as typed only in a column of dates. In one of amounts, 1000 stays 1000.
  return {
    ok: true,
    target,
    area: areaText(area),
    colId,
    heading: heading.get(`${area.top}:${place.col}`)?.shown ?? '',
    ...values,
    current: values.kind === 'dates' ? withDates(session, current) : current,
    sifted: sifted(columns),
    cannot: unknown ? CANNOT : null,
  };
}

export const siftMembers = {
  siftButtons: buttons,
  siftColumn,
  siftClear,
  siftMenu,
  // Read from the view for the whole sheet, its tables included. The numbers in sifted count from
  // the left edge of each area.
  siftsOn: (session: SessionState, key: SheetKey): readonly SheetSift[] =>
    siftsOf(session.prep, positionOf(session, key)).map(({ area, target, columns }) => ({
      area,
      target,
      sifted: sifted(columns),
    })),
};
