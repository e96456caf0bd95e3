/**
 * Makes the files that run inside the window, in `build/`: `bridge.js`, the page's end of the bridge, and the folder
 * `page`, all that a window may load. A page is an HTML file in `src/renderer` with a script and a style sheet of the
 * same name, each bundled into one file. The main process needs no build.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const renderer = join(root, 'src', 'renderer');
const output = join(root, 'build');
const stamp = join(output, 'made');

/** When anything in a folder last changed; a file taken away changes its folder. */
function newest(folder: string): number {
  let latest = statSync(folder).mtimeMs;
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    latest = Math.max(latest, entry.isDirectory() ? newest(path) : statSync(path).mtimeMs);
  }
  return latest;
}

function isCurrent(): boolean {
  if (!existsSync(stamp)) return false;
  const sources = [renderer, join(root, 'src', 'bridge')].map(newest);
  const tools = ['package-lock.json', 'scripts/build.ts'].map(file => statSync(join(root, file)).mtimeMs);
  return Math.max(...sources, ...tools) <= statSync(stamp).mtimeMs;
}

/** Builds what changed since the last time. */
export async function buildPages(): Promise<void> {
  if (isCurrent()) return;
  // Most starts build nothing, so its loading is left out of them.
  const { build } = await import('esbuild');
  const started = new Date();
  // Made aside and put in place file by file: a window that loads its page meanwhile finds a whole one.
  const making = join(output, `making-${process.pid}`);
  mkdirSync(join(making, 'page'), { recursive: true });
  mkdirSync(join(output, 'page'), { recursive: true });

  const pages = readdirSync(renderer).filter(name => name.endsWith('.html'));
  const parts = pages
    .flatMap(page => ['.ts', '.css'].map(kind => join(renderer, basename(page, '.html') + kind)))
    .filter(existsSync);
  const common = { bundle: true, target: 'chrome120', logLevel: 'warning', charset: 'utf8' } as const;
  await Promise.all([
    build({
      ...common,
      entryPoints: [join(root, 'src', 'bridge', 'page.ts')],
      outfile: join(making, 'bridge.js'),
      format: 'iife',
      globalName: 'calvoraBridge',
    }),
    build({
      ...common,
      entryPoints: parts,
      outdir: join(making, 'page'),
      format: 'iife',
      loader: { '.svg': 'dataurl' },
    }),
  ]);
  for (const page of pages) cpSync(join(renderer, page), join(making, 'page', page));
  for (const folder of ['page', '.']) {
    for (const file of readdirSync(join(making, folder), { withFileTypes: true })) {
      if (file.isFile()) renameSync(join(making, folder, file.name), join(output, folder, file.name));
    }
  }
  rmSync(making, { recursive: true });
  writeFileSync(stamp, '');
  // What changed while this ran is newer than the stamp, and is built the next time.
  utimesSync(stamp, started, started);
}
