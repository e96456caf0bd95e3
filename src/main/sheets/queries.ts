/**
 * The read-only questions about a sheet's cells: where the keyboard's jumps land, the totals of a block, its cells for the
 * tools and for other programs, text found, and a tab's colour.
 */

import type { FindHit, Totals } from '../../bridge/types.ts';
import { plainValue } from '../../xlsx/calc/stored.ts';
import { areasOver } from '../../xlsx/formula/areaindex.ts';
import { calendarDay } from '../../xlsx/numbers/drawdate.ts';
import { formatValue } from '../../xlsx/numbers/numfmt.ts';
import type { Today } from '../../xlsx/numbers/types.ts';
import { categoryOf } from '../../xlsx/numbers/typing.ts';
import { oneCell } from '../../xlsx/read/areas.ts';
import { numberOf } from '../../xlsx/read/cellvalue.ts';
import { resolveColor } from '../../xlsx/read/looks.ts';
import { applySplices, textOf } from '../../xlsx/read/parts.ts';
import { eachCellOf, isPlainFilled } from '../../xlsx/read/plaincells.ts';
import { decodedSheets } from '../../xlsx/read/reader.ts';
import { keptReading } from '../../xlsx/read/readings.ts';
import { formatCodeOf } from '../../xlsx/read/styles.ts';
import { decodeText, findTag } from '../../xlsx/read/tags.ts';
import type { Area, CellPlace, CellRecord, Look, PackageView, RowEntry } from '../../xlsx/read/types.ts';
import { cellRef, MAX_ROW, readTabColor } from '../../xlsx/read/view.ts';
import { type Direction, firstFilled, jump, lastCell, region } from '../../xlsx/tools/moves.ts';
import { BlockValues } from './blockvalues.ts';
import { cellsAt, isFilled, type SheetCells } from './cells.ts';
import { ruledLook, rulesOf } from './givenlooks.ts';
import { typedFor } from './typedfor.ts';
import type { BlockCell, CopyCell, CopyLook, PreparedView } from './types.ts';
import { valueShown } from './values.ts';

// ---- The keyboard's jumps ---------------------------------------------------------------------------------------------

/** Where Ctrl+arrow lands. */
export function jumpFrom(prep: PreparedView, index: number, row: number, col: number, dir: Direction): CellPlace {
  const cells = cellsAt(prep, index);
  return cells === null ? { row, col } : jump(cells.jumps, row, col, dir);
}

/** Ctrl+A's first choice: the filled block round a cell. */
export const regionAround = (prep: PreparedView, index: number, row: number, col: number): Area =>
  regionOf(prep, index, oneCell(row, col));

/** The filled block round another, no further than `within`. */
export function regionOf(prep: PreparedView, index: number, from: Area, within?: Area): Area {
  const cells = cellsAt(prep, index);
  return cells === null ? from : region(cells.jumps, from, within);
}

/**
 * A block with the rows right under it that hold something in its columns. However long that list is, mostly one cell of each
 * row is looked at.
 */
export function withRowsUnder(prep: PreparedView, index: number, area: Area): Area {
  const cells = cellsAt(prep, index);
  if (cells === null) return area;
  const { left, right } = area;
  let { bottom } = area;
  /** A merged area whose first cell is filled counts as filled all over. */
  const takeJoined = (): boolean => {
    const row = { ...area, top: bottom + 1, bottom: bottom + 1 };
    const found = areasOver(cells.sheet.merges, row).find(one => {
      const first = cells.at(one.top, one.left);
      return first !== null && isFilled(first);
    });
    if (found) bottom = found.bottom;
    return found !== undefined;
  };
  for (const entry of cells.entries(bottom + 1, MAX_ROW)) {
    while (entry.r > bottom) {
      if (entry.r === bottom + 1 && holdsIn(cells, entry, left, right)) bottom++;
      else if (!takeJoined()) return { ...area, bottom };
    }
  }
  while (takeJoined());
  return { ...area, bottom };
}

function holdsIn({ sheet }: SheetCells, row: RowEntry, left: number, right: number): boolean {
  let holds = false;
  const see = (col: number, filled: boolean): boolean => (holds = filled && col >= left && col <= right);
  eachCellOf(
    sheet.text,
    row,
    cell => see(cell.col, isPlainFilled(cell)),
    cell => see(cell.col, isFilled(cell)),
  );
  return holds;
}

