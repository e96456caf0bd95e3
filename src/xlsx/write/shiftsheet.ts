/**
 * One worksheet part when rows or columns are inserted or deleted, on it or on a sheet that its formulas read.
 *
 * Everything is spliced into the text as it stood before the change. The gate has refused before what cannot be written
 * exactly; where such a case reaches this module all the same, it throws and writes nothing.
 */

import { areaText } from '../read/areas.ts';
import { cellsOf, colName, parseRange, parseRef, scanSheet } from '../read/sheet.ts';
import { findTag, findTags, findTagsAmong, isTrue, readTag } from '../read/tags.ts';
import type { Area, CellPlace, RowEntry, ScannedSheet, Splice, TagRecord } from '../read/types.ts';
import { colNumber } from '../read/view.ts';
import { cellTableOf, closeOf } from './elements.ts';
import {
  axisEnd,
  lastLine,
  moveArea,
  moveIndex,
  growArea as moveRuleArea,
  moveSpan,
  type OnSheet,
  shiftFormula,
} from './refshift.ts';
import { encodeFormula } from './sheetnames.ts';
import { type TopElement, topLevelFrom } from './sheetxml.ts';
import { CellFinder, type CellSpot } from './shiftcells.ts';
import {
  cellFormulas,
  formulaAfter,
  formulaElements,
  type MoveCell,
  mayNameSheets,
  type PlacedFormula,
  placed,
  type Shift,
  sharedGroups,
  sharedPlans,
} from './shiftformulas.ts';
import { anchoredItem, anchoredSplices, areasOf, movedSqref, sqrefOf } from './shiftrules.ts';
import { applySplices, attrValueSpan, opened, tagWithAttr, valueAt } from './splice.ts';
import type { LineChange } from './types.ts';

export { anchoredProblem } from './shiftrules.ts';
/**
 * moveRuleArea is growArea under another name, the move that rules and dropdowns use for their
 * cells. movedSqref falls back to moveArea when it is given no other move.
 */
export { areasOf, movedSqref, moveRuleArea, sqrefOf };

/**
 * Where everything after the cells begins; 0 for a sheet without any. `inCells` may name a place known to lie among them.
 */
export const afterCells = (text: string, inCells = 0): number => cellTableOf(text, inCells)?.close.end ?? 0;

/** The splice that gives an attribute a new value; none when it has that value already. */
function attrSplice(text: string, tag: TagRecord, name: string, value: string): readonly Splice[] {
  // An attribute that is absent throws here, so an optional one has to be looked up before this is
  // called.
  const span = attrValueSpan(text, tag.start, tag.end, name);
  if (span === null) throw new Error(`edit: no ${name} to set`);
  return tag.attrs.get(name) === value ? [] : [{ at: span[0], end: span[1], insert: valueAt(text, span[0], value) }];
}

// ---- The sheet that changes ----

/** `scan` is the scan of `text`, where the caller has it. */
export function shiftSheet(text: string, change: LineChange, onSheet: OnSheet, scan = scanSheet(text)): string {
  // The end of the last row is a place known to lie among the cells, which tells afterCells where
  // to look. Zero means that there is no cell table, and then nothing is written.
  const from = afterCells(text, scan.rows.at(-1)?.end);
  if (from === 0) throw new Error('edit: a sheet with no cell table');
  const shift: Shift = { change, onSheet, here: true };
  // The three groups touch separate stretches of the same old text: what precedes the cells, one
  // single splice for all rows, and the elements after the cells. All positions are those of the
  // text before the change.
  const splices = [
    ...headSplices(text, scan, change),
    ...rowSplices(text, scan, shift),
    ...topLevelFrom(text, from).flatMap(element => elementSplices(text, element, change, onSheet)),
  ];
  return applySplices(text, splices, 'row and column');
}

/**
 * Only the coordinate on the changed axis moves. Null means that the cell's own line is deleted,
 * and callers rely on it to drop the cell's formula.
 */
