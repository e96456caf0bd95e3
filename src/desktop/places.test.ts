import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { findPlaces } from './places.ts';

test('the person’s folders are found where the system says they are', () => {
  const home = mkdtempSync(join(tmpdir(), 'calvora-home-'));
  try {
    const find = (program: string) => findPlaces(program, 'linux', {}, home);
    assert.equal(find('').documents, home);
    mkdirSync(join(home, 'Dokumente'));
    mkdirSync(join(home, '.config'));
    writeFileSync(join(home, '.config', 'user-dirs.dirs'), 'XDG_DOCUMENTS_DIR="$HOME/Dokumente"\n');
    const places = find('Program');
    assert.equal(places.documents, join(home, 'Dokumente'));
    assert.equal(places.data, join(home, '.config', 'Program'));
    assert.ok(existsSync(places.data));
    chmodSync(places.data, 0o755);
    find('Program');
    if (process.platform !== 'win32') assert.equal(statSync(places.data).mode & 0o777, 0o700);

    writeFileSync(join(home, 'file'), '');
    assert.equal(findPlaces('Program', 'linux', { XDG_CONFIG_HOME: join(home, 'file') }, home).data, null);
  } finally {
    rmSync(home, { recursive: true });
  }
});
