/**
 * Where Excel breaks a sheet into pages by itself.
 *
 * Excel does not fill a page by points: it lays the page out in its printer's dots, each row and column sized from the
 * printer's own font, so its breaks move with the printer. They are worked out here as on the one printer that was
 * measured. A sheet whose layout hangs on something that was not measured is refused in a sentence.
 *
 * Lines of one size that follow each other are taken together: trying a scale costs what fits on a page, not the sheet.
 */

import { digitWidth, hasDigits } from '../read/digits.ts';
import { firstNot } from '../read/ordered.ts';
import type { Area, ScannedSheet, StandardFont } from '../read/types.ts';
import { MAX_COL } from '../read/view.ts';
import { paperOn } from './paper.ts';
import type { Margins, PageSetting, PrintOptions, PrintTitles } from './types.ts';

// ---- The printer --------------------------------------------------------------------------------------------------------

type MeasuredPrinter = {
  /** Dots to the inch. All that follows is in dots, but for `screenRow`. */
  readonly dpi: number;
  /** A standard row of the workbook's standard font, and the same row on the screen in points. */
  readonly row: number;
  readonly screenRow: number;
  /** The font's widest digit. */
  readonly digit: number;
  readonly defaultColumn: number;
  /** What the room for cells lacks beside the margins. */
  readonly less: number;
};

export const PRINTER: MeasuredPrinter = { dpi: 300, row: 63, screenRow: 14.5, digit: 23, defaultColumn: 201, less: 5 };

const MEASURED_FONTS: ReadonlyMap<string, MeasuredPrinter> = new Map([
  ['Aptos Narrow 11', PRINTER],
  ['Calibri 11', { ...PRINTER, row: 60 }],
  ['Arial 10', { ...PRINTER, row: 52, screenRow: 12.5 }],
]);

export type Refused = { readonly ok: false; readonly why: string };

const refused = (why: string): Refused => ({ ok: false, why });

/** What helps against either refusal: on one page nothing breaks. */
const TILL_IT_FITS = 'Choose fewer cells to print, or turn the paper on its side, until all of it fits on one page.';

export function printerFor({
  name,
  size,
}: StandardFont): { readonly ok: true; readonly printer: MeasuredPrinter } | Refused {
  const printer = MEASURED_FONTS.get(`${name} ${size}`);
  if (printer) return { ok: true, printer };
  const font = `${name ?? 'not named'}${size ? ` ${size}` : ''}`;
  return refused(
    `This workbook's standard font is ${font}, and where Excel breaks the pages of a sheet in that font has not been measured yet, so its pages are not laid out here. ${TILL_IT_FITS}`,
  );
}

const halfUp = (value: number): number => Math.floor(value + 0.5);

type Around = readonly [likely: MeasuredPrinter, least: MeasuredPrinter, most: MeasuredPrinter];

/**
 * The printer where a sheet hangs on what was not measured: as it ought to be, and with lines as small and as large as they
 * could come out. All that were measured lie well inside. Null where the font's digits are not known either.
 */
function printersAround({ font, digits }: PrintSheet): Around | null {
  const known = printerFor(font);
  const around = known.ok ? ([known.printer, known.printer, known.printer] as const) : printersAroundFont(font);
  if (around === null || digits === undefined) return around;
  // Excel rounds a usual column up, by less than a digit.
  const widened = (printer: MeasuredPrinter, more: number): MeasuredPrinter => ({
    ...printer,
    defaultColumn: printer.defaultColumn + (digits - USUAL_DIGITS + more) * printer.digit,
  });
  return [widened(around[0], 0), widened(around[1], -1), widened(around[2], 1)];
}

function printersAroundFont(font: StandardFont): Around | null {
  if (!hasDigits(font)) return null;
  const digit = halfUp((digitWidth(font) / 96) * PRINTER.dpi);
  const around = (digits: number, column: number, row: number): MeasuredPrinter => {
    return { ...PRINTER, digit: digits, defaultColumn: Math.ceil(digits * column), row, screenRow: 72 };
  };
  return [around(digit, 8.75, PRINTER.dpi), around(digit - 1, 8.6, 288), around(digit + 1, 8.9, 324)];
}

/** What a usual column holds where the sheet does not say. */
const USUAL_DIGITS = 8;

/** Guards the floor against what a division loses. */
const ROUNDING = 0.000000001;

export const rowDots = (points: number, { row, screenRow }: MeasuredPrinter): number =>
  Math.max(0, Math.floor((points * row) / screenRow + 0.125 + ROUNDING));

/** `width` is as stored; null for a column of the usual width. */
export const colDots = (width: number | null, { digit, defaultColumn }: MeasuredPrinter): number =>
  width === null ? defaultColumn : Math.max(0, Math.trunc(((256 * width + Math.trunc(128 / digit)) / 256) * digit));

export const scaled = (dots: number, scale: number): number => Math.floor((dots * scale) / 100 + 0.5);

/** The paper as it lies before the reader; null for a size that is not known. */
function paperDots(
  page: Pick<PageSetting, 'paperSize' | 'orientation'>,
  { dpi }: MeasuredPrinter,
): { readonly width: number; readonly height: number } | null {
  const paper = paperOn(page);
  const dots = (mm: number): number => halfUp((mm / 25.4) * dpi);
  return paper && { width: dots(paper.width), height: dots(paper.height) };
}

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
};

export type Span = readonly [first: number, last: number];

