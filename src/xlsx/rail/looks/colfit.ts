/**
 * How wide columns have to be for what their cells show: texts, and numbers as their formats write them. One cell whose
 * width is not known leaves its whole column as it is.
 */
import { fittedTo, onlyScaleUnmeasured, type Screen, tableFor, wholeWidth } from '../../display/textwidth.ts';
import type { TextFont } from '../../display/types.ts';
import { EN_US, formatValue, padsIn } from '../../numbers/numfmt.ts';
import { partText } from '../../read/parts.ts';
import { findTag } from '../../read/tags.ts';
import type { Area } from '../../read/types.ts';
import { colName } from '../../read/view.ts';
import { cellRef, inArea } from '../areas.ts';
import { eachFileCell, HOLDS, MIXED } from '../cellindex.ts';
import { cellOf, frame, standardDigit } from '../frame.ts';
import { partOfSheet } from '../identity.ts';
import { placeKey } from '../kinds.ts';
import { refuse } from '../state.ts';
import type { CellValue, PlaceKey, RailState, Refusal } from '../types.ts';
import { objectsNow } from './formatchecks.ts';
import { shownBy } from './looks.ts';
import { formatOfNeed } from './numfmt.ts';
import { fontWords, heightLookOf, heldValue } from './rowlooks.ts';
import { needAt } from './styled.ts';

type ColumnPixels = { readonly ok: true; readonly widest: ReadonlyMap<number, number> };

/** The button that sifts by a table's column stands in its heading, in CSS pixels. */
const BUTTON = 16;

/** The device pixels that each column's cells need, or the first thing in one that cannot be fitted to. */
export function columnPixels(rail: RailState, part: string, area: Area): ColumnPixels | Refusal {
  const state = rail.ask.styled(rail);
  const joins = rail.ask.mergesNow(rail, part);
  const headings = headingsWithButtons(rail, part);
  const screen: Screen = { dpr: rail.dpr, unit: standardDigit(rail) };
  const widest = new Map<number, number>();
  const problems = new Map<number, string>();
  const seen = new Set<PlaceKey>();

  const fit = (row: number, col: number, marks: number): void => {
    if (problems.has(col)) return;
    const made = state.cells.get(placeKey(part, row, col));
    const value = heldValue(rail, part, row, col, cellOf(rail, part, row, col).cell, made?.value ?? null, true);
    if (value.kind === 'blank' || joins.some(join => inArea({ row, col }, join))) return;
    const need = needAt(rail, state, part, row, col);
    const { font: own, wrap, rotation } = heightLookOf(rail, need);
    const heading = headings.some(one => inArea({ row, col }, one));
    const font = heading ? { ...own, bold: true } : own;
    const ref = cellRef(row, col);
    const drag = `Drag the edge of column ${colName(col)} instead.`;
    // What nobody measured comes first: it is the cause whatever the cell holds.
    if (tableFor(font, rail.dpr) === null) {
      const scale = onlyScaleUnmeasured(font, rail.dpr) ? ` on a screen at ${Math.round(rail.dpr * 100)}%` : '';
      const unknown = `${ref} is in ${fontWords(font)}, and how wide Excel lays that out${scale} is not known here.`;
      problems.set(col, `${unknown} ${drag}`);
    } else if (wrap || rotation) {
      problems.set(col, `${ref}'s text wraps or is turned, and fitting a column to that is not built yet.`);
    } else if (Number(shownBy(rail, need, 'indent')) > 0) {
      problems.set(col, `${ref} is indented, and fitting a column to that is not built yet. ${drag}`);
    } else if (marks & MIXED && !made?.value) {
      problems.set(col, `${ref} has formatting of its own inside it, and fitting a column to that is not built yet.`);
    } else {
      const width = shownWidth(rail, value, formatOfNeed(rail, need).code, font);
      const px = width === null ? null : fittedTo(width, font, screen);
      if (px === null) problems.set(col, `${ref} has a character Excel was not asked the width of. ${drag}`);
      else widest.set(col, Math.max(widest.get(col) ?? 0, px + (heading ? Math.round(BUTTON * rail.dpr) : 0)));
    }
  };

  eachFileCell(rail, part, area, ({ row, col, marks }) => {
    const key = placeKey(part, row, col);
    seen.add(key);
    if (marks & HOLDS || state.cells.get(key)?.value) fit(row, col, marks);
  });
  for (const [key, cell] of state.cells) {
    if (cell.part === part && cell.value && inArea(cell, area) && !seen.has(key)) fit(cell.row, cell.col, 0);
  }
  for (let col = area.left; col <= area.right; col++) {
    const problem = problems.get(col);
    if (problem) return refuse(problem);
  }
  return { ok: true, widest };
}

/** The pixels of what the cell shows; null where a character of it has no width. */
export function shownWidth(
  { reader, book, dpr }: RailState,
  value: CellValue,
  code: string,
  font: TextFont,
): number | null {
  const widthOf = (text: string): number | null => wholeWidth(text, font, { dpr });
  if (value.kind === 'e') return widthOf(String(value.v));
  const locale = reader.locale ?? EN_US;
  const { text, hashes } = formatValue(value.v, code, { locale, date1904: book.date1904 });
  const parts = [hashes ? '' : text, ...(hashes ? [] : padsIn(value.v, code))].map(widthOf);
  // Each of these stands in the text as a space already.
  let width = -(parts.length - 1) * (widthOf(' ') ?? 0);
  // Excel keeps room for one digit more where General writes a point.
  if (value.kind === 'n' && code === 'General' && text.includes(locale.decimal)) {
    width += (widthOf('0') ?? 0) - (widthOf(locale.decimal) ?? 0);
  }
  for (const part of parts) {
    if (part === null) return null;
    width += part;
  }
  return width;
}

function headingsWithButtons(rail: RailState, part: string): readonly Area[] {
  const { pkg } = frame(rail).view;
  return objectsNow(rail).tables.flatMap(({ sheet, area, headerRows, part: table }) =>
    headerRows === 1 && partOfSheet(rail, sheet) === part && findTag(partText(pkg, table), 'autoFilter')
      ? [{ ...area, bottom: area.top }]
      : [],
  );
}
