import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type MadeSheets, madeCalc } from '../../../test/calculator.ts';
import { cellRef } from '../read/view.ts';
import { show } from './stored.ts';
import type { WorkedAll } from './types.ts';

/** Every new answer as "B3=7", and what cannot be worked out as "B3 reads …". */
function told(sheets: MadeSheets): readonly string[] {
  const steps = madeCalc(sheets, { calc: { dynamicCm: 1 } }).workAll();
  let step: IteratorResult<number, WorkedAll> = steps.next();
  while (step.done !== true) step = steps.next();
  const { answers, left } = step.value;
  return [
    ...answers.map(({ row, col, value }) => `${cellRef(row, col)}=${show(value)}`),
    ...left.map(({ row, col, why }) => `${cellRef(row, col)} ${why}`),
  ];
}

test('a formula is worked out after those that it really reads', () => {
  // The total stands above what it adds up, and a chain runs upwards.
  const up = { A1: ['SUM(A2:A4)', 0], A2: ['A3+1', null], A3: ['A4+1', null], A4: 1 } as const;
  assert.deepEqual(told({ S: up }), ['A3=2', 'A2=3', 'A1=6']);
  // By its references this is a loop, and by what is read it is none.
  const branch = { A1: 1, B1: ['IF(A1=1,10,C1)', null], C1: ['B1+1', null] } as const;
  assert.deepEqual(told({ S: branch }), ['B1=10', 'C1=11']);
  assert.deepEqual(told({ S: { A1: 2, B1: ['A1*2', 4] } }), []);
  // Without an answer the cell reads as FALSE.
  const missing = { xml: '<c r="B1" t="b"><f>A1=3</f></c>' };
  assert.deepEqual(told({ S: { A1: 2, B1: missing } }), ['B1=FALSE']);
});

test('what cannot be worked out is left, with all that really reads it and nothing else', () => {
  const sheet = {
    A1: ['PMT(1,2,3)', 5],
    A2: ['A1+1', 6],
    A3: ['IF(TRUE,1,A1)', 7],
    B1: ['B2', 1],
    B2: ['B1', 2],
    B3: ['B3+1', 3],
    C1: ['SUM(C2', 4],
    C2: ['1+1', null],
  } as const;
  assert.deepEqual(told({ S: sheet }), [
    'C2=2',
    'A3=1',
    'A1 uses PMT, which this app cannot calculate yet',
    'B2 is part of a loop of formulas that depend on each other',
    'B1 reads S!B2, which cannot be worked out here',
    'C1 could not be read (a function call that is not closed at character 7)',
    'A2 reads S!A1, which cannot be worked out here',
    'B3 is part of a loop of formulas that depend on each other',
  ]);
});

test('where a file has no answer but 0, one that cannot be worked out has none', () => {
  assert.deepEqual(told({ S: { A1: ['PMT(1,2,3)', 0], A2: ['1+1', 0] } }).slice(0, 2), ['A2=2', 'A1=empty']);
  assert.equal(told({ S: { A1: ['PMT(1,2,3)', 0], A2: ['1+1', 2] } }).length, 1);
});

test('an array formula fills its cells, and what reads them comes after it', () => {
  const block = { xml: '<c r="B1"><f t="array" ref="B1:B2">A1:A2*2</f></c>' };
  const sheet = { A1: 1, A2: 2, B1: block, B2: 0, C1: ['B2+1', null] } as const;
  assert.deepEqual(told({ S: sheet }), ['B1=2', 'B2=4', 'C1=5']);
});

test('how far a spill reaches may show only once it is worked out: what reads its cells is worked out again', () => {
  const spill = { xml: '<c r="C1" cm="1"><f t="array" ref="C1">B1:B2*2</f></c>' };
  const sheet = { A1: ['C2+1', null], A2: ['SUM(ANCHORARRAY(C1))', null], B1: 1, B2: 2, C1: spill } as const;
  assert.deepEqual(told({ S: sheet }).toSorted(), ['A1=5', 'A2=6', 'C1=2', 'C2=4']);
});

test('a what-if table is filled like any other answer, also where its cells were left empty', () => {
  const table = { xml: '<c r="D3"><f t="dataTable" ref="D3:D5" dt2D="0" dtr="0" r1="A1"/></c>' };
  const sheet = { A1: 5, C3: ['1-1', null], C4: 2, D2: ['B2+1', null], B2: ['A1*10', null], D3: table, D4: 0 } as const;
  // What reads the table stands above it.
  const read = { ...sheet, E1: ['SUM(D3:D5)', null] } as const;
  assert.deepEqual(told({ S: read }).toSorted(), ['B2=50', 'C3=0', 'D2=51', 'D3=1', 'D4=21', 'D5=1', 'E1=23']);
  // One that cannot be is left as a whole.
  const unknown = { ...sheet, D2: ['PMT(1,2,A1)', 0], D3: { xml: table.xml.replace('</c>', '<v>0</v></c>') } } as const;
  assert.deepEqual(
    told({ S: unknown }).filter(answer => answer.startsWith('D3')),
    ['D3 uses PMT, which this app cannot calculate yet'],
  );
});
