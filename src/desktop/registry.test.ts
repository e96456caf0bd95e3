/*
 * Puts registry queries through a runner that only records them and returns fixed text, so no
 * process is started; the parsers then read that same text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { askRegistry, type QueryProcess, queryRegistry, registryBytes, registryText } from './registry.ts';

test('the registry is asked through tools named in full, and only on Windows', async () => {
  const asked: QueryProcess[] = [];
  const run = (query: QueryProcess) => {
    asked.push(query);
    return '\r\nHKEY_CURRENT_USER\\Control Panel\\International\r\n    sCurrency    REG_SZ    £ \r\n    sList    REG_SZ    \r\n';
  };
  const key = 'HKCU\\Control Panel\\International';
  const output = queryRegistry(key, null, 'win32', run);
  // Names match whatever their case, and the spaces around £ are no part of the value. An entry
  // with nothing after its type gives null, just like one that is missing.
  assert.equal(registryText(output, 'scurrency'), '£');
  assert.equal(registryText(output, 'sList'), null);
  assert.equal(registryText(output, 'sShortDate'), null);
  assert.match(asked[0]!.program, /System32\\cmd\.exe$/);
  assert.match(
    asked[0]!.args[3]!,
    /^"\S+\\System32\\chcp\.com 65001 >nul & \S+\\System32\\reg\.exe query "HKCU\\Control/,
  );
  assert.match(asked[0]!.folder, /System32$/);

  assert.equal(queryRegistry(key, 'a" & calc', 'win32', run), null);
  assert.equal(queryRegistry(key, null, 'linux', run), null);
  // The quote in the value and the other platform were both turned down before `run` was called.
  assert.equal(asked.length, 1);
  // Without waiting, and in the view where what is installed for everybody stands.
  assert.equal(await askRegistry(key, 'sList', 'win32', async query => run(query)), output);
  assert.match(asked[1]!.args[3]!, / \/v "sList" \/reg:64"$/);
  // A runner that fails gives null and does not reject.
  assert.equal(await askRegistry(key, null, 'win32', () => Promise.reject(new Error('too late'))), null);
  assert.deepEqual([...(registryBytes('\r\n    Default DevMode    REG_BINARY    00FF10\r\n') ?? [])], [0, 255, 16]);
});