const cellAfter =
  (change: LineChange): MoveCell =>
  ({ row, col }) => {
    const to = moveIndex(change.axis === 'row' ? row : col, change);
    if (to === null) return null;
    return change.axis === 'row' ? { row: to, col } : { row, col: to };
  };

// ---- Its rows and cells ----

/** How many pieces are joined at a time: a text of a million small ones costs more to clear away than to write. */
const PIECES = 4096;

/** Copies a text forwards with spans replaced. Formulas rewritten before are put in on the way. */
class Rewriter {
  /**
   * Text already joined into blocks. The result is these blocks and then the pieces that are still
   * waiting, in that order.
   */
  private readonly chunks: string[] = [];
  private pieces: string[] = [];
  /**
   * How far the old text has been dealt with. It must only go forwards, so the calls have to come
   * in the order of the text.
   */
  private cursor: number;
  /**
   * Index of the first formula that is not written yet. The formulas must be sorted by position,
   * since this never goes back.
   */
  private next = 0;
  private readonly text: string;
  private readonly formulas: readonly Splice[];

  constructor(text: string, from: number, formulas: readonly Splice[]) {
    this.text = text;
    this.cursor = from;
    this.formulas = formulas;
  }

  put(at: number, end: number, insert: string): void {
    // Formulas that begin before this place are written first. Without that they would be copied
    // in their old wording along with the text around them.
    for (let own = this.formulas[this.next]; own && own.at < at; own = this.formulas[++this.next]) {
      this.write(own.at, own.end, own.insert);
    }
    this.write(at, end, insert);
  }

  /** Copies on to `end` with the text between the formulas changed. */
  pass(end: number, change: (text: string) => string): void {
    for (let own = this.formulas[this.next]; own && own.at < end; own = this.formulas[++this.next]) {
      // The text up to the formula goes through `change` with nothing inserted. The second write
      // then finds nothing left to copy and puts the formula in as it is, so `change` never
      // touches a rewritten formula.
      this.write(own.at, own.at, '', change);
      this.write(own.at, own.end, own.insert);
    }
    this.write(end, end, '', change);
  }

  finish(end: number): string {
    // An empty replacement at the end brings out the formulas that are still waiting and the
    // unchanged rest of the text.
    this.put(end, end, '');
    return this.chunks.join('') + this.pieces.join('');
  }

  private write(at: number, end: number, insert: string, change?: (text: string) => string): void {
    const copied = this.text.slice(this.cursor, at);
    // Each write adds two pieces, the copied text and its replacement, even when one of them is
    // empty. The pieces are therefore joined after 2048 writes.
    this.pieces.push(change ? change(copied) : copied, insert);
    this.cursor = end;
    if (this.pieces.length < PIECES) return;
    this.chunks.push(this.pieces.join(''));
    this.pieces = [];
  }
}

function rowSplices(text: string, scan: ScannedSheet, shift: Shift): readonly Splice[] {
  const { change } = shift;
  // A sheet without rows has nothing to renumber and no row whose format an inserted one could
  // take.
  const first = scan.rows[0];
  if (!first) return [];
  const formulas = formulaSplices(text, scan, shift);
  const end = rowEnd(text, scan.rows.at(-1)!);
  const out = new Rewriter(text, first.tag, formulas);
  if (change.axis === 'row') moveRows(text, scan, change, out);
  else moveColumns(text, scan, change, out);
  // All rows become one replacement, from the first row's tag to past the last row's closing tag,
  // with the rewritten formulas already inside it.
  return [{ at: first.tag, end, insert: out.finish(end) }];
}

/**
 * For a row with content, `end` may stand at its closing tag, which then has to be included. For
 * an empty row it is the end already.
 */
const rowEnd = (text: string, row: RowEntry): number =>
  row.empty || !text.startsWith('</', row.end) ? row.end : text.indexOf('>', row.end) + 1;

