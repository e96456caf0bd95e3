import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UpdateState } from '../../bridge/types.ts';
import { updateWords } from '../windows/about.ts';
import { extraWords } from './cells/chosencell.ts';
import { contextItems } from './cells/contextmenu.ts';
import { cellOf } from './cells/links.ts';
import { shadeName } from './ribbon/colours.ts';
import { darkColour } from './sheets/tabs.ts';
import { zoomStep } from './sheets/view.ts';
import { MAX_COL, MAX_ROW } from './state.ts';

const block = (top: number, left: number, bottom: number, right: number) => ({ top, left, bottom, right });

test('the menu over cells and headings offers what can be done there', () => {
  const words = (on: 'cell' | 'row' | 'col', area: ReturnType<typeof block>, heading?: string) =>
    contextItems({ on, block: area }, heading)
      .slice(1)
      .map(group => group.map(([label]) => label));
  const cell = ['Cell look…', 'Note…', 'Link…'];
  assert.deepEqual(words('cell', block(2, 2, 2, 2), 'B1'), [
    ['Insert a row above', 'Delete row 2'],
    ['Insert a column to the left', 'Delete column B'],
    ['Empty this cell'],
    cell,
    ['Sort…', 'Sift…'],
    ['Column width…'],
  ]);
  assert.deepEqual(words('col', block(1, 3, MAX_ROW, 5)), [
    ['Insert 3 columns to the left', 'Delete columns C to E'],
    ['Empty columns C to E'],
    ['Cell look…', 'Column width…', 'Hide columns', 'Bring back columns'],
  ]);
  assert.deepEqual(words('row', block(5, 1, 7, MAX_COL)), [
    ['Insert 3 rows above', 'Delete rows 5 to 7'],
    ['Empty rows 5 to 7'],
    ['Cell look…', 'Row height…', 'Hide rows', 'Bring back rows'],
  ]);
  const everyCell = [['Empty every cell'], cell, ['Sort…'], ['Column width…']];
  assert.deepEqual(words('cell', block(1, 1, MAX_ROW, MAX_COL)), everyCell);
});

test('what a cell carries is said in one line', () => {
  const at = { ref: 'A1', row: 1, col: 1 };
  const note = { ...at, author: null, text: 'Check this' };
  const thread = { ...at, author: 'Ann', words: 'Is it right?', replies: 2, done: true };
  const link = { ...at, range: 'A1', target: '#Notes!A1', tooltip: null, internal: true };
  assert.equal(
    extraWords({ note, thread, link } as unknown as Parameters<typeof extraWords>[0]),
    'Note: Check this · Comment from Ann: Is it right? (2 replies) — resolved · Link: #Notes!A1',
  );
  assert.equal(extraWords({ note: null, thread: null, link: null }), '');
});

test('zoom goes by tens, and colours know their text', () => {
  const steps = [
    [93, 1, 100],
    [93, -1, 90],
    [100, 1, 110],
    [15, -1, 10],
    [10, -1, 10],
    [400, 1, 400],
  ] as const;
  for (const [now, dir, next] of steps) assert.equal(zoomStep(now, dir), next);
  assert.deepEqual(['#002060', '#FFFF00', '#FF0000', '#0070C0'].map(darkColour), [true, false, false, true]);
  assert.equal(shadeName('Accent 1', 0.4), 'Accent 1, 40% lighter');
  assert.equal(shadeName('Dark 1', -0.25), 'Dark 1, 25% darker');
  assert.deepEqual(cellOf('$ab$12:C3'), { row: 12, col: 28 });
  assert.equal(cellOf('Totals'), null);
});

test('the update line says how the next version comes', () => {
  const known = {
    enabled: true,
    platform: 'win32',
    onClose: true,
    state: 'up-to-date',
    found: null,
  } as unknown as UpdateState;
  const cases: readonly (readonly [Partial<UpdateState> | null, RegExp])[] = [
    [null, /^No updates are published/],
    [{ enabled: false, detail: 'no release key pinned in this build' }, /does not check/],
    [{}, /^This is the newest version\. .* installed when you close Calvora\.$/],
    [{ state: 'refused' }, /signature check/],
    [{ state: 'never-checked', onClose: false }, /You choose when to install\.$/],
    [{ found: '2.0.1', onClose: false }, /^Version 2\.0\.1 is ready\. Installing it closes/],
    [{ found: '2.0.1', declined: '2.0.1' }, /not given permission/],
    [{ found: '2.0.1', fetched: '2.0.1' }, /or install it now\.$/],
    [{ found: '2.0.1' }, /is on its way/],
    [{ platform: 'linux' }, /^This is the newest version\. Updates are checked every few hours\.$/],
    [{ platform: 'linux', state: 'check-failed', onClose: false }, /^Updates are checked every few hours\.$/],
    [{ platform: 'linux', found: '2.0.1', fetched: '2.0.1' }, /^Version 2\.0\.1 is ready\. On this system .* website/],
  ];
  for (const [changes, words] of cases) assert.match(updateWords(changes && { ...known, ...changes }), words);
});
