/*
 * Replays edits, row settings, columns and joined areas over small sheets and compares the outcome
 * with the exact text expected. The simple path is replay, which scans a text and changes it in
 * one go. The longer one writes some rows ahead with rowsWritten, hands the outcome to
 * sheetSplices along with later changes, and must end at the same text. Where rescanSheet is used,
 * what it knows of the changed rows is held against a full scan of the finished text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { cellsOf, rescanSheet, scanSheet } from '../read/sheet.ts';
import type { RowEntry, ScannedSheet } from '../read/types.ts';
import { colsProblem, colsSplice } from './columns.ts';
import { mergesSplice } from './merges.ts';
import { replaySheet, rowsWritten, saidOver, sheetSplices } from './sheet.ts';
import { applySplices } from './splice.ts';
import type { CellValue, ReplayEdit, ReplayLines, Splice } from './types.ts';

const sheet = (data: string, head = '', tail = '') =>
  `<worksheet>${head}<sheetData>${data}</sheetData>${tail}</worksheet>`;
const replay = (text: string, edits: readonly ReplayEdit[], lines?: ReplayLines) =>
  replaySheet(text, scanSheet(text), edits, null, lines);
const one: CellValue = { kind: 'n', v: 1 };
/**
 * A null splice means that there is nothing to change, so the text comes back as it is.
 */
const spliced = (text: string, splice: Splice | null) => (splice ? applySplices(text, [splice], 'test') : text);

/**
 * The rows must come with the text that they were scanned from, or rescanned over, since their
 * cells are read out of it. Places in the text are left out, so rows over two different texts can
 * be compared.
 */
const cellsIn = (text: string, rows: readonly RowEntry[]): unknown[] =>
  rows.map(row => cellsOf(text, row).map(({ ref, s, v }) => [ref, s, v]));

test('cells go where they belong and everything else keeps its bytes', () => {
  const head = '<dimension ref="A1:D10"/>';
  const rows = `<row r="5" spans="2:4" ht='9'>\n<c r="B5" s="2" ph='1'><v>4</v></c><c r="D5"/></row><row r="9"/>`;
  const text = sheet(rows, head);
  // Each edit is replayed alone over the same text. A value in F5 widens the row's spans from 2:4
  // to 2:6 and the sheet's dimension from D10 to F10, while one in A5 changes the spans alone, as
  // A1:D10 already takes it in. Dropping D5 narrows neither. The cell that is rewritten gets
  // double quotes round its ph, but the row's ht='9' and line break stay.
  const cases: [edit: ReplayEdit, now: string][] = [
    [
      { row: 5, col: 2, s: 3, value: one },
      sheet(rows.replace(`<c r="B5" s="2" ph='1'><v>4</v></c>`, '<c r="B5" s="3" ph="1"><v>1</v></c>'), head),
    ],
    [
      { row: 5, col: 1, s: 0, value: one },
      sheet(rows.replace('2:4', '1:4').replace('<c r="B5"', '<c r="A5"><v>1</v></c><c r="B5"'), head),
    ],
    [
      { row: 5, col: 6, s: 0, value: one },
      sheet(rows.replace('2:4', '2:6').replace('</row>', '<c r="F5"><v>1</v></c></row>'), head.replace('D10', 'F10')),
    ],
    [
      { row: 7, col: 1, s: 0, value: one },
      sheet(rows.replace('<row r="9"/>', '<row r="7"><c r="A7"><v>1</v></c></row><row r="9"/>'), head),
    ],
    [
      { row: 9, col: 1, s: 0, value: one },
      sheet(rows.replace('<row r="9"/>', '<row r="9"><c r="A9"><v>1</v></c></row>'), head),
    ],
    [
      { row: 12, col: 6, s: 4, styleOnly: true },
      sheet(`${rows}<row r="12"><c r="F12" s="4"/></row>`, head.replace('D10', 'F12')),
    ],
    [{ row: 12, col: 6, s: 0, value: { kind: 'blank', v: null } }, text],
    [{ row: 5, col: 4, s: 0, drop: true }, sheet(rows.replace('<c r="D5"/>', ''), head)],
  ];
  for (const [edit, now] of cases) assert.equal(replay(text, [edit]), now);
  assert.equal(replay(text, []), text);
});

