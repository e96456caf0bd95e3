import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { buildPages } from '../../scripts/build.ts';
import { answersBeside } from '../../test/answers.ts';
import { createWindow } from '../main/window.ts';
import { answersOf } from './handlers.ts';
import { preloadText } from './preload.ts';

test('the page in a real window asks, is answered, and hears', async t => {
  await buildPages();
  const profile = mkdtempSync(join(tmpdir(), 'bridge-test-'));
  const asked: unknown[] = [];
  const answer = answersOf(
    answersBeside({
      closeWorkbook: id => {
        asked.push(id);
        return { closed: true };
      },
      calcMode: () => {
        throw new Error('session: no such book');
      },
    }),
  );
  const window = await createWindow({
    stateDir: null,
    profile,
    headless: true,
    preload: preloadText(readFileSync(join(import.meta.dirname, '..', '..', 'build', 'bridge.js'), 'utf8'), 'qor'),
    onRequest: answer,
  });
  t.after(async () => {
    await window.destroy();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  });
  await window.load('index.html');
  const page = (script: string): Promise<unknown> => window.driver.run(script);

  assert.equal(await page(`document.querySelector('h1').textContent`), 'Quorvel Calvora');
  assert.deepEqual(await page(`qor.closeWorkbook('4')`), { closed: true });
  assert.deepEqual(asked, [4]);
  assert.match(String(await page(`qor.calcMode(1).catch(error => error.message)`)), /no such book/);

  await page(`window.heard = new Promise(resolve => qor.onMenuAction(({ action }) => resolve(action))); null`);
  window.send('qor:menu-action', { action: 'save' });
  assert.equal(await page('window.heard'), 'save');

  // Nothing but the operations is left in the page, and no script can put another object in their place.
  assert.equal(await page(`typeof calvoraBridge !== 'undefined'`), false);
  assert.equal(await page(`try { qor = {}; qor.closeWorkbook = null; } catch {} typeof qor.closeWorkbook`), 'function');
});
