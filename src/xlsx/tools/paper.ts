/**
 * A sheet's paper as its part keeps it: margins, what prints besides the cells, the page, headers and footers, and page
 * breaks put in by hand. Read from the sheet's own elements after its cells, and written element by element as Excel
 * writes them; the caller puts each where it goes.
 *
 * A page that does not name its paper means Letter, whatever the computer's printer uses. So a sheet that had no page is
 * given one that names the printer's.
 */
import { byName } from '../read/lists.ts';
import { decodeWords } from '../read/spelling.ts';
import { findTag, flagAttr, isTrue, numberIn, readTag, withLineFeeds } from '../read/tags.ts';
import { fullFigures } from '../read/view.ts';
import { endOf, innerOf } from '../write/elements.ts';
import { tagWith, topLevelFrom } from '../write/sheetxml.ts';
import { attrsMarkup, escapeText, withColon } from '../write/splice.ts';
import type { HeaderFooter, Margins, Orientation, PageSetting, PrintOptions } from './types.ts';

// ---- Papers -----------------------------------------------------------------------------------------------------------

type Paper = {
  /** Excel's number for it. */
  readonly id: number;
  readonly words: string;
  /** Upright, in millimetres. */
  readonly width: number;
  readonly height: number;
};

const paper = (id: number, words: string, width: number, height: number): Paper => ({ id, words, width, height });

/** The papers offered by name, in their order there. A file may name others. */
export const PAPERS: readonly Paper[] = [
  paper(9, 'A4', 210, 297),
  paper(8, 'A3', 297, 420),
  paper(11, 'A5', 148, 210),
  paper(1, 'Letter', 215.9, 279.4),
  paper(5, 'Legal', 215.9, 355.6),
  paper(7, 'Executive', 184.15, 266.7),
  paper(3, 'Tabloid', 279.4, 431.8),
  paper(13, 'B5', 182, 257),
  paper(12, 'B4', 257, 364),
  paper(20, 'Envelope 10', 104.775, 241.3),
  paper(27, 'Envelope DL', 110, 220),
  paper(28, 'Envelope C5', 162, 229),
];

type Size = Pick<Paper, 'width' | 'height'>;

const inInches = (width: number, height: number): Size => ({ width: width * 25.4, height: height * 25.4 });
const inMillimetres = (width: number, height: number): Size => ({ width, height });

/** Further papers that a file may name, by Excel's numbers. */
const OTHER_PAPERS: ReadonlyMap<number, Size> = new Map([
  [2, inInches(8.5, 11)],
  [4, inInches(17, 11)],
  [6, inInches(5.5, 8.5)],
  [10, inMillimetres(210, 297)],
  [14, inInches(8.5, 13)],
  [15, inMillimetres(215, 275)],
  [16, inInches(10, 14)],
  [17, inInches(11, 17)],
  [18, inInches(8.5, 11)],
  [19, inInches(3.875, 8.875)],
  [21, inInches(4.5, 10.375)],
  [22, inInches(4.75, 11)],
  [23, inInches(5, 11.5)],
  [24, inInches(17, 22)],
  [25, inInches(22, 34)],
  [26, inInches(34, 44)],
  [29, inMillimetres(324, 458)],
  [30, inMillimetres(229, 324)],
  [31, inMillimetres(114, 162)],
  [32, inMillimetres(114, 229)],
  [33, inMillimetres(250, 353)],
  [34, inMillimetres(176, 250)],
  [35, inMillimetres(176, 125)],
  [36, inMillimetres(110, 230)],
  [37, inInches(3.875, 7.5)],
  [38, inInches(3.625, 6.5)],
  [39, inInches(14.875, 11)],
  [40, inInches(8.5, 12)],
  [41, inInches(8.5, 13)],
  [42, inMillimetres(250, 353)],
  [43, inMillimetres(200, 148)],
  [44, inInches(9, 11)],
  [45, inInches(10, 11)],
  [46, inInches(15, 11)],
  [47, inMillimetres(220, 220)],
  [50, inInches(9.275, 12)],
  [51, inInches(9.275, 15)],
  [52, inInches(11.69, 18)],
  [53, inMillimetres(236, 322)],
  [54, inInches(8.275, 11)],
  [55, inMillimetres(210, 297)],
  [56, inInches(9.275, 12)],
  [57, inMillimetres(227, 356)],
  [58, inMillimetres(305, 487)],
  [59, inInches(8.5, 12.69)],
  [60, inMillimetres(210, 330)],
  [61, inMillimetres(148, 210)],
  [62, inMillimetres(182, 257)],
  [63, inMillimetres(322, 445)],
  [64, inMillimetres(174, 235)],
  [65, inMillimetres(201, 276)],
  [66, inMillimetres(420, 594)],
  [67, inMillimetres(297, 420)],
  [68, inMillimetres(322, 445)],
]);

