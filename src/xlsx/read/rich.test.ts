import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ARRAY_CELL, ARRAY_RECORD, dynamicCm } from './arrays.ts';
import { keyOf, readRich } from './rich.ts';

const types = '<metadataTypes><metadataType name="XLDAPR"/><metadataType name="XLRICHVALUE"/></metadataTypes>';
const records = (count: number): string => {
  const each = (make: (at: number) => string): string => Array.from({ length: count }, (_, at) => make(at)).join('');
  return `<metadata>${types}${ARRAY_RECORD}<futureMetadata name="XLRICHVALUE">${each(at => `<bk><xlrd:rvb i="${at}"/></bk>`)}</futureMetadata>${ARRAY_CELL}<valueMetadata>${each(at => `<bk><rc t="2" v="${at}"/></bk>`)}</valueMetadata></metadata>`;
};
const structure = (...keys: readonly string[]): string =>
  `<s t="_error">${keys.map(key => `<k n="${key.split(':')[0]}" t="${key.split(':')[1]}"/>`).join('')}</s>`;
const structures = `<rvStructures>${structure('colOffset:i', 'errorType:i', 'rwOffset:i', 'subType:i')}${structure('errorType:i', 'subType:i')}${structure('errorType:i', 'propagated:b')}${structure('errorType:i', 'argument:s', 'subType:i')}</rvStructures>`;
const value = (...values: readonly (readonly [structure: number, ...fields: (string | number)[]])[]): string =>
  `<rvData>${values.map(([s, ...fields]) => `<rv s="${s}">${fields.map(field => `<v>${field}</v>`).join('')}</rv>`).join('')}</rvData>`;

test('each kind of value is read through its structure', () => {
  const state = readRich({
    metadata: records(4),
    value: value([0, 2, 8, 1, 3], [1, 13, 3], [2, 8, 1], [3, 2, 2, 19]),
    structure: structures,
    others: 0,
  });
  assert.deepEqual([...state.byVm.values()].map(keyOf), [
    '#SPILL!|3|1|2',
    '#CALC!|3',
    '#SPILL!|from',
    '#VALUE!|19|of 2',
  ]);
  assert.deepEqual([state.dynamic, state.count, state.why], [true, 4, null]);
  assert.equal(keyOf(null), '');
});

test('what cannot be written again as Excel would says so, and the rest is read all the same', () => {
  const good = { metadata: records(2), value: value([1, 13, 3], [2, 13, 1]), structure: structures, others: 0 };
  const cases: readonly [string, Partial<typeof good>][] = [
    ['another rich-data part', { others: 1 }],
    [
      'a third metadata type',
      { metadata: good.metadata.replace('</metadataTypes>', '<metadataType name="X"/></metadataTypes>') },
    ],
    ['a structure carrying another error', { value: value([1, 13, 3], [1, 8, 1]) }],
    ['an argument that is no number', { value: value([1, 13, 3], [3, 2, 'x', 19]) }],
    ['a dynamic array written otherwise', { metadata: good.metadata.replace('fCollapsed="0"', 'fCollapsed="1"') }],
  ];
  assert.equal(readRich(good).why, null);
  for (const [name, change] of cases) {
    const state = readRich({ ...good, ...change });
    assert.match(state.why ?? '', /^keeps values in its cells/, name);
    assert.equal(keyOf(state.byVm.get(1)), '#CALC!|3', name);
  }
});

test('a dynamic array is known by its cell record', () => {
  const part = `<metadata>${types}${ARRAY_RECORD}${ARRAY_CELL}</metadata>`;
  assert.equal(dynamicCm(part), 1);
  assert.equal(dynamicCm(part.replace('fCollapsed="0"', 'fCollapsed="1"')), null);
  assert.equal(dynamicCm(part.replace('<bk><rc t="1"', '<bk><rc t="2" v="0"/></bk><bk><rc t="1"')), 2);
  assert.equal(dynamicCm(''), null);
});
