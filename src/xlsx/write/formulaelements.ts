/**
 * The formulas of a worksheet when rows or columns are inserted or deleted, here or on a sheet they read.
 *
 * Most are simply rewritten. A shared formula is one text that many cells read, each moved by its own offset: it stays
 * shared where one text can still say what every cell meant, and is otherwise written out cell by cell.
 */

import { type PartFormulas, whatIfOf } from '../formula/reads.ts';
import type { FormulaInPart, FormulaRecord } from '../formula/types.ts';
import { firstNot } from '../read/ordered.ts';
import { cellsOf, parseRange, parseRef } from '../read/sheet.ts';
import { decodeText, eachTagAmong, findTags, isTrue, localName, readTag } from '../read/tags.ts';
import type { CellPlace, RowEntry, ScannedSheet, TagRecord } from '../read/types.ts';
import { cellRef } from '../read/view.ts';
import { closeOf } from './elements.ts';
import {
  isFigure,
  lastLine,
  type OnSheet,
  shiftFixed,
  shiftFormula,
  translateFormula,
  unmoveIndex,
} from './refshift.ts';
import { endsName, hasMarks } from './shiftcells.ts';
import { withColon } from './splice.ts';
import type { LineChange } from './types.ts';

// ---- Formula elements ----

/** An element that holds a formula's text: its start tag, where its raw text lies, its end, and the text decoded. */
type FormulaElement = {
  readonly tag: TagRecord;
  readonly from: number;
  readonly to: number;
  readonly text: string;
};

function elementOf(text: string, tag: TagRecord): FormulaElement | null {
  const close = closeOf(text, tag);
  if (close === null) return null;
  const raw = text.slice(tag.end, close.at);
  if (raw.includes('<') && !raw.startsWith('<![CDATA[')) return null;
  return { tag, from: tag.end, to: close.at, text: decodeText(raw) };
}

/** Every element of these local names between two places that holds text and no markup. */
export function* formulaElements(
  text: string,
  locals: ReadonlySet<string>,
  from = 0,
  to = text.length,
): Generator<FormulaElement, undefined, undefined> {
  for (const tag of eachTagAmong(text, locals, from, to)) {
    const element = tag.empty ? null : elementOf(text, tag);
    if (element !== null && element.text !== '') yield element;
  }
}

/** Whether a part's formulas can name a sheet. A program may write the "!" as a character reference. */
export const mayNameSheets = (text: string): boolean => text.includes('!') || text.includes('&#');

/** The formulas of a sheet's cells, empty ones included, in the order written. */
export function cellFormulas(text: string, scan: ScannedSheet): readonly FormulaElement[] {
  const { start, end } = scan.data;
  return tagsInCells(text, `${withColon(scan.prefix)}f`, start, end).flatMap(tag => elementOf(text, tag) ?? []);
}

const NO_ATTRIBUTES: TagRecord['attrs'] = new Map();

/** A name's start tags among the cells. Walking every cell's tags would cost many times as much on a large sheet. */
function tagsInCells(text: string, name: string, from: number, to: number): readonly TagRecord[] {
  const hidden = text.indexOf('<!', from);
  if (hidden >= 0 && hidden < to) return findTags(text, 'f', from, to).filter(tag => tag.name === name);
  const found: TagRecord[] = [];
  const open = `<${name}`;
  for (let at = text.indexOf(open, from); at >= 0 && at < to; at = text.indexOf(open, at + open.length)) {
    const end = at + open.length;
    if (!endsName(text, end)) continue;
    const tag =
      text[end] === '>'
        ? { name, local: localName(name), attrs: NO_ATTRIBUTES, start: at, end: end + 1, empty: false }
        : readTag(text, at);
    if (tag) found.push(tag);
  }
  return found;
}

/** A formula with the cell it stands in. */
export type PlacedFormula = FormulaElement & CellPlace & { readonly cell: TagRecord };

