/** What the page is told of one cell: the bar above the grid, the text the editor starts with, the cell's link. */

import type { CellDetail, CellFormat } from '../../bridge/types.ts';
import { inWords } from '../../xlsx/calc/inwords.ts';
import { shownFormula } from '../../xlsx/calc/typedformula.ts';
import type { FormulaRecord } from '../../xlsx/formula/types.ts';
import { dateTyped as dateText } from '../../xlsx/numbers/datetyped.ts';
import { categoryOf } from '../../xlsx/numbers/typing.ts';
import { numberOf } from '../../xlsx/read/cellvalue.ts';
import { columnChars, defaultChars } from '../../xlsx/read/geometry.ts';
import { columnAt } from '../../xlsx/read/ordered.ts';
import { cutText } from '../../xlsx/read/strings.ts';
import { formatCodeOf } from '../../xlsx/read/styles.ts';
import type { Area, CellPlace, CellRecord, FileColour } from '../../xlsx/read/types.ts';
import { cellRef } from '../../xlsx/read/view.ts';
import { readRels } from '../../xlsx/read/workbook.ts';
import { acceptRule, offeredItems, ruleIn } from '../../xlsx/tools/entryrules.ts';
import type { EntryRule } from '../../xlsx/tools/types.ts';
import { cellsAt, type SheetCells } from './cells.ts';
import { linksOf, scaleOf, standardFontOf } from './layout.ts';
import { calcOf } from './prepare.ts';
import { isHidden } from './rows.ts';
import type { PreparedView } from './types.ts';
import { valueShown } from './values.ts';

export function cellDetail(prep: PreparedView, index: number, place: CellPlace): CellDetail | null {
  const cells = cellsAt(prep, index);
  if (cells === null) return null;
  const { row, col } = place;
  const ref = cellRef(row, col);
  const rules = cells.entryRules;
  const around = {
    list: listAt(prep, index, rules, place),
    prompt: promptAt(rules, place),
    format: formatOf(prep, cells.formatAt(row, col)),
    width: charsAt(prep, cells, col),
  };
  const cell = cells.at(row, col);
  if (cell === null) return { ref, shown: '', typed: '', formula: null, ...around };
  if (isHidden(prep, cells, place)) {
    return { ref, shown: '', typed: '', formula: null, words: null, type: cell.t, ...around };
  }

  const shown = prep.reader.display(cells.sheet, cell)?.text ?? '';
  const { formula, text, ghost } = barOf(prep, cells, cell);
  const words = text === null ? null : inWords(text);
  const typed = cutText(editTextOf(prep, index, place));
  return { ref, shown, typed, formula, ...(ghost && { ghost }), words, type: cell.t, ...around };
}

/** A cell's formula as the bar has it; null for none, and for one kept from sight. */
export function barFormula(prep: PreparedView, index: number, { row, col }: CellPlace): string | null {
  const cells = cellsAt(prep, index);
  const cell = cells?.at(row, col) ?? null;
  return cells === null || cell === null || isHidden(prep, cells, cell) ? null : barOf(prep, cells, cell).formula;
}

type Bar = {
  readonly formula: string | null;
  /** The formula that the cell is part of, as the file writes it; null where another only spills into it. */
  readonly text: string | null;
  readonly ghost: boolean;
};

function barOf(prep: PreparedView, cells: SheetCells, cell: CellRecord): Bar {
  const { formulas } = cells;
  // Another cell's formula is kept from sight with that cell.
  const seen = (formula: FormulaRecord | null): string | null =>
    formula === null || isHidden(prep, cells, formula) ? null : formula.text;
  const older = seen(formulas.olderArray(cell));
  const own = formulas.own(cell);
  const spill = own === null && older === null ? seen(formulas.spillInto(cell)) : null;
  const text = older ?? own;
  const bar = text ?? spill;
  const formula = bar === null ? null : older === null ? shownFormula(bar) : `{${shownFormula(bar)}}`;
  return { formula: formula && cutText(formula), text, ghost: spill !== null };
}

