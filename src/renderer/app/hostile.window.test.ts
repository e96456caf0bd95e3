/** Workbooks made to do harm, each opened, its first cell chosen, a value typed into it, and saved: the window goes on. */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { bookBytes } from '../../../test/package.ts';
import { startAtWork } from '../../../test/program.ts';
import { openWorkbook, textOf } from '../../xlsx/read/workbook.ts';

const { hands, documents, open, leave } = await startAtWork();
after(leave);

const times = (count: number, markup: (i: number) => string): string =>
  Array.from({ length: count }, (_, i) => markup(i)).join('');

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const sheet = (cells: string, after = '', before = ''): string =>
  `<worksheet xmlns="${MAIN}"><sheetFormatPr defaultRowHeight="15"/>${before}<sheetData>${cells}</sheetData>${after}</worksheet>`;

const A1 = '<c r="A1"><v>1</v></c>';
/** An array formula in B1 that reads A1. */
const reading = (formula: string): string =>
  sheet(`<row r="1">${A1}<c r="B1"><f t="array" ref="B1">${formula}</f><v>1</v></c></row>`);

const SCALE =
  '<colorScale><cfvo type="min"/><cfvo type="max"/><color rgb="FFFF0000"/><color rgb="FF00FF00"/></colorScale>';

const EVERYWHERE = 'A1:XFD1048576';

/** What is said when the value is refused; null where it is taken and saved. */
const BOOKS: readonly (readonly [name: string, sheet: string, refusal: RegExp | null])[] = [
  [
    'letters',
    reading('A1+SUM(LEN(_xlfn.MAKEARRAY(1024,1024,_xlfn.LAMBDA(_xlpm.r,_xlpm.c,REPT("x",32767)))))'),
    /B1 uses more (steps|room) than this app/,
  ],
  [
    'text',
    sheet(
      `<row r="1"><c r="A1" t="inlineStr"><is><t>${times(1_000_000, i => `${(i * 7919) % 99_991} `)}</t></is></c></row>`,
    ),
    /^A1 holds [\d,]+ letters, and a cell takes 32,767 at most\./,
  ],
  ['cells', reading('A1+SUM((D1:D1048576=TRANSPOSE(E1:E1048576))*1)'), /B1 uses more steps than this app/],
  [
    'scales',
    sheet(
      `<row r="1">${A1}</row>`,
      times(
        10_000,
        i =>
          `<conditionalFormatting sqref="${EVERYWHERE}"><cfRule type="colorScale" priority="${i + 1}">${SCALE}</cfRule></conditionalFormatting>`,
      ),
    ),
    null,
  ],
  [
    'columns',
    sheet(
      `<row r="1">${A1}</row>`,
      '',
      `<cols>${times(20_000, i => `<col min="1" max="16384" width="${9 + (i % 5)}" customWidth="1"/>`)}</cols>`,
    ),
    null,
  ],
  [
    'joined',
    sheet(
      `<row r="1">${A1}</row>`,
      `<mergeCells>${times(20_000, () => '<mergeCell ref="C3:XFD1048576"/>')}</mergeCells>`,
    ),
    null,
  ],
  [
    'entries',
    sheet(
      `<row r="1">${A1}</row>`,
      `<dataValidations>${times(10_000, () => `<dataValidation type="whole" sqref="${EVERYWHERE}"><formula1>1</formula1><formula2>9</formula2></dataValidation>`)}</dataValidations>`,
    ),
    null,
  ],
];

for (const [name, markup, refusal] of BOOKS) {
  test(`a workbook made to do harm by its ${name}`, async () => {
    const file = `${name}.xlsx`;
    // Excel worked it out, so that a formula is held to what it stored.
    await open(file, bookBytes({ sheets: { Sheet1: markup }, names: '<calcPr calcId="191029"/>' }));
    await hands.pressCell(1, 1);
    await hands.until('__calvora.check');
    await hands.write('7');
    await hands.keys('Enter');
    if (refusal !== null) {
      await hands.until(`!document.getElementById('edit-note').hidden`);
      assert.match((await hands.shown('edit-note-text')) ?? '', refusal);
      await hands.keys('Escape');
      return;
    }
    await hands.until('__calvora.dirty');
    await hands.key('s', { ctrl: true });
    await hands.until('!__calvora.dirty');
    const book = openWorkbook(readFileSync(join(documents, file)));
    assert.ok(book.ok);
    assert.match(textOf(book.pkg.read('xl/worksheets/sheet1.xml')), /<c r="A1"[^>]*><v>7<\/v>/);
  });
}
