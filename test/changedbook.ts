/** What standing changes write, held to everything that holds a file: its own check, its opener and the published schemas. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Rail } from '../src/xlsx/rail/index.ts';
import type { OpenedBook } from '../src/xlsx/read/types.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';
import { buildFile } from '../src/xlsx/save/build.ts';
import { verify } from '../src/xlsx/save/verify.ts';
import { packageChecker } from './shared.ts';

/** The file that the changes make, opened again. */
export function savedBook(rail: Rail, original: Uint8Array, what: string): OpenedBook {
  const parts = rail.parts();
  const bytes = buildFile(original, parts);
  assert.deepEqual(verify(original, bytes, rail, parts).problems, [], what);
  const book = openWorkbook(bytes);
  assert.ok(book.ok, what);
  const checker = packageChecker();
  if (checker) {
    const folder = mkdtempSync(join(tmpdir(), 'calvora-'));
    try {
      const file = join(folder, `changed.${book.kind}`);
      writeFileSync(file, bytes);
      checker([file]);
    } finally {
      rmSync(folder, { recursive: true, force: true });
    }
  }
  return book;
}

/** Takes changes back one after another, in the order given by `pick`, until nothing is left and no part is changed. */
export function takenBack(
  rail: Rail,
  pick: (changes: readonly { readonly id: number }[]) => { readonly id: number },
): void {
  for (;;) {
    const changes = rail.list().filter(entry => entry.group === undefined);
    if (changes.length === 0) break;
    const { id } = pick(changes);
    assert.equal(rail.undoOrWhy(id), null);
  }
  assert.equal(rail.parts().size, 0);
}
