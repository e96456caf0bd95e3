import assert from 'node:assert/strict';
import { test } from 'node:test';
import { calculatorOptions, cell, madeCalc, madeState } from '../../../test/calculator.ts';
import { spreadTest } from '../../../test/shared.ts';
import type { CalcModel, SheetArea } from '../formula/types.ts';
import { areaText, holds } from '../read/areas.ts';
import { openWorkbook } from '../read/workbook.ts';
import { compute, structuralProblem } from './check.ts';
import { stateOver } from './index.ts';
import { fileFormulas, readersIn, readersOf, readersOfAll, readsOf, runsOf } from './readers.ts';
import { refusalOf } from './state.ts';

const WHOLE = 'A1:XFD1048576';
const EVERY = `0!${WHOLE} 1!${WHOLE}`;

const written = (areas: readonly SheetArea[]): string => areas.map(area => `${area.sheet}!${areaText(area)}`).join(' ');

test('what a formula reads is enough, and no more than it must be', () => {
  const cases: readonly (readonly [formula: string, reads: string])[] = [
    ['A1*2+$B$2', '0!A1 0!B2'],
    ['B1+A1*B1+$B$1*B1', '0!B1 0!A1 0!B1'],
    ['SUM(Other!A:A,3:4)', '1!A1:A1048576 0!A3:XFD4'],
    ['SUM(A1:INDEX(C1:C10,5))', '0!A1:C10 0!A1 0!C1:C10'],
    // What else the formula reads has no part in its range.
    ['E1+SUM(INDEX(C1:C10,1):C5)', '0!E1 0!C1:C10 0!C1:C10 0!C5'],
    ['SUM(Main:Other!B2)', '0!B2 1!B2'],
    ['OFFSET(Other!A1,1,1)', `1!${WHOLE} 1!A1`],
    ['OFFSET(Fixed,1,1)', `${EVERY} 1!A1:A3`],
    ['OFFSET(Sales[Amount],-1,0)', `0!${WHOLE} 0!F2:F4`],
    // The base may be the cell or the name: either sheet may be read.
    ['OFFSET(IF(A1,B1,Fixed),1,1)', `${EVERY} 0!A1 0!B1 1!A1:A3`],
    ['INDIRECT(A1)', `${EVERY} 0!A1`],
    ['Missing!A1', EVERY],
    ['A1+', EVERY],
    ['Fixed*2', '1!A1:A3'],
    ['Nowhere*2', ''],
    // A name whose cells move with its place of use may mean any cell of its own sheet or of the sheet it names.
    ['Moving', `0!${WHOLE} 1!${WHOLE}`],
    ['Circle', '0!B1'],
    ['SUM(Sales[Amount])', '0!F2:F4'],
    ['SUM(Sales)', '0!E1:F4'],
    ['SUM(NoTable[Amount])', ''],
    ['[1]Book!A1', ''],
    // The cells added are as many as those tested, whatever the third argument names.
    ['SUMIF(A1:A10,">5",C3)', '0!C3:C12 0!A1:A10 0!C3'],
    ['AVERAGEIF(A1:B2,1,INDEX(C1:C9,4))', '0!C1:D10 0!A1:B2 0!C1:C9'],
    ['LET(_xlpm.r,A1:A9,_xlpm.s,C1,SUMIF(_xlpm.r,1,_xlpm.s))', '0!A1:A9 0!C1 0!C1:C9'],
    // A block whose place and size the text tells is no more than that: no cell beside it closes a loop.
    ['SUMIF(INDEX(A1:C9,,1),1,INDEX(A1:C9,,3))', '0!C1:C9 0!A1:C9 0!A1:C9'],
    ['LET(_xlpm.t,A1:C9,SUMIF(INDEX(_xlpm.t,,1),1,INDEX(_xlpm.t,,2)))', '0!A1:C9 0!B1:B9'],
    ['Twice(4)', '1!B7'],
  ];
  const sheet = Object.fromEntries(cases.map(([text], i) => [`K${i + 1}`, [text, 0] as const]));
  const calc = madeCalc(
    { Main: sheet, Other: { A1: 1 } },
    {
      names: {
        Fixed: 'Other!$A$1:$A$3',
        Moving: 'Other!A1',
        Circle: 'Circle+Main!$B$1',
        Twice: '_xlfn.LAMBDA(_xlpm.x,_xlpm.x*Other!$B$7)',
      },
      tables: { Main: { name: 'Sales', ref: 'E1:F4', columns: ['Item', 'Amount'] } },
    },
  );
  for (const [i, [text, reads]] of cases.entries()) {
    assert.equal(written(calc.readsOf(calc.formulaAt(0, i + 1, 11)!)), reads, text);
  }
});