function formulaSplices(text: string, scan: ScannedSheet, shift: Shift): readonly Splice[] {
  const move = cellAfter(shift.change);
  const formulas = cellFormulas(text, scan).map(formula => placed(text, scan, formula));
  // Shared formulas are planned for all groups before a single cell is written, because what one
  // cell holds may depend on the others of its group.
  const plans = sharedPlans(sharedGroups(formulas), shift, move);
  return formulas.flatMap(formula => {
    // A deleted cell gets no splice. One inside a removed row or cell would still be waiting after
    // the removal and would set the Rewriter's cursor back, so that removed text was copied again.
    const to = move(formula);
    const insert = to && formulaAfter(text, formula, to, plans, shift);
    return insert === null ? [] : [{ at: formula.tag.start, end: formula.end, insert }];
  });
}

/** Rows and cells as Excel writes them, up to the row's number; and whatever among the cells is written otherwise. */
const NUMBERED = /(?<tag><c r="[A-Z]{1,3}|<row r=")\d+/g;
/**
 * The lookahead after the name keeps longer names that start with "c" or "row" out. A comment or
 * CDATA section counts as unusual because its text may look like a cell to NUMBERED.
 */
const UNUSUAL = /<c(?=[\s/>])(?! r="[A-Z]{1,3}\d+")|<row(?=[\s/>])(?! r="\d+")|<!/;

function moveRows(text: string, scan: ScannedSheet, change: LineChange, out: Rewriter): void {
  // Tested once for the whole table: a single unusual cell sends every moved row down the slower
  // way, which finds each cell by itself.
  const usual = !UNUSUAL.test(text.slice(scan.data.start, scan.data.end));
  const cells = new CellFinder(text, scan);
  const after = scan.rows.findIndex(row => row.r >= change.at);
  const moved = after < 0 ? [] : scan.rows.slice(after);
  if (change.insert) {
    // New rows go before the first row that moves. When none moves, they go after the last row.
    const at = moved[0]?.tag ?? rowEnd(text, scan.rows.at(-1)!);
    out.put(at, at, newRows(text, scan, change));
  }
  for (const row of moved) {
    const to = moveIndex(row.r, change);
    if (to === null) {
      out.put(row.tag, rowEnd(text, row), '');
      continue;
    }
    if (usual) {
      // This copies what lies before the row as it is. With rows 1, 2 and 7 stored and row 5
      // deleted, row 7 is the first to be handled, and without this step `pass` would give rows 1
      // and 2 the number 6 as well.
      out.put(row.tag, row.tag, '');
      // The group is called by name because the new number follows it directly, and its digits
      // could be read as part of a group's number.
      out.pass(row.end, between => between.replace(NUMBERED, `$<tag>${to}`));
      continue;
    }
    const tag = readTag(text, row.tag);
    if (!tag) continue;
    for (const { at, end, insert } of attrSplice(text, tag, 'r', String(to))) out.put(at, end, insert);
    // Only the digits of a cell's reference are replaced. A cell without a reference takes its
    // place from its row and neighbours, so nothing has to be written for it.
    for (const { named, digits, quote } of cells.in(row)) if (named) out.put(digits, quote, String(to));
  }
}

/** The inserted rows as Excel makes them: with the size, group and formats of the row above, but never hidden. */
function newRows(text: string, scan: ScannedSheet, change: LineChange): string {
  // The row above must be stored with exactly the number before the change. Where there is a gap,
  // no rows are written and the new ones stay standard.
  const above = scan.rows.find(row => row.r === change.at - 1);
  const tag = above && readTag(text, above.tag);
  if (!above || !tag) return '';
  // Only cells whose format differs from what the row, or else the column, already gives them are
  // worth repeating.
  const formats = cellsOf(text, above).filter(({ s, col }) => s !== 0 && s !== (above.style ?? columnStyle(scan, col)));
  if (formats.length === 0 && !['s', 'ht', 'outlineLevel'].some(name => tag.attrs.has(name))) return '';
  const start = tagWithAttr(text.slice(tag.start, tag.end), 'hidden', null, []);
  const open = opened(start);
  let made = '';
  // With row 4 above, a cell B4 of format 3 and rows 5 and 6 inserted, this writes a row 5 with an
  // empty B5 of format 3 and a row 6 with B6 alike. Values and formulas are not taken over.
  for (let r = change.at; r <= lastLine(change); r++) {
    const cells = formats.map(({ col, s }) => `<c r="${colName(col)}${r}" s="${s}"/>`).join('');
    const own = tagWithAttr(cells === '' ? `${open.slice(0, -1)}/>` : open, 'r', String(r), []);
    made += cells === '' ? own : `${own}${cells}</${tag.name}>`;
  }
  return made;
}

