/**
 * A block's rows, or its columns, put in the order of Excel's Sort, as one paste: each line that shows goes whole to its new
 * place, its formulas as a copy takes them. Formulas elsewhere read the same cells as before.
 */
import { saysTheSame } from '../../formula/plain.ts';
import { parseFormula } from '../../formula/references.ts';
import { bodyOf } from '../../formula/tables.ts';
import type { ScannedRef, TableRecord } from '../../formula/types.ts';
import { Unsupported } from '../../formula/unsupported.ts';
import type { Today } from '../../numbers/types.ts';
import { interpret } from '../../numbers/typing.ts';
import { areaText, bothCorners } from '../../read/areas.ts';
import type { Area } from '../../read/types.ts';
import { colName } from '../../read/view.ts';
import { asNumber, sortOrder } from '../../tools/sortorder.ts';
import type { SortNote } from '../../tools/types.ts';
import { translateFormula } from '../../write/refshift.ts';
import { areaRef, cellRef, meets, sameArea } from '../areas.ts';
import type { LedMade } from '../cells/led.ts';
import { type PasteItem, paste, pasteProblem } from '../cells/paste.ts';
import { pivotHolds, sheetOfCellsProblem } from '../checks.ts';
import { type CellContent, contentAt, needOf } from '../contents.ts';
import { readingRows, rowsSeen, todayOf } from '../frame.ts';
import { sheetInfo } from '../identity.ts';
import { stretchesOf } from '../lookedtexts.ts';
import { objectsNow } from '../objects.ts';
import { colNow, rowNow } from '../rowsnow.ts';
import { refused } from '../state.ts';
import type { EntryValue, Refusal, SheetKey, StyleNeed } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { carriedProblem, carry } from './carried.ts';
import { formulaHidden, formulaHiddenAt } from './locks.ts';
import { siftNow } from './siftedrows.ts';

type SortKey = {
  /** The key's column as the sheet numbers it; its row, sorting across. */
  readonly at: number;
  readonly descending: boolean;
};

type SortWanted = {
  readonly keys: readonly SortKey[];
  /** The block's first line is headings and stays. */
  readonly header?: boolean;
  readonly matchCase?: boolean;
  /** Columns are put in order, left to right. */
  readonly across?: boolean;
  readonly textAsNumbers?: boolean;
  readonly today?: Today | null;
};

const MOST_KEYS = 64;

// ---- What is on the block besides its cells ---------------------------------------------------------------------------------

/** The table that a block is all of, or all of under the headings. Its totals may be chosen with it. */
function tableSorted(rail: RailState, sheet: SheetKey, block: Area): TableRecord<SheetKey> | null {
  const isWhole = (table: TableRecord<SheetKey>): boolean => {
    const [{ area }, body] = [table, bodyOf(table)];
    const wholes = [area, { ...area, top: body.top }, { ...area, bottom: body.bottom }, body];
    return wholes.some(one => sameArea(one, block));
  };
  return objectsNow(rail).tables.find(table => table.sheet === sheet && isWhole(table)) ?? null;
}

/** Why a block cannot be sorted for what is on it besides its cells, or null. `data` is what of it moves. */
function sortBlocked(rail: RailState, sheet: SheetKey, part: string, block: Area, data: Area): string | null {
  const merged = rail.ask.mergesNow(rail, part).find(area => meets(area, data));
  if (merged) return `${areaRef(merged)} is a merged area. Sorting merged cells is not built yet: separate them first.`;
  const table = objectsNow(rail).tableMet(sheet, block);
  return table && !tableSorted(rail, sheet, block)
    ? `This block is part of the table "${table.displayName}". Sort the whole table, or cells outside it.`
    : null;
}

// ---- The note it leaves -------------------------------------------------------------------------------------------------------

function noteOf(
  rail: RailState,
  part: string,
  table: TableRecord<SheetKey> | null,
  block: Area,
  data: Area,
  { keys, across = false, matchCase = false }: SortWanted,
): SortNote {
  const sift = siftNow(rail, part, null);
  const where = table?.part ?? (sift && !sift.off && sameArea(sift.area, block) ? 'sift' : 'sheet');
  const line = ({ at }: SortKey): Area =>
    across ? { ...data, top: at, bottom: at } : { ...data, left: at, right: at };
  return {
    where,
    data: {
      ref: areaText(data),
      keys: keys.map(key => ({ ref: bothCorners(line(key)), descending: key.descending })),
      across,
      matchCase,
    },
  };
}

// ---- Sorting --------------------------------------------------------------------------------------------------------------------

/** What a cell holds and how it looks. Of a million, the very record goes to its new place. */
type SortCell = CellContent & { readonly need: StyleNeed };
/** The cells of a line. */
type SortLine = readonly SortCell[];
type Movable = Extract<SortCell, { readonly value: EntryValue }>;

