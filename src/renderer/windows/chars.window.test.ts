/** The Character window in the whole program: where a character goes, and what of the typing stays. */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { pageBook } from '../../../test/pagewindow.ts';
import { startAtWork } from '../../../test/program.ts';

const { hands, open, leave, program } = await startAtWork();
after(leave);
const { run, until, press, pressCell, write, key, keys, shown } = hands;

const typing = () => run<string | null>('__calvora.typing?.text ?? null');
const focused = () => run<string>('document.activeElement.id');
const isOpen = () => until(`!document.getElementById('chars').hidden`);
const pick = (name: string) => press(`#chars-list [aria-label="${name}"]`);

test('a character goes in at the caret, over what is marked, and typing goes on behind it', async () => {
  await open('Characters.xlsx', pageBook({ Sheet1: { A1: 'abc', B1: 5 } }));
  await press('#tab-add');
  await pressCell(3, 1);
  await write('5 EUR net');
  await run(`document.getElementById('cell-editor').setSelectionRange(2, 5)`);
  await press('#rb-chars');
  await isOpen();
  assert.equal(await shown('chars-what'), 'Into A3, where you are typing.');
  await pick('Euro');
  await write('!');
  assert.deepEqual([await typing(), await focused()], ['5 €! net', 'cell-editor']);

  // From the menu, and let go again: the caret is where it was.
  program.window.send('qor:menu-action', { action: 'chars-open' });
  await isOpen();
  await keys('Escape');
  await until(`document.activeElement.id === 'cell-editor'`);
  await write('?');
  assert.equal(await typing(), '5 €!? net');
  await keys('Enter');
  await until('__calvora.changes.length === 1');
});

test('with nothing typed it goes after what the cell holds; in the bar and in a formula it stays there', async () => {
  await pressCell(1, 1);
  await press('#rb-chars');
  await isOpen();
  assert.equal(await shown('chars-what'), 'Into A1, after what it holds.');
  await key('ArrowRight');
  await keys('Enter');
  await until('__calvora.typing');
  assert.equal(await typing(), 'abc€');
  await keys('Escape');

  await press('#cellbar-edit');
  await until('__calvora.typing?.inBar');
  await run(`document.getElementById('cellbar-input').select()`);
  await write('="a');
  await press('#rb-chars');
  await isOpen();
  await run(`document.getElementById('chars-code').focus()`);
  await write('D800');
  await keys('Enter');
  assert.match((await shown('chars-said')) ?? '', /not a character this app puts in/);
  assert.equal(await run(`document.getElementById('chars-code').value`), 'D800');
  await hands.readRefusal();
  await write('u+1F600');
  await keys('Enter');
  await write('"');
  assert.deepEqual([await typing(), await focused()], ['="a😀"', 'cellbar-input']);
  await keys('Enter');
  await until('__calvora.changes.length === 2');
});
