/**
 * One start in a process of its own, for the measurement of starts: the browser engine with a page of one word, or the
 * whole program. Prints when the page first drew something, in milliseconds since 1970.
 *
 *   node bench/painted.ts engine|program FOLDER
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DesktopWindow } from '../src/desktop/types.ts';
import { openSmallWindow } from '../test/smallwindow.ts';

const painted = (window: DesktopWindow): Promise<unknown> =>
  window.driver.run(`new Promise(resolve => {
    const look = () => {
      const [paint] = performance.getEntriesByName('first-contentful-paint');
      if (paint) resolve(performance.timeOrigin + paint.startTime); else setTimeout(look, 2);
    };
    look();
  })`);

async function engine(folder: string): Promise<void> {
  mkdirSync(join(folder, 'page'), { recursive: true });
  writeFileSync(join(folder, 'page', 'index.html'), '<!doctype html><p>Calvora');
  const window = await openSmallWindow({
    place: () => ({ width: 1280, height: 860, maximized: true }),
    files: join(folder, 'page'),
    preload: null,
    profile: join(folder, 'engine'),
  });
  await window.load('index.html');
  console.log(await painted(window));
  await window.destroy();
}

async function program(folder: string): Promise<void> {
  const { start } = await import('../src/main/start.ts');
  const running = await start({
    launch: { argv: process.argv.slice(0, 2), folder },
    places: { data: folder, documents: folder, temporary: tmpdir() },
    version: '0',
    headless: true,
  });
  if (running === null) throw new Error('bench: the program runs already');
  console.log(await painted(running.window));
  await running.window.close();
  await running.ended;
}

const [what, folder = ''] = process.argv.slice(2);
await (what === 'engine' ? engine(folder) : program(folder));
process.exit();
