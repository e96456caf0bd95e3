/*
 * Checks what becomes of a worksheet's text when rows or columns are put in or taken out, on that
 * sheet or on one that its formulas read. Small pieces of markup are wrapped into a whole sheet,
 * run through `sheetAfter` with a change, and mostly compared with the full expected text, so
 * quotes and the order of attributes count too. The cases go from the cells and their formulas to
 * what stands before and after them, and then to a sheet that only reads the changed one, which is
 * asked for with the argument 'another'.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sheetAfter } from '../../../test/shifts.ts';
import type { SheetSpan } from '../formula/types.ts';
import type { LineChange } from './types.ts';

/**
 * A third argument of false deletes, starting with line `at` itself: rows(8, 2, false) takes out
 * rows 8 and 9.
 */
const rows = (at: number, count: number, insert = true): LineChange => ({ axis: 'row', at, count, insert });
const cols = (at: number, count: number, insert = true): LineChange => ({ axis: 'col', at, count, insert });
const _own = (sheet: SheetSpan | null) => sheet === null || sheet.from === 'Data';
const _named = (sheet: SheetSpan | null) => sheet?.from === 'Data';

/**
 * `head` lands before the cell table and `tail` after it. The two places are handled by separate
 * code, so a piece put on the wrong side would not be looked at.
 */
const sheet = (cells: string, { head = '', tail = '' } = {}) =>
  `<worksheet xmlns:x14="u">${head}<sheetData>${cells}</sheetData>${tail}</worksheet>`;

/** Each case: what is changed, how, and what it becomes; null for nothing left of it. */
type Case = readonly [part: string, change: LineChange, now: string];

/**
 * The same `where` wraps the piece before and after, so a case also fails when anything around the
 * piece changes.
 */
function check(cases: readonly Case[], where: (part: string) => string): void {
  for (const [part, change, now] of cases) assert.equal(sheetAfter(where(part), [change]), where(now));
}

test('rows and cells move with their formulas, and new ones take the formats beside them', () => {
  // New rows copy only formats. Putting two in at row 4 gives A4 and A5 the style 2 of A3, but no
  // cell in column B, since B3 has no style. Where the row above has neither height nor styles, no
  // new row is written at all. Columns do likewise: cols(2, 2) turns the spans 1:3 into 1:5 and
  // fills B1 and C1 with the style 4 of A1.
  const cases: readonly Case[] = [
    [
      '<row r="1"><c r="A1"><f>A3</f><v>1</v></c></row><row r="3" ht="20"><c r="A3" s="2"/><c r="B3"><v>5</v></c></row>',
      rows(2, 1),
      '<row r="1"><c r="A1"><f>A4</f><v>1</v></c></row><row r="4" ht="20"><c r="A4" s="2"/><c r="B4"><v>5</v></c></row>',
    ],
    // A hidden row gives its height and formats, not its hiding.
    [
      '<row r="3" ht="20" hidden="1"><c r="A3" s="2"><v>1</v></c><c r="B3"><v>5</v></c></row>',
      rows(4, 2),
      '<row r="3" ht="20" hidden="1"><c r="A3" s="2"><v>1</v></c><c r="B3"><v>5</v></c></row>' +
        '<row r="4" ht="20"><c r="A4" s="2"/></row><row r="5" ht="20"><c r="A5" s="2"/></row>',
    ],
    ['<row r="3"><c r="A3"><v>1</v></c></row>', rows(4, 1), '<row r="3"><c r="A3"><v>1</v></c></row>'],
    [
      '<row r="1"/><row r="2"><c r="A2"/></row><row r="4"><c s="1" r=\'C4\'/></row>',
      rows(2, 2, false),
      '<row r="1"/><row r="2"><c s="1" r=\'C2\'/></row>',
    ],
    [
      '<row r="1" spans="1:3"><c r="A1" s="4"/><c r="B1"><f>C1</f></c><c r="C1"/></row>',
      cols(2, 2),
      '<row r="1" spans="1:5"><c r="A1" s="4"/><c r="B1" s="4"/><c r="C1" s="4"/><c r="D1"><f>E1</f></c><c r="E1"/></row>',
    ],
    ...[cols(2, 1, false), cols(2, 1)].map((change): Case => {
      // A row formatted across all 16,384 columns stays that wide. Moving its spans like others
      // would give 1:16383 after the deletion and run past the last column after the insertion.
      const whole = '<row r="1" spans="1:16384" s="4" customFormat="1"/>';
      return [whole, change, whole];
    }),
    ['<row r="1"><c r="A1" s="4"/></row>', cols(2, 1), '<row r="1"><c r="A1" s="4"/><c r="B1" s="4"/></row>'],
    [
      '<row r="1"><c r="A1"><f>B1+D1</f></c><c r="B1"/><c r="D1"/></row>',
      cols(2, 1, false),
      '<row r="1"><c r="A1"><f>#REF!+C1</f></c><c r="C1"/></row>',
    ],
    // Text that looks like a cell.
    [
      '<row r="2"><c r="A2" t="inlineStr"><is><t><![CDATA[<c r="A2">]]></t></is></c></row>',
      rows(1, 1),
      '<row r="3"><c r="A3" t="inlineStr"><is><t><![CDATA[<c r="A2">]]></t></is></c></row>',
    ],
    [
      '<row r="2"><c r="A2" cm="1"><f t="array" ref="A2:A4">B2:B4</f></c></row>',
      rows(1, 1),
      '<row r="3"><c r="A3" cm="1"><f t="array" ref="A3:A5">B3:B5</f></c></row>',
    ],
    // A sign that the file wrote as its number, in a text that has no other of its kind.
    [
      '<row r="2"><c r="A2"><f>"&#8364;"&amp;A3</f></c></row>',
      rows(1, 1),
      '<row r="3"><c r="A3"><f>"€"&amp;A4</f></c></row>',
    ],
  ];
  check(cases, cells => sheet(cells));
});

