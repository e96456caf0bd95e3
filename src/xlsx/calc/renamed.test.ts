import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cell, madeCalc } from '../../../test/calculator.ts';
import type { Calculator } from './index.ts';

const SHEETS = {
  Main: {
    A1: 1,
    A2: 2,
    A3: 3,
    B1: ['A1*Rate', 1],
    B2: ['A2*Rate', 2],
    B3: ['SUM(A1:A3)', 6],
    C1: ['B1+B2+Other!A1', 4],
    C2: ['SUM(A:A)+Rate', 7],
    D1: ['Twice(A2)', '#NAME?'],
  },
  Other: { A1: ['Main!B3-5', 1], A2: ['Main!A1', 1] },
} as const;

test('a calculator that goes on from another after names changed answers as one made anew', () => {
  const built = (names: Record<string, string>, before: Calculator | null = null): Calculator => {
    return madeCalc(SHEETS, { names }, before && { before, reaching: ['B1', 'B2', 'C2'].map(cell) });
  };
  const opened = built({ Rate: 'Main!$A$1' });
  const asked = (calc: Calculator): unknown => {
    const found: unknown[] = [];
    for (const sheet of [0, 1]) {
      for (let row = 1; row <= 4; row++) {
        for (let col = 1; col <= 4; col++) {
          const readers = calc.readersOf(sheet, row, col).map(({ key }) => key);
          const typed = calc.recalculate([{ sheet, row, col, value: 9 }], [{ sheet: 0, row: 1, col: 2 }]);
          const results = typed.ok ? [...typed.results].map(one => [one.sheet, one.ref, one.value]) : typed.why;
          found.push([sheet, row, col, readers, results]);
        }
      }
    }
    return found;
  };
  const before = asked(opened);
  const changed: readonly Record<string, string>[] = [
    { Rate: 'Main!$A$3' },
    { Rate: 'SUM(Main!$A$2:$A$3)', Twice: '_xlfn.LAMBDA(_xlpm.x,_xlpm.x*2)' },
    {},
  ];
  for (const names of changed) {
    assert.deepEqual(asked(built(names, opened)), asked(built(names)));
  }
  assert.deepEqual(asked(opened), before, 'the other is as it was');
});
