/*
 * Checks how a cell's markup is read as a value, when two values count as the same, and how a
 * value is written out in a refusal. The first and last tests go through a whole calculator from
 * madeCalc, so they cover the model's reading as well. The two between call sameValue and show
 * directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cell, madeCalc } from '../../../test/calculator.ts';
import { BLANK, err } from '../formula/values.ts';
import { sameValue, show } from './stored.ts';
import type { StoredValue } from './types.ts';

test('a cell holds what the file keeps there, and a damaged number is never taken for another', () => {
  const strings = ['first', 'second'];
  // Covers the three answers errorValue tells apart: an object replaces the error written in the
  // cell, null refuses the cell, and undefined keeps the written error, as vm 9 does.
  const richOf = (vm: number) =>
    vm === 1 ? ({ err: '#SPILL!', sub: 1, rows: 1, cols: 0 } as const) : vm === 2 ? null : undefined;
  // Each markup goes on inside the opening tag, so a cell without a type starts by closing it. A
  // null value means that reading must throw. Number would take 0x10 as 16, so only the decimal
  // pattern stops it. The date gives 43831 for the day plus 0.25 for six hours.
  const cells: readonly (readonly [markup: string, value: unknown])[] = [
    ['t="s"><v>1</v>', 'second'],
    ['t="s"><v>7</v>', BLANK],
    ['t="inlineStr"><is><r><t>a</t></r><r><t>b</t></r></is>', 'ab'],
    ['t="inlineStr">', ''],
    ['t="str"><f>A1</f><v>_x0001_</v>', '\u0001'],
    ['t="b"><v>true</v>', true],
    ['t="e"><v>#N/A</v>', err('#N/A')],
    ['t="e"><v/>', err('#N/A')],
    ['t="e" vm="1"><v>#VALUE!</v>', err('#SPILL!')],
    ['t="e" vm="9"><v>#VALUE!</v>', err('#VALUE!')],
    ['><v>1.5E-3</v>', 0.0015],
    ['><v/>', BLANK],
    ['><v>0x10</v>', null],
    ['><v>Infinity</v>', null],
    ['t="e" vm="2"><v>#VALUE!</v>', null],
    ['t="d"><v>2020-01-01T06:00:00</v>', 43831.25],
    ['t="d"><v>1/1/2020</v>', null],
  ];
  const sheet = Object.fromEntries(
    cells.map(([markup], i) => [`A${i + 1}`, { xml: `<c r="A${i + 1}" ${markup}</c>` }]),
  );
  const { model } = madeCalc({ S: sheet }, { calc: { strings: index => strings[index], richOf } });
  for (const [i, [markup, value]] of cells.entries()) {
    if (value === null) assert.throws(() => model.cell(0, i + 1, 1), { unsupported: true }, markup);
    else assert.deepEqual(model.cell(0, i + 1, 1), value, markup);
  }
});

test('values are the same only when they are the very same', () => {
  const cases: readonly (readonly [StoredValue, StoredValue, boolean])[] = [
    [0, -0, true],
    [0.1 + 0.2, 0.3, false],
    ['A', 'a', false],
    [1, true, false],
    [err('#N/A'), err('#N/A'), true],
    [err('#N/A'), err('#REF!'), false],
    [BLANK, 0, false],
    [BLANK, BLANK, true],
  ];
  for (const [a, b, same] of cases) assert.equal(sameValue(a, b), same, `${show(a)} and ${show(b)}`);
});

test('a refusal writes values so that they can be told apart', () => {
  // The cut comes before the quoting: 40 of the 45 letters stay, and neither the ellipsis nor the
  // quotes count towards the 40.
  assert.equal(show('x'.repeat(45)), `"${'x'.repeat(40)}…"`);
  assert.equal(show('say "no"'), '"say \\"no\\""');
  assert.deepEqual([0.1 + 0.2, 1e21, 1.5e-7, true, BLANK, err('#N/A')].map(show), [
    '0.30000000000000004',
    '1e+21',
    '1.5e-7',
    'TRUE',
    'empty',
    '#N/A',
  ]);
});

test('names, sheets and areas are found as a formula on that sheet finds them', () => {
  const calc = madeCalc(
    { First: { A1: 1, A3: 3, B2: ['=Rate', 5] }, Second: { B2: ['=Rate', 7] } },
    { names: { Rate: '5', 'Second!Rate': '7' } },
  );
  // Null means the result agrees with the stored one. Both sheets hold the same formula, so 5 here
  // and 7 on Second prove that a sheet's own name goes before the workbook's.
  assert.equal(calc.selfCheck(calc.formulaAt(0, 2, 2)!), null);
  assert.equal(calc.selfCheck(calc.formulaAt(1, 2, 2)!), null);
  assert.equal(calc.model.sheetIndex('SECOND'), 1);
  assert.equal(calc.model.sheetIndex('Third'), -1);
  const seen: string[] = [];
  // The area runs to the last row a sheet can have, yet only the filled cells are met, row by row.
  calc.model.each(0, { top: 1, left: 1, bottom: 1_048_576, right: 2 }, (row, col) => {
    seen.push(`${row}:${col}`);
  });
  assert.deepEqual(seen, ['1:1', '2:2', '3:1']);
  assert.deepEqual(calc.model.cell(0, cell('A2').row, 1), BLANK);
});
