import assert from 'node:assert/strict';
import { test } from 'node:test';
import { renameTables } from './tablenames.ts';

test('a table is renamed wherever a formula names it, and nowhere else', () => {
  const names = new Map([
    ['SALES', 'Sales3'],
    ['T', 'T3'],
  ]);
  const cases: readonly (readonly [text: string, now: string])[] = [
    ['SUM(Sales[Amount])', 'SUM(Sales3[Amount])'],
    ['sales[[#This Row],[Sales]]*2', 'Sales3[[#This Row],[Sales]]*2'],
    ['ROWS(Sales)+COUNTA(Sales[#All])', 'ROWS(Sales3)+COUNTA(Sales3[#All])'],
    ['"Sales[x]"&Sales!A1&\'Sales\'!Sales', '"Sales[x]"&Sales!A1&\'Sales\'!Sales'],
    ['SalesTax+Old.Sales+[1]!Sales[x]+[1]Sheet1!Sales', 'SalesTax+Old.Sales+[1]!Sales[x]+[1]Sheet1!Sales'],
    ['Sales(1)+[@Sales]', 'Sales(1)+[@Sales]'],
    ['$T$1+T:T+T5+1E5+SUM(T[a])', '$T$1+T:T+T5+1E5+SUM(T3[a])'],
    ['SUM(Sales[2024],Other[2024],T[1])', 'SUM(Sales3[2024],Other[2024],T3[1])'],
    ["SUM(Sales[it'']s],\"", "SUM(Sales[it'']s],\""],
  ];
  for (const [text, now] of cases) assert.equal(renameTables(text, names), now);
});
