/**
 * How high rows are drawn that were never fitted to what they hold. Excel writes a height for each row that is not of the
 * usual one, and fits rows without a height when it opens a file. Text files have none, nor have workbooks that other
 * programs write, nor rows whose new height this app could not know: at the usual height such a row would show the last
 * line of its text alone, or the lower half of large letters.
 *
 * This is for the screen only, so widths that nobody measured are taken as near as they come. None of it is ever written.
 */
import { advancesIn } from '../../xlsx/display/advances.ts';
import { riseFall } from '../../xlsx/display/heights.ts';
import { linesWithin } from '../../xlsx/display/textwidth.ts';
import { areaAt } from '../../xlsx/formula/areaindex.ts';
import { findTag, flagAttr } from '../../xlsx/read/tags.ts';
import type { Look, ReaderSheet, RowEntry } from '../../xlsx/read/types.ts';
import { cellsAt, type SheetCells } from './cells.ts';
import type { PreparedView, SheetGeometry } from './types.ts';
import { valueShown } from './values.ts';

/** The highest a row can be: 409.5 points. */
const HIGHEST = 546;

const FEW_LOOKS = 200;

/** The heights in CSS pixels by row, of those alone that are higher than usual. */
export function fittedRows(
  prep: PreparedView,
  cells: SheetCells,
  usual: number,
  geometry: Pick<SheetGeometry, 'dpr' | 'colPx'>,
): ReadonlyMap<number, number> {
  const heights = new Map<number, number>();
  const { sheet } = cells;
  const { dpr } = geometry;
  const plain = lineOf(prep.looks[0]?.font ?? USUAL, dpr);
  /** The looks that can need more than the usual height, and how high a line in each one is. */
  const tall = new Map<number, number>();
  for (const [s, { align, font }] of prep.looks.entries()) {
    const line = lineOf(font, dpr);
    if (line > plain || align.wrap || align.rotation !== 0) tall.set(s, line > plain ? line : 0);
  }
  if (tall.size === 0) return heights;
  // Of very many looks each row's cells are asked at once.
  const looks = tall.size > FEW_LOOKS ? '\\d+' : [...tall.keys()].join('|');
  const named = new RegExp(`\\ss\\s*=\\s*["'](?:${looks})["']`);
  /** What texts need by their look and room: thousands of cells may share a long one. */
  const known = new Map<string, Map<string, number>>();
  const once = (text: string, kind: string, measure: () => number): number => {
    let heights = known.get(kind);
    if (heights === undefined) known.set(kind, (heights = new Map()));
    let height = heights.get(text);
    if (height === undefined) heights.set(text, (height = measure()));
    return height;
  };
  for (const row of neverFitted(sheet)) {
    if (!named.test((row.own ?? sheet.text).slice(row.tag, row.end))) continue;
    let px = Math.max(usual, tall.get(row.style ?? -1) ?? 0);
    for (const cell of row.empty ? [] : cells.cellsIn(row)) {
      const line = tall.get(cell.s);
      // Excel fits no row to joined cells.
      if (line === undefined || areaAt(sheet.merges, row.r, cell.col)) continue;
      const { align, font } = prep.looks[cell.s]!;
      px = Math.max(px, line);
      if (align.rotation !== 0) {
        const text = prep.reader.display(sheet, cell)?.text ?? '';
        px = Math.max(
          px,
          once(text, `${cell.s}`, () => turnedHeight(text, align.rotation, font, dpr)),
        );
      } else if (align.wrap) {
        const value = valueShown(prep, cells, cell);
        const room = geometry.colPx(cell.col);
        if (value.kind !== 's') continue;
        px = Math.max(
          px,
          once(value.v, `${cell.s} ${room}`, () => wrappedHeight(value.v, font, room, dpr)),
        );
      }
    }
    if (px > usual) heights.set(row.r, Math.min(px, HIGHEST));
  }
  return heights;
}

/** Whether another text in the cell can make its row another height on the screen. */
export function fitsRow(prep: PreparedView, index: number, row: number, col: number): boolean {
  const cells = cellsAt(prep, index);
  const entry = cells?.sheet.rows[cells.sheet.rowIndex.get(row) ?? -1];
  if (!cells || entry === undefined || entry.height !== null || isMarked(cells.sheet, entry)) return false;
  const align = prep.looks[cells.at(row, col)?.s ?? 0]?.align;
  return align !== undefined && (align.wrap || align.rotation !== 0);
}

/** Excel marks each row it writes with its text's descent; such a row is as high as it says. */
const MARK = 'dyDescent';

const isMarked = ({ text }: ReaderSheet, row: RowEntry): boolean =>
  (row.own ?? text).slice(row.tag, row.start).includes(MARK);

/** Rows that neither Excel nor this app gave a height: also those written here into a workbook of Excel's, once saved. */
function neverFitted(sheet: ReaderSheet): readonly RowEntry[] {
  const { rows, text, format, around } = sheet;
  // The next mark of the text is looked for once, not for each of a hundred thousand rows.
  let mark = -1;
  const markedInText = ({ tag, start }: RowEntry): boolean => {
    if (mark < tag) mark = text.indexOf(MARK, tag);
    if (mark < 0) mark = text.length;
    return mark < start;
  };
  const found = rows.filter(
    row =>
      row.height === null &&
      !row.hidden &&
      !(row.empty && row.style === null) &&
      !(row.own === null ? markedInText(row) : isMarked(sheet, row)),
  );
  // A usual height that was set by hand holds for every row without another.
  const fixed = found.length > 0 && format.present && flagAttr(findTag(around, 'sheetFormatPr'), 'customHeight');
  return fixed ? [] : found;
}

type Font = Look['font'];

const USUAL = { name: 'Calibri', size: 11, bold: false, italic: false, vertAlign: null };

/** One line of a font in CSS pixels. */
function lineOf(font: Pick<Font, 'name' | 'size' | 'bold' | 'italic' | 'vertAlign'>, dpr: number): number {
  const em = Math.round(((font.size * 96) / 72) * dpr);
  const [rise, fall] = riseFall(font, { dpr }) ?? [em, Math.round(em / 4) + 1];
  return (rise + fall) / dpr;
}

/** A text as the window draws it, in CSS pixels. */
function widthsIn(font: Font): (text: string) => number {
  const advance = advancesIn(font);
  return text => {
    let width = 0;
    for (const char of text) width += advance(char);
    return (width * font.size * 96) / 72;
  };
}

/** What stays free beside a text in its cell, or before and after a turned one, in CSS pixels. */
const BESIDE = 7;

function wrappedHeight(text: string, font: Font, colPx: number, dpr: number): number {
  if (colPx === 0) return 0;
  const line = lineOf(font, dpr);
  const most = Math.ceil(HIGHEST / line);
  const { lines } = linesWithin(text, colPx - BESIDE, widthsIn(font), { most }) ?? { lines: 1 };
  return lines === 1 ? 0 : lines * line;
}

/** Text whose letters stand one below another has this for its angle. */
const STACKED = 255;

function turnedHeight(text: string, rotation: number, font: Font, dpr: number): number {
  const line = lineOf(font, dpr);
  if (rotation === STACKED) return Array.from(text).length * line;
  // Past a right angle the file counts on from 90 for text turned down.
  const angle = ((rotation > 90 ? rotation - 90 : rotation) * Math.PI) / 180;
  const width = widthsIn(font)(text) + BESIDE;
  return Math.sin(angle) * width + Math.cos(angle) * line;
}
