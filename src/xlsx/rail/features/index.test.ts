/** Formatting, emptying, joining, sizing and viewing, as a person meets them on a small workbook. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertFormatting } from '../../../../test/formattingread.ts';
import { cellsOfPart, madeRail, said, typeInto } from '../../../../test/rail.ts';
import { parseRange } from '../../read/sheet.ts';
import type { Area } from '../../read/types.ts';
import type { Rail } from '../index.ts';
import type { RailResult, Refusal } from '../types/entries.ts';

const SHEET = 'xl/worksheets/sheet1.xml';
const MAX_ROW = 1_048_576;
const MAX_COL = 16_384;

function area(ref: string): Area {
  const cols = /^([A-Z]+):([A-Z]+)$/.exec(ref);
  if (cols) return { ...parseRange(`${cols[1]}1:${cols[2]}1`)!, bottom: MAX_ROW };
  const rows = /^(\d+):(\d+)$/.exec(ref);
  if (rows) return { top: Number(rows[1]), bottom: Number(rows[2]), left: 1, right: MAX_COL };
  return parseRange(ref)!;
}

const styledCell = (ref: string, s: number, v: number) => ({ xml: `<c r="${ref}" s="${s}"><v>${v}</v></c>` });

type Answer = RailResult | Refusal;
const format = (rail: Rail, ref: string, attribute: string, to: string | number | boolean): Answer =>
  rail.format(0, area(ref), attribute, to);
const bold = (rail: Rail, ref: string, to = true): Answer => format(rail, ref, 'bold', to);
const clear = (rail: Rail, ref: string): Answer => rail.clear(0, area(ref));
const styled = ({ state }: Rail) => state.ask.styled(state);
const rowsOf = ({ state }: Rail) => state.ask.rowsNow(state, SHEET);
const fitted = ({ state }: Rail) => state.ask.autoRows(state, SHEET);
const need = (rail: Rail, ref: string) => [...styled(rail).cells.values()].find(cell => cell.ref === ref)?.need;

/** What the parts say is what the rail says, and with everything taken back they are as opened. */
function assertSound(rail: Rail): void {
  assertFormatting(rail, rail.parts());
  const before = rail.copy();
  for (let [newest] = rail.list(); newest; [newest] = rail.list()) rail.undo(newest.group ?? newest.id);
  assert.deepEqual([...rail.parts().keys()], []);
  rail.putBack(before);
}

const withStyles = (body: string): string =>
  `<worksheet xmlns="m"><sheetFormatPr defaultRowHeight="15"/>${body}</worksheet>`;

test('a format is one entry, and only what still differs from the file', () => {
  const rail = madeRail({ A: { B2: 1, C3: 'words' } });
  assert.equal(said(bold(rail, 'B2')), 'done');
  assert.equal(said(bold(rail, 'B2:C3')), 'done');
  assert.deepEqual(
    rail.list().map(entry => entry.ref),
    ['B2:C3'],
    'the one inside it went',
  );
  assert.equal(said(bold(rail, 'B2:C3')), 'done');
  assert.equal(rail.list().length, 1, 'said again, it takes its own place');
  assertSound(rail);
  // Back to what the file shows it writes nothing, and is a change all the same: taken back, the cells are bold again.
  const plain = bold(rail, 'B2:C3', false);
  assert.deepEqual([rail.list().length, rail.parts().size], [1, 0]);
  assert.ok(plain.ok && plain.entry && rail.undo(plain.entry.id));
  assert.equal(need(rail, 'B2')?.font?.bold, true);
  assertSound(rail);
  assert.throws(() => format(rail, 'B2', 'colour', 'red'), /rail: no such format: colour "red"/);
  assert.throws(() => format(rail, 'B2', 'border', 'outline:thick:red'), /no such format/);
});

test('where formats meet, the newest shows, and taking it back brings the older one back', () => {
  const rail = madeRail({ A: { B2: 1 } });
  format(rail, 'A1:B2', 'fill', 'FF0000');
  const blue = format(rail, 'B2:C3', 'fill', '0000FF');
  assert.equal(need(rail, 'B2')?.fill, '0000FF');
  assert.ok(blue.ok && blue.entry);
  rail.undo(blue.entry.id);
  assert.equal(need(rail, 'B2')?.fill, 'FF0000');
  assertSound(rail);
});

test('a number format given after typing shows, and typing keeps it', () => {
  const rail = madeRail({ A: { A1: 1 } });
  typeInto(rail, 'B2', '1/2/2024');
  assert.equal(rail.numberFormatAt(0, 2, 2).id, 14);
  format(rail, 'B2', 'numFmt', 4);
  assert.equal(rail.numberFormatAt(0, 2, 2).id, 4);
  typeInto(rail, 'B2', '7');
  assert.equal(rail.numberFormatAt(0, 2, 2).id, 4);
  assertSound(rail);
});

