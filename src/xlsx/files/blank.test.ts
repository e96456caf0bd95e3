/*
 * Makes blank workbooks and checks them three ways: the reader opens one again, the text of two is
 * searched for ids and leftover placeholders, and a saved one goes to a checker where one is at
 * hand.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { packageChecker } from '../../../test/shared.ts';
import { textOf } from '../read/parts.ts';
import { openWorkbook } from '../read/workbook.ts';
import { blankParts, newWorkbook, w3cdtf } from './blank.ts';

test('a new workbook opens with one empty sheet and names the moment it was made', () => {
  const book = openWorkbook(newWorkbook(new Date('2026-10-24T10:30:00.987Z')));
  assert.ok(book.ok);
  assert.equal(book.kind, 'xlsx');
  assert.deepEqual(
    book.sheets.map(({ name, state }) => [name, state]),
    [['Sheet1', 'visible']],
  );
  assert.equal(book.pkg.names().length, 9);
  const core = textOf(book.pkg.read('docProps/core.xml'));
  // Two places carry the moment. Its .987 is cut off, not rounded, so both read 10:30:00.
  assert.equal(core.match(/>2026-10-24T10:30:00Z</g)?.length, 2);
});

test('no two new workbooks claim to be the same document', () => {
  const ids = [blankParts(), blankParts()].flatMap(parts =>
    parts.flatMap(({ text }) => text.match(/(?:documentId="8_|uid=")\{[0-9A-F-]{36}\}/g) ?? []),
  );
  assert.equal(ids.length, 6);
  assert.equal(new Set(ids).size, 6);
  // `blankParts` leaves a placeholder it does not know as written, so a misspelt one in the
  // template shows up here.
  assert.ok(blankParts().every(({ text }) => text.startsWith('<?xml') && !/%[A-Z]+%/.test(text)));
  assert.equal(w3cdtf(new Date(0)), '1970-01-01T00:00:00Z');
});

const checker = packageChecker();
test('a new workbook holds to the published schemas and to what Excel asks', {
  skip: checker === null && 'no checker at hand',
}, () => {
  const folder = mkdtempSync(join(tmpdir(), 'blank-'));
  try {
    const file = join(folder, 'new.xlsx');
    writeFileSync(file, newWorkbook());
    // Without a checker the test is skipped, so `checker` cannot be null here.
    checker!([file]);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
