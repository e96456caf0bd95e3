/** From the command to a drawn start screen, beside what the browser engine itself needs for a page of one word. */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { type Measure, middle } from './measure.ts';

const ROUNDS = 7;
const root = join(import.meta.dirname, '..');
const { prepare } = await import(pathToFileURL(join(root, 'scripts', 'setup.js')).href);

function run(file: string, ...args: readonly string[]): string {
  const env = { ...process.env, NODE_COMPILE_CACHE: join(root, 'node_modules', '.cache', 'compiled') };
  return spawnSync(process.execPath, [join(root, file), ...args], { env, encoding: 'utf8' }).stdout;
}

export const measures: readonly Measure[] = [
  {
    what: 'the start screen, from the command on',
    beside: 'the browser engine with one word',
    promised: { more: 1000 },
    measure: () => {
      const folder = mkdtempSync(join(tmpdir(), 'calvora-bench-'));
      const started = (what: 'engine' | 'program'): number => {
        const begun = Date.now();
        if (what === 'program') prepare(process.execPath);
        return Number(run('bench/painted.ts', what, folder)) - begun;
      };
      try {
        // Both have been used before, as on any day but the first.
        started('engine');
        started('program');
        const rounds = Array.from({ length: ROUNDS }, () => [started('engine'), started('program')] as const);
        return { unavoidable: middle(rounds.map(([engine]) => engine)), took: middle(rounds.map(([, all]) => all)) };
      } finally {
        rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
      }
    },
  },
];