test('names that lead to each other or to themselves read all that any of them names', () => {
  const call = (name: string): string => `${name}(_xlpm.x-1)`;
  const lambda = (first: string, then: string): string => `_xlfn.LAMBDA(_xlpm.x,IF(_xlpm.x=0,Main!${first},${then}))`;
  const calc = madeCalc(
    { Main: { K1: ['Ping(3)', 0], K2: ['Pong(3)', 0], K3: ['SUM(Found(2))', 0] } },
    {
      names: {
        Ping: lambda('$A$1', call('Pong')),
        Pong: lambda('$B$1', call('Ping')),
        // The cells tested are what it answers itself.
        Found: lambda('$C$1:$C$3', `SUMIF(${call('Found')},1,Main!$D$1)`),
      },
    },
  );
  const readersOf = (ref: string) => calc.readersOf(0, cell(ref).row, cell(ref).col).map(formula => formula.ref);
  assert.deepEqual(
    [readersOf('A1'), readersOf('B1')],
    [
      ['K1', 'K2'],
      ['K1', 'K2'],
    ],
  );
  assert.deepEqual([readersOf('C3'), readersOf('D1'), readersOf('D3')], [['K3'], ['K3'], ['K3']]);
});

test('who asks only where cells stand, or how many they are, is no reader of theirs', () => {
  const sizes = 'ROW(A1)+ROWS(A$1:A3)+COLUMNS(Sales)+ROW(Sales[#This Row])';
  const calc = madeCalc(
    {
      Main: { C1: [sizes, 7], C2: ['ROWS(A$1:A3)*A2', 0], C3: ['SUM(ROW(INDEX(A1:A3,1)))', 1], G3: ['ROWS(Sales)', 3] },
    },
    { tables: { Main: { name: 'Sales', ref: 'F1:G4', columns: ['Item', 'Amount'] } } },
  );
  const readers = (ref: string) => calc.readersOf(0, cell(ref).row, cell(ref).col).map(formula => formula.ref);
  assert.deepEqual([readers('A1'), readers('A2'), readers('G3')], [['C3'], ['C2', 'C3'], []]);
  // Rows that are put in ask what a formula names.
  assert.match(written(calc.readsOf(calc.formulaAt(0, 1, 3)!)), /^0!A1 0!A1:A3 /);
});

test('names by the thousand that each stand for the next are followed as far as it matters', () => {
  const names = Object.fromEntries(
    Array.from({ length: 5000 }, (_, at) => [`Step_${at}`, at === 0 ? 'Main!$A$1' : `Step_${at - 1}`]),
  );
  const calc = madeCalc({ Main: { B1: ['Step_50', 0], B2: ['Step_4999', 0] } }, { names });
  const readersOf = (row: number) => calc.readersOf(0, row, 1).map(formula => formula.ref);
  assert.deepEqual([readersOf(1), readersOf(9)], [['B1', 'B2'], ['B2']]);
  assert.equal(calc.namesReached(calc.formulaAt(0, 2, 2)!).size, 5000);
});

