// The browser keeps a folder of its own, which outlives the program: nothing of a workbook may stay in it.

import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { bookBytes } from '../../test/package.ts';
import { startAtWork } from '../../test/program.ts';
import { TITLE } from './assets.ts';

const WORDS = {
  held: 'Wagenknecht',
  typed: 'Quittenmus',
  sought: 'Zwetschge',
  secret: 'Rumpelstilz',
  name: 'Gehaltsliste',
};

/** What a file holds. The browser may take it away at any moment. */
function bytesOf(path: string): Buffer {
  try {
    return readFileSync(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return Buffer.alloc(0);
    throw error;
  }
}

/** The files of a folder that hold one of the words, in any of the forms that browsers write text in. */
function holding(folder: string): string[] {
  const found: string[] = [];
  for (const entry of readdirSync(folder, { withFileTypes: true, recursive: true })) {
    if (!entry.isFile()) continue;
    const bytes = bytesOf(join(entry.parentPath, entry.name));
    for (const word of Object.values(WORDS)) {
      if (bytes.includes(word) || bytes.includes(Buffer.from(word, 'utf16le'))) found.push(`${entry.name}: ${word}`);
    }
  }
  return found;
}

test('nothing of a workbook stays in the browser’s own files, however the window ends', async () => {
  const { program, hands, open, documents, leave } = await startAtWork();
  try {
    const cells = `<row r="1"><c r="A1" t="inlineStr"><is><t>${WORDS.held}</t></is></c></row>`;
    await open(
      `${WORDS.name}.xlsx`,
      bookBytes({ sheets: { One: `<worksheet><sheetData>${cells}</sheetData></worksheet>` } }),
    );
    await hands.keys('ArrowDown');
    await hands.write(WORDS.typed);
    await hands.keys('Enter');
    await hands.key('f', { ctrl: true });
    await hands.write(WORDS.sought);
    await hands.keys('Enter');
    await hands.until(`document.getElementById('find-count').textContent === 'Not found'`);
    await hands.run('void qor.setLock(__calvora.book.bookId).then(answer => { globalThis.answer = answer; })');
    await program.window.driver.dialog();
    for (const key of [...WORDS.secret, 'Tab', ...WORDS.secret, 'Enter']) await program.window.driver.press({ key });
    await hands.until('globalThis.answer?.locked');
    await hands.press('#find-input');
    await hands.write(WORDS.typed);
    // The browser writes down some seconds later what it remembers.
    await pause(3000);
    const profile = join(documents, '..', 'settings', TITLE, 'window');
    assert.deepEqual(holding(profile), []);
    await program.window.destroy();
    assert.deepEqual(holding(profile), []);
    const own = join(profile, 'Default');
    assert.deepEqual(
      readdirSync(own).filter(name => name.startsWith('Session')),
      [],
    );
    // The browser has written its settings anew, and ours stand in them.
    const { credentials_enable_service, autofill } = JSON.parse(readFileSync(join(own, 'Preferences'), 'utf8'));
    assert.deepEqual([credentials_enable_service, autofill.profile_enabled], [false, false]);
  } finally {
    await leave();
  }
});
