/*
 * Runs readsOf on single formulas and compares the areas it finds on the target sheet, in the
 * order met, and whether another sheet is read too. Names are answered from a small map, so no
 * workbook is needed. The last test checks reaches at the borders of an area.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { colName } from '../read/sheet.ts';
import { reaches, readsOf, type TraceContext } from './traces.ts';

/** Each name's formula, by "name" or "Sheet!name". */
const NAMES = new Map<string, string>([
  ['Total', 'SUM(Sheet1!B1:B9)'],
  ['Rate', 'Sheet1!C1'],
  ['Here', 'There+Sheet1!D1'],
  ['There', 'Here+Sheet1!D2'],
  ...Array.from({ length: 34 }, (_, at) => [`N${at}_`, at === 0 ? 'Sheet1!E1' : `N${at - 1}_`] as const),
]);

const context = (target: string): TraceContext => ({
  sheet: 'Sheet1',
  target,
  // Local exists only when Sheet2 is written before it. Other names ignore the sheet, so
  // Sheet2!Rate still finds the workbook's Rate.
  names: (name, sheet) => {
    if (sheet === 'Sheet2' && name === 'Local') return { text: 'Sheet1!F1', scope: 1 };
    const text = NAMES.get(name);
    return text === undefined ? null : { text, scope: -1 };
  },
});

test('the cells a formula reads are those written in it and in its names', () => {
  // Here and There name each other, and each is followed once: There is opened first, so D2 comes
  // before D1. N31_ gets to the text of N0_ at depth 32, the deepest still parsed; N32_ would need
  // 33 and so finds nothing.
  const cases: readonly (readonly [formula: string, areas: string, other?: boolean, target?: string])[] = [
    ['SUM(A1:A3)+Sheet2!B1', 'A1:A3', true],
    ['SUM(A1:A3)+Sheet2!B1', 'B1:B1', true, 'SHEET2'],
    ['OFFSET(A1,1,0)&INDIRECT("B5")', 'A1:A1'],
    ['SUM(A1:A3 A2:A5)', 'A2:A3'],
    ['SUM(A1:A2 B1:B2)+C1', 'C1:C1'],
    ['SUM(A1:A9 A2:A5 INDEX(B1:B2,1))', 'A2:A5 B1:B2'],
    ['Total*2+Total', 'B1:B9'],
    ['Here', 'D2:D2 D1:D1'],
    ['Sheet2!Local+Sheet2!Rate', 'F1:F1 C1:C1'],
    ['N31_', 'E1:E1'],
    ['N32_', ''],
    ['SUM(Sheet1:Sheet3!A1)', '', true, 'Sheet2'],
    ['SUM(Sheet1:Sheet3!A1)', '', true],
    ['[1]Sheet1!A1+Table1[Qty]', ''],
    ['SUM(A1', ''],
    ['_xlfn.LAMBDA(_xlpm.x,_xlpm.x*2)(A1)', 'A1:A1'],
    ['-A:A%+(B2,3:3)', 'A1:A1048576 B2:B2 A3:XFD3'],
    ['A1#', 'A1:A1'],
  ];
  for (const [formula, areas, other = false, target = 'Sheet1'] of cases) {
    const reads = readsOf(formula, context(target));
    const text = reads.areas.map(({ top, left, bottom, right }) => `${colName(left)}${top}:${colName(right)}${bottom}`);
    assert.deepEqual([text.join(' '), reads.other], [areas, other], formula);
  }
});

test('a cell is reached on the edge of an area, and not outside it', () => {
  const reads = readsOf('SUM(B2:C3)', context('Sheet1'));
  assert.ok(reaches(reads, 2, 2) && reaches(reads, 3, 3));
  // One row below the bottom edge, then one column left of the left edge.
  assert.ok(!reaches(reads, 4, 3) && !reaches(reads, 2, 1));
  assert.ok(!reaches({ areas: [], other: false }, 1, 1));
});