/** The paper a page is set to as it lies before the reader; null for a size that is not known. */
export function paperOn({ paperSize, orientation }: Pick<PageSetting, 'paperSize' | 'orientation'>): Size | null {
  const found = PAPERS.find(({ id }) => id === paperSize) ?? OTHER_PAPERS.get(paperSize);
  if (!found) return null;
  const { width, height } = found;
  return orientation === 'landscape' ? { width: height, height: width } : { width, height };
}

/** This computer's printer: its paper, and how that stands. */
export type PrinterPaper = { readonly paperSize: number; readonly orientation: Orientation };

const LETTER: PrinterPaper = { paperSize: 1, orientation: 'portrait' };

// ---- The orders of attributes --------------------------------------------------------------------------------------------

/** Excel's "Normal" margins, in inches. */
export const DEFAULT_MARGINS: Margins = { left: 0.7, right: 0.7, top: 0.75, bottom: 0.75, header: 0.3, footer: 0.3 };

export const MARGIN_KEYS = ['left', 'right', 'top', 'bottom', 'header', 'footer'] as const;

const OPTION_KEYS = ['horizontalCentered', 'verticalCentered', 'headings', 'gridLines'] as const;
const OPTION_ORDER: readonly string[] = [...OPTION_KEYS, 'gridLinesSet'];

const SETUP_ORDER: readonly string[] = [
  'paperSize',
  'paperHeight',
  'paperWidth',
  'scale',
  'firstPageNumber',
  'fitToWidth',
  'fitToHeight',
  'pageOrder',
  'orientation',
  'usePrinterDefaults',
  'blackAndWhite',
  'draft',
  'cellComments',
  'useFirstPageNumber',
  'errors',
  'horizontalDpi',
  'verticalDpi',
  'copies',
];

export const HF_TEXTS = ['oddHeader', 'oddFooter', 'evenHeader', 'evenFooter', 'firstHeader', 'firstFooter'] as const;

// ---- Read ------------------------------------------------------------------------------------------------------------------

/** The attributes of a `pageSetup`, in the file's order. */
type PageSetup = ReadonlyMap<string, string>;

type FileBreak = {
  /** The row or column that a page ends after. */
  readonly id: number;
  /** Put in by hand. */
  readonly man: boolean;
  /** Its markup. */
  readonly text: string;
};

export type SheetPaper = {
  readonly margins: Margins;
  readonly hasMargins: boolean;
  readonly options: PrintOptions & { readonly gridLinesSet: boolean };
  /** Null for a sheet that says nothing of its page. */
  readonly setup: PageSetup | null;
  readonly fitToPage: boolean;
  readonly headerFooter: HeaderFooter;
  /** In the file's order. */
  readonly breaks: { readonly rows: readonly FileBreak[]; readonly cols: readonly FileBreak[] };
  /** The markup of the elements that a writer starts from, where the sheet has them. */
  readonly elements: ReadonlyMap<string, string>;
};

export const PAPER_ELEMENTS: ReadonlySet<string> = new Set([
  'printOptions',
  'pageMargins',
  'pageSetup',
  'headerFooter',
  'rowBreaks',
  'colBreaks',
]);

