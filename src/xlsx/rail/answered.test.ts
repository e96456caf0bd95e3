import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bookBytes } from '../../../test/package.ts';
import { madeRail, said, typeInto } from '../../../test/rail.ts';
import { corpusTest } from '../../../test/shared.ts';
import type { Calculator } from '../calc/index.ts';
import { sameAnswer, show } from '../calc/stored.ts';
import type { CalcFormula } from '../calc/types.ts';
import { BLANK } from '../formula/values.ts';
import { encodePart, partText } from '../read/parts.ts';
import type { OpenedBook } from '../read/types.ts';
import { openWorkbook } from '../read/workbook.ts';
import { answered, leavesAnswers } from './answered.ts';
import { calculator } from './frame.ts';
import { openRail } from './index.ts';

test('a file leaves its answers where Excel would work them out as it opens it', () => {
  const cases: readonly (readonly [calcPr: string, program: string | null, leaves: boolean])[] = [
    ['', null, true],
    ['<calcPr/>', 'Microsoft Excel', true],
    ['<calcPr calcId="191029"/>', null, false],
    ['<calcPr calcId="1"/>', 'Microsoft Macintosh Excel', false],
    ['<calcPr calcId="191029"/>', 'Microsoft Excel Online', false],
    ['<calcPr calcId="191029"/>', 'Quorvel Calvora', false],
    ['<calcPr calcId="191029"/>', 'A report service', true],
    ['<calcPr calcId="191029" fullCalcOnLoad="true"/>', 'Microsoft Excel', true],
    ['<calcPr calcId="191029" fullCalcOnLoad="0" calcCompleted="1"/>', 'Microsoft Excel', false],
    ['<calcPr calcId="191029" calcCompleted="0"/>', 'Microsoft Excel', true],
    // Excel would round its figures on the way.
    ['<calcPr fullPrecision="0"/>', null, false],
  ];
  for (const [calcPr, program, leaves] of cases) {
    const app = `<Properties><Application>${program}</Application></Properties>`;
    const parts = program === null ? undefined : { 'docProps/app.xml': app };
    const book = openWorkbook(
      bookBytes({ sheets: { One: '<worksheet><sheetData/></worksheet>' }, names: calcPr, ...(parts && { parts }) }),
    );
    assert.ok(book.ok);
    assert.equal(leavesAnswers(book), leaves, `${calcPr} by ${program}`);
  }
});

test('so does one of Excel’s own that a script filled in, where a formula lacks its answer', () => {
  const cells: readonly (readonly [cells: string, leaves: boolean])[] = [
    ['<c r="A1"><f>1+1</f><v>2</v></c>', false],
    ['<c r="A1"><f>1+1</f><v>2</v></c><c r="B1"><f>A1*2</f></c>', true],
    ['<c r="A1"><f>1+1</f><v></v></c>', true],
    ['<c r="A1" s="0"><f>1+1</f><v/></c>', true],
    ['<c r="A1" t="str"><f>""&amp;""</f><v></v></c><c r="B1" t="str"><f>A1</f><v/></c>', false],
    ['<x:c xmlns:x="http://schemas.openxmlformats.org/spreadsheetml/2006/main" r="A1"><x:f>1+1</x:f></x:c>', true],
  ];
  for (const [each, leaves] of cells) {
    const sheet = `<worksheet xmlns:xm="xm"><sheetData><row r="1">${each}</row></sheetData><xm:f>A1</xm:f></worksheet>`;
    const book = openWorkbook(bookBytes({ sheets: { One: sheet }, names: '<calcPr calcId="191029"/>' }));
    assert.ok(book.ok);
    assert.equal(leavesAnswers(book), leaves, each);
  }
});

test('so does one whose answers were rounded to fifteen digits, whoever it says it is by', () => {
  const of = (...answers: readonly string[]) => {
    const cells = answers.map(
      (answer, at) => `<row r="${at + 1}"><c r="A${at + 1}"><f>1+1</f><v>${answer}</v></c></row>`,
    );
    const sheet = `<worksheet><sheetData>${cells.join('')}</sheetData></worksheet>`;
    const parts = { 'docProps/app.xml': '<Properties><Application>Microsoft Excel</Application></Properties>' };
    const book = openWorkbook(bookBytes({ sheets: { One: sheet }, names: '<calcPr calcId="191029"/>', parts }));
    return book.ok && leavesAnswers(book);
  };
  const short = ['1167.39477439065', '0.333333333333333', '-12.3456789012345'];
  assert.equal(of(...short, '5', '2.5'), true);
  assert.equal(of(...short.slice(1)), false);
  assert.equal(of(...short, '0.33333333333333331'), false);
  assert.equal(of('123456789012345', '223456789012345', '323456789012345', '0.1'), false);
});