test('whole columns and rows: cells are written only where looks meet', () => {
  const rows = '<sheetData><row r="2"><c r="A2"><v>1</v></c></row><row r="15" s="1" customFormat="1"/></sheetData>';
  const rail = madeRail({ A: withStyles(rows) });
  assert.equal(said(bold(rail, 'C:C')), 'done');
  assert.deepEqual(need(rail, 'C15'), { base: 1, numFmtId: null, quotePrefix: null, font: { bold: true } });
  assertSound(rail);
  assert.equal(said(format(rail, '20:20', 'fill', 'FFFF00')), 'done');
  assert.deepEqual(need(rail, 'C20'), {
    base: 0,
    numFmtId: null,
    quotePrefix: null,
    font: { bold: true },
    fill: 'FFFF00',
  });
  assert.equal(need(rail, 'D20'), undefined, 'the row itself is filled');
  assertSound(rail);

  const all = madeRail({ A: withStyles('<sheetData/>') });
  format(all, `1:${MAX_ROW}`, 'italic', true);
  format(all, '3:3', 'fill', 'FFFF00');
  assert.equal([...styled(all).cells.values()].length, 0);
  assert.deepEqual(
    styled(all)
      .rows.get(SHEET)
      ?.map(({ first, last, need: look }) => [first, last, look.font, look.fill]),
    [[3, 3, { italic: true }, 'FFFF00']],
  );
  assert.equal(
    said(format(all, 'C:C', 'tick', true)),
    'A tick box on whole rows or columns is not built yet. Choose the cells in them instead.',
  );
  assert.match(said(format(all, 'C:C', 'border', 'bottom:thin:auto')), /along the last row or column of the sheet/);
});

test('lines lie on one side only', () => {
  const rail = madeRail({ A: { A1: 1 } });
  format(rail, 'B1:C1', 'border', 'bottom:thin:auto');
  format(rail, 'B2:C3', 'border', 'outline:thick:FF0000');
  const thick = { style: 'thick', color: 'FF0000' };
  assert.deepEqual(need(rail, 'B1')?.border, { bottom: null });
  assert.deepEqual(need(rail, 'B2')?.border, { left: thick, top: thick });
  assert.deepEqual(need(rail, 'C3')?.border, { right: thick, bottom: thick });
  assertSound(rail);
});

test('several looks are one change, all of it or nothing', () => {
  const rail = madeRail({ A: { A1: 1 } });
  const done = rail.formatMany(0, area('A1:B1'), [
    ['bold', true],
    ['fill', '00FF00'],
  ]);
  assert.ok(done.ok && done.entry);
  assert.equal(rail.list().length, 3);
  assert.ok(rail.undo(done.entry.id));
  assert.equal(rail.list().length, 0);
  const refused = rail.formatMany(0, area('A:A'), [
    ['bold', true],
    ['tick', true],
  ]);
  assert.match(said(refused), /^A tick box on whole rows or columns is not built yet/);
  assert.equal(rail.list().length, 0);
});

test('codes of one’s own are numbered as Excel numbers them, and a step of a decimal place is one', () => {
  const rail = madeRail({ A: { A1: 1.5, B1: 2 } });
  const idOf = (answer: Answer): unknown =>
    answer.ok && answer.entry && 'to' in answer.entry ? answer.entry.to : null;
  assert.equal(idOf(format(rail, 'A1', 'numFmtCode', '0.0 "kg"')), 164);
  assert.equal(idOf(format(rail, 'D:D', 'numFmtCode', '0.0 "g"')), 165);
  assert.equal(idOf(format(rail, 'B1', 'numFmtCode', '0.0 "t"')), 166);
  assert.equal(idOf(format(rail, 'C1', 'numFmtCode', '0.0 "kg"')), 164);
  assert.equal(rail.numberFormatAt(0, 1, 1).code, '0.0\\ "kg"');
  assert.ok(rail.decimals(0, area('A1'), { row: 1, col: 1 }, 1).ok);
  assert.match(rail.numberFormatAt(0, 1, 1).code, /^0\.00/);
  assertSound(rail);
});

