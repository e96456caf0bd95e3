import assert from 'node:assert/strict';
import { test } from 'node:test';
import { contextOf, modelOf, workOut } from '../../../../test/cells.ts';
import { answerOf, formulas, type Shown } from '../../../../test/formulas.ts';
import { wrongCount } from '../values.ts';
import { FUNCTIONS } from './index.ts';

const cells = { A1: 1, A2: 2, A3: 3, B1: 10, B2: 20, B3: 30 };

/** As a person writes them: x, y, v … are names, [y] one that may be left out. */
const stored = (text: string): string =>
  text.replace(/\[([a-z])\]/g, '_xlop.$1').replace(/(?<![\w."])([a-z])(?![\w."(])/g, '_xlpm.$1');

const cases = (name: string, table: readonly (readonly [string, Shown])[]) =>
  formulas(
    name,
    cells,
    table.map(([text, answer]) => [stored(text), answer]),
    { array: true },
  );

cases('names stand for values as they were worked out', [
  ['LET(x,2,y,x+1,x*y)', 6],
  ['LET(x,1,x,2,x)', 2],
  ['LET(x,x+1,x)', '#NAME?'],
  ['LET(x,A1:A3,ROWS(x)+SUM(x))', 9],
  ['LET([x],1,1)', 'refused: a LET whose names are not names'],
  ['LAMBDA(x,[y],IF(ISOMITTED(y),x,x+y))(5)', 5],
  ['LAMBDA(x,[y],IF(ISOMITTED(y),x,x+y))(5,)', 5],
  ['LAMBDA(x,[y],IF(ISOMITTED(y),x,x+y))(5,1)', 6],
  ['LAMBDA(x,[y],x+y)(5)', 5],
  ['ISOMITTED(A1)', false],
]);

cases('a LAMBDA is called over a list', [
  [
    'MAP({1,2,3},{10;20},LAMBDA(a,b,a+b))',
    [
      [11, '#N/A', '#N/A'],
      ['#N/A', '#N/A', '#N/A'],
    ],
  ],
  ['MAP(A1:A3,LAMBDA(v,B1))', [[10], [10], [10]]],
  ['MAP(A1:A3,5)', '#VALUE!'],
  ['MAP(A1:A3,LAMBDA(a,[b],a))', [[1], [2], [3]]],
  [
    'MAP(A1:A3,A1:A3,A1:A3,LAMBDA(a,[b],a))',
    'refused: a LAMBDA that may be left some of its values, given the wrong number of them, which Excel was not asked about',
  ],
  ['REDUCE(,A1:A3,LAMBDA(a,v,a+v))', 6],
  ['REDUCE(0,{1,2;3,4},LAMBDA(a,v,a*10+v))', 1234],
  [
    'SCAN(0,{1,2;3,4},LAMBDA(a,v,a+v))',
    [
      [1, 3],
      [6, 10],
    ],
  ],
  ['BYROW(A1:B3,LAMBDA(r,SUM(r)))', [[11], [22], [33]]],
  ['BYCOL(A1:B3,LAMBDA(c,SUM(c)))', [[6, 60]]],
  [
    'MAKEARRAY(2,"3",LAMBDA(r,c,r*10+c))',
    [
      [11, 12, 13],
      [21, 22, 23],
    ],
  ],
  ['MAKEARRAY(2.5,2,LAMBDA(r,c,r))', '#VALUE!'],
  ['MAKEARRAY(1048576,2,5)', 'refused: a MAKEARRAY bigger than a sheet'],
  // A LAMBDA in a list is a #CALC! to all but who calls it.
  ['SUM(MAP(A1:A3,LAMBDA(v,LAMBDA(x,x+v))))', '#CALC!'],
  ['REDUCE("abc",MAP({"a","b"},{"b","x"},LAMBDA(f,t,LAMBDA(w,SUBSTITUTE(w,f,t)))),LAMBDA(w,f,_xlpm.f(w)))', 'xxc'],
]);

test('many values in one place are a #CALC! of their kind, and a wrong count says how many were given', () => {
  for (const [text, kind] of [
    ['MAP(A1:A3,LAMBDA(v,{1,2}))', 1],
    ['MAP(A1:A3,LAMBDA(v,B1:B2))', 2],
    ['SUM(MAP(A1:A3,LAMBDA(v,LAMBDA(x,x))))', 7],
    ['BYROW(A1:B3)', 1],
    ['BYROW(A1:B3,LAMBDA(r,r))', 2],
    ['BYROW({1,2;3,4},LAMBDA(r,r))', 1],
  ] as const) {
    const kinds: (number | undefined)[] = [];
    const model = { ...modelOf(cells), madeCalc: (made?: number) => void kinds.push(made) };
    assert.equal(answerOf(stored(text), model, { array: true }), '#CALC!');
    assert.deepEqual([...new Set(kinds)], [kind], text);
  }
  const context = contextOf(modelOf(cells), FUNCTIONS, { array: true });
  assert.deepEqual(workOut(stored('MAP(A1:A3,LAMBDA(a,b,a+b))'), context), wrongCount(1));
});

test('a LAMBDA that calls itself without end is refused, not waited for', () => {
  const names = { Twice: stored('LAMBDA(x,Twice(x+1)+Twice(x+2))') };
  assert.match(String(answerOf('Twice(1)', {}, { names })), /^refused: /);
  const nested = stored('MAP(SEQUENCE(9999),LAMBDA(x,SUM(MAP(SEQUENCE(9999),LAMBDA(y,x*y)))))');
  assert.equal(
    answerOf(nested, {}, { array: true }),
    'refused: more steps than this app takes to work out one formula',
  );
});
