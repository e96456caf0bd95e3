/**
 * Summary tables (Excel's PivotTables): the list that one is made of, read for the window, and the table made on a sheet of
 * its own. What a list may not hold yet is refused by the cell that holds it.
 */
import { randomUUID } from 'node:crypto';
import { sheetRef } from '../../../bridge/cellref.ts';
import type { SummaryFields, SummaryRefusal } from '../../../bridge/types.ts';
import { meets, wholeKind } from '../../../xlsx/rail/areas.ts';
import type { SummaryNow } from '../../../xlsx/rail/features/renewedsummaries.ts';
import { olderBlocks } from '../../../xlsx/rail/frame.ts';
import { listOf } from '../../../xlsx/rail/words.ts';
import { areaText, holds, isOneCell, oneCell } from '../../../xlsx/read/areas.ts';
import type { Area, CellPlace } from '../../../xlsx/read/types.ts';
import { cellRef } from '../../../xlsx/read/view.ts';
import { fieldsOf, type ListCell } from '../../../xlsx/things/summary.ts';
import type { SummaryField, SummaryRequest } from '../../../xlsx/things/types.ts';
import { dateOrTime } from '../../../xlsx/tools/fill.ts';
import { newId } from '../../../xlsx/tools/threads.ts';
import { sameName } from '../../../xlsx/write/sheetnames.ts';
import { eachHeld, numberFormatOf, objectsShown } from '../../sheets/index.ts';
import type { Reading } from '../../slices.ts';
import { positionOf } from '../addresses.ts';
import { fromOutside } from '../calls.ts';
import { serialAt } from '../clock.ts';
import { authorOf } from '../notebox.ts';
import { done, railOf, refused } from '../steps.ts';
import type { Made, Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';
import { doneWithLabels } from '../widening.ts';
import { listBlock, wholeBlock } from './blocks.ts';

// ---- The list ---------------------------------------------------------------------------------------------------------------

/** The heading among them. */
const MOST_ROWS = 100_001;
const MOST_COLUMNS = 100;

const TOO_LARGE = 'A summary table of more than 100,000 rows or 100 columns is not built yet.';

const isTooLarge = ({ top, left, bottom, right }: Area): boolean =>
  bottom - top >= MOST_ROWS || right - left >= MOST_COLUMNS;

type List = {
  readonly ok: true;
  readonly key: SheetKey;
  readonly area: Area;
  readonly ref: string;
  readonly fields: readonly SummaryField[];
};

/** The last list read of each workbook: the table is made of the one that the window asked about, as long as nothing changed. */
const lastLists = new WeakMap<SessionState, { readonly ticks: number; readonly asked: string; readonly list: List }>();

function listAt(session: SessionState, key: SheetKey, chosen: Area): List | SummaryRefusal {
  const index = positionOf(session, key);
  if (wholeKind(chosen)) {
    return refused('A summary table of whole rows or columns is not built yet: choose the list itself.');
  }
  const { area } = isOneCell(chosen) ? wholeBlock(session, index, chosen) : { area: chosen };
  if (isTooLarge(area)) return refused(TOO_LARGE);
  const ref = areaText(area);
  const { ticks } = railOf(session).state;
  const asked = `${key}!${ref}`;
  const last = lastLists.get(session);
  if (last?.ticks === ticks && last.asked === asked) return last.list;
  const refOf = (row: number, col: number): string => cellRef(area.top + row, area.left + col);
  const read = fieldsOf(cellsIn(session, index, key, area), refOf, daysBefore(session));
  if (!read.ok) return read;
  const list = { ok: true, key, area, ref, fields: read.fields } as const;
  lastLists.set(session, { ticks, asked, list });
  return list;
}

const BLANK: ListCell = { kind: 'blank', v: null };

/** What the list's cells hold, row by row. */
function cellsIn(
  session: SessionState,
  index: number,
  key: SheetKey,
  area: Area,
  headings = area.top,
): readonly (readonly ListCell[])[] {
  const { prep, hand } = session;
  const rail = railOf(session);
  const part = rail.sheetInfo(key)?.part ?? '';
  const width = area.right - area.left + 1;
  const rows = Array.from({ length: area.bottom - area.top + 1 }, () => new Array<ListCell>(width).fill(BLANK));
  // What is worked out by hand shows answers from before, and an array's cells do not say that they are part of it.
  const askAll = hand !== null || olderBlocks(rail.state, part).some(block => meets(block.area, area));
  const formats = new Map<number, CellFormat>();
  eachHeld(prep, index, area, (row, col, s, value) => {
    const held: ListCell =
      askAll || value === null
        ? rail.contentAt(key, row, col).shown
        : typeof value === 'number'
          ? { kind: 'n', v: value }
          : { kind: 's', v: value };
    if (held.kind === 'blank') return;
    const format = formats.get(s) ?? formatIn(session, s);
    formats.set(s, format);
    // A heading is its words, whatever its format.
    rows[row - area.top]![col - area.left] = row > headings ? { ...held, ...dressed(session, held, format) } : held;
  });
  return rows;
}

type CellFormat = { readonly id: number; readonly isDate: boolean };

function formatIn({ prep }: SessionState, s: number): CellFormat {
  const { id, code } = numberFormatOf(prep, s);
  const { date, time } = dateOrTime(code);
  return { id, isDate: date || time };
}

/** The first id of a format that a file has to spell out. */
const FIRST_OWN = 164;
/** From where days are counted in a workbook that begins in 1904, and the first day past the calendar. */
const [FROM_1904, NO_DAY] = [1462, 2_958_466];
const daysBefore = ({ book }: SessionState): number => (book.date1904 ? FROM_1904 : 0);

/** What a cell's number format says of it. */
function dressed(
  session: SessionState,
  { kind, v }: ListCell,
  { id, isDate }: CellFormat,
): Pick<ListCell, 'format' | 'isDate'> {
  const day = kind === 'n' && isDate ? v + daysBefore(session) : -1;
  // One made since the workbook was opened goes when its change is taken back, and the table would name it still.
  const isKept = id > 0 && (id < FIRST_OWN || railOf(session).reader.styles.numFmts.has(id));
  return { ...(isKept ? { format: id } : {}), ...(day >= 0 && day < NO_DAY ? { isDate: true } : {}) };
}

function summaryList(session: SessionState, key: SheetKey, chosen: Area): SummaryFields | SummaryRefusal {
  const list = listAt(session, key, chosen);
  if (!list.ok) return list;
  const fields = list.fields.map(({ name, kind, hasWords, beside }) => {
    return { name, kind: kind === 'date' || hasWords || beside ? 'other' : kind } as const;
  });
  return { ok: true, ref: list.ref, fields };
}

// ---- The table --------------------------------------------------------------------------------------------------------------

/** Why a table cannot be laid out so, or null; a field that is not in the list is none. */
function layoutProblem(fields: readonly SummaryField[], { down, across, value }: SummaryRequest): string | null {
  const fieldAt = (at: number): SummaryField | undefined => (Number.isInteger(at) ? fields[at] : undefined);
  const sides = [...down, ...across];
  if (down.length < 1 || down.length > 2 || !down.every(fieldAt)) {
    return 'Choose a field to go down the side — or two.';
  }
  if (across.length > 1 || !across.every(fieldAt)) return 'One field across the top is built here, at most.';
  if (sides.length > 2) return 'Two fields down the side and one across the top is not built yet.';
  if (new Set(sides).size < sides.length) return 'A field goes down the side or across the top — once.';
  const odd = [...sides, value.field].map(fieldAt).find(field => field?.beside);
  if (odd) {
    return `"${odd.name}" ${odd.beside}. It can stand in the list, but a summary of it is not built yet: choose another field.`;
  }
  const numbers = sides.find(at => fieldAt(at)?.kind === 'number');
  if (numbers !== undefined) {
    return `"${fieldAt(numbers)!.name}" holds numbers. Numbers down the side or across the top are not built yet.`;
  }
  const date = sides.find(at => fieldAt(at)?.kind === 'date');
  if (date !== undefined) {
    return `"${fieldAt(date)!.name}" holds dates. Dates down the side or across the top are not built yet.`;
  }
  const field = fieldAt(value.field);
  if (!field) return 'Choose the field whose entries are added up or counted.';
  if (field.kind === 'date') return `"${field.name}" holds dates. Adding them up or counting them is not built yet.`;
  if (sides.includes(value.field)) {
    return `"${field.name}" is down the side or across the top already. Adding it up or counting it there too is not built yet.`;
  }
  return value.count || (field.kind === 'number' && !field.hasWords)
    ? null
    : `"${field.name}" holds words: its entries can be counted, not added up.`;
}

/** Now as a date serial, in the time that this computer shows. */
export const refreshedNow = (now = new Date()): string =>
  serialAt(now)
    .toPrecision(17)
    .replace(/\.?0+$/, '');

function makeSummary(session: SessionState, key: SheetKey, chosen: Area, layout: SummaryRequest): SessionAnswer {
  const list = listAt(session, key, chosen);
  if (!list.ok) return list;
  const problem = layoutProblem(list.fields, layout);
  if (problem) return refused(problem);
  // Made again after a stop, it is the same table to the last letter.
  const user = fromOutside(session, () => authorOf(session));
  const date = fromOutside(session, () => refreshedNow());
  const [cacheUid, tableUid] = [
    fromOutside(session, () => newId(randomUUID)),
    fromOutside(session, () => newId(randomUUID)),
  ];
  const { area, ref, fields } = list;
  const made = railOf(session).putSummary({ sheet: key, area, ref, fields }, layout, {
    user,
    date,
    cacheUid,
    tableUid,
  });
  if (!made.ok) return refused(made.why);
  const answer = done(session, {});
  return { ...answer, show: positionOf(session, made.key) };
}

// ---- Up to date with its list ---------------------------------------------------------------------------------------------------

type Again = { readonly ok: true; readonly fields: readonly SummaryField[]; readonly layout: SummaryRequest };

const shownIn = ({ down, across, value }: SummaryRequest): readonly number[] => [...down, ...across, value.field];

/** A table's layout among the columns that its list has now, each field found by its heading. */
function layoutAgain({ fields: had, layout }: SummaryNow, fields: readonly SummaryField[]): Again | Refusal {
  const placeOf = (at: number): number => fields.findIndex(({ name }) => sameName(name, had[at]));
  const lost = shownIn(layout).find(at => placeOf(at) < 0);
  if (lost !== undefined) {
    return refused(
      `Its list has no column headed "${had[lost]}" any more. Head one so again, or make a new summary table.`,
    );
  }
  const { down, across, value } = layout;
  const field = placeOf(value.field);
  return {
    ok: true,
    fields,
    layout: { down: down.map(placeOf), across: across.map(placeOf), value: { ...value, field } },
  };
}

const IN_EXCEL =
  'Only Excel can bring this PivotTable up to date. Save the workbook, open it there and refresh the table.';

/** Rows that a plain list got under its last one since: the table goes on reading the cells it was made of, as in Excel. */
function rowsLeftOut(session: SessionState, { list: { sheet, area } }: SummaryNow): Pick<Made, 'noted'> {
  const index = positionOf(session, sheet);
  const { bottom } = listBlock(session, index, oneCell(area.top, area.left)).area;
  if (bottom <= area.bottom) return {};
  const rows = bottom === area.bottom + 1 ? `row ${bottom}` : `rows ${area.bottom + 1} to ${bottom}`;
  const on = sheetRef(session.prep.book.sheets[index]!.name);
  return {
    noted: `The table is made of ${on}!${areaText(area)} and leaves out ${rows}: a new PivotTable takes all in.`,
  };
}

/** The table that a cell is part of, worked out again from what its list holds now. */
function renewSummary(session: SessionState, key: SheetKey, { row, col }: CellPlace): SessionAnswer {
  const rail = railOf(session);
  const table = rail.summariesNow().find(({ sheet, area }) => sheet === key && holds(area, row, col));
  if (table === undefined) return refused(IN_EXCEL);
  const list = listAt(session, table.list.sheet, table.list.area);
  const again = list.ok ? layoutAgain(table, list.fields) : refused(list.why);
  if (!again.ok) return again;
  const { fields, layout } = again;
  const problem = layoutProblem(fields, layout);
  if (problem) return refused(problem);
  const isOlder = rail.olderSummaries().some(({ of }) => of === table.of);
  const leftOut = rowsLeftOut(session, table);
  if (!isOlder && rail.isUpToDate(table, fields, layout)) return done(session, leftOut);
  const user = fromOutside(session, () => authorOf(session));
  const date = fromOutside(session, () => refreshedNow());
  const put = (wider?: Parameters<typeof rail.renewSummary>[3]) =>
    rail.renewSummary(table, fields, { layout, user, date }, wider);
  const made = put();
  if (!made.ok) return refused(made.why);
  const { area, entry: change } = made;
  const labelled = new Set(Array.from({ length: area.right - area.left + 1 }, (_, at) => area.left + at));
  return doneWithLabels(session, key, area, { change, labelled, put }, { relayout: true, ...leftOut });
}

/** So many rows of a list are read in one step. */
const STEP = 1000;

/** The headings of a table's list, and its layout under them. */
function headingsNow(session: SessionState, table: SummaryNow) {
  const { sheet, area } = table.list;
  const refOf = (row: number, col: number): string => cellRef(area.top + row, area.left + col);
  const [heads = []] = cellsIn(session, positionOf(session, sheet), sheet, { ...area, bottom: area.top });
  const named = fieldsOf([heads, heads.map(() => BLANK)], refOf);
  return { heads, refOf, found: named.ok ? layoutAgain(table, named.fields) : refused(named.why) };
}

/** Whether a table's list still has the columns that it shows. */
export const hasColumns = (session: SessionState, table: SummaryNow): boolean => headingsNow(session, table).found.ok;

/** What a table would be made of now, as far as it shows that: the other columns of its list may be long as well. */
function* columnsShown(session: SessionState, table: SummaryNow): Reading<Again | Refusal> {
  const { sheet, area } = table.list;
  if (isTooLarge(area)) return refused(TOO_LARGE);
  const index = positionOf(session, sheet);
  const read = (block: Area) => cellsIn(session, index, sheet, block, area.top);
  const { heads, refOf, found } = headingsNow(session, table);
  if (!found.ok) return found;
  const shown = shownIn(found.layout);
  const [left, right] = [area.left + Math.min(...shown), area.left + Math.max(...shown)];
  const rows = [shown.map(at => heads[at]!)];
  for (let top = area.top + 1; top <= area.bottom; top += STEP) {
    const block = { top, left, bottom: Math.min(top + STEP - 1, area.bottom), right };
    for (const cells of read(block)) rows.push(shown.map(at => cells[area.left + at - left]!));
    yield;
  }
  const columns = fieldsOf(rows, refOf, daysBefore(session));
  if (!columns.ok) return refused(columns.why);
  const { layout } = found;
  const fields = found.fields.map((field, at) => ({
    ...field,
    ...columns.fields[shown.indexOf(at)],
    name: field.name,
  }));
  const problem = layoutProblem(fields, layout);
  return problem ? refused(problem) : { ok: true, fields, layout };
}

/** So many sheets are called by their names. */
const FEW = 3;

/** Which tables show something else than their lists come to, in one line; null for none. */
export function* olderSummaries(session: SessionState): Reading<string | null> {
  if (objectsShown(session.prep).pivots.length === 0) return null;
  const rail = railOf(session);
  const older: SummaryNow[] = [];
  for (const table of rail.summariesNow()) {
    const again = yield* columnsShown(session, table);
    if (again.ok && !rail.isUpToDate(table, again.fields, again.layout)) older.push(table);
  }
  const sheets = [...new Set(older.map(({ sheet }) => `"${rail.sheetInfo(sheet)?.name}"`))];
  if (sheets.length === 0) return null;
  const on = listOf(sheets.slice(0, FEW), sheets.length);
  const mend = session.readOnly ? '' : ` A right-click on ${older.length === 1 ? 'it' : 'each'} brings it up to date.`;
  return older.length === 1
    ? `The PivotTable on ${on} is older than its list.${mend}`
    : `The PivotTables on ${on} are older than their lists.${mend}`;
}

export const summaryMembers = { summaryList, makeSummary, renewSummary, olderSummaries };
