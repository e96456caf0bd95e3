/** The large workbook that most measurements work on: 100,000 rows by 10 columns unless asked otherwise. */
import { afterChange } from '../src/main/operations/replies.ts';
import { readAhead } from '../src/main/session/ahead.ts';
import { openSession, type Session, type SessionAnswer } from '../src/main/session/index.ts';
import { sheetRows } from '../src/main/sheets/index.ts';
import { EN_US } from '../src/xlsx/numbers/numfmt.ts';
import type { OpenedBook } from '../src/xlsx/read/types.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';
import { bookBytes } from '../test/package.ts';
import { must } from './measure.ts';

export const ROWS = 100_000;

const STYLES =
  '<styleSheet><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill><patternFill patternType="none"/></fill></fills><borders count="1"><border/></borders><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellXfs></styleSheet>';

export type Ledger = {
  readonly rows?: number;
  /** The last column adds the nine before it up. "filled": with one formula, which Excel keeps once for all rows. */
  readonly sums?: boolean | 'filled';
  /** A row under everything that adds each column up. */
  readonly totals?: boolean;
  /** The first column holds shared texts. */
  readonly words?: boolean;
  /** Markup after the cells. */
  readonly after?: string;
  /** Makes other numbers. */
  readonly seed?: number;
};

const COLUMNS = 'ABCDEFGHIJ';

/** A sheet's text: amounts in quarters, whose sums are exact in any order. */
export function ledger(asked: Ledger = {}): string {
  const { rows = ROWS, sums = false, totals = false, words = false, after = '', seed = 1 } = asked;
  let state = seed;
  const amounts = (): number => ((state = (state * 48271) % 2147483647) % 1_000_000) / 4;
  const under = Array.from(COLUMNS, () => 0);
  const sumOf = (row: number): string => {
    if (sums !== 'filled') return `<f>SUM(A${row}:I${row})</f>`;
    return row === 1 ? `<f t="shared" ref="J1:J${rows}" si="0">SUM(A1:I1)</f>` : '<f t="shared" si="0"/>';
  };
  const lines = Array.from({ length: rows }, (_, at) => {
    const row = at + 1;
    let sum = 0;
    const cells = Array.from(COLUMNS, (letter, col) => {
      if (words && col === 0) return `<c r="A${row}" t="s"><v>${at}</v></c>`;
      const last = sums !== false && col === 9;
      const amount = last ? sum : amounts();
      sum += amount;
      under[col]! += amount;
      return `<c r="${letter}${row}">${last ? sumOf(row) : ''}<v>${amount}</v></c>`;
    });
    return `<row r="${row}" spans="1:10">${cells.join('')}</row>`;
  });
  if (totals) {
    const cells = Array.from(COLUMNS, (letter, col) => {
      return `<c r="${letter}${rows + 1}"><f>SUM(${letter}1:${letter}${rows})</f><v>${under[col]}</v></c>`;
    });
    lines.push(`<row r="${rows + 1}">${cells.join('')}</row>`);
  }
  const text = `<worksheet><dimension ref="A1:J${rows}"/><sheetViews><sheetView workbookViewId="0"/></sheetViews><sheetData>${lines.join('')}</sheetData>${after}<pageMargins left="1" right="1" top="1" bottom="1" header="1" footer="1"/></worksheet>`;
  // One flat string, as decoding a part gives it.
  return Buffer.from(text, 'latin1').toString('latin1');
}

/**
 * Goes through a sheet once, the plain way: every row found, its tag read, its end looked for. This is the unit of what is
 * measured on whole sheets. It is written here and not the program's own reader, which is several times as quick: whatever
 * that gains would break promises about other things.
 */
export function walked(text: string): readonly unknown[] {
  return Array.from(text.matchAll(/<row ([^>]*)>/g), ({ 0: tag, 1: said, index }) => {
    const number = Number(/r="(\d+)"/.exec(said!)?.[1]);
    return { number, says: said!.split(' '), index, end: text.indexOf('</row>', index + tag.length) };
  });
}

/** The workbook's bytes; `words` is how many shared texts it keeps, `parts` what it holds besides. */
export const packed = (
  sheets: { readonly [name: string]: string },
  words = 0,
  parts: { readonly [entry: string]: string } = {},
): Uint8Array =>
  bookBytes({
    sheets,
    parts: {
      'xl/styles.xml': STYLES,
      'xl/strings.xml': `<sst>${Array.from({ length: words }, (_, at) => `<si><t>Item ${at} of the year</t></si>`).join('')}</sst>`,
      ...parts,
    },
    relates: [
      ['styles', 'styles.xml'],
      ['sharedStrings', 'strings.xml'],
    ],
  });

export const openedBook = (bytes: Uint8Array): OpenedBook => must(openWorkbook(bytes));

/** A workbook open as the program holds it. It lies on no disk: nothing here saves it. */
export function openedSession(bytes: Uint8Array, { dpr = 1.5 }: { readonly dpr?: number } = {}): Session {
  const book = openedBook(bytes);
  const session = openSession({
    filePath: '/Ledger.xlsx',
    bytes,
    book,
    locale: EN_US,
    codeFor: () => null,
    dpr,
    userName: 'Ada',
  });
  session.readOnly = false;
  return session;
}

/** What the program does as soon as nobody asks for anything. */
export function inQuiet(session: Session): void {
  for (const _ of readAhead(session));
}

/** What a person waits for: the change, the reply to the page, and the rows on the screen asked for again. */
export function answered(session: Session, change: () => SessionAnswer, { sheet = 0, row = 1 } = {}): void {
  afterChange(session, must(change()));
  sheetRows(session.prep, sheet, row, row + 60);
}
