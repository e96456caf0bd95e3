/**
 * Real workbooks changed at random in every way that is read back: what the changes write always passes the check.
 *
 * CALVORA_SEED chooses another mix; CALVORA_EVERY=1 takes every workbook (the usual run takes a share of them).
 */
import assert from 'node:assert/strict';
import { mixStep, randomFrom } from '../../../test/mixes.ts';
import { corpusTest } from '../../../test/shared.ts';
import { openRail } from '../rail/index.ts';
import { openWorkbook } from '../read/workbook.ts';
import { buildFile } from './build.ts';
import { READ_BACKS } from './readbacks.ts';
import { verify } from './verify.ts';

const SEED = Number(process.env['CALVORA_SEED'] ?? 1);
const EVERY = Number(process.env['CALVORA_EVERY'] ?? 16);
const STEPS = 40;

corpusTest('what any mix of changes writes into real workbooks passes the check', files => {
  const known = new Set(READ_BACKS.flatMap(one => one.kinds));
  let steps = 0;
  for (const [at, file] of files.entries()) {
    if (at % EVERY !== SEED % EVERY) continue;
    const original = file.read();
    const book = openWorkbook(original);
    assert.ok(book.ok, file.name);
    const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 }, dpr: 1.5 });
    const random = randomFrom(SEED * 1000 + at);
    for (let step = 0; step < STEPS; step++) {
      const before = rail.keep();
      const answer = mixStep(random).make(rail, random);
      if (rail.list().some(entry => !known.has(entry.kind))) rail.putBack(before);
      else if (answer?.ok && answer.entry) steps++;
    }
    const parts = rail.parts();
    const { problems } = verify(original, buildFile(original, parts, book.pkg), rail, parts);
    assert.deepEqual(problems, [], `${file.name} (seed ${SEED})`);
  }
  console.log(`${steps} changes read back`);
});
