/**
 * The workbook read once for everything the page asks about it, and kept up with its changes: a changed part costs what
 * was read of that part, and what was worked out from values is made again when it is next asked for.
 */
import type { FontAnswer } from '../../bridge/types.ts';
import { fontStack, SubstitutionLog, substituteFor } from '../../hearthkit/fonts.ts';
import { buildCalc } from '../../xlsx/calc/index.ts';
import type { Calculator } from '../../xlsx/calc/types.ts';
import { objectsOf } from '../../xlsx/formula/reads.ts';
import { EN_US } from '../../xlsx/numbers/numfmt.ts';
import type { Locale, Today } from '../../xlsx/numbers/types.ts';
import { dynamicCm, REL } from '../../xlsx/read/arrays.ts';
import { looks, readTheme } from '../../xlsx/read/looks.ts';
import { partText } from '../../xlsx/read/parts.ts';
import { readWorkbook } from '../../xlsx/read/reader.ts';
import type { ReadableBook } from '../../xlsx/read/types.ts';
import { readRels } from '../../xlsx/read/workbook.ts';
import { keepsBack, readAutoFilter } from '../../xlsx/tools/sift.ts';
import { BAG_REL, tickComplements } from '../../xlsx/write/ticks.ts';
import { cellsAt } from './cells.ts';
import { refit } from './layout.ts';
import type { Kept, PreparedView } from './types.ts';

/**
 * Reads the workbook. With the view `before` it, whose stylesheet or list of sheets changed, everything that does not
 * depend on these is taken over; `touched` names the parts that read differently now.
 */
export function prepare(
  book: ReadableBook,
  locale: Locale = EN_US,
  before: PreparedView | null = null,
  touched: Iterable<string> = [],
): PreparedView {
  const reader = readWorkbook(book, locale, before?.reader);
  const theme = readTheme(partText(book.pkg, reader.themePart));
  const bags = [...readRels(book.pkg, book.workbookPart).values()].find(
    ({ type, target, external }) => type === BAG_REL && !external && book.pkg.has(target),
  );
  const made = looks(reader.styles, theme, tickComplements(partText(book.pkg, bags?.target ?? null)));
  const view: PreparedView = {
    book,
    reader,
    theme,
    looks: made,
    fontNames: [...new Set(made.flatMap(({ font }) => font.name || []))],
    fontAnswer: before?.fontAnswer ?? null,
    geometry: new Map(),
    typing: before?.typing ?? {},
    today: before?.today ?? null,
    kept: nothingKept(before?.kept),
  };
  if (before !== null) {
    if (locksAlike(before, view)) for (const [index, rows] of before.kept.warned) view.kept.warned.set(index, rows);
    const rooms = new Map(Array.from(before.geometry, ([index, room]) => [before.book.sheets[index]?.part, room]));
    for (const { index, part } of book.sheets) {
      const room = part === null ? undefined : rooms.get(part);
      if (room !== undefined) view.geometry.set(index, room);
    }
    partsChanged(view, touched);
  }
  return view;
}

/** Whether the formats that both have lock the same cells: the rest of a format has no part in a cell's warnings. */
function locksAlike({ reader: { styles: before } }: PreparedView, { reader: { styles } }: PreparedView): boolean {
  return styles.xfs.every(({ locked }, at) => before.xfs[at] === undefined || before.xfs[at].locked === locked);
}

/** What is kept by part stays: a part's cells compare themselves with what the reader has now. */
const nothingKept = (before?: Kept): Kept => ({
  calc: null,
  rules: new Map(),
  tables: new Map(),
  sparks: new Map(),
  objects: null,
  formats: null,
  rich: before?.rich ?? { state: null },
  tabs: before?.tabs ?? new Map(),
  cells: before?.cells ?? new Map(),
  checks: new Map(),
  warned: new Map(),
});

/** Takes in a change: the names of the parts that read differently now, one that went back to how it was included. */
export function partsChanged(prep: PreparedView, touched: Iterable<string>): void {
  const { book, reader, kept } = prep;
  const parts = new Set(touched);
  if (parts.size === 0) return;
  for (const part of parts) {
    kept.tabs.delete(part);
    if (/(^|\/)(metadata\.xml|richData\/)/.test(part)) {
      reader.forgetRich();
      kept.rich.state = null;
      // The values of errors kept as rich ones were read through it.
      kept.cells.clear();
    }
  }
  const sheets = book.sheets.filter(({ part }) => part !== null && parts.has(part));
  for (const { index } of sheets) reader.forget(index);
  for (const { index } of sheets) refit(prep, index);
  if (parts.size > sheets.length) {
    kept.objects = null;
    kept.tables.clear();
  }
  kept.calc = null;
  for (const [index, { areas }] of kept.rules) {
    if (areas === null || parts.size > sheets.length) kept.rules.delete(index);
  }
  kept.sparks.clear();
}

/** Which typeface each font of the workbook is drawn with, given those the page found on this computer. */
export function resolveFonts(prep: PreparedView, available: ReadonlyMap<string, boolean>): FontAnswer {
  const log = new SubstitutionLog();
  const byFont = prep.fontNames.map(name => {
    const resolution = substituteFor(name, typeface => available.get(typeface) === true);
    log.record(resolution);
    return [name, { stack: fontStack(resolution), exact: resolution.exact }] as const;
  });
  prep.fontAnswer = { byFont: Object.fromEntries(byFont), summary: log.summary('Excel') };
  return prep.fontAnswer;
}

/** The calculator over the workbook as it stands. It takes the sheets' values from the cells kept here. */
export function calcOf(prep: PreparedView): Calculator {
  const { book, reader, kept } = prep;
  if (kept.calc !== null) return kept.calc;
  const metadata = [...readRels(book.pkg, book.workbookPart).values()].find(rel => rel.type === REL && !rel.external);
  kept.calc = buildCalc(book, {
    strings: reader.strings.texts,
    original: part => partText(book.pkg, part),
    locale: reader.locale,
    typing: {},
    today: todayOf(prep),
    dynamicCm: metadata === undefined ? null : dynamicCm(partText(book.pkg, metadata.target)),
    sifts: sheet => (typeof sheet === 'number' ? siftsOn(prep, sheet) : []),
    live: sheet => (typeof sheet === 'number' ? (cellsAt(prep, sheet)?.values ?? null) : null),
  });
  return kept.calc;
}

/** The sheet's own sift and its tables', where they keep rows back. */
function siftsOn(prep: PreparedView, index: number): readonly unknown[] {
  const sheet = prep.reader.sheet(index);
  if (sheet === null) return [];
  const own = readAutoFilter(sheet.text, sheet.data.end);
  const tables = objectsNow(prep).tables.filter(table => table.sheet === index);
  return [own, ...tables.map(({ part }) => readAutoFilter(partText(prep.book.pkg, part)))].filter(
    sift => sift !== null && keepsBack(sift),
  );
}

export const objectsNow = ({ book, kept }: PreparedView): NonNullable<Kept['objects']> =>
  (kept.objects ??= objectsOf(book));

/** The session's day, else this computer's. */
export function todayOf({ today }: PreparedView): Today {
  const now = new Date();
  return today ?? { y: now.getFullYear(), m: now.getMonth() + 1, d: now.getDate() };
}

/** The stylesheet's text, '' for a workbook without one. */
export const stylesText = ({ book, reader }: PreparedView): string =>
  partText(book.pkg, reader.stylesPart ?? 'xl/styles.xml');
