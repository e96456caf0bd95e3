/** A summary table found again in its parts, and what of them makes it another than is written here. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { layoutOf } from './summary.ts';
import { cachePart, tablePart } from './summaryparts.ts';
import { summaryIn } from './summaryread.ts';
import type { SummaryField, SummaryRequest } from './types.ts';

const FIELDS: readonly SummaryField[] = [
  { name: 'Town & more', kind: 'text', values: ['Rye', 'Ely', null, 'Rye'] },
  { name: 'Kind', kind: 'text', values: ['b', 'a', 'a', 'a'] },
  { name: 'Sold', kind: 'number', format: 4, values: [1, 2, 3, 4] },
];
const BOTH: SummaryRequest = { down: [0, 1], across: [], value: { field: 2, count: false } };

function partsOf(layout: SummaryRequest): readonly [table: string, cache: string] {
  const grid = layoutOf(FIELDS, layout);
  const own = { fields: FIELDS, layout, grid, corner: { row: 5, col: 2 } };
  const source = { sheet: 'A & B', ref: 'A1:C5' };
  const said = { source, fields: FIELDS, axes: grid.shared, user: 'Ada', date: '46000.5', uid: '{1}' };
  return [tablePart({ name: 'Mine', cacheId: 3, uid: '{2}', ...own }), cachePart(said)];
}

test('a table is read from its parts as it was laid out', () => {
  assert.deepEqual(summaryIn(...partsOf(BOTH)), {
    ...{ name: 'Mine', uid: '{2}', cache: { id: 3, uid: '{1}' }, layout: BOTH },
    area: { top: 5, left: 2, bottom: 13, right: 3 },
    source: { sheet: 'A & B', ref: 'A1:C5' },
    fields: ['Town & more', 'Kind', 'Sold'],
    order: new Map([
      [0, ['Ely', 'Rye', null]],
      [1, ['a', 'b']],
    ]),
    depths: [0, 1, 0, 1, 1, 0, 1],
  });
  const across = { down: [1], across: [0], value: { field: 2, count: true } };
  assert.deepEqual(summaryIn(...partsOf(across))?.layout, across);
});

test('what Excel gave a table beside its place, its items and their numbers is left to it', () => {
  const cases: readonly (readonly [isOurs: boolean, from: string, to: string])[] = [
    [true, '<item x="0"/>', '<item m="1" x="0"/>'],
    [true, ' numFmtId="4"', ''],
    [true, ' refreshedBy="Ada"', ' refreshedBy="Bea" refreshOnLoad="1"'],
    [false, '<item x="0"/>', '<item h="1" x="0"/>'],
    [false, '<item x="0"/>', '<item sd="0" x="0"/>'],
    [false, 'axis="axisRow"', 'axis="axisRow" sortType="descending"'],
    [false, 'name="Sum of Sold"', 'name="Income"'],
    [false, ' baseField', ' subtotal="average" baseField'],
    [false, 'PivotStyleLight16', 'PivotStyleMedium2'],
    [false, ' indent="0"', ' indent="0" chartFormat="1"'],
    [false, '<x14:pivotCacheDefinition/>', '<x14:pivotCacheDefinition pivotCacheId="7"/>'],
    [false, '</cacheField></cacheFields>', '<fieldGroup base="2"/></cacheField></cacheFields>'],
    [false, '<worksheetSource ', '<worksheetSource r:id="rId2" '],
  ];
  for (const [isOurs, from, to] of cases) {
    const parts = partsOf(BOTH);
    const [table, cache] = parts.map(text => text.replace(from, to)) as [string, string];
    assert.notEqual(table + cache, parts.join(''), from);
    assert.equal(summaryIn(table, cache) !== null, isOurs, to);
  }
});

test('words that somebody put in an order of his own stay in it, and new ones follow', () => {
  const { order, shared } = layoutOf(FIELDS, BOTH, new Map([[0, ['Rye', 'Ely']]]));
  assert.deepEqual(
    order.get(0)!.map(place => shared.get(0)![place]),
    ['Rye', 'Ely', null],
  );
  const sorted = layoutOf(FIELDS, BOTH, new Map([[0, ['Rye', null]]]));
  assert.deepEqual(
    sorted.order.get(0)!.map(place => sorted.shared.get(0)![place]),
    ['Ely', 'Rye', null],
  );
});
