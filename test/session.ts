/** An open workbook of a few cells in a folder of its own, for tests: its file has what this program asks for, and no more. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { openSession, type Session } from '../src/main/session/index.ts';
import type { SessionOptions } from '../src/main/session/types.ts';
import { EN_US } from '../src/xlsx/numbers/numfmt.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';
import { type MadeSheet, sheetXml } from './book.ts';
import { type BookParts, bookBytes } from './package.ts';

const STYLES =
  '<styleSheet><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill><patternFill patternType="none"/></fill></fills><borders count="1"><border/></borders><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellXfs></styleSheet>';

/** What Excel writes before a sheet's cells: the format's name, its view and its standard sizes. */
const HEAD =
  '<worksheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><sheetViews><sheetView workbookViewId="0"/></sheetViews><sheetFormatPr defaultRowHeight="15"/>';

/** A folder that goes when the test ends. */
export function folderFor(test: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'calvora-'));
  test.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

export type MadeSession = Omit<BookParts, 'sheets'> & {
  readonly options?: Partial<SessionOptions>;
  /** How the workbook is worked out; left out, Excel did it. '' leaves it to whoever opens the file. */
  readonly calc?: string;
};

export const bytesOf = (
  sheets: { readonly [name: string]: MadeSheet | string },
  { parts, relates = [], names = '', type, calc = '<calcPr calcId="191029"/>' }: MadeSession = {},
): Uint8Array =>
  bookBytes({
    names: names + calc,
    sheets: Object.fromEntries(
      Object.entries(sheets).map(([name, cells]) => [
        name,
        typeof cells === 'string' ? cells : sheetXml(cells).replace('<worksheet>', HEAD),
      ]),
    ),
    parts: { 'xl/styles.xml': STYLES, ...parts },
    relates: [['styles', 'styles.xml'], ...relates],
    ...(type === undefined ? {} : { type }),
  });

/** Opens bytes as the file they are written to. */
export function sessionOver(filePath: string, bytes: Uint8Array, options: Partial<SessionOptions> = {}): Session {
  writeFileSync(filePath, options.lock?.disk ?? options.text?.disk ?? bytes);
  const book = openWorkbook(bytes);
  if (!book.ok) throw new Error(book.why);
  return openSession({
    filePath,
    bytes,
    book,
    locale: EN_US,
    typing: { currency: '$', order: 'mdy' },
    codeFor: () => null,
    dpr: 1.5,
    today: { y: 2026, m: 3, d: 14 },
    ...options,
  });
}

export const madeSession = (
  test: TestContext,
  sheets: { readonly [name: string]: MadeSheet | string },
  made: MadeSession = {},
): Session => sessionOver(join(folderFor(test), 'Budget.xlsx'), bytesOf(sheets, made), made.options);

/** Makes a journal's lines again in one go; answers how many steps could not be. */
export function remade(session: Session, lines: readonly unknown[]): ReturnType<typeof lastOf> {
  return lastOf(session.replay(lines));
}

function lastOf(steps: ReturnType<Session['replay']>) {
  for (;;) {
    const step = steps.next();
    if (step.done === true) return step.value;
  }
}

/** What a cell shows now. */
export function shown(session: Session, ref: string, sheet = 0): string {
  const row = Number(/\d+$/.exec(ref)?.[0]);
  const [line] = session.prep.reader.rows(sheet, row, row);
  return line?.cells.find(({ cell }) => cell.ref === ref)?.shown?.text ?? '';
}
