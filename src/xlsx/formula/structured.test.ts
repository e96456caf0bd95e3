import assert from 'node:assert/strict';
import { test } from 'node:test';
import { specItems, structuredArea } from './structured.ts';
import type { TableRecord } from './types.ts';

const TABLE: TableRecord = {
  sheet: 0,
  part: '',
  name: 'Sales',
  displayName: 'Sales',
  area: { top: 1, left: 2, bottom: 8, right: 5 },
  headerRows: 1,
  totalsRows: 1,
  columns: ['Jan', 'Feb', 'Qty#', 'A,[b]'],
};

test('the brackets of a structured reference are read item by item', () => {
  const cases: readonly (readonly [string, unknown])[] = [
    ['[]', []],
    ['[ Amount ]', [{ column: 'Amount', written: ' Amount ' }]],
    ['[#All]', [{ special: '#all' }]],
    ['[[#This Row],[Qty]]', [{ special: '#this row' }, { column: 'Qty' }]],
    ['[[Jan]:[Mar]]', [{ column: 'Jan' }, { span: true }, { column: 'Mar' }]],
    ["[[A,'[b']],[Qty'#]]", [{ column: 'A,[b]' }, { column: 'Qty#' }]],
    ['[[Jan]x]', null],
    ['[[Jan]', null],
  ];
  for (const [spec, items] of cases) assert.deepEqual(specItems(spec), items, spec);
});

test('a structured reference names a block of its table, the whole of it in doubt', () => {
  const shown = (spec: string, from = 3, to = from, table = TABLE): string | null => {
    const area = structuredArea(table, spec, from, to);
    return area === null ? null : `${area.top},${area.left}:${area.bottom},${area.right}`;
  };
  assert.equal(shown('[]'), '2,2:7,5');
  assert.equal(shown('[feb]'), '2,3:7,3');
  assert.equal(shown('[ Feb ]'), '2,3:7,3');
  assert.equal(shown('[[Jan ]:[Feb]]', 3, 3, { ...TABLE, columns: ['x', 'Jan ', 'Feb', 'Jan'] }), '2,3:7,4');
  assert.equal(shown('[[#Headers],[#Data],[Jan]:[Feb]]'), '1,2:7,3');
  assert.equal(shown('[#Totals]'), '8,2:8,5');
  assert.equal(shown('[[#This Row],[Jan]]', 5, 9), '5,2:7,2');
  assert.equal(shown('[[#This Row],[Jan]]', 20), '2,2:7,2');
  assert.equal(shown('[Nobody]'), '1,2:8,5');
  assert.equal(shown('[#Totals]', 3, 3, { ...TABLE, totalsRows: 0 }), null);
  assert.equal(shown('[#Headers]', 3, 3, { ...TABLE, headerRows: 0 }), null);
});
