/**
 * Where Excel breaks a sheet into pages by itself.
 *
 * Excel does not fill a page by points: it lays the page out in its printer's dots, each row and column sized from the
 * printer's own font, so its breaks move with the printer. They are worked out here as on the one printer that was
 * measured. What was not measured takes its likely size, and the layout says whether the pages hang on that.
 *
 * Lines of one size that follow each other are taken together: trying a scale costs what fits on a page, not the sheet.
 */

import { type Refusal, refused } from '../numbers/refusal.ts';
import { halfUp } from '../read/digits.ts';
import { firstNot } from '../read/ordered.ts';
import type { Area, ScannedSheet, StandardFont } from '../read/types.ts';
import { headings, MAX_COL } from '../read/view.ts';
import { paperOn } from './paper.ts';
import { colDots, ownDigits, type Printer, printersFor, rowDots, scaled } from './printer.ts';
import type { Margins, PageSetting, PrintOptions, PrintTitles } from './types.ts';

// ---- What is laid out ---------------------------------------------------------------------------------------------------------

/** Lines that follow each other and are of one size. */
export type Run<Size> = { readonly first: number; readonly last: number; readonly size: Size };

/** The sizes of a sheet's rows or columns: those with one of their own, in order, and that of all others. */
export type Lines<Size> = { readonly usual: Size; readonly own: readonly Run<Size>[] };

export type PrintSheet = {
  /** In points; 0 for a hidden row. */
  readonly rows: Lines<number>;
  /** As stored; null for the usual width, 0 for a hidden column. */
  readonly cols: Lines<number | null>;
  readonly extent: { readonly maxRow: number; readonly maxCol: number };
  /** Null for the whole sheet. */
  readonly areas: readonly Area[] | null;
  readonly titles: PrintTitles;
  /** The rows and columns that a page starts at by hand, in order. */
  readonly manual: { readonly rows: readonly number[]; readonly cols: readonly number[] };
  readonly page: PageSetting;
  readonly margins: Margins;
  readonly options: PrintOptions;
  readonly font: StandardFont;
  /** How many digits a usual column holds, where it is not as many as on most sheets. */
  readonly digits?: number;
  /**
   * The last column in which any of these rows shows something, 0 for none: where no area was chosen, Excel leaves out the
   * pages at the end that would be blank.
   */
  readonly reach?: (rows: Span) => number;
};

export type Span = readonly [first: number, last: number];

export type PagePlan = {
  readonly ok: true;
  /** Per cent. */
  readonly scale: number;
  /** In dots, as is the room for cells down and across. */
  readonly paper: { readonly width: number; readonly height: number };
  readonly room: { readonly rows: number; readonly cols: number };
  /** What row numbers and column letters take beside and above the cells; 0 where they are not printed. */
  readonly headings: { readonly across: number; readonly down: number };
  readonly printer: Printer;
  /** Excel may end these pages elsewhere: they hang on what was not measured. */
  readonly likely: boolean;
  /** The lines that a page starts at by hand. */
  readonly manual: PrintSheet['manual'];
  readonly pages: readonly {
    readonly number: number;
    /** The place of its print area. */
    readonly area: number;
    readonly rows: Span;
    readonly cols: Span;
  }[];
  /** What each print area is cut into. */
  readonly runs: readonly { readonly rows: readonly Span[]; readonly cols: readonly Span[] }[];
};

// ---- Lines cut into pages ------------------------------------------------------------------------------------------------------------

/** The lines from first to last without a gap, each run in dots at 100%. */
export function dotsOf<Size>(
  { usual, own }: Lines<Size>,
  toDots: (size: Size) => number,
  first: number,
  last: number,
): readonly Run<number>[] {
  const runs: Run<number>[] = [];
  let next = first;
  const add = (to: number, size: number): void => {
    if (to < next) return;
    const before = runs.at(-1);
    if (before?.size === size) runs[runs.length - 1] = { ...before, last: to };
    else runs.push({ first: next, last: to, size });
    next = to + 1;
  };
  const others = toDots(usual);
  const reaching = firstNot(own.length, place => own[place]!.last < first);
  for (let at = reaching; at < own.length && own[at]!.first <= last; at++) {
    const run = own[at]!;
    add(run.first - 1, others);
    add(Math.min(run.last, last), toDots(run.size));
  }
  add(last, others);
  return runs;
}

