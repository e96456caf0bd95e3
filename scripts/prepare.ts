/** Before a start: a browser to show the window in, and the page built. */
import { buildPages } from './build.ts';
import { equip } from './system.ts';

if (!equip('start')) process.exit(1);
await buildPages();
