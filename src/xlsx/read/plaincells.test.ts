/*
 * Checks that going through a row with one reused record finds the same cells as making a record
 * of each. Both ways end in the same short strings of column, format, type, value and flags, so
 * that plain lists can be compared. A table of small rows fixes how far the plain way gets before
 * it hands over, and the sheets of whole workbooks then go through the same comparison.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { spreadTest } from '../../../test/shared.ts';
import { partText } from './parts.ts';
import { eachCellOf, isPlainFilled } from './plaincells.ts';
import type { PlainCell } from './plaintag.ts';
import { cellsOf, scanSheet } from './sheet.ts';
import { textIn } from './strings.ts';
import { decodeText } from './tags.ts';
import type { CellRecord, RowEntry } from './types.ts';
import { openWorkbook } from './workbook.ts';

/** A row's cells as they are shown: those written plainly, and the others. */
function shown(text: string, row: RowEntry): { readonly plain: readonly string[]; readonly whole: readonly string[] } {
  const plain: string[] = [];
  const whole: string[] = [];
  // The record is filled anew for the next cell, so its values go into a string at once; keeping
  // the record itself would leave only the last cell read.
  const see = (cell: PlainCell): void => {
    const { col, s, type, from, to } = cell;
    // A `from` of -1 is a cell without a value, shown as "-"; an empty `<v></v>` has `from` equal
    // to `to` and gives an empty text.
    const value = from < 0 ? '-' : decodeText(text.slice(from, to));
    plain.push(`${col} ${s} ${type} ${value}${isPlainFilled(cell) ? ' filled' : ''}${cell.marked ? ' marked' : ''}`);
  };
  // `push` answers the new length, never true, so neither callback ends the walk early.
  eachCellOf(text, row, see, cell => whole.push(said(text, cell)));
  return { plain, whole };
}

function said(text: string, { col, s, t, v, f, is, attrs }: CellRecord): string {
  const value = is === null ? (v ?? '-') : textIn(text, ...is);
  // Has to agree with `isPlainFilled`: a cell's own text counts even when empty, an empty
  // `<v></v>` only beside a formula.
  const filled = f !== null || is !== null || (v !== null && v !== '');
  return `${col} ${s} ${t} ${value}${filled ? ' filled' : ''}${attrs.has('cm') ? ' marked' : ''}`;
}

const slowly = (text: string, row: RowEntry): readonly string[] => cellsOf(text, row).map(cell => said(text, cell));

test('each cell of a row is shown once, and plain ones without a record', () => {
  // Columns count in base 26 from A as 1: AB is 1 * 26 + 2 = 28, XFD is (24 * 26 + 6) * 26 + 4 =
  // 16384.
  const cases: readonly (readonly [cells: string, plain: readonly string[]])[] = [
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
    // Rich errors, cells without an address, text in runs, other attributes, quotes or markup: shown whole, and all after them.
    ['<c r="A1" t="e" vm="1"><v>#VALUE!</v></c>', []],
    ['<c><v>1</v></c>', []],
    ['<c r="A1" t="inlineStr"><is><r><t>x</t></r></is></c>', []],
    ['<c r="A1"><v>1</v></c><c s="1" r="B1"><v>2</v></c><c r="C1"><v>3</v></c>', ['1 0 n 1 filled']],
    ['<c r="A1" t=\'s\'><v>1</v></c>', []],
    ['<c r="A1"><v><![CDATA[1]]></v></c>', []],
    ['<c r="A1"><f ref="<v>">1</f><v>2</v></c>', []],
    ['<c r="A1"><f a=">">1</f><v>2</v></c>', []],
    ['<c r="A1"><v>1</v><extLst/></c>', []],
    ['<c r="A1"><v>1</v></c> <c r="B1"><v>1</v></c>', ['1 0 n 1 filled']],
    ['<c r="C1"><v>1</v></c><c><v>2</v></c><c/>', ['3 0 n 1 filled']],
  ];
  for (const [cells, expected] of cases) {
    const text = `<worksheet><sheetData><row r="1">${cells}</row></sheetData></worksheet>`;
    const [row] = scanSheet(text).rows as [RowEntry];
    const { plain, whole } = shown(text, row);
    assert.deepEqual(plain, expected, cells);
    // Plain cells can stand first because none follows once a cell was shown whole; a cell lost,
    // doubled or out of order breaks the equality.
    assert.deepEqual([...plain, ...whole], slowly(text, row), cells);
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
        const { plain, whole } = shown(text, row);
        // Counts only rows that were plain to their end, empty ones among them.
        if (whole.length === 0) rows++;
        assert.deepEqual([...plain, ...whole], slowly(text, row), `${file.name} ${part} ${row.r}`);
      }
    }
  }
  // Without this the test would also pass if the plain way gave up at every first cell, or if no
  // workbook opened.
  assert.ok(rows > 5000);
});