/** Why a cell cannot go elsewhere. It never leaves this file. */
class Stays extends Error {}

function movable(content: SortCell): Movable {
  if (content.why !== undefined) throw new Stays(content.why);
  return content;
}

const sameContent = (a: EntryValue, b: EntryValue): boolean =>
  a.kind === b.kind &&
  (a.kind === 'f' && b.kind === 'f' ? a.text === b.text : a.kind === 'f' || b.kind === 'f' || a.v === b.v) &&
  stretchesOf(a) === stretchesOf(b);

type Sorted =
  | (LedMade & {
      /** Where each row went; empty where columns were sorted. */
      readonly moved: ReadonlyMap<number, number>;
      /** The first column whose formulas went along and read other rows, which are different ones now. */
      readonly reading: number | null;
    })
  | Refusal;

function sort(rail: RailState, sheet: SheetKey, asked: Area, wanted: SortWanted): Sorted {
  const { keys, header = false, matchCase = false, across = false, textAsNumbers = false, today = null } = wanted;
  const early = sheetOfCellsProblem(rail, sheet, 'nothing can be sorted on it');
  if (early) return refused(early);
  if (keys.length === 0) return refused('Choose what to sort by.');
  if (keys.length > MOST_KEYS) return refused(`Excel sorts by ${MOST_KEYS} things at most.`);
  const part = sheetInfo(rail, sheet)?.part as string;
  const [low, high] = across ? [asked.top, asked.bottom] : [asked.left, asked.right];
  if (keys.some(({ at }) => !(at >= low && at <= high))) return refused('What to sort by must be inside the block.');
  const table = tableSorted(rail, sheet, asked);
  const block = table ? { ...asked, bottom: Math.min(asked.bottom, bodyOf(table).bottom) } : asked;
  const from = header ? 1 : 0;
  const data = across ? { ...block, left: block.left + from } : { ...block, top: block.top + from };
  if (data.top > data.bottom || data.left > data.right) return refused('There is nothing under the headings to sort.');
  const blocked =
    sortBlocked(rail, sheet, part, asked, data) ??
    pivotOrderProblem(rail, sheet, data) ??
    carriedProblem(rail, sheet, data) ??
    rail.ask.lockStops(rail, sheet, 'sort', data);
  if (blocked) return refused(blocked);
  // How many cells it takes is asked before any is read.
  const [height, width] = [data.bottom - data.top + 1, data.right - data.left + 1];
  const many = pasteProblem(rail, sheet, data.top, data.left, height, width, 'sorts');
  if (many) return refused(many);

  const folded = across ? null : foldedRow(rail, part, data, table);
  if (folded !== null) {
    return refused(`Row ${folded} is folded away with its bundle, and would stay behind. Open the bundle first.`);
  }
  const lines: number[] = [];
  for (let line = across ? data.left : data.top; line <= (across ? data.right : data.bottom); line++) {
    const hidden = across ? colNow(rail, part, line).hidden : rowNow(rail, part, line).hidden;
    if (hidden && across) {
      return refused(
        `Column ${colName(line)} is hidden. Sorting left to right across hidden columns is not built yet.`,
      );
    }
    if (!hidden) lines.push(line);
  }

  const [first, last] = across ? [data.top, data.bottom] : [data.left, data.right];
  const held = readLines(rail, sheet, lines, { across, first, last });
  rowsSeen(rail, part);
  const read = (text: string) =>
    interpret(
      text,
      { numFmtId: 0, code: 'General' },
      { locale: rail.typingLocale, today: today ?? todayOf(rail), date1904: rail.book.date1904 },
    );
  try {
    const values = held.map(cells =>
      keys.map(({ at }) => {
        const { shown } = movable(cells[at - first]!);
        return textAsNumbers ? asNumber(shown, read) : shown;
      }),
    );
    const order = sortOrder(values, keys, { matchCase });
    const hidden = (row: number, col: number): boolean => formulaHiddenAt(rail, sheet, row, col);
    const cells = placedCells(data, across, lines, order, held, hidden);
    const sortState = noteOf(rail, part, table, block, data, wanted);
    const how = { how: 'sort', today, extra: { sortState, sorted: block } } as const;
    const pasted = paste(rail, sheet, data.top, data.left, cells, how);
    if (!pasted.ok) return pasted;
    const moved = new Map(order.flatMap((from, to) => (from === to ? [] : [[lines[from]!, lines[to]!]])));
    carry(rail, sheet, { block: data, across, to: moved }, pasted.entry.id);
    if (across) return { ...pasted, moved: new Map(), reading: null };
    const reading = (held[0] ?? []).findIndex((_, at) => readsOthers(held, data.left + at, at, lines, moved));
    return { ...pasted, moved, reading: reading < 0 ? null : data.left + reading };
  } catch (fault) {
    if (fault instanceof Stays) return refused(fault.message);
    if (fault instanceof Unsupported) {
      return refused(`This block cannot be sorted here yet: it means ${fault.message}.`);
    }
    throw fault;
  }
}

