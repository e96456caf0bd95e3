/**
 * Real workbooks of Excel's, and the same written in other words: indented, with texts in their cells, what is not so said
 * outright. Both take the same changes, are saved with them, and are given back as they were opened.
 *
 * CALVORA_SEED chooses another mix; CALVORA_EVERY=1 takes every workbook (the usual run takes a share of them).
 */
import assert from 'node:assert/strict';
import { mixSteps, randomFrom } from '../../../test/mixes.ts';
import { inOtherWords } from '../../../test/otherwords.ts';
import { corpusTest } from '../../../test/shared.ts';
import { openRail } from '../rail/index.ts';
import { openWorkbook } from '../read/workbook.ts';
import { buildFile } from './build.ts';
import { verify } from './verify.ts';

const SEED = Number(process.env['CALVORA_SEED'] ?? 1);
const EVERY = Number(process.env['CALVORA_EVERY'] ?? 32);
const STEPS = 25;

/** What a mix of changes comes to, step by step; every workbook is saved with it and then undone. */
function mixed(bytes: Uint8Array, seed: number, where: string): readonly string[] {
  const book = openWorkbook(bytes);
  assert.ok(book.ok, where);
  const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 }, dpr: 1.5 });
  const random = randomFrom(seed);
  const said = mixSteps(random, STEPS).map(({ name, make }) => {
    const answer = make(rail, random);
    return `${name}: ${answer === null ? 'no place for it' : answer.ok ? 'made' : answer.why}`;
  });
  const parts = rail.parts();
  assert.deepEqual(verify(bytes, buildFile(bytes, parts, book.pkg), rail, parts).problems, [], where);
  const standing = () => rail.list().filter(({ group }) => group === undefined);
  while (standing().some(({ id }) => rail.undoOrWhy(id) === null || rail.undoNewest(id)));
  assert.deepEqual([...standing(), ...rail.parts().keys()], [], `${where}, undone`);
  return said;
}

corpusTest('a workbook written in other words takes the same changes', files => {
  for (const [at, file] of files.entries()) {
    if (at % EVERY !== SEED % EVERY) continue;
    const [bytes, seed] = [file.read(), SEED * 1000 + at];
    const where = `${file.name} (seed ${SEED})`;
    const said = mixed(bytes, seed, where);
    assert.deepEqual(mixed(inOtherWords(bytes), seed, `${where}, in other words`), said, where);
  }
});