export type PagePlan = {
  readonly ok: true;
  /** Per cent. */
  readonly scale: number;
  /** In dots, as is the room for cells down and across. */
  readonly paper: { readonly width: number; readonly height: number };
  readonly room: { readonly rows: number; readonly cols: number };
  readonly printer: MeasuredPrinter;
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

/** What repeats on every page: its last line and how much of the page it takes. */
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
  let used = 0;
  let holds = false;
  /** The place of the next line that a page starts at by hand. */
  let hand = 0;
  const endBefore = (line: number): void => {
    spans.push([start, line - 1]);
    start = line;
    used = titles && line > titles.last ? titles.dots : 0;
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

const OWN_WIDTH = `This sheet sets its own default column width, and where Excel breaks the pages of such a sheet has not been measured yet, so its pages are not laid out here. ${TILL_IT_FITS}`;

/** `printer` lays the sheet out whatever its font. */
export function layOut(
  sheet: PrintSheet,
  { printer: given }: { readonly printer?: MeasuredPrinter } = {},
): PagePlan | Refused {
  const found = given ? { ok: true as const, printer: given } : printerFor(sheet.font);
  if (!found.ok) return surePlan(sheet) ?? found;
  if (!given && sheet.digits !== undefined) return surePlan(sheet) ?? refused(OWN_WIDTH);
  const { printer } = found;
  const { page, margins, manual, titles } = sheet;
  if (sheet.options.headings) {
    return refused(
      'This sheet prints its row numbers and column letters, and the room Excel gives them on a page has not been measured yet, so its pages are not laid out here.',
    );
  }
  const paper = paperDots(page, printer);
  if (!paper) {
    return refused(
      'This sheet is set to a paper size this app does not know the size of, so its pages are not laid out here.',
    );
  }
  if (page.fitToPage && (page.fitToWidth > 1 || page.fitToHeight > 1)) {
    return refused(
      'This sheet is fitted to more than one page across or down, and how Excel picks the scale for that has not been worked out yet, so its pages are not laid out here. Fit it to one page across or down, or choose a scale.',
    );
  }
  const margin = (inches: number): number => halfUp(inches * printer.dpi);
  const room = {
    rows: paper.height - margin(margins.top) - margin(margins.bottom) - printer.less,
    cols: paper.width - margin(margins.left) - margin(margins.right) - printer.less,
  };

  const { maxRow, maxCol } = sheet.extent;
  const whole: Area = { top: 1, left: 1, bottom: Math.max(1, maxRow), right: Math.max(1, maxCol) };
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

  const cutRows = (scale: number, most?: number) => {
    const repeated = at(scale, titleRows);
    return areas.map(({ rows }) => breakLines(rows, scale, room.rows, manual.rows, repeated, most));
  };
  const cutCols = (scale: number, most?: number) => {
    const repeated = at(scale, titleCols);
    return areas.map(({ cols }) => breakLines(cols, scale, room.cols, manual.cols, repeated, most));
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
  return { ok: true, scale, paper, room, printer, pages, runs };
}

/** The pages of a sheet that hangs on what was not measured, where they are the same however its lines come out; else null. */
function surePlan(sheet: PrintSheet): PagePlan | null {
  const [plan, ...others] = (printersAround(sheet) ?? []).map(printer => layOut(sheet, { printer }));
  if (!plan?.ok) return null;
  const cut = ({ scale, runs }: PagePlan): string => JSON.stringify([scale, runs]);
  return others.every(one => one.ok && cut(one) === cut(plan)) ? plan : null;
}

type Break = { readonly at: number; readonly manual: boolean };

/** By print area the lines that its pages after the first start at. */
export function breaksOf(
  { runs }: PagePlan,
  manual: PrintSheet['manual'],
): readonly { readonly rows: readonly Break[]; readonly cols: readonly Break[] }[] {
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
  /** How far the sheet goes. */
  readonly extent: PrintSheet['extent'];
  readonly font: StandardFont;
  /** Rows that no program gave a height, and that are higher than usual, in points. */
  readonly fitted?: ReadonlyMap<number, number>;
  /** What `heightsOf` answers, for a caller that keeps it. */
  readonly heights?: PrintSheet['rows'];
  /** Pictures, shapes or charts stand on it. */
  readonly things?: boolean;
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
  scan: Pick<ScannedSheet, 'format' | 'rows' | 'cols' | 'merges'>,
  paper: ShapePaper,
  { extent, font, fitted, heights, things = false }: ShapeFacts,
): { readonly ok: true; readonly sheet: PrintSheet } | Refused {
  const { format, rows, cols, merges } = scan;
  if (rows.length === 0 && merges.length === 0 && !things) return refused('There is nothing on this sheet to print.');
  const widths = cols
    .map(({ min, max, width, hidden }) => {
      return { first: min, last: Math.min(max, MAX_COL), size: hidden ? 0 : (width ?? format.defaultColWidth) };
    })
    .sort((a, b) => a.first - b.first);
  const isOwn = format.defaultColWidth === null && format.baseColWidth !== USUAL_DIGITS;
  const sheet: PrintSheet = {
    ...paper,
    ...(isOwn ? { digits: format.baseColWidth } : {}),
    rows: heights ?? heightsOf(scan, fitted),
    cols: { usual: format.defaultColWidth, own: widths },
    extent,
    font,
  };
  return { ok: true, sheet };
}
