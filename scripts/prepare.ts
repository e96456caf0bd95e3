/** Before a start: a browser to show the window in, the page built and the templates made. */
import { buildPages } from './build.ts';
import { equip } from './system.ts';
import { prepareTemplates } from './templates/current.ts';

if (!equip('start')) process.exit(1);
await buildPages();
await prepareTemplates();