/** What repeats on every page that begins after it: its last line and how much of the page it takes. */
type Titles = { readonly last: number; readonly dots: number };

/**
 * The spans that lines are cut into. A page takes at least one line that shows, however high; hidden lines go where they
 * fall. `most` is how many pages there may be: past them the rest is not looked at.
 */
function breakLines(
  lines: readonly Run<number>[],
  scale: number,
  room: number,
  manual: readonly number[],
  titles: Titles | null,
  most = Number.POSITIVE_INFINITY,
): readonly Span[] {
  const spans: Span[] = [];
  let start = lines[0]?.first ?? 1;
  const repeated = (): number => (titles && start > titles.last ? titles.dots : 0);
  let used = repeated();
  let holds = false;
  /** The place of the next line that a page starts at by hand. */
  let hand = 0;
  const endBefore = (line: number): void => {
    spans.push([start, line - 1]);
    start = line;
    used = repeated();
    holds = false;
  };
  for (const { first, last, size: dots } of lines) {
    const size = scaled(dots, scale);
    for (let line = first; line <= last; ) {
      if (spans.length > most) return spans;
      while (manual[hand]! < line) hand++;
      if (manual[hand] === line) {
        if (line !== start) endBefore(line);
        hand++;
      }
      const stop = Math.min(last, (manual[hand] ?? Number.POSITIVE_INFINITY) - 1);
      if (size === 0) line = stop + 1;
      else {
        const fits = Math.max(Math.floor((room - used) / size), holds ? 0 : 1);
        const taken = Math.min(fits, stop - line + 1);
        if (taken === 0) endBefore(line);
        used += taken * size;
        holds ||= taken > 0;
        line += taken;
      }
    }
  }
  spans.push([start, lines.at(-1)?.last ?? start]);
  return spans;
}

// ---- The layout ---------------------------------------------------------------------------------------------------------------------

const SCALE_MIN = 10;
const SCALE_MAX = 400;

/** Excel numbers pages no further. */
const MOST_PAGES = 32_767;

export function layOut(sheet: PrintSheet): PagePlan | Refusal {
  const { font, digits, options, page } = sheet;
  const [printer, ...others] = printersFor({ font, digits, headings: options.headings });
  const plan = layOutOn(printer, sheet);
  if (!plan.ok) return plan;
  // Fitted to several pages one way, a sheet comes out of Excel smaller than it would have to be.
  const isSmaller = page.fitToPage && plan.scale < 100 && Math.max(page.fitToWidth, page.fitToHeight) > 1;
  const cut = ({ runs }: PagePlan): string => JSON.stringify(runs);
  const isSure = (): boolean => {
    const own = others.length > 0 ? cut(plan) : '';
    return others.every(other => {
      const one = layOutOn(other, sheet);
      return one.ok && cut(one) === own;
    });
  };
  return { ...plan, likely: isSmaller || !isSure() };
}

