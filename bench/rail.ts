/**
 * What typing costs on a sheet of 100,000 rows by 10 columns, from the key press to the changed rows read again: the
 * first value, which reads the sheet, and those after it, which must take under a twentieth of a second. Beside them the
 * unavoidable work of the first, scanning the text once. Run by hand: node bench/rail.ts
 */
import { openRail } from '../src/xlsx/rail/index.ts';
import { readWorkbook } from '../src/xlsx/read/reader.ts';
import { scanSheet } from '../src/xlsx/read/sheet.ts';
import type { PackageView, PartsMap } from '../src/xlsx/read/types.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';
import { bookBytes } from '../test/package.ts';

const ROWS = 100_000;
const COLUMNS = 'ABCDEFGHIJ';

function sheet(totals: boolean): string {
  const rows = Array.from({ length: ROWS }, (_, i) => {
    const cells = [...COLUMNS].map((letter, c) => `<c r="${letter}${i + 1}"><v>${i + c}</v></c>`);
    return `<row r="${i + 1}" spans="1:10">${cells.join('')}</row>`;
  });
  const sums = [...COLUMNS].map((letter, c) => {
    const sum = (ROWS * (ROWS - 1)) / 2 + c * ROWS;
    return `<c r="${letter}${ROWS + 1}"><f>SUM(${letter}1:${letter}${ROWS})</f><v>${sum}</v></c>`;
  });
  const last = totals ? `<row r="${ROWS + 1}">${sums.join('')}</row>` : '';
  return `<worksheet><dimension ref="A1:J${ROWS}"/><sheetViews><sheetView workbookViewId="0"/></sheetViews><sheetData>${rows.join('')}${last}</sheetData><pageMargins left="1" right="1" top="1" bottom="1" header="1" footer="1"/></worksheet>`;
}

const since = (start: number): number => performance.now() - start;

for (const [what, totals, changed] of [
  ['numbers alone', false, false],
  ['with a total under each column', true, false],
  ['the sheet renamed and zoomed', false, true],
] as const) {
  const text = sheet(totals);
  const book = openWorkbook(bookBytes({ sheets: { Data: text } }));
  if (!book.ok) throw new Error(book.why);
  const scanned = performance.now();
  scanSheet(text);
  const scan = since(scanned);

  // The view that a session draws from: the opened package with the rail's parts laid over it.
  let parts: PartsMap = new Map();
  const { pkg } = book;
  const view: PackageView = {
    has: name => pkg.has(name),
    read: name => parts.get(name)?.bytes() ?? pkg.read(name),
    names: () => pkg.names(),
    changed: name => parts.get(name) ?? null,
  };
  const reader = readWorkbook({ ...book, pkg: view });
  reader.sheet(0);

  const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 } });
  const typed = (row: number, col: number, input: string): number => {
    const start = performance.now();
    const answer = rail.type(0, row, col, input);
    if (!answer.ok) throw new Error(answer.why);
    parts = rail.parts();
    reader.forget(0);
    reader.rows(0, row - 20, row + 20);
    return since(start);
  };
  const first = typed(50_000, 3, '1');
  if (changed) {
    const done = [rail.renameSheet(0, 'Ledger'), rail.viewChange(0, 'zoom', 80)];
    for (const answer of done) if (!answer.ok) throw new Error(answer.why);
    typed(50_000, 3, '2');
  }
  const later = Array.from({ length: 200 }, (_, i) => typed(1000 + i * 450, (i % 10) + 1, String(i * 3.5)));
  const taken = performance.now();
  const last = rail.list()[0]!;
  rail.undoProblem(last.id);
  rail.undo(last.id);
  rail.parts();
  const undone = since(taken);
  later.sort((a, b) => a - b);
  console.log(`${what}: ${(text.length / 1e6).toFixed(0)} million characters, scanned in ${scan.toFixed(0)} ms`);
  console.log(`  the first value ${first.toFixed(0)} ms (${(first / scan).toFixed(1)} scans)`);
  console.log(`  a later one ${later[100]!.toFixed(1)} ms, the slowest of 200 ${later.at(-1)!.toFixed(1)} ms`);
  console.log(`  taking one back ${undone.toFixed(1)} ms`);
}
