import assert from 'node:assert/strict';
import { test } from 'node:test';
import { binner, opener } from './outside.ts';

test('addresses and files reach the system’s tools as arguments, never as part of a command', () => {
  const address = 'https://example.com/?a=1&b="c"';
  assert.deepEqual(
    opener(address, 'linux', () => true),
    { program: '/usr/bin/xdg-open', args: [address] },
  );
  assert.equal(
    opener(address, 'linux', () => false),
    null,
  );
  assert.equal(opener(address, 'win32')?.args.at(-1), address);
  assert.deepEqual(binner('/a/-rf.xlsx', 'linux', () => true)?.args, ['trash', '--', '/a/-rf.xlsx']);
  const path = "C:\\it's; calc.xlsx";
  const windows = binner(path, 'win32')!;
  assert.ok(!windows.args.join(' ').includes(path));
  assert.deepEqual(windows.environment, { CALVORA_BIN: path });
});
