/*
 * Works out formulas that no cell holds against one small workbook: conditions read at a cell,
 * conditions with typed entries laid over the sheets, and texts that resolve to areas. The tests
 * share one calculator, so each expects the workbook as it was made, whatever was laid over it
 * before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cell, madeCalc } from '../../../test/calculator.ts';

/**
 * E1 is stored as 5 although its formula comes to 1, which the entry test needs; D1's stored 2
 * agrees with its formula.
 */
const calc = madeCalc(
  { S: { A1: 1, C4: 9, D1: ['=A1+1', 2], E1: ['=A1', 5] }, T: { A1: 7 } },
  { names: { Items: 'T!$A$1:$A$3' } },
);
const TOP = { row: 1, col: 1 };

test('a colour rule reads its cells from where it is drawn', () => {
  // C4 is three rows and two columns from the anchor, so A1 reads C4's 9 while $A$1 still reads 1.
  const at = (text: string) => calc.evaluateRule(0, 4, 3, text, TOP);
  assert.equal(at('A1>5'), true);
  assert.equal(at('$A$1>5'), false);
  assert.equal(at('TODAY()'), 46095);
  assert.equal(at('RAND()'), null);
  assert.equal(at('1+'), null);
});

test('an entry rule is worked out with everything typed, the entry being made too', () => {
  const rule = (text: string, ...typed: Parameters<typeof calc.evaluateRuleWith>[0]) => {
    const answer = calc.evaluateRuleWith(typed, 0, 1, 6, text, { row: 1, col: 6 });
    return answer.ok ? answer.value : answer.why;
  };
  const entry = { ...cell('A1'), value: 4 };
  assert.equal(rule('A1<3', entry), 'S!E1 comes to 1 here, but the file says 5');
  const other = { ...cell('F9'), value: 4 };
  assert.equal(rule('F9*2', other), 8);
  // G1 is worked out from the typed F9 first: 4+1 is 5, then the rule adds 1.
  assert.equal(rule('G1+1', other, { ...cell('G1'), formula: 'F9+1' }), 6);
  assert.equal(rule('NOW()>1'), 'its formula uses NOW, whose answer changes every time Excel works it out');
  assert.equal(rule('OFFSET(A1,1,1)'), 'its formula uses OFFSET, which this app does not work out there yet');
  assert.equal(rule('TODAY()'), 46095);
  assert.equal(rule('1+'), 'its formula could not be read');
});

test('a text names cells, or it names none', () => {
  const named = (text: string) =>
    calc.cellsNamed(0, text)?.map(area => `${area.sheet}:${area.top}:${area.left}:${area.bottom}:${area.right}`);
  assert.deepEqual(named('$H$1:$H$5'), ['0:1:8:5:8']);
  assert.deepEqual(named('=Items'), ['1:1:1:3:1']);
  assert.deepEqual(named('(A1:A3,C1)'), ['0:1:1:3:1', '0:1:3:1:3']);
  // Read for a cell two rows below the one it was written for.
  const at = { row: 4, col: 8, anchor: { row: 2, col: 8 } };
  // $C2 moves down to C4, whose 9 gives T!A9.
  assert.equal(calc.cellsNamed(0, 'INDIRECT("T!A"&$C2)', at)?.[0]?.top, 9);
  for (const text of ['A1:A3,C1', '5', 'SUM(A1:A3)', '']) assert.equal(named(text), undefined, text);
});