test('texts of every script come through, however many rows there are', () => {
  // Each formula reads its own row, so the sheet expected after the change is simply the same rows
  // numbered from a later start.
  const rowsFrom = (first: number) =>
    Array.from({ length: 12_000 }, (_, i) => {
      const r = first + i;
      // The repeated pair takes two characters but five bytes in UTF-8, so positions counted in
      // bytes and in characters drift apart by 90 with every row.
      return `<row r="${r}"><c r="A${r}" t="inlineStr"><is><t>${'Щ世'.repeat(30)}</t></is></c><c r="B${r}"><f>A${r}&amp;"Ж"</f></c></row>`;
    }).join('');
  // Three rows put in above row 1 have no row to take formats from, so the result starts at row 4
  // with nothing before it. Comparing inside `assert.ok` keeps a failure from building a diff of
  // two texts of 12,000 rows.
  assert.ok(sheetAfter(sheet(rowsFrom(1)), [rows(1, 3)]) === sheet(rowsFrom(4)));
});

test('a shared formula stays shared where one text still serves, and is written out where it does not', () => {
  const run = (first: string, ref: string, numbers: readonly number[]) =>
    numbers
      .map((r, i) => {
        // Only the first cell holds the formula's text and the range; the others refer to it by
        // `si`, and their own formula follows from their distance to the first.
        const f = i === 0 ? `<f t="shared" ref="${ref}" si="0">${first}</f>` : '<f t="shared" si="0"/>';
        return `<row r="${r}"><c r="B${r}">${f}</c></row>`;
      })
      .join('');
  // Deleting row 1 takes the cell that held the text, so the next one takes over text and range;
  // `ref` then comes after `si`, which the replace allows for. In the third case the cells read
  // A2, A3 and A4 before and A2, A4 and A5 after. From rows 1, 2 and 4 those lie 1, 2 and 1 rows
  // down, so no single text fits and each cell gets its own.
  check(
    [
      [
        run('A1*2', 'B1:B3', [1, 2, 3]),
        rows(1, 1, false),
        run('A1*2', 'B1:B2', [1, 2]).replace(' ref="B1:B2" si="0"', ' si="0" ref="B1:B2"'),
      ],
      [run('A1*2', 'B1:B3', [1, 2, 3]), rows(3, 1), run('A1*2', 'B1:B4', [1, 2, 4])],
      [
        run('A2*2', 'B1:B3', [1, 2, 3]),
        rows(3, 1),
        '<row r="1"><c r="B1"><f>A2*2</f></c></row><row r="2"><c r="B2"><f>A4*2</f></c></row>' +
          '<row r="4"><c r="B4"><f>A5*2</f></c></row>',
      ],
      // Both blocks end in the deleted rows, and now with the same row.
      [
        run('SUM(A3:A8)', 'B1:B2', [1, 2]),
        rows(8, 2, false),
        '<row r="1"><c r="B1"><f>SUM(A3:A7)</f></c></row><row r="2"><c r="B2"><f>SUM(A4:A7)</f></c></row>',
      ],
    ],
    cells => sheet(cells),
  );
});