test('cells that are used but hold nothing grow the hints', () => {
  // Such an edit writes no cell element but still counts towards spans and dimension. In a sheet
  // without rows the old A1 is not joined in: the outcome is E1, not A1:E1.
  const used = (row: number, col: number): ReplayEdit => ({ row, col, used: 'alone' });
  assert.equal(
    replay('<worksheet><dimension ref="A1"/><sheetData/></worksheet>', [used(1, 5)]),
    '<worksheet><dimension ref="E1"/><sheetData/></worksheet>',
  );
  const text = sheet('<row r="1" spans="1:2"><c r="A1"><v>1</v></c></row>', '<dimension ref="A1:B10"/>');
  const grown = (cells: string) => sheet(`<row r="1" spans="1:5">${cells}</row>`, '<dimension ref="A1:E10"/>');
  assert.equal(replay(text, [used(1, 1), used(1, 5)]), grown('<c r="A1"><v>1</v></c>'));
  assert.equal(replay(text, [{ row: 1, col: 5, drop: true, used: true }]), grown('<c r="A1"><v>1</v></c>'));
  // A2 lies within A1:B10 already, and no row is made for a cell that holds nothing.
  assert.equal(replay(text, [used(2, 1)]), text);
});

test('several new cells and rows come out in order', () => {
  // Given out of order on purpose, both by row and within row 2. The dimension spans the smallest
  // and largest of each, rows 2 to 3 and columns 1 to 5, hence A2:E3.
  const edits = [
    { row: 3, col: 2, s: 0, value: one },
    { row: 2, col: 5, s: 0, value: one },
    { row: 2, col: 1, s: 0, value: one },
  ];
  const rows = '<row r="2"><c r="A2"><v>1</v></c><c r="E2"><v>1</v></c></row><row r="3"><c r="B3"><v>1</v></c></row>';
  assert.equal(
    replay('<worksheet><dimension ref="A1"/><sheetData/></worksheet>', edits),
    `<worksheet><dimension ref="A2:E3"/><sheetData>${rows}</sheetData></worksheet>`,
  );
});

test('a row left with nothing of its own goes, one with a height stays', () => {
  const row = (attrs: string) => `<row r="20" spans="1:1"${attrs}><c r="A20"><v>1</v></c></row>`;
  // With its one cell gone, the row has just its number and spans to say, which do not keep it. A
  // height does, and then the row stays as an open and close tag with nothing between.
  const drop = [{ row: 20, col: 1, s: 0, drop: true }];
  assert.equal(replay(sheet(row('')), drop), sheet(''));
  assert.equal(replay(sheet(row(' ht="30"')), drop), sheet('<row r="20" spans="1:1" ht="30"></row>'));
});

test('whole rows take formats and settings of their own', () => {
  const text = sheet('<row r="1" spans="1:2" x14ac:dyDescent="0.25"/>');
  // Row 1 takes format 0, which is still written out as s="0" with customFormat. A null setting is
  // not written at all, and the new attributes go in before x14ac:dyDescent. Row 3 is made for its
  // format alone.
  const lines = {
    rows: new Map([
      [1, 0],
      [3, 6],
    ]),
    rowAttrs: new Map([
      [
        1,
        new Map<string, string | number | null>([
          ['ht', 20.5],
          ['customHeight', '1'],
          ['hidden', null],
        ]),
      ],
    ]),
  };
  assert.equal(
    replay(text, [], lines),
    sheet(
      '<row r="1" spans="1:2" s="0" customFormat="1" ht="20.5" customHeight="1" x14ac:dyDescent="0.25"/>' +
        '<row r="3" s="6" customFormat="1"/>',
    ),
  );
});

test('a caller that asks for what cannot be is stopped', () => {
  const text = sheet('<row r="1"><c r="A1"><v>1</v></c></row>');
  const edit = { row: 1, col: 1, s: 0, value: one };
  // An edit marked as a formula brings a recalculated result, so its cell must already hold one:
  // A1 has a plain number, and row 4 is not there.
  const cases: [edits: ReplayEdit[], message: string][] = [
    [[edit, edit], 'edit: two edits for one cell (A1)'],
    [[{ ...edit, formula: true }], 'edit: A1 was recalculated but holds no formula'],
    [[{ ...edit, row: 4, formula: true }], 'edit: a recalculated formula in row 4, which has no cells'],
  ];
  for (const [edits, message] of cases) assert.throws(() => replay(text, edits), { message });
});

