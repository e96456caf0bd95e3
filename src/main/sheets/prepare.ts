/**
 * The workbook read once for everything the page asks about it. After a change the same questions are asked again, and
 * only what the change reaches is read again.
 */
import type { FontAnswer } from '../../bridge/types.ts';
import { fontStack, SubstitutionLog, substituteFor } from '../../hearthkit/fonts.ts';
import { buildCalc, type Calculator } from '../../xlsx/calc/index.ts';
import { objectsOf } from '../../xlsx/formula/reads.ts';
import type { SheetObjects } from '../../xlsx/formula/types.ts';
import { EN_US } from '../../xlsx/numbers/numfmt.ts';
import type { Locale, Today } from '../../xlsx/numbers/types.ts';
import { dynamicCm, REL } from '../../xlsx/read/arrays.ts';
import { looks, readTheme, USUAL_COLOURS } from '../../xlsx/read/looks.ts';
import { partText } from '../../xlsx/read/parts.ts';
import { readWorkbook } from '../../xlsx/read/reader.ts';
import { keptReading } from '../../xlsx/read/readings.ts';
import type { Look, PackageView, ReadableBook, SharedStrings, ThemeFacts } from '../../xlsx/read/types.ts';
import { readRels, relatedPart } from '../../xlsx/read/workbook.ts';
import { keepsBack, readAutoFilter } from '../../xlsx/tools/sift.ts';
import { BAG_REL, tickComplements } from '../../xlsx/write/ticks.ts';
import { cellsAt } from './cells.ts';
import { anything, kept } from './kept.ts';
import type { LookTexts, PreparedView } from './types.ts';

/**
 * The workbook as it stands. With the view `before` it, everything that did not change is taken over; where neither the
 * looks nor the list of sheets did, that is the very same view.
 */
export function prepare(book: ReadableBook, locale: Locale = EN_US, before: PreparedView | null = null): PreparedView {
  const readLooks = before?.readLooks ?? keptReading(book.pkg, pkg => lookTextsIn(pkg, book.workbookPart));
  const texts = readLooks();
  const alike = before !== null && isSameLooks(before.lookTexts, texts) ? before : null;
  if (alike?.book === book) return alike;
  const reader = readWorkbook(book, locale, before?.reader);
  const theme = alike?.theme ?? themeOf(texts.theme);
  const made = alike?.looks ?? looks(reader.styles, theme, tickComplements(texts.bag));
  return {
    book,
    reader,
    readLooks,
    lookTexts: texts,
    theme,
    looks: made,
    fontNames: alike?.fontNames ?? fontsIn(made, reader.strings),
    fontAnswer: before?.fontAnswer ?? null,
    typing: before?.typing ?? {},
    today: before?.today ?? null,
    cells: before?.cells ?? new Map(),
    rooms: before?.rooms ?? new Map(),
    tabs: before?.tabs ?? new Map(),
  };
}

/** Table styles name a theme's colours whether the file has a theme or not. */
function themeOf(text: string): ThemeFacts {
  const theme = readTheme(text);
  return text === '' ? { ...theme, colors: USUAL_COLOURS } : theme;
}

/** Excel knows no more in one workbook. The page measures each of them. */
const MOST_FONTS = 512;

/** The fonts of the formats, then those that stretches of texts have to themselves. */
function fontsIn(looks: readonly Look[], { runs }: SharedStrings): readonly string[] {
  const names = new Set([...looks.flatMap(({ font }) => font.name || []), ...runs.fonts(MOST_FONTS)]);
  return [...names].slice(0, MOST_FONTS);
}

function lookTextsIn(pkg: PackageView, workbookPart: string): LookTexts {
  const rels = readRels(pkg, workbookPart);
  const textOf = (typeEnd: string): string => partText(pkg, relatedPart(pkg, rels, typeEnd));
  return { styles: textOf('/styles'), theme: textOf('/theme'), bag: textOf(BAG_REL) };
}

const isSameLooks = (a: LookTexts, b: LookTexts): boolean =>
  a === b || (a.styles === b.styles && a.theme === b.theme && a.bag === b.bag);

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
export const calcOf: (prep: PreparedView) => Calculator = kept(anything, prep => {
  const { book, reader } = prep;
  const metadata = [...readRels(book.pkg, book.workbookPart).values()].find(rel => rel.type === REL && !rel.external);
  return buildCalc(book, {
    strings: reader.strings.text,
    textOf: part => partText(book.pkg, part),
    locale: reader.locale,
    typing: {},
    today: todayOf(prep),
    dynamicCm: metadata === undefined ? null : dynamicCm(partText(book.pkg, metadata.target)),
    sifts: sheet => (typeof sheet === 'number' ? siftsOn(prep, sheet) : []),
    live: sheet => (typeof sheet === 'number' ? (cellsAt(prep, sheet)?.values ?? null) : null),
  });
});

/** The sheet's own sift and its tables', where they keep rows back. */
function siftsOn(prep: PreparedView, index: number): readonly unknown[] {
  const sheet = prep.reader.sheet(index);
  if (sheet === null) return [];
  const own = readAutoFilter(sheet.around);
  const tables = objectsShown(prep).tablesOn(index);
  return [own, ...tables.map(({ part }) => readAutoFilter(partText(prep.book.pkg, part)))].filter(
    sift => sift !== null && keepsBack(sift),
  );
}

const readObjects = kept(
  () => [],
  ({ book }) => keptReading(book.pkg, pkg => objectsOf({ ...book, pkg })),
);

/** The tables and PivotTables of every sheet. */
export const objectsShown = (prep: PreparedView): SheetObjects => readObjects(prep)();

/** The session's day, else this computer's. */
export function todayOf({ today }: PreparedView): Today {
  const now = new Date();
  return today ?? { y: now.getFullYear(), m: now.getMonth() + 1, d: now.getDate() };
}
