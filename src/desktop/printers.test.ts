import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { mediaOf, systemPrinters } from './printers.ts';

/** Small programs in the place of the system's. */
function toolsOf(t: TestContext, tools: { readonly [name: string]: string }): string {
  const folder = mkdtempSync(join(tmpdir(), 'printers-'));
  t.after(() => rmSync(folder, { recursive: true }));
  for (const [name, script] of Object.entries(tools)) {
    writeFileSync(join(folder, name), `#!/bin/sh\ncd '${folder}'\n${script}\n`);
    chmodSync(join(folder, name), 0o755);
  }
  return folder;
}

const LISTED = 'case $1 in -e) printf "Attic\\nOffice\\n";; -d) echo "system default destination: Office";; esac';
const JOB = { printer: 'Office', title: "It's; rm -rf", pdf: Buffer.from('%PDF-1.4 …'), paper: [842, 595.2] } as const;

test('the printers are listed, the usual one first', { skip: process.platform === 'win32' }, async t => {
  assert.deepEqual(await systemPrinters(toolsOf(t, { lpstat: LISTED })).list(), ['Office', 'Attic']);
  const none = 'case $1 in -d) echo "no system default destination";; esac';
  assert.deepEqual(await systemPrinters(toolsOf(t, { lpstat: none })).list(), []);
  assert.equal(await systemPrinters(toolsOf(t, {})).list(), null);
});

test('a printer gets the document as it is, on its own paper', { skip: process.platform === 'win32' }, async t => {
  const tools = toolsOf(t, { lp: 'printf "%s\\n" "$@" > given; cat > got' });
  assert.equal(await systemPrinters(tools).print(JOB), null);
  assert.deepEqual(readFileSync(join(tools, 'given'), 'utf8').trim().split('\n'), [
    ...['-d', 'Office', '-t', JOB.title, '-o', 'media=iso_a4_210x297mm', '-o', 'print-scaling=none'],
  ]);
  assert.deepEqual(readFileSync(join(tools, 'got')), JOB.pdf);
  const refuses = toolsOf(t, { lp: 'echo "lp: The printer is on fire." >&2; exit 1' });
  assert.equal(await systemPrinters(refuses).print(JOB), 'lp: The printer is on fire.');
  assert.equal(await systemPrinters(toolsOf(t, {})).print(JOB), '');
});

test('a paper has its standard name, or its size', () => {
  assert.equal(mediaOf([612, 792]), 'na_letter_8.5x11in');
  assert.equal(mediaOf([792, 612]), 'na_letter_8.5x11in');
  assert.equal(mediaOf([283.46, 425.2]), 'Custom.100x150mm');
});
