/**
 * The pieces of a start checked without a window, on a database and a crash log of their own: nothing of the person's is
 * touched.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { APPS, SmokeRun } from '../../hearthkit/smoke.ts';
import { type BaseStore, versionOf } from '../../hearthkit/store.ts';
import * as client from '../../hearthkit/updates.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import { initCrashReporter } from '../crashlog.ts';
import { forget, list, remember, setPinned } from '../recents.ts';
import { MIGRATIONS, MODULE, POSTREL_TABLES, TABLES } from '../schema.ts';
import { openStore } from '../store.ts';
import { Updater } from '../updater/policy.ts';
import { corpusFile } from './corpus.ts';
import { stepsOf } from './driver.ts';

/**
 * Step 18 opens this corpus file without a password. If plain.xlsx was found and this one was not,
 * the step throws instead of passing as skipped.
 */
const LOCKED = 'protected.xlsx';

/**
 * Asks SQLite itself which tables exist, leaving out indexes and views. The answer is taken once,
 * right after the first open, and steps 5, 6 and 12 all work on that one list.
 */
const tables = ({ db }: BaseStore): string[] =>
  db
    .prepare("SELECT name FROM sqlite_master WHERE type = 'table'")
    .all()
    .map(({ name }) => String(name));

/**
 * Takes away the -wal and -shm files SQLite may keep beside a database as well, so that step 20
 * finds nothing of the old one. With force a file that is not there is no error, which lets the
 * cleanup call this again after step 19.
 */
function removeDatabase(file: string): void {
  for (const companion of ['', '-wal', '-shm']) rmSync(file + companion, { force: true });
}