test('what stands around the cells moves, grows, shrinks or goes', () => {
  // A pane's count changes only when the line is among the pinned ones: with three pinned, a row
  // put in at 3 makes four, while one at 4 leaves three and just moves the corner from A9 to A10.
  // An active cell whose row goes is pulled back into its block: B9 in B5:C9 becomes B8 once row 9
  // is deleted. Putting a column in at 4 splits the hidden columns 2 to 5 into 2 to 3, a visible
  // 4, and 5 to 6.
  const head: readonly Case[] = [
    ['<dimension ref="A2:C9"/>', rows(1, 20, false), '<dimension ref="A1"/>'],
    [
      '<pane ySplit="3" topLeftCell="A4" state="frozen"/>',
      rows(3, 1),
      '<pane ySplit="4" topLeftCell="A5" state="frozen"/>',
    ],
    [
      '<pane ySplit="3" topLeftCell="A9" state="frozen"/>',
      rows(4, 1),
      '<pane ySplit="3" topLeftCell="A10" state="frozen"/>',
    ],
    [
      '<pane ySplit="3" topLeftCell="A9" activePane="bottomLeft" state="frozen"/>',
      rows(2, 1, false),
      '<pane ySplit="2" topLeftCell="A8" activePane="bottomLeft" state="frozen"/>',
    ],
    // With the last pinned line go the parts of the window beside it.
    [
      '<pane ySplit="2" topLeftCell="A3" activePane="bottomLeft" state="frozen"/><selection/><selection pane="bottomLeft" activeCell="B5" sqref="B5"/>',
      rows(1, 3, false),
      '<selection activeCell="B2" sqref="B2"/>',
    ],
    [
      '<pane xSplit="1" ySplit="2" topLeftCell="B9" activePane="bottomRight" state="frozen"/><selection pane="topRight"/><selection pane="bottomLeft"/><selection pane="bottomRight" activeCell="C9" sqref="C9"/>',
      rows(1, 2, false),
      '<pane xSplit="1" topLeftCell="B1" activePane="topRight" state="frozen"/><selection pane="topRight" activeCell="C7" sqref="C7"/>',
    ],
    ['<selection activeCell="B5" sqref="B5:C5"/>', rows(5, 1, false), '<selection activeCell="B5" sqref="B5"/>'],
    // The active cell stays among the chosen ones, also where it or they are left out for A1.
    ['<selection sqref="A1:C8"/>', rows(1, 1), '<selection activeCell="A2" sqref="A2:C9"/>'],
    ['<selection activeCell="A1"/>', cols(1, 2), '<selection activeCell="C1" sqref="C1"/>'],
    ['<selection activeCell="B9" sqref="B5:C9"/>', rows(9, 1, false), '<selection activeCell="B8" sqref="B5:C8"/>'],
    [
      '<selection activeCell="C4" activeCellId="1" sqref="A2 C3:D4"/>',
      rows(2, 1, false),
      '<selection activeCell="C3" activeCellId="0" sqref="C2:D3"/>',
    ],
    ['<selection pane="bottomLeft"/>', rows(1, 1), '<selection pane="bottomLeft"/>'],
    ['<cols><col min="2" max="2" width="9"/></cols>', cols(2, 1, false), ''],
    ['<cols/>', cols(2, 1), ''],
    [
      '<cols><col min="2" max="2" width="9"/><col min="3" max="16384" width="4"/></cols>',
      cols(3, 2),
      '<cols><col min="2" max="4" width="9"/><col min="5" max="16384" width="4"/></cols>',
    ],
    [
      '<cols><col min="2" max="5" width="9" hidden="1"/></cols>',
      cols(4, 1),
      '<cols><col min="2" max="3" width="9" hidden="1"/><col min="4" max="4" width="9"/><col min="5" max="6" width="9" hidden="1"/></cols>',
    ],
    // Stored without a width, it has none to give.
    [
      '<cols><col min="2" max="5" width="0" hidden="1" customWidth="1"/></cols>',
      cols(6, 1),
      '<cols><col min="2" max="5" width="0" hidden="1" customWidth="1"/></cols>',
    ],
  ];
  check(head, part => sheet('', { head: part }));

  const rule = (sqref: string, formula: string) =>
    `<conditionalFormatting sqref="${sqref}"><cfRule type="expression"><formula>${formula}</formula></cfRule></conditionalFormatting>`;
  // Here the formula sits in an attribute and not in an element's text, so it is found and written
  // back another way.
  const scale = (sqref: string, limit: string) =>
    `<conditionalFormatting sqref="${sqref}"><cfRule><colorScale><cfvo type="formula" val="${limit}"/><cfvo type="num" val="3"/></colorScale></cfRule></conditionalFormatting>`;
  const entry = (sqref: string, formula: string) =>
    `<dataValidations count="1"><dataValidation sqref="${sqref}"><formula1>${formula}</formula1></dataValidation></dataValidations>`;
  const ext = (inner: string) => `<ext xmlns:x14="u">${inner}</ext>`;
  // The count is given by hand, so that a case can show it falling with the items.
  const list = (count: number, items: string) => `<x14:dataValidations count="${count}">${items}</x14:dataValidations>`;
  // In the extension list the cells are the text of an element, not an attribute as in `entry`.
  const dropdown = (formula: string, sqref: string) =>
    `<x14:dataValidation><x14:formula1><xm:f>${formula}</xm:f></x14:formula1><xm:sqref>${sqref}</xm:sqref></x14:dataValidation>`;
  // Relative formulas are rewritten when their first cell changes. The rule over D6 and B8 is
  // written for B6; with column B gone only D6 is left, which read itself, so the rule becomes
  // C6=1 on C6. For the filter, `colId` counts from the left edge of its range: 2 from B is D,
  // which moves to E and so becomes 3. A merge cut down to one cell is dropped, and a list goes
  // with its last item.
  const tail: readonly Case[] = [
    [
      '<mergeCells count="2"><mergeCell ref="A1:A2"/><mergeCell ref="B1:C2"/></mergeCells>',
      rows(2, 1, false),
      '<mergeCells count="1"><mergeCell ref="B1:C1"/></mergeCells>',
    ],
    ['<mergeCells count="1"><mergeCell ref="A1:A2"/></mergeCells>', rows(2, 1, false), ''],
    [rule('B1:B10', 'A1&gt;0'), rows(11, 2), rule('B1:B12', 'A1&gt;0')],
    [rule('B1:B10 D3', 'A1&gt;0'), rows(1, 2, false), rule('B1:B8 D1', 'A1&gt;0')],
    // A rule over several blocks is written for the first cell of all together, a dropdown for that of its first block.
    [rule('A6:A7 B2:B4', 'A2=1'), rows(1, 1, false), rule('A5:A6 B1:B3', 'A1=1')],
    [rule('A6:A7 B2:B4', 'A2=1'), rows(2, 1, false), rule('A5:A6 B2:B3', 'A2=1')],
    [rule('D6 B8', 'B6=1'), cols(2, 1, false), rule('C6', 'C6=1')],
    [entry('D6 B8', 'D6=1'), cols(4, 1, false), entry('B8', 'B8=1')],
    [rule('C:C', '$A$9=1'), rows(3, 1), rule('C:C', '$A$10=1')],
    // Whole columns keep every row: those put in above all others, and as many as before when some go.
    [rule('C:C', 'C1=$A$9'), rows(1, 2), rule('C:C', 'C1=$A$11')],
    [rule('C1:C1048576', 'C1=$A$9'), rows(1, 3, false), rule('C1:C1048576', 'C1=$A$6')],
    [rule('C:C', 'A1=1'), cols(1, 1), rule('D1:D1048576', 'B1=1')],
    [scale('B1:B3', '$A$9'), rows(5, 1), scale('B1:B3', '$A$10')],
    [
      '<rowBreaks count="2" manualBreakCount="1"><brk id="4" man="1"/><brk id="9"/></rowBreaks>',
      rows(4, 1, false),
      '<rowBreaks count="1" manualBreakCount="0"><brk id="8"/></rowBreaks>',
    ],
    [
      '<autoFilter ref="B2:D9"><filterColumn colId="2"/><sortState ref="B3:D9"><sortCondition ref="C3:C9"/></sortState></autoFilter>',
      cols(3, 1),
      '<autoFilter ref="B2:E9"><filterColumn colId="3"/><sortState ref="B3:E9"><sortCondition ref="D3:D9"/></sortState></autoFilter>',
    ],
    [
      `<extLst>${ext(list(2, dropdown('$A$9', 'B5') + dropdown('Other!$A$9', 'B7')))}</extLst>`,
      rows(5, 1, false),
      `<extLst>${ext(list(1, dropdown('Other!$A$9', 'B6')))}</extLst>`,
    ],
    [`<extLst>${ext(list(1, dropdown('$A$9', 'B5')))}</extLst>`, rows(5, 1, false), ''],
  ];
  check(tail, part => sheet('', { tail: part }));
});

