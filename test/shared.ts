/**
 * Where the checks find the real workbooks. They lie outside the project, in a folder that the variable
 * CALVORA_SHARED names; a machine without it runs every other check and says what it left out.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

const shared = process.env['CALVORA_SHARED'] ?? '';

/** One real workbook: its file name and, when asked, its bytes. */
export type CorpusFile = { readonly name: string; readonly path: string; readonly read: () => Uint8Array };

export function corpusFiles(): readonly CorpusFile[] {
  const folder = join(shared, 'corpus');
  if (shared === '' || !existsSync(folder)) return [];
  return readdirSync(folder)
    .filter(name => /\.xls[xm]$/.test(name))
    .sort()
    .map(name => ({ name, path: join(folder, name), read: () => new Uint8Array(readFileSync(join(folder, name))) }));
}

/** The program that holds a package to the published schemas, or null where it is not at hand. */
export function packageChecker(): string | null {
  const path = join(shared, 'ooxml', 'check-package');
  return shared !== '' && existsSync(path) ? path : null;
}

/**
 * A test over the real workbooks. Without them it is left out and counted as skipped; with the variable set but no
 * workbook found it fails, since a check that ran on nothing proves nothing.
 */
export function corpusTest(name: string, run: (files: readonly CorpusFile[]) => void | Promise<void>): void {
  if (shared === '') {
    test(name, { skip: 'CALVORA_SHARED names no folder of real workbooks' }, () => {});
    return;
  }
  test(name, async () => {
    const files = corpusFiles();
    if (files.length === 0) throw new Error(`no workbook under ${shared}`);
    await run(files);
  });
}