/**
 * The first range that holds the column decides. Column 0, asked for when inserting before the
 * first column, lies in none and gives 0.
 */
const columnStyle = (scan: ScannedSheet, col: number): number =>
  scan.cols.find(one => one.min <= col && col <= one.max)?.style ?? 0;

function moveColumns(text: string, scan: ScannedSheet, change: LineChange, out: Rewriter): void {
  const cells = new CellFinder(text, scan);
  const before = columnStyle(scan, change.at - 1);
  for (const row of scan.rows) {
    const tag = readTag(text, row.tag);
    // Only a single block such as "1:5" is rewritten; inserting two columns at 3 makes it "1:7". A
    // list of several blocks stays as it is.
    const spans = /^(\d+):(\d+)$/.exec(tag?.attrs.get('spans') ?? '');
    const hint = spans && moveSpan(Number(spans[1]), Number(spans[2]), change);
    if (tag && hint)
      for (const { at, end, insert } of attrSplice(text, tag, 'spans', hint.join(':'))) out.put(at, end, insert);

    /** The cell left of the inserted columns, whose format they take. */
    let left: CellSpot | null = null;
    // For a deletion there is nothing to make, so this starts as done. For an insertion it makes
    // sure that the new cells are written once per row.
    let made = !change.insert;
    for (const spot of cells.in(row)) {
      // Without a reference the cell's column would follow from its neighbours and shift wrongly
      // when they move, so the change stops here.
      if (!spot.named) throw new Error('edit: no r to set');
      const col = colNumber(text.slice(spot.letters, spot.digits));
      if (col < change.at) {
        if (col === change.at - 1) left = spot;
        continue;
      }
      // The new cells go in before the first cell at or right of the change, which keeps the row's
      // cells in the order of their columns.
      if (!made) {
        out.put(spot.start, spot.start, newCells(text, row, left, before, change));
        made = true;
      }
      const to = moveIndex(col, change);
      if (to === null) out.put(spot.start, cellEnd(text, spot.start), '');
      else out.put(spot.letters, spot.digits, colName(to));
    }
    // No cell stands at or right of the change, so the new ones follow directly after the one on
    // the left. Without that one there is no format to take.
    if (!made && left) {
      const end = cellEnd(text, left.start);
      out.put(end, end, newCells(text, row, left, before, change));
    }
  }
}

function cellEnd(text: string, start: number): number {
  const tag = readTag(text, start)!;
  return closeOf(text, tag)?.end ?? tag.end;
}

function newCells(text: string, row: RowEntry, left: CellSpot | null, column: number, change: LineChange): string {
  const s = left ? Number(readTag(text, left.start)?.attrs.get('s') ?? 0) : 0;
  // Format 0, or one that the row or column gives anyway, needs no stored cell.
  if (s === 0 || s === (row.style ?? column)) return '';
  let made = '';
  for (let col = change.at; col <= lastLine(change); col++) made += `<c r="${colName(col)}${row.r}" s="${s}"/>`;
  return made;
}

// ---- What stands before the cells ----

const VIEW_TAGS: ReadonlySet<string> = new Set(['pane', 'selection']);