test('a copy of a shared formula reads the cells as far away as it stands', () => {
  const copy = (ref: string, markup: string) => ({ xml: `<c r="${ref}">${markup}<v>0</v></c>` });
  const calc = madeCalc({
    Main: {
      B2: copy('B2', '<f t="shared" ref="B2:B5" si="0">A2+$A$1+SUM(D:D)</f>'),
      B5: copy('B5', '<f t="shared" si="0"/>'),
      C9: copy('C9', '<f t="shared" si="7"/>'),
      C20: copy('C20', '<f t="shared" si="1">A1</f>'),
      C4: copy('C4', '<f t="shared" si="1"/>'),
    },
  });
  const reads = (ref: string) => {
    const { row, col } = cell(ref);
    return written(calc.readsOf(calc.formulaAt(0, row, col)!));
  };
  assert.equal(reads('B5'), '0!A5 0!A1 0!D1:D1048576');
  assert.equal(reads('C9'), `0!${WHOLE}`);
  // Moved wholly above the first row: #REF!, and no cell read.
  assert.deepEqual(
    calc.readersOf(0, 1, 1).map(formula => formula.ref),
    ['B2', 'B5', 'C20', 'C9'],
  );
});

test('formulas that say the same in every row are read once, and each reads the cells of its own', () => {
  const lookedUp = (row: number): string => `VLOOKUP(A${row},Other!$A$1:$B$9,2,FALSE)+Other!C${row}`;
  const total = (row: number): string => `SUM(A$1:A${row},A1)`;
  const rows = [1, 2, 3, 4, 5, 6];
  const sheet = Object.fromEntries(
    rows.map(row => [`K${row}`, [row % 3 === 0 ? total(row) : lookedUp(row), 0] as const]),
  );
  const calc = madeCalc({ Main: sheet, Other: { A1: 1 } });
  const formulas = rows.map(row => calc.formulaAt(0, row, 11)!);
  assert.equal(new Set(formulas.map(({ memo }) => memo.said)).size, 3, 'one look-up, and two totals that differ');
  assert.deepEqual(
    formulas.map(formula => written(calc.readsOf(formula))),
    rows.map(row => (row % 3 === 0 ? `0!A1:A${row} 0!A1` : `0!A${row} 1!A1:B9 1!C${row}`)),
  );
});

test('a spill of the file is read by its formula, so that a value typed into it reaches the formula', () => {
  const spill = '<f t="array" ref="A1:B3">D1:E3</f><v>1</v>';
  const calc = madeCalc({ Main: { A1: { xml: `<c r="A1" cm="1">${spill}</c>` } } }, { calc: { dynamicCm: 1 } });
  assert.equal(written(calc.readsOf(calc.formulaAt(0, 1, 1)!)), '0!D1:E3 0!B1 0!A2:B3');
  assert.deepEqual(
    calc.readersOf(0, 2, 2).map(formula => formula.ref),
    ['A1'],
  );
  assert.deepEqual(calc.readersOf(0, 1, 1), []);
});

test('readers come once each: narrow areas first, in the order of the sheets and their cells', () => {
  const state = madeState({
    Main: {
      A1: ['=SUM(D1:BP9)', 0], // 65 columns: wide
      A2: ['=SUM(D1:BO9)+D2', 0], // 64 columns
      A3: ['=D2+D2', 0],
      A4: ['=SUM(D:D)', 0],
    },
  });
  const refs = (row: number, col: number) => readersOf(state, 0, row, col).map(formula => formula.ref);
  assert.deepEqual(refs(2, 4), ['A2', 'A3', 'A4', 'A1']);
  assert.deepEqual(refs(2, 68), ['A1']);
  assert.deepEqual(refs(10, 4), ['A4']);
  // A block answers as its cells would, asked row by row.
  const block = readersIn(state, 0, { top: 1, left: 4, bottom: 3, right: 5 });
  assert.deepEqual(
    block.map(formula => formula.ref),
    ['A2', 'A4', 'A1', 'A3'],
  );
});

