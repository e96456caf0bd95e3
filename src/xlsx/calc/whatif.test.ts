/*
 * Holds what-if data tables to answers worked out by hand, on small sheets given as plain objects.
 * A table comes in either as the XML of a stored cell, which can be checked against the file, or
 * as something typed along with other changes. Answers are mostly flattened to one line of text,
 * so a single comparison covers cells, values and refusals. The later tests keep one calculator
 * through several calls, because what it holds from one call to the next must not show in the
 * answers, only in the steps they cost.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cell, madeCalc } from '../../../test/calculator.ts';
import { together } from '../formula/budget.ts';
import { bothCorners } from '../read/areas.ts';
import type { Calculator } from './index.ts';
import type { RecalcAnswer } from './types.ts';
import { barText } from './whatif.ts';

/**
 * Only the first cell of a table's body carries this element; `ref` spans the rest, which stand in
 * the sheet as plain values.
 */
const body = (ref: string, attrs: string, value: number) => ({
  xml: `<c r="${ref}"><f t="dataTable" ${attrs}/><v>${value}</v></c>`,
});

/**
 * Results are joined as they come, so a comparison with this text holds their order too.
 */
const told = (answer: RecalcAnswer): string =>
  answer.ok ? [...answer.results].map(({ ref, value }) => `${ref}=${value}`).join(' ') : answer.why;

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
  // Row 4, column 4 is D4, which has no formula element of its own: the table is found from any
  // cell of its body.
  assert.equal(down.selfCheck(down.whatIfAt(0, 4, 4)!), null);
  // D2 is 10*5, while the table puts 1 and 2 in place of the 10 and gets 5 and 10.
  assert.equal(told(down.recalculate([{ ...cell('B2'), value: 5 }])), 'D2=50 D3=5 D4=10 F1=15');
  // Only the second figure changed: D4 is 7*3 = 21, and D3 still comes to 3 and is not told.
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
  // The figures above go into B1 and the one beside into B2, so D5 is 100-2 and E5 is 200-2.
  // Swapped inputs would give negative answers.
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
  // D3 agrees with its stored 3, so the check goes on to E3, which has no value in the sheet.
  assert.equal(
    problem('ref="D3:E3" r1="B1"'),
    'has no stored result at E3 to check against (the file was saved without calculating it)',
  );
  assert.equal(problem('ref="D3"'), `${part} with no input cell`);
  assert.equal(problem('ref="D3" r1="B1" del1="1"'), `${part} whose input cell was deleted`);
  assert.equal(problem('r1="B1"'), `${part} this app cannot read`);
  assert.equal(problem('ref="A3:B4" r1="B1"', 1, 'A3'), `${part} with no figures or formulas beside it`);
  // Rows 3 to 4003 make 4,001 cells, one over the limit.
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
  // B9 is no input cell of the table, but what is typed there must count in each of its trials:
  // 1+5 and 2+5.
  assert.equal(told(calc.recalculate([{ ...cell('B9'), value: 5 }, table])), 'D2=15 D3=6 D4=7');
  // The table reads D2 at its edge, so a D2 that sums the table's body closes a loop.
  const own = { ...cell('D2'), formula: 'B1+SUM(D3:D4)' };
  assert.equal(told(calc.recalculate([own, table])), 'S!D2 is part of a loop of formulas that depend on each other');
  const bar = barText({ ...dt, r2: { row: 2, col: 2 }, twoWay: true });
  assert.deepEqual([barText(dt), bar, bothCorners(table.whatIf.area)], ['=TABLE(,B1)', '=TABLE(B1,B2)', 'D3:D4']);
});