test('Delete empties a block, keeps its looks, and gives back what was typed there', () => {
  const rail = madeRail({ A: { A1: 1, A2: styledCell('A2', 1, 0.5), B1: ['SUM(A1:A2)', 1.5] } });
  typeInto(rail, 'A1', '5');
  typeInto(rail, 'C1', 'new');
  const cleared = clear(rail, 'A1:C2');
  assert.equal(said(cleared), 'done');
  assert.equal(cellsOfPart(rail), '<row r="2"><c r="A2" s="1"/></row>');
  assertFormatting(rail, rail.parts());
  assert.equal(said(clear(rail, 'A1:C2')), 'nothing');
  assert.ok(cleared.ok && cleared.entry);
  assert.equal(rail.undoProblem(cleared.entry.id), null);
  rail.undo(cleared.entry.id);
  assert.deepEqual(
    rail.list().map(entry => entry.ref),
    ['C1', 'A1'],
  );
  assert.equal(rail.contentAt(0, 1, 1).why, undefined);
  assert.deepEqual(rail.typedAnswers().size, 0);
  assert.match(cellsOfPart(rail)!, /<v>5<\/v>/);
  assert.match(cellsOfPart(rail)!, /<f>SUM\(A1:A2\)<\/f><v>5\.5<\/v>/);
});

test('what Delete leaves alone', () => {
  const links = '<hyperlinks><hyperlink ref="D4 F9" location="A!A1"/></hyperlinks>';
  const rail = madeRail({ A: { A1: 1, B1: 'x', D4: 'link' } }, { after: { A: links } });
  assert.equal(
    said(clear(rail, 'C3:E5')),
    'D4 F9 have one link together, which would go from all of them. Take it away in Excel first.',
  );
  rail.join(0, area('A1:B2'));
  const grown = rail.clear(0, area('B2'));
  assert.ok(grown.ok);
  assert.deepEqual({ ...grown.area }, area('A1:B2'));
});

test('joining keeps the first value, gives every cell its look, and separating leaves no trace', () => {
  const rail = madeRail({ A: { A1: styledCell('A1', 1, 1), B1: 2, B2: 'x', D1: ['SUM(B1:B2)', 2] } });
  assert.deepEqual(rail.joinLoses(0, area('A1:B2')), { count: 2, stays: 'A1' });
  assert.equal(rail.joinLoses(0, area('A1:B2'), { across: true }).stays, "Each row's first cell with something in it");
  const joined = rail.join(0, area('A1:B2'), { centre: true });
  assert.ok(joined.ok && joined.entry);
  assert.equal(joined.emptied, 2);
  const text = rail.parts().get(SHEET)!.text();
  assert.match(text, /<mergeCells count="1"><mergeCell ref="A1:B2"\/><\/mergeCells>/);
  assert.match(text, /<f>SUM\(B1:B2\)<\/f><v>0<\/v>/);
  for (const ref of ['A1', 'B1', 'A2', 'B2']) assert.match(text, new RegExp(`<c r="${ref}" s="\\d+"`));
  assertSound(rail);
  assert.equal(said(rail.separate(0, area('B2'))), 'done');
  assert.deepEqual(rail.mergesOf(SHEET), []);
  assertFormatting(rail, rail.parts());
  assert.equal(said(rail.join(0, area('E5'))), 'One cell cannot be joined to itself. Choose two or more.');
  assert.equal(said(rail.join(0, area('E5:E6'), { across: true })), 'Joining row by row takes two or more columns.');
});

test('widths, heights, and rows and columns hidden', () => {
  const rail = madeRail({ A: { A1: 1, A2: 2, A3: 3, B1: ['SUBTOTAL(109,A1:A3)', 6] } }, { options: { dpr: 1.5 } });
  assert.equal(said(rail.width(0, 2, 12)), 'done');
  assert.match(rail.parts().get(SHEET)!.text(), /<col min="2" max="2" width="12\.6328125" customWidth="1"\/>/);
  for (const [chars, why] of [
    [0, 'A column is from 1 to 255 characters wide.'],
    [Number.NaN, 'A column is from 1 to 255 characters wide.'],
  ] as const) {
    assert.equal(said(rail.width(0, 2, chars)), why);
  }
  assert.equal(said(rail.rowsChange(0, 2, 2, { hidden: true })), 'done');
  assert.match(cellsOfPart(rail)!, /<f>SUBTOTAL\(109,A1:A3\)<\/f><v>4<\/v>/);
  for (const [height, stored] of [
    [30.3, 30.25],
    [30.1, 30.15],
    [12.34, 12.4],
    [0.1, 0.15],
  ] as const) {
    rail.rowsChange(0, 3, 3, { height });
    assert.equal(rowsOf(rail).get(3)?.height, stored);
  }
  for (const height of [0, -1, 409.5, 0.06]) {
    assert.equal(said(rail.rowsChange(0, 3, 3, { height })), 'A row is more than 0 and at most 409 points high.');
  }
  assert.equal(said(rail.colsChange(0, 2, 2, { hidden: true })), 'done');
  assert.equal(said(rail.width(0, 2, 5)), 'Column B is hidden. Show it first to change its width.');
  assertSound(rail);
});

