/** What the checks start ends with them. */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderFor } from './session.ts';

// Writes a failing test that leaves its window open, runs it in a Node process of its own and
// expects that process to end with the failure reported.
test('a check that fails before it closes its window ends all the same', t => {
  const file = join(folderFor(t), 'failing.test.ts');
  const lines = [
    `import { test } from 'node:test';`,
    `import { startAtWork } from ${JSON.stringify(import.meta.resolve('./program.ts'))};`,
    `test('fails', async () => { await startAtWork(); throw new Error('not closed'); });`,
  ];
  writeFileSync(file, lines.join('\n'));
  // Under a runner a test says nothing of its own.
  const { NODE_TEST_CONTEXT: _, ...env } = process.env;
  // A child that hangs is killed after a minute; its status is then null, which fails the check
  // for 1.
  const { status, stdout } = spawnSync(process.execPath, [file], { env, encoding: 'utf8', timeout: 60_000 });
  assert.match(stdout, /not closed/);
  assert.equal(status, 1);
});
