import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cell, madeCalc } from '../../../test/calculator.ts';
import type { RecalcAnswer } from './types.ts';
import { areaRef, barText } from './whatif.ts';

const body = (ref: string, attrs: string, value: number) => ({
  xml: `<c r="${ref}"><f t="dataTable" ${attrs}/><v>${value}</v></c>`,
});

const told = (answer: RecalcAnswer): string =>
  answer.ok ? answer.results.map(({ ref, value }) => `${ref}=${value}`).join(' ') : answer.why;

test('each cell of a table is what the formula at its edge comes to with that figure', () => {
  // The price times the count; the table tries two prices down a column and reads the answer above.
  const down = madeCalc({
    S: {
      B1: 10,
      B2: 3,
      D2: ['=B1*B2', 30],
      C3: 1,
      C4: 2,
      D3: body('D3', 'ref="D3:D4" dt2D="0" dtr="0" r1="B1"', 3),
      D4: 6,
      F1: ['=SUM(D3:D4)', 9],
    },
  });
  assert.equal(down.selfCheck(down.whatIfAt(0, 4, 4)!), null);
  assert.equal(told(down.recalculate([{ ...cell('B2'), value: 5 }])), 'D2=50 D3=5 D4=10 F1=15');
  assert.equal(told(down.recalculate([{ ...cell('C4'), value: 7 }])), 'D4=21 F1=24');

  const both = madeCalc({
    S: {
      B1: 10,
      B2: 3,
      C4: ['=B1-B2', 7],
      D4: 100,
      E4: 200,
      C5: 1,
      D5: body('D5', 'ref="D5:E5" dt2D="1" dtr="1" r1="B1" r2="B2"', 99),
      E5: 199,
    },
  });
  assert.equal(told(both.recalculate([{ ...cell('C5'), value: 2 }])), 'D5=98 E5=198');
});

test('a table that cannot be worked out, or does not hold its answers, says why', () => {
  const problem = (attrs: string, value = 3, ref = 'D3') => {
    const calc = madeCalc({ S: { B1: 10, B2: 3, D2: ['=B1*B2', 30], C3: 1, [ref]: body(ref, attrs, value) } });
    return calc.selfCheck(calc.formulaAt(0, cell(ref).row, cell(ref).col)!);
  };
  const part = 'is part of a what-if data table';
  assert.equal(problem('ref="D3" r1="B1"'), null);
  assert.equal(problem('ref="D3" r1="B1"', 4), 'comes to 3 at D3 here, but the file says 4');
  assert.equal(
    problem('ref="D3:E3" r1="B1"'),
    'has no stored result at E3 to check against (the file was saved without calculating it)',
  );
  assert.equal(problem('ref="D3"'), `${part} with no input cell`);
  assert.equal(problem('ref="D3" r1="B1" del1="1"'), `${part} whose input cell was deleted`);
  assert.equal(problem('r1="B1"'), `${part} this app cannot read`);
  assert.equal(problem('ref="A3:B4" r1="B1"', 1, 'A3'), `${part} with no figures or formulas beside it`);
  assert.equal(
    problem('ref="D3:D4003" r1="B1"'),
    `${part} of 4,001 cells, and this app works out tables of up to 4,000`,
  );
});

test('a table made here is worked out beside everything typed, and may not read itself', () => {
  const calc = madeCalc({ S: { B1: 10, C3: 1, C4: 2, D2: ['=B1+B9', 10] } });
  const dt = { twoWay: false, row: false, r1: { row: 1, col: 2 }, r2: null, gone: false };
  const table = { ...cell('D3'), whatIf: { area: { top: 3, left: 4, bottom: 4, right: 4 }, dt } };
  assert.equal(told(calc.recalculate([table])), 'D3=1 D4=2');
  assert.equal(told(calc.recalculate([{ ...cell('B9'), value: 5 }, table])), 'D2=15 D3=6 D4=7');
  const own = { ...cell('D2'), formula: 'B1+SUM(D3:D4)' };
  assert.equal(told(calc.recalculate([own, table])), 'S!D2 is part of a loop of formulas that depend on each other');
  const bar = barText({ ...dt, r2: { row: 2, col: 2 }, twoWay: true });
  assert.deepEqual([barText(dt), bar, areaRef(table.whatIf.area)], ['=TABLE(,B1)', '=TABLE(B1,B2)', 'D3:D4']);
});