test('what is done to a million rows is asked once, until something else is done to rows', () => {
  const rail = madeRail({ A: { A1: 1 } });
  rail.rowsChange(0, 1, 1_048_576, { height: 30 });
  const rows = rowsOf(rail);
  assert.equal(said(rail.width(0, 2, 12)), 'done');
  assert.equal(rowsOf(rail), rows);
  assert.equal(said(rail.rowsChange(0, 2, 2, { height: 40 })), 'done');
  assert.deepEqual([rowsOf(rail).get(1)?.height, rowsOf(rail).get(2)?.height], [30, 40]);
  rail.undo(rail.list()[0]!.id);
  assert.equal(rowsOf(rail).get(2)?.height, 30);
});

test('hidden columns come back without a change to those beside them', () => {
  const text =
    '<worksheet><sheetFormatPr defaultRowHeight="15"/><cols><col min="2" max="2" width="20" hidden="1" customWidth="1"/><col min="4" max="4" width="0" hidden="1" customWidth="1"/></cols><sheetData/></worksheet>';
  for (const dpr of [1.5, 1.75]) {
    const rail = madeRail({ A: text }, { options: { dpr } });
    assert.equal(said(rail.colsChange(0, 1, 5, { hidden: false })), 'done');
    assertSound(rail);
    assert.match(
      /<cols>.*<\/cols>/.exec(rail.parts().get(SHEET)?.text() ?? '')![0],
      /^<cols><col min="2" max="2" width="20" customWidth="1"\/><col min="4" max="4" width="[89]\.\d+" customWidth="1"\/><\/cols>$/,
    );
  }
});

test('lines put in keep the width and the format they took, whatever their neighbour is given after', () => {
  const rail = madeRail({ A: { A1: 1 } });
  rail.width(0, 3, 20);
  rail.rowsChange(0, 3, 3, { height: 30 });
  typeInto(rail, 'B3', '5%');
  assert.equal(said(rail.shiftLines(0, { axis: 'col', at: 4, count: 1, insert: true })), 'done');
  assert.equal(said(rail.shiftLines(0, { axis: 'row', at: 4, count: 1, insert: true })), 'done');
  rail.width(0, 3, 30);
  typeInto(rail, 'B3', '1/2/2026');
  assert.match(
    rail.parts().get(SHEET)!.text(),
    /<cols><col min="3" max="3" width="30\.\d+" customWidth="1"\/><col min="4" max="4" width="20\.\d+" customWidth="1"\/>/,
  );
  assert.deepEqual([rail.numberFormatAt(0, 3, 2).id, rail.numberFormatAt(0, 4, 2).id], [14, 9]);
  assert.deepEqual(
    [3, 4, 5].map(row => rowsOf(rail).get(row)?.height),
    [30, 30, undefined],
  );
  assertSound(rail);
});

test('a width is set also where the file says it and a neighbour gave another', () => {
  const text =
    '<worksheet><sheetFormatPr defaultRowHeight="15"/><cols><col min="3" max="3" width="9.7109375" customWidth="1"/></cols><sheetData/></worksheet>';
  const rail = madeRail({ A: text });
  rail.width(0, 3, 20);
  assert.equal(said(rail.shiftLines(0, { axis: 'col', at: 4, count: 1, insert: true })), 'done');
  assert.equal(said(rail.width(0, 4, 9)), 'done');
  assert.match(rail.parts().get(SHEET)!.text(), /<col min="4" max="4" width="9\.7109375"/);
});

test('a larger font fits its row again; a colour does not', () => {
  const sheet = withStyles('<sheetData><row r="2"><c r="B2"><v>1</v></c></row></sheetData>');
  const rail = madeRail({ A: sheet }, { options: { dpr: 1.5 } });
  format(rail, 'B2', 'fill', 'FF0000');
  assert.equal(fitted(rail).size, 0);
  assert.equal(said(format(rail, 'B2', 'fontSize', 20)), 'done');
  assert.deepEqual([...fitted(rail).keys()], [2]);
  assert.match(rail.parts().get(SHEET)!.text(), /<row r="2"[^>]* ht="26(?:\.\d+)?"/);
  assertSound(rail);

  const own = withStyles('<sheetData><row r="2" ht="40" customHeight="1"><c r="B2"><v>1</v></c></row></sheetData>');
  const kept = madeRail({ A: own }, { options: { dpr: 1.5 } });
  format(kept, 'B2', 'fontSize', 20);
  assert.match(cellsOfPart(kept)!, /<row r="2" ht="40" customHeight="1"/, 'a height of its own stays');
});