/** The highest filled cell of a block; null for none. */
export function firstFilledIn(prep: PreparedView, index: number, area: Area): CellPlace | null {
  const cells = cellsAt(prep, index);
  return cells === null ? null : firstFilled(cells.jumps, area);
}

/** Where Ctrl+End lands. */
export function lastCellOf(prep: PreparedView, index: number): CellPlace {
  const sheet = prep.reader.sheet(index);
  return sheet === null ? { row: 1, col: 1 } : lastCell(sheet.text, sheet);
}

// ---- Totals -------------------------------------------------------------------------------------------------------------

type Sum = { count: number; numbers: number; sum: number; error: boolean; first: { row: number; col: number } | null };

/** What Excel's status bar says of a selection; null for fewer than two cells that hold something. */
export function* totalsOf(
  prep: PreparedView,
  index: number,
  area: Area,
  /** What of it shows, where a filter keeps some of its rows out of sight. */
  pieces: readonly Area[] = [area],
): Generator<void, Totals | null, void> {
  const cells = cellsAt(prep, index);
  if (cells === null) return null;
  const { reader, book } = prep;
  const total: Sum = { count: 0, numbers: 0, sum: 0, error: false, first: null };
  for (const { top, bottom } of pieces) {
    for (const entry of cells.entries(top, bottom)) {
      addRow(total, cells, entry, area, book.date1904);
      yield;
    }
  }
  const { count, numbers, sum, error, first } = total;
  if (count < 2) return null;
  if (first === null || error) return { count, sum: null, average: null };
  const code = formatCodeOf(reader.styles, cells.at(first.row, first.col)?.s ?? 0, reader.locale);
  const as = (value: number, by: string) => formatValue(value, by, { locale: reader.locale, date1904: book.date1904 });
  // The first number may be a date, and the sum past the last day there is.
  const drawn = (value: number): string => {
    const shown = as(value, code);
    return (shown.hashes ? as(value, 'General') : shown).text;
  };
  return { count, sum: drawn(sum), average: drawn(sum / numbers) };
}

function addRow(total: Sum, cells: SheetCells, entry: RowEntry, { left, right }: Area, date1904: boolean): void {
  /** `stored` is what the file holds: for a word of its shared list the place there. */
  const add = (col: number, type: string, stored: string): void => {
    total.count++;
    if (type === 'e') total.error = true;
    const value = type === 'n' || type === 'd' ? numberOf({ t: type, v: stored }, date1904) : null;
    if (value === null) return;
    total.first ??= { row: entry.r, col };
    total.numbers++;
    total.sum += value;
  };
  const within = (col: number): boolean => col >= left && col <= right;
  eachCellOf(
    cells.sheet.text,
    entry,
    (cell, source) => {
      if (within(cell.col) && isPlainFilled(cell)) add(cell.col, cell.type, source.slice(cell.from, cell.to));
    },
    cell => {
      if (within(cell.col) && isFilled(cell)) add(cell.col, cell.t, cell.v ?? '');
    },
  );
}

// ---- Blocks -------------------------------------------------------------------------------------------------------------

/** The day of a serial as Excel counts, which has a 29 February 1900. */
export const dateParts = (serial: number, date1904: boolean): Today => calendarDay(Math.floor(serial), date1904);

/** The cells the file has in a block, by "row:col", as their own formats draw them. */
export function blockCells(prep: PreparedView, index: number, area: Area): Map<string, BlockCell> {
  const found = new Map<string, BlockCell>();
  eachDrawn(prep, index, area, ({ row, col }, cell) => found.set(`${row}:${col}`, cell));
  return found;
}

/** The cells of a column of very many rows, by row, as their own formats draw them. */
export function drawnColumn(prep: PreparedView, index: number, column: Area): Map<number, BlockCell> {
  const found = new Map<number, BlockCell>();
  eachDrawn(prep, index, column, ({ row }, cell) => found.set(row, cell));
  return found;
}

