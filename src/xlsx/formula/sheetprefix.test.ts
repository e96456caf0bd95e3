import assert from 'node:assert/strict';
import { test } from 'node:test';
import { writtenName, writtenPrefix } from './sheetprefix.ts';

test('a name is written bare only where that is safe', () => {
  const bare = ['Data', '_Data.1', 'RCR', 'Rx', 'Sheet10000'];
  const quoted = ['Q1 2026', '2026', 'Café', 'ABC1', 'XFE1', 'LOG10', 'TRUE', 'false', 'R', 'c', 'RC', 'R1C1', 'RC1'];
  for (const name of bare) assert.equal(writtenName(name), name);
  for (const name of [...quoted, 'R2C3x', 'RC1C', 'R1a', 'C12b']) assert.equal(writtenName(name), `'${name}'`);
  assert.equal(writtenName("O'Brien"), "'O''Brien'");
  assert.equal(writtenPrefix('Jan', 'Mar'), 'Jan:Mar');
  assert.equal(writtenPrefix('Jan', 'Q1 Total'), "'Jan:Q1 Total'");
});
