/**
 * Where a sheet's pages break, and the print job: everything its pages are drawn from but the cells. One drawing serves the
 * preview, a PDF copy and the printer.
 */

import { dirname, sep } from 'node:path';
import type { PagesAnswer, PrintJob } from '../../../bridge/types.ts';
import { done as atOnce } from '../../../xlsx/files/rounds.ts';
import { builtinCode, formatValue } from '../../../xlsx/numbers/numfmt.ts';
import type { PaperNow } from '../../../xlsx/rail/features/paper.ts';
import { type HeaderValues, headerRuns, partsOf } from '../../../xlsx/tools/headers.ts';
import { breaksOf, type ShapePaper, type Span } from '../../../xlsx/tools/pages.ts';
import { paperOn, sortedBreaks } from '../../../xlsx/tools/paper.ts';
import { printedSizes, printLayout } from '../../../xlsx/tools/printedlines.ts';
import type { HeaderFooter, Margins } from '../../../xlsx/tools/types.ts';
import { calcOf, everyThing, type LaidPages, pagesOn, sheetView, standardFont, undrawnOn } from '../../sheets/index.ts';
import { positionOf } from '../addresses.ts';
import { serialAt } from '../clock.ts';
import { frozenView } from '../refresh.ts';
import { railOf } from '../steps.ts';
import type { Refusal, SessionState, SheetKey } from '../types.ts';
import { paperAt } from './paper.ts';
import { olderSummaries } from './summaries.ts';

type PagesNow = LaidPages & { readonly now: PaperNow; readonly index: number };

function pagesNow(session: SessionState, key: SheetKey): PagesNow | Refusal {
  const index = positionOf(session, key);
  const at = paperAt(session, key);
  if (!at.ok) return at;
  const { now } = at;
  const { page, margins, options, area, titles } = now;
  // Where the printer has no such paper, Excel takes what that has.
  const isKnown = paperOn(page) !== null;
  const paper: ShapePaper = {
    page: isKnown ? page : { ...page, paperSize: railOf(session).printer().paperSize },
    margins,
    options,
    areas: area ?? areasWorked(session, index, now),
    titles: titles ?? { rows: null, cols: null },
    manual: { rows: startsOf(now, 'rows'), cols: startsOf(now, 'cols') },
  };
  const laid = pagesOn(session.prep, index, paper);
  if (!laid.ok) return laid;
  const { plan } = laid;
  return { ...laid, plan: { ...plan, likely: plan.likely || !isKnown }, now, index };
}

/** What a formula says is printed. Where it comes to no cells of the sheet, Excel prints all of it. */
function areasWorked({ prep }: SessionState, index: number, { worked }: PaperNow): ShapePaper['areas'] {
  const areas = worked === null ? null : calcOf(prep).cellsNamed(index, worked);
  return areas?.every(({ sheet }) => sheet === index) ? areas.map(({ sheet: _, ...area }) => area) : null;
}

/** The lines that a page starts at by hand. A break that the file does not mark so starts none. */
function startsOf({ breaks, paper }: PaperNow, axis: 'rows' | 'cols'): readonly number[] {
  const own = new Set(paper.breaks[axis].flatMap(({ id, man }) => (man ? [] : [id])));
  return sortedBreaks(breaks[axis].filter(id => !own.has(id))).map(id => id + 1);
}

function pagesOf(session: SessionState, key: SheetKey): PagesAnswer {
  const laid = pagesNow(session, key);
  if (!laid.ok) return laid;
  const { plan, sheet } = laid;
  const { scale, paper, pages } = plan;
  const breaks = breaksOf(plan);
  return { ok: true, scale, paper: [paper.width, paper.height], pages, breaks, areas: sheet.areas };
}

// ---- The print job ----------------------------------------------------------------------------------------------------------

/** A moment in this computer's time, as its short date and its time of day. */
function momentWords(now: Date, { options: { locale } }: SessionState): Pick<HeaderValues, 'date' | 'time'> {
  const serial = serialAt(now);
  const shown = (format: number): string => formatValue(serial, builtinCode(format, locale), { locale }).text;
  return { date: shown(14), time: shown(20) };
}

/** What a page shows above and below: its own texts where the first page, or even ones, have some. */
function textsFor(
  { differentFirst, differentOddEven, ...texts }: HeaderFooter,
  isFirst: boolean,
  number: number,
): { readonly header: string; readonly footer: string } {
  if (differentFirst && isFirst) return { header: texts.firstHeader, footer: texts.firstFooter };
  if (differentOddEven && number % 2 === 0) return { header: texts.evenHeader, footer: texts.evenFooter };
  return { header: texts.oddHeader, footer: texts.oddFooter };
}

const ERRORS = { displayed: null, blank: '', dash: '--', NA: '#N/A' } as const;

const cutOff = (page: number): string =>
  `Page ${page} holds more than fits on the paper, and the rest is cut off. Choose a smaller scale under Paper.`;
const ELSEWHERE = 'Excel may end these pages elsewhere.';
const PICTURE_LEFT = "A picture in this sheet's header or footer is not drawn here yet.";
/** So many are called by their names. */
const FEW = 3;

