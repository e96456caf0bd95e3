import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isTrusted, trust, trustedOf } from './macrotrust.ts';
import { openStore, putSetting } from './store.ts';

test('a workbook is trusted where it is, with the code that was agreed to', () => {
  const store = openStore(null);
  trust(store, 'C:\\Books\\Sales.xlsm', 'one', 1);
  trust(store, 'C:\\Books\\Other.xlsm', 'one', 2);
  assert.equal(isTrusted(store, 'c:\\books\\sales.xlsm', 'one'), true);
  assert.equal(isTrusted(store, 'c:\\books\\sales.xlsm', 'two'), false);
  assert.equal(isTrusted(store, 'D:\\Sales.xlsm', 'one'), false);

  trust(store, 'c:\\books\\SALES.xlsm', 'two', 3);
  assert.deepEqual(
    trustedOf(store).map(({ project, at }) => [project, at]),
    [
      ['two', 3],
      ['one', 2],
    ],
  );
  for (let at = 0; at < 500; at++) trust(store, `/book${at}`, 'x', at);
  assert.equal(trustedOf(store).length, 500);
  assert.equal(isTrusted(store, 'C:\\Books\\Other.xlsm', 'one'), false);
});

test('a list that cannot be read trusts nothing, and the next yes begins another', () => {
  for (const value of ['no JSON', 'null', '{"files":7}', '{"files":[null,{"path":"/a"},{"path":"/a","project":1}]}']) {
    const store = openStore(null);
    putSetting(store, 'macro-trust', value);
    assert.deepEqual(trustedOf(store), [], value);
    trust(store, '/a', 'one', 1);
    assert.deepEqual(trustedOf(store), [{ path: '/a', project: 'one', at: 1 }], value);
  }
});
