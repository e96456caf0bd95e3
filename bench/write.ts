/** What a key press costs the writer on a large sheet, beside one copy of the sheet's text. */
import { scanSheet } from '../src/xlsx/read/sheet.ts';
import { replaySheet } from '../src/xlsx/write/sheet.ts';
import { ledger } from './ledger.ts';
import { compared, type Measure } from './measure.ts';

const text = ledger();
const scan = scanSheet(text);

export const measures: readonly Measure[] = [
  {
    what: 'one cell written into 100,000 rows',
    beside: 'one copy of the text',
    promised: { times: 2 },
    measure: compared(15, {
      // The first character read makes the text one flat string.
      work: (_, run) =>
        replaySheet(text, scan, [{ row: 50_000 + run, col: 3, s: 2, value: { kind: 'n', v: 42 } }]).charCodeAt(9),
      unavoidable: () => Buffer.from(text, 'latin1').toString('latin1'),
    }),
  },
];
