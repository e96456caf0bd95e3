import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decimalPoint, figureTyped } from './figures.ts';

test('a figure is read however it is written, and nothing else is one', () => {
  const cases: { readonly [typed: string]: number } = {
    '5.5': 5.5,
    '5,5': 5.5,
    ' 20,000 ': 20_000,
    '£20000': 20_000,
    '-$1,234.50': -1234.5,
    '12.000,50 €': 12_000.5,
    '1 250,5': 1250.5,
    '6.5%': 6.5,
    '0,125': 0.125,
    '−3': -3,
    '1e3': 1000,
  };
  for (const [typed, figure] of Object.entries(cases)) assert.equal(figureTyped(typed), figure, typed);
  for (const typed of ['', '%', 'ten', '1,2,3', '5.5.5', '12,34.5', '0x10', '5 %%', '1e400']) {
    assert.ok(Number.isNaN(figureTyped(typed)), typed);
  }
});

test('a figure with a decimal comma is told from thousands by the computer it is typed at', () => {
  assert.equal(decimalPoint('12,5'), 'Decimals take a point here: 12.5.');
  assert.equal(decimalPoint(' 1.234,56'), 'Decimals take a point here: 1234.56.');
  assert.equal(decimalPoint('-0,5 %'), 'Decimals take a point here: -0.5 %.');
  assert.equal(decimalPoint('1 234,56'), 'Decimals take a point here: 1234.56.');
  const thousands = 'A point marks decimals here, and a comma parts thousands: 1,234.';
  assert.deepEqual([decimalPoint('1.234', true), decimalPoint('1 234', true)], [thousands, thousands]);
  assert.equal(decimalPoint('12,345', true), 'Decimals take a point here: 12.345.');
  for (const text of ['12,345', '12.5', '1.234', 'a,5', '1,2,3', '']) assert.equal(decimalPoint(text), null, text);
});
