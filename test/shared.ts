/**
 * Where the checks find the real workbooks. They lie outside the project, in a folder that the variable
 * CALVORA_SHARED names; a machine without it runs every other check and says what it left out.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

const shared = process.env['CALVORA_SHARED'] ?? '';

/** One real workbook: its file name and, when asked, its bytes. */
export type CorpusFile = { readonly name: string; readonly path: string; readonly read: () => Uint8Array };

export function corpusFiles(of = 'corpus'): readonly CorpusFile[] {
  const folder = join(shared, of);
  if (shared === '' || !existsSync(folder)) return [];
  return readdirSync(folder)
    .filter(name => /\.xls[xm]$/.test(name))
    .sort()
    .map(name => ({ name, path: join(folder, name), read: () => new Uint8Array(readFileSync(join(folder, name))) }));
}

/** The programs that hold a package to the published schemas, and to what Excel asks beyond them. */
const CHECKERS = ['check-package', 'check-repair'] as const;

/** Holds saved packages to both, and throws what is wrong with them; null where the programs are not at hand. */
export function packageChecker(): ((files: readonly string[]) => void) | null {
  const programs = CHECKERS.map(name => join(shared, 'ooxml', name));
  if (shared === '' || !programs.every(existsSync)) return null;
  return files => {
    for (const program of files.length === 0 ? [] : programs) {
      const { status, stdout, stderr } = spawnSync(program, files, { encoding: 'utf8', maxBuffer: 1 << 26 });
      if (status !== 0) throw new Error(`${stdout}${stderr}`.slice(0, 5000));
    }
  };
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

/**
 * Workbooks that between them hold nine of ten kinds of part, element, formula and function found in the whole folder, at
 * an eighth of its size: chosen one after another by how much each adds to those before it.
 */
const SPREAD: ReadonlySet<string> = new Set(
  (
    '004.xlsm 013.xlsx 028.xlsx 029.xlsx 047.xlsx 056.xlsx 062.xlsx 068.xlsx 075.xlsx ' +
    '078.xlsx 082.xlsx 088.xlsx 089.xlsx 093.xlsx 095.xlsx 102.xlsx 104.xlsx 105.xlsx 106.xlsx ' +
    '113.xlsx 132.xlsx 138.xlsx 140.xlsx 141.xlsx 144.xlsx 157.xlsx 169.xlsx 191.xlsx 201.xlsx ' +
    '216.xlsx 223.xlsx 230.xlsx 231.xlsx 238.xlsx 246.xlsx 249.xlsx 251.xlsx 256.xlsx 260.xlsx ' +
    '264.xlsx 266.xlsx 269.xlsm 271.xlsx 273.xlsx 282.xlsx 293.xlsx 300.xlsx 303.xlsx 311.xlsx ' +
    '315.xlsx 316.xlsx 317.xlsx 319.xlsx 323.xlsx 337.xlsx 348.xlsx 354.xlsx 357.xlsx'
  ).split(' '),
);

/** A test over a spread of the real workbooks; over every one with CALVORA_EVERY set. */
export function spreadTest(name: string, run: (files: readonly CorpusFile[]) => void | Promise<void>): void {
  corpusTest(name, files => {
    const chosen = process.env['CALVORA_EVERY'] ? files : files.filter(file => SPREAD.has(file.name));
    // Another folder of workbooks is taken as it is.
    return run(chosen.length === 0 ? files : chosen);
  });
}