test('a column element is split round the columns that change', () => {
  const text = sheet('', '<cols><col min="2" max="5" width="9" style="3" customWidth="1"/></cols>');
  const cols = (splice: Splice | null) => /<cols>(.*)<\/cols>/.exec(spliced(text, splice))?.[1] ?? null;
  // Changing column 3 cuts the element for 2 to 5 into three, and each part keeps the style and
  // the other attributes.
  assert.equal(
    cols(colsSplice(text, new Map([[3, 20]]))),
    '<col min="2" max="2" width="9" style="3" customWidth="1"/>' +
      '<col min="3" max="3" width="20" style="3" customWidth="1"/>' +
      '<col min="4" max="5" width="9" style="3" customWidth="1"/>',
  );
  // Columns that end up alike share one element again instead of getting one each.
  const alike = new Map([2, 3, 4, 5].map(column => [column, 20]));
  assert.equal(cols(colsSplice(text, alike)), '<col min="2" max="5" width="20" style="3" customWidth="1"/>');
  // Column 7 had no element and gets its own, without customWidth as custom is false. Column 6
  // between them gets none.
  const hidden = new Map([[7, { width: 8, hidden: true, custom: false }]]);
  assert.equal(
    cols(colsSplice(text, null, null, 8, hidden)),
    '<col min="2" max="5" width="9" style="3" customWidth="1"/><col min="7" max="7" width="8" hidden="1"/>',
  );
});

test('a column list is made, and goes again when it says nothing', () => {
  const bare = sheet('');
  // Columns 3 to 16384, the last that a sheet can have: 16,382 entries come out as one element,
  // with the width handed in as the fourth argument.
  const all = new Map(Array.from({ length: 16_382 }, (_, i) => [i + 3, 4]));
  assert.equal(
    spliced(bare, colsSplice(bare, null, all, 8.43)),
    sheet('', '<cols><col min="3" max="16384" width="8.43" style="4"/></cols>'),
  );
  const grouped = sheet('', '<cols><col min="2" max="3" width="8.43" outlineLevel="1"/></cols>');
  // Without its outline level the element has nothing left but the default width, 8.43, so the
  // whole list is removed.
  const ungroup = new Map([2, 3].map(column => [column, { level: 0, collapsed: false }]));
  assert.equal(spliced(grouped, colsSplice(grouped, null, null, 8.43, null, null, ungroup)), bare);
});

test('columns written in an unusual way are refused', () => {
  // In order: a second list, an element with a child, a first column after the last, one past
  // 16384, a last column of 0, a first column of 0, a fraction, and two elements that both take in
  // column 3.
  const heads = [
    '<cols><col min="1" max="2"/></cols><cols><col min="3" max="3"/></cols>',
    '<cols><col min="1" max="2"><x/></col></cols>',
    '<cols><col min="3" max="2"/></cols>',
    '<cols><col min="1" max="16385"/></cols>',
    '<cols><col min="2" max="0"/></cols>',
    '<cols><col min="0" max="2"/></cols>',
    '<cols><col min="1.5" max="2"/></cols>',
    '<cols><col min="1" max="3"/><col min="3" max="4"/></cols>',
  ];
  for (const head of heads)
    assert.match(colsProblem(sheet('', head)) ?? '', /written in a way this app does not change/);
  // A separate close tag and an element without max are both accepted.
  assert.equal(colsProblem(sheet('', '<cols><col min="1" max="2"></col><col min="3"/></cols>')), null);
});

test('joined areas that stay keep their elements', () => {
  const area = (top: number, left: number, bottom: number, right: number) => ({ top, left, bottom, right });
  const list = `<mergeCells count="2"><mergeCell ref='A1:B1'/><mergeCell ref="C3:C4"/></mergeCells>`;
  const text = sheet('', '', `<autoFilter ref="A1:B9"><sortState ref="A2"/></autoFilter>${list}<pageMargins/>`);
  // A1:B1 stays and keeps its single quotes, C3:C4 goes, and A5:A6 is added at the end, so the
  // count is still 2.
  const joined = spliced(text, mergesSplice(text, [area(1, 1, 1, 2), area(5, 1, 6, 1)]));
  assert.equal(
    joined,
    text.replace(list, `<mergeCells count="2"><mergeCell ref='A1:B1'/><mergeCell ref="A5:A6"/></mergeCells>`),
  );
  // The same areas as before give no splice at all.
  assert.equal(mergesSplice(text, [area(1, 1, 1, 2), area(3, 3, 4, 3)]), null);
  const apart = spliced(text, mergesSplice(text, []));
  assert.equal(apart, text.replace(list, ''));
  // The new list has to land after autoFilter and before pageMargins, since the format fixes the
  // order of these elements.
  assert.equal(
    spliced(apart, mergesSplice(apart, [area(1, 1, 1, 2)])),
    text.replace(list, '<mergeCells count="1"><mergeCell ref="A1:B1"/></mergeCells>'),
  );
});

