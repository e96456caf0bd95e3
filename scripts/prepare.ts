/** Before a start: a browser to show the window in, the page built and the templates made. */
import { rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buildPages } from './build.ts';
import { equip, lacking } from './system.ts';
import { prepareTemplates } from './templates/current.ts';

/** As old as the sources that all of it was made from. No start before they change again looks for more. */
const done = join(import.meta.dirname, '..', 'build', 'prepared');

const started = new Date();
rmSync(done, { force: true });
if (!equip('start')) process.exit(1);
await buildPages();
await prepareTemplates();
if (lacking('start').length === 0) {
  writeFileSync(done, '');
  utimesSync(done, started, started);
}
