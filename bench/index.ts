/**
 * Every promise of speed, measured: one line each, as a ratio to the work that nobody can avoid.
 *
 *   npm run bench -- [TOPIC …]
 *
 * Topics are the modules here that export `measures`. Each runs in a process of its own, so that none inherits another's
 * memory. Ends with 1 when a promise is not kept. Those given in milliseconds are meant for an idle machine: on
 * a busy one they are printed, and prove nothing.
 */
import { spawnSync } from 'node:child_process';
import { availableParallelism, loadavg } from 'node:os';
import type { Limit, Measure, Times } from './measure.ts';

const TOPICS = [
  'numbers',
  'read',
  'formulas',
  'write',
  'typing',
  'stops',
  'tools',
  'lines',
  'totals',
  'rows',
  'sheets',
  'names',
  'notes',
  'looks',
  'lists',
  'day',
  'filled',
  'locks',
  'screens',
  'sources',
  'save',
  'text',
  'grid',
  'charts',
  'things',
  'macros',
  'summaries',
  'start',
  'pages',
  'printing',
  'large',
];

/** The memory that Node takes on a computer with less than 15 GB, where a topic is about what fits there. */
const MEMORY: { readonly [topic: string]: string } = { large: '--max-old-space-size=2048' };

const kept = (limit: Limit, { took, unavoidable }: Times): boolean => {
  if ('times' in limit) return took < Math.max(limit.times * unavoidable, unavoidable + (limit.orMore ?? 0));
  return took < ('ms' in limit ? limit.ms : unavoidable + limit.more);
};

const busy = (): boolean => loadavg()[0]! > availableParallelism() / 2;

/** What is to be said of a promise, and whether it is broken. */
function verdictOn(limit: Limit | null, times: Times): { readonly words: string; readonly broken: boolean } {
  if (limit === null) return { words: 'no promise', broken: false };
  const words = limitWords(limit);
  if (kept(limit, times)) return { words, broken: false };
  return 'times' in limit || !busy()
    ? { words: `${words}  NOT KEPT`, broken: true }
    : { words: `${words}  not kept on this busy machine`, broken: false };
}

const limitWords = (limit: Limit): string => {
  if ('times' in limit) return `under ${limit.times} ×${limit.orMore ? ` or ${limit.orMore} ms more` : ''}`;
  const ms = 'ms' in limit ? limit.ms : limit.more;
  return `under ${ms < 1000 ? `${ms} ms` : `${ms / 1000} s`}${'more' in limit ? ' more' : ''}`;
};

const figure = (value: number): string => (value >= 99.5 ? value.toFixed(0) : value.toPrecision(2));

function lineOf({ what, beside, unit = 'ms' }: Measure, times: Times, verdict: string): string {
  const ratio = `${figure(times.took / times.unavoidable)} ×`;
  return `${what.padEnd(58)}${`${figure(times.took)} ${unit}`.padStart(10)}${ratio.padStart(10)} ${beside.padEnd(44)}${verdict}`;
}

async function measureAll(topic: string): Promise<void> {
  const { measures } = (await import(`./${topic}.ts`)) as { readonly measures: readonly Measure[] };
  for (const each of measures) {
    try {
      const times = await each.measure();
      const { words, broken } = verdictOn(each.promised, times);
      console.log(lineOf(each, times, words));
      if (broken) process.exitCode = 1;
    } catch (error) {
      console.log(`${each.what.padEnd(58)} NOT MEASURED: ${error instanceof Error ? error.message : error}`);
      process.exitCode = 1;
    }
  }
}

const [first, ...more] = process.argv.slice(2);
if (first === '--here') await measureAll(more[0]!);
else {
  const asked = first === undefined ? TOPICS : [first, ...more];
  const unknown = asked.filter(topic => !TOPICS.includes(topic));
  if (unknown.length > 0) {
    console.error(`There is no measurement called ${unknown.join(', ')}. There are ${TOPICS.join(', ')}.`);
    process.exit(2);
  }
  for (const topic of asked) {
    const options = MEMORY[topic] === undefined ? [] : [MEMORY[topic]];
    const { status } = spawnSync(process.execPath, [...options, import.meta.filename, '--here', topic], {
      stdio: 'inherit',
    });
    if (status !== 0) process.exitCode = 1;
  }
  console.log(`The machine's load is ${loadavg()[0]!.toFixed(0)} now.`);
}
