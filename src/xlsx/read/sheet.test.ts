import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { applySplices } from './parts.ts';
import { cellsOf, cellsOfColumn, parseRange, parseRef, rescanSheet, rowHead, scanSheet, wholeRows } from './sheet.ts';
import type { ScannedSheet, Splice } from './types.ts';

const sheetOf = (rows: string, before = '', after = ''): string =>
  `<worksheet>${before}<sheetData>${rows}</sheetData>${after}</worksheet>`;

/** Every cell with what it holds, as one line. */
const cellsIn = (text: string, sheet: ScannedSheet): string[] =>
  sheet.rows.flatMap(row => cellsOf(text, row).map(({ ref, t, v, f }) => `${ref} ${t} ${v} ${f}`));

test('references', () => {
  assert.deepEqual(parseRef('c7'), { col: 3, row: 7 });
  assert.deepEqual(parseRef('XFD1048576'), { col: 16384, row: 1048576 });
  for (const ref of ['$C$7', 'ABCD1', 'C', '7', '', 'C7:D8', 'Ł1', 'C7 ', null]) assert.equal(parseRef(ref), null);
  assert.deepEqual(parseRange('C3:A1'), { top: 1, left: 1, bottom: 3, right: 3 });
  assert.deepEqual(parseRange('B2'), { top: 2, left: 2, bottom: 2, right: 2 });
  assert.equal(parseRange('A:B'), null);
});

test('the cells of one column are those of the whole row that stand there', () => {
  const value = (ref: string, v: string): string => `<c r="${ref}"><v>${v}</v></c>`;
  for (const cells of [
    [value('A1', '1'), value('B1', '2'), value('C1', '3')],
    [`<!--${value('B1', '9')}-->`, value('A1', '1'), value('B1', '2')],
    [value('B1', '2'), `<!--${value('B1', '9')}-->`],
    [value('A1', '1'), '<c><v>2</v></c>'],
    [value('A1', '1'), '<c r="B1" t="inlineStr"><is><t><![CDATA[two]]></t></is></c>'],
    [value('C1', '3')],
    [],
  ]) {
    const text = sheetOf(`<row r="1">${cells.join('')}</row><row r="2">${value('B2', '4')}</row>`);
    const row = scanSheet(text).rows[0]!;
    const all = cellsOf(text, row);
    const first = all.filter(({ col }) => col === 2).slice(0, 1);
    assert.deepEqual(cellsOfColumn(text, row, 2).slice(0, 1), first, text);
  }
});

test('rows of which only the start tags change are read once for as long as these change alike', () => {
  const rows = Array.from({ length: 400 }, (_, at) => `<row r="${at + 1}"><c r="A${at + 1}"/></row>`);
  const text = sheetOf(rows.join(''));
  const sheet = scanSheet(text);
  const hidden = (numbers: readonly number[]): Splice[] =>
    numbers.map(number => {
      const { start } = sheet.rows[number - 1]!;
      const head = rowHead(`<row r="${number}" hidden="1">`);
      return { at: start - 1, end: start, insert: ' hidden="1">', head };
    });
  const all = sheet.rows.map(({ r }) => r);
  const before = wholeRows(sheet, text, hidden(all));
  const now = wholeRows(sheet, text, hidden(all.filter(row => row !== 150)), before);
  const kept = now.filter(span => before.includes(span));
  assert.deepEqual([before.length, kept.length], [4, 3], 'but for those beside the one that shows again');
  const scanned = rescanSheet(sheet, text, now);
  assert.deepEqual(
    scanned?.rows.flatMap(row => (row.hidden ? [] : row.r)),
    [150],
  );
  assert.equal(applySplices(text, now), applySplices(text, hidden(all.filter(row => row !== 150))));
  const empty = sheetOf('');
  const { end } = scanSheet(empty).data;
  const put = rows.map((insert): Splice => ({ at: end, end, insert }));
  assert.equal(wholeRows(scanSheet(empty), empty, put).length, 4, 'so are rows put into a sheet without any');
});