test('another sheet keeps its cells and follows what it reads', () => {
  // Formulas without a sheet name read this sheet's own cells, which do not move. A9 and Data!A9
  // side by side show that only the second follows the change.
  const there = (cells: string, list: string) =>
    sheet(
      `<row r="1"><c r="A1"><f>${cells}</f></c></row>` +
        '<row r="2"><c r="A2"><f t="shared" ref="A2:A3" si="1">Data!B2+Data!$B$9</f></c></row><row r="3"><c r="A3"><f t="shared" si="1"/></c></row>',
      {
        tail: `<dataValidations><dataValidation sqref="A9"><formula1>${list}</formula1></dataValidation></dataValidations>`,
      },
    );
  // Rows 2 and 3 of Data lie above the new row 5, so the shared formula still serves both cells
  // and only its fixed $B$9 becomes $B$10.
  assert.equal(
    sheetAfter(there('A9+Data!A9', 'Data!$A$1:$A$9'), [rows(5, 1)], 'another'),
    there('A9+Data!A10', 'Data!$A$1:$A$10').replace('$B$9', '$B$10'),
  );
  // Putting a row in at 3 leaves Data!B2 but sends Data!B3 to B4. The two cells no longer read at
  // the same distance, so each gets its formula written out.
  const apart = sheetAfter(there('A9', '$A$1'), [rows(3, 1)], 'another');
  assert.match(apart, /<f>Data!B2\+Data!\$B\$10<\/f>.*<f>Data!B4\+Data!\$B\$10<\/f>/);
  // With no formula naming Data, the text must come back exactly as it was.
  const still = there('A9', '$A$1').replaceAll('Data!', 'Else!');
  assert.equal(sheetAfter(still, [rows(5, 1)], 'another'), still);
  // The reference &#33; stands for an exclamation mark, so looking for that sign in the raw text
  // alone would miss this formula. It is written back with the plain sign.
  const spelt = sheet('<row r="1"><c r="A1"><f>Data&#33;A9</f></c></row>');
  assert.match(sheetAfter(spelt, [rows(5, 1)], 'another'), /<f>Data!A10<\/f>/);
});

test('rules of two programs over the same cells, each in its own quotes, move each by itself', () => {
  // The same cells stand once in single and once in double quotes. Each value has to be found by
  // its own tag and quotes, and the result has to keep both kinds.
  const rules = (cells: string, formula: string): string =>
    `<conditionalFormatting sqref='${cells}'><cfRule type="expression"><formula>${formula}</formula></cfRule></conditionalFormatting>` +
    `<dataValidations count="1"><dataValidation type="whole" sqref="${cells}"><formula1>1</formula1></dataValidation></dataValidations>`;
  check([[rules('A1:A3', 'A1'), rows(1, 2), rules('A3:A5', 'A3')]], tail => sheet('', { tail }));
});
