/**
 * The program's entry. What the runtime makes of the sources is kept in the data folder, so that later starts need not make
 * it again; everything else is imported after that is settled.
 */
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { findPlaces, programFacts } from '../desktop/places.ts';
import type { Launch } from '../desktop/types.ts';
import { TITLE } from './assets.ts';

if (process.argv.some(argument => argument === '--smoke' || argument === '--ui-smoke')) {
  const { checkItself } = await import('./selfcheck/index.ts');
  process.exit(await checkItself(process.argv));
}

const places = findPlaces(TITLE);
const { version } = programFacts(join(import.meta.dirname, '..', '..'));
if (places.data !== null) enableCompileCache(join(places.data, 'compiled'));

const { initCrashReporter, watchProcess } = await import('./crashlog.ts');
const { start } = await import('./start.ts');

const reporter = places.data === null ? null : initCrashReporter(join(places.data, 'crash-reports.jsonl'), version);
if (reporter !== null) watchProcess(reporter);

try {
  for (let launch: Launch | null = { argv: process.argv, folder: process.cwd() }; launch !== null; ) {
    const report = (error: unknown): void => reporter?.record(error, { where: 'main' });
    const running = await start({ launch, places, version, report });
    launch = running && (await running.ended);
  }
  process.exit();
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}