/** `end` may say where the cells end, which saves looking for it. */
export function readPaper(text: string, end?: number): SheetPaper {
  const table = findTag(text, 'sheetData');
  const from =
    table === null || table.empty ? (table?.end ?? text.length) : pastCells(text, table.name, end ?? table.end);
  const elements = new Map<string, string>();
  for (const { local, start, end } of topLevelFrom(text, from)) {
    if (PAPER_ELEMENTS.has(local) && !elements.has(local)) elements.set(local, text.slice(start, end));
  }
  const tagOf = (local: string) => readTag(elements.get(local) ?? '', 0);
  const [margins, options] = [tagOf('pageMargins'), tagOf('printOptions')];
  return {
    margins: byName(MARGIN_KEYS, key => numberIn(margins?.attrs.get(key)) ?? DEFAULT_MARGINS[key]),
    hasMargins: margins !== null,
    options: byName([...OPTION_KEYS, 'gridLinesSet'], key => flagAttr(options, key)),
    setup: tagOf('pageSetup')?.attrs ?? null,
    fitToPage: flagAttr(findTag(text, 'pageSetUpPr', 0, table?.start), 'fitToPage'),
    headerFooter: headersIn(elements.get('headerFooter') ?? ''),
    breaks: { rows: breaksIn(elements.get('rowBreaks') ?? ''), cols: breaksIn(elements.get('colBreaks') ?? '') },
    elements,
  };
}

function pastCells(text: string, name: string, from: number): number {
  const close = text.indexOf(`</${name}`, from);
  const end = close < 0 ? -1 : text.indexOf('>', close);
  return end < 0 ? text.length : end + 1;
}

function headersIn(element: string): HeaderFooter {
  const tag = readTag(element, 0);
  const said = (local: string): string => {
    const own = tag === null || tag.empty ? null : findTag(element, local, tag.end);
    return own === null ? '' : withLineFeeds(decodeWords(innerOf(element, own)));
  };
  return {
    differentOddEven: flagAttr(tag, 'differentOddEven'),
    differentFirst: flagAttr(tag, 'differentFirst'),
    scaleWithDoc: !tag?.attrs.has('scaleWithDoc') || flagAttr(tag, 'scaleWithDoc'),
    alignWithMargins: !tag?.attrs.has('alignWithMargins') || flagAttr(tag, 'alignWithMargins'),
    ...byName(HF_TEXTS, said),
  };
}

function breaksIn(element: string): readonly FileBreak[] {
  const found: FileBreak[] = [];
  for (let tag = findTag(element, 'brk'); tag !== null; tag = findTag(element, 'brk', tag.end)) {
    const text = element.slice(tag.start, endOf(element, tag));
    found.push({ id: numberIn(tag.attrs.get('id')) ?? 0, man: flagAttr(tag, 'man'), text });
  }
  return found;
}

const oneOf = <T extends string>(value: string | undefined, known: readonly T[], other: T): T =>
  known.find(one => one === value) ?? other;

/** The file has no number below 0: the first page's is written as the 32 bits that it has. */
const unsigned = (value: number): number => value >>> 0;
const signed = (value: number): number => value | 0;

/** The page as a person sets it. A sheet that names none stands on the printer's paper. */
export function pageOf(setup: PageSetup | null, fitToPage: boolean, printer: PrinterPaper = LETTER): PageSetting {
  const number = (name: string, other: number): number => numberIn(setup?.get(name)) ?? other;
  const on = (name: string): boolean => isTrue(setup?.get(name) ?? null);
  return {
    paperSize: setup === null ? printer.paperSize : number('paperSize', LETTER.paperSize),
    orientation: oneOf(setup?.get('orientation'), ['portrait', 'landscape'], printer.orientation),
    scale: number('scale', 100),
    fitToPage,
    fitToWidth: number('fitToWidth', 1),
    fitToHeight: number('fitToHeight', 1),
    firstPageNumber: on('useFirstPageNumber') ? signed(number('firstPageNumber', 1)) : null,
    pageOrder: oneOf(setup?.get('pageOrder'), ['overThenDown'], 'downThenOver'),
    blackAndWhite: on('blackAndWhite'),
    draft: on('draft'),
    cellComments: oneOf(setup?.get('cellComments'), ['atEnd', 'asDisplayed'], 'none'),
    errors: oneOf(setup?.get('errors'), ['blank', 'dash', 'NA'], 'displayed'),
  };
}

