/** Opening a large workbook and reading its first screen, beside inflating and decoding its parts. */
import { inflateRawSync } from 'node:zlib';
import { OpcPackage } from '../src/hearthkit/package.ts';
import { sheetLayout } from '../src/xlsx/read/geometry.ts';
import { readWorkbook } from '../src/xlsx/read/reader.ts';
import { cellsOf, scanSheet } from '../src/xlsx/read/sheet.ts';
import { ledger, openedBook, packed, ROWS } from './ledger.ts';
import { compared, type Measure } from './measure.ts';

const bytes = packed({ Ledger: ledger({ sums: true, words: true }) }, ROWS);
const directory = OpcPackage.open(bytes);
/**
 * The inflated size is noted here, untimed, so that the measured side can ask for a buffer that
 * fits.
 */
const entries = directory.names().map(name => {
  // Its data follow its name in the entry's own head, which comes before the list at the end.
  const at = Buffer.from(bytes).indexOf(name) + name.length;
  // The slice runs on to the end of the archive, since inflating stops by itself where the part's
  // own stream ends. The start is right only while the name has one byte to a character and no
  // extra field follows it in the head.
  return { data: bytes.subarray(at), size: directory.read(name).length };
});

/**
 * The rows carry a height but no cells, so whatever cellsOf spends on them is spent on finding
 * nothing.
 */
const rowsWithout = Array.from({ length: 100_000 }, (_, at) => `<row r="${at + 1}" ht="20"></row>`).join('');
const emptyRows = `<worksheet><sheetData>${rowsWithout}</sheetData></worksheet>`;

export const measures: readonly Measure[] = [
  {
    what: '100,000 rows by 10 opened, the first screen read',
    beside: 'inflating and decoding the parts',
    promised: { times: 3 },
    measure: compared(7, {
      work: () => {
        const reader = readWorkbook(openedBook(bytes));
        sheetLayout(reader.sheet(0)!);
        if (reader.rows(0, 1, 50).length !== 50) throw new Error('bench: no rows were read');
      },
      unavoidable: () => {
        // With one byte more than the part needs, the output fits into a single chunk and no
        // pieces have to be joined. zlib takes no chunk below 64 bytes: a part of 20 bytes gets
        // 64, one of 1,000 gets 1,001.
        for (const { data, size } of entries) {
          inflateRawSync(data, { chunkSize: Math.max(64, size + 1) }).toString('utf8');
        }
      },
    }),
  },
  {
    what: 'the cells of 100,000 rows that have none',
    beside: 'finding the rows',
    promised: { times: 3 },
    measure: compared(5, {
      before: () => scanSheet(emptyRows),
      // The rows found by before are handed in, so this walks their cells without scanning the
      // sheet again.
      work: ({ rows }) => rows.every(row => cellsOf(emptyRows, row).length === 0),
      unavoidable: () => scanSheet(emptyRows),
    }),
  },
];