test('edits over rows written ahead come to what they come to over the written text', () => {
  let seed = 3;
  // A small generator with a fixed seed, so a failing round comes back on the next run. The
  // products stay below 2^53, so the remainders are exact.
  const below = (limit: number): number => {
    seed = (seed * 48271) % 2147483647;
    return seed % limit;
  };
  // The columns count from 0 here: 2 and 4 are C and E, which is why spans says 3:5.
  const row = (r: number): string => {
    const cells = [2, 4].map(col => `<c r="${'ABCDE'[col]}${r}" s="${below(3)}"><v>${below(90)}</v></c>`).join('');
    return below(4) === 0 ? `<row r="${r}" ht="${r}"/>` : `<row r="${r}" spans="3:5">${cells}</row>`;
  };
  // Odd rows from 3 to 121, so that edits in rows 1 to 130 fall on rows, between them, above the
  // first and below the last.
  const numbers = Array.from({ length: 60 }, (_, at) => at * 2 + 3);
  const head = '<dimension ref="C3:E121"/><sheetViews><sheetView workbookViewId="0"/></sheetViews>';
  const text = sheet(numbers.map(row).join('\n'), head, '<mergeCells><mergeCell ref="A1:B1"/></mergeCells>');
  for (let round = 0; round < 100; round++) {
    const some = (count: number): ReplayEdit[] => {
      const edits = Array.from({ length: count }, (): ReplayEdit => {
        const place = { row: 1 + below(130), col: 1 + below(6), s: below(4) };
        const kinds = [{ value: one }, { styleOnly: true }, { emptied: true }, { emptied: true, drop: true }];
        return { ...place, ...kinds[below(kinds.length)] };
      });
      // Two edits for one cell would be refused, so the later one drawn for a place replaces the
      // earlier.
      return [...new Map(edits.map(edit => [`${edit.row}:${edit.col}`, edit])).values()];
    };
    const opened = below(9) === 0 ? sheet('', head).replace('<sheetData></sheetData>', '<sheetData/>') : text;
    const first = some(1 + below(60));
    const written = rowsWritten(opened, scanSheet(opened), first);
    assert.ok(written);
    // Rows in which nothing but formats changes may come as such.
    const restyled = new Map([20, 21, 23, 25, 131].map(row => [row, { cols: [2, 3, 5], formats: [1, 0, 7] }] as const));
    // A row's changes come one way or the other: the edits drawn for restyled rows are dropped,
    // and those rows get formats in columns 2, 3 and 5 instead. Rows 21, 23 and 25 can be in the
    // sheet, while 20 and 131 are not.
    const others = first.filter(({ row }) => !restyled.has(row));
    const styled = [...restyled].flatMap(([row, { cols, formats }]) =>
      cols.map((col, at): ReplayEdit => ({ row, col, s: formats[at]!, styleOnly: true })),
    );
    const spansOf = (made: ReturnType<typeof rowsWritten>) => made?.spans.map(({ insert }) => insert).join('');
    assert.equal(
      spansOf(rowsWritten(opened, scanSheet(opened), others, null, [], restyled)),
      spansOf(rowsWritten(opened, scanSheet(opened), [...others, ...styled])),
    );
    // With no later edits, what comes before the rows is the dimension. The rows' own changes are
    // already in the written spans, so those are left out here.
    const dimension = sheetSplices(written.text, written.scan, [], null, null, written).filter(
      ({ at }) => at < written.scan.data.start,
    );
    // Every row stays for what is written over it, and goes when that leaves it with nothing.
    const ahead = applySplices(written.text, [...dimension, ...written.spans], 'test');
    const numbered = (of: string): number[] => scanSheet(of).rows.map(({ r }) => r);
    assert.deepEqual(
      numbered(opened).filter(number => !numbered(ahead).includes(number)),
      [],
    );
    // Rows written ahead that hold nothing are still in the text that replay goes over, while
    // sheetSplices leaves them out. They have to be taken from the expected text before the two
    // can be equal.
    const withoutBare = (of: string): string =>
      of.replace(/<row r="(\d+)"[^>]*><\/row>/g, (row, number) => (written.bare.has(Number(number)) ? '' : row));
    const lines = below(2) === 0 ? { cols: new Map([[2, 1]]), defaultWidth: 9, rows: new Map([[50, 2]]) } : null;
    // Both batches go over the same written rows, not over each other, so the second would show if
    // the first had changed them.
    for (const later of [some(1 + below(9)), some(1 + below(9))]) {
      // These splices are placed in the text that was there before the rows were written ahead,
      // and bring both the earlier and the later changes.
      const splices = sheetSplices(written.text, written.scan, later, null, lines, written);
      const now = applySplices(written.text, splices, 'test');
      assert.equal(now, withoutBare(replay(ahead, later, lines ?? undefined)));
      const among = splices.filter(({ at }) => at >= written.scan.data.start);
      // The rescan gets just the splices from the rows on. Should it give up with null, the empty
      // list fails the comparison wherever the sheet has rows.
      const read: readonly RowEntry[] = rescanSheet(written.scan, written.text, among)?.rows ?? [];
      assert.deepEqual(cellsIn(written.text, read), cellsIn(now, scanSheet(now).rows));
    }
  }
});

