/*
 * Exercises the list of recent workbooks against real stores and real files: what is trimmed, how
 * a row's missing state changes between listings, and what happens when a drive is silent. It also
 * covers stored settings and the tokens that stand for paths. The tests share one temporary
 * folder, removed at the end, so each uses file names of its own. Times are mostly passed in as
 * small numbers, which makes order and missingAt exact.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, type Stats, statSync, writeFileSync } from 'node:fs';
import type { stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { versionOf } from '../hearthkit/store.ts';
import { Handles } from './handles.ts';
import { forget, KEEP_RECENT, list, remember, setPinned } from './recents.ts';
import { MIGRATIONS, MODULE, TABLES } from './schema.ts';
import { keepValue, keptValue, openStore, putSetting } from './store.ts';

const folder = mkdtempSync(join(tmpdir(), 'calvora-recents-'));
after(() => rmSync(folder, { recursive: true }));

/**
 * An empty file will do, because a listing only asks for its status and never opens it.
 */
const file = (name: string): string => {
  writeFileSync(join(folder, name), '');
  return join(folder, name);
};

test('a workbook opened again keeps its pin, and the newest fifty besides stay', async () => {
  const store = openStore(null);
  const pinned = file('Pinned.xlsx');
  remember(store, pinned, 1);
  assert.equal(setPinned(store, pinned, true), true);
  // Times 2 to 53 add 52 unpinned rows; trimming to 50 drops 2 and 3, so 4.csv is the oldest left.
  for (let at = 2; at <= KEEP_RECENT + 3; at++) remember(store, `/gone/${at}.csv`, at);
  // Opening it again takes the update branch, which leaves the pin alone.
  remember(store, pinned, 100);
  const rows = await list(store, { limit: 1000 });
  assert.equal(rows.length, KEEP_RECENT + 1);
  assert.deepEqual([rows[0]?.label, rows[0]?.pinned, rows[0]?.openedAt], ['Pinned.xlsx', true, 100]);
  assert.deepEqual([rows[1]?.label, rows.at(-1)?.label], ['53.csv', '4.csv']);
  assert.throws(() => remember(store, '/gone/old.xls'), /not a path this app opens/);
  assert.deepEqual(
    [forget(store, pinned), forget(store, pinned), setPinned(store, pinned, true)],
    [true, false, false],
  );
});

test('a missing file stays listed since when it was missing, and comes back', async () => {
  const store = openStore(null);
  // The capitals matter: extensions are compared in lower case.
  const path = file('Away.XLSX');
  remember(store, path);
  const state = async (now: number) => {
    const [row] = await list(store, { now });
    return [row?.available, row?.missingAt, row?.reason];
  };
  assert.deepEqual(await state(1), [true, null, null]);
  rmSync(path);
  const gone = 'It is not where it was. It may have been moved, renamed or deleted.';
  assert.deepEqual(await state(2), [false, 2, gone]);
  // The first time it was found missing is kept, so a listing at 3 still says 2.
  assert.deepEqual(await state(3), [false, 2, gone]);
  mkdirSync(path);
  assert.deepEqual(await state(4), [false, 2, 'There is a folder at this location now, not a file.']);
  rmSync(path, { recursive: true });
  file('Away.XLSX');
  assert.deepEqual(await state(5), [true, null, null]);
});

test('a drive that does not answer keeps nobody waiting, and its files stay as they were', async () => {
  const store = openStore(null);
  const [there, gone] = [file('There.xlsx'), file('Gone.xlsx')];
  remember(store, there, 2);
  remember(store, gone, 1);
  rmSync(gone);
  // This listing writes 5 as the time the file went missing, which the silent drive below must not
  // change.
  await list(store, { now: 5 });
  const { promise, resolve } = Promise.withResolvers<Stats>();
  // The promise stays pending, so the listing gives up after its 500 milliseconds and falls back
  // on what each row held.
  const rows = await list(store, { ask: (() => promise) as unknown as typeof stat });
  assert.deepEqual(
    rows.map(({ available, missingAt, reason }) => [available, missingAt, reason]),
    [
      [true, null, null],
      [false, 5, 'It could not be reached where it is.'],
    ],
  );
  // The next listing queues behind the question still open for this drive, so without an answer
  // here it would time out too.
  resolve(statSync(there));
  assert.equal((await list(store))[1]?.reason, 'It is not where it was. It may have been moved, renamed or deleted.');
});

test('the database holds its four tables, and a setting is kept cut or whole', () => {
  const path = join(folder, 'calvora.db');
  const store = openStore(path);
  keepValue(store, 'updates', 'x'.repeat(60));
  putSetting(store, 'macro-trust', 'y'.repeat(60));
  keepValue(store, 'empty', null);
  store.close();
  // Opening the file a second time shows that the values were written to disk.
  const again = openStore(path);
  assert.equal(versionOf(again.db, MODULE), MIGRATIONS.length);
  const tables = again.db.prepare(`SELECT name FROM sqlite_schema WHERE type = 'table' AND name <> 'schema_versions'`);
  assert.deepEqual(
    tables
      .all()
      .map(({ name }) => name)
      .sort(),
    [...TABLES].sort(),
  );
  assert.deepEqual(
    ['updates', 'macro-trust', 'empty', 'none'].map(name => keptValue(again, name)?.length ?? null),
    [40, 60, null, null],
  );
  again.close();
  assert.equal(keptValue(again, 'updates'), null);
});

test('a path has one token for the run, until it is taken off the list', () => {
  const handles = new Handles();
  const token = handles.for('/a/B.xlsx');
  assert.equal(handles.for('/a/B.xlsx'), token);
  assert.notEqual(handles.for('/a/b.xlsx'), token);
  assert.equal(handles.resolve(token), '/a/B.xlsx');
  assert.deepEqual([handles.resolve('/a/B.xlsx'), handles.resolve(null)], [null, null]);
  // The size left is 1 because /a/b.xlsx, differing only in case, has an entry of its own.
  assert.deepEqual([handles.drop('/a/B.xlsx'), handles.drop('/a/B.xlsx'), handles.size], [true, false, 1]);
  assert.equal(handles.resolve(token), null);
});