/** The first cell of a block that another cell's formula fills, and that cell. */
export function filledIn(
  prep: PreparedView,
  index: number,
  area: Area,
): { readonly ref: string; readonly by: string } | null {
  const cells = cellsAt(prep, index);
  for (const cell of cells?.block(area) ?? []) {
    const formula = cells?.formulas.own(cell) === null ? cells.formulas.spillInto(cell) : null;
    if (formula) return { ref: cell.ref, by: cellRef(formula.row, formula.col) };
  }
  return null;
}

/** What a cell that is kept in view shows, wherever its sheet is. */
export function watchedCell(
  prep: PreparedView,
  index: number,
  { row, col }: CellPlace,
): { readonly shown: string; readonly formula: string | null } {
  const cells = cellsAt(prep, index);
  const cell = cells?.at(row, col) ?? null;
  if (cells === null || cell === null) return { shown: '', formula: null };
  const { formula, ghost } = barOf(prep, cells, cell);
  const shown = prep.reader.display(cells.sheet, cell)?.text ?? '';
  return { shown, formula: ghost || isHidden(prep, cells, cell) ? null : formula };
}

function charsAt(prep: PreparedView, { sheet }: SheetCells, col: number): number | null {
  const column = columnAt(sheet.cols, col);
  if (column?.hidden) return null;
  const screen = [scaleOf(prep, sheet), standardFontOf(prep)] as const;
  return columnChars(column?.width ?? null, ...screen) ?? defaultChars(sheet.format, ...screen);
}

// ---- Formats --------------------------------------------------------------------------------------------------------

function formatOf({ reader, looks }: PreparedView, style: number): CellFormat {
  const { fonts, fills, xfs } = reader.styles;
  const format = xfs[style] ?? xfs[0]!;
  const font = fonts[format.fontId];
  const fill = fills[format.fillId];
  const { alignment } = format;
  const look = looks[style] ?? looks[0];
  const underline = font?.underline ?? null;
  return {
    bold: font?.bold ?? false,
    italic: font?.italic ?? false,
    strike: font?.strike ?? false,
    underline: underline !== null && underline !== 'none',
    fontName: font?.name ?? null,
    fontSize: font?.size ?? null,
    vertAlign: font?.vertAlign ?? 'baseline',
    hAlign: alignment?.horizontal ?? 'general',
    vAlign: alignment?.vertical ?? 'bottom',
    indent: alignment?.indent ?? 0,
    rotation: alignment?.rotation ?? 0,
    shrink: alignment?.shrink ?? false,
    wrap: alignment?.wrap ?? false,
    numFmt: format.numFmtId,
    numFmtCode: reader.styles.numFmts.get(format.numFmtId) ?? null,
    colour: look?.font.color ?? '#000000',
    fill: look?.fill ?? null,
    fillHex: fill === undefined || fill.type === 'none' ? 'none' : fill.type === 'solid' ? plainHex(fill.fg) : null,
    color: plainHex(font?.color ?? null),
  };
}

/** Six capital digits of a colour given by these alone; null for any other. */
function plainHex(colour: FileColour | null): string | null {
  const keys = colour === null ? [] : Object.keys(colour);
  return keys.length === 1 && colour?.rgb !== undefined ? colour.rgb.slice(-6).toUpperCase() : null;
}

// ---- Entry rules ------------------------------------------------------------------------------------------------------

/** The most items of a list that are offered. */
const MOST_ITEMS = 1000;

