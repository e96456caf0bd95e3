/** The run over a folder of workbooks, on a few of our own: each is a line, whatever becomes of it. */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { CALLS } from '../scripts/corpus/changes.ts';
import { knownDifferences } from '../scripts/corpus/known.ts';
import { CALL_NAMES, isChange } from '../src/main/session/calls.ts';
import { type MadeSheet, sheetXml } from './book.ts';
import { bytesOf, folderFor, type MadeSession } from './session.ts';

const script = join(import.meta.dirname, '..', 'scripts', 'corpus.ts');

function run(folder: string, ...options: readonly string[]) {
  const { status, stdout } = spawnSync(process.execPath, [script, folder, '--side', '2', ...options], {
    encoding: 'utf8',
  });
  const lineOf = (name: string): string => stdout.split('\n').find(line => line.startsWith(name)) ?? '';
  return { status, stdout, lineOf };
}

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const HEAD = '<sheetViews><sheetView workbookViewId="0"/></sheetViews><sheetFormatPr defaultRowHeight="15"/>';

const costs = (cells: MadeSheet, made: MadeSession = {}): Uint8Array =>
  bytesOf({ Costs: sheetXml(cells).replace('<worksheet>', `<worksheet xmlns="${MAIN}">${HEAD}`) }, made);

test('a workbook goes from opening to undone; one that differs, one that is none and one that hangs are lines', t => {
  const folder = folderFor(t);
  const sheet = { A1: 'Rent', B1: 1200, A2: 'Food', B2: 400, B3: ['=SUM(B1:B2)', 1600] } as const;
  writeFileSync(join(folder, 'Good.xlsx'), costs(sheet));
  writeFileSync(join(folder, 'Broken.xlsx'), 'no workbook');
  const good = run(folder);
  assert.match(good.lineOf('Good.xlsx'), /^Good\.xlsx +1 +1 +0 +0 +0 +\d+ of \d+ +yes/);
  assert.match(good.stdout, /place for it:\n(?: {2}.+\n)* {2}type figures +1 of 1\n/);
  assert.match(good.lineOf('Broken.xlsx'), /is refused: .+\.$/);
  assert.match(good.stdout, /1 of 2 workbooks opened\. Of 1 formula, 100\.00% reproduced/);
  assert.equal(good.status, 0, good.stdout);

  writeFileSync(join(folder, 'Stale.xlsx'), costs({ ...sheet, B3: ['=SUM(B1:B2)', 1601] }));
  const stale = run(folder, '--book', 'Stale');
  assert.match(stale.stdout, /Costs!B3 {2}=SUM\(B1:B2\)\n +comes to 1600 here, but the file says 1601/);
  assert.equal(stale.status, 1);

  const hasty = run(folder, '--book', 'Good', '--patience', '0.01');
  assert.match(hasty.stdout, /FAULT: Good\.xlsx does not end \(stage "open"/);
  assert.equal(hasty.status, 1);
});

test('every change that a session can make is made', () => {
  assert.deepEqual([...CALLS].sort(), CALL_NAMES.filter(isChange).sort());
});

test('a difference counts unless the file says that its results are not final', t => {
  const folder = folderFor(t);
  const RELS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
  const workbook = (settings: string): MadeSession => ({
    parts: {
      'xl/workbook.xml': `<workbook xmlns="${MAIN}" xmlns:r="${RELS}"><sheets><sheet name="Costs" sheetId="1" r:id="rId1"/></sheets><calcPr ${settings}/></workbook>`,
    },
  });
  const sheet = { A1: 0.1, A2: ['=A1*3', 0.3] } as const;
  writeFileSync(join(folder, 'Stopped.xlsx'), costs(sheet, workbook('calcId="1" calcCompleted="0"')));
  const stopped = run(folder);
  assert.match(stopped.lineOf('Stopped.xlsx'), /^Stopped\.xlsx +1 +0 +0 +1 +0 /);
  assert.match(stopped.stdout, / 1 in +1 +was saved before Excel had worked everything out, as the file says/);
  assert.equal(stopped.status, 0, stopped.stdout);

  writeFileSync(join(folder, 'Whole.xlsx'), costs(sheet, workbook('calcId="1"')));
  const whole = run(folder);
  assert.match(whole.lineOf('Whole.xlsx'), /^Whole\.xlsx +1 +0 +0 +0 +1 /);
  assert.match(whole.stdout, / 1 in +1 +comes to the same fifteen digits as Excel stored, but not to the last/);
  assert.equal(whole.status, 1);
});

test('a listed difference is known for one workbook and one answer, and said when it is gone', () => {
  const bytes = new Uint8Array([1, 2, 3]);
  const problem = 'comes to 2 here, but the file says 3';
  const listed = ['B1', 'B2', 'B3'].map(ref => ({
    workbook: createHash('sha256').update(bytes).digest('hex'),
    cell: `Costs!${ref}`,
    problem,
    why: 'is from before B9 was corrected',
  }));
  const known = knownDifferences(bytes, '<workbook/>', listed);
  assert.equal(known.why('Costs!B1', problem), 'Costs!B1 is from before B9 was corrected');
  assert.equal(known.why('Costs!B2', 'comes to 4 here, but the file says 3'), null);
  assert.equal(known.why('Costs!C1', problem), null);
  assert.deepEqual(known.gone(), ['Costs!B3']);
  assert.equal(knownDifferences(new Uint8Array([4]), '<workbook/>', listed).why('Costs!B1', problem), null);
});
