/**
 * The rows the grid asks for: for every cell that draws anything its look, the text exactly as Excel shows it in the room
 * the cell has, and what else the grid needs to draw it. What tables, colour rules and sparklines lay over cells is in
 * the looks already.
 */
import type { Cell, DrawnLook, RowCells, SparkDraw } from '../../bridge/types.ts';
import { shownFormula } from '../../xlsx/calc/typedformula.ts';
import { cellWidth } from '../../xlsx/display/fit.ts';
import type { RuleLook, TableLook } from '../../xlsx/display/types.ts';
import { numberText } from '../../xlsx/numbers/fullnumber.ts';
import { formatValue } from '../../xlsx/numbers/numfmt.ts';
import type { CellWidth } from '../../xlsx/numbers/types.ts';
import { sameValue } from '../../xlsx/rail/samevalue.ts';
import { numberOf } from '../../xlsx/read/cellvalue.ts';
import { extent } from '../../xlsx/read/geometry.ts';
import { cutText } from '../../xlsx/read/strings.ts';
import type { Area, CellRecord, Look, ShownCell, StyleFacts } from '../../xlsx/read/types.ts';
import { cellIn, cellsAt, type SheetCells } from './cells.ts';
import { ruledLook, rulesOf, sparksOf, tabled, tablesOf } from './givenlooks.ts';
import { geometryOf } from './layout.ts';
import { asSeen } from './longtexts.ts';
import { runsOn } from './richtext.ts';
import type { PreparedView, SheetGeometry } from './types.ts';
import { valueShown } from './values.ts';

/** The most rows one request answers. */
export const MAX_ROWS = 2000;

export function sheetRows(prep: PreparedView, index: number, first: number, last: number): RowCells {
  const cells = cellsAt(prep, index);
  if (cells === null) return [];
  const from = Math.max(1, Math.floor(first) || 1);
  const to = Math.min(Math.floor(last) || from, from + MAX_ROWS - 1);
  if (to < from) return [];

  const { reader } = prep;
  const { sheet } = cells;
  const geometry = geometryOf(prep, sheet);
  const widthOf = widthsOn(prep, geometry);
  const laid = laidOnRun(prep, index, cells, from, to);
  const withRuns = runsOn(prep, sheet);
  const styleOf = (row: number, col: number, format: number): number | DrawnLook => {
    const over = laid?.get(row)?.get(col);
    return over === undefined ? format : drawnLook(prep, format, over);
  };

  const drawn = new Map<number, Cell[]>();
  for (const entry of cells.entries(from, to)) {
    const sent: Cell[] = [];
    for (const cell of cells.cellsIn(entry)) {
      const { row, col, s } = cell;
      const over = laid?.get(row)?.get(col);
      const shown = reader.display(sheet, cell, widthOf(cell));
      if (sheet.views.showFormulas) {
        const text = cutText(formulaViewText(prep, cells, cell, shown));
        if (text === '' && s === 0 && over === undefined) continue;
        sent.push([col, styleOf(row, col, s), text, text === '' ? 'blank' : 'formula', null, -1, '', false]);
      } else if (shown !== null) {
        const style = withRuns(cell, shown, styleOf(row, col, s), over?.rule?.font);
        sent.push(shownCell(prep, cell, shown, style, over?.rule, widthOf));
      } else if (s !== 0 || over !== undefined) {
        sent.push(lookAlone(col, styleOf(row, col, s)));
      }
    }
    drawn.set(entry.r, sent);
  }

  const rows = laid === null ? [...drawn] : withEmptyPlaces(drawn, laid, cells, styleOf);
  const lookOf = (style: Cell[1]): DrawnLook =>
    typeof style === 'object' ? style : (prep.looks[style] ?? (prep.looks[0] as Look));
  const { colPx, merges } = geometry;
  return asSeen(rows, { colPx, isJoined: (row, col) => merges.has(`${row}:${col}`), lookOf });
}

/** The rows with the places that have no cell of their own, but something laid over them. */
function withEmptyPlaces(
  drawn: Map<number, Cell[]>,
  laid: LaidPlaces,
  cells: SheetCells,
  styleOf: (row: number, col: number, format: number) => number | DrawnLook,
): RowCells {
  for (const [row, places] of laid) {
    const known = cells.row(row);
    const format = cells.entry(row)?.style ?? null;
    const sent = drawn.get(row) ?? [];
    for (const col of places.keys()) {
      if (cellIn(known, col) !== null) continue;
      sent.push(lookAlone(col, styleOf(row, col, format ?? cells.columnFormat(col))));
    }
    sent.sort((a, b) => a[0] - b[0]);
    drawn.set(row, sent);
  }
  return [...drawn].sort((a, b) => a[0] - b[0]);
}

