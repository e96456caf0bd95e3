import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTrust, trustedOf } from './macrotrust.ts';
import type { Session } from './session/index.ts';
import { openStore, putSetting } from './store.ts';

const book = (path: string, ...marks: readonly string[]): Session =>
  ({ path, macroMarks: () => marks }) as unknown as Session;

test('a workbook is trusted where it is, with the code that was agreed to', () => {
  const store = openStore(null);
  const { macroTrust, trustMacros } = createTrust(store);
  trustMacros(book('C:\\Books\\Sales.xlsm', 'one'));
  trustMacros(book('C:\\Books\\Other.xlsm', 'one'));
  assert.equal(macroTrust(book('c:\\books\\sales.xlsm', 'one')), 'known');
  assert.equal(macroTrust(book('c:\\books\\sales.xlsm', 'two')), 'changed');
  assert.equal(macroTrust(book('D:\\Sales.xlsm', 'one')), 'new');

  // With a macro recorded, and as it was opened.
  trustMacros(book('c:\\books\\SALES.xlsm', 'two', 'one'));
  for (const mark of ['one', 'two']) assert.equal(macroTrust(book('c:\\books\\sales.xlsm', mark)), 'known');
  trustMacros(book('c:\\books\\SALES.xlsm', 'three'));
  assert.deepEqual(
    trustedOf(store).map(({ project }) => project),
    ['three', 'one'],
  );
  for (let at = 0; at < 500; at++) trustMacros(book(`/book${at}`, 'x'));
  assert.equal(trustedOf(store).length, 500);
  assert.equal(macroTrust(book('C:\\Books\\Other.xlsm', 'one')), 'new');
});

test('a list that cannot be read trusts nothing, and the next yes begins another', () => {
  for (const value of ['no JSON', 'null', '{"files":7}', '{"files":[null,{"path":"/a"},{"path":"/a","project":1}]}']) {
    const store = openStore(null);
    putSetting(store, 'macro-trust', value);
    assert.deepEqual(trustedOf(store), [], value);
    createTrust(store).trustMacros(book('/a', 'one'));
    assert.partialDeepStrictEqual(trustedOf(store), [{ path: '/a', project: 'one' }], value);
  }
});