function headSplices(text: string, scan: ScannedSheet, change: LineChange): readonly Splice[] {
  const end = scan.data.start;
  const splices: Splice[] = [];
  const dimension = findTag(text, 'dimension', 0, end);
  const ref = dimension?.attrs.get('ref');
  if (dimension && ref !== undefined) {
    const area = parseRange(ref);
    const moved = area && moveArea(area, change);
    // When nothing of the used area is left, or its reference cannot be read, the dimension
    // becomes A1.
    splices.push(...attrSplice(text, dimension, 'ref', moved ? areaText(moved) : 'A1'));
  }
  for (const tag of findTagsAmong(text, VIEW_TAGS, 0, end)) {
    splices.push(...(tag.local === 'pane' ? paneSplices(text, tag, change) : selectionSplices(text, tag, change)));
  }
  if (change.axis === 'col') splices.push(...columnSplices(text, end, change));
  return splices;
}

/** A cell's new place; a cell that went is followed by the one that took its place. */
export function followed(ref: string, change: LineChange): string | null {
  const cell = parseRef(ref);
  if (!cell) return null;
  // After rows 3 and 4 are deleted, B4 becomes B3 and B7 becomes B5. The limit keeps the place
  // within the sheet.
  const at = Math.min(change.at, axisEnd(change));
  const { row, col } = cellAfter(change)(cell) ?? (change.axis === 'row' ? { ...cell, row: at } : { ...cell, col: at });
  return `${colName(col)}${row}`;
}

function paneSplices(text: string, tag: TagRecord, change: LineChange): readonly Splice[] {
  const splices: Splice[] = [];
  const split = change.axis === 'row' ? 'ySplit' : 'xSplit';
  // Only a frozen pane counts its split in lines. For any other state, or a value that is no
  // number, this is 0 and the split stays.
  const frozen = tag.attrs.get('state')?.includes('frozen') ? Number(tag.attrs.get(split) ?? 0) || 0 : 0;
  if (frozen !== 0 && change.at <= frozen) {
    // With 3 frozen rows, inserting 2 at row 2 gives 5. Deleting rows 2 to 5 takes only the two
    // that are frozen, 3 - (3 - 2 + 1) = 1.
    const now = change.insert ? frozen + change.count : frozen - (Math.min(frozen, lastLine(change)) - change.at + 1);
    splices.push(...attrSplice(text, tag, split, String(now)));
  }
  const topLeft = followed(tag.attrs.get('topLeftCell') ?? '', change);
  if (topLeft !== null) splices.push(...attrSplice(text, tag, 'topLeftCell', topLeft));
  return splices;
}

function selectionSplices(text: string, tag: TagRecord, change: LineChange): readonly Splice[] {
  const splices: Splice[] = [];
  const active = followed(tag.attrs.get('activeCell') ?? '', change);
  if (active !== null) splices.push(...attrSplice(text, tag, 'activeCell', active));
  const sqref = tag.attrs.get('sqref');
  if (sqref !== undefined) {
    // A selection whose cells are all gone falls back to the active cell's new place, so that the
    // two still agree, and then to A1.
    splices.push(...attrSplice(text, tag, 'sqref', movedSqref(sqref, change) ?? active ?? 'A1'));
  }
  return splices;
}

