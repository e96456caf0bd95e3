/**
 * Opens templates in the program's own window and keeps a picture of each in `.smoke-shots/templates`:
 *
 *   node scripts/run.js scripts/templates/pictures.ts [--filled] [--pages] [invoice invoice--studio …]
 *
 * A kind alone is shown in Harbour, and without a name all are. With `--filled` the whole example stands in them; with
 * `--pages` the picture is of the first page as it is printed.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Rectangle } from '../../src/desktop/types.ts';
import { settle } from '../../src/hearthkit/smoke.ts';
import { createContext } from '../../src/main/selfcheck/context.ts';
import { openAndDraw } from '../../src/main/selfcheck/corpus.ts';
import { shoot } from '../../src/main/selfcheck/driver.ts';
import { until } from '../../src/main/selfcheck/hands.ts';
import { buildPages } from '../build.ts';
import { equip } from '../system.ts';
import { contents } from './answers.ts';
import { DESIGNS } from './designs.ts';
import { kinds } from './index.ts';
import { laidOut } from './shapes.ts';
import { workbook } from './workbook.ts';

const SHOTS = join(import.meta.dirname, '..', '..', '.smoke-shots', 'templates');

if (!equip('test')) process.exit(1);
await buildPages();
const asked = process.argv.slice(2).filter(word => !word.startsWith('--'));
const [filled, pages] = ['--filled', '--pages'].map(option => process.argv.includes(option));
/**
 * `invoice--studio` becomes the kind and its look; a kind alone leaves the look undefined, and the
 * loop puts in `harbour`.
 */
const names = (asked.length > 0 ? asked : (await kinds()).map(({ id }) => id)).map(name => name.split('--'));
/**
 * A kind asked for in several looks is loaded once.
 */
const written = await kinds([...new Set(names.map(([id]) => id!))]);
mkdirSync(SHOTS, { recursive: true });
/**
 * The workbooks are needed only until they are drawn, so they go into a folder of their own that
 * is removed at the end.
 */
const folder = mkdtempSync(join(tmpdir(), 'calvora-templates-'));
const ctx = createContext();
try {
  const win = await ctx.boot();
  await win.setSize(1400, 1100);
  const js = <Value>(script: string) => win.driver.run(script) as Promise<Value>;
  // Opens the print preview and waits until its first page exists, as there is nothing to measure
  // before that. Only the rectangle of that page is captured.
  const firstPage = async (): Promise<Uint8Array> => {
    win.send('qor:menu-action', { action: 'preview-open' });
    const box = await until(
      () =>
        js<Rectangle | null>(`(() => {
          const page = document.querySelector('#preview-stage > *');
          if (!page) return null;
          const { x, y, width, height } = page.getBoundingClientRect();
          return { x, y, width, height };
        })()`),
      found => found !== null,
    );
    await settle(700);
    const picture = await win.driver.capture(box ?? undefined);
    // All templates share one window, so the preview is closed before the next one is opened.
    await js(`document.getElementById('preview-close').click()`);
    return picture;
  };
  for (const [id, look = 'harbour'] of names) {
    const { title, kind } = written.find(one => one.id === id)!;
    const laid = laidOut(title, kind);
    const design = DESIGNS.find(one => one.id === look)!;
    // The options are part of the name, as in `invoice--studio filled page`, so pictures taken
    // with different options do not replace each other.
    const name = `${id}--${look}${filled ? ' filled' : ''}${pages ? ' page' : ''}`;
    const path = join(folder, `${name}.xlsx`);
    writeFileSync(path, workbook(laid, contents(laid, kind, filled ? 'example' : 'handed out'), design));
    await openAndDraw({ ctx, win, js }, path);
    // Until the grid has drawn at least one text, a picture could show an empty sheet.
    await until(
      () => js<number>('Object.keys(__calvora.grid.drawnText()).length'),
      texts => texts > 0,
    );
    writeFileSync(join(SHOTS, `${name}.png`), pages ? await firstPage() : await shoot(win));
  }
} finally {
  // This runs after a failure too. The program ends first, and then the folder with the workbooks
  // it had open is removed.
  await ctx.end();
  rmSync(folder, { recursive: true, force: true });
}
// Reached only when every picture was taken; an error thrown above leaves after the cleanup.
for (const fault of ctx.faults) console.error(fault);