function eachDrawn(
  prep: PreparedView,
  index: number,
  area: Area,
  visit: (cell: CellRecord, drawn: BlockCell) => void,
): void {
  const cells = cellsAt(prep, index);
  if (cells === null) return;
  const looks = new Map<number, Pick<BlockCell, 'fill' | 'font' | 'look'> & { readonly isDay: boolean }>();
  const lookIn = (cell: CellRecord) => {
    const known = looks.get(cell.s);
    if (known) return known;
    const { font, fill } = lookOf(prep, cell);
    const look = [font.bold, font.italic, font.underline !== null, font.color, font.size, font.name, fill];
    const isDay = showsDay(prep, cell.s);
    const made = { fill: argb(fill), font: argb(font.color), look: JSON.stringify(look), isDay };
    looks.set(cell.s, made);
    return made;
  };
  for (const cell of cells.block(area)) {
    const { fill, font, look, isDay } = lookIn(cell);
    const value = valueShown(prep, cells, cell);
    visit(cell, {
      value,
      shown: prep.reader.display(cells.sheet, cell)?.text ?? '',
      date: value.kind === 'n' && isDay ? dateParts(value.v, prep.book.date1904) : null,
      fill,
      font,
      look,
    });
  }
}

/** What a block's cells hold and no more, however many they are. */
export function blockValues(prep: PreparedView, index: number, area: Area): BlockValues {
  const held = new BlockValues(area);
  const cells = cellsAt(prep, index);
  if (cells === null) return held;
  const days = new Map<number, boolean>();
  for (const cell of cells.block(area)) {
    const value = valueShown(prep, cells, cell);
    const isDay = days.get(cell.s) ?? showsDay(prep, cell.s);
    days.set(cell.s, isDay);
    held.put(cell.row, cell.col, value, value.kind === 'n' && isDay);
  }
  return held;
}

/** The formulas of a block's cells, as the file writes them. */
export function formulasOf(prep: PreparedView, index: number, area: Area): readonly (CellPlace & { text: string })[] {
  const cells = cellsAt(prep, index);
  if (cells === null) return [];
  return Array.from(cells.block(area)).flatMap(cell => {
    const text = cells.formulas.own(cell);
    return text === null ? [] : { row: cell.row, col: cell.col, text };
  });
}

/**
 * Visits the cells of a block that hold something, for very many of them. `value` is a text or number that stands there and
 * is nothing more; null for whatever takes a closer look.
 */
export function eachValue(
  prep: PreparedView,
  index: number,
  area: Area,
  visit: (row: number, col: number, s: number, value: string | number | null) => void,
): void {
  const cells = cellsAt(prep, index);
  if (cells === null) return;
  const { text, runs } = prep.reader.strings;
  const within = (col: number): boolean => col >= area.left && col <= area.right;
  for (const entry of cells.entries(area.top, area.bottom)) {
    eachCellOf(
      cells.sheet.text,
      entry,
      (cell, source) => {
        if (!within(cell.col) || !isPlainFilled(cell)) return;
        const { type, formula, marked, from, to } = cell;
        const odd = formula || marked || type === 'b' || type === 'e' || type === 'd';
        const mixed = runs.size > 0 && type === 's' && runs.has(Number(source.slice(from, to)));
        const value = odd || mixed ? null : plainValue(source, cell, text);
        visit(entry.r, cell.col, cell.s, typeof value === 'string' || typeof value === 'number' ? value : null);
      },
      cell => {
        if (within(cell.col) && isFilled(cell)) visit(entry.r, cell.col, cell.s, null);
      },
    );
  }
}

/** A cell format's number format. */
export function numberFormatOf({ reader }: PreparedView, s: number): { readonly id: number; readonly code: string } {
  return { id: reader.styles.xfs[s]?.numFmtId ?? 0, code: formatCodeOf(reader.styles, s, reader.locale) };
}

