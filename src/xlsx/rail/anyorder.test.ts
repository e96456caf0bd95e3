/**
 * Changes taken back in any order: what is left is always what the others make of the opened file. A few cells and many mixes
 * find most; real workbooks have the rest.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { madeRail } from '../../../test/rail.ts';
import { corpusTest } from '../../../test/shared.ts';
import { takenBackInAnyOrder } from '../../../test/whowrote.ts';
import { openWorkbook } from '../read/workbook.ts';

const SEED = Number(process.env['CALVORA_SEED'] ?? 1);
/** As in the other tests over real workbooks: 1 takes every one. */
const EVERY = Number(process.env['CALVORA_EVERY'] ?? 12);
const ONLY = process.env['CALVORA_BOOK'];
const MIXES = Number(process.env['CALVORA_MIXES'] ?? 150);

const BOOK = {
  One: { A1: 1, B1: { xml: '<c r="B1" s="1"><v>0.5</v></c>' }, A2: ['A1*2', 2], B2: 'words' },
  Two: { A1: 5, B1: ['One!A1+A1', 6] },
} as const;
const JOINED = { after: { Two: '<mergeCells><mergeCell ref="A2:B2"/></mergeCells>' } };

test('changes go back in any order, and every cell holds what those that still stand make of the file', () => {
  for (let seed = SEED * 10_000; seed < SEED * 10_000 + MIXES; seed++) {
    const { book, options } = madeRail(BOOK, JOINED).state;
    try {
      takenBackInAnyOrder(book, seed, 6 + (seed % 12), options);
    } catch (fault) {
      throw new Error(`seed ${seed}: ${fault instanceof Error ? fault.message : fault}`);
    }
  }
});

corpusTest('so they do in real workbooks', files => {
  const taken = files.filter(({ name }, at) => (ONLY ? name.startsWith(ONLY) : (at + SEED) % EVERY === 0));
  for (const file of taken) {
    const book = openWorkbook(file.read());
    assert.ok(book.ok, `${file.name} opens`);
    const seed = SEED * 1000 + Number.parseInt(file.name, 10);
    try {
      takenBackInAnyOrder(book, seed, 14, { today: { y: 2026, m: 3, d: 14 }, typing: { currency: '$', order: 'mdy' } });
    } catch (fault) {
      throw new Error(`${file.name} (seed ${SEED}): ${fault instanceof Error ? fault.message : fault}`);
    }
  }
});