describe('a sheet', () => {
  test('may have white space in its tags', () => {
    const text = '<worksheet><sheetData ><row r = "1" ><c r="A1" ><v>4</v ></c ></row ></sheetData ></worksheet>';
    assert.deepEqual(cellsIn(text, scanSheet(text)), ['A1 n 4 null']);
  });

  test('numbers its rows and cells as the file does, and on from there where it does not', () => {
    const text = sheetOf(
      '<row r="3"/><row><c r="B4"/><c/><c r="$F$4"/></row><rowx/><row r="7" ht="30" customHeight="1" hidden="true" s="4"/>\n<row\tr="0" s="5" customFormat="1"></row>',
    );
    const sheet = scanSheet(text);
    assert.deepEqual(
      sheet.rows.map(({ r, explicit, height, hidden, style }) => [r, explicit, height, hidden, style]),
      [
        [3, true, null, false, null],
        [4, false, null, false, null],
        [7, true, 30, true, null],
        [8, true, null, false, 5],
      ],
    );
    assert.deepEqual(
      cellsOf(text, sheet.rows[1]!).map(({ ref, explicit }) => [ref, explicit]),
      [
        ['B4', true],
        ['C4', false],
        ['D4', false],
      ],
    );
  });

  test('tells rows apart whose tags end alike, and ends them where they end', () => {
    const [first, second] = ['<c r="A1" t="str"><v>now> and </row ></v></c>', '<c r="A4"><v>4</v></c>'];
    const text = sheetOf(
      `<row r="1" ht="20">${first}</row><row r="2" ht="20"/><row r="4" ht="20">${second}</row><row r="5"></row><row r="6" ht="20"/><row r="7" hidden="1" r="9"/><row r="8" hidden="1" r="9"/>`,
    );
    assert.deepEqual(
      scanSheet(text).rows.map(({ r, empty, height, start, end }) => [r, empty, height, text.slice(start, end)]),
      [
        [1, false, 20, first],
        [2, true, 20, ''],
        [4, false, 20, second],
        [5, false, null, ''],
        [6, true, 20, ''],
        [9, true, null, ''],
        [9, true, null, ''],
      ],
    );
  });

  test('has its rows in order, however many', () => {
    for (const count of [4095, 4096, 8192, 8193]) {
      const numbers = Array.from({ length: count }, (_, at) => at + 1);
      const { rows } = scanSheet(sheetOf(numbers.map(r => `<row r="${r}"/>`).join('')));
      assert.deepEqual(
        rows.map(({ r }) => r),
        numbers,
      );
    }
  });

  test('gives each cell its value, formula and inline text, however they are written', () => {
    const text = sheetOf(
      `<row r="1"><c r="A1" s="2"><v>1</v></c><c r="B1"><f>A1&amp;"x"</f><v>1x</v></c><c r="C1"><v/></c><c r="D1" t="e" vm="1"><f t="shared" si="0"/><v>#N/A</v></c><col/><c r="E1" t="inlineStr"><is><t>a</t></is></c><c r="F1"> <x:v>7</x:v></c><c r="G1"><v>8</row>`,
    );
    const sheet = scanSheet(text);
    assert.deepEqual(cellsIn(text, sheet), [
      'A1 n 1 null',
      'B1 n 1x A1&"x"',
      'C1 n  null',
      'D1 e #N/A ',
      'E1 inlineStr null null',
      'F1 n 7 null',
      'G1 n 8 null',
    ]);
    const cells = cellsOf(text, sheet.rows[0]!);
    assert.equal(text.slice(...cells[4]!.is!), '<t>a</t>');
    assert.equal(text.slice(cells[0]!.start, cells[0]!.end), '<c r="A1" s="2"><v>1</v></c>');
    assert.equal(cells[3]!.attrs.get('vm'), '1');
  });

  test('whose rows carry a prefix is read, and refused for editing in a sentence', () => {
    const text =
      '<x:worksheet><x:sheetData><x:row r="2"><x:c r="B2"><x:v>5</x:v></x:c></x:row></x:sheetData></x:worksheet>';
    const sheet = scanSheet(text);
    assert.deepEqual(cellsIn(text, sheet), ['B2 n 5 null']);
  });

  test('is searched before its cells for columns and the view, after them for the rest', () => {
    const text = sheetOf(
      '',
      `<sheetPr><outlinePr summaryBelow="0"/><tabColor theme="4" tint="0.4"/></sheetPr><dimension ref="A1:C9"/>
       <sheetViews><sheetView showGridLines="false" rightToLeft="true" zoomScale="80" topLeftCell="B3"><pane xSplit="2400" topLeftCell="E3"/><selection pane="topRight" activeCell="F5" sqref="F5"/></sheetView></sheetViews>
       <cols><col min="2" max="3" width="9.5" hidden="1"/><col min="5" style="3"/></cols><mergeCell ref="A1:B1"/>`,
      `<mergeCells><mergeCell ref="C4:B2"/><mergeCell ref="A:B"/></mergeCells><col min="9"/><conditionalFormatting/><hyperlinks><hyperlink ref="A1" id="no" x:id="rId3" display=""/></hyperlinks><drawing r:id="rId1"/><drawing r:id="rId2"/>`,
    );
    const sheet = scanSheet(text);
    assert.equal(sheet.dimension, 'A1:C9');
    assert.deepEqual(sheet.outline, { summaryBelow: false, summaryRight: true });
    assert.deepEqual(
      sheet.cols.map(({ min, max, width, hidden, style }) => [min, max, width, hidden, style]),
      [
        [2, 3, 9.5, true, 0],
        [5, 5, null, false, 3],
      ],
    );
    const { views } = sheet;
    assert.deepEqual([views.showGridLines, views.rightToLeft, views.zoom, views.frozen], [false, true, 80, null]);
    assert.deepEqual(views.split, { x: 2400, y: 0, first: { row: 3, col: 2 }, main: { row: 3, col: 5 } });
    assert.deepEqual(views.tab, { theme: 4, tint: 0.4 });
    assert.deepEqual(sheet.merges, [{ top: 2, left: 2, bottom: 4, right: 3 }]);
    assert.deepEqual(sheet.hyperlinks, [{ ref: 'A1', rid: 'rId3', location: null, display: null, tooltip: null }]);
    assert.deepEqual([sheet.drawing, sheet.legacyDrawing, sheet.counts.conditionalFormatting], ['rId1', null, 1]);
  });

  test('that pins more lines than any window shows is shown without, so that it scrolls', () => {
    const head = '<sheetViews><sheetView><pane xSplit="99999" ySplit="-3" state="frozen"/></sheetView></sheetViews>';
    const { views } = scanSheet(sheetOf('', head));
    assert.deepEqual([views.frozen, views.split], [null, null]);
  });

  test('with panes frozen where they were split is pinned', () => {
    const view =
      '<sheetViews><sheetView><pane ySplit="2" state="frozenSplit" topLeftCell="A3"/></sheetView></sheetViews>';
    const { views } = scanSheet(sheetOf('', view));
    assert.deepEqual(views.frozen, { cols: 0, rows: 2, topLeft: 'A3', first: { row: 1, col: 1 } });
    assert.equal(views.split, null);
  });
});

