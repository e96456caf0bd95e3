/** A rail over a workbook of a few cells, for tests; the workbook is a real package. */
import { openRail, type Rail } from '../src/xlsx/rail/index.ts';
import type { RailResult, SheetKey } from '../src/xlsx/rail/types/entries.ts';
import type { RailOptions } from '../src/xlsx/rail/types/state.ts';
import { parseRef } from '../src/xlsx/read/sheet.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';
import { type MadeSheet, sheetXml } from './book.ts';
import { holdKeptAnswers } from './keptanswers.ts';
import { type BookParts, bookBytes } from './package.ts';

const STYLES =
  '<styleSheet><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill><patternFill patternType="none"/></fill></fills><borders count="1"><border/></borders><cellXfs count="3"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/><xf numFmtId="10" fontId="0" fillId="0" borderId="0" applyNumberFormat="1"/><xf numFmtId="0" fontId="0" fillId="0" borderId="0" applyProtection="1"><protection locked="0"/></xf></cellXfs></styleSheet>';

export type MadeRail = Omit<BookParts, 'sheets'> & {
  /** Markup after a sheet's cells, by its name. */
  readonly after?: { readonly [sheet: string]: string };
  readonly options?: RailOptions;
};

/** Sheets by name: cells by their references, or the sheet's whole markup. */
export function madeRail(sheets: { readonly [name: string]: MadeSheet | string }, made: MadeRail = {}): Rail {
  holdKeptAnswers();
  const texts = Object.entries(sheets).map(([name, cells]) => {
    return [name, typeof cells === 'string' ? cells : sheetXml(cells, made.after?.[name])] as const;
  });
  const bytes = bookBytes({
    ...made,
    sheets: Object.fromEntries(texts),
    parts: { 'xl/styles.xml': STYLES, ...made.parts },
    relates: [['styles', 'styles.xml'], ...(made.relates ?? [])],
  });
  const book = openWorkbook(bytes);
  if (!book.ok) throw new Error(book.why);
  const options: RailOptions = { today: { y: 2026, m: 3, d: 14 }, typing: { currency: '$', order: 'mdy' } };
  return openRail(book, { ...options, ...made.options });
}

/** Types into a cell of the first sheet, or of the one named. */
export function typeInto(rail: Rail, ref: string, input: string, sheet: SheetKey = 0): RailResult {
  const { row, col } = parseRef(ref)!;
  return rail.type(sheet, row, col, input);
}

/** What a change answers, shortly: the refusal's sentence, or "done", "gone" for an entry taken away, "nothing". */
export const said = (answer: RailResult): string =>
  !answer.ok ? answer.why : answer.entry ? 'done' : answer.removed ? 'gone' : 'nothing';

/** The markup of a changed part, from its first cell on; null for one not changed. */
export function cellsOfPart(rail: Rail, part = 'xl/worksheets/sheet1.xml'): string | null {
  const text = rail.parts().get(part)?.text();
  return text === undefined ? null : /<sheetData>(.*)<\/sheetData>/s.exec(text)![1]!;
}
