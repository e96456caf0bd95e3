/** Three hundred rows put in one after another, saved and taken back: by one of them more, the memory must not grow. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fingerprintOf, saveWorkbook } from '../src/main/disk.ts';
import { openRail, type Rail } from '../src/xlsx/rail/index.ts';
import { ledger, openedBook, packed } from './ledger.ts';
import { heldNow, type Measure, must } from './measure.ts';

const ROWS = 300;

/**
 * Saves over a copy of the original in a folder of its own. The fingerprint is taken from the same
 * bytes that were just written, and the folder goes even when the save fails.
 */
function saved(rail: Rail, original: Uint8Array): void {
  const folder = mkdtempSync(join(tmpdir(), 'calvora-rows-'));
  const filePath = join(folder, 'Ledger.xlsx');
  try {
    writeFileSync(filePath, original);
    const request = { filePath, original, rail, fingerprint: fingerprintOf(original), seal: null };
    const { saved: done, fault } = saveWorkbook(request);
    if (!done) throw new Error(`bench: ${fault?.says}`);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

export const measures: readonly Measure[] = [
  {
    what: `held at most while ${ROWS} rows are put in, saved, taken back`,
    beside: "the sheet's text",
    // What nobody needs any more is cleared away now sooner, now later.
    promised: { times: 9 },
    unit: 'MB',
    measure: async () => {
      // Taken before the text, the archive and the rail exist, so that later readings count only
      // what this measure adds.
      const before = await heldNow();
      let text = ledger({ sums: true });
      const size = text.length / 1e6;
      const original = packed({ Ledger: text });
      // The size is noted first, then the text is let go; otherwise the string itself would count
      // as memory held by the rail.
      text = '';
      const rail = openRail(openedBook(original));
      let most = 0;
      const look = async (n: number): Promise<void> => {
        // Only every fiftieth step is looked at. As 0 % 50 is 0, look(0) after the save takes a
        // reading too, and the way back is read at 0, 50 and so on up to 250.
        if (n % 50 === 0) most = Math.max(most, (await heldNow()) - before);
      };
      const made: number[] = [];
      for (let n = 1; n <= ROWS; n++) {
        // Scatters the rows over the sheet in a way that is the same on every run: n = 1 gives row
        // 7,920, and n = 12 gives 95,028 % 90,000 + 1 = 5,029. 7,919 shares no factor with 90,000,
        // so the 300 places all differ.
        const at = 1 + ((n * 7919) % 90_000);
        made.push(must(rail.shiftLines(0, { axis: 'row', at, count: 1, insert: true })).entry?.id ?? 0);
        await look(n);
      }
      saved(rail, original);
      await look(0);
      // The changes are taken back newest first, each only after the rail has named no problem
      // with it. toReversed makes a copy, so the list of ids keeps its order.
      for (const [n, id] of made.toReversed().entries()) {
        const why = rail.undoProblem(id);
        if (why) throw new Error(`bench: ${why}`);
        rail.undo(id);
        await look(n);
      }
      // Once everything is taken back no changed part may be left; a leftover would mean that the
      // memory was measured on a workbook that still differs.
      if (rail.parts().size > 0) throw new Error('bench: the workbook is not as it was opened');
      return { took: most, unavoidable: size };
    },
  },
];
