/**
 * What formatting costs on a sheet of 100,000 rows by 10 columns: a whole column, a block, the typed value after them,
 * and many empty rows. Run by hand: node bench/formatting.ts
 */
import { openRail } from '../src/xlsx/rail/index.ts';
import { readWorkbook } from '../src/xlsx/read/reader.ts';
import type { PartsMap } from '../src/xlsx/read/types.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';
import { bookBytes } from '../test/package.ts';

const ROWS = 100_000;
const STYLES =
  '<styleSheet><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill><patternFill patternType="none"/></fill></fills><borders count="1"><border/></borders><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellXfs></styleSheet>';

const rows = Array.from({ length: ROWS }, (_, i) => {
  const cells = [...'ABCDEFGHIJ'].map((letter, c) => `<c r="${letter}${i + 1}"><v>${i + c}</v></c>`);
  return `<row r="${i + 1}" spans="1:10">${cells.join('')}</row>`;
});
const text = `<worksheet><dimension ref="A1:J${ROWS}"/><sheetData>${rows.join('')}</sheetData></worksheet>`;
const bytes = bookBytes({
  sheets: { Data: text },
  parts: { 'xl/styles.xml': STYLES },
  relates: [['styles', 'styles.xml']],
});
const book = openWorkbook(bytes);
if (!book.ok) throw new Error(book.why);
const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 }, dpr: 1.5 });

// The view that a session draws from: the opened package with the rail's parts laid over it.
let parts: PartsMap = new Map();
const { pkg } = book;
const reader = readWorkbook({
  ...book,
  pkg: {
    has: name => pkg.has(name),
    read: name => parts.get(name)?.bytes() ?? pkg.read(name),
    names: () => pkg.names(),
    changed: name => parts.get(name) ?? null,
  },
});

function measured(what: string, change: () => { readonly ok: boolean; readonly why?: string }): void {
  const start = performance.now();
  const answer = change();
  const made = performance.now();
  parts = rail.parts();
  const written = performance.now();
  reader.forget(0);
  reader.sheet(0);
  const read = performance.now();
  const said = answer.ok ? '' : ` (${answer.why})`;
  console.log(
    `${what}: ${(made - start).toFixed(0)} ms, its parts ${(written - made).toFixed(0)} ms, read again ${(read - written).toFixed(0)} ms${said}`,
  );
}

const column = (col: number) => ({ top: 1, bottom: 1_048_576, left: col, right: col });
measured('first value', () => rail.type(0, 5, 5, '1'));
measured('next value', () => rail.type(0, 6, 5, '1'));
measured('a whole column filled', () => rail.format(0, column(3), 'fill', 'FFFF00'));
measured('next value', () => rail.type(0, 7, 5, '1'));
measured('a whole column bold', () => rail.format(0, column(4), 'bold', true));
measured('next value', () => rail.type(0, 8, 5, '1'));
measured('a whole column at 14 points', () => rail.format(0, column(4), 'fontSize', 14));
measured('next value', () => rail.type(0, 9, 5, '1'));
rail.undoAll();
measured('10,000 cells bold', () => rail.format(0, { top: 1, bottom: 1000, left: 1, right: 10 }, 'bold', true));
measured('next value', () => rail.type(0, 9, 5, '1'));
rail.undoAll();
measured('a whole column emptied', () => rail.clear(0, column(2)));
measured('next value', () => rail.type(0, 9, 5, '1'));
rail.undoAll();
measured('100,000 empty rows at 14 points', () =>
  rail.format(0, { top: ROWS + 2, bottom: 2 * ROWS + 1, left: 1, right: 16_384 }, 'fontSize', 14),
);
measured('next value', () => rail.type(0, 9, 5, '1'));