test('a table that stands through other changes says what one worked out anew would', () => {
  // While B1 is above 0, B3 shows in no formula but counts in the table's first row.
  const sheet = {
    B1: 1,
    B2: 20,
    B3: 30,
    C1: 4,
    C2: ['=IF(B1>0,B2,B3)', 20],
    D2: ['=C2+C1', 24],
    C3: -1,
    C4: 1,
    F1: ['=B1*2', 2],
  } as const;
  const dt = { twoWay: false, row: false, r1: { row: 1, col: 2 }, r2: null };
  const table = { ...cell('D3'), whatIf: { area: { top: 3, left: 4, bottom: 4, right: 4 }, dt } };
  // The steps run in this order on one calculator, and each gives all that is typed, not what is
  // added. In the first, D3 puts -1 into B1, so C2 takes B3 and D2 comes to 30+4 = 34; D4 puts in
  // 1 and gets 20+4 = 24.
  const steps: readonly (readonly [typed: Parameters<Calculator['recalculate']>[0], comesTo: string])[] = [
    [[], 'D3=34 D4=24'],
    [[{ ...cell('H1'), value: 'words' }], 'D3=34 D4=24'],
    [[{ ...cell('B3'), value: 50 }], 'D3=54 D4=24'],
    // The file's own again.
    [[], 'D3=34 D4=24'],
    // C1 comes to read the input cell too, with the same answer as things stand.
    [[{ ...cell('C1'), formula: 'B1+3' }], 'D3=32 D4=24'],
    [[{ ...cell('C1'), formula: 'SUM(SEQUENCE(3)*B1)-2' }], 'D3=22 D4=24'],
    // An answer that fills several cells lies on the way.
    [
      [
        { ...cell('G1'), formula: 'SEQUENCE(2)*B1' },
        { ...cell('C1'), formula: 'G2+2' },
      ],
      'D3=30 D4=24',
    ],
    [
      [
        { ...cell('C4'), value: 0 },
        { ...cell('C1'), value: 5 },
      ],
      'D3=35 D4=35',
    ],
  ];
  const calc = madeCalc({ S: sheet });
  // Keeps the table's two cells alone, as the steps also change other cells.
  const body = (answer: RecalcAnswer): string =>
    told(answer)
      .match(/D[34]=\S+/g)!
      .join(' ');
  for (const [typed, comesTo] of steps) {
    const given = [table, ...typed];
    assert.equal(body(calc.recalculate(given)), comesTo);
    assert.equal(body(madeCalc({ S: sheet }).recalculate(given)), comesTo, 'worked out anew');
    // Values that lie under the others come to the same.
    const values = typed.filter(input => 'value' in input);
    const others = given.filter(input => !('value' in input));
    // The table and typed formulas go in as inputs and the plain values as ground beneath them.
    assert.equal(body(calc.recalculate(others, [], null, { ground: values })), comesTo, 'typed over');
  }
});

test('a table costs what lies between its input cell and its edge, and nothing where that is as it was', () => {
  const chain = Object.fromEntries(
    Array.from({ length: 30 }, (_, at) => [`C${at + 2}`, [`=C${at + 1}+1`, at + 2] as const]),
  );
  // These read the input cell but do not lead to E1. At ten steps a formula, working out all 300
  // for each of 200 figures would take 600,000 steps, far over the 128,000 allowed below.
  const others = Object.fromEntries(Array.from({ length: 300 }, (_, at) => [`H${at + 1}`, ['=B1*1', 1] as const]));
  const calc = madeCalc({ S: { B1: 1, C1: ['=B1', 1], ...chain, E1: ['=C31', 31], ...others } });
  const dt = { twoWay: false, row: false, r1: { row: 1, col: 2 }, r2: null };
  const table = { ...cell('E2'), whatIf: { area: { top: 2, left: 5, bottom: 201, right: 5 }, dt } };
  const within = (steps: number, ...typed: Parameters<Calculator['recalculate']>[0]): boolean =>
    together(
      () => calc.recalculate([table, ...typed]).ok,
      () => false,
      steps,
    );
  // 200 figures through 32 formulas, at some ten steps a formula; the first time each is held to the file as well.
  assert.ok(within(200 * 32 * 20));
  // Needs the call before it: 100 steps are fewer than the table's 200 figures, so its answers
  // must be those already found.
  assert.ok(within(100, { ...cell('Z9'), value: 'words' }));
  // Shows that the limit does bite: once the input cell itself is typed, 6,400 steps must not be
  // enough.
  assert.ok(!within(200 * 32, { ...cell('B1'), value: 2 }));
});