test('what cannot be worked out goes with its cell when rows are put in, and loses its answer there', () => {
  const left = [
    { sheet: 0, row: 2, col: 1, why: 'uses PMT' },
    { sheet: 0, row: 3, col: 1, why: 'reads One!A2' },
  ] as const;
  const cells = { A1: 12, A2: ['PMT(0.01,A1,100)', -8], A3: ['A2*2', -16], A4: ['A1+1', 13] } as const;
  const rail = madeRail({ One: cells }, { options: { left } });
  const why = () => [...rail.leftNow()];
  assert.deepEqual(why(), [
    ['0:2:1', 'uses PMT'],
    ['0:3:1', 'reads One!A2'],
  ]);
  assert.ok(rail.shiftLines(0, { axis: 'row', at: 1, count: 2, insert: true }).ok);
  assert.deepEqual(why(), [
    ['0:4:1', 'uses PMT'],
    ['0:5:1', 'reads One!A2'],
  ]);
  // It reads an answer that nobody here worked out.
  assert.equal(said(typeInto(rail, 'B1', '=A5+1')), 'done');
  assert.equal(rail.typedAnswers().get('0:1:2')?.kind, 'blank');
  assert.equal(said(typeInto(rail, 'A3', '24')), 'done');
  const text = rail.parts().get('xl/worksheets/sheet1.xml')!.text();
  assert.match(text, /<f>PMT\(0.01,A3,100\)<\/f><\/c>.*<f>A4\*2<\/f><\/c>.*<f>A3\+1<\/f><v>25<\/v>/);
  assert.equal(said(typeInto(rail, 'A4', '10')), 'done');
  assert.deepEqual([...why(), rail.typedAnswers().get('0:1:2')?.v], [21]);
});

/** A workbook without any answer, and without the number by which it says that Excel worked it out. */
function unanswered(book: OpenedBook): OpenedBook {
  const texts = new Map<string, string>();
  for (const { part, type } of book.sheets) {
    if (part === null || type !== 'worksheet') continue;
    // What follows a what-if table's formula is part of it.
    const text = partText(book.pkg, part);
    texts.set(
      part,
      text.replace(/(<f(?![^>]*t="dataTable")(?:>[^<]*<\/f>|[^>]*\/>|[^>]*>[^<]*<\/f>))<v>[^<]*<\/v>/g, '$1'),
    );
  }
  const { workbookPart, pkg } = book;
  texts.set(workbookPart, partText(pkg, workbookPart).replace(/ calcId="\d+"/, ''));
  const read = (name: string): Uint8Array => (texts.has(name) ? encodePart(texts.get(name)!) : pkg.read(name));
  return { ...book, pkg: { has: name => pkg.has(name), names: () => pkg.names(), read } };
}

corpusTest('workbooks whose answers were taken out come to those that Excel had stored', files => {
  const every = Number(process.env['CALVORA_EVERY'] ?? 24);
  let compared = 0;
  for (const { name, read } of files.filter((_, at) => at % every === 0)) {
    const book = openWorkbook(read());
    if (!book.ok || leavesAnswers(book)) continue;
    const options = { today: { y: 2026, m: 3, d: 14 }, typing: { order: 'mdy' } } as const;
    const filed = calculator(openRail(book, options).state);
    const bare = unanswered(book);
    assert.ok(leavesAnswers(bare), name);
    const steps = answered(openRail(bare, options).state);
    let step = steps.next();
    while (step.done !== true) step = steps.next();
    for (const { sheet, row, col, value } of step.value?.answers ?? []) {
      const formula = filed.formulaAt(sheet, row, col);
      const stored = filed.sheetOf(sheet)?.values.at(row, col) ?? BLANK;
      if (formula === null || sameAnswer(value, stored)) {
        compared++;
        continue;
      }
      // Another day has other answers, and some are none of this program's either way.
      const ofToday = [formula, ...precedents(filed, formula)].some(one => filed.functionsOf(one).has('TODAY'));
      assert.ok(
        ofToday || filed.selfCheck(formula) !== null,
        `${name} ${formula.ref}: ${show(value)}, not ${show(stored)}`,
      );
    }
  }
  assert.ok(compared > 100);
});

/** The formulas that one reads, and those that they read. */
function precedents(calc: Calculator, formula: CalcFormula): readonly CalcFormula[] {
  const found = new Set<CalcFormula>([formula]);
  for (const one of found) {
    for (const { sheet, ...area } of calc.readsOf(one))
      calc.sheetOf(sheet)?.formulas.each(area, (_r, _c, read) => void found.add(read));
  }
  return [...found];
}