const lookAlone = (col: number, style: number | DrawnLook): Cell => [col, style, '', 'blank', null, -1, '', false];

function shownCell(
  { book, reader }: PreparedView,
  cell: CellRecord,
  shown: ShownCell,
  style: number | DrawnLook,
  rule: RuleLook | undefined,
  widthOf: WidthOf,
): Cell {
  const { text, kind, color, fill, hashes } = shown;
  if (rule?.hideValue) return [cell.col, style, '', kind, null, -1, '', false];
  const fillAt = fill?.at ?? -1;
  const fillChar = fill?.ch ?? '';
  if (rule?.numFmt === undefined || kind !== 'number') {
    return [cell.col, style, text, kind, color, fillAt, fillChar, hashes];
  }
  const again = formatValue(numberOf(cell, book.date1904) ?? 0, rule.numFmt, {
    locale: reader.locale,
    date1904: book.date1904,
    width: widthOf(cell),
  });
  const now = again.hashes ? '#'.repeat(Math.max(1, text.length)) : again.text;
  return [cell.col, style, now, kind, again.color, fillAt, fillChar, hashes];
}

type WidthOf = (cell: CellRecord) => CellWidth | undefined;

/**
 * The room of each cell: its column's, or that of every column of the merged area it begins. One whose text shrinks has room
 * for any, and so has one whose text is turned: it does not run along the column's width.
 */
function widthsOn({ looks }: PreparedView, { dpr, colPx, merges }: SheetGeometry): WidthOf {
  // A screen has few widths and sizes.
  const known = new Map<string, CellWidth>();
  return ({ row, col, s }) => {
    const { font, align } = (looks[s] ?? looks[0])!;
    if (align.rotation !== 0 || (align.shrink && !align.wrap)) return undefined;
    const merged = merges.size === 0 ? undefined : merges.get(`${row}:${col}`);
    let px = colPx(col);
    if (merged !== undefined) {
      px = 0;
      for (let at = merged.left; at <= merged.right; at++) px += colPx(at);
    }
    const { size: sizePt, name } = font;
    const key = `${px} ${sizePt} ${name}`;
    let width = known.get(key);
    if (width === undefined) known.set(key, (width = cellWidth(px, { dpr, sizePt, font: name })));
    return width;
  };
}

// ---- What lies over the cells ---------------------------------------------------------------------------------------

type LaidLooks = { table?: TableLook; rule?: RuleLook; spark?: SparkDraw };

/** By row, then column. */
type LaidPlaces = Map<number, Map<number, LaidLooks>>;

/** Null where nothing lies over any place of the run. */
function laidOnRun(
  prep: PreparedView,
  index: number,
  cells: SheetCells,
  first: number,
  last: number,
): LaidPlaces | null {
  const places: LaidPlaces = new Map();
  const at = (row: number, col: number): LaidLooks => {
    let line = places.get(row);
    if (line === undefined) places.set(row, (line = new Map()));
    let laid = line.get(col);
    if (laid === undefined) line.set(col, (laid = {}));
    return laid;
  };
  for (const { area, engine } of tablesOf(prep, index)) {
    const right = Math.min(area.right, reachOf([area], cells));
    for (let row = Math.max(first, area.top); row <= Math.min(last, area.bottom); row++) {
      for (let col = area.left; col <= right; col++) {
        const look = places.get(row)?.get(col) === undefined ? engine.look(row, col) : null;
        if (look !== null) at(row, col).table = withoutBeatenLines(prep, cells, look, row, col);
      }
    }
  }
  const rules = rulesOf(prep, index);
  const ruled = rules?.rules.flatMap(({ areas }) => areas) ?? [];
  const looks = rules?.forRows(first, last, reachOf(ruled, cells)) ?? new Map<string, RuleLook>();
  for (const [key, rule] of looks) at(...placeOf(key)).rule = rule;
  for (const [key, spark] of sparksOf(prep, index)) {
    const [row, col] = placeOf(key);
    if (row >= first && row <= last) at(row, col).spark = spark;
  }
  return places.size === 0 ? null : places;
}

function placeOf(key: string): [row: number, col: number] {
  const colon = key.indexOf(':');
  return [Number(key.slice(0, colon)), Number(key.slice(colon + 1))];
}

