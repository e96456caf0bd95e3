/** A sheet's lines at the sizes they print, in CSS pixels: what its pages are drawn with. */
import { sumBefore } from '../read/ordered.ts';
import type { LayoutFacts, ScannedSheet, StandardFont } from '../read/types.ts';
import { dotsOf, type Lines, type PagePlan, type PrintSheet, type Run, type Span } from './pages.ts';
import { colDots, ownDigits, printersFor, rowDots, scaled } from './printer.ts';

/** Where columns start on paper at 100%, in CSS pixels from the first. */
export function printedStarts(
  { cols, format }: Pick<ScannedSheet, 'cols' | 'format'>,
  font: StandardFont,
): (col: number) => number {
  const [printer] = printersFor({ font, digits: ownDigits(format), headings: false });
  const px = (width: number | null): number => (colDots(width, printer) * 96) / printer.dpi;
  const usual = px(format.defaultColWidth);
  const before = sumBefore(
    cols.map(({ min, max, width, hidden }) => {
      return { min, max, value: (hidden ? 0 : px(width ?? format.defaultColWidth)) - usual };
    }),
  );
  return col => (col - 1) * usual + before(col);
}

/** What lines measure on paper at a scale, in CSS pixels. */
export function printedSizes({ rows, cols }: PrintSheet, { printer, scale }: Pick<PagePlan, 'printer' | 'scale'>) {
  const px = (dots: number): number => (scaled(dots, scale) * 96) / printer.dpi;
  const sum = (lines: readonly Run<number>[]): number =>
    lines.reduce((all, { first, last, size }) => all + (last - first + 1) * px(size), 0);
  const rowPx = (points: number): number => px(rowDots(points, printer));
  const colPx = (width: number | null): number => px(colDots(width, printer));
  return {
    rowPx,
    colPx,
    down: ([first, last]: Span): number => sum(dotsOf(rows, size => rowDots(size, printer), first, last)),
    across: ([first, last]: Span): number => sum(dotsOf(cols, size => colDots(size, printer), first, last)),
  };
}

/** The lines that are printed, each run in CSS pixels, and the size that most of them have. */
function inPixels<Size>(lines: Lines<Size>, last: number, toPx: (size: Size) => number) {
  const runs = dotsOf(lines, toPx, 1, last);
  const counts = new Map<number, number>();
  for (const { first, last: end, size } of runs) counts.set(size, (counts.get(size) ?? 0) + end - first + 1);
  const [usual = 0] = [...counts].reduce((most, one) => (one[1] > most[1] ? one : most), [0, 0]);
  return { usual, others: runs.filter(({ size }) => size !== usual) };
}

/**
 * The screen's layout with every line at the size it prints, and nothing round the cells. The size of most rows is the
 * usual one here, whatever it is on the screen: a job of many pages then lists few of them.
 */
export function printLayout(
  layout: LayoutFacts,
  sheet: PrintSheet,
  plan: Pick<PagePlan, 'printer' | 'scale'>,
  gridlines: boolean,
): LayoutFacts {
  const { rowPx, colPx } = printedSizes(sheet, plan);
  const { extent, areas } = sheet;
  const last = (end: 'bottom' | 'right', most: number): number =>
    (areas ?? []).reduce((far, area) => Math.max(far, area[end]), most);
  const rows = inPixels(sheet.rows, last('bottom', extent.maxRow), rowPx);
  const cols = inPixels(sheet.cols, last('right', extent.maxCol), colPx);
  return {
    ...layout,
    defaultRowPx: rows.usual,
    defaultColPx: cols.usual,
    zeroHeight: false,
    widthUnit: null,
    cols: cols.others.map(({ first, last: end, size }) => [first, end, size, size === 0]),
    rows: rows.others.flatMap(({ first, last: end, size }) =>
      Array.from({ length: end - first + 1 }, (_, at) => [first + at, size, size === 0] as const),
    ),
    frozen: null,
    split: null,
    scrolled: { first: null, main: null },
    gridlines,
    headers: false,
    zoom: 100,
    rightToLeft: false,
  };
}
