import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cell, type MadeSheets, madeCalc } from '../../../test/calculator.ts';
import type { Calculator } from './index.ts';
import type { CalcResult, FormulaInput, HiddenRows, SheetCell, ValueInput } from './types.ts';

/** Three rows of figures, the third of which stands a row further down once one was put in before it. */
const sheetWith = (third: number): MadeSheets => ({
  S: {
    A1: 1,
    B1: ['=A1*2', 2],
    A2: 2,
    B2: ['=A2*2', 4],
    [`A${third}`]: 3,
    [`B${third}`]: [`=A${third}*2`, 6],
    C1: [`=SUM(A1:A${third})`, 6],
    D1: ['=C1+B2', 10],
    G1: ['=SUBTOTAL(109,A1:A2)', 3],
    [`E${third}`]: [`=ROW()+A${third}`, third + 3],
  },
});

const down = {
  rows: { line: (row: number) => (row < 3 ? row : row + 1), breaks: [1, 3] },
  cols: { line: (col: number) => col, breaks: [1] },
};
const hidden: HiddenRows = { hidden: (_, row) => row === 1, sifts: () => [] };

/** A result with its cell among what it keeps. */
const spelt = (result: CalcResult): CalcResult => ({ ...result, ref: result.ref });

test('what values came to goes along with a row put in, and only what may be otherwise is worked out again', () => {
  const before = { A1: 10, A3: 30, F3: 7 };
  type Values = { readonly [ref: string]: number };
  const cases: readonly (readonly [what: string, now: Values, isTaken: boolean, hidden?: HiddenRows])[] = [
    ['nothing else', { A1: 10, A4: 30, F4: 7 }, true],
    ['another value', { A1: 10, A4: 31, F4: 7 }, true],
    ['one value more, in the place of a formula', { A1: 10, A4: 30, F4: 7, B2: 5 }, true],
    ['one value less', { A1: 10, F4: 7 }, false],
    ['a row hidden then', { A1: 10, A4: 30, F4: 7 }, true, hidden],
  ];
  for (const [what, now, isTaken, rows = null] of cases) {
    const resultsOf = (calc: Calculator, due: readonly SheetCell[], values: Values, rows: HiddenRows | null = null) => {
      const ground = Object.entries(values).map(([ref, value]): ValueInput => ({ ...cell(ref), value }));
      const answer = calc.recalculate([], due, rows, { ground });
      assert.ok(answer.ok, what);
      return [...answer.results].toSorted((a, b) => a.ref.localeCompare(b.ref));
    };
    const [was, moved, alone] = [madeCalc(sheetWith(3)), madeCalc(sheetWith(4)), madeCalc(sheetWith(4))];
    const old = resultsOf(was, rows ? [cell('G1')] : [], before, rows);
    const isAgain = (now: { text: string }, was: { text: string }): boolean =>
      was.text.replaceAll('A3', 'A4') === now.text;
    moved.goOnFrom(was, { moves: () => down, isAgain, isBack: false });
    const due = [cell('C1'), cell('E4')];
    const results = resultsOf(moved, due, now);
    assert.deepEqual(results.map(spelt), resultsOf(alone, due, now).map(spelt), what);
    assert.equal(
      results.some(result => old.includes(result)),
      isTaken,
      what,
    );
  }
});

test('so does what typed formulas came to, unless the row has a part in it', () => {
  /** Each as it was typed and as it reads since. */
  const typed = {
    H1: 'A1+A3',
    H2: 'SUM(A1:A3)',
    H3: 'SUM(A3:B3)',
    I1: 'ROW(A3)',
    I2: 'H1*2',
    I3: 'H2*2',
    J3: 'SUBTOTAL(109,A3:A3)',
  };
  const texts = Object.entries(typed);
  const formula = (ref: string, text: string): FormulaInput => ({ ...cell(ref), formula: text });
  const since = (text: string): string => text.replaceAll('A3', 'A4').replaceAll('B3', 'B4');
  const isAgain = (now: { text: string }, was: { text: string }): boolean => since(was.text) === now.text;
  const resultsOf = (
    calc: Calculator,
    due: readonly SheetCell[],
    values: readonly ValueInput[],
    formulas: readonly FormulaInput[],
  ) => {
    const answer = calc.recalculate([], due, null, { ground: Object.assign([...values], { formulas }) });
    assert.ok(answer.ok);
    return [...answer.results];
  };
  const [was, moved, alone] = [madeCalc(sheetWith(3)), madeCalc(sheetWith(4)), madeCalc(sheetWith(4))];
  const old = resultsOf(
    was,
    [],
    [{ ...cell('A3'), value: 30 }],
    texts.map(([ref, text]) => formula(ref, text)),
  );
  moved.goOnFrom(was, { moves: () => down, isAgain, isBack: false });
  const values = [{ ...cell('A4'), value: 30 }];
  const formulas = texts.map(([ref, text]) => formula(ref.replace('3', '4'), since(text)));
  const due = [cell('C1'), cell('E4')];
  const results = resultsOf(moved, due, values, formulas);
  const inOrder = (all: typeof results) => all.map(spelt).toSorted((a, b) => a.ref.localeCompare(b.ref));
  assert.deepEqual(inOrder(results), inOrder(resultsOf(alone, due, values, formulas)));
  assert.deepEqual(
    results.flatMap(result => (old.includes(result) && result.typed ? result.ref : [])),
    ['H1', 'I2'],
    'only what stands where it did, and reads nothing that may be otherwise, is the very same',
  );
  const other = madeCalc(sheetWith(4));
  other.goOnFrom(was, { moves: () => down, isAgain, isBack: false });
  const changed = [{ ...cell('A4'), value: 31 }];
  assert.deepEqual(
    inOrder(resultsOf(other, due, changed, formulas)),
    inOrder(resultsOf(alone, due, changed, formulas)),
    'those that read another value then are worked out again',
  );
});