/** What is missing on the pages, by name. */
function missingSaid(names: readonly string[]): string | null {
  if (names.length === 0) return null;
  const [first, ...others] = names;
  if (others.length === 0) return `${first} is not drawn here yet: its place on the pages stays empty.`;
  const more = names.length - FEW;
  const last = more > 0 ? `${more} more` : others.at(-1);
  const listed = more > 0 ? names.slice(0, FEW) : names.slice(0, -1);
  return `${listed.join(', ')} and ${last} are not drawn here yet: their places on the pages stay empty.`;
}

const NOTES_LEFT = "This sheet's notes are to be printed too, which is not built yet.";

function printJob(
  session: SessionState,
  key: SheetKey,
  { now: moment = new Date() }: { readonly now?: Date } = {},
): PrintJob | Refusal {
  const laid = pagesNow(session, key);
  if (!laid.ok) return laid;
  const { plan, sheet, now, index } = laid;
  const view = sheetView(session.prep, index, session.options.dpr ?? 1);
  if (!view.ok) return { ok: false, why: view.why };
  const { paper, printer, scale } = plan;
  const { options, headers, margins, page: setting } = now;
  const font = standardFont(session.prep);
  const sizes = printedSizes(sheet, plan);

  const folder = dirname(session.path);
  const values = {
    ...momentWords(moment, session),
    pages: plan.pages.length,
    file: session.label,
    sheet: view.name,
    folder: folder.endsWith(sep) ? folder : folder + sep,
  };
  let pictures = false;
  const runsOf = (text: string, page: number) => {
    const parts = partsOf(text);
    const drawn = (part: string) => {
      const { runs, picture } = headerRuns(part, { ...values, page });
      pictures ||= picture;
      return runs;
    };
    return { left: drawn(parts.left), centre: drawn(parts.centre), right: drawn(parts.right) };
  };

  const gridlines = options.gridLines && !setting.draft;
  const inPx = (dots: number): number => (dots * 96) / printer.dpi;
  const headings = { width: inPx(plan.headings.across), height: inPx(plan.headings.down) };
  const { rows, cols } = sheet.titles;
  const pages = plan.pages.map(({ number, rows: own, cols: across }, at) => {
    const titleRows: Span | null = rows && own[0] > rows.bottom ? [rows.top, rows.bottom] : null;
    const titleCols: Span | null = cols && across[0] > cols.right ? [cols.left, cols.right] : null;
    const { header, footer } = textsFor(headers, at === 0, number);
    return {
      number,
      rows: own,
      cols: across,
      titleRows,
      titleCols,
      width: headings.width + (titleCols ? sizes.across(titleCols) : 0) + sizes.across(across),
      height: headings.height + (titleRows ? sizes.down(titleRows) : 0) + sizes.down(own),
      // Lines and column letters would be printed there too.
      open: sheet.areas === null && across[1] === sheet.extent.maxCol && !gridlines && !options.headings,
      header: runsOf(header, number),
      footer: runsOf(footer, number),
    };
  });

  // A page takes at least one line, however large, and what repeats.
  const room = { across: inPx(plan.room.cols), down: inPx(plan.room.rows) };
  const over = pages.findIndex(({ width, height }) => width > room.across + 1 || height > room.down + 1);
  const notes = setting.cellComments !== 'none' && view.notes.length + view.threads.length > 0;
  const left = setting.draft ? null : missingSaid(undrawnOn(session.prep, index, plan.pages));
  const missing = [atOnce(olderSummaries(session)), left].filter(Boolean).join(' ') || null;
  const px = (inches: number): number => inches * 96;
  const inPoints = (dots: number): number => (dots * 72) / printer.dpi;
  return {
    ok: true,
    name: view.name,
    title: `${session.label} - ${view.name}`,
    paper: {
      width: inPx(paper.width),
      height: inPx(paper.height),
      points: [inPoints(paper.width), inPoints(paper.height)],
    },
    margins: Object.fromEntries(Object.entries(margins).map(([key, value]) => [key, px(value)])) as Margins,
    centred: { across: options.horizontalCentered, down: options.verticalCentered },
    scale,
    headings,
    headerScale: headers.scaleWithDoc ? scale : 100,
    headerAligned: headers.alignWithMargins,
    font: { name: font.name ?? 'Aptos Narrow', size: font.size ?? 11 },
    // Quick and plain leaves out lines and pictures, as Excel's drafts do.
    layout: printLayout(view.layout, sheet, plan, gridlines),
    view: {
      links: view.links,
      notes: view.notes,
      things: setting.draft ? [] : everyThing(session.prep, index),
      minorFont: view.minorFont,
    },
    blackAndWhite: setting.blackAndWhite,
    errors: ERRORS[setting.errors],
    pages,
    missing,
    note:
      [over >= 0 && cutOff(over + 1), missing, plan.likely && ELSEWHERE, pictures && PICTURE_LEFT, notes && NOTES_LEFT]
        .filter(Boolean)
        .join(' ') || null,
  };
}

export const pagesMembers = {
  pagesOf,
  /** `now` is the moment that headers show. */
  printJob,
  /** What the cells, pictures and charts of a job are read from. */
  frozen: frozenView,
};
