import assert from 'node:assert/strict';
import { test } from 'node:test';
import { madeBook } from '../../../test/book.ts';
import { fileValue, isoSerial } from './cellvalue.ts';
import { cellsOf, scanSheet } from './sheet.ts';
import { readSharedStrings } from './strings.ts';
import type { CellRecord, RowEntry } from './types.ts';

test('a cell is worth what its file says, and what is no number is text', () => {
  const strings = readSharedStrings('<sst><si><t>first</t></si><si><t>second</t></si></sst>');
  const reader = { book: madeBook({}), strings, errorText: ({ v }: CellRecord) => v ?? '', valueName: () => null };
  const cases: readonly (readonly [cell: string, value: unknown])[] = [
    ['<c r="A1" t="s"><v>1</v></c>', 'second'],
    ['<c r="A1" t="s"/>', null],
    ['<c r="A1" t="str"><f>B1</f><v>a_x000D_b</v></c>', 'a\rb'],
    ['<c r="A1" t="inlineStr"><is><r><t>a</t></r><r><t>b</t></r></is></c>', 'ab'],
    ['<c r="A1" t="b"><v>true</v></c>', true],
    ['<c r="A1" t="e"><v>#N/A</v></c>', '#N/A'],
    ['<c r="A1"><v>1.5E-3</v></c>', 0.0015],
    ['<c r="A1"><v>abc</v></c>', 'abc'],
    ['<c r="A1"><v/></c>', null],
    ['<c r="A1" t="d"><v>2024-01-15</v></c>', 45306],
    ['<c r="A1" t="d"><v>soon</v></c>', 'soon'],
  ];
  for (const [cell, value] of cases) {
    const text = `<worksheet><sheetData><row r="1">${cell}</row></sheetData></worksheet>`;
    const [row] = scanSheet(text).rows as [RowEntry];
    const [held] = cellsOf(text, row);
    assert.equal(fileValue(reader, held!, text).v, value, cell);
  }
});

test('dates of the strict dialect', () => {
  assert.deepEqual(
    ['1900-01-01', '1976-11-22T08:30Z', '2024-01-15T12:00:00.000', '2024-02-30', '2024-01-15T24:00', '15.1.2024'].map(
      text => isoSerial(text, false),
    ),
    [1, 28086 + 8.5 / 24, 45306.5, null, null, null],
  );
  assert.equal(isoSerial('2024-01-15', true), 43844);
});
