/**
 * Opening a sheet of 100,000 rows by 10 columns and reading its first screen, beside the work nobody can avoid: inflating
 * its parts and decoding them. Run by hand:
 *
 *   node bench/read.ts
 */
import { inflateRawSync } from 'node:zlib';
import { OpcPackage } from '../src/hearthkit/package.ts';
import { sheetLayout } from '../src/xlsx/read/geometry.ts';
import { splicedPart } from '../src/xlsx/read/parts.ts';
import { readWorkbook } from '../src/xlsx/read/reader.ts';
import { cellsOf, parseRange } from '../src/xlsx/read/sheet.ts';
import type { ChangedPart } from '../src/xlsx/read/types.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';
import { bookBytes } from '../test/package.ts';

const ROWS = 100_000;
const RUNS = 7;

/** Half numbers with decimals, some formulas, some shared texts, as a ledger has them. */
function ledger(): Uint8Array {
  const rows: string[] = [];
  const texts: string[] = [];
  let seed = 1;
  const random = (): number => (seed = (seed * 48271) % 2147483647) / 2147483647;
  for (let r = 1; r <= ROWS; r++) {
    const cells = Array.from('ABCDEFGHIJ', (letter, col) => {
      if (col < 2) {
        texts.push(`<si><t>Item ${Math.floor(random() * 1e9)}</t></si>`);
        return `<c r="${letter}${r}" t="s"><v>${texts.length - 1}</v></c>`;
      }
      const value = Math.round(random() * 1e8) / 100;
      return `<c r="${letter}${r}" s="1">${col === 9 ? `<f>SUM(C${r}:I${r})</f>` : ''}<v>${value}</v></c>`;
    });
    rows.push(`<row r="${r}" spans="1:10" x14ac:dyDescent="0.25">${cells.join('')}</row>`);
  }
  return bookBytes({
    sheets: { Ledger: `<worksheet><dimension ref="A1:J${ROWS}"/><sheetData>${rows.join('')}</sheetData></worksheet>` },
    parts: {
      'xl/styles.xml': '<styleSheet><cellXfs><xf/><xf numFmtId="4"/></cellXfs></styleSheet>',
      'xl/strings.xml': `<sst>${texts.join('')}</sst>`,
    },
    relates: [
      ['styles', 'styles.xml'],
      ['sharedStrings', 'strings.xml'],
    ],
  });
}

function median(run: () => void): number {
  const times = Array.from({ length: RUNS }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  return times.sort((a, b) => a - b)[RUNS >> 1] as number;
}

const bytes = ledger();
const directory = OpcPackage.open(bytes);
const packed = directory.names().map(name => {
  const at = Buffer.from(bytes).indexOf(name) + name.length;
  return { data: bytes.subarray(at), size: directory.read(name).length };
});

const unavoidable = median(() => {
  for (const { data, size } of packed) {
    inflateRawSync(data, { chunkSize: Math.max(64, size + 1) }).toString('utf8');
  }
});

const opening = median(() => {
  const book = openWorkbook(bytes);
  if (!book.ok) throw new Error(book.why);
  const reader = readWorkbook(book);
  const sheet = reader.sheet(0);
  if (sheet === null) throw new Error('no sheet');
  sheetLayout(sheet, { parseRange });
  if (reader.rows(0, 1, 50).length !== 50) throw new Error('no rows');
});

const book = openWorkbook(bytes);
if (!book.ok) throw new Error(book.why);
let changed: ChangedPart | null = null;
const { pkg } = book;
const view = {
  has: (name: string) => pkg.has(name),
  read: (name: string) => pkg.read(name),
  names: () => pkg.names(),
  changed: (name: string) => (name === book.sheets[0]?.part ? changed : null),
};
const reader = readWorkbook({ ...book, pkg: view });
const text = reader.sheet(0)?.text ?? '';
const typing = median(() => {
  const at = text.indexOf('<v>', text.length >> 1) + 3;
  changed = splicedPart(text, [{ at, end: text.indexOf('<', at), insert: String(Math.random()) }]);
  reader.forget(0);
  reader.rows(0, ROWS / 2, ROWS / 2 + 50);
});

const cells = median(() => {
  changed = null;
  reader.forget(0);
  const sheet = reader.sheet(0);
  for (const row of sheet?.rows ?? []) cellsOf(text, row);
});

const line = (name: string, ms: number): void =>
  console.log(`${name.padEnd(52)}${ms.toFixed(1).padStart(8)} ms${(ms / unavoidable).toFixed(2).padStart(8)} ×`);
console.log(`${ROWS} rows by 10 columns, ${(text.length / 1e6).toFixed(0)} million characters, median of ${RUNS} runs`);
line('inflating and decoding the parts', unavoidable);
line('opening, scanning, first screen', opening);
line('a screen after a typed value', typing);
line('every cell of the sheet', cells);
if (opening > 3 * unavoidable) {
  console.error('Opening takes more than three times what cannot be avoided.');
  process.exitCode = 1;
}
