/**
 * What a change costs in an open workbook: a value typed and the reply to the page with the screen's rows after it, on one
 * sheet of 100,000 rows and on 200 sheets that all changed already. Run by hand:
 *
 *   node bench/session.ts
 *
 * The unavoidable work beside it is walking the big sheet's text once; a change must stay far below that.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterChange } from '../src/main/operations/index.ts';
import { openSession, type Session } from '../src/main/session/index.ts';
import { sheetRows, sheetView } from '../src/main/sheets/index.ts';
import { EN_US } from '../src/xlsx/numbers/numfmt.ts';
import { scanSheet } from '../src/xlsx/read/sheet.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';
import { bookBytes } from '../test/package.ts';

/**
 * Shared by all the sessions here and removed by the finally at the end, so it has to outlive each
 * of them.
 */
const folder = mkdtempSync(join(tmpdir(), 'calvora-bench-'));

/**
 * The cells below name no style and so fall back on the first cell format; this is the least that
 * gives them one.
 */
const STYLES =
  '<styleSheet><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill><patternFill patternType="none"/></fill></fills><borders count="1"><border/></borders><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellXfs></styleSheet>';

const sheetOf = (rows: number): string =>
  `<worksheet><sheetViews><sheetView workbookViewId="0"/></sheetViews><sheetData>${Array.from(
    { length: rows },
    (_, at) => {
      const r = at + 1;
      const cells = Array.from('ABCDEFGHI', letter => `<c r="${letter}${r}"><v>${r * 7}</v></c>`).join('');
      return `<row r="${r}">${cells}<c r="J${r}"><f>SUM(A${r}:I${r})</f><v>${r * 63}</v></c></row>`;
    },
  ).join('')}</sheetData></worksheet>`;

/**
 * Each call writes over the same file, so the groups have to run one after another, as they do at
 * the end.
 */
function opened(sheets: Readonly<Record<string, string>>): Session {
  const bytes = bookBytes({ sheets, parts: { 'xl/styles.xml': STYLES }, relates: [['styles', 'styles.xml']] });
  const filePath = join(folder, 'book.xlsx');
  writeFileSync(filePath, bytes);
  const book = openWorkbook(bytes);
  if (!book.ok) throw new Error(book.why);
  return openSession({ filePath, bytes, book, locale: EN_US, codeFor: () => null, dpr: 1.5 });
}

/**
 * Times synchronous work only; a promise returned by run would not be waited for.
 */
const timed = (run: () => void): number => {
  const start = performance.now();
  run();
  return performance.now() - start;
};
/**
 * Sorts a copy. For an even count it takes the upper of the two middle times, the sixteenth of 30;
 * an empty list would give undefined in spite of the cast.
 */
const median = (times: readonly number[]): number => [...times].sort((a, b) => a - b)[times.length >> 1] as number;
const print = (what: string, ms: number): void => console.log(`${what.padEnd(64)} ${ms.toFixed(1).padStart(9)} ms`);

/** A value typed, the reply, and the rows on screen asked for again. */
function typed(session: Session, sheet: number, row: number, text: string): void {
  // Column B lies inside the sum in J, so each value makes a total change as well: 5 typed in B10
  // in place of 70 turns 630 into 565.
  const answer = session.type(sheet, `B${row}`, text);
  if (!answer.ok) throw new Error(answer.why);
  afterChange(session, answer);
  sheetRows(session.prep, sheet, row, row + 60);
}

/**
 * All steps share one session and build on each other, so their order matters: the first screen
 * and the first value are first only once, and the later figures include what earlier changes left
 * behind.
 */
function bigSheet(): void {
  const text = sheetOf(100_000);
  print('100,000 rows: its text walked once', median([0, 1, 2].map(() => timed(() => scanSheet(text)))));
  const session = opened({ Ledger: text });
  print(
    'the first screen',
    timed(() => {
      sheetView(session.prep, 0, 1.5);
      sheetRows(session.prep, 0, 1, 60);
    }),
  );
  print(
    'the first value typed (the calculator reads the sheet)',
    timed(() => typed(session, 0, 10, '5')),
  );
  // The rows lie 900 apart, from 2,000 to 28,100, so each value falls outside the rows read after
  // the one before.
  const more = Array.from({ length: 30 }, (_, at) => timed(() => typed(session, 0, 2000 + at * 900, String(at))));
  print('another', median(more));
  print(
    'bold put on a cell',
    timed(() => afterChange(session, session.format(0, 'C5', 'bold', true))),
  );
  print('another value after it', median([1, 2, 3].map(at => timed(() => typed(session, 0, 500 + at, '9')))));
  // Takes back the change at the head of the list. The step after it does that change again, so
  // the two must stay together and in this order.
  print(
    'undone',
    timed(() => afterChange(session, session.undo(session.changes()[0]?.id ?? 0))),
  );
  print(
    'done again',
    timed(() => afterChange(session, session.redo())),
  );
  // Put in near the top, so that almost all of the 100,000 rows move down by one. The values typed
  // next show what a change costs on a sheet in that state.
  print(
    'a row put in',
    timed(() => afterChange(session, session.shiftLines(0, 'row', 50, 1, true))),
  );
  print('a value after it', median([1, 2, 3].map(at => timed(() => typed(session, 0, 700 + at, '9')))));
}

function manySheets(): void {
  const names = Array.from({ length: 200 }, (_, at) => `Sheet${at + 1}`);
  const session = opened(Object.fromEntries(names.map(name => [name, sheetOf(200)])));
  print(
    '200 sheets: the first value typed',
    timed(() => typed(session, 0, 10, '5')),
  );
  // The first sheet has its value already, so after this loop all 200 have changed. It is not
  // timed; it only brings about the state that the next figure needs.
  for (let sheet = 1; sheet < 200; sheet++) session.type(sheet, 'B3', '5');
  print(
    'another, with a value typed on every sheet',
    median([1, 2, 3, 4, 5].map(at => timed(() => typed(session, at, 20, '5')))),
  );
  // The index counts from 0, so this is Sheet8. The values after it go to the sheets at 1 to 5,
  // not to the renamed one.
  print(
    'a sheet renamed',
    timed(() => afterChange(session, session.renameSheet(7, 'Renamed'))),
  );
  print('a value after it', median([1, 2, 3, 4, 5].map(at => timed(() => typed(session, at, 30, '5')))));
}

/**
 * Fills the list of changes with 2,000 separate entries. They are words in column L, outside the
 * sums over A to I, so the figure shows the length of the list and not a growing calculation.
 */
function manyChanges(): void {
  const session = opened({ Sheet1: sheetOf(2000) });
  for (let row = 1; row <= 2000; row++) {
    const answer = session.type(0, `L${row}`, `entry ${row}`);
    if (!answer.ok) throw new Error(answer.why);
  }
  print(
    'with 2,000 values typed: another',
    median([1, 2, 3, 4, 5].map(at => timed(() => typed(session, 0, 30 + at, '5')))),
  );
  // An answer that names no change leaves only the making of the reply, so its share of the figure
  // above can be told apart.
  print('  of that, the reply', median([1, 2, 3, 4, 5].map(() => timed(() => afterChange(session, { ok: true })))));
}

// The folder is removed even when a group throws, and the error still comes out.
try {
  bigSheet();
  manySheets();
  manyChanges();
} finally {
  rmSync(folder, { recursive: true });
}