/** Finds the cells of the formulas that `cellFormulas` gave; null where a damaged file has none round one. */
export function cellFinder(text: string, scan: ScannedSheet): (formula: FormulaElement) => PlacedFormula | null {
  const open = `<${withColon(scan.prefix)}c`;
  // A cell without an address is the one after the cell before it, so its row is gone through, once for all that it holds.
  let counted: { readonly row: RowEntry; readonly cols: ReadonlyMap<number, number> } | null = null;
  const countedIn = (row: RowEntry, start: number): number | undefined => {
    if (counted?.row !== row) counted = { row, cols: new Map(cellsOf(text, row).map(one => [one.start, one.col])) };
    return counted.cols.get(start);
  };
  return formula => {
    const row = rowHolding(scan.rows, formula.tag.start);
    let at = text.lastIndexOf(open, formula.tag.start);
    while (at >= 0 && !endsName(text, at + open.length)) at = at === 0 ? -1 : text.lastIndexOf(open, at - 1);
    const cell = readTag(text, at);
    if (!row || !cell) return null;
    const col = parseRef(cell.attrs.get('r') ?? null)?.col ?? countedIn(row, cell.start) ?? 1;
    return { ...formula, cell, row: row.r, col };
  };
}

const rowHolding = (rows: readonly RowEntry[], offset: number): RowEntry | null =>
  rows[firstNot(rows.length, place => rows[place]!.tag <= offset) - 1] ?? null;

export type SheetOfFormulas = { readonly text: string; readonly scan: ScannedSheet; readonly formulas: PartFormulas };

/** The formulas of a sheet's cells, also where some cell was written without its address. */
export function placedFormulas({
  text,
  scan,
  formulas: { formulas, unplaced },
}: SheetOfFormulas): readonly FormulaInPart[] {
  if (!unplaced && !hasMarks(text, scan)) return formulas;
  const cellOf = cellFinder(text, scan);
  return cellFormulas(text, scan).flatMap(element => {
    const found = cellOf(element);
    if (!found) return [];
    const { row, col, cell, tag, from, to } = found;
    return {
      row,
      col,
      ref: cellRef(row, col),
      t: tag.attrs.get('t') ?? 'normal',
      text: element.text,
      area: parseRange(tag.attrs.get('ref') ?? ''),
      si: tag.attrs.get('si') ?? null,
      ca: isTrue(tag.attrs.get('ca') ?? null),
      dt: tag.attrs.get('t') === 'dataTable' ? whatIfOf(tag) : null,
      attrs: cell.attrs,
      from,
      to,
    };
  });
}

// ---- Shared formulas ----

/** What is wrong with a sheet's shared formulas, which Excel never writes so; null when each has one first cell. */
export function sharedProblem(formulas: readonly FormulaRecord[]): FormulaRecord | null {
  const masters = new Set<string>();
  let copies: FormulaRecord[] = [];
  for (const formula of formulas) {
    if (formula.t !== 'shared') continue;
    const si = formula.si ?? '';
    if (formula.text === '') copies.push(formula);
    else if (formula.area === null || masters.has(si)) return formula;
    else masters.add(si);
  }
  copies = copies.filter(copy => !masters.has(copy.si ?? ''));
  return copies[0] ?? null;
}

// ---- One text held for many cells ----

/**
 * A text held for many cells, as its new first cell reads it: first as that cell read it before the change, then moved.
 */
export function anchoredText(
  text: string,
  from: CellPlace,
  to: CellPlace,
  change: LineChange,
  onSheet: OnSheet,
): string {
  if (isFigure(text)) return text;
  const line = change.axis === 'row' ? to.row : to.col;
  // Whole columns begin with the very rows put in above all others.
  if (change.insert && change.at <= line && line <= lastLine(change)) return shiftFixed(text, change, onSheet);
  const before =
    change.axis === 'row' ? { ...to, row: unmoveIndex(to.row, change) } : { ...to, col: unmoveIndex(to.col, change) };
  const read = translateFormula(text, before.row - from.row, before.col - from.col).text;
  return shiftFormula(read, change, onSheet).text;
}