/** Answers the exit code. */
export async function run(version: string): Promise<number> {
  const smoke = new SmokeRun();
  // Bound, because the steps call it as a bare function and it would otherwise lose its this.
  const say = smoke.say.bind(smoke);
  const step = stepsOf('smoke');
  // mkdtempSync makes a new folder for each run, so two runs at the same time share neither
  // database nor crash log.
  const scratch = mkdtempSync(join(tmpdir(), 'qor-calvora-smoke-'));
  const file = join(scratch, 'calvora.db');
  // Holds whichever database is open at the moment, for the cleanup to close: the first one, null
  // once step 19 has closed it, then the one step 20 opens.
  let store: BaseStore | null = null;
  const rowsOf = (kept: BaseStore) => list(kept, { limit: 500 });

  // The steps build on each other and must keep their order: 8 to 11 follow one file through the
  // list, 13 to 15 follow one crash report, and 20 needs the deletion made in 19.
  try {
    const first = (store = openStore(file));
    const found = tables(first);
    await step(2, async () => say(existsSync(file), 'database opens', file));
    await step(3, async () => {
      say(first.schemaModule === MODULE, "schema is namespaced as calvora, not postrel's", first.schemaModule);
    });
    await step(4, async () => {
      // The version counts migrations: with three in the list, the number read back has to be 3.
      const ran = versionOf(first.db, MODULE);
      say(ran === MIGRATIONS.length, 'migrations applied', `calvora v${ran}`);
    });
    await step(5, async () => {
      const missing = TABLES.filter(name => !found.includes(name));
      say(missing.length === 0, 'the calvora tables exist', missing.join(', '));
    });
    await step(6, async () => {
      const strangers = POSTREL_TABLES.filter(name => found.includes(name));
      say(strangers.length === 0, '⛔ and NO postrel tables came with them', strangers.join(', '));
    });
    // Has to come before step 8, which puts the first file on the list.
    await step(7, async () => say((await list(first)).length === 0, 'the recents list is empty and readable'));

    const budget = join(scratch, 'Budget.xlsx');
    await step(8, async () => {
      writeFileSync(budget, 'a placeholder. ⛔ the recents module never reads these bytes.');
      remember(first, budget);
      setPinned(first, budget, true);
      const [row] = await list(first);
      // If the list came back empty, row is undefined and the check fails without throwing, since
      // the && stops before row.pinned is read.
      say(
        row?.available === true && row.pinned && row.label === 'Budget.xlsx',
        'a file that is there is listed, pinned and available',
        row?.label,
      );
    });
    await step(9, async () => {
      // The time is set a second ahead, so that this opening is later than the one in step 8 even
      // if both fall in the same millisecond.
      remember(first, budget, Date.now() + 1000);
      say((await list(first))[0]?.pinned === true, '⛔ and opening it again does NOT quietly unpin it');
    });
    await step(10, async () => {
      // Only the file goes, not its row: the list has to find out for itself that the path leads
      // nowhere.
      rmSync(budget);
      const row = (await rowsOf(first)).find(({ path }) => path === budget);
      say(
        row?.available === false && row.reason?.includes('moved, renamed or deleted') === true,
        '⛔ a deleted file stays on the list and says why it cannot be opened',
        row?.reason ?? '',
      );
    });
    await step(11, async () => {
      forget(first, budget);
      say(!(await rowsOf(first)).some(({ path }) => path === budget), 'removing it from the list removes it');
    });
    await step(12, async () => {
      // Goes by the declared type of each column, in any letter case. One match gives
      // 'secrets.sealed'; a second blob column in any table would lengthen the joined text and
      // fail the check.
      const blobs = found.flatMap(table =>
        first.db
          .prepare('SELECT name, type FROM pragma_table_info(?)')
          .all(table)
          .filter(({ type }) => /blob/i.test(String(type)))
          .map(({ name }) => `${table}.${name}`),
      );
      say(
        blobs.join() === 'secrets.sealed',
        '⛔ the only bytes this database can hold are an OS-sealed credential',
        blobs.join(', '),
      );
    });

    const log = join(scratch, 'crash-reports.jsonl');
    const reporter = initCrashReporter(log, version);
    await step(13, async () => {
      reporter.record(new Error('a smoke-test crash'), { where: 'smoke' });
      const written = existsSync(log) && readFileSync(log, 'utf8').includes('smoke');
      say(written, 'a crash report is written to this machine', log);
    });
    // Exactly one, because the log is new and step 13 recorded a single error.
    await step(14, async () => say(reporter.pending().length === 1, 'and waits for a per-report decision'));
    await step(15, async () => {
      reporter.discardAll();
      say(
        reporter.pending().length === 0 && !existsSync(log),
        '⛔ and discarding really deletes the FILE, not just the queue',
      );
    });
    await step(16, async () => {
      // Each key gets an Updater of its own, so the two answers cannot influence each other. It is
      // stopped straight after starting, and the host is this machine itself.
      const stateWith = (publicKey: string): string => {
        const updater = new Updater({ currentVersion: version, client, publicKey, host: 'https://127.0.0.1' });
        updater.start();
        updater.stop();
        return updater.status().state;
      };
      const [pinned, none] = [stateWith('a release key'), stateWith('')];
      say(
        pinned !== 'disabled' && none === 'disabled',
        'updates are on when a release key is pinned, and off without one',
        `${pinned}, ${none}`,
      );
    });
    await step(17, async () => {
      const brand = APPS.calvora;
      say(
        brand?.accent === '#0891b2' && brand.icon === 'calvora',
        'the brand entry is the cyan calvora one',
        brand?.accent ?? 'MISSING',
      );
    });

    await step(18, async () => {
      const plain = corpusFile('plain.xlsx');
      // Without a corpus the step counts as passed and returns here, so the locked workbook is not
      // tried either.
      if (plain === null) {
        say(true, 'no corpus in a packaged build — the opener checks had nothing to run on');
        return;
      }
      const book = openWorkbook(readFileSync(plain));
      say(
        book.ok && book.kind === 'xlsx' && !book.readOnly && book.sheets[0]?.name === 'People',
        'a workbook Excel wrote opens, editable, with its sheet',
        book.ok ? book.sheets.map(({ name }) => name).join(', ') : book.why,
      );
      const path = corpusFile(LOCKED);
      if (path === null) throw new Error(`selfcheck: ${LOCKED} is missing`);
      const locked = openWorkbook(readFileSync(path));
      say(
        !locked.ok && locked.why.includes('locked with a password'),
        '⛔ a locked one, read without its password, says how it opens',
        locked.ok ? 'it opened' : locked.why,
      );
    });

    const survivor = join(scratch, 'Survivor.xlsx');
    await step(19, async () => {
      const only = "the user's only copy. ⛔ this app never holds a second one.";
      writeFileSync(survivor, only);
      remember(first, survivor);
      // Closed before its files are deleted, since Windows does not let go of a file that is still
      // open. Clearing store keeps the cleanup from closing the same database twice.
      first.close();
      store = null;
      removeDatabase(file);
      say(
        readFileSync(survivor, 'utf8') === only,
        '⭐ DELETE THE DATABASE, LOSE ZERO SPREADSHEETS — the file is untouched, byte for byte',
      );
    });
    await step(20, async () => {
      // Survivor.xlsx was on the old list and still lies in the folder, so an empty list here
      // shows that nothing was carried over or searched for.
      store = openStore(file);
      say(
        (await list(store)).length === 0,
        'the new database starts empty, because the list was derived state and nothing else',
      );
    });
  } catch (error) {
    smoke.threw(error);
  }
  // In a try of its own, so that a database that will not close does not keep the folder from
  // being removed.
  try {
    store?.close();
  } catch {}
  try {
    removeDatabase(file);
    // Retries help where another process holds a file for a moment. A folder that stays behind is
    // printed and not reported to smoke.
    rmSync(scratch, { recursive: true, force: true, maxRetries: 5 });
  } catch (error) {
    console.error('The folder of this check could not be removed:', error);
  }
  return smoke.finish();
}
