import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cell, madeCalc } from '../../../test/calculator.ts';
import type { CalcOptions } from './types.ts';

const xml = (ref: string, attrs: string, formula: string, value = '') => ({
  xml: `<c r="${ref}" ${attrs}>${formula}${value === '' ? '' : `<v>${value}</v>`}</c>`,
});

test('a formula that does not come to what the file stores is refused with its reason', () => {
  const array = (ref: string, text: string): string => `<f t="array" ref="${ref}">${text}</f>`;
  const fifty = 'x'.repeat(50);
  const cells = {
    A1: 41.99,
    A2: 1,
    A3: 2,
    A4: 3,
    B1: ['=A1', 42],
    B2: ['=A1', 41.99],
    B3: ['=A1', null],
    B4: ['=INDIRECT("A1")', 41.99],
    B5: ['=[1]Book!A1', 1],
    B6: ['=SUM(A1', 1],
    B7: ['=FROG(1)', '#NAME?'],
    B8: xml('B8', '', '<f t="shared" si="4"/>', '1'),
    B9: xml('B9', 'cm="2"', array('B9', 'A1'), '41.99'),
    B10: xml('B10', 't="str"', `<f>REPT("x",50)&amp;"a"</f>`, `${fifty}b`),
    C1: xml('C1', 't="str"', `<f>"a"&amp;CHAR(13)&amp;CHAR(10)&amp;"b"</f>`, 'a\nb'),
    B11: xml('B11', 't="d"', '<f>A2</f>', '1/1/2020'),
    C2: xml('C2', 't="str"', '<f>"Price: "&amp;A3/4</f>', 'Price: 0,5'),
    C3: xml('C3', 't="str"', '<f>TEXT(A3,"mmm yyyy")</f>', 'jän 1900'),
    B12: ['=A2#', 1],
    B13: ['=SUM(_xlfn.ANCHORARRAY(B2))', 41.99],
    B14: ['=SUM(_xlfn.ANCHORARRAY(A2))', '#REF!'],
    B15: ['=SUM(_xlfn.ANCHORARRAY(H1))', 3],
    // A dynamic array recorded one cell longer than it comes out, and one whose second cell holds something else.
    D1: xml('D1', 'cm="1"', array('D1:D4', 'A2:A4'), '1'),
    F1: xml('F1', 'cm="1"', array('F1:F3', 'A2:A4'), '1'),
    F2: 2,
    F3: 9,
    H1: xml('H1', '', array('H1:H3', 'A2:A3'), '1'),
    H2: 2,
    H3: '#REF!',
    // The empty marks Excel leaves where a volatile answer spills are no formulas.
    J1: xml('J1', 'cm="1"', array('J1:J2', 'A2:A3'), '1'),
    J2: xml('J2', '', '<f ca="1"/>', '2'),
  } as const;
  const calc = madeCalc({ S: cells }, { calc: { dynamicCm: 1 } });
  const reasons: readonly (readonly [string, string | null])[] = [
    ['B1', 'comes to 41.99 here, but the file says 42'],
    ['B2', null],
    ['B3', 'has no stored result to check against (the file was saved without calculating it)'],
    ['B4', 'uses INDIRECT, which picks the cells it reads while it calculates'],
    ['B5', 'refers to another workbook'],
    ['B6', 'could not be read (a function call that is not closed at character 7)'],
    ['B7', null],
    ['B8', 'is a copy of a formula whose original is missing'],
    ['B9', 'is marked in a way this app does not read'],
    ['B10', 'comes to "…xxxxxxxxxxa" here, but the file says "…xxxxxxxxxxb"'],
    ['C1', null],
    ['C2', 'holds "Price: 0,5", worked out where decimals have a comma, and would come to "Price: 0.5" here'],
    ['C3', 'holds "jän 1900", worked out where months and days have other names, and would come to "Jan 1900" here'],
    ['B11', 'comes to 1 here, but the file says "1/1/2020"'],
    ['B12', 'refers to a spilled range'],
    ['B13', null],
    ['B15', 'uses a spill (#) of cells entered as one block, which Excel was not asked about'],
    ['B14', null],
    ['D1', 'spills over D1:D3 here, but the file says D1:D4'],
    ['F1', 'spills 3 into F3 here, but the file says 9'],
    ['H1', 'fills #N/A into H3 here, but the file says #REF!'],
    ['J1', null],
  ];
  for (const [ref, reason] of reasons) {
    const { row, col } = cell(ref);
    assert.equal(calc.selfCheck(calc.formulaAt(0, row, col)!), reason, ref);
  }
  assert.equal(calc.formulaAt(0, 2, 10), null);
  const reached = (options = {}) => {
    const answer = calc.affected([cell('A1')], options);
    return answer.ok || answer.why;
  };
  assert.equal(reached(), 'S!B1 comes to 41.99 here, but the file says 42');
  assert.equal(
    reached({ proven: [cell('B1')] }),
    'S!B3 has no stored result to check against (the file was saved without calculating it)',
  );
  assert.equal(reached({ gone: Array.from({ length: 14 }, (_, at) => cell(`B${at + 1}`)) }), true);
});

