/**
 * What the page's questions cost on a sheet of 100,000 rows by 10 columns with formulas, a colour scale and a table, once
 * it is scanned: the first screen, a further block, a far one, and each of them after a typed value. Beside them the
 * unavoidable work, scanning the text once. Then opening and typing in a workbook of 200 sheets.
 * Run by hand: node bench/sheets.ts
 */
import {
  cellDetail,
  jumpFrom,
  type PreparedView,
  sheetRows,
  sheetView,
  tabColourOf,
  totalsOf,
} from '../src/main/sheets/index.ts';
import { openRail } from '../src/xlsx/rail/index.ts';
import { scanSheet } from '../src/xlsx/read/sheet.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';
import { bookBytes } from '../test/package.ts';
import { viewOver } from '../test/views.ts';

const since = (start: number): string => `${(performance.now() - start).toFixed(1)} ms`;

function timed(what: string, work: () => unknown): void {
  const start = performance.now();
  work();
  console.log(`  ${what}: ${since(start)}`);
}

function sheet(rows: number, after = ''): string {
  const each = Array.from({ length: rows }, (_, at) => {
    const row = at + 1;
    const numbers = [...'ABCDEFG'].map((letter, c) => `<c r="${letter}${row}"><v>${row + c}</v></c>`).join('');
    const shared = at === 0 ? `<f t="shared" ref="I1:I${rows}" si="0">A1+B1</f>` : '<f t="shared" si="0"/>';
    return `<row r="${row}">${numbers}<c r="H${row}"><f>SUM(A${row}:G${row})</f><v>${7 * row + 21}</v></c><c r="I${row}">${shared}<v>${2 * row + 1}</v></c><c r="J${row}" t="inlineStr"><is><t>Item ${row}</t></is></c></row>`;
  });
  return `<worksheet><sheetPr><tabColor rgb="FF00FF00"/></sheetPr><dimension ref="A1:J${rows}"/><sheetData>${each.join('')}</sheetData>${after}</worksheet>`;
}

type Opened = {
  readonly prep: PreparedView;
  readonly type: (row: number, col: number, input: string) => void;
};

function opened(sheets: { readonly [name: string]: string }): Opened {
  const book = openWorkbook(bookBytes({ sheets }));
  if (!book.ok) throw new Error(book.why);
  const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 } });
  const view = viewOver(rail, book);
  return {
    prep: view.shown(),
    type: (row, col, input) => {
      const answer = rail.type(0, row, col, input);
      if (!answer.ok) throw new Error(answer.why);
      timed('a typed value taken in', view.refresh);
    },
  };
}

const SCALE =
  '<conditionalFormatting sqref="A1:A100000"><cfRule type="colorScale" priority="1"><colorScale><cfvo type="min"/><cfvo type="max"/><color rgb="FFFF0000"/><color rgb="FF00FF00"/></colorScale></cfRule></conditionalFormatting>';

// Once through everything on a small sheet, so that what is timed is the work and not its first compilation.
const small = opened({ Data: sheet(2000, SCALE) });
sheetView(small.prep, 0, 1.5);
for (let row = 1; row < 2000; row += 128) sheetRows(small.prep, 0, row, row + 127);

for (const [what, after] of [
  ['100,000 rows', ''],
  ['100,000 rows with a colour scale', SCALE],
] as const) {
  const text = sheet(100_000, after);
  const { prep, type } = opened({ Data: text });
  console.log(`${what}, ${(text.length / 1e6).toFixed(0)} million characters`);
  timed('scanning the text', () => scanSheet(text));
  prep.reader.sheet(0);
  timed('layout', () => sheetView(prep, 0, 1.5));
  timed('first screen', () => sheetRows(prep, 0, 1, 128));
  timed('next block', () => sheetRows(prep, 0, 129, 256));
  timed('a far block', () => sheetRows(prep, 0, 90_000, 90_127));
  timed('a cell’s details', () => cellDetail(prep, 0, 'I90000'));
  timed('Ctrl+Down, first', () => jumpFrom(prep, 0, 1, 1, 'down'));
  timed('totals of a column', () => totalsOf(prep, 0, { top: 1, left: 1, bottom: 1_048_576, right: 1 }));
  for (const row of [50_000, 20]) {
    type(row, 2, '5');
    timed('the screen after it', () => sheetRows(prep, 0, 1, 128));
    timed('Ctrl+Down after it', () => jumpFrom(prep, 0, 1, 1, 'down'));
    timed('a cell’s details after it', () => cellDetail(prep, 0, 'I90000'));
  }
}

const many = Object.fromEntries(Array.from({ length: 200 }, (_, at) => [`Sheet ${at + 1}`, sheet(500)]));
const { prep, type } = opened(many);
console.log('200 sheets of 500 rows');
timed('every tab’s colour', () => prep.book.sheets.map(({ index }) => tabColourOf(prep, index)));
timed('layout', () => sheetView(prep, 0, 1.5));
timed('first screen', () => sheetRows(prep, 0, 1, 128));
type(20, 2, '5');
timed('every tab’s colour after it', () => prep.book.sheets.map(({ index }) => tabColourOf(prep, index)));
timed('the screen after it', () => sheetRows(prep, 0, 1, 128));