test('a line break typed into a cell makes it wrap and its row higher, where that height is known', () => {
  const sheet = withStyles('<sheetData><row r="1"><c r="A1"><v>1</v></c></row></sheetData>');
  const styles = `<styleSheet><fonts count="1"><font><sz val="11"/><name val="Aptos Narrow"/></font></fonts><fills count="1"><fill/></fills><borders count="1"><border/></borders><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellXfs></styleSheet>`;
  const parts = { 'xl/styles.xml': styles };
  const rail = madeRail({ A: sheet }, { parts, options: { dpr: 1.5 } });
  const row = (n: number) =>
    /<row [^>]*>/.exec(cellsOfPart(rail)!.slice(cellsOfPart(rail)!.indexOf(`<row r="${n}"`)))![0];
  assert.equal(said(typeInto(rail, 'B2', 'Rent\nand rates')), 'done');
  assert.equal(need(rail, 'B2')?.align?.wrap, true);
  assert.match(row(2), / ht="29"/);
  assertSound(rail);

  typeInto(rail, 'B2', 'Rent');
  assert.equal(need(rail, 'B2')?.align?.wrap, true, 'the wrapping stays with the cell');
  assert.doesNotMatch(row(2), / ht=/);
  format(rail, 'B2', 'wrap', false);
  typeInto(rail, 'B2', 'Rates');
  assert.notEqual(need(rail, 'B2')?.align?.wrap, true, 'until it is set otherwise');
  assertSound(rail);

  // On a screen at 100% this font's text is known within a few pixels only. Where a line is that near the column's edge, a
  // row that Excel fitted goes without a height, and Excel fits it again as it opens the file.
  const written = `<worksheet xmlns="m" xmlns:x14ac="http://schemas.microsoft.com/office/spreadsheetml/2009/9/ac"><sheetFormatPr defaultRowHeight="15"/><sheetData><row r="1" ht="15.75" x14ac:dyDescent="0.25"><c r="A1"><v>1</v></c></row><row r="4"><c r="A4"><v>1</v></c></row><row r="5" ht="40" customHeight="1" x14ac:dyDescent="0.25"><c r="A5"><v>1</v></c></row></sheetData></worksheet>`;
  const plain = madeRail({ A: written }, { parts, options: { dpr: 1 } });
  const tag = (n: number): string | undefined =>
    new RegExp(`<row r="${n}"[^>]*>`).exec(cellsOfPart(plain) ?? written)?.[0];
  assert.equal(said(format(plain, 'A1', 'fill', 'FF0000')), 'done');
  assert.match(tag(1)!, / ht="15.75" x14ac:dyDescent="0.25"/, 'a colour leaves the row as it is');
  assert.equal(said(typeInto(plain, 'B1', 'Rent\nand rates')), 'done');
  assert.equal(need(plain, 'B1')?.align?.wrap, true);
  assert.doesNotMatch(tag(1)!, / ht=|dyDescent/);
  typeInto(plain, 'B5', 'One after another');
  assert.equal(said(format(plain, 'B5', 'wrap', true)), 'done');
  assert.match(tag(5)!, / ht="40" customHeight="1"/, 'a height of its own stays');
  typeInto(plain, 'B7', 'Rent\nfor May');
  assert.match(tag(7)!, / ht="30"/);
  for (const n of [2, 4]) {
    typeInto(plain, `B${n}`, 'Rent\nand rates');
    assert.equal(need(plain, `B${n}`)?.align?.wrap, true);
    assert.equal(said(bold(plain, `B${n}`)), 'done');
    typeInto(plain, `C${n}`, 'One after another');
    assert.equal(said(format(plain, `C${n}`, 'wrap', true)), 'done');
    assert.doesNotMatch(tag(n)!, / ht=|dyDescent/);
  }
  assertSound(plain);
});