test('rows that only say other things of themselves are known without being read again', () => {
  const text = `<worksheet><dimension ref="A1:B9"/><sheetData>${[
    '<row r="1" spans="1:2"><c r="A1"><v>1</v></c></row>',
    '<row r="2" spans="1:2"><c r="A2"><v>2</v></c></row>',
    '<row r="3" ht="30" customHeight="1"/>',
    '<row r=\'4\'><c r="A4"><v>4</v></c></row>',
    '<row spans="1:2" r="5"><c r="A5"><v>5</v></c></row>',
    '<row r="8" hidden="1"><c r="A8"><v>8</v></c></row>',
  ].join('')}</sheetData></worksheet>`;
  const scan = scanSheet(text);
  const folded = new Map([
    ['hidden', '1'],
    ['outlineLevel', '2'],
  ]);
  // Row 6 is not in the sheet and has to be put between 5 and 8, and row 7 is neither there nor
  // asked for.
  const rowAttrs = new Map([1, 2, 3, 4, 5, 6, 8].map(row => [row, folded] as const));
  const edit = { row: 2, col: 2, s: 0, value: { kind: 'n', v: 7 } } as const;
  const splices = sheetSplices(text, scan, [edit], null, { cols: new Map(), rows: new Map([[1, 3]]), rowAttrs });
  const known = rescanSheet(scan, text, splices)!;
  const whole = applySplices(text, splices, 'test');
  // Picks what a row says of itself and its cells' values, but not its place, which differs
  // between the old text and the finished one.
  const says = (sheet: ScannedSheet, from: string) =>
    sheet.rows.map(row => {
      const { r, height, customHeight, hidden, style, outlineLevel, collapsed } = row;
      const cells = cellsOf(from, row).map(({ ref, v }) => `${ref}=${v}`);
      return { r, height, customHeight, hidden, style, outlineLevel, collapsed, cells };
    });
  assert.deepEqual(says(known, text), says(scanSheet(whole), whole));
  // A null own marks a row known without a new reading. Rows 3 and 8 change nothing but settings.
  // Row 1 also takes a format, row 2 also a cell, row 4 has its number in single quotes, row 5 has
  // spans before it, and row 6 is new.
  assert.deepEqual(
    known.rows.filter(({ own }) => own === null).map(({ r }) => r),
    [3, 8],
    'one with another format too is read again',
  );
});

