/** The run over a folder of workbooks, on a few of our own: each is a line, whatever becomes of it. */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type MadeSheet, sheetXml } from './book.ts';
import { bytesOf, folderFor } from './session.ts';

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

const costs = (cells: MadeSheet): Uint8Array =>
  bytesOf({ Costs: sheetXml(cells).replace('<worksheet>', `<worksheet xmlns="${MAIN}">${HEAD}`) });

test('a workbook goes from opening to undone; one that differs, one that is none and one that hangs are lines', t => {
  const folder = folderFor(t);
  const sheet = { A1: 'Rent', B1: 1200, A2: 'Food', B2: 400, B3: ['=SUM(B1:B2)', 1600] } as const;
  writeFileSync(join(folder, 'Good.xlsx'), costs(sheet));
  writeFileSync(join(folder, 'Broken.xlsx'), 'no workbook');
  const good = run(folder);
  assert.match(good.lineOf('Good.xlsx'), /^Good\.xlsx +1 +1 +0 +0 +value word look paste row sheet +yes/);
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
