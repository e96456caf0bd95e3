/**
 * How wide columns have to be for what their cells show: texts, and numbers as their formats write them. Where nobody knows
 * how wide Excel lays a cell out, the column takes the likely width, which is rather wider.
 */
import { fittedPx, likelyPx, type Screen, type Stretch } from '../../display/textwidth.ts';
import type { TextFont } from '../../display/types.ts';
import { areaAt } from '../../formula/areaindex.ts';
import { EN_US, formatValue, padsIn } from '../../numbers/numfmt.ts';
import { partText } from '../../read/parts.ts';
import { runsIn } from '../../read/strings.ts';
import { findTag } from '../../read/tags.ts';
import type { Area, CellRecord, RichRun } from '../../read/types.ts';
import { cellRef, inArea } from '../areas.ts';
import { eachFileCell, FILLED, MIXED } from '../cellindex.ts';
import { cellOf, frame, framed, standardDigit } from '../frame.ts';
import { partOfSheet } from '../identity.ts';
import { placeKey } from '../kinds.ts';
import { stretchesOf } from '../lookedtexts.ts';
import { objectsNow } from '../objects.ts';
import type { CellValue, PlaceKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { shownBy } from './looks.ts';
import { formatOfNeed } from './numfmt.ts';
import { heightLookOf, valueIn } from './rowlooks.ts';
import { needAt } from './styled.ts';

/** A column's widest cell in device pixels; where it is only `likely`, Excel may come to a few less. */
type Widest = { readonly px: number; readonly likely: boolean };

type ColumnPixels = {
  /** Of each column that shows something. */
  readonly widest: ReadonlyMap<number, Widest>;
  /** A cell whose text wraps or is turned, which takes no part. */
  readonly apart: string | null;
};

/** The button that sifts by a table's column stands in its heading, in CSS pixels. */
const BUTTON = 16;

/** What the cells of each column need. */
export function columnPixels(rail: RailState, part: string, area: Area): ColumnPixels {
  const state = rail.ask.styled(rail);
  const joins = rail.ask.mergesNow(rail, part);
  const headings = headingsWithButtons(rail, part);
  const screen: Screen = { dpr: rail.dpr, unit: standardDigit(rail) };
  const widest = new Map<number, Widest>();
  let apart: string | null = null;
  const seen = new Set<PlaceKey>();

  const fit = (row: number, col: number, marks: number): void => {
    const made = state.cells.get(placeKey(part, row, col));
    const { cell } = cellOf(rail, part, row, col);
    const value = valueIn(rail, part, row, col, cell, made?.value ?? null, true);
    if (value.kind === 'blank' || areaAt(joins, row, col)) return;
    const need = needAt(rail, state, part, row, col);
    const { font: own, wrap, rotation } = heightLookOf(rail, need);
    // A number never wraps.
    if (rotation || (wrap && value.kind === 's')) {
      apart ??= cellRef(row, col);
      return;
    }
    const heading = headings.some(one => inArea({ row, col }, one));
    const font = heading ? { ...own, bold: true } : own;
    const text = widthText(value, formatOfNeed(rail, need).code, rail);
    const indent = Number(shownBy(rail, need, 'indent')) || 0;
    const put = made?.value ? (stretchesOf(made.value.value) ?? '') : null;
    const mixed = stretched(
      put !== null ? runsIn(put, 0, put.length) : marks & MIXED && cell !== null ? runsOfFile(rail, part, cell) : [],
      font,
    );
    const known = indent > 0 || mixed ? null : fittedPx(text, font, screen);
    const px =
      (known ?? likelyPx(mixed ?? [{ text, font }], screen, indent)) + (heading ? Math.round(BUTTON * rail.dpr) : 0);
    if (px > (widest.get(col)?.px ?? 0)) widest.set(col, { px, likely: known === null });
  };

  eachFileCell(rail, part, area, ({ row, col, marks }) => {
    const key = placeKey(part, row, col);
    seen.add(key);
    if (marks & FILLED || state.cells.get(key)?.value) fit(row, col, marks);
  });
  for (const [key, cell] of state.cells) {
    if (cell.part === part && cell.value && inArea(cell, area) && !seen.has(key)) fit(cell.row, cell.col, 0);
  }
  return { widest, apart };
}

type Shown = {
  readonly reader: Pick<RailState['reader'], 'locale'>;
  readonly book: Pick<RailState['book'], 'date1904'>;
};

/** A text as wide as what the cell shows. */
export function widthText(value: CellValue, code: string, { reader, book }: Shown): string {
  if (value.kind === 'e') return String(value.v);
  const locale = reader.locale ?? EN_US;
  const { text, hashes } = formatValue(value.v, code, { locale, date1904: book.date1904 });
  if (hashes) return '';
  const pads = padsIn(value.v, code);
  // Each of these stands in the text as a space already.
  let spaces = pads.length;
  const padded = text.replace(/ /g, space => (spaces-- > 0 ? '' : space)) + pads.join('');
  // Excel keeps room for one digit more where General writes a point.
  return value.kind === 'n' && code === 'General' ? padded.replace(locale.decimal, '0') : padded;
}

const runsOfFile = (rail: RailState, part: string, cell: CellRecord): readonly RichRun[] =>
  (cell.t === 's'
    ? rail.reader.strings.runs.get(Number(cell.v))
    : cell.is && runsIn(cell.own ?? framed(rail, part), ...cell.is)) ?? [];

/** A text that has several looks inside its cell. */
function stretched(runs: readonly RichRun[], own: TextFont): readonly Stretch[] | null {
  if (runs.length === 0) return null;
  return runs.map(({ text, inherits, font, size, bold, italic }) => ({
    text,
    font: inherits
      ? own
      : { ...own, name: font ?? own.name, size: size ?? own.size, bold: bold ?? false, italic: italic ?? false },
  }));
}

function headingsWithButtons(rail: RailState, part: string): readonly Area[] {
  const { pkg } = frame(rail).view;
  return objectsNow(rail).tables.flatMap(({ sheet, area, headerRows, part: table }) =>
    headerRows === 1 && partOfSheet(rail, sheet) === part && findTag(partText(pkg, table), 'autoFilter')
      ? [{ ...area, bottom: area.top }]
      : [],
  );
}