test('TODAY is held to a day on which Excel may have worked the file out', () => {
  const cells = {
    A1: 46_000,
    B1: ['=TODAY()-A1', 60],
    B2: ['=IF(TODAY()>46050,"late","early")', 'late'],
    B3: ['=TODAY()-A1', -10],
    B4: ['=TODAY()', 46_060],
    B5: ['=TODAY()-A1', 96],
  } as const;
  // Saved on 5 February 2026, which is 46058; today is 14 March, 46095.
  const calc = madeCalc({ S: cells }, { calc: { savedOn: { y: 2026, m: 2, d: 5 } } });
  const no = 'uses TODAY, whose answer changes with the clock, and the stored one is that of no day this app can tell';
  const problems = ['B1', 'B2', 'B3', 'B4', 'B5'].map(ref => calc.selfCheck(calc.formulaAt(0, cell(ref).row, 2)!));
  assert.deepEqual(problems, [null, null, no, null, no]);
  const answer = madeCalc({ S: { A1: cells.A1, B1: cells.B1 } }).recalculate([{ ...cell('A1'), value: 46_090 }]);
  assert.deepEqual(answer.ok && [...answer.results].map(({ value }) => value), [5]);
});

test('FORMULATEXT waits for a formula, not for its answer', () => {
  const calc = madeCalc({
    S: {
      A1: 1,
      B1: ['=SUM(A1:A2)*2', 2],
      C1: ['=_xlfn.FORMULATEXT(B1)', '=SUM(A1:A2)*2'],
      C2: ['=_xlfn.FORMULATEXT(A1)', '#N/A'],
      C3: ['=LEN(_xlfn.FORMULATEXT(B1))', 99],
      C4: ['=_xlfn.FORMULATEXT(B1)&B1', '=SUM(A1:A2)*22'],
      B2: ['=ABS(D1:D9)', 0],
      C5: ['=_xlfn.FORMULATEXT(B2)', '=ABS(@D1:D9)'],
    },
  });
  const reached = (ref: string) => {
    const answer = calc.affected([cell(ref)]);
    return answer.ok ? answer.order.map(formula => formula.ref).join(' ') : answer.why;
  };
  assert.equal(reached('A2'), 'B1 C4');
  assert.equal(reached('B1'), 'S!C3 comes to 13 here, but the file says 99');
  assert.equal(
    reached('B2'),
    'S!C5 uses FORMULATEXT of a formula that takes one value of many (an @), which this app does not write as Excel does yet',
  );
  const typed = calc.recalculate([
    { ...cell('C3'), value: 0 },
    { ...cell('B1'), formula: 'A1+1' },
  ]);
  assert.deepEqual(typed.ok && [...typed.results].map(({ ref, value }) => `${ref} ${value}`), [
    'B1 2',
    'C1 =A1+1',
    'C4 =A1+12',
  ]);
});

