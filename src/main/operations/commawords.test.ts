import assert from 'node:assert/strict';
import { test } from 'node:test';
import { commaSaid } from './commawords.ts';

test('a comma that parted one figure in two is told of where a function takes any number of values', () => {
  const cases: readonly (readonly [typed: string, said: string | null])[] = [
    ['=SUM(A1*1,19)', 'SUM took 1,19 for two values, as decimals take a point here: 1.19.'],
    ['=max(A1*0,85)', 'MAX took 0,85 for two values, as decimals take a point here: 0.85.'],
    ['=IF(A1>5,SUM((A1+B1)*2,SUM(B1,7,5)),0)', 'SUM took 7,5 for two values, as decimals take a point here: 7.5.'],
    ['=SUM(A1,19)', null],
    ['=SUM(A$1,5)', null],
    ['=SUM(1.5,2)', null],
    ['=SUM(1,2:3)', null],
    ['=ROUND(1,19)', null],
    ['=IF(A1,5,0)', null],
    ['=SUM((1,19))', null],
    ['=SUM(B1:B9)&"1,19"', null],
    ['=SUM({1,2})', null],
    ['SUM(1,19)', null],
  ];
  for (const [typed, said] of cases) assert.equal(commaSaid(typed), said, typed);
});
