/**
 * Takes every workbook of a folder, or one alone, through a person's work: opened, drawn, its formulas worked out and
 * compared with what Excel stored, changed, saved, checked, opened again, undone to the very bytes it had.
 *
 *   npm run corpus -- [FOLDER | WORKBOOK] [--book NAME] [--function NAME] [--list N] [--functions] [--side N] [--patience SECONDS]
 *
 * Without a folder, the shared one that CALVORA_SHARED names. `--book` takes only the workbooks whose names begin so; the
 * formulas of these, as of one workbook alone, are listed where they are not reproduced. `--function` lists those that call
 * one function, `--list` so many of everything (20). Ends with 1 when anything differed, broke or stopped.
 */
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { availableParallelism, tmpdir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { checkersIn } from './corpus/checked.ts';
import { workAll } from './corpus/processes.ts';
import { HEADINGS, lineOf, totals } from './corpus/table.ts';
import type { BookReport } from './corpus/types.ts';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    book: { type: 'string' },
    function: { type: 'string' },
    functions: { type: 'boolean', default: false },
    list: { type: 'string', default: '20' },
    side: { type: 'string', default: String(availableParallelism()) },
    patience: { type: 'string', default: '600' },
  },
});

const shared = process.env['CALVORA_SHARED'];
const given = positionals[0] ?? (shared === undefined ? null : join(shared, 'corpus'));
const found = given === null ? undefined : statSync(given, { throwIfNoEntry: false });
const checkers = shared === undefined ? [] : checkersIn(shared);

const booksIn = (folder: string): readonly string[] =>
  readdirSync(folder)
    .filter(name => /\.xl[st][xm]$/i.test(name) && !name.startsWith('~$') && name.startsWith(values.book ?? ''))
    .map(name => join(folder, name));

async function run(paths: readonly string[], alone: boolean): Promise<number> {
  const books = paths
    .map(path => ({ name: basename(path), path: resolve(path) }))
    // The largest first: begun last, it would keep everyone waiting.
    .sort((a, b) => statSync(b.path).size - statSync(a.path).size);
  if (books.length === 0) {
    console.error('There is no workbook to work on.');
    return 2;
  }
  const own = mkdtempSync(join(tmpdir(), 'calvora-corpus-'));
  const most = Number(values.list);
  const list = { function: values.function ?? null, all: alone || values.book !== undefined, most };
  const reports: BookReport[] = [];
  const clean = (): void => rmSync(own, { recursive: true, force: true, maxRetries: 5 });
  // Copies of workbooks are not left behind by a run that is stopped.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    process.once(signal, () => {
      clean();
      process.exit(130);
    });
  }
  try {
    console.log(HEADINGS);
    await workAll(
      books.map(book => ({ ...book, folder: own, checkers, list })),
      {
        side: Math.max(1, Number(values.side)),
        patience: Number(values.patience),
        done: report => {
          reports.push(report);
          console.log(lineOf(report));
          for (const formula of report.formulas?.listed ?? []) console.log(`  ${formula}`);
        },
      },
    );
  } finally {
    clean();
  }
  reports.sort((a, b) => (a.name < b.name ? -1 : 1));
  console.log(totals(reports, most, values.functions));
  return reports.some(({ faults, formulas }) => faults.length > 0 || (formulas?.different ?? 0) > 0) ? 1 : 0;
}

if (given === null || found === undefined) {
  console.error('Name a folder of workbooks, or one workbook: npm run corpus -- FOLDER');
  process.exitCode = 2;
} else process.exitCode = await run(found.isFile() ? [given] : booksIn(given), found.isFile());
