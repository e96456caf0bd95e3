/** Every walk over the real window, in a few programs side by side. */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { before, describe, test } from 'node:test';
import { buildPages } from '../../../scripts/build.ts';
import { prepareTemplates } from '../../../scripts/templates/current.ts';
import { makeCorpus } from '../../../test/corpus-maker/index.ts';
import { WALKS } from './walks/index.ts';

const PROGRAM = join(import.meta.dirname, '..', 'index.ts');
/** Other tests drive windows at the same time. */
const SIDE_BY_SIDE = 3;
/** For all the walks of one program; each of their steps has a limit of its own. */
const LIMIT = 900_000;

type Outcome = { readonly code: number | null; readonly lines: readonly string[] };

/** A program that is still running when the test's time is up is ended with it, and its browser too. */
function checked(walks: string, signal: AbortSignal): Promise<Outcome> {
  return new Promise((resolve, reject) => {
    const child = spawn(process.execPath, [PROGRAM, '--ui-smoke', `--only=${walks}`], { signal });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', (text: string) => {
        output += text;
      });
    }
    child.on('error', reject);
    child.on('close', code => resolve({ code, lines: output.trimEnd().split('\n') }));
  });
}

describe('the program checks itself in its window', { concurrency: SIDE_BY_SIDE, timeout: LIMIT }, () => {
  before(async () => {
    makeCorpus();
    await buildPages();
    await prepareTemplates();
  });

  for (let lane = 0; lane < SIDE_BY_SIDE; lane++) {
    const walks = [...WALKS.keys()].filter((_, at) => at % SIDE_BY_SIDE === lane).join();
    test(walks, { timeout: LIMIT }, async context => {
      const { code, lines } = await checked(walks, context.signal);
      assert.equal(code, 0, lines.filter(line => !/^(✔| {2}\/)/.test(line)).join('\n'));
    });
  }
});
