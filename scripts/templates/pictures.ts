/**
 * Opens templates in the program's own window and keeps a picture of each in `.smoke-shots/templates`:
 *
 *   node scripts/run.js scripts/templates/pictures.ts invoice [invoice--studio …]     a kind alone is shown in Harbour
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createContext } from '../../src/main/selfcheck/context.ts';
import { openAndDraw } from '../../src/main/selfcheck/corpus.ts';
import { shoot } from '../../src/main/selfcheck/driver.ts';
import { buildPages } from '../build.ts';
import { equip } from '../system.ts';
import { prepareTemplates, TEMPLATES } from './current.ts';
import { kinds } from './index.ts';

const SHOTS = join(import.meta.dirname, '..', '..', '.smoke-shots', 'templates');

if (!equip('test')) process.exit(1);
await buildPages();
await prepareTemplates();
const asked = process.argv.slice(2);
const names = asked.length > 0 ? asked : (await kinds()).map(({ id }) => id);
mkdirSync(SHOTS, { recursive: true });
const ctx = createContext();
try {
  const win = await ctx.boot();
  await win.setSize(1400, 1100);
  const js = <Value>(script: string) => win.driver.run(script) as Promise<Value>;
  for (const name of names) {
    const file = name.includes('--') ? name : `${name}--harbour`;
    await openAndDraw({ ctx, win, js }, join(TEMPLATES, `${file}.xlsx`));
    writeFileSync(join(SHOTS, `${file}.png`), await shoot(win)());
  }
} finally {
  await ctx.end();
}
for (const fault of ctx.faults) console.error(fault);
