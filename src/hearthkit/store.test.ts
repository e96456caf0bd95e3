/*
 * Runs the store against real SQLite files in one temporary folder, each test under file names of
 * its own. Stores are opened, closed and opened again on the same path, because what counts is
 * what the file still holds: which migrations ran, which rows stand, and whether a damaged file
 * was put aside or a sound one left in its place.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { BaseStore, openOrRenew, versionOf } from './store.ts';

const folder = mkdtempSync(join(tmpdir(), 'store-test-'));
after(() => rmSync(folder, { recursive: true, force: true }));

const FIRST = 'CREATE TABLE pins (path TEXT PRIMARY KEY, at INTEGER NOT NULL)';
const SECOND = 'ALTER TABLE pins ADD COLUMN label TEXT';

test('each module runs its own migrations, each once', () => {
  const path = join(folder, 'modules.db');
  const open = (module: string, migrations: readonly string[]) => new BaseStore(path, { module, migrations });
  open('sheets', [FIRST]).close();
  open('words', ['CREATE TABLE words (word TEXT)']).close();
  // One migration is recorded for this module, so the loop starts at index 1 and runs only SECOND.
  // Running FIRST again would throw, as the table exists.
  const store = open('sheets', [FIRST, SECOND]);
  store.db.prepare('INSERT INTO pins (path, at, label) VALUES (?, ?, ?)').run('/a.xlsx', 1, 'a');
  assert.equal(versionOf(store.db, 'sheets'), 2);
  assert.equal(versionOf(store.db, 'words'), 1);
  assert.equal(versionOf(store.db, 'others'), 0);
  store.close();
  assert.equal(open('sheets', [FIRST, SECOND]).db.prepare('SELECT count(*) AS n FROM pins').get()?.['n'], 1);
});

test('a migration or transaction that fails leaves nothing behind', () => {
  const path = join(folder, 'whole.db');
  // The table is made before the second statement fails. Were it not rolled back, the next store
  // on this path would fail on FIRST.
  const half = `${FIRST}; INSERT INTO nowhere VALUES (1)`;
  assert.throws(() => new BaseStore(path, { module: 'm', migrations: [half] }));
  const store = new BaseStore(path, { module: 'm', migrations: [FIRST] });
  const add = store.db.prepare('INSERT INTO pins (path, at) VALUES (?, 0)');
  assert.throws(
    () =>
      store.transaction(() => {
        add.run('x');
        // The inner call finds a transaction open and merely runs its work, so "y" is undone
        // together with "x" by the outer rollback.
        store.transaction(() => add.run('y'));
        throw new Error('stop');
      }),
    /stop/,
  );
  assert.deepEqual(store.db.prepare('SELECT * FROM pins').all(), []);
  assert.equal(
    store.transaction(() => add.run('z').changes),
    1,
  );
  store.close();
});

test('a damaged database is put aside and a new one made', () => {
  const schema = { module: 'm', migrations: [FIRST] };
  const path = join(folder, 'damaged.db');

  const store = new BaseStore(path, schema);
  const add = store.db.prepare('INSERT INTO pins (path, at) VALUES (?, 0)');
  store.transaction(() => {
    for (let n = 0; n < 2000; n++) add.run(`/a folder with a name/workbook ${n}.xlsx`);
  });
  // Closing the last connection folds the write-ahead log into the main file, so the bytes read
  // next are the whole database.
  store.close();
  const sound = readFileSync(path);

  // With SQLite's usual pages of 4096 bytes this overwrites pages 3 to 10 and spares the header on
  // page 1. `Buffer.from` copies, so `sound` stays whole for the last check.
  const torn = Buffer.from(sound).fill(0x5a, 8192, 40960);
  const cases: readonly (readonly [string, Buffer])[] = [
    ['not a database', Buffer.from('This is a text file, long enough to be read as a page.'.repeat(40))],
    ['pages overwritten', torn],
    ['cut short', sound.subarray(0, sound.length / 2)],
  ];
  for (const [name, bytes] of cases) {
    writeFileSync(path, bytes);
    const renewed = openOrRenew(path, schema);
    assert.ok(renewed !== null, name);
    assert.equal(renewed.db.prepare('SELECT count(*) AS n FROM pins').get()?.['n'], 0, name);
    // Closed before the next round overwrites the file, so that no log of this store is left
    // beside other bytes.
    renewed.close();
    assert.deepEqual(readFileSync(`${path}.damaged`), bytes, name);
  }

  writeFileSync(path, sound);
  const kept = openOrRenew(path, schema);
  assert.equal(kept?.db.prepare('SELECT count(*) AS n FROM pins').get()?.['n'], 2000);
  kept?.close();
});

test('without a place for a database there is none, and a fault of the schema costs nobody their data', () => {
  assert.equal(openOrRenew(join(folder, 'no such folder', 'x.db'), { module: 'm', migrations: [] }), null);
  const path = join(folder, 'kept.db');
  new BaseStore(path, { module: 'm', migrations: [FIRST] }).close();
  // A syntax error has SQLite's code 1, which counts as damage, so the file is first moved aside.
  // The new database fails on the same text, and the old file is moved back over it.
  assert.equal(openOrRenew(path, { module: 'm', migrations: [FIRST, 'CREATE NONSENSE'] }), null);
  const again = new BaseStore(path, { module: 'm', migrations: [FIRST] });
  assert.equal(versionOf(again.db, 'm'), 1);
  again.close();
  assert.equal(existsSync(`${path}.damaged`), false);
});