test('no change of a look is refused for a font that nobody measured', () => {
  const styles = `<styleSheet><fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><sz val="11"/><name val="Comic Sans MS"/></font></fonts><fills count="1"><fill/></fills><borders count="1"><border/></borders><cellXfs count="2"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/><xf numFmtId="0" fontId="1" fillId="0" borderId="0" applyFont="1"/></cellXfs></styleSheet>`;
  const sheet = `<worksheet xmlns="m" xmlns:x14ac="http://schemas.microsoft.com/office/spreadsheetml/2009/9/ac"><sheetFormatPr defaultRowHeight="15"/><sheetData>${[1, 2].map(n => `<row r="${n}" ht="16.5" x14ac:dyDescent="0.3"><c r="A${n}" s="1" t="inlineStr"><is><t>Rent</t></is></c></row>`).join('')}</sheetData></worksheet>`;
  const rail = madeRail({ A: sheet }, { parts: { 'xl/styles.xml': styles }, options: { dpr: 1 } });
  for (const [attribute, to] of [
    ['fontSize', 20],
    ['bold', true],
    ['wrap', true],
    ['rotation', 45],
  ] as const) {
    assert.equal(said(format(rail, 'A1', attribute, to)), 'done', attribute);
    assert.match(cellsOfPart(rail)!, /<row r="1"><c r="A1".*<row r="2" ht="16.5" x14ac:dyDescent="0.3">/, attribute);
    assertSound(rail);
    rail.undo(rail.list()[0]!.id);
  }
  assert.partialDeepStrictEqual(rail.colsFit(0, 1, 1), { ok: true, likely: true });

  // Rows in Arial are higher on such a screen than anybody can say, from this size on.
  const arial = madeRail({ A: sheet }, { parts: { 'xl/styles.xml': styles.replace('Comic Sans MS', 'Arial') } });
  assert.equal(said(format(arial, 'A:A', 'fontSize', 18)), 'done');
  assert.match(cellsOfPart(arial)!, /<row r="1" ht="16.5"><c/, 'whole columns leave every height as it is');
  assertSound(arial);
});

test('columns are fitted to texts and numbers as Excel fitted them in real workbooks', () => {
  const formats = [
    ['m/d/yyyy', 0],
    ['m/d/yyyy h:mm', 0],
    ['_("$"* #,##0.00_);_("$"* \\(#,##0.00\\);_("$"* "-"??_);_(@_)', 0],
    ['"$"#,##0.00_);[Red]\\("$"#,##0.00\\)', 0],
    ['ddd\\ d/mm/yyyy\\ hh:mm:ss', 0],
    ['General', 1],
  ] as const;
  const escaped = (code: string): string => code.replaceAll('"', '&quot;');
  const styles = `<styleSheet><numFmts count="${formats.length}">${formats.map(([code], at) => `<numFmt numFmtId="${164 + at}" formatCode="${escaped(code)}"/>`).join('')}</numFmts><fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill/></fills><borders count="1"><border/></borders><cellXfs count="${1 + formats.length}"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/>${formats.map(([, font], at) => `<xf numFmtId="${font === 1 ? 0 : 164 + at}" fontId="${font}" fillId="0" borderId="0" applyNumberFormat="1" applyFont="1"/>`).join('')}</cellXfs></styleSheet>`;
  const [date, time, accounts, money, words, heavy] = [1, 2, 3, 4, 5, 6];
  const cases: readonly (readonly [value: string | number, px: number, dpr: number, s?: number])[] = [
    ['Informações', 84, 1],
    ['Microsoft 365', 90, 1],
    ['ABCDEFGHIJKLMNOPQRSTUVWXYZ', 226, 1],
    ['Capital Expenditure (CapEx)', 183, 1, heavy],
    ['Out: Unmatched', 110, 1, heavy],
    [44105, 68, 1, date],
    [44560, 75, 1, date],
    [43793.829245833331, 111, 1, time],
    [45091.232777777775, 163, 1, words],
    [1000000, 100, 1, accounts],
    [107333, 83, 1, money],
    [212.62367817343389, 84, 1],
    ['EmployeeID', 97, 1.25],
    ['Meredith Palmer', 132, 1.25],
    ['United States of America', 194, 1.25],
    ['Lowest Bid', 90, 1.25, heavy],
    [43760, 95, 1.25, date],
    [43543.472222222219, 132, 1.25, time],
    [-0.71176250433213184, 114, 1.25],
    [1016, 45, 1.25],
  ];
  for (const [value, px, dpr, s = 0] of cases) {
    const held = typeof value === 'string' ? `t="inlineStr"><is><t>${value}</t></is>` : `><v>${value}</v>`;
    const sheet = withStyles(`<sheetData><row r="1"><c r="A1" s="${s}" ${held}</c></row></sheetData>`);
    const rail = madeRail({ A: sheet }, { parts: { 'xl/styles.xml': styles }, options: { dpr } });
    assert.equal(said(rail.colsFit(0, 1, 1)), 'done', String(value));
    const unit = dpr === 1 ? 7 : 9;
    const width = Math.trunc((px / unit) * 256) / 256;
    assert.match(rail.parts().get(SHEET)!.text(), new RegExp(`<col min="1" max="1" width="${width}" `), String(value));
  }
});

