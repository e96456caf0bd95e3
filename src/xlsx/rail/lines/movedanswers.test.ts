import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cellsOfPart, madeRail, typeInto } from '../../../../test/rail.ts';
import type { Rail } from '../index.ts';

const SHEET = {
  A1: 1,
  B1: ['=A1*2', 2],
  A2: 2,
  B2: ['=A2*2', 4],
  A3: 3,
  B3: ['=A3*2', 6],
  C1: ['=SUM(A1:A3)', 6],
  C2: ['=ROW(A3)+A2', 5],
  C3: ['=SUBTOTAL(109,A1:A3)', 6],
  D1: ['=C1+B2', 10],
} as const;

const type =
  (...cells: readonly (readonly [ref: string, input: string])[]) =>
  (rail: Rail): void => {
    for (const [ref, input] of cells) assert.ok(typeInto(rail, ref, input).ok);
  };
const lines =
  (axis: string, at: number, insert = true) =>
  (rail: Rail): void =>
    assert.ok(rail.shiftLines(0, { axis, at, count: 1, insert }).ok);

test('what was typed comes to the same before rows and columns move and after it', () => {
  type Step = (rail: Rail) => void;
  const cases: readonly (readonly [what: string, before: readonly Step[], after: readonly Step[]])[] = [
    ['a row put in', [type(['A2', '9']), lines('row', 2)], [lines('row', 2), type(['A3', '9'])]],
    [
      'a row taken out',
      [type(['A1', '7'], ['A3', '9']), lines('row', 1, false)],
      [lines('row', 1, false), type(['A2', '9'])],
    ],
    ['a column put in', [type(['A2', '9']), lines('col', 1)], [lines('col', 1), type(['B2', '9'])]],
    [
      'a row hidden, then shown again',
      [
        type(['A2', '9']),
        rail => assert.ok(rail.rowsChange(0, 2, 2, { hidden: true }).ok),
        lines('row', 1),
        rail => assert.ok(rail.rowsChange(0, 3, 3, { hidden: false }).ok),
        lines('row', 1),
      ],
      [lines('row', 1), lines('row', 1), type(['A4', '9'])],
    ],
    [
      'a value in the place of a formula, and more after it',
      [type(['A2', '9']), lines('row', 2), type(['B3', '1'], ['A1', '5']), lines('row', 1)],
      [lines('row', 1), lines('row', 3), type(['A4', '9'], ['B4', '1'], ['A2', '5'])],
    ],
  ];
  for (const [what, before, after] of cases) {
    const [one, other] = [before, after].map(steps => {
      const rail = madeRail({ One: SHEET });
      for (const step of steps) step(rail);
      return cellsOfPart(rail);
    });
    assert.equal(one, other, what);
  }
});
