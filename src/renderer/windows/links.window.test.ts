/** The window of a cell's link in the whole program, with real keys. */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { CORPUS, makeCorpus } from '../../../test/corpus-maker/index.ts';
import { startAtWork } from '../../../test/program.ts';

makeCorpus();
const { hands, open, leave } = await startAtWork();
const { run, until, key, keys, write, shown, pressCell, press } = hands;
// Reads the workbook once for the single test below, which goes on from cell to cell in it without
// opening it again.
before(() => open('Links.xlsx', readFileSync(join(CORPUS, 'files', 'links.xlsx'))));
after(leave);

const value = (id: string) => run<string>(`document.getElementById('${id}').value`);
const isOpen = () => until(`!document.getElementById('linker').hidden`);
const isShut = () => until(`document.getElementById('linker').hidden`);

// The cell is given by row and then column: 7 and 2 make B7, the name the window must show.
test('a link is put on with the keyboard, followed, and refused where it cannot be', async () => {
  await pressCell(7, 2);
  await until('__calvora.check');
  await key('k', { ctrl: true });
  await isOpen();
  assert.equal(await shown('linker-cells'), 'A link on B7.');
  // A refused address must leave the window open with the typed text still in its box, so that it
  // can be mended.
  await write('ftp://x.example/');
  await keys('Enter');
  await until(`document.getElementById('linker-said').textContent.startsWith('An address starts https://')`);
  assert.equal(await value('linker-address'), 'ftp://x.example/', 'what was typed stays');
  await hands.readRefusal();
  // The refused address is emptied first, so that the place is the one target sent. Moving the
  // focus makes the next typing land in the place box.
  await run(`document.getElementById('linker-address').value = ''; document.getElementById('linker-place').focus()`);
  // The spaces at both ends are there to be trimmed as the link is kept.
  await write(' Sheet1!B5 ');
  await keys('Enter');
  await isShut();
  // With the window shut, the same cell is chosen and the focus is back inside the grid, so the
  // keyboard can go on from there.
  assert.deepEqual(
    await run(`[__calvora.range.name, document.getElementById('grid').contains(document.activeElement)]`),
    ['B7', true],
  );
  await until(`!document.getElementById('open-link').hidden`);
  await press('#open-link');
  await until(`__calvora.range.name === 'B5'`);

  // Both go on B9 in turn, so the second round also tries changing a link that is already there.
  for (const [typed, kept] of [
    ['www.example.com/a', 'http://www.example.com/a'],
    ['ana@example.com', 'mailto:ana@example.com'],
  ]) {
    await pressCell(9, 2);
    await key('k', { ctrl: true });
    await isOpen();
    await run(`document.getElementById('linker-address').select()`);
    await write(typed!);
    await keys('Enter');
    await isShut();
    // Opening the window again fills the box from the workbook, so what is compared is the address
    // as kept and not as typed.
    await key('k', { ctrl: true });
    await isOpen();
    assert.equal(await value('linker-address'), kept);
    await keys('Escape');
    await isShut();
  }
});