/** The list a cell offers to pick from. */
function listAt(
  prep: PreparedView,
  index: number,
  rules: readonly EntryRule[],
  { row, col }: CellPlace,
): CellDetail['list'] {
  const rule = acceptRule(rules, row, col);
  if (rule === null || rule.type !== 'list' || !rule.dropDown) return null;
  const typed = offeredItems(rule.formula1);
  if (typed !== null) return { items: typed.slice(0, MOST_ITEMS) };
  const areas = rule.formula1 ? calcOf(prep).cellsNamed(index, rule.formula1, { row, col, anchor: rule.anchor }) : null;
  if (areas === null || areas.length === 0) return null;
  const items: string[] = [];
  for (const { sheet, top, left, bottom, right } of areas) {
    const cells = typeof sheet === 'number' ? cellsAt(prep, sheet) : null;
    for (let at = top; cells !== null && at <= bottom; at++) {
      for (let across = left; across <= right; across++) {
        if (items.length >= MOST_ITEMS) return { items };
        const cell = cells.at(at, across);
        items.push(cell === null ? '' : (prep.reader.display(cells.sheet, cell)?.text ?? ''));
      }
    }
  }
  return { items };
}

/** The message shown while a cell is chosen. */
function promptAt(rules: readonly EntryRule[], { row, col }: CellPlace): CellDetail['prompt'] {
  const rule = ruleIn(rules, row, col);
  if (rule === null || !rule.showInput || (!rule.prompt && !rule.promptTitle)) return null;
  return { title: rule.promptTitle ?? '', text: rule.prompt ?? '' };
}

// ---- Editing ----------------------------------------------------------------------------------------------------------

/** The text the editor starts with. */
export function editTextOf(prep: PreparedView, index: number, { row, col }: CellPlace): string {
  const cells = cellsAt(prep, index);
  const cell = cells?.at(row, col) ?? null;
  if (cells === null || cell === null || isHidden(prep, cells, cell)) return '';
  const formula = cells.formulas.own(cell) ?? cells.formulas.olderArray(cell)?.text ?? null;
  if (formula !== null) return shownFormula(formula);
  const shown = prep.reader.display(cells.sheet, cell);
  if (shown === null) return '';
  if (shown.kind === 'text') {
    const apostrophe = prep.reader.styles.xfs[cell.s]?.quotePrefix ? "'" : '';
    // The text itself, not as a format decorates it.
    return `${apostrophe}${valueShown(prep, cells, cell).v ?? ''}`;
  }
  return shown.kind === 'number' ? numberTyped(prep, cell) : shown.text;
}

/** A number as it is edited: in full, whatever its format shows of it. */
export function numberTyped(prep: PreparedView, cell: CellRecord): string {
  const { reader, book } = prep;
  const value = numberOf(cell, book.date1904) ?? 0;
  const code = formatCodeOf(reader.styles, cell.s, reader.locale);
  const date = categoryOf(code) === 'date' ? dateTyped(prep, value) : null;
  if (date !== null) return date;
  return code.replace(/"[^"]*"/g, '').includes('%') ? `${inFull(value * 100)}%` : inFull(value);
}

/** A number as the date and time that typing makes it of, in the computer's own writing; null for what is none. */
export const dateTyped = ({ reader: { locale }, book: { date1904 } }: PreparedView, value: number): string | null =>
  dateText(value, { locale, date1904 });

/** A number to fifteen figures in the shortest form that gives it back. */
function inFull(value: number): string {
  const rounded = Number(value.toPrecision(15));
  const size = Math.abs(rounded);
  if (size === 0) return '0';
  const text = String(rounded);
  if (!text.includes('e')) return text;
  return text.replace('e', 'E');
}

// ---- Links ------------------------------------------------------------------------------------------------------------

/** Where the link at a cell goes, read out of the workbook. */
export function linkAt(
  prep: PreparedView,
  index: number,
  { row, col }: CellPlace,
): { readonly internal: string } | { readonly external: string } | null {
  const sheet = prep.reader.sheet(index);
  if (sheet === null) return null;
  const at = linksOf(prep, sheet).findIndex(({ range }) => {
    if (range === null) return false;
    const [top, left, bottom, right] = range;
    return row >= top && row <= bottom && col >= left && col <= right;
  });
  const link = sheet.hyperlinks[at];
  if (link === undefined) return null;
  const rel =
    link.rid === null || sheet.info.part === null ? undefined : readRels(prep.book.pkg, sheet.info.part).get(link.rid);
  if (rel?.external) return { external: rel.target };
  return link.location === null ? null : { internal: link.location };
}
