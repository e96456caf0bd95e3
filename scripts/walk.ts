/**
 * Drives the real window through the walks named, as every full check does with all of them:
 *
 *   node scripts/run.js scripts/walk.ts typing [NAME …]
 */
import { checkItself } from '../src/main/selfcheck/index.ts';
import { WALKS } from '../src/main/selfcheck/walks/index.ts';
import { makeCorpus } from '../test/corpus-maker/index.ts';
import { buildPages } from './build.ts';
import { equip } from './system.ts';
import { prepareTemplates } from './templates/current.ts';

const names = process.argv.slice(2);
if (names.length === 0 || !names.every(name => WALKS.has(name))) {
  console.error(`Name a walk: ${[...WALKS.keys()].join(', ')}`);
  process.exit(2);
}
if (!equip('test')) process.exit(1);
makeCorpus();
await buildPages();
await prepareTemplates();
process.exit(await checkItself(['--ui-smoke', `--only=${names.join()}`]));
