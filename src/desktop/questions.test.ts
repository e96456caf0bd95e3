import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { listFolder, makeFolder, nameToOpen, nameToSave } from './questions.ts';

const folder = mkdtempSync(join(tmpdir(), 'calvora-picker-'));
mkdirSync(join(folder, 'Reports'));
for (const name of ['Budget 10.xlsx', 'budget 2.XLSX', 'notes.txt', '~$Budget 10.xlsx', '.hidden.xlsx']) {
  writeFileSync(join(folder, name), 'x'.repeat(2000));
}
after(() => rmSync(folder, { recursive: true }));

const workbooks = { label: 'Workbooks', extensions: ['xlsx', 'xlsm'] };

test('a folder shows its folders, then the files of the kind in the order people count', async () => {
  const { rows, problem } = await listFolder(folder, workbooks);
  assert.equal(problem, null);
  assert.deepEqual(
    rows.map(row => [row.name, row.isFolder, row.size]),
    [
      ['Reports', true, ''],
      ['budget 2.XLSX', false, '2.0 KB'],
      ['Budget 10.xlsx', false, '2.0 KB'],
    ],
  );
  assert.match((await listFolder(join(folder, 'gone'), workbooks)).problem ?? '', /cannot be shown/);
  const inside = join(folder, 'Inside');
  mkdirSync(inside);
  const { nothing, problem: none } = await listFolder(inside, workbooks);
  assert.deepEqual([nothing, none], ['This folder is empty.', null]);
  writeFileSync(join(inside, 'letter.txt'), '');
  assert.match((await listFolder(inside, workbooks)).nothing, /^No file of this kind/);
});

test('a typed name means the file or folder a person would expect', async () => {
  const at = (name: string) => join(folder, name);
  const opened = [
    ['Budget 10.xlsx', { kind: 'file', path: at('Budget 10.xlsx'), exists: true }],
    [' Budget 10 ', { kind: 'file', path: at('Budget 10.xlsx'), exists: true }],
    ['Reports', { kind: 'folder', path: at('Reports') }],
    [folder, { kind: 'folder', path: folder }],
    ['Budget 11', { kind: 'problem', says: 'There is no file “Budget 11” here.' }],
    ['', { kind: 'problem', says: 'Choose a file, or type its name.' }],
  ] as const;
  for (const [typed, expected] of opened) assert.deepEqual(await nameToOpen(folder, typed, workbooks), expected, typed);

  const saved = [
    ['New', { kind: 'file', path: at('New.xlsx'), exists: false }],
    ['New.xlsx.xlsx', { kind: 'file', path: at('New.xlsx'), exists: false }],
    ['Plan 1.2', { kind: 'file', path: at('Plan 1.2.xlsx'), exists: false }],
    ['notes.txt', { kind: 'file', path: at('notes.txt'), exists: true }],
    ['Reports/New', { kind: 'file', path: at('Reports/New.xlsx'), exists: false }],
    ['..', { kind: 'folder', path: join(folder, '..') }],
    ['gone/New', { kind: 'problem', says: 'That folder is not there.' }],
  ] as const;
  for (const [typed, expected] of saved) assert.deepEqual(await nameToSave(folder, typed, workbooks), expected, typed);
  for (const [typed, kind] of [
    ['Q1?', 'problem'],
    ['nul', 'problem'],
    ['Com1.xlsx', 'problem'],
    ['Console', 'file'],
  ] as const) {
    assert.equal((await nameToSave(folder, typed, workbooks, 'win32')).kind, kind, typed);
  }
  // Elsewhere workbooks have such names, and the picker proposes them.
  for (const name of ['nul', 'Q1?', 'Report 10:30 <new>.xlsx']) {
    assert.equal((await nameToSave(folder, name, workbooks, 'linux')).kind, 'file', name);
  }
});

test('a folder is made where the picker is, and nowhere else', async () => {
  const path = join(folder, 'New folder');
  assert.deepEqual(await makeFolder(folder, ' New folder '), { kind: 'folder', path });
  assert.deepEqual(await makeFolder(folder, 'New folder'), { kind: 'folder', path });
  for (const name of ['', '..', '../other', 'a/b', 'notes.txt']) {
    assert.equal((await makeFolder(folder, name)).kind, 'problem', name);
  }
  assert.equal((await makeFolder(folder, 'a:b', 'win32')).kind, 'problem');
});