test("a sheet's lock says what it lets through", () => {
  const lock = '<sheetProtection sheet="1" objects="1" scenarios="1" formatColumns="0"/>';
  const rail = madeRail({ A: { A1: styledCell('A1', 2, 1), B1: 2 } }, { after: { A: lock } });
  const stopped = (words: string): string => `This sheet is locked. Unlock it first (Save tab) to ${words}.`;
  assert.equal(said(bold(rail, 'A1')), stopped('change how its cells look'));
  assert.equal(said(rail.join(0, area('A1:B1'))), stopped('join or separate cells'));
  assert.equal(said(rail.rowsChange(0, 1, 1, { height: 20 })), stopped('change its rows'));
  assert.equal(said(rail.width(0, 1, 9)), 'done');
  assert.equal(said(typeInto(rail, 'A1', '3')), 'done', 'an unlocked cell');
  const cell = 'This sheet is locked, and so is this cell. Unlock the sheet first (Save tab).';
  assert.equal(said(typeInto(rail, 'B1', '3')), cell);
  assert.equal(said(clear(rail, 'A1:B1')), cell);

  const since = madeRail(
    { A: { A1: styledCell('A1', 2, 1) } },
    { after: { A: lock.replace('formatC', 'formatCells="0" formatC') } },
  );
  typeInto(since, 'A1', '3');
  assert.equal(said(since.format(0, area('A1'), 'locked', true)), 'done');
  assert.equal(said(clear(since, 'A1')), cell, 'typed, and locked since');
});

test('rows may be taken out of a locked sheet that lets them, where no cell in them is locked', () => {
  const sheet = (cols: string): string =>
    withStyles(
      `${cols}<sheetData><row r="2" s="2" customFormat="1"><c r="A2" s="2"/></row><row r="3"><c r="A3" s="2"/></row></sheetData><sheetProtection sheet="1" deleteRows="0"/>`,
    );
  const row = (at: number): Area => ({ top: at, bottom: at, left: 1, right: MAX_COL });
  const locked = 'This sheet is locked, and so are cells in those rows. Unlock the sheet first (Save tab).';
  const rail = madeRail({ A: sheet('') });
  assert.equal(rail.lockStops(0, 'delete-rows', row(2)), null, 'the row itself is unlocked');
  assert.equal(rail.lockStops(0, 'delete-rows', row(3)), locked, 'its empty cells are locked');
  const open = madeRail({ A: sheet('<cols><col min="1" max="16384" width="9" style="2"/></cols>') });
  assert.equal(open.lockStops(0, 'delete-rows', row(3)), null, 'every column is unlocked');
});

test('on a sifted sheet every hidden row counts as sifted', () => {
  const cells = [5, 6, 7]
    .map((v, at) => `<row r="${at + 2}"${v === 6 ? ' hidden="1"' : ''}><c r="A${at + 2}"><v>${v}</v></c></row>`)
    .join('');
  const total = (value: number): string => `<row r="9"><c r="B9"><f>SUBTOTAL(9,A2:A4)</f><v>${value}</v></c></row>`;
  const sheet = (value: number, after: string): string =>
    withStyles(`<sheetData><row r="1"><c r="A1"><v>0</v></c></row>${cells}${total(value)}</sheetData>${after}`);
  const sift =
    '<autoFilter ref="A1:A4"><filterColumn colId="0"><filters><filter val="5"/><filter val="7"/></filters></filterColumn></autoFilter>';
  const shown = (rail: Rail): unknown => [...rail.recalculated()].map(({ ref, value }) => [ref, value.v]);
  const sifted = madeRail({ A: sheet(12, sift) });
  assert.equal(said(sifted.rowsChange(0, 4, 4, { hidden: true })), 'done');
  assert.deepEqual(shown(sifted), [['B9', 5]]);
  const plain = madeRail({ A: sheet(18, '') });
  assert.equal(said(plain.rowsChange(0, 4, 4, { hidden: true })), 'done');
  assert.deepEqual(shown(plain), [], 'hidden by hand, it still counts');
});