/** A PivotTable keeps its own order, also where its rows happen to stand in the one asked for. */
function pivotOrderProblem(rail: RailState, sheet: SheetKey, block: Area): string | null {
  const pivot = objectsNow(rail).pivotMet(sheet, block);
  if (!pivot) return null;
  const { area, name } = pivot;
  return pivotHolds(cellRef(Math.max(block.top, area.top), Math.max(block.left, area.left)), name);
}

/** Whether any formula of a column that went elsewhere reads more than its own row and cells that stay. */
function readsOthers(
  held: readonly SortLine[],
  col: number,
  at: number,
  lines: readonly number[],
  moved: ReadonlyMap<number, number>,
): boolean {
  let last: { readonly row: number; readonly text: string } | null = null;
  for (const [line, row] of lines.entries()) {
    const content = held[line]![at]!;
    if (!moved.has(row) || content.why !== undefined || content.value.kind !== 'f') continue;
    const { text } = content.value;
    if (last && saysTheSame(text, { row, col }, last.text, { row: last.row, col })) continue;
    last = { row, text };
    const isOther = ({ sheet, kind, top, bottom, abs }: ScannedRef): boolean =>
      kind !== 'cols' && !(abs.top && abs.bottom) && (sheet !== null || top !== row || bottom !== row);
    if (parseFormula(text).refs.some(isOther)) return true;
  }
  return false;
}

/** The first row that a folded group hides. One that a sift hides stays where it is, as in Excel. */
function foldedRow(
  rail: RailState,
  part: string,
  { top, bottom }: Area,
  table: TableRecord<SheetKey> | null,
): number | null {
  const sift = siftNow(rail, part, table?.part ?? null);
  if (sift && !sift.off && sift.columns.some(({ kind }) => kind !== 'none')) return null;
  for (let row = top; row <= bottom; row++) {
    const { hidden, level } = rowNow(rail, part, row);
    if (hidden && level > 0) return row;
  }
  return null;
}

/** Every cell of the lines to be sorted, read once and in the order in which they stand. */
function readLines(
  rail: RailState,
  sheet: SheetKey,
  lines: readonly number[],
  { across, first, last }: { readonly across: boolean; readonly first: number; readonly last: number },
): readonly SortLine[] {
  const held: SortLine[] = [];
  for (const line of lines) {
    const cells = new Array<SortCell>(last - first + 1);
    for (let cross = first; cross <= last; cross++) {
      const [row, col] = across ? [cross, line] : [line, cross];
      const content = contentAt(rail, sheet, row, col);
      const need = needOf(rail, sheet, row, col);
      cells[cross - first] =
        content.why === undefined ? { value: content.value, shown: content.shown, need } : { ...content, need };
    }
    held.push(cells);
  }
  return held;
}

/** The block's cells in their new places; null where nothing changes. Elsewhere everybody would see a `hidden` formula. */
function placedCells(
  data: Area,
  across: boolean,
  lines: readonly number[],
  order: readonly number[],
  held: readonly SortLine[],
  hidden: (row: number, col: number) => boolean,
): (PasteItem | null)[][] {
  const width = data.right - data.left + 1;
  const grid = Array.from({ length: data.bottom - data.top + 1 }, () => new Array<PasteItem | null>(width).fill(null));
  for (const [at, target] of lines.entries()) {
    const from = order[at]!;
    if (from === at) continue;
    const by = target - lines[from]!;
    const [own, others] = [held[from]!, held[at]!];
    for (const [cross, source] of own.entries()) {
      const cell = movable(source);
      const { value: was, need } = cell;
      const there = others[cross]!;
      const value: EntryValue =
        was.kind === 'f' ? { ...was, text: translateFormula(was.text, across ? 0 : by, across ? by : 0).text } : was;
      if (need === there.need && there.why === undefined && sameContent(there.value, value)) continue;
      if (was.kind === 'f') {
        const [row, col] = across ? [data.top + cross, lines[from]!] : [lines[from]!, data.left + cross];
        if (hidden(row, col)) throw new Stays(formulaHidden(cellRef(row, col)));
      }
      const [row, col] = across ? [cross, target - data.left] : [target - data.top, cross];
      grid[row]![col] = value === was ? cell : { value, need: need };
    }
  }
  return grid;
}

export const sortMembers = { sort: readingRows(sort) };