test('a stopped spill must be stopped in the way the file keeps it', () => {
  const stopped: Partial<CalcOptions> = {
    dynamicCm: 1,
    richOf: () => ({ err: '#SPILL!', sub: 1, rows: 1, cols: 0 }),
  };
  const spill = xml('C1', 't="e" cm="1" vm="1"', '<f t="array" ref="C1">A1:A2</f>', '#VALUE!');
  const cells = { A1: 1, A2: 2, C1: spill, C2: 5 };
  const problem = (after: string) => {
    const calc = madeCalc({ S: cells }, { calc: stopped, after: { S: after } });
    return calc.selfCheck(calc.formulaAt(0, 1, 3)!);
  };
  assert.equal(problem(''), null);
  assert.equal(
    problem('<mergeCells><mergeCell ref="C1:D1"/></mergeCells>'),
    'comes to #SPILL! here in another way than the file keeps it',
  );
});

test('what a change reaches comes after what it reads, and a loop is refused', () => {
  const calc = madeCalc({
    S: {
      A1: 1,
      B1: ['=C1+D1', 5],
      C1: ['=A1+1', 2],
      D1: ['=A1+2', 3],
      A5: 1,
      B5: ['=A5+C5*0', 1],
      C5: ['=B5', 1],
      A7: 1,
      B7: ['=SUM(A7:B7)-B7', 1],
    },
  });
  const order = (ref: string) => {
    const answer = calc.affected([cell(ref)]);
    return answer.ok ? answer.order.map(formula => formula.ref).join(' ') : answer.why;
  };
  assert.equal(order('A1'), 'C1 D1 B1');
  assert.equal(order('B1'), '');
  assert.equal(order('A5'), 'S!B5 is part of a loop of formulas that depend on each other');
  assert.equal(order('A7'), 'S!B7 is part of a loop of formulas that depend on each other');
  const answer = calc.affected([cell('A1')]);
  assert.deepEqual(answer.ok && [...answer.edges.get('0:1:3')!], ['0:1:2']);
});

test('hidden rows reach the subtotals over them, one inside a name too', () => {
  const calc = madeCalc(
    {
      S: {
        A1: 1,
        A9: ['=SUBTOTAL(109,A1:A5)', 1],
        A10: ['=SUM(A1:A5)', 1],
        A11: ['=Visible', 1],
        A12: ['=SUBTOTAL(109,B7:B8)', 0],
      },
    },
    { names: { Visible: 'SUBTOTAL(109,S!$A$1:$A$5)' } },
  );
  const reached = (...rows: number[]) => calc.subtotalReaders(new Map([[0, new Set(rows)]])).map(each => each.ref);
  assert.deepEqual(reached(3), ['A9', 'A11']);
  assert.deepEqual(reached(7, 20), ['A12']);
  assert.deepEqual(reached(6), []);
});

test('the names a formula reaches are followed through other names', () => {
  const calc = madeCalc(
    { S: { A1: ['=SUM(Sales)*Rate', 0], A2: ['=Outer', 0], A3: ['=Broken', 0], A4: ['=1+', 0], A5: ['=twice(2)', 4] } },
    { names: { Outer: 'Inner+1', Inner: '2', Broken: '1+', Twice: '_xlfn.LAMBDA(_xlpm.x,_xlpm.x*Rate)' } },
  );
  const names = (row: number) => [...calc.namesReached(calc.formulaAt(0, row, 1)!)];
  assert.deepEqual(names(1), ['sales', 'rate']);
  assert.deepEqual(names(2), ['outer', 'inner']);
  assert.deepEqual(names(3), ['broken', '*']);
  assert.deepEqual(names(4), ['*']);
  assert.deepEqual(names(5), ['twice', 'rate']);
  assert.equal(calc.evaluateAt(0, 9, 9), null);
  assert.deepEqual(calc.evaluateAt(0, 2, 1), { value: 3 });
});
