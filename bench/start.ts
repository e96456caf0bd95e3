/**
 * From the command to a drawn start screen, beside what the browser engine itself needs for a page of one word: `node
 * bench/start.ts [rounds]`. Each round starts both, one after the other; the middle of all rounds counts. Both run without
 * a display and on a profile that has been used before.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DesktopWindow } from '../src/desktop/types.ts';
import { openWindow } from '../src/desktop/window.ts';

const root = join(import.meta.dirname, '..');

/** When the page first drew something, in milliseconds since 1970. */
const painted = (window: DesktopWindow): Promise<unknown> =>
  window.driver.run(`new Promise(resolve => {
    const look = () => {
      const [paint] = performance.getEntriesByName('first-contentful-paint');
      if (paint) resolve(performance.timeOrigin + paint.startTime); else setTimeout(look, 2);
    };
    look();
  })`);

async function engineAlone(folder: string): Promise<void> {
  mkdirSync(join(folder, 'page'), { recursive: true });
  writeFileSync(join(folder, 'page', 'index.html'), '<!doctype html><p>Calvora');
  const window = await openWindow({
    title: 'Engine',
    icon: null,
    background: '#ffffff',
    leastWidth: 100,
    leastHeight: 100,
    place: () => ({ width: 1280, height: 860, maximized: true }),
    files: join(folder, 'page'),
    policy: "default-src 'none'",
    preload: null,
    onRequest: () => null,
    onAddress: () => {},
    onFault: () => {},
    profile: join(folder, 'engine'),
    headless: true,
    browser: null,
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

function run(file: string, ...args: readonly string[]): string {
  const env = { ...process.env, NODE_COMPILE_CACHE: join(root, 'node_modules', '.cache', 'compiled') };
  return spawnSync(process.execPath, [join(root, file), ...args], { env, encoding: 'utf8' }).stdout;
}

const middle = (times: readonly number[]): number => [...times].sort((a, b) => a - b)[times.length >> 1] ?? 0;

const [what = '7', folder = ''] = process.argv.slice(2);
if (what === 'engine') await engineAlone(folder);
else if (what === 'program') await program(folder);
else {
  const own = mkdtempSync(join(tmpdir(), 'calvora-bench-'));
  const timed = (...steps: readonly (readonly [string, ...string[]])[]): number => {
    const begun = Date.now();
    return Number(steps.map(step => run(...step)).at(-1)) - begun;
  };
  const engine = () => timed(['bench/start.ts', 'engine', own]);
  const whole = () => timed(['scripts/prepare.ts'], ['bench/start.ts', 'program', own]);
  engine();
  whole();
  const rounds = Array.from({ length: Number(what) }, () => ({ engine: engine(), whole: whole() }));
  const [alone, all] = [middle(rounds.map(round => round.engine)), middle(rounds.map(round => round.whole))];
  console.log(`engine alone ${alone} ms, the program's start screen ${all} ms: ${all - alone} ms more`);
  rmSync(own, { recursive: true, force: true, maxRetries: 5 });
}
process.exit();
