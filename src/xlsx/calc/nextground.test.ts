import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cell, type MadeSheets, madeCalc } from '../../../test/calculator.ts';
import { randomFrom } from '../../../test/mixes.ts';
import type { FormulaInput, HiddenRows, RecalcAnswer, ValueInput, ValueInputs } from './types.ts';

const ROWS = 9;

/** Figures, and columns of formulas over them that read one another, the rows that show and the row above. */
const SHEETS: MadeSheets = {
  S: Object.fromEntries([
    ...Array.from({ length: ROWS }, (_, at) => [
      [`A${at + 1}`, at + 1],
      [`B${at + 1}`, [`=A${at + 1}*2`, 2 * at + 2]],
      [`C${at + 1}`, [`=SUM(B$1:B${at + 1})`, (at + 1) * (at + 2)]],
    ]).flat(),
    ['D1', [`=SUM(C1:C${ROWS})`, 330]],
    ['D2', [`=SUBTOTAL(109,A1:A${ROWS})`, 45]],
    ['D3', ['=INDEX(A1:A9,A2)', 2]],
    ['D4', ['=1/A3', 1 / 3]],
  ]),
};

/** What is typed: some of it fills other cells, cannot be worked out, or closes a loop. */
const FORMULAS = ['A1+B2', 'SUM(B1:B9)', 'F1*2', 'SUM(F1:F2)', 'C9/A2', 'SUBTOTAL(9,A1:A4)', 'A1:A3*2', 'D1'] as const;

type Typed = ValueInput | FormulaInput;
type Cells = ReadonlyMap<string, Typed>;
const cellsOf = new WeakMap<ValueInputs, Cells>();

/** As the rail gives what has stood for long: it knows what came since another list. */
function listOf(cells: Cells): ValueInputs {
  const all = [...cells.values()];
  const list = Object.assign(
    all.filter(one => 'value' in one),
    {
      formulas: all.filter(one => 'formula' in one),
      since: (before: ValueInputs) => {
        const was = cellsOf.get(before)!;
        return {
          typed: [...cells].flatMap(([key, one]) => (was.get(key) === one ? [] : one)),
          gone: [...was].flatMap(([key, one]) => (cells.has(key) ? [] : one)),
        };
      },
    },
  );
  cellsOf.set(list, cells);
  return list;
}

const told = (answer: RecalcAnswer): unknown =>
  answer.ok ? [answer.count, [...answer.results].toSorted((a, b) => a.ref.localeCompare(b.ref))] : 'refused';

test('what is typed under the last changes little by little comes to what it does typed at once', () => {
  let isKept = 0;
  for (let seed = 1; seed <= 150; seed++) {
    const random = randomFrom(seed);
    const calc = madeCalc(SHEETS);
    const hidden: HiddenRows = { hidden: (_, row) => row === 2, sifts: () => [] };
    const typedAt = (): readonly [string, Typed] => {
      const ref = `${random.pick(['A', 'A', 'A', 'B', 'F'])}${1 + random.below(ROWS)}`;
      const isFormula = ref.startsWith('F') || random.below(25) === 0;
      if (isFormula) return [ref, { ...cell(ref), formula: random.pick(FORMULAS) }];
      return [ref, { ...cell(ref), value: random.below(50) }];
    };
    let cells: Cells = new Map(Array.from({ length: 4 }, typedAt));
    let [list, before] = [listOf(cells), listOf(cells)];
    for (let step = 0; step < 12; step++) {
      const way = random.below(8);
      if (way === 0) [list, before] = [before, list];
      else if (way < 6) {
        before = list;
        cells = new Map([...cellsOf.get(list)!, ...Array.from({ length: random.below(4) }, typedAt)]);
        if (way < 3) cells = new Map([...cells].filter(() => random.below(5) > 0));
        list = listOf(cells);
      }
      const rows = random.below(6) === 0 ? hidden : null;
      const over = Array.from({ length: random.below(3) }, () => typedAt()[1]);
      const due = random.below(5) === 0 ? [cell('D1')] : [];
      const answerOf = (one: typeof calc): RecalcAnswer => one.recalculate(over, due, rows, { ground: list });
      const answer = answerOf(calc);
      assert.deepEqual(told(answer), told(answerOf(madeCalc(SHEETS))), `${seed}, step ${step}`);
      if (answer.ok) isKept++;
    }
  }
  assert.ok(isKept > 500, 'most of it can be worked out');
});
