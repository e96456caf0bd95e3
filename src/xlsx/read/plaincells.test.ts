import assert from 'node:assert/strict';
import { test } from 'node:test';
import { spreadTest } from '../../../test/shared.ts';
import { partText } from './parts.ts';
import { isPlainFilled, plainCells } from './plaincells.ts';
import { cellsOf, scanSheet } from './sheet.ts';
import { textIn } from './strings.ts';
import { decodeText } from './tags.ts';
import type { RowEntry } from './types.ts';
import { openWorkbook } from './workbook.ts';

/** The cells of a row that hold a value, as the quick way has them; null for a row it does not read. */
function quickly(text: string, row: RowEntry): readonly string[] | null {
  const found: string[] = [];
  const read = plainCells(text, row, cell => {
    const { col, s, type, from, to } = cell;
    const value = from < 0 ? '-' : decodeText(text.slice(from, to));
    found.push(`${col} ${s} ${type} ${value}${isPlainFilled(cell) ? ' filled' : ''}${cell.marked ? ' marked' : ''}`);
  });
  return read ? found : null;
}

const slowly = (text: string, row: RowEntry): readonly string[] =>
  cellsOf(text, row).map(({ col, s, t, v, f, is, attrs }) => {
    const value = is === null ? (v ?? '-') : textIn(text, ...is);
    const filled = f !== null || is !== null || (v !== null && v !== '');
    return `${col} ${s} ${t} ${value}${filled ? ' filled' : ''}${attrs.has('cm') ? ' marked' : ''}`;
  });

test('plain cells are read without records, every other row is left to be read whole', () => {
  const cases: readonly (readonly [cells: string, found: readonly string[] | null])[] = [
    [
      '<c r="A1"><v>1</v></c><c r="AB1" s="3"/><c r="XFD1" s="12" t="s"><v>7</v></c>',
      ['1 0 n 1 filled', '28 3 n -', '16384 12 s 7 filled'],
    ],
    ['<c r="A1" t="str"><f>B1&amp;"&lt;"</f><v>a &lt; b</v></c>', ['1 0 str a < b filled']],
    ['<c r="A1"><f t="shared" ref="A1:A9" si="0"/><v>2</v></c><c r="B1"><v></v></c>', ['1 0 n 2 filled', '2 0 n ']],
    [
      '<c r="A1" t="e"><v>#N/A</v></c><c r="B1" t="str" cm="1"><f t="array" ref="B1">A1</f><v>x</v></c>',
      ['1 0 e #N/A filled', '2 0 str x filled marked'],
    ],
    [
      '<c r="A1" t="str"><f>B1</f><v/></c><c r="B1" t="str"><v xml:space="preserve"> x </v></c>',
      ['1 0 str  filled', '2 0 str  x  filled'],
    ],
    [
      '<c r="A1" t="inlineStr"><is><t>a &amp; b</t></is></c><c r="B1" t="inlineStr"><is><t></t></is></c><c r="C1" t="inlineStr"/>',
      ['1 0 inlineStr a & b filled', '2 0 inlineStr  filled', '3 0 inlineStr -'],
    ],
    [
      '<c r="A1"><f>B1</f><v></v></c><c r="B1"><f>A1</f></c><c r="C1"></c>',
      ['1 0 n  filled', '2 0 n - filled', '3 0 n -'],
    ],
    ['', []],
    // Rich errors, cells without an address, text in runs, other attributes, quotes or markup: read whole.
    ['<c r="A1" t="e" vm="1"><v>#VALUE!</v></c>', null],
    ['<c><v>1</v></c>', null],
    ['<c r="A1" t="inlineStr"><is><r><t>x</t></r></is></c>', null],
    ['<c r="A1"><v>1</v></c><c s="1" r="B1"><v>2</v></c>', null],
    ['<c r="A1" t=\'s\'><v>1</v></c>', null],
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