/** Columns move with their widths; inserted ones are like the column to their left, but never hidden. */
function columnSplices(text: string, end: number, change: LineChange): readonly Splice[] {
  const { at, count, insert } = change;
  const splices: Splice[] = [];
  for (const list of findTags(text, 'cols', 0, end)) {
    const close = closeOf(text, list);
    const tags = close ? findTags(text, 'col', list.end, close.at) : [];
    const own: Splice[] = [];
    let left = 0;
    for (const tag of tags) {
      const min = Number(tag.attrs.get('min'));
      const max = Number(tag.attrs.get('max') ?? min);
      const span = moveSpan(min, max, change);
      const whole = { at: tag.start, end: closeOf(text, tag)?.end ?? tag.end };
      if (!span) {
        own.push({ ...whole, insert: '' });
        continue;
      }
      left++;
      // True for the range that holds the column just left of the inserted ones. Inserting at
      // column 1 has no such range.
      const beside = insert && at > 1 && min < at && max >= at - 1;
      if (!beside || !isTrue(tag.attrs.get('hidden') ?? null)) {
        // A range that ends just before the new columns is stretched over them: 2 to 4 with two
        // inserted at 5 becomes 2 to 6. One that runs on past that place is widened by moveSpan
        // already.
        const last = beside && max === at - 1 ? max + count : span[1];
        own.push(...attrSplice(text, tag, 'min', String(span[0])), ...attrSplice(text, tag, 'max', String(last)));
        continue;
      }
      const markup = text.slice(tag.start, whole.end);
      // Copies of the same element over other columns, so width and format carry over. Hidden
      // columns 2 to 6 with two inserted at 4 become 2 to 3 hidden, 4 to 5 shown and 6 to 8
      // hidden.
      const over = (from: number, to: number, hidden: boolean): string => {
        const ranged = tagWithAttr(tagWithAttr(markup, 'min', String(from), []), 'max', String(to), []);
        return hidden ? ranged : tagWithAttr(ranged, 'hidden', null, []);
      };
      // A hidden column of the standard width is stored with none: the new one is a standard column, too.
      const fresh = Number(tag.attrs.get('width')) === 0 ? '' : over(at, at + count - 1, false);
      const rest = max >= at ? over(at + count, span[1], true) : '';
      own.push({ ...whole, insert: over(min, at - 1, true) + fresh + rest });
    }
    // Excel refuses a column list with nothing in it.
    if (tags.length > 0 && left === 0) splices.push({ at: list.start, end: close!.end, insert: '' });
    else splices.push(...own);
  }
  return splices;
}

// ---- What stands after the cells ----

/** What becomes of a list's item: the splices inside it, or null for one that goes. */
type ItemAfter = readonly Splice[] | null;

function elementSplices(text: string, element: TopElement, change: LineChange, onSheet: OnSheet): readonly Splice[] {
  const { start, end, tag } = element;
  const gone: Splice = { at: start, end, insert: '' };
  // listAfter gives null when the last item has gone, and then the whole list is removed instead
  // of being left empty.
  const list = (item: string, after: (tag: TagRecord) => ItemAfter, kept?: (tag: TagRecord) => boolean) =>
    listAfter(text, tag, end, item, after, kept) ?? [gone];
  const cells = (item: TagRecord): ItemAfter => {
    // An item that has no readable cells gives null here too, and so goes.
    const sqref = movedSqref(item.attrs.get('sqref') ?? '', change);
    return sqref === null ? null : attrSplice(text, item, 'sqref', sqref);
  };
  const anchored = (item: TagRecord): ItemAfter => anchoredAfter(text, item, change, onSheet);

  switch (element.local) {
    case 'mergeCells':
      // A merge that shrinks to a single cell is no merge any more: A1:B1 without column B would
      // be A1 alone, so it is dropped.
      return list('mergeCell', item => refAfter(text, item, change, moved => !isOneCell(moved)));
    case 'hyperlinks':
      return list('hyperlink', item => refAfter(text, item, change));
    case 'ignoredErrors':
      return list('ignoredError', cells);
    case 'protectedRanges':
      return list('protectedRange', cells);
    case 'rowBreaks':
    case 'colBreaks':
      // Row breaks do not change when columns do, nor column breaks when rows do.
      if ((element.local === 'rowBreaks') !== (change.axis === 'row')) return [];
      return list(
        'brk',
        item => {
          const id = moveIndex(Number(item.attrs.get('id') ?? 0), change);
          return id === null ? null : attrSplice(text, item, 'id', String(id));
        },
        item => isTrue(item.attrs.get('man') ?? null),
      );
    case 'conditionalFormatting':
      // Each of these elements stands by itself in the sheet, not in a list with a count, so it is
      // removed directly when its cells are gone.
      return anchored(tag) ?? [gone];
    case 'dataValidations':
      return list('dataValidation', anchored);
    case 'autoFilter':
    case 'sortState':
      return filterSplices(text, element, change);
    case 'extLst':
      return extensionSplices(text, element, change, onSheet);
    default:
      return [];
  }
}

