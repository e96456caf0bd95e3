import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ActionName } from '../bridge/actions.ts';
import type { Menu, MenuEntry } from '../desktop/types.ts';
import { type MenuOptions, template } from './menu.ts';

const sent: ActionName[] = [];
const menu = (options: Partial<MenuOptions> = {}): Menu =>
  template({ command: action => sent.push(action), ...options });

const all = (entries: Menu): MenuEntry[] =>
  entries.flatMap(entry => (entry.kind === 'submenu' ? [entry, ...all(entry.entries)] : [entry]));
const items = (entries: Menu) => all(entries).filter(entry => entry.kind === 'item');
const labels = (entries: Menu) => entries.map(entry => ('label' in entry ? entry.label : '—'));
const submenu = (entries: Menu, label: string): Menu => {
  const found = all(entries).find(entry => entry.kind === 'submenu' && entry.label === label);
  return found?.kind === 'submenu' ? found.entries : [];
};

test('without a workbook only what needs none can be chosen', () => {
  const shown = menu({ canBeChosen: () => true });
  assert.equal(items(shown).length, 151);
  for (const item of items(shown)) if (item.enabled) item.choose();
  assert.deepEqual(sent, ['new-workbook', 'open-workbook', 'default-choose', 'select-all', 'full-screen', 'about']);
  const open = all(shown).flatMap(entry => (entry.kind === 'submenu' && entry.enabled ? [entry.label] : []));
  assert.deepEqual(
    open.filter(label => !labels(shown).includes(label)),
    ['Shape', 'Chart'],
  );
  assert.ok(items(menu({ hasWorkbook: () => true })).every(({ enabled }) => enabled));
});

test('a key stands for one item, and none reloads the page or opens its tools', () => {
  const keys = items(menu()).flatMap(({ key }) => key ?? []);
  assert.equal(new Set(keys).size, keys.length);
  for (const key of ['F5', 'Ctrl+R', 'F12', 'Ctrl+Shift+I']) {
    const taken = items(menu()).find(item => item.key === key)?.label;
    assert.ok(taken === undefined || ['Fill right', 'Save as…'].includes(taken));
  }
});

test('becoming the program for spreadsheets is offered only where Windows lists this copy', () => {
  const ends = (options: Partial<MenuOptions>) => labels(submenu(menu(options), 'File')).slice(-4);
  assert.deepEqual(ends({}), ['Print…', '—', 'Close workbook', 'Quit']);
  assert.deepEqual(ends({ canBeChosen: () => true }), [
    'Close workbook',
    '—',
    'Open spreadsheets with Calvora…',
    'Quit',
  ]);
});

test('what Excel calls otherwise says so', () => {
  for (const [label, tip] of [
    ['Pin above and left of this cell', 'In Excel: Freeze panes'],
    ['Join cells', 'In Excel: Merge'],
    ['Bold', undefined],
  ] as const) {
    const entry = all(menu()).find(one => 'label' in one && one.label === label);
    assert.equal(entry && 'tip' in entry ? entry.tip : undefined, tip);
  }
});
