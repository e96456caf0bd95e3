/**
 * What a key press costs the writer on a sheet of 100,000 rows: the splices of one typed cell, the text with them, and
 * beside them the unavoidable work, one copy of the text. Run by hand: node bench/write.ts
 */
import { scanSheet } from '../src/xlsx/read/sheet.ts';
import { cellAt, editable } from '../src/xlsx/write/place.ts';
import { colsSplice, replaySheet, sheetSplices } from '../src/xlsx/write/sheet.ts';

const ROWS = 100_000;
const head = '<worksheet><dimension ref="A1:J100000"/><sheetViews><sheetView workbookViewId="0"/></sheetViews>';
const rows = Array.from({ length: ROWS }, (_, i) => {
  const cells = Array.from({ length: 10 }, (_, c) => `<c r="${'ABCDEFGHIJ'[c]}${i + 1}" s="${c}"><v>${i * c}</v></c>`);
  return `<row r="${i + 1}" spans="1:10">${cells.join('')}</row>`;
});
const text = Buffer.from(`${head}<sheetData>${rows.join('')}</sheetData><pageMargins/></worksheet>`).toString();

/** The middle of a few runs, in milliseconds. */
function timed(run: () => unknown): number {
  const times = Array.from({ length: 15 }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  return times.sort((a, b) => a - b)[7]!;
}

const scan = scanSheet(text);
const edit = (row: number) => [{ row, col: 3, s: 2, value: { kind: 'n', v: 42 } as const }];
const copy = timed(() => Buffer.from(text, 'latin1'));
const results: readonly (readonly [what: string, ms: number])[] = [
  ['one copy of the text', copy],
  ['scanning it (once, when it is opened)', timed(() => scanSheet(text))],
  ['may it be written, what is there', timed(() => [editable(text, scan), cellAt(text, scan, 50_000, 3)])],
  ['splices of one cell in the middle', timed(() => sheetSplices(text, scan, edit(50_000)))],
  ['splices of one cell in a new last row', timed(() => sheetSplices(text, scan, edit(ROWS + 5)))],
  ['the new text, read once', timed(() => replaySheet(text, scan, edit(50_000)).charCodeAt(9))],
  [
    'a format for 16,384 columns',
    timed(() => colsSplice(text, null, new Map(Array.from({ length: 16_384 }, (_, i) => [i + 1, 4])), 9)),
  ],
  [
    '1,000 cells in 1,000 rows',
    timed(() =>
      sheetSplices(
        text,
        scan,
        Array.from({ length: 1000 }, (_, i) => edit(i * 90 + 1)[0]!),
      ),
    ),
  ],
];
console.log(`${(text.length / 1e6).toFixed(0)} million characters, ${ROWS.toLocaleString('en')} rows`);
for (const [what, ms] of results) {
  console.log(`${ms.toFixed(3).padStart(9)} ms  ${(ms / copy).toFixed(2).padStart(7)} copies  ${what}`);
}