/** The texts that a block holds, formulas' among them. */
export function* textsIn(prep: PreparedView, index: number, area: Area): Generator<string> {
  const cells = cellsAt(prep, index);
  if (cells === null) return;
  const { text } = prep.reader.strings;
  const isAsked = (col: number, type: string): boolean => col >= area.left && col <= area.right && !TEXTLESS.has(type);
  for (const entry of cells.entries(area.top, area.bottom)) {
    const found: string[] = [];
    eachCellOf(
      cells.sheet.text,
      entry,
      (cell, source) => {
        const value = isAsked(cell.col, cell.type) ? plainValue(source, cell, text) : null;
        if (typeof value === 'string') found.push(value);
      },
      cell => {
        const held = isAsked(cell.col, cell.t) ? valueShown(prep, cells, cell) : null;
        if (held?.kind === 's') found.push(held.v);
      },
    );
    yield* found;
  }
}

const TEXTLESS: ReadonlySet<string> = new Set(['n', 'b', 'e']);

const BLANK: Pick<BlockCell, 'value' | 'shown' | 'date'> = { value: { kind: 'blank', v: null }, shown: '', date: null };

/** The rows asked of the colour rules at once: they look at so many cells for one screen, and leave the rest plain. */
const RULED_ROWS = 200;

/** The cells of a block in the colours that show: a colour rule paints over a cell's own. */
export function paintedCells(prep: PreparedView, index: number, area: Area): ReadonlyMap<string, BlockCell> {
  const found = blockCells(prep, index, area);
  const rules = rulesOf(prep, index);
  const cells = cellsAt(prep, index);
  if (rules === null || cells === null) return found;
  for (let top = area.top; top <= area.bottom; top += RULED_ROWS) {
    const painted = rules.forRows(top, Math.min(area.bottom, top + RULED_ROWS - 1), area.right);
    for (const [key, look] of painted) {
      const [row, col] = key.split(':').map(Number) as [number, number];
      if (col < area.left) continue;
      const own = (prep.looks[cells.formatAt(row, col)] ?? prep.looks[0]) as Look;
      const { font, fill } = ruledLook(own, look);
      const cell = found.get(key) ?? { ...BLANK, look: '' };
      found.set(key, { ...cell, fill: argb(fill), font: argb(font.color) });
    }
  }
  return found;
}

const lookOf = ({ looks }: PreparedView, { s }: CellRecord): Look => (looks[s] ?? looks[0]) as Look;

const argb = (colour: string | null): string | null => (colour === null ? null : `FF${colour.slice(1).toUpperCase()}`);