test('an entry rule takes, refuses or asks, as Excel does', () => {
  const rules =
    '<dataValidations count="5">' +
    '<dataValidation type="whole" showErrorMessage="1" sqref="A1"><formula1>1</formula1><formula2>$H$1*2</formula2></dataValidation>' +
    '<dataValidation type="list" showErrorMessage="1" errorStyle="warning" errorTitle="Sure?" sqref="B1"><formula1>"a,a,b,c,d,e,f,g"</formula1></dataValidation>' +
    '<dataValidation type="list" allowBlank="1" showErrorMessage="1" sqref="C1"><formula1>$H$1:$H$2</formula1></dataValidation>' +
    '<dataValidation type="custom" showErrorMessage="1" error="Must be even" sqref="D1:D9"><formula1>MOD(D1,2)=0</formula1></dataValidation>' +
    '<dataValidation type="textLength" operator="lessThanOrEqual" showErrorMessage="1" sqref="E1"><formula1>4</formula1></dataValidation>' +
    '</dataValidations>';
  const rail = madeRail({ A: { A1: 1, H1: 5, H2: 'Apple' } }, { after: { A: rules } });
  for (const [ref, input, answer] of [
    ['A1', '11', 'A1 only takes whole numbers between 1 and 10.'],
    ['A1', '10', 'done'],
    ['A1', '', 'A1 may not be left empty.'],
    ['A1', '=H1+5', 'done'],
    ['A1', '=H1+6', 'A1 only takes whole numbers between 1 and 10.'],
    ['A1', '="x"', 'A1 only takes whole numbers between 1 and 10.'],
    ['B1', '=LOWER("G")', 'done'],
    ['C1', '="pe"&"ar"', 'C1 takes only an entry from its list: 5, Apple.'],
    ['C1', '=H2', 'done'],
    ['D6', '=H1+1', 'done'],
    ['B1', 'z', 'B1 takes an entry from its list: a, b, c, d, e, f, ….'],
    ['C1', 'APPLE', 'done'],
    ['C1', 'pear', 'C1 takes only an entry from its list: 5, Apple.'],
    ['D5', '3', 'D5: Must be even'],
    ['D5', '4', 'done'],
    ['E1', 'hello', 'E1 only takes text whose length is at most 4.'],
  ] as const) {
    assert.equal(said(typeInto(rail, ref, input)), answer, `${ref} ${input}`);
  }
  typeInto(rail, 'H1', '50');
  assert.equal(said(typeInto(rail, 'A1', '99')), 'done', 'the bound is worked out as the workbook now stands');
  const asked = typeInto(rail, 'B1', 'z');
  assert.ok(!asked.ok);
  assert.deepEqual([asked.ask, asked.title], ['warning', 'Sure?']);
  assert.ok(rail.type(0, 1, 2, 'z', { keepList: true }).ok);
});

test('the view is kept as the file would say it', () => {
  const sheet =
    '<worksheet xmlns="m"><sheetViews><sheetView workbookViewId="0"/></sheetViews><sheetData/><pageMargins/></worksheet>';
  const rail = madeRail({ A: sheet }, { options: { printer: { paperSize: 9, orientation: 'portrait' } } });
  const view = (): string => /<sheetView .*?>/.exec(rail.parts().get(SHEET)?.text() ?? '')?.[0] ?? 'as opened';
  assert.equal(said(rail.viewChange(0, 'zoom', 75)), 'done');
  assert.equal(view(), '<sheetView zoomScale="75" zoomScaleNormal="75" workbookViewId="0"/>');
  assert.equal(said(rail.viewChange(0, 'zoom', 75.5)), 'Excel zooms from 10% to 400%, in whole numbers.');
  assert.equal(said(rail.viewChange(0, 'zoom', 100)), 'nothing');
  assert.equal(view(), 'as opened');
  rail.viewChange(0, 'mode', 'pageBreakPreview');
  assert.equal(view(), '<sheetView view="pageBreakPreview" zoomScale="60" zoomScaleNormal="100" workbookViewId="0"/>');
  assert.match(rail.parts().get(SHEET)!.text(), /<pageMargins\/><pageSetup paperSize="9" orientation="portrait"\/>/);
  rail.viewChange(0, 'mapZoom', 80);
  rail.viewChange(0, 'mode', 'normal');
  assert.match(view(), /zoomScaleNormal="100" zoomScaleSheetLayoutView="80"/, 'kept for the next time');
  assertSound(rail);
  assert.equal(said(rail.viewChange(0, 'colour', 1)), "That is not part of a sheet's view.");
  assert.equal(rail.viewPlaced(0, { active: null, sqref: null, main: null }), false);
});

test('worked out by hand, and as one goes again', () => {
  const rail = madeRail({ A: { A1: 1 } });
  rail.setCalcMode(true);
  assert.deepEqual([rail.calcModeNow(), rail.list().some(({ kind }) => kind === 'calcmode')], ['manual', true]);
  assert.match(rail.parts().get('xl/workbook.xml')!.text(), /<calcPr calcMode="manual"/);
  assert.equal(said(rail.setCalcMode(false)), 'done');
  assert.equal(rail.parts().size, 0);
  rail.undo(rail.list()[0]!.id);
  assert.equal(rail.calcModeNow(), 'manual');
});