test('cells with others between them have the readers that each of them has, and who reads an area is told once', () => {
  const state = madeState({
    Main: {
      ...{ B1: ['=A1*2', 0], B2: ['=A1+A5', 0], B3: ['=SUM(A4:A6)', 0], B4: ['=SUM(A$1:A$9)', 0] },
      ...{ B5: ['=SUM(A$1:A$9)*2', 0], B6: ['=SUM(A1:BP9)', 0], B7: ['=SUM(A7:C7)', 0], B8: ['=A4', 0] },
    },
  });
  const cells = [1, 3, 5, 7].map(row => ({ sheet: 0, row, col: 1 }));
  const each = cells.flatMap(({ row, col }) => readersOf(state, 0, row, col));
  const all = [...readersOfAll(state, runsOf(cells))].map(({ ref }) => ref);
  assert.deepEqual([...new Set(all)], [...new Set(each.map(({ ref }) => ref))]);
  assert.deepEqual(all, ['B1', 'B2', 'B4', 'B5', 'B6', 'B2', 'B3', 'B7']);
});

test('a block that every row looks something up in is passed by once, also beside its last column', () => {
  const rows = 20_000;
  const cells: Record<string, readonly [string, number]> = {};
  for (let row = 1; row <= rows; row++) cells[`C${row}`] = [`=VLOOKUP(D${row},$A$1:$B$${rows},2,FALSE)`, 0];
  const state = madeState({ Main: cells });
  assert.equal(readersOf(state, 0, 7, 2).length, rows);
  const asked = (col: number): number => {
    const start = process.cpuUsage();
    for (let row = 1; row <= rows; row++) assert.equal(readersOf(state, 0, row, col).length, 0);
    return process.cpuUsage(start).user / 1000;
  };
  const far = asked(20);
  const beside = asked(3);
  assert.ok(beside < 10 * far + 100, `${beside} ms beside the block, ${far} ms far from it`);
});

/** The cells and areas that were really read while the work was done. */
function watched(model: CalcModel, work: () => void): readonly SheetArea[] {
  const read: SheetArea[] = [];
  const { cell: one, each } = model;
  model.cell = (sheet, row, col) => {
    read.push({ sheet, top: row, left: col, bottom: row, right: col });
    return one(sheet, row, col);
  };
  model.each = (sheet, area, visit) => {
    read.push({ ...area, sheet });
    return each(sheet, area, visit);
  };
  try {
    work();
  } catch (error) {
    if (refusalOf(error) === null) throw error;
  } finally {
    Object.assign(model, { cell: one, each });
  }
  return read;
}

const within = (inner: SheetArea, outer: SheetArea): boolean =>
  inner.sheet === outer.sheet && holds(outer, inner.top, inner.left) && holds(outer, inner.bottom, inner.right);

spreadTest('no formula of a real workbook reads a cell it is not known to read, nor is any reader missed', files => {
  let formulasRead = 0;
  for (const file of files) {
    const book = openWorkbook(file.read());
    if (!book.ok) continue;
    const state = stateOver(book, calculatorOptions(book));
    const formulas = fileFormulas(state);
    // Of a long run of alike formulas a few hundred tell as much as all.
    const step = Math.ceil(formulas.length / 500);
    for (let at = 0; at < formulas.length; at += step) {
      const formula = formulas[at]!;
      if (formula.t === 'dataTable' || structuralProblem(state, formula) !== null) continue;
      const reads = readsOf(state, formula);
      const read = watched(state.model, () => compute(state, formula));
      formulasRead++;
      const missed = read.find(area => !reads.some(known => within(area, known)));
      assert.equal(missed, undefined, `${file.name} ${formula.key} =${(formula.master ?? formula).text}`);
      if (at % (step * 50) !== 0 || reads.length === 0) continue;
      // The slow, obvious search: every formula of the workbook asked whether it reads the cell.
      const { sheet, top, left } = reads[at % reads.length]!;
      const slowly = formulas.filter(each =>
        readsOf(state, each).some(area => area.sheet === sheet && holds(area, top, left)),
      );
      assert.deepEqual(
        new Set(readersOf(state, sheet, top, left)),
        new Set(slowly),
        `${file.name} ${sheet}:${top}:${left}`,
      );
    }
  }
  assert.ok(formulasRead > files.length * 56, `${formulasRead} formulas of ${files.length} workbooks`);
});
