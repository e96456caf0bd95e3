/** An everyday workbook for tests: new, written into as a person does, saved and opened again. */
import assert from 'node:assert/strict';
import { copyFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, type TestContext } from 'node:test';
import type { Session } from '../src/main/session/index.ts';
import { newWorkbook } from '../src/xlsx/files/blank.ts';
import { cellNamed } from './places.ts';
import { why } from './refusals.ts';
import { folderFor, sessionOver } from './session.ts';
import { packageChecker } from './shared.ts';

/** A new workbook with some cells typed into its first sheet. */
export function typedBook(test: TestContext, cells: Readonly<Record<string, string>> = {}): Session {
  const session = sessionOver(join(folderFor(test), 'Book.xlsx'), newWorkbook(), { userName: 'Ada' });
  for (const [ref, text] of Object.entries(cells)) assert.equal(why(session.type(0, cellNamed(ref), text)), null, ref);
  return session;
}

/** What a file of tests saved. The programs that look at it take their time to start, so they are asked once. */
const saved = { folder: mkdtempSync(join(tmpdir(), 'calvora-saved-')), paths: [] as string[] };

after(() => {
  try {
    packageChecker()?.(saved.paths);
  } finally {
    rmSync(saved.folder, { recursive: true, force: true });
  }
});

/**
 * The file that a workbook is saved as, opened afresh. Once all tests are through, it is held to the published schemas and to
 * what Excel asks beyond.
 */
export function savedAgain(test: TestContext, session: Session): Session {
  const answer = session.save();
  assert.ok(answer.saved, answer.says ?? '');
  const path = join(saved.folder, `${saved.paths.length} ${test.name.replaceAll(/\W+/g, ' ')}.xlsx`);
  copyFileSync(session.path, path);
  saved.paths.push(path);
  return sessionOver(join(folderFor(test), 'Again.xlsx'), readFileSync(path), { userName: 'Ada' });
}