function layOutOn(printer: Printer, sheet: PrintSheet): PagePlan | Refusal {
  const { page, margins, titles, extent } = sheet;
  const paper = paperDots(page, printer);
  if (!paper) {
    return refused(
      'This sheet is set to a paper size this app does not know the size of, so its pages are not laid out here. Choose another size under Paper.',
    );
  }
  const margin = (inches: number): number => halfUp(inches * printer.dpi);
  const room = {
    rows: paper.height - margin(margins.top) - margin(margins.bottom) - printer.less,
    cols: paper.width - margin(margins.left) - margin(margins.right) - printer.less,
  };

  const whole: Area = { top: 1, left: 1, bottom: Math.max(1, extent.maxRow), right: Math.max(1, extent.maxCol) };
  const rowsIn = (first: number, last: number) => dotsOf(sheet.rows, size => rowDots(size, printer), first, last);
  const colsIn = (first: number, last: number) => dotsOf(sheet.cols, size => colDots(size, printer), first, last);
  const areas = (sheet.areas ?? [whole]).map(({ top, left, bottom, right }) => {
    return { rows: rowsIn(top, bottom), cols: colsIn(left, right) };
  });
  const titleRows = titles.rows && { last: titles.rows.bottom, lines: rowsIn(titles.rows.top, titles.rows.bottom) };
  const titleCols = titles.cols && { last: titles.cols.right, lines: colsIn(titles.cols.left, titles.cols.right) };
  const at = (scale: number, own: typeof titleRows): Titles | null =>
    own && {
      last: own.last,
      dots: own.lines.reduce((sum, { first, last, size }) => sum + (last - first + 1) * scaled(size, scale), 0),
    };

  // Along a side that is fitted, breaks by hand do not count.
  const isFitted = (pages: number): boolean => page.fitToPage && pages > 0;
  const manual = {
    rows: isFitted(page.fitToHeight) ? [] : sheet.manual.rows,
    cols: isFitted(page.fitToWidth) ? [] : sheet.manual.cols,
  };
  const headingsAt = headingsOn(sheet, areas, printer);
  const cutRows = (scale: number, most?: number) => {
    const repeated = at(scale, titleRows);
    const down = room.rows - headingsAt(scale).down;
    return areas.map(({ rows }) => breakLines(rows, scale, down, manual.rows, repeated, most));
  };
  const cutCols = (scale: number, most?: number) => {
    const repeated = at(scale, titleCols);
    const across = room.cols - headingsAt(scale).across;
    return areas.map(({ cols }) => breakLines(cols, scale, across, manual.cols, repeated, most));
  };
  const fits = (scale: number): boolean => {
    const { fitToWidth: across, fitToHeight: down } = page;
    return (
      (across === 0 || cutCols(scale, across).every(spans => spans.length <= across)) &&
      (down === 0 || cutRows(scale, down).every(spans => spans.length <= down))
    );
  };
  let scale = Math.min(SCALE_MAX, Math.max(SCALE_MIN, page.scale || 100));
  if (page.fitToPage) {
    scale = 100;
    while (scale > SCALE_MIN && !fits(scale)) scale--;
  }

  const [rows, cols] = [cutRows(scale, MOST_PAGES), cutCols(scale, MOST_PAGES)];
  const runs = areas.map((_, area) => ({ rows: rows[area]!, cols: cols[area]! }));
  if (runs.reduce((sum, one) => sum + one.rows.length * one.cols.length, 0) > MOST_PAGES) {
    return refused(
      'This sheet would print on more than 32,767 pages, which is more than Excel numbers, so its pages are not laid out here. Choose the cells to print first.',
    );
  }
  const pages: PagePlan['pages'][number][] = [];
  let number = page.firstPageNumber ?? 1;
  for (const [area, run] of runs.entries()) {
    const add = (own: Span, across: Span) => pages.push({ number: number++, area, rows: own, cols: across });
    if (page.pageOrder === 'overThenDown') for (const own of run.rows) for (const one of run.cols) add(own, one);
    else for (const one of run.cols) for (const own of run.rows) add(own, one);
  }
  if (sheet.areas === null && sheet.reach) {
    const known = new Map<Span, number>();
    const isBlank = ({ rows: own, cols: across }: PagePlan['pages'][number]): boolean => {
      const reach = known.get(own) ?? sheet.reach!(own);
      known.set(own, reach);
      // Whatever comes later is gone already, so nothing in these rows shows past the page.
      return reach < across[0];
    };
    while (pages.length > 1 && isBlank(pages.at(-1)!)) pages.pop();
  }
  return { ok: true, scale, paper, room, headings: headingsAt(scale), printer, likely: false, manual, pages, runs };
}

/** What row numbers and column letters take of a page at a scale: as on the screen, in proportion. */
function headingsOn(
  { options }: PrintSheet,
  areas: readonly { readonly rows: readonly Run<number>[] }[],
  printer: Printer,
) {
  const last = areas.reduce((most, { rows }) => Math.max(most, rows.at(-1)?.last ?? 1), 1);
  const { w, h } = options.headings ? headings(100, String(last).length, printer.dpi) : { w: 0, h: 0 };
  return (scale: number): PagePlan['headings'] => ({
    across: scaled(w * printer.headings, scale),
    down: scaled(h * printer.headings, scale),
  });
}

