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
rail.undoAll();

// 100,000 cells: copied, read as text, moved.
const COPIED = { top: 1, left: 1, bottom: 10_000, right: 10 };
const copied = Array.from({ length: 10_000 }, (_, row) =>
  Array.from({ length: 10 }, (_, col) => ({ row: row + 1, col: col + 1 })),
);
const items = measuredOnly('100,000 cells read for a copy', () => {
  const shared = rail.sharedFormulas('xl/worksheets/sheet1.xml');
  return copied.map(row =>
    row.map(({ row: at, col }) => {
      const held = rail.contentAt(0, at, col, shared);
      return { value: held.why === undefined ? held.value : undefined, look: rail.lookOf(0, at, col) };
    }),
  );
});
measured('100,000 cells pasted with their looks', () => rail.paste(0, 50_001, 1, items));
measured('next value', () => rail.type(0, 9, 5, '1'));
measured('pasted again', () => rail.paste(0, 50_001, 1, items));
measured('and taken back', () => ({ ok: rail.undo(rail.list().find(entry => entry.kind === 'paste')?.id ?? 0) }));
rail.undoAll();
const inputs = copied.map(row => row.map(({ row: at }) => ({ input: String(at) })));
measured('100,000 cells of text pasted', () => rail.paste(0, 50_001, 1, inputs, { how: 'text' }));
rail.undoAll();
measured('100,000 cells moved', () => rail.move(0, COPIED, ROWS + 1, 1));

function measuredOnly<Answer>(what: string, work: () => Answer): Answer {
  const start = performance.now();
  const answer = work();
  console.log(`${what}: ${(performance.now() - start).toFixed(0)} ms`);
  return answer;
}
