import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decimalPoint, figureReader, figureTyped, isThousandfold, readTwoWays, writtenHere } from './figures.ts';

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
    "1'234.50": 1234.5,
    '12 500,50 zł': 12_500.5,
  };
  for (const [typed, figure] of Object.entries(cases)) assert.equal(figureTyped(typed), figure, typed);
  for (const typed of ['', '%', 'ten', '1,2,3', '5.5.5', '12,34.5', '0x10', '5 %%', '1e400']) {
    assert.ok(Number.isNaN(figureTyped(typed)), typed);
  }
});

test('a cell says what it makes of figures in other letters, wherever it is typed', () => {
  const cases: readonly (readonly [typed: string, ownComma: boolean, says: string | null])[] = [
    ['１２３', false, 'Full-width figures are text here. Type 123.'],
    ['－１，２３４．５', false, 'Full-width figures are text here. Type -1,234.5.'],
    ['２０２６／６／７', false, 'Full-width figures are text here. Type 2026/6/7.'],
    ['第１章', false, null],
    ["1'234.50", false, 'A point marks decimals here, and a comma parts thousands: 1,234.50.'],
    ['−5', false, 'A minus is typed as - here: -5.'],
    ['−1,234.5%', false, 'A minus is typed as - here: -1,234.5%.'],
    ['−', false, null],
    ['−12,5', true, 'Decimals take a point here: -12.5.'],
    ['12,5', false, null],
    ['12,5', true, 'Decimals take a point here: 12.5.'],
  ];
  for (const [typed, ownComma, says] of cases) assert.equal(writtenHere(typed, ownComma), says, typed);
});

test('a figure that a comma for decimals lets mean two things says how each is typed', () => {
  for (const [typed, whole, decimals] of [
    ['250.000', '250000', '250'],
    ['3,125', '3125', '3.1250'],
    ['9,975 %', '9975', '9.9750'],
    ['-1.500 €', '-1500', '-1.5'],
  ] as const) {
    assert.equal(readTwoWays(typed), `${typed} can mean two figures here: type ${whole}, or ${decimals}.`);
  }
  for (const typed of ['1250', '12,50', '0,125', '1.234,56', '1.234.567', '9.9750', 'B2', '']) {
    assert.equal(readTwoWays(typed), null, typed);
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
  for (const amount of ['12,50 €', '€ 12,50', '12,50 zł', 'CHF 12,50', '12,50\u00a0€']) {
    assert.equal(decimalPoint(amount, true), 'Decimals take a point here: 12.50.', amount);
  }
  for (const amount of ['12.50 €', 'CHF 12.50', '12.50zł']) {
    assert.equal(decimalPoint(amount, true), 'An amount is typed without its sign here: 12.50.', amount);
  }
  const swiss = 'A point marks decimals here, and a comma parts thousands: 1,234.50.';
  assert.deepEqual([decimalPoint("1'234.50"), decimalPoint('CHF 1’234.50', true)], [swiss, swiss]);
  // These are numbers in a cell.
  for (const text of ['€12.50', '12.50€', '12', '$5']) assert.equal(decimalPoint(text, true), null, text);
  for (const text of ['12,345', '12.5', '1.234', 'a,5', '1,2,3', '']) assert.equal(decimalPoint(text), null, text);
});

test('a figure in signs of its own is read as a cell takes it, and no other text is touched', () => {
  const cases: readonly (readonly [signs: string, text: string, read: string | null])[] = [
    [',.', '2.500,00', '2,500.00'],
    [',.', '-850,00 €', '-850.00'],
    [',.', '− 1.234.567', '-1,234,567'],
    [',.', '12,5 %', '12.5 %'],
    [',.', ',5', '.5'],
    [', ', '1\u202f234,56 zł', '1,234.56'],
    [', ', '1.234,56', '1,234.56'],
    [', ', '1.234', null],
    [".'", 'CHF 1’234.50', '1,234.50'],
    ...['1.5', '24.12.2026', 'Rent, May.', '+44 20 7946 0000', '2.50,0', '-', ''].map(
      text => [',.', text, null] as const,
    ),
    ['.,', '1,234.5', null],
  ];
  for (const [[decimal = '', thousands = ''], text, read] of cases) {
    assert.equal(figureReader({ decimal, thousands })(text), read, text);
  }
});

test('a figure that a cell takes for a thousandfold one is known by the signs of its computer', () => {
  const known = ['1.500', '-1.500', '1.500€', '12,500', '0,125'];
  for (const text of known) assert.equal(isThousandfold(text, true, '.'), true, text);
  for (const text of ['12,5', '1.5', '1.500 €', '1.234,56', '1,234.5', 'a', '1500']) {
    assert.equal(isThousandfold(text, true, '.'), false, text);
  }
  assert.deepEqual([isThousandfold('1.500', true, ' '), isThousandfold('1.500', false, ',')], [false, false]);
});