// ---- Whether a page may be written ----------------------------------------------------------------------------------------------

const within = (value: number, least: number, most: number): boolean =>
  Number.isInteger(value) && value >= least && value <= most;

const MOST_PAGES = 32_767;

/** Why a page cannot be written, in one sentence, or null. */
export function pageProblem(page: PageSetting): string | null {
  const { paperSize, orientation, scale, fitToPage, fitToWidth, fitToHeight, firstPageNumber } = page;
  if (!within(paperSize, 1, 118)) return 'That is not a paper size Excel knows.';
  if (orientation !== 'portrait' && orientation !== 'landscape') return 'A page stands upright or on its side.';
  if (!within(scale, 10, 400)) return 'Excel prints at 10% to 400%, in whole numbers.';
  if (!within(fitToWidth, 0, MOST_PAGES) || !within(fitToHeight, 0, MOST_PAGES)) {
    return 'Fit it to a whole number of pages, from 1 to 32,767 — or leave one way as many as it takes.';
  }
  if (fitToPage && fitToWidth === 0 && fitToHeight === 0) {
    return 'Fit it to a number of pages across, down, or both.';
  }
  if (firstPageNumber !== null && !within(firstPageNumber, -32_765, MOST_PAGES)) {
    return "The first page's number is a whole number up to 32,767.";
  }
  if (!['downThenOver', 'overThenDown'].includes(page.pageOrder)) {
    return 'Pages go down and then across, or across and then down.';
  }
  if (!['none', 'atEnd', 'asDisplayed'].includes(page.cellComments)) {
    return 'Notes are printed where they show, at the end, or not at all.';
  }
  if (!['displayed', 'blank', 'dash', 'NA'].includes(page.errors)) {
    return 'Errors print as they show, as nothing, as -- or as #N/A.';
  }
  return null;
}

// ---- Written --------------------------------------------------------------------------------------------------------------------

type Changes = readonly (readonly [name: string, value: string | null])[];

const ticked = (on: boolean): string | null => (on ? '1' : null);
const unless = <T extends number | string>(value: T, usual: T): string | null =>
  value === usual ? null : String(value);

/** An element with attributes of its start tag changed; an end tag of its own stays. */
function withAttributes(element: string, changes: Changes, order: readonly string[]): string {
  const end = readTag(element, 0)?.end ?? element.length;
  return tagWith(element.slice(0, end), new Map(changes), order) + element.slice(end);
}

/** The sheet's own attributes that no person sets, its printer's record among them, stay as they are. */
export function pageSetupXml(setup: PageSetup | null, page: PageSetting, prefix: string): string {
  const first = page.firstPageNumber;
  const changes: Changes = [
    ['paperSize', unless(page.paperSize, LETTER.paperSize)],
    ['scale', unless(page.scale, 100)],
    ['firstPageNumber', first === null ? null : unless(unsigned(first), 1)],
    ['fitToWidth', unless(page.fitToWidth, 1)],
    ['fitToHeight', unless(page.fitToHeight, 1)],
    ['pageOrder', unless(page.pageOrder, 'downThenOver')],
    ['orientation', page.orientation],
    ['blackAndWhite', ticked(page.blackAndWhite)],
    ['draft', ticked(page.draft)],
    ['cellComments', unless(page.cellComments, 'none')],
    ['useFirstPageNumber', ticked(first !== null)],
    ['errors', unless(page.errors, 'displayed')],
  ];
  return withAttributes(`<${withColon(prefix)}pageSetup${attrsMarkup(setup ?? [])}/>`, changes, SETUP_ORDER);
}

