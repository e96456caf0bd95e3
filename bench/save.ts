/**
 * What saving one typed value costs in a workbook with a sheet of 100,000 rows by 10 columns, beside the unavoidable:
 * the changed sheet inflated, decoded and walked once on each side, deflated once, the file written and read back. It
 * must take less than twice that. A second sheet as large, which nobody touched, must add next to nothing.
 * Run by hand: node bench/save.ts
 */
import { closeSync, fsyncSync, mkdtempSync, openSync, readFileSync, rmSync, writeFileSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { deflateRawSync, inflateRawSync } from 'node:zlib';
import { fingerprintOf, saveWorkbook } from '../src/main/disk.ts';
import { openRail } from '../src/xlsx/rail/index.ts';
import { textOf } from '../src/xlsx/read/parts.ts';
import { scanSheet } from '../src/xlsx/read/sheet.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';
import { bookBytes } from '../test/package.ts';

const ROWS = 100_000;
const COLUMNS = 'ABCDEFGHIJ';

function sheet(seed: number): string {
  const rows = Array.from({ length: ROWS }, (_, i) => {
    const cells = [...COLUMNS].map(
      (letter, c) => `<c r="${letter}${i + 1}" s="0"><v>${(i * 7919 + c * seed) % 99991}</v></c>`,
    );
    return `<row r="${i + 1}" spans="1:10">${cells.join('')}</row>`;
  });
  return `<worksheet><dimension ref="A1:J${ROWS}"/><sheetData>${rows.join('')}</sheetData><pageMargins left="1" right="1" top="1" bottom="1" header="1" footer="1"/></worksheet>`;
}

const folder = mkdtempSync(join(tmpdir(), 'calvora-bench-'));
const since = (start: number): number => performance.now() - start;
const best = (run: () => number): number => Math.min(...Array.from({ length: 3 }, run));

try {
  const text = sheet(31);
  const packed = deflateRawSync(new TextEncoder().encode(text));
  for (const [what, sheets] of [
    ['one large sheet', { One: text }],
    ['and another that nobody touched', { One: text, Two: sheet(37) }],
  ] as const) {
    const original = bookBytes({ sheets });
    const filePath = join(folder, 'Large.xlsx');

    const unavoidable = best(() => {
      const start = performance.now();
      const [one, two] = [inflateRawSync(packed), inflateRawSync(packed)].map(bytes => textOf(bytes));
      scanSheet(one!);
      scanSheet(two!);
      deflateRawSync(new TextEncoder().encode(one));
      const file = openSync(filePath, 'w');
      writeSync(file, original);
      fsyncSync(file);
      closeSync(file);
      readFileSync(filePath);
      return since(start);
    });

    const save = best(() => {
      writeFileSync(filePath, original);
      const book = openWorkbook(original);
      if (!book.ok) throw new Error(book.why);
      const rail = openRail(book);
      const typed = rail.type(0, 50_000, 3, '12');
      if (!typed.ok) throw new Error(typed.why);
      const start = performance.now();
      const { saved, refused } = saveWorkbook({
        filePath,
        original,
        rail,
        fingerprint: fingerprintOf(original),
        seal: null,
      });
      if (!saved) throw new Error(refused?.says);
      return since(start);
    });
    const times = (save / unavoidable).toFixed(2);
    console.log(`${what}: ${Math.round(save)} ms, unavoidable ${Math.round(unavoidable)} ms: ${times} times`);
  }
} finally {
  rmSync(folder, { recursive: true });
}