const isOneCell = ({ top, left, bottom, right }: Area): boolean => top === bottom && left === right;

function refAfter(text: string, tag: TagRecord, change: LineChange, stays = (_: Area) => true): ItemAfter {
  const area = areasOf(tag.attrs.get('ref') ?? '')[0];
  if (!area) return [];
  const moved = moveArea(area, change);
  if (!moved || !stays(moved)) return null;
  const now = areaText(moved);
  // Both sides are compared in areaText's form, so a reference that is merely written differently
  // is not touched when its cells stay.
  return now === areaText(area) ? [] : attrSplice(text, tag, 'ref', now);
}

/** An item that names no cells stays as it is. */
function anchoredAfter(text: string, tag: TagRecord, change: LineChange, onSheet: OnSheet): ItemAfter {
  const item = anchoredItem(text, tag);
  if (item === null || areasOf(item.sqref.text).length === 0) return [];
  return anchoredSplices(text, item, change, onSheet);
}

/** A list's items after the change, and its counts; null when it had items and none is left. */
function listAfter(
  text: string,
  list: TagRecord,
  end: number,
  local: string,
  after: (tag: TagRecord) => ItemAfter,
  manual?: (tag: TagRecord) => boolean,
): readonly Splice[] | null {
  const items = findTags(text, local, list.end, end);
  const left: TagRecord[] = [];
  const splices: Splice[] = [];
  for (const tag of items) {
    const own = after(tag);
    if (own === null) {
      splices.push({ at: tag.start, end: closeOf(text, tag)?.end ?? tag.end, insert: '' });
      continue;
    }
    left.push(tag);
    splices.push(...own);
  }
  // A list that had no items in the first place is not reported as emptied and stays.
  if (items.length > 0 && left.length === 0) return null;
  if (left.length === items.length) return splices;
  // A count is corrected only where the list states one.
  const count = (name: string, value: number): readonly Splice[] =>
    list.attrs.has(name) ? attrSplice(text, list, name, String(value)) : [];
  const breaks = manual ? count('manualBreakCount', left.filter(manual).length) : [];
  // The counts come first because they stand in the list's opening tag, before all of its items.
  return [...count('count', left.length), ...breaks, ...splices];
}

/** A filter or a sort, with what it holds inside itself. */
function filterSplices(text: string, { tag, end }: TopElement, change: LineChange): readonly Splice[] {
  const splices: Splice[] = [];
  // Records the new reference and also returns both areas, since the column numbers of a filter
  // are worked out from its old and new left edge.
  const moved = (one: TagRecord, what: string): { readonly was: Area; readonly now: Area } | null => {
    const was = parseRange(one.attrs.get('ref') ?? '');
    if (!was) return null;
    const now = moveArea(was, change);
    if (!now) throw new Error(`edit: ${what} the change takes away — the rail refuses that`);
    splices.push(...attrSplice(text, one, 'ref', areaText(now)));
    return { was, now };
  };
  if (tag.local === 'autoFilter') {
    const area = moved(tag, 'a filter');
    if (area && change.axis === 'col') {
      for (const column of findTags(text, 'filterColumn', tag.end, end)) {
        // colId counts from the filter's left column. In C1:F9, colId 2 is column E; with one
        // column inserted at D it becomes F while the filter still starts at C, so the new colId
        // is 3.
        const to = moveIndex(area.was.left + Number(column.attrs.get('colId') ?? 0), change);
        if (to === null) {
          throw new Error('edit: a filtered column the change takes away — the rail refuses that');
        }
        splices.push(...attrSplice(text, column, 'colId', String(to - area.now.left)));
      }
    }
  }
  // The search starts at the element's own tag, so it finds a sortState that stands alone as well
  // as one inside a filter.
  for (const local of ['sortState', 'sortCondition']) {
    for (const sort of findTags(text, local, tag.start, end)) moved(sort, 'a sort');
  }
  return splices;
}