/** How far what lies over these areas is drawn: over whole rows as far as the sheet is used, or a screen's width. */
const reachOf = (areas: readonly Area[], { sheet }: SheetCells): number =>
  areas
    .filter(({ left, right }) => right - left < 1024)
    .reduce((reach, { right }) => Math.max(reach, right), Math.max(64, extent(sheet).maxCol));

const FACING = [
  ['left', 0, -1, 'right'],
  ['right', 0, 1, 'left'],
  ['top', -1, 0, 'bottom'],
  ['bottom', 1, 0, 'top'],
] as const;

/** Of the edge two cells share, a cell's own line beats a table's. */
function withoutBeatenLines(
  { looks }: PreparedView,
  cells: SheetCells,
  look: TableLook,
  row: number,
  col: number,
): TableLook {
  const beaten = FACING.filter(([side, down, across, facing]) => {
    const other = look.border[side] === undefined ? null : cells.at(row + down, col + across);
    return other !== null && looks[other.s]?.border[facing] != null;
  }).map(([side]) => side as string);
  if (beaten.length === 0) return look;
  let known = beatenLooks.get(look);
  if (known === undefined) beatenLooks.set(look, (known = new Map()));
  const sides = beaten.join(' ');
  let left = known.get(sides);
  if (left === undefined) {
    const border = Object.fromEntries(Object.entries(look.border).filter(([side]) => !beaten.includes(side)));
    known.set(sides, (left = { ...look, border }));
  }
  return left;
}

/** A table's looks without some of their lines, by these. */
const beatenLooks = new WeakMap<TableLook, Map<string, TableLook>>();

/** What a table's looks come to over the workbook's. Tables of several workbooks may share one. */
const tabledLooks = new WeakMap<TableLook, WeakMap<Look, Look>>();

function tabledLook({ looks, reader }: PreparedView, format: number, table: TableLook): Look {
  let known = tabledLooks.get(table);
  if (known === undefined) tabledLooks.set(table, (known = new WeakMap()));
  const plain = looks[0] as Look;
  const base = looks[format] ?? plain;
  let look = known.get(base);
  if (look === undefined) known.set(base, (look = tabled(base, table, plain, hasOwnInk(reader.styles, format))));
  return look;
}

/** Whether a format's letters have another colour than the workbook's first font names, be both black. */
const hasOwnInk = ({ fonts, xfs }: StyleFacts, format: number): boolean =>
  !sameValue(fonts[xfs[format]?.fontId ?? 0]?.color ?? null, fonts[0]?.color ?? null);

/** What the looks of colour rules come to over others. Most cells under rules have one of a few, each the same record. */
const ruledLooks = new WeakMap<RuleLook, Map<Look, DrawnLook>>();

function withRule(base: Look, rule: RuleLook): DrawnLook {
  let known = ruledLooks.get(rule);
  if (known === undefined) ruledLooks.set(rule, (known = new Map()));
  let look = known.get(base);
  if (look === undefined) known.set(base, (look = ruledLook(base, rule)));
  return look;
}

function drawnLook(prep: PreparedView, format: number, { table, rule, spark }: LaidLooks): DrawnLook {
  const { looks } = prep;
  const own = table === undefined ? (looks[format] ?? (looks[0] as Look)) : tabledLook(prep, format, table);
  const look = rule === undefined ? own : withRule(own, rule);
  return spark === undefined ? look : { ...look, spark };
}

// ---- A sheet shown with its formulas --------------------------------------------------------------------------------

function formulaViewText(prep: PreparedView, cells: SheetCells, cell: CellRecord, shown: ShownCell | null): string {
  const formula = isHidden(prep, cells, cell)
    ? null
    : (cells.formulas.own(cell) ?? cells.formulas.olderArray(cell)?.text ?? null);
  if (formula !== null) return shownFormula(formula);
  if (shown === null) return '';
  const { kind, v } = valueShown(prep, cells, cell);
  if (kind === 'n') return numberText(v);
  return kind === 'b' ? String(v).toUpperCase() : (v ?? '');
}

/** The cell's formula is kept from sight: the sheet is locked, and the cell's format hides it then. */
export const isHidden = (
  { reader }: PreparedView,
  cells: SheetCells,
  { row, col }: { readonly row: number; readonly col: number },
): boolean => cells.lock.on && reader.styles.xfs[cells.formatAt(row, col)]?.hidden === true;
