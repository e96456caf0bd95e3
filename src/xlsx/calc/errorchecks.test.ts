/*
 * Runs checksOf over small made-up sheets and compares the warnings with those expected. Each
 * sheet is an object from cell references to plain values or formulas; cellOf turns an entry into
 * a checked cell, and warnings keys the cells by row and column and shortens what comes back to
 * position and kind. No formula is worked out here: the answers are given by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { interpret } from '../numbers/typing.ts';
import { parseRef } from '../read/sheet.ts';
import { translateFormula } from '../write/refshift.ts';
import { type CheckedCell, type CheckKit, checksOf } from './errorchecks.ts';
import { readsOf } from './traces.ts';

const kit: CheckKit = {
  // The day is fixed, so that dates typed without a year read the same whenever the tests run.
  interpret: text => interpret(text, { numFmtId: 0, code: 'General' }, { today: { y: 2026, m: 3, d: 14 } }),
  translate: translateFormula,
  refs: text => readsOf(text, { sheet: 'Sheet1', names: () => null }).areas,
};

type Made =
  number | string | boolean | { readonly formula: string; readonly value?: number | string; readonly open?: true };

function cellOf(made: Made): CheckedCell {
  // A formula with no value given is taken to have come to 1, so it raises no error warning by
  // accident.
  const value = typeof made === 'object' ? (made.value ?? 1) : made;
  const kind = typeof value === 'number' ? 'n' : typeof value === 'boolean' ? 'b' : value.startsWith('#') ? 'e' : 's';
  const formula = typeof made === 'object' ? made.formula : null;
  // Cells are locked unless a formula is marked open, so only such a case can warn of a missing
  // lock.
  return { value: { kind, v: value }, formula, locked: typeof made !== 'object' || made.open !== true };
}

/** The warnings as "row:col kind". */
function warnings(cells: { readonly [ref: string]: Made }): string[] {
  const map = new Map(
    Object.entries(cells).map(([ref, made]) => {
      const { row, col } = parseRef(ref)!;
      return [`${row}:${col}`, cellOf(made)];
    }),
  );
  return checksOf(map, kit).map(({ row, col, kind }) => `${row}:${col} ${kind}`);
}

test('text that typing reads as a number or a short date is warned of', () => {
  // A text without a second entry must give no warning at all.
  const cases: readonly (readonly [string, string?])[] = [
    ['1/2/26', 'year'],
    ['1-Jan-26', 'year'],
    ['Jan-26'],
    ['1/2/2026'],
    ['2026-01-02'],
    ['1,234', 'words'],
    ['(5)', 'words'],
    ['12%', 'words'],
    ['1e5', 'words'],
    ['1 1/2', 'words'],
    [' 12 ', 'words'],
    ['1/2'],
    ['12:30'],
    ['$5'],
    ['TRUE'],
    ['1 000'],
    ['5-'],
    ['words'],
  ];
  for (const [text, kind] of cases) assert.deepEqual(warnings({ A1: text }), kind ? [`1:1 ${kind}`] : [], text);
});

test('a formula is warned of for its answer, its lock and its neighbours', () => {
  const f = (formula: string): Made => ({ formula });
  // In the fourth case A2 multiplies by 3 between two neighbours that multiply by 2, so it alone
  // is unlike. With 2, 3 and 4 down the column the neighbours do not agree, and nothing is warned
  // of.
  const cases: readonly (readonly [cells: Parameters<typeof warnings>[0], ...found: string[]])[] = [
    [{ A1: { formula: '1/0', value: '#DIV/0!', open: true } }, '1:1 error', '1:1 unlocked'],
    [{ A1: { formula: 'NA()', value: '#N/A' }, A2: '#DIV/0!' }],
    [{ A1: f('B1*2'), A2: f('B2*2'), A3: f('B3*2') }],
    [{ A1: f('B1*2'), A2: f('B2*3'), A3: f('B3*2') }, '2:1 unlike'],
    [{ A1: f('A5*2'), B1: f('B5*3'), C1: f('C5*2') }, '1:2 unlike'],
    [{ A1: f('B1*2'), A2: f('B2*3'), A3: f('B3*4') }],
    [{ A1: 5, D9: f('SUM(A2:A5)') }, '9:4 omits'],
    [{ A6: 5, D9: f('SUM(A2:A5)') }, '9:4 omits'],
    [{ A1: f('1'), A6: 'x', D9: f('SUM(A2:A5)') }],
    [{ A1: 5, B6: 5, D9: f('SUM(A2:B5)+A2') }],
    [{ A3: 5, D9: f('SUM(B3:E3)') }, '9:4 omits'],
    [{}],
  ];
  for (const [cells, ...found] of cases) assert.deepEqual(warnings(cells), found);
  // Checked apart, as warnings drops the words.
  const [first] = checksOf(new Map([['1:1', cellOf({ formula: '1/0', value: '#DIV/0!' })]]), kit);
  assert.equal(first!.words, 'comes to an error (#DIV/0!)');
});