describe('a sheet read again after a change', () => {
  const rows = [
    '<row r="1"><c r="A1"><v>1</v></c><c r="B1"><v>2</v></c></row>',
    '<row r="3"/>',
    '<row r="4"><c r="A4"><v>4</v></c></row>',
    '<row r="9"><c r="C9"><v>9</v></c></row>',
  ];
  const text = sheetOf(rows.join('\n'), '<dimension ref="A1:C9"/>', '<mergeCells/>');
  const before = scanSheet(text);
  const at = (mark: string): number => {
    assert.ok(text.includes(mark), mark);
    return text.indexOf(mark);
  };
  const replace = (mark: string, insert: string): Splice => ({ at: at(mark), end: at(mark) + mark.length, insert });
  const insert = (mark: string, markup: string): Splice => ({ at: at(mark), end: at(mark), insert: markup });

  const cases: readonly (readonly [string, readonly Splice[], number])[] = [
    ['a value', [replace('<v>2</v>', '<v>22</v>')], 3],
    ['two values in one row', [replace('<v>1</v>', '<v>11</v>'), replace('<v>2</v>', '')], 3],
    ['a cell at the end of a row', [insert('</row>\n<row r="3"', '<c r="D1"/>')], 3],
    ['an empty row filled', [replace('<row r="3"/>', '<row r="3"><c r="A3"/></row>')], 3],
    ['a row between two', [insert('<row r="4"', '<row r="2"><c r="B2"/></row>')], 4],
    ['a row at the end, and the dimension', [replace('A1:C9', 'A1:C12'), insert('</sheetData>', '<row r="12"/>')], 4],
    [
      'rows changed side by side',
      [insert('<row r="3"', '<row r="2"/>'), replace('<row r="3"/>', ''), replace('<v>4</v>', '')],
      2,
    ],
    ['a row gone', [replace(rows[2]!, '')], 3],
  ];
  for (const [name, splices, kept] of cases) {
    test(name, () => {
      const after = rescanSheet(before, text, splices);
      assert.ok(after !== null);
      const whole = applySplices(text, splices);
      const scanned = scanSheet(whole);
      assert.deepEqual(cellsIn(text, after), cellsIn(whole, scanned));
      assert.deepEqual(
        after.rows.map(row => row.r),
        scanned.rows.map(row => row.r),
      );
      assert.equal(after.dimension, scanned.dimension);
      assert.equal(after.ascending, scanned.ascending);
      assert.deepEqual(
        after.reread.flat(),
        after.rows.filter(row => row.own !== null),
      );
      assert.equal(
        after.rows.filter(row => before.rows.includes(row)).length,
        kept,
        'untouched rows keep their records',
      );
    });
  }

  test('is scanned whole when more than its cells changed', () => {
    assert.equal(rescanSheet(before, text, [replace('<mergeCells/>', '')]), null);
    assert.equal(rescanSheet(before, text, [insert('<dimension', '<sheetPr/>')]), null);
    const implied = sheetOf('<row r="1"/><row><c/></row>');
    const gone = { at: implied.indexOf('<row r="1"/>'), end: implied.indexOf('<row><c/>'), insert: '' };
    assert.equal(rescanSheet(scanSheet(implied), implied, [gone]), null, 'the next row is numbered by the one before');
  });
});
