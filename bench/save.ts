/**
 * Saving one typed value, beside the unavoidable: the changed sheet inflated, decoded and walked once on each side,
 * deflated once, the file written and read back.
 */
import { closeSync, fsyncSync, mkdtempSync, openSync, readFileSync, rmSync, writeFileSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { deflateRawSync, inflateRawSync } from 'node:zlib';
import { fingerprintOf, saveWorkbook } from '../src/main/disk.ts';
import { openRail } from '../src/xlsx/rail/index.ts';
import { textOf } from '../src/xlsx/read/parts.ts';
import { shiftedSheetProblems } from '../src/xlsx/save/shiftedsheet.ts';
import { type LineStep, movesOf } from '../src/xlsx/save/shiftmoves.ts';
import { BookMoves } from '../src/xlsx/write/linemoves.ts';
import { movedSheet, openedSheet } from '../src/xlsx/write/movedsheet.ts';
import { ledger, openedBook, packed, walked } from './ledger.ts';
import { compared, type Measure, must } from './measure.ts';

/**
 * Text and deflated form are made once, when the module loads, so the first deflating is not part
 * of any figure.
 */
const text = ledger();
const deflated = deflateRawSync(new TextEncoder().encode(text));

/**
 * Does by hand the least that a checked save needs. The deflated result is dropped, and the bytes
 * written are those handed in, so the file is a whole archive of the right size without one being
 * put together here.
 */
function plainly(filePath: string, bytes: Uint8Array): void {
  const sides = [inflateRawSync(deflated), inflateRawSync(deflated)].map(side => textOf(side));
  for (const side of sides) walked(side);
  deflateRawSync(new TextEncoder().encode(sides[0]));
  const file = openSync(filePath, 'w');
  writeSync(file, bytes);
  // Waits until the system has passed the file on to the disk; without it the write could end in a
  // cache and look cheaper than it is.
  fsyncSync(file);
  closeSync(file);
  readFileSync(filePath);
}

const saved = (what: string, sheets: { readonly [name: string]: string }): Measure => ({
  what,
  beside: 'the unavoidable on that sheet and the file',
  promised: { times: 2 },
  measure: () => {
    const folder = mkdtempSync(join(tmpdir(), 'calvora-bench-'));
    const filePath = join(folder, 'Large.xlsx');
    const original = packed(sheets);
    try {
      return compared(4, {
        // Makes a new rail with one typed value, so that a round does not start from a rail that
        // was saved already.
        before: () => {
          const rail = openRail(openedBook(original));
          must(rail.type(0, 50_000, 3, '12'));
          return rail;
        },
        // This also writes the original to filePath, which before does not do. Its sheet work is
        // on the one large text even when the workbook has a second sheet, so the untouched
        // sheet's cost counts against the save.
        unavoidable: () => plainly(filePath, original),
        work: rail => {
          const request = { filePath, original, rail, fingerprint: fingerprintOf(original), seal: null };
          const { saved: done, fault } = saveWorkbook(request);
          if (!done) throw new Error(`bench: ${fault?.says}`);
          // The next round again gives the fingerprint of the original, so the file must hold
          // those bytes once more. The time for this write counts as part of the work.
          writeFileSync(filePath, original);
        },
      })();
    } finally {
      rmSync(folder, { recursive: true });
    }
  },
});

/** Rows put in and taken out in turn, and the sheet as they leave it. */
function shifted(changes: number): () => void {
  const target = { orig: 0, part: 'One', name: 'One', shown: 'One', sheetId: 1 };
  // Even steps put a row in and odd ones take a row out, 4,000 rows apart. With twenty changes the
  // last is at row 100 + 19 * 4,000 = 76,100, inside the sheet.
  const steps = Array.from({ length: changes }, (_, n): LineStep => {
    return { target, c: { axis: 'row', at: 100 + n * 4000, count: 1, insert: n % 2 === 0 } };
  });
  const now = movedSheet(openedSheet(target.part, text), new BookMoves(steps))?.text ?? text;
  // Passing through bytes gives one flat string, so that joining the pieces is not charged to the
  // first reading back. It keeps the text intact only while each character fits in one byte.
  const flat = Buffer.from(now, 'latin1').toString('latin1');
  // Only this part is timed; the moved sheet is made once beforehand. A single reported problem
  // stops the measurement, since a figure for a wrong sheet would say nothing.
  return () => {
    const [problem] = shiftedSheetProblems(target, text, flat, movesOf(steps));
    if (problem !== undefined) throw new Error(`bench: ${problem}`);
  };
}

export const measures: readonly Measure[] = [
  {
    what: 'twenty row changes read back in 100,000 rows by 10',
    beside: 'one read back',
    promised: { times: 2 },
    // One change and twenty are read back on equally large sheets, so the promise of 2 holds only
    // if the cost hardly depends on the number of changes.
    measure: () => {
      const [one, twenty] = [shifted(1), shifted(20)];
      return compared(4, { unavoidable: one, work: twenty })();
    },
  },
  saved('one value saved in 100,000 rows by 10', { One: text }),
  saved('the same beside a sheet as large, untouched', { One: text, Two: ledger({ seed: 37 }) }),
];