/** The rules and dropdowns of the extension list. Excel writes no empty list, so an extension left empty goes. */
function extensionSplices(text: string, element: TopElement, change: LineChange, onSheet: OnSheet): readonly Splice[] {
  const splices: Splice[] = [];
  const extensions = findTags(text, 'ext', element.tag.end, element.end);
  let gone = 0;
  for (const ext of extensions) {
    const end = closeOf(text, ext)?.end ?? ext.end;
    let empty = false;
    const own: Splice[] = [];
    for (const [lists, item] of [
      ['conditionalFormattings', 'conditionalFormatting'],
      ['dataValidations', 'dataValidation'],
    ] as const) {
      const list = findTag(text, lists, ext.end, end);
      if (!list) continue;
      const close = closeOf(text, list)?.at ?? list.end;
      const after = listAfter(text, list, close, item, tag => anchoredAfter(text, tag, change, onSheet));
      // Null means that a list had items and lost them all. An extension that never had such a
      // list is not counted as empty and is kept.
      empty ||= after === null;
      own.push(...(after ?? []));
    }
    if (empty) {
      gone++;
      splices.push({ at: ext.start, end, insert: '' });
    } else splices.push(...own);
  }
  // When every extension goes, the whole list goes in one splice that replaces the single ones;
  // both together would overlap.
  return gone > 0 && gone === extensions.length ? [{ at: element.start, end: element.end, insert: '' }] : splices;
}

// ---- A sheet that reads the one that changes ----

const FORMULAS: ReadonlySet<string> = new Set(['formula', 'formula1', 'formula2', 'f']);

/** Another sheet's formulas; its cells stay where they are. `onSheet` must not accept a reference without a prefix. */
export function shiftFormulasOn(text: string, change: LineChange, onSheet: OnSheet): string {
  // A quick way out before the costly scan, for a sheet that cannot name another one.
  if (!mayNameSheets(text)) return text;
  const scan = scanSheet(text);
  const shift: Shift = { change, onSheet, here: false };
  const formulas = cellFormulas(text, scan);
  // Only a text with a sheet's name can read another sheet; the copies of a shared formula hold none of their own.
  const naming = formulas.filter(formula => formula.text.includes('!'));
  const splices: Splice[] = [];
  if (naming.length > 0) {
    // The numbers of the shared groups in which some formula names a sheet. The other cells of
    // such a group have no text to search, so they are found by this number.
    const shared = new Set(
      naming.flatMap(({ tag }) => (tag.attrs.get('t') === 'shared' ? (tag.attrs.get('si') ?? '') : [])),
    );
    const read = formulas.filter(
      ({ tag, text: own }) =>
        own.includes('!') || (tag.attrs.get('t') === 'shared' && shared.has(tag.attrs.get('si') ?? '')),
    );
    const cells: readonly PlacedFormula[] = read.map(formula => placed(text, scan, formula));
    // The cells of this sheet keep their places; only what their formulas refer to moves.
    const stays: MoveCell = (cell: CellPlace) => ({ row: cell.row, col: cell.col });
    // A group whose master formula shiftFormula reports as bad is left out and gets no plan.
    const groups = new Map(
      [...sharedGroups(cells)].filter(([, { master }]) => !shiftFormula(master.text, change, onSheet).bad),
    );
    const plans = sharedPlans(groups, shift, stays);
    for (const cell of cells) {
      const insert = formulaAfter(text, cell, cell, plans, shift);
      if (insert !== null) splices.push({ at: cell.tag.start, end: cell.end, insert });
    }
  }
  // The search begins after the cell table, because "f" is also the name of a cell's formula and
  // those have been handled above.
  for (const { from, to, text: own } of formulaElements(text, FORMULAS, afterCells(text, scan.rows.at(-1)?.end))) {
    // A formula without "!" names no other sheet and is left alone, which also spares the work of
    // parsing it.
    const now = own.includes('!') ? shiftFormula(own, change, onSheet) : null;
    if (now?.changed) splices.push({ at: from, end: to, insert: encodeFormula(now.text) });
  }
  return applySplices(text, splices, 'formula');
}
