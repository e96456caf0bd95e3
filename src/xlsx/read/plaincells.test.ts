import assert from 'node:assert/strict';
import { test } from 'node:test';
import { spreadTest } from '../../../test/shared.ts';
import { partText } from './parts.ts';
import { plainCells } from './plaincells.ts';
import { cellsOf, scanSheet } from './sheet.ts';
import { decodeText } from './tags.ts';
import type { RowEntry } from './types.ts';
import { openWorkbook } from './workbook.ts';

/** The cells of a row that hold a value, as the quick way has them; null for a row it does not read. */
function quickly(text: string, row: RowEntry): readonly string[] | null {
  const found: string[] = [];
  const read = plainCells(text, row, (col, type, from, to) => {
    found.push(`${col} ${type} ${decodeText(text.slice(from, to))}`);
  });
  return read ? found : null;
}

const slowly = (text: string, row: RowEntry): readonly string[] =>
  cellsOf(text, row)
    .filter(({ v }) => v !== null)
    .map(({ col, t, v }) => `${col} ${t} ${v}`);

test('plain cells are read without records, every other row is left to be read whole', () => {
  const cases: readonly (readonly [cells: string, found: readonly string[] | null])[] = [
    ['<c r="A1"><v>1</v></c><c r="AB1" s="3"/><c r="XFD1" s="12" t="s"><v>7</v></c>', ['1 n 1', '16384 s 7']],
    ['<c r="A1" t="str"><f>B1&amp;"&lt;"</f><v>a &lt; b</v></c>', ['1 str a < b']],
    ['<c r="A1"><f t="shared" ref="A1:A9" si="0"/><v>2</v></c><c r="B1"><v></v></c>', ['1 n 2', '2 n ']],
    [
      '<c r="A1" t="e"><v>#N/A</v></c><c r="B1" t="str" cm="1"><f t="array" ref="B1">A1</f><v>x</v></c>',
      ['1 e #N/A', '2 str x'],
    ],
    [
      '<c r="A1" t="str"><f>B1</f><v/></c><c r="B1" t="str"><v xml:space="preserve"> x </v></c>',
      ['1 str ', '2 str  x '],
    ],
    ['', []],
    // Rich errors, cells without an address, text kept in the cell, other attributes, quotes or markup: read whole.
    ['<c r="A1" t="e" vm="1"><v>#VALUE!</v></c>', null],
    ['<c><v>1</v></c>', null],
    ['<c r="A1" t="inlineStr"><is><t>x</t></is></c>', null],
    ['<c r="A1" t=\'s\'><v>1</v></c>', null],
    ['<c r="A1"><f>B1</f><v></v></c>', null],
    ['<c r="A1"><v><![CDATA[1]]></v></c>', null],
    ['<c r="A1"><f ref="<v>">1</f><v>2</v></c>', null],
    ['<c r="A1"><f a=">">1</f><v>2</v></c>', null],
    ['<c r="A1"><v>1</v><extLst/></c>', null],
    ['<c r="A1"><v>1</v></c> <c r="B1"><v>1</v></c>', null],
  ];
  for (const [cells, found] of cases) {
    const text = `<worksheet><sheetData><row r="1">${cells}</row></sheetData></worksheet>`;
    const [row] = scanSheet(text).rows as [RowEntry];
    assert.deepEqual(quickly(text, row), found, cells);
    if (found !== null) assert.deepEqual(slowly(text, row), found, cells);
  }
});

spreadTest('the quick way finds what reading whole cells finds', files => {
  let rows = 0;
  for (const file of files) {
    const book = openWorkbook(file.read());
    if (!book.ok) continue;
    for (const { part, type } of book.sheets) {
      if (part === null || type !== 'worksheet') continue;
      const text = partText(book.pkg, part);
      for (const row of scanSheet(text).rows) {
        const found = quickly(text, row);
        if (found === null) continue;
        rows++;
        assert.deepEqual(found, slowly(text, row), `${file.name} ${part} ${row.r}`);
      }
    }
  }
  assert.ok(rows > 5000);
});