/** The page that a sheet is given which had none: the printer's paper and how it stands, and nothing else. */
export const madePageXml = (printer: PrinterPaper, prefix: string): string =>
  pageSetupXml(null, pageOf(null, false, printer), prefix);

/** `had` is the sheet's own element. A margin that reads as the same number keeps its spelling. */
export function marginsXml(had: string | null, margins: Margins, prefix: string): string {
  const usual = MARGIN_KEYS.map(key => [key, excelNumber(DEFAULT_MARGINS[key])] as const);
  const element = had ?? `<${withColon(prefix)}pageMargins${attrsMarkup(usual)}/>`;
  const said = readTag(element, 0)?.attrs;
  const changes = MARGIN_KEYS.filter(key => numberIn(said?.get(key)) !== margins[key]);
  return withAttributes(
    element,
    changes.map(key => [key, excelNumber(margins[key])]),
    MARGIN_KEYS,
  );
}

/** Null for an element that would say nothing. */
export function optionsXml(had: string | null, options: PrintOptions, prefix: string): string | null {
  const element = withAttributes(
    had ?? `<${withColon(prefix)}printOptions/>`,
    OPTION_KEYS.map(key => [key, ticked(options[key])]),
    OPTION_ORDER,
  );
  const tag = readTag(element, 0);
  return tag?.attrs.size === 0 && innerOf(element, tag).trim() === '' ? null : element;
}

/** Null for an element that would say nothing. */
export function headerFooterXml(hf: HeaderFooter, prefix: string): string | null {
  const p = withColon(prefix);
  const flags: (readonly [string, string])[] = [];
  if (hf.differentOddEven) flags.push(['differentOddEven', '1']);
  if (hf.differentFirst) flags.push(['differentFirst', '1']);
  if (!hf.scaleWithDoc) flags.push(['scaleWithDoc', '0']);
  if (!hf.alignWithMargins) flags.push(['alignWithMargins', '0']);
  const written = (text: string): string => escapeText(withLineFeeds(text)).replaceAll('\n', '\r\n');
  const texts = HF_TEXTS.map(local => (hf[local] === '' ? '' : `<${p}${local}>${written(hf[local])}</${p}${local}>`));
  const inner = texts.join('');
  const start = `<${p}headerFooter${attrsMarkup(flags)}`;
  if (inner !== '') return `${start}>${inner}</${p}headerFooter>`;
  return flags.length > 0 ? `${start}/>` : null;
}

/** The last column and the last row, counted from 0: how far a break of rows, and one of columns, reaches. */
const REACH = { rowBreaks: 16_383, colBreaks: 1_048_575 };

/** Null for no breaks. One that the file `had` keeps its markup. */
export function breaksXml(
  local: 'rowBreaks' | 'colBreaks',
  ids: readonly number[],
  had: readonly FileBreak[],
  prefix: string,
): string | null {
  if (ids.length === 0) return null;
  const p = withColon(prefix);
  const own = new Map(had.map(one => [one.id, one]));
  const all = sortedBreaks(ids).map(
    id => own.get(id) ?? { id, man: true, text: `<${p}brk id="${id}" max="${REACH[local]}" man="1"/>` },
  );
  const manual = all.filter(({ man }) => man).length;
  const start = `<${p}${local} count="${all.length}" manualBreakCount="${manual}">`;
  return `${start}${all.map(({ text }) => text).join('')}</${p}${local}>`;
}

/** Breaks as they are written: each once, in order. */
export const sortedBreaks = (ids: readonly number[]): readonly number[] => [...new Set(ids)].sort((a, b) => a - b);

// ---- Margins in figures --------------------------------------------------------------------------------------------------------------

/** A margin as Excel spells it: in fifteen figures where those read back as the same number, else in seventeen. */
export const excelNumber = (value: number): string =>
  Number(value.toPrecision(15)) === value ? String(value) : fullFigures(value);

/** Through points, as Excel goes: dividing centimetres by 2.54 gives another last digit for some. */
export const inchesOf = (value: number, unit: string): number => (value * (unit === 'cm' ? 72 / 2.54 : 72)) / 72;