/** The paper as it lies before the reader; null for a size that is not known. */
function paperDots(
  page: Pick<PageSetting, 'paperSize' | 'orientation'>,
  { dpi }: Printer,
): { readonly width: number; readonly height: number } | null {
  const paper = paperOn(page);
  const dots = (mm: number): number => halfUp((mm / 25.4) * dpi);
  return paper && { width: dots(paper.width), height: dots(paper.height) };
}

type Break = { readonly at: number; readonly manual: boolean };

/** By print area the lines that its pages after the first start at. */
export function breaksOf({
  runs,
  manual,
}: Pick<PagePlan, 'runs' | 'manual'>): readonly { readonly rows: readonly Break[]; readonly cols: readonly Break[] }[] {
  const [rows, cols] = [new Set(manual.rows), new Set(manual.cols)];
  const starts = (spans: readonly Span[], hand: ReadonlySet<number>): readonly Break[] =>
    spans.slice(1).map(([at]) => ({ at, manual: hand.has(at) }));
  return runs.map(run => ({ rows: starts(run.rows, rows), cols: starts(run.cols, cols) }));
}

// ---- A sheet as it is laid out --------------------------------------------------------------------------------------------------------

/** What the paper says, as it stands now. */
export type ShapePaper = Pick<PrintSheet, 'page' | 'margins' | 'options' | 'areas' | 'titles' | 'manual'>;

/** What a sheet's part does not say. */
type ShapeFacts = {
  /** How far anything shows on the sheet; null where nothing does. */
  readonly extent: PrintSheet['extent'] | null;
  readonly reach?: PrintSheet['reach'];
  readonly font: StandardFont;
  /** Rows that no program gave a height, and that are higher than usual, in points. */
  readonly fitted?: ReadonlyMap<number, number>;
  /** What `heightsOf` answers, for a caller that keeps it. */
  readonly heights?: PrintSheet['rows'];
};

/** The heights of a sheet's rows, in points; `fitted` has those that no program gave one. */
export function heightsOf(
  { rows, format }: Pick<ScannedSheet, 'format' | 'rows'>,
  fitted?: ReadonlyMap<number, number>,
): PrintSheet['rows'] {
  const usual = format.defaultRowHeight;
  const own: { first: number; last: number; size: number }[] = [];
  let run: (typeof own)[number] | undefined;
  for (const { r, hidden, height } of rows) {
    // A sheet that hides its rows by default shows those that it lists.
    const size = hidden ? 0 : (height ?? fitted?.get(r) ?? usual);
    if (run?.last === r - 1 && run.size === size) run.last = r;
    else own.push((run = { first: r, last: r, size }));
  }
  return { usual: format.zeroHeight ? 0 : usual, own };
}

export function shapeOf(
  scan: Pick<ScannedSheet, 'format' | 'rows' | 'cols'>,
  paper: ShapePaper,
  { extent, reach, font, fitted, heights }: ShapeFacts,
): { readonly ok: true; readonly sheet: PrintSheet } | Refusal {
  const { format, cols } = scan;
  if (extent === null && paper.areas === null) return refused('There is nothing on this sheet to print.');
  const widths = cols
    .map(({ min, max, width, hidden }) => {
      return { first: min, last: Math.min(max, MAX_COL), size: hidden ? 0 : (width ?? format.defaultColWidth) };
    })
    .sort((a, b) => a.first - b.first);
  const digits = ownDigits(format);
  const sheet: PrintSheet = {
    ...paper,
    ...(digits === undefined ? {} : { digits }),
    rows: heights ?? heightsOf(scan, fitted),
    cols: { usual: format.defaultColWidth, own: widths },
    extent: extent ?? { maxRow: 1, maxCol: 1 },
    ...(reach ? { reach } : {}),
    font,
  };
  return { ok: true, sheet };
}