/** Whether a format shows a day or a year; a time alone is no date. */
function showsDay({ reader }: PreparedView, style: number): boolean {
  const code = formatCodeOf(reader.styles, style, reader.locale);
  return categoryOf(code) === 'date' && /[dy]/i.test(code.replace(/"[^"]*"|\\.|\[[^\]]*\]/g, ''));
}

/** The most cells one copy hands to other programs. */
export const MAX_COPY_CELLS = 400_000;

const EMPTY: CopyCell = { text: '', typed: null, formula: false, look: {} };

/** A block row by row as other programs take it from the clipboard. */
export function copyBlock(prep: PreparedView, index: number, area: Area): readonly (readonly CopyCell[])[] {
  const { top, left, bottom, right } = area;
  const grid = Array.from({ length: bottom - top + 1 }, () => Array.from({ length: right - left + 1 }, () => EMPTY));
  const cells = cellsAt(prep, index);
  if (cells === null) return grid;
  /** By format, for numbers and for the rest. */
  const looks = { number: new Map<number, CopyLook>(), other: new Map<number, CopyLook>() };
  for (const cell of cells.block(area)) {
    const shown = prep.reader.display(cells.sheet, cell);
    const known = looks[shown?.kind === 'number' ? 'number' : 'other'];
    const look = known.get(cell.s) ?? copyLook(lookOf(prep, cell), shown?.kind === 'number');
    known.set(cell.s, look);
    const typed = shown === null ? null : typedFor(prep, cell, shown);
    (grid[cell.row - top] as CopyCell[])[cell.col - left] = {
      text: shown?.text ?? '',
      typed,
      formula: cell.f !== null,
      look,
    };
  }
  return grid;
}

const copyLook = ({ font, fill, align: { horizontal } }: Look, number: boolean): CopyLook => ({
  bold: font.bold,
  italic: font.italic,
  underline: font.underline !== null,
  color: font.color.toUpperCase() === '#000000' ? null : font.color,
  fill,
  right: horizontal === 'right' || (horizontal === 'general' && number),
});

// ---- Finding ------------------------------------------------------------------------------------------------------------

type FindOptions = { readonly limit?: number };

/** The cells of the visible sheets whose shown text holds the query, letters in either case. */
export function* find(
  prep: PreparedView,
  query: string,
  { limit = 500 }: FindOptions = {},
): Generator<void, { readonly hits: readonly FindHit[]; readonly more: boolean }, void> {
  const wanted = query.toLowerCase();
  const hits: FindHit[] = [];
  if (wanted === '') return { hits, more: false };
  for (const { index, name, state } of prep.book.sheets) {
    const cells = state === 'visible' ? cellsAt(prep, index) : null;
    if (cells === null) continue;
    for (const entry of cells.entries(1, MAX_ROW)) {
      yield;
      for (const cell of valuesIn(cells.sheet.text, entry)) {
        const text = prep.reader.display(cells.sheet, cell)?.text ?? '';
        if (!text.toLowerCase().includes(wanted)) continue;
        if (hits.length >= limit) return { hits, more: true };
        const { row, col } = cell;
        hits.push({ sheet: index, sheetName: name, ref: cell.ref || cellRef(row, col), row, col, text });
      }
    }
  }
  return { hits, more: false };
}

const NO_ATTRS: ReadonlyMap<string, string> = new Map();

/** A row's cells with what they hold. Where they are written plainly their formulas are passed over, and `ref` is empty. */
function valuesIn(text: string, entry: RowEntry): readonly CellRecord[] {
  const { r: row, own } = entry;
  const found: CellRecord[] = [];
  eachCellOf(
    text,
    entry,
    ({ col, s, type, from, to }, source) => {
      if (from < 0) return;
      const inline = type === 'inlineStr';
      const v = inline ? null : decodeText(source.slice(from, to));
      const is = inline ? ([source.lastIndexOf('<is>', from) + 4, to + 4] as const) : null;
      found.push({
        ref: '',
        col,
        row,
        explicit: true,
        attrs: NO_ATTRS,
        s,
        t: type,
        v,
        f: null,
        is,
        start: 0,
        end: 0,
        own,
      });
    },
    cell => found.push(cell),
  );
  return found;
}

// ---- Tabs ---------------------------------------------------------------------------------------------------------------

/** The colour a tab is painted in; null for none. */
export function tabColourOf(prep: PreparedView, index: number): string | null {
  const { book, reader, theme, tabs } = prep;
  const info = book.sheets[index];
  if (info === undefined || info.part === null || info.type !== 'worksheet') return null;
  const { part } = info;
  let read = tabs.get(part);
  if (read === undefined) {
    const decoded = decodedSheets(reader);
    read = keptReading(book.pkg, pkg => readTabColor(findTag(headOf(pkg, decoded, part), 'tabColor')?.attrs ?? null));
    tabs.set(part, read);
  }
  const tab = read();
  return tab === null ? null : resolveColor(tab, { theme, indexed: reader.styles.indexed });
}

const CELLS = 'sheetData';

/** What stands before a sheet's cells. Every tab is asked for at once, so their cells are not even decoded for it. */
function headOf(pkg: PackageView, decoded: ReturnType<typeof decodedSheets>, part: string): string {
  const changed = pkg.changed?.(part) ?? null;
  if (changed !== null && changed.base !== null) {
    const end = changed.base.indexOf(CELLS);
    const inHead = changed.splices.filter(splice => end < 0 || splice.end <= end);
    return applySplices(end < 0 ? changed.base : changed.base.slice(0, end), inHead);
  }
  const opened = changed === null ? decoded(part) : null;
  const bytes = changed === null && opened === null && pkg.has(part) ? pkg.read(part) : null;
  for (let size = 1 << 14; bytes !== null && size < bytes.length; size *= 8) {
    const head = textOf(bytes.subarray(0, size));
    const end = head.indexOf(CELLS);
    if (end >= 0) return head.slice(0, end);
  }
  const text = changed?.text() ?? opened?.text ?? textOf(bytes);
  const end = text.indexOf(CELLS);
  return end < 0 ? text : text.slice(0, end);
}