test('rows put in alike by the hundred stand in order, among others and around what is typed there', () => {
  const hidden = new Map([['hidden', '1']]);
  const text = sheet('<row r="1"><c r="A1"><v>1</v></c></row><row r="150"/><row r="900"/>');
  // Rows 3 to 402. Row 150 among them is in the sheet already and must be changed in place, while
  // row 900 lies beyond and stays as it is.
  const rowAttrs = new Map(Array.from({ length: 400 }, (_, at) => [at + 3, hidden] as const));
  const edit: ReplayEdit = { row: 200, col: 2, s: 0, value: one };
  const row = (r: number): string => {
    if (r === 200) return '<row r="200" hidden="1"><c r="B200"><v>1</v></c></row>';
    return r === 210 ? '<row r="210" s="3" customFormat="1" hidden="1"/>' : `<row r="${r}" hidden="1"/>`;
  };
  const rows = Array.from({ length: 400 }, (_, at) => row(at + 3)).join('');
  const now = sheet(`<row r="1"><c r="A1"><v>1</v></c></row>${rows}<row r="900"/>`);
  const lines = { cols: new Map(), rows: new Map([[210, 3]]), rowAttrs };
  assert.equal(replay(text, [edit], lines), now);
  // And over rows written ahead, in which they are known as they lie.
  const scan = scanSheet(text);
  // Just the settings are written ahead. The cell in B200 and the format of row 210 come with the
  // next call, which has to work them in among the 400 alike rows.
  const written = rowsWritten(text, scan, [], null, [], new Map(), rowAttrs)!;
  const splices = sheetSplices(text, scan, [edit], null, lines, written);
  assert.equal(applySplices(text, splices, 'test'), now);
  assert.deepEqual(cellsIn(text, rescanSheet(scan, text, splices)!.rows), cellsIn(now, scanSheet(now).rows));
});

test('rows written ahead that are to say no more say what the sheet had, or are written anew', () => {
  const cell = (r: number): string => `<c r="A${r}"><v>${r}</v></c>`;
  // The four differ in how they can be put back: row 1 has a height of its own, row 2 has none,
  // row 3 has its number in single quotes, and row 4 has no cells.
  const text = sheet(
    `<row r="1" ht="20">${cell(1)}</row><row r="2">${cell(2)}</row><row r='3'>${cell(3)}</row><row r="4"/>`,
  );
  const scan = scanSheet(text);
  const tall = new Map([['ht', '40']]);
  const said = (rows: readonly number[]) => new Map(rows.map(row => [row, tall] as const));
  const written = rowsWritten(text, scan, [], null, [], new Map(), said([1, 2, 3, 4]))!;
  // Each list names the rows that keep the new height. Letting go of 1 and 2 can be told over the
  // written rows: 1 goes back to 20 and 2 to no height. Letting go of 3 or of 4 gives null, and
  // the rows must be written anew.
  for (const [left, isOver] of [
    [[3, 4], true],
    [[1, 2, 4], false],
    [[1, 2, 3], false],
  ] as const) {
    const lines = { cols: new Map(), rowAttrs: said(left) };
    assert.equal(saidOver(written, lines.rowAttrs) !== null, isOver, left.join());
    if (!isOver) continue;
    const splices = sheetSplices(written.text, written.scan, [], null, lines, written);
    // The outcome must match a replay over the opened sheet, as if rows 1 and 2 had never been
    // made taller.
    assert.equal(applySplices(text, splices, 'test'), replay(text, [], lines));
  }
});

test('a sheet without rows in which nothing is written ahead stays as it was opened', () => {
  const text = sheet('').replace('<sheetData></sheetData>', '<sheetData/>');
  const empty: ReplayEdit = { row: 1, col: 1, s: 0, emptied: true, drop: true };
  // Null tells the caller that there is nothing to go over, so the self-closed sheetData need not
  // be opened.
  assert.equal(rowsWritten(text, scanSheet(text), [empty]), null);
});

test('what rows said before a change is let go with it', async () => {
  setFlagsFromString('--expose-gc');
  // The flag is set while the process already runs, so gc is not a global here; a context made
  // afterwards has it.
  const collect = runInNewContext('gc') as () => void;
  const said = (height: string) => new Map([[1, new Map([['ht', height]])]]);
  const made = Array.from({ length: 4 }, (_, at) => said(String(20 + at)));
  const text = sheet('<row r="1"/>');
  const scan = scanSheet(text);
  // Each call says what changed from one map to the next, which makes a chain of three. Were each
  // kept outcome to hold on to the map before it, the newest would keep the first alive.
  for (const [at, now] of made.entries())
    if (at > 0) saidOver({ text, scan, now: scan, put: { attrs: made[at - 1]! } }, now);
  const [first, newest] = [new WeakRef(made[0]!), made.at(-1)!];
  // Drops the array's own hold on the maps, which leaves the newest as the one still held here.
  made.length = 0;
  // A weak reference keeps its target alive until the current job ends, so collecting without this
  // wait would prove nothing.
  await new Promise(resolve => setImmediate(resolve));
  collect();
  assert.equal(first.deref(), undefined);
  // Using the newest map after the collection keeps it alive throughout, so the first was let go
  // while the newest was still held.
  assert.equal(newest.size, 1);
});
