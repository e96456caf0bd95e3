import assert from 'node:assert/strict';
import { test } from 'node:test';
import { madeRail, said, typeInto } from '../../../test/rail.ts';

test('a formula refuses changes of what it reads for as long as it stands', () => {
  const rail = madeRail({
    Data: { A1: 1, A2: 2, B1: ['=A1', 7], B2: ['=A2', 8], C1: ['=B1+1', 8] },
    Other: { A1: 1, B1: ['=INDIRECT("A1")', 1] },
  });
  const indirect =
    /^The formula in Other!B1 \(INDIRECT\) chooses the cells it reads while it calculates, so any cell in this workbook/;
  assert.match(said(typeInto(rail, 'A1', '5')), indirect);
  assert.equal(said(typeInto(rail, 'B1', '3', 1)), 'done');
  assert.equal(
    said(typeInto(rail, 'A1', '5')),
    'Data!B1 comes to 1 here, but the file says 7. It depends on A1, so A1 is left as it is.',
  );
  assert.equal(said(typeInto(rail, 'B1', '1')), 'done');
  assert.equal(said(typeInto(rail, 'A1', '5')), 'done');
  assert.match(said(typeInto(rail, 'A2', '5')), /^Data!B2 comes to 2 here, but the file says 8\./);
  assert.equal(said(typeInto(rail, 'B2', '')), 'done');
  assert.equal(said(typeInto(rail, 'A2', '5')), 'done');
  const over = rail.list().find(({ ref }) => ref === 'B1')!;
  assert.match(String(rail.undoProblem(over.id)), /So this change cannot be taken back here\.$/);
});

test('where each figure is rounded to what its cell shows, texts change and figures do not', () => {
  const names = '<calcPr calcId="191029" fullPrecision="0"/>';
  const rail = madeRail({ Data: { A1: 2.56, A2: 3, A3: 'net', B1: ['=A1*2', 5.12], B4: 'paid' } }, { names });
  const rounds = /^This workbook rounds each figure to what its cell shows \("Set precision as displayed"\)/;
  for (const [ref, input] of [
    ['A1', '2.556'],
    ['A2', '2.556'],
    ['A2', '=1/3'],
    ['C1', '=A3'],
  ] as const) {
    assert.match(said(typeInto(rail, ref, input)), rounds, input);
  }
  assert.equal(said(typeInto(rail, 'A3', 'gross')), 'done');
  const column = (col: number) => ({ top: 1, left: col, bottom: 3, right: col });
  const given = (col: number) => rail.format(0, column(col), 'numFmt', 2);
  const [figures, empty] = [given(1), given(4)];
  assert.match(figures.ok ? '' : figures.why, rounds);
  assert.ok(empty.ok && rail.format(0, column(1), 'bold', true).ok);
  const cleared = rail.clear(0, { top: 1, left: 1, bottom: 1, right: 1 });
  assert.match(cleared.ok ? '' : cleared.why, /^Data!B1 is rounded to what its cell shows .* It depends on A1/);
});

test('where a sheet takes texts in an older way, no formula is worked out that uses one as a number', () => {
  const cells =
    '<row r="1"><c r="A1" t="str"><v>5</v></c><c r="B1"><v>1</v></c><c r="C1"><f>B1*2</f><v>2</v></c></row>' +
    '<row r="2"><c r="B2"><v>1</v></c><c r="C2"><f>A1*B2</f><v>0</v></c></row>';
  const head = '<sheetPr transitionEvaluation="1"/>';
  const rail = madeRail({ Data: `<worksheet>${head}<sheetData>${cells}</sheetData></worksheet>` });
  assert.equal(said(typeInto(rail, 'B1', '3')), 'done');
  assert.match(
    said(typeInto(rail, 'B2', '3')),
    /^Data!C2 uses text as a number, which its sheet takes in an older way/,
  );
  assert.match(
    said(typeInto(rail, 'D1', '=A1+1')),
    /uses text as a number, which its sheet takes in an older way \("Transition formula evaluation"/,
  );
  assert.equal(said(typeInto(rail, 'D1', '=VALUE(A1)')), 'done');
});

test('a look is put on whatever a cell holds, and whoever reads it, but for CELL', () => {
  for (const [reader, refused] of [
    ['PMT(A1,2,3)', null],
    ['CELL("color",A1)', /^Data!B1 uses CELL/],
  ] as const) {
    const rail = madeRail({ Data: { A1: 1, B1: [reader, 7] } });
    assert.match(said(typeInto(rail, 'A1', '5')), /^Data!B1 uses/);
    const need = { ...rail.needOf(0, 1, 3), fill: 'FFF2CC' };
    const painted = rail.paste(0, 1, 1, [[{ need }]], { how: 'formats' });
    if (refused) assert.match(painted.ok ? '' : painted.why, refused);
    else assert.ok(painted.ok);
  }
  const rail = madeRail({ Data: { B2: { xml: '<c r="B2" vm="1"><v>0</v></c>' } } });
  const odd = rail.paste(0, 2, 2, [[{ need: rail.needOf(0, 1, 3) }]], { how: 'formats' });
  assert.match(odd.ok ? '' : odd.why, /^B2 holds something this app does not change yet/);
});

test('looks and rows are kept from change only by a formula that could tell', () => {
  const cell = { top: 1, left: 1, bottom: 1, right: 1 };
  for (const [formula, tells] of [
    ['MID(CELL("filename",A1),1,9)', false],
    ['CELL( "address" ,A1)', false],
    ['CELL("width",A1)', true],
    ['CELL(C1,A1)', true],
  ] as const) {
    const made = madeRail({ Data: { A1: 1, B1: [formula, 7] } }).format(0, cell, 'bold', true);
    assert.match(made.ok ? '' : made.why, tells ? /^A formula on "Data" uses CELL, which reads how cells look/ : /^$/);
  }
  for (const [reader, tells] of [
    ['A1*2', false],
    ['Shown*2', true],
  ] as const) {
    const names = '<definedNames><definedName name="Shown">SUBTOTAL(109,Data!$A$1:$A$3)</definedName></definedNames>';
    const rail = madeRail({ Data: { A1: 1, A2: 2, A3: 3, C1: [reader, 2] } }, { names });
    const hidden = rail.rowsChange(0, 2, 2, { hidden: true });
    assert.match(said(hidden), tells ? /^The formula in the name Shown uses SUBTOTAL/ : /^done$/);
  }
});
