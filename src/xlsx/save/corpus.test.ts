/**
 * Real workbooks changed at random in every way that is read back, saved, opened and changed again: what the changes write
 * always passes the check, opens with the changes, and holds to the published schemas.
 *
 * CALVORA_SEED chooses another mix; CALVORA_EVERY=1 takes every workbook (the usual run takes a share of them).
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { holdKeptAnswers } from '../../../test/keptanswers.ts';
import { mixSteps, randomFrom } from '../../../test/mixes.ts';
import { corpusTest, packageChecker } from '../../../test/shared.ts';
import { openRail, type Rail } from '../rail/index.ts';
import { renamesNow } from '../rail/replay/plan.ts';
import { partText } from '../read/parts.ts';
import { cellsOf, scanSheet } from '../read/sheet.ts';
import { textIn } from '../read/strings.ts';
import type { CellRecord } from '../read/types.ts';
import { openWorkbook } from '../read/workbook.ts';
import { buildFile } from './build.ts';
import { renamedFormula } from './cells.ts';
import { verify } from './verify.ts';

holdKeptAnswers();

const SEED = Number(process.env['CALVORA_SEED'] ?? 1);
const EVERY = Number(process.env['CALVORA_EVERY'] ?? 24);
const STEPS = 25;
/** Of the workbooks taken, one in so many is held to the published schemas. */
const CHECKED = 4;

/** The new file has the sheets that stand now, and every typed cell what was typed. */
function assertOpens(bytes: Uint8Array, rail: Rail, name: string): void {
  const book = openWorkbook(bytes);
  assert.ok(book.ok, name);
  const sheets = rail.sheetsNow();
  assert.deepEqual(
    book.sheets.map(sheet => [sheet.name, sheet.state, sheet.part]),
    sheets.map(sheet => [sheet.name, sheet.state, sheet.part]),
    name,
  );
  const renamed = renamesNow(rail.state);
  const cells = new Map<string, CellRecord>();
  for (const { part, type } of sheets) {
    if (part === null || type !== 'worksheet' || !rail.list().some(entry => entry.part === part)) continue;
    const text = partText(book.pkg, part);
    for (const row of scanSheet(text).rows) {
      for (const cell of cellsOf(text, row)) cells.set(`${part} ${cell.ref}`, { ...cell, own: text });
    }
  }
  for (const entry of rail.list()) {
    if (entry.kind !== 'value') continue;
    const { value, part, ref } = entry;
    const cell = cells.get(`${part} ${ref}`);
    const where = `${name} ${part} ${ref}`;
    if (value.kind === 'n') assert.equal(Number(cell?.v), value.v, where);
    else if (value.kind === 'f') assert.ok(renamedFormula(value.text, cell?.f ?? '', renamed), `${where}: ${cell?.f}`);
    else if (value.kind === 's') assert.equal(cell?.is ? textIn(cell.own ?? '', ...cell.is) : '', value.v, where);
  }
}

corpusTest('what any mix of changes writes into real workbooks passes the check', files => {
  const checker = packageChecker();
  const folder = mkdtempSync(join(tmpdir(), 'calvora-mixed-'));
  let steps = 0;
  let books = 0;
  for (const [at, file] of files.entries()) {
    if (at % EVERY !== SEED % EVERY) continue;
    const random = randomFrom(SEED * 1000 + at);
    let bytes = file.read();
    // Saved and opened again, what was made is the file's own, and takes the same changes.
    for (const time of ['opened', 'opened again']) {
      const book = openWorkbook(bytes);
      const where = `${file.name}, ${time} (seed ${SEED})`;
      assert.ok(book.ok, where);
      const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 }, dpr: 1.5 });
      for (const { make } of mixSteps(random, STEPS)) {
        const answer = make(rail, random);
        if (answer?.ok && answer.entry) steps++;
      }
      const parts = rail.parts();
      const saved = buildFile(bytes, parts, book.pkg);
      assert.deepEqual(verify(bytes, saved, rail, parts).problems, [], where);
      assertOpens(saved, rail, where);
      bytes = saved;
    }
    if (checker === null || books++ % CHECKED !== 0) continue;
    const path = join(folder, file.name);
    writeFileSync(path, bytes);
    checker([path]);
  }
  rmSync(folder, { recursive: true, force: true });
  console.log(`${steps} changes read back`);
});
